/*
 * Runs small Node scripts as real child processes to check both ways of running a tool: `runTool`,
 * which collects the output, and `readTool`, which hands it on in pieces. The cases cover input
 * that is read whole, left unread or broken off, and tools that fail or do not exist.
 */
import { expect, test } from "vitest";
import { readTool, runTool } from "./toolRunner.ts";

const options = {
  timeoutMs: 60_000,
  timeout: ["TIMEOUT", "Too slow."],
  tooLarge: ["TOO_LARGE", "Too much."],
  failedCode: "FAILED",
  failedMessage: (errorText: string) => errorText.trim(),
} as const;

/** More than a pipe holds. */
async function* pieces(count: number, failure?: Error) {
  for (let at = 0; at < count; at++) yield Buffer.alloc(65_536, "x");
  if (failure) throw failure;
}

test("a tool that ends amid its input tells why, and so does an input that fails", async () => {
  const run = (script: string, input: AsyncIterable<Uint8Array>) =>
    runTool(process.execPath, ["-e", script], { ...options, input });
  const count = `let length = 0; process.stdin.on("data", (piece) => { length += piece.length; }).on("end", () => console.log(length));`;
  // 50 pieces of 65,536 bytes make 3,276,800, which the script counts and prints.
  expect(await run(count, pieces(50))).toBe(String(50 * 65_536));
  const stops = `process.stdin.once("data", () => { console.error("The disk is full."); process.exit(1); });`;
  // The tool quits after its first piece of some 32 MB. Its own error text must come back, not the
  // broken pipe.
  await expect(run(stops, pieces(500))).rejects.toMatchObject({
    code: "FAILED",
    message: "The disk is full.",
  });
  const damaged = new Error("The file is damaged.");
  await expect(run(count, pieces(50, damaged))).rejects.toBe(damaged);
});

test("what a tool writes is read as it comes, and a tool that fails or is not there says so", async () => {
  const read = async (path: string, script = "") => {
    let length = 0;
    for await (const piece of readTool(path, ["-e", script], options)) length += piece.length;
    return length;
  };
  const writes = `process.stdout.write("x".repeat(5_000_000));`;
  // Five million bytes exceed the 1,048,576 that `runTool` allows; `readTool` has no such limit.
  expect(await read(process.execPath, writes)).toBe(5_000_000);
  await expect(
    read(process.execPath, `${writes} console.error("Lost."); process.exitCode = 1;`),
  ).rejects.toMatchObject({ code: "FAILED", message: "Lost." });
  await expect(read("/nowhere/dw")).rejects.toMatchObject({ code: "FAILED" });
});
