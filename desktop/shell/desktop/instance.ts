/**
 * One running application for each data folder. An abstract socket is lock and mailbox in one: the kernel
 * frees it with the process, whatever ends it. Its name holds a random key from the data folder, so that other
 * users of the computer can neither take it first nor write to it.
 */
import { randomBytes } from "node:crypto";
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createConnection, createServer, type Server } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { CodedError } from "#node/errors.ts";

const LONGEST_MESSAGE = 1_000_000;

function readKey(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const file = join(folder, "instance.key");
  const own = `${file}.${randomBytes(6).toString("hex")}`;
  writeFileSync(own, randomBytes(24).toString("hex"), { mode: 0o600 });
  try {
    // Of several first starts at once, one gives the key to all.
    linkSync(own, file);
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== "EEXIST") throw failure;
    // A crash of the computer can leave a key without its content, and such a name is no secret.
    if (statSync(file).size === 0) renameSync(own, file);
  } finally {
    rmSync(own, { force: true });
  }
  return readFileSync(file, "utf8");
}

function listen(address: string, onSecond: (argv: string[]) => void): Promise<Server | undefined> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    socket.on("data", (part) => {
      text += part;
      if (text.length > LONGEST_MESSAGE) socket.destroy();
    });
    socket.on("end", () => {
      try {
        const argv = (JSON.parse(text) as unknown[]).map(String);
        socket.end("ok");
        onSecond(argv);
      } catch {
        socket.destroy();
      }
    });
  });
  return new Promise((resolve, reject) => {
    server.once("error", (failure: NodeJS.ErrnoException) =>
      failure.code === "EADDRINUSE" ? resolve(undefined) : reject(failure),
    );
    server.listen(address, () => resolve(server));
  });
}

function handOver(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = "";
    const socket = createConnection(address, () => socket.end(JSON.stringify(argv)));
    socket.setTimeout(5_000, () => socket.destroy());
    socket.on("data", (part) => {
      answer += part;
    });
    socket.on("error", () => {});
    socket.on("close", () => resolve(answer === "ok"));
  });
}

/** The lock's release, or undefined when a running instance has taken the arguments. */
export async function acquireInstance(
  folder: string,
  argv: string[],
  onSecond: (argv: string[]) => void,
): Promise<(() => void) | undefined> {
  const address = `\0corvane-desktop-${readKey(folder)}`;
  const deadline = performance.now() + 10_000;
  while (performance.now() < deadline) {
    const server = await listen(address, onSecond);
    if (server) return () => void server.close();
    // The holder may end between the two steps; then the next round takes its place.
    if (await handOver(address, argv)) return undefined;
    await sleep(20);
  }
  throw new CodedError(
    "INSTANCE_SILENT",
    "Corvane Desktop is already running and does not answer. End it and start again.",
  );
}
