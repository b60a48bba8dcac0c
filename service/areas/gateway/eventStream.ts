/** Server-sent events: those of a vendor as they arrive, and those for a program. */
import { createLineReader } from "#node/jsonLines.ts";
import type { WrittenEvent } from "./dialects/dialect.ts";
import { restoreLongNumbers } from "./longNumbers.ts";

const DATA = /^data: ?/;

export interface ReceivedEvent {
  /** As it came, with the blank line that ends it. */
  readonly text: string;
  readonly data: string;
}

/** Events without data, such as comments, have an empty one. */
export async function* readEvents(body: AsyncIterable<Uint8Array>): AsyncGenerator<ReceivedEvent> {
  const reader = createLineReader();
  let lines: string[] = [];
  const end = (): ReceivedEvent => {
    const data = lines.filter((line) => DATA.test(line)).map((line) => line.replace(DATA, "").trimEnd());
    const text = lines.map((line) => `${line}\n`).join("");
    lines = [];
    return { text, data: data.join("\n") };
  };
  for await (const chunk of body)
    for (const line of reader.push(Buffer.from(chunk)) ?? []) {
      lines.push(line);
      if (line === "" || line === "\r") yield end();
    }
  lines.push(...(reader.push(Buffer.from("\n")) ?? []).filter(Boolean));
  if (lines.length > 0) yield end();
}

/** The same event with other data. */
export function withData({ text, data }: ReceivedEvent, changed: string): string {
  if (changed === data) return text;
  if (text.includes(data)) return text.replace(data, () => changed);
  const others = text.split("\n").filter((line) => line.trim() !== "" && !DATA.test(line));
  return [...others, `data: ${changed}`, "", ""].join("\n");
}

export function writeEvent({ name, data }: WrittenEvent): string {
  const written = typeof data === "string" ? data : restoreLongNumbers(JSON.stringify(data));
  return `${name ? `event: ${name}\n` : ""}data: ${written}\n\n`;
}

const KEEP_ALIVE_MS = 10_000;

/** `keepAlive` is sent in every longer silence. `onStop` runs when the program hangs up. */
export function streamTexts(
  texts: AsyncGenerator<string>,
  { onStop, keepAlive }: { onStop(): void; keepAlive?: string | undefined },
): ReadableStream<Uint8Array> {
  const encoder = new TextEncoder();
  let timer: NodeJS.Timeout | undefined;
  return new ReadableStream({
    start(controller) {
      if (keepAlive)
        timer = setInterval(() => controller.enqueue(encoder.encode(keepAlive)), KEEP_ALIVE_MS).unref();
    },
    async pull(controller) {
      const { done, value } = await texts.next().catch((failure) => {
        clearInterval(timer);
        throw failure;
      });
      timer?.refresh();
      if (!done) return controller.enqueue(encoder.encode(value));
      clearInterval(timer);
      controller.close();
    },
    async cancel() {
      clearInterval(timer);
      onStop();
      await texts.return(undefined);
    },
  });
}
