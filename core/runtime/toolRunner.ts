/** Runs the bundled command-line tool: directly, without a shell, within a time and a measure of output. */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { pipeline, Readable } from "node:stream";
import { CodedError } from "#node/errors.ts";

const OUTPUT_CAP = 1024 * 1024;
const NOT_STARTED = "Could not start the bundled dw command.";

type ToolInput = Iterable<string> | AsyncIterable<Uint8Array>;

interface ToolOptions {
  readonly timeoutMs: number;
  /** For the tool's standard input, in pieces. */
  readonly input?: ToolInput | undefined;
  /** Of a tool that cannot be started or that ends with another code than 0. */
  readonly failedCode: string;
  /** The sentence for the user, from what the tool wrote to its error stream. */
  readonly failedMessage: (errorText: string) => string;
}

export interface ToolRunOptions extends ToolOptions {
  readonly timeout: readonly [code: string, message: string];
  readonly tooLarge: readonly [code: string, message: string];
}

/** Tells when the input itself fails. A tool that ends without reading all of it tells why by its exit code. */
function feed(
  { stdin }: ChildProcessWithoutNullStreams,
  input: ToolInput = [],
  onFailure: (failure: unknown) => void,
): void {
  async function* watched() {
    try {
      yield* input;
    } catch (failure) {
      if (!stdin.destroyed) onFailure(failure);
      throw failure;
    }
  }
  pipeline(Readable.from(watched()), stdin, () => {});
}

/** What the tool writes, as it comes: it may be longer than the memory. */
export async function* readTool(
  path: string,
  args: readonly string[],
  { timeoutMs, input, failedCode, failedMessage }: ToolOptions,
): AsyncGenerator<Buffer, void> {
  const tool = spawn(path, args, { windowsHide: true, timeout: timeoutMs });
  const ended = once(tool, "close").catch((cause) => {
    throw new CodedError(failedCode, NOT_STARTED, { cause });
  });
  // Heard of below, once all has been read.
  ended.catch(() => {});
  const errors: Buffer[] = [];
  tool.stderr.on("data", (piece) => errors.push(piece));
  feed(tool, input, () => tool.kill("SIGKILL"));
  try {
    yield* tool.stdout;
    const [exitCode] = await ended;
    if (exitCode !== 0)
      throw new CodedError(failedCode, failedMessage(Buffer.concat(errors).toString("utf8")));
  } finally {
    tool.kill("SIGKILL");
  }
}

/** Answers what the tool wrote to its output, trimmed. */
export function runTool(path: string, args: readonly string[], options: ToolRunOptions): Promise<string> {
  return new Promise((resolve, reject) => {
    const tool = spawn(path, args, { windowsHide: true });
    const output: Buffer[] = [];
    const errors: Buffer[] = [];
    let received = 0;

    const stop = (failure: unknown) => {
      clearTimeout(timer);
      tool.kill("SIGKILL");
      reject(failure);
    };
    const fail = (code: string, message: string) => stop(new CodedError(code, message));
    feed(tool, options.input, stop);
    const timer = setTimeout(() => fail(...options.timeout), options.timeoutMs);
    const collect = (into: Buffer[]) => (piece: Buffer) => {
      received += piece.length;
      if (received > OUTPUT_CAP) fail(...options.tooLarge);
      else into.push(piece);
    };
    tool.stdout.on("data", collect(output));
    tool.stderr.on("data", collect(errors));
    tool.on("error", () => fail(options.failedCode, NOT_STARTED));
    tool.on("close", (exitCode) => {
      if (exitCode !== 0)
        return fail(options.failedCode, options.failedMessage(Buffer.concat(errors).toString("utf8")));
      clearTimeout(timer);
      resolve(Buffer.concat(output).toString("utf8").trim());
    });
  });
}
