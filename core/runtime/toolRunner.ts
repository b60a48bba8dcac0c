/** Runs the bundled command-line tool: directly, without a shell, within a time and a measure of output. */
import { spawn } from "node:child_process";
import { Readable } from "node:stream";
import { CodedError } from "#node/errors.ts";

const OUTPUT_CAP = 1024 * 1024;

export interface ToolRunOptions {
  readonly timeoutMs: number;
  /** For the tool's standard input, in pieces. */
  readonly input?: Iterable<string> | undefined;
  readonly timeout: readonly [code: string, message: string];
  readonly tooLarge: readonly [code: string, message: string];
  /** Of a tool that cannot be started or that ends with another code than 0. */
  readonly failedCode: string;
  /** The sentence for the user, from what the tool wrote to its error stream. */
  readonly failedMessage: (errorText: string) => string;
}

/** Answers what the tool wrote to its output, trimmed. */
export function runTool(path: string, args: readonly string[], options: ToolRunOptions): Promise<string> {
  return new Promise((resolve, reject) => {
    const tool = spawn(path, args, { windowsHide: true });
    // A tool that ends without reading tells why by its exit code.
    Readable.from(options.input ?? []).pipe(tool.stdin.on("error", () => {}));
    const output: Buffer[] = [];
    const errors: Buffer[] = [];
    let received = 0;

    const fail = (code: string, message: string) => {
      clearTimeout(timer);
      tool.kill("SIGKILL");
      reject(new CodedError(code, message));
    };
    const timer = setTimeout(() => fail(...options.timeout), options.timeoutMs);
    const collect = (into: Buffer[]) => (piece: Buffer) => {
      received += piece.length;
      if (received > OUTPUT_CAP) fail(...options.tooLarge);
      else into.push(piece);
    };
    tool.stdout.on("data", collect(output));
    tool.stderr.on("data", collect(errors));
    tool.on("error", () => fail(options.failedCode, "Could not start the bundled dw command."));
    tool.on("close", (exitCode) => {
      if (exitCode !== 0)
        return fail(options.failedCode, options.failedMessage(Buffer.concat(errors).toString("utf8")));
      clearTimeout(timer);
      resolve(Buffer.concat(output).toString("utf8").trim());
    });
  });
}
