/** The client of the runtime daemon against a bare socket that does only what is needed. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createConnection, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createDriftwellIpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { withoutTypes } from "#core/runtime/testing/testClient.ts";
import { compare, type Row } from "./row.ts";

const MEBIBYTE = 1024 * 1024;
const PIECE = 64 * 1024;
/**
 * Ends each message in both directions. JSON.stringify escapes line feeds inside strings, so one
 * at the end of a chunk means that the message is complete.
 */
const LINE_FEED = 0x0a;
const WELCOME = '{"ok":true,"authenticated":true,"protocolVersion":2}\n';

export async function run(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-ipc-"));
  const endpoint = join(folder, "socket");
  const tokenPath = join(folder, "token");
  writeFileSync(tokenPath, "token");
  // Each message takes 1,019 bytes with its comma, about 8,050,000 in all, which stays below the 9
  // MiB that the client is told to accept.
  const messages = Array.from({ length: 7_900 }, () => ({ role: "user", content: "goose ".repeat(165) }));
  const large = Buffer.from(`${JSON.stringify({ messages })}\n`);
  const server = createServer((socket) => {
    // A client that hangs up early can cause an error here, and a socket without a listener for it
    // would end the process.
    socket.on("error", () => {});
    socket.on("data", (line) => {
      // A long question arrives in many chunks. Those before the last are dropped unread, so the
      // server adds little to either side's time. The words looked for below stand in short
      // messages that fit into one chunk.
      if (line[line.length - 1] !== LINE_FEED) return;
      if (line.includes('"AUTH"')) socket.write(WELCOME);
      else if (!line.includes("LARGE")) socket.write("{}\n");
      else for (let at = 0; at < large.length; at += PIECE) socket.write(large.subarray(at, at + PIECE));
    });
  });
  await new Promise<void>((resolve) => server.listen(endpoint, resolve));

  const client = withoutTypes(
    createDriftwellIpcClient({
      endpoint,
      tokenPath,
      timeoutMs: 60_000,
      maxResponseBytes: 9 * MEBIBYTE,
    }),
  );
  // The least a client can do: read the token, connect, sign in, ask and parse the reply. Each
  // call opens a connection of its own.
  const bare = async (type: string, args: object = {}) => {
    const token = (await readFile(tokenPath, "utf8")).trim();
    return new Promise((resolve) => {
      const socket = createConnection(endpoint, () => socket.write(`{"type":"AUTH","token":"${token}"}\n`));
      const pieces: Buffer[] = [];
      let welcomed = false;
      socket.on("data", (piece: Buffer) => {
        // The first chunk is taken as the welcome without a look at it. That holds because the
        // server sends nothing more until the question, which goes out here.
        if (!welcomed) {
          welcomed = true;
          socket.write(`${JSON.stringify({ type, ...args })}\n`);
          return;
        }
        // The pieces stay buffers until the last one is there, so the text is decoded and parsed
        // once and no character is split between two chunks.
        pieces.push(piece);
        if (piece[piece.length - 1] !== LINE_FEED) return;
        socket.destroy();
        resolve(JSON.parse(Buffer.concat(pieces).toString("utf8")));
      });
    });
  };
  // 101 messages of 99,996 characters each, a little over 10 MB.
  const turn = { messages: Array.from({ length: 101 }, () => ({ content: "goose ".repeat(16_666) })) };
  // A single small request is too short to time well, so 200 are made in a row, each after the
  // reply to the last.
  const manyTimes = (task: () => Promise<unknown>) => async () => {
    for (let count = 0; count < 200; count++) await task();
  };

  const rows = [
    await compare(
      "A reply of 8 MiB from the daemon",
      1.5,
      () => client.request("LARGE"),
      () => bare("LARGE"),
    ),
    await compare(
      "A question of 10 MB to the daemon",
      1.5,
      () => client.request("TURN", turn),
      () => bare("TURN", turn),
    ),
    await compare(
      "200 small requests to the daemon",
      2,
      manyTimes(() => client.request("SMALL")),
      manyTimes(() => bare("SMALL")),
    ),
  ];
  server.close();
  rmSync(folder, { recursive: true, force: true });
  return rows;
}
