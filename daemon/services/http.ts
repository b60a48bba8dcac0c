/** What the daemon's small loopback servers share. */
import type { IncomingMessage } from "node:http";

const BODY_CAP = 64 * 1024;

/** The JSON value of a request's body; undefined when it is none or longer than any that is expected. */
export async function readBody(request: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = [];
  let bytes = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    bytes += piece.length;
    if (bytes > BODY_CAP) return undefined;
    pieces.push(piece);
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString("utf8"));
  } catch {
    return undefined;
  }
}
