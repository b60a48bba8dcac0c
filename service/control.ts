/**
 * The way by which an operator's command reaches the running service: a port of this computer alone, and a token in a
 * file of the data folder, which only the service's user can read.
 */
import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline/promises";
import type { Readable, Writable } from "node:stream";
import { messageOf } from "#node/errors.ts";
import { fetchKnown, withoutHurry } from "#node/wayOut.ts";
import { hashToken } from "./services/auth/tokens.ts";

/** Answers in lines for the operator. */
export type Command = (...args: string[]) => Promise<string[]>;

const findFile = (folder: string) => join(folder, "control.json");

/** Resolves with what ends it. `spend` lets the file be written on a full disk, where a removal makes room. */
export async function openControl(
  folder: string,
  commands: Readonly<Record<string, Command>>,
  spend = (write: () => void) => write(),
): Promise<() => void> {
  const token = randomBytes(32).toString("hex");
  const isToken = (sent = "") => timingSafeEqual(Buffer.from(hashToken(sent)), Buffer.from(hashToken(token)));

  const refused = { status: 403, lines: ["Refused."] };
  async function answer(url = "", sent: string | undefined) {
    if (!isToken(sent)) return refused;
    try {
      const [name = "", ...args] = url.slice(1).split("/").map(decodeURIComponent);
      const command = Object.hasOwn(commands, name) ? commands[name] : undefined;
      return command ? { status: 200, lines: await command(...args) } : refused;
    } catch (failure) {
      return { status: 500, lines: [messageOf(failure)] };
    }
  }
  const server = createServer((request, response) => {
    void answer(request.url, request.headers.authorization).then(({ status, lines }) =>
      response.writeHead(status).end(JSON.stringify(lines)),
    );
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  spend(() => writeFileSync(findFile(folder), JSON.stringify({ port, token }), { mode: 0o600 }));
  return () => {
    rmSync(findFile(folder), { force: true });
    server.close();
  };
}

/** A removal is for good, and a shell repeats an old command with one key. */
export async function confirmRemoval(
  address: string,
  input: Readable = process.stdin,
  output: Writable = process.stdout,
): Promise<void> {
  const terminal = createInterface({ input, output });
  const answer = await terminal.question(
    `This deletes the account of ${address}, with its conversations, memory and files, for good. Type "yes" to go on: `,
  );
  terminal.close();
  if (answer.trim().toLowerCase() !== "yes") throw new Error("Nothing was removed.");
}

/** Runs a command in the service that uses this folder, and fails with a sentence for the operator. */
export async function sendCommand(folder: string, name: string, ...args: string[]): Promise<string[]> {
  let reply: Response;
  try {
    const { port, token } = JSON.parse(readFileSync(findFile(folder), "utf8"));
    const path = [name, ...args].map(encodeURIComponent).join("/");
    // The removal of an account can take minutes.
    const { signal } = new AbortController();
    const request = await withoutHurry({ method: "POST", headers: { authorization: token }, signal });
    reply = await fetchKnown(`http://127.0.0.1:${port}/${path}`, request);
  } catch (failure) {
    const isForbidden = ["EACCES", "EPERM"].includes(String((failure as NodeJS.ErrnoException).code));
    throw new Error(
      isForbidden
        ? `Only the user who runs the service can read ${folder}. Run the command as that user.`
        : `No service runs on the data in ${folder}. Start it first, or name its folder: CORVANE_CLOUD_DATA=/var/lib/corvane`,
      { cause: failure },
    );
  }
  // Names that people have given could else write further lines into the operator's terminal, or clear it.
  const lines = ((await reply.json()) as string[]).map((line) => line.replace(/\p{Cc}+/gu, " "));
  if (!reply.ok) throw new Error(lines.join("\n"));
  return lines;
}
