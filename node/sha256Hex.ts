/** The SHA-256 of a text or of bytes, in hex. */
import { createHash } from "node:crypto";

export const sha256Hex = (content: string | Uint8Array): string =>
  createHash("sha256").update(content).digest("hex");
