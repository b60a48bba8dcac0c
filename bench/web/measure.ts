/** Runs inside the browser: the web app's heavy work beside the bare calls underneath it. */
import { argon2id } from "hash-wasm";
import { readEventStream } from "#src/lib/api/eventStream.ts";
import { deriveMasterKey } from "#src/lib/crypto/accountKeys.ts";
import { ARGON2_PARAMS } from "#src/lib/crypto/argon2Params.ts";
import { encryptBlob } from "#src/lib/crypto/cipher.ts";
import { toHistoryMessage } from "#src/lib/history/record.ts";
import { readExportFile } from "#src/pages/history/import/exportFile.ts";
import { timeLogRow } from "./sessionLog.ts";
import { timeStreamingFrames } from "./streamingFrames.ts";

/**
 * Builds large inputs when the module loads and puts timing functions on window, where a driver
 * outside the page calls them by name. The entries of tasks come in pairs, app code and the bare
 * call beneath it, which start from the same data, so that the ratio of their times shows what the
 * app adds. A driver times one entry per call of measure, while longestPause watches how long the
 * page is held up during a key derivation.
 */
const PIECE = 64 * 1024;
/**
 * One step is about 170 bytes of JSON, so 60,000 of them make event a little over 10 MB, and ten
 * events make the large export.
 */
const steps = Array.from({ length: 60_000 }, (_, at) => ({ at, name: `step ${at}`, text: "x".repeat(130) }));
const event = JSON.stringify({ done: true, steps });
const bytes = new TextEncoder().encode(`data: ${event}\n\n`);
const conversation = "A line of a long conversation.\n".repeat(340_000);
const storedTurns = Array.from({ length: 100 }, (_, turn) => [
  { role: "user", content: `Question ${turn}` },
  { role: "assistant", content: "An answer. ".repeat(100), trace: { steps: steps.slice(0, 300) } },
]).flat();
const key = new Uint8Array(32).fill(7);
const salt = new Uint8Array(16).fill(3);

function streamed(): Response {
  let at = 0;
  return new Response(
    new ReadableStream({
      pull(controller) {
        // subarray stops at the end of bytes, so the last piece is merely shorter, and the pull
        // after it closes the stream.
        if (at >= bytes.length) return controller.close();
        controller.enqueue(bytes.subarray(at, at + PIECE));
        at += PIECE;
      },
    }),
  );
}

const asBase64 = (data: ArrayBuffer): Promise<string> =>
  new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.readAsDataURL(new Blob([data]));
  });

let exportFile: File | undefined;
/** 100 MB of JSON, made in the round that only warms up. */
function largeExport(): File {
  // The same File serves each later call, so joining the text is paid for only once.
  exportFile ??= new File(["[", Array(10).fill(event).join(","), "]"], "conversations.json");
  return exportFile;
}

async function encryptBare(text: string): Promise<void> {
  const aes = await crypto.subtle.importKey("raw", key, "AES-GCM", false, ["encrypt"]);
  const data = new TextEncoder().encode(text);
  await asBase64(await crypto.subtle.encrypt({ name: "AES-GCM", iv: new Uint8Array(12) }, aes, data));
}

export const tasks = {
  readExport: () => readExportFile(largeExport()),
  parseExport: async () => JSON.parse(await largeExport().text()),

  readEvent: () => readEventStream(streamed(), () => {}),
  parseEvent: async () => JSON.parse(event),

  deriveKey: () => deriveMasterKey("correct horse", salt),
  bareArgon2: () => argon2id({ ...ARGON2_PARAMS, password: "correct horse", salt, outputType: "binary" }),

  encryptConversation: () => encryptBlob(key, conversation),
  bareAes: () => encryptBare(conversation),

  encryptHistory: () => encryptBlob(key, { messages: storedTurns.map(toHistoryMessage) }),
  bareAesOfHistory: () => encryptBare(JSON.stringify(storedTurns)),
};

export type TaskName = keyof typeof tasks;

Object.assign(window, {
  timeStreamingFrames,
  timeLogRow,
  async measure(name: TaskName): Promise<number> {
    const started = performance.now();
    await tasks[name]();
    return performance.now() - started;
  },
  /** The longest time for which the page could not draw while keys were derived. */
  async longestPause(): Promise<number> {
    let last = performance.now();
    let longest = 0;
    // A busy main thread delays the tick. Ticks come about 4 ms apart on an idle page, but if a
    // task holds the thread for 60 ms, the next tick records a gap of at least 60.
    const timer = setInterval(() => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }, 4);
    await tasks.deriveKey();
    clearInterval(timer);
    return longest;
  },
});
