/**
 * The text of a PDF. It is read in a thread of its own: a large file does not hold up the program, and one that was
 * made to do harm ends with its thread.
 */
import { createRequire } from "node:module";
import { dirname, join, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { Worker } from "node:worker_threads";
import { CodedError } from "../errors.ts";
import { createFairQueue } from "../fairQueue.ts";
import { PDF_TEXT_WORKER } from "./pdfTextWorker.ts";

export interface PdfText {
  /** The pages that were read, with an empty line between them. */
  readonly text: string;
  readonly pageCount: number;
  /** The pages that stand in `text` as a whole: fewer than `pageCount` when a bound was reached. */
  readonly pagesRead: number;
}

export interface PdfBounds {
  readonly maxBytes: number;
  readonly maxPages: number;
  /** In characters. */
  readonly maxLength: number;
  readonly maxMs: number;
  /** Of all that is too large for a usual page, together. */
  readonly maxUnpackedBytes: number;
}

const USUAL_BOUNDS: PdfBounds = {
  maxBytes: 32 * 1_024 * 1_024,
  maxPages: 1_000,
  maxLength: 2_000_000,
  maxMs: 30_000,
  maxUnpackedBytes: 512 * 1_024 * 1_024,
};
const MAX_MEMORY_MB = 512;
/** So many files are read at the same time; others wait. */
const THREADS = 2;

/** Each sentence goes on after the file's name or "The PDF". */
const REASONS = {
  PDF_TOO_LARGE: "is too large to be read",
  PDF_TOO_SLOW: "is too complex to be read",
  PDF_ENCRYPTED: "is protected with a password, so its text can't be read",
  PDF_DAMAGED: "is damaged or not a PDF",
  PDF_WITHOUT_TEXT: "holds no text, only pictures of pages",
} as const;
export type PdfFailure = keyof typeof REASONS;

export class PdfError extends CodedError {
  override readonly name = "PdfError";
  /** For a sentence with the file's name: `"report.pdf" ${reason}.` */
  readonly reason: string;

  constructor(code: PdfFailure) {
    super(code, `The PDF ${REASONS[code]}.`);
    this.reason = REASONS[code];
  }
}

/** Programs for scanning and for signing write such a line onto each page, which is a picture otherwise. */
const STAMP = /^(?:scanned (?:with|by) .{1,40}|docusign envelope id: ?\S+ *)$/gim;

const FAILURES: Partial<Record<string, PdfFailure>> = {
  PasswordException: "PDF_ENCRYPTED",
  TooComplex: "PDF_TOO_SLOW",
};

type Answer = { pages: string[]; pageCount: number } | { failure: string };

const queue = createFairQueue(THREADS);

/** Who has a file read, where several people wait for theirs. */
export interface PdfReader {
  readonly id: string;
  /** Called as the reading begins. It may refuse, and answers with what is called at the end. */
  readonly countTime: () => () => void;
}

function startThread(
  bytes: Uint8Array | ArrayBuffer,
  { maxPages, maxLength, maxUnpackedBytes }: PdfBounds,
): Worker {
  const library = createRequire(import.meta.url).resolve("pdfjs-dist/legacy/build/pdf.mjs");
  return new Worker(PDF_TEXT_WORKER, {
    eval: true,
    workerData: {
      library: pathToFileURL(library).href,
      characterMaps: join(dirname(library), "../../cmaps") + sep,
      bytes,
      maxPages,
      maxLength,
      maxUnpackedBytes,
    },
    transferList: bytes instanceof ArrayBuffer ? [bytes] : [],
    resourceLimits: { maxOldGenerationSizeMb: MAX_MEMORY_MB },
    // It gets no settings of the program, and what the library has to say about a file stays out of the log.
    env: {},
    stdout: true,
    stderr: true,
  });
}

async function readInThread(bytes: Uint8Array | ArrayBuffer, bounds: PdfBounds): Promise<Answer> {
  const thread = startThread(bytes, bounds);
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise<Answer>((resolve, reject) => {
      timer = setTimeout(() => reject(new PdfError("PDF_TOO_SLOW")), bounds.maxMs);
      thread.once("message", resolve);
      thread.once("error", (failure: NodeJS.ErrnoException) =>
        reject(failure.code === "ERR_WORKER_OUT_OF_MEMORY" ? new PdfError("PDF_TOO_SLOW") : failure),
      );
      thread.once("exit", () => reject(new PdfError("PDF_DAMAGED")));
    });
  } finally {
    clearTimeout(timer);
    await thread.terminate();
  }
}

/**
 * Fails with a `PdfError` when the file has no text that can be read. An `ArrayBuffer` moves to the thread and is empty
 * afterwards: copying a large one would hold up the program.
 */
export async function readPdfText(
  bytes: Uint8Array | ArrayBuffer,
  bounds: Partial<PdfBounds> = {},
  reader?: PdfReader,
): Promise<PdfText> {
  const all = { ...USUAL_BOUNDS, ...bounds };
  if (bytes.byteLength > all.maxBytes) throw new PdfError("PDF_TOO_LARGE");
  const answer = await queue.run(reader?.id, async () => {
    const endTime = reader?.countTime();
    return readInThread(bytes, all).finally(endTime);
  });
  if ("failure" in answer) throw new PdfError(FAILURES[answer.failure] ?? "PDF_DAMAGED");
  const { pages, pageCount } = answer;
  const text = pages.filter(Boolean).join("\n\n");
  if (text.replace(STAMP, "").trim() === "") throw new PdfError("PDF_WITHOUT_TEXT");
  const isCut = text.length > all.maxLength;
  return { text: text.slice(0, all.maxLength), pageCount, pagesRead: pages.length - (isCut ? 1 : 0) };
}
