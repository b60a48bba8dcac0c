/** Bytes as text and back: hex, base64, UTF-8. */
export { fromBase64, toBase64 } from "#ui/helpers/base64.ts";

/** Bytes in memory of their own, as the browser's cryptography wants them. */
export type Bytes = Uint8Array<ArrayBuffer>;

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

export const utf8 = (text: string): Bytes => encoder.encode(text);
export const fromUtf8 = (bytes: BufferSource): string => decoder.decode(bytes);

export const randomBytes = (length: number): Bytes => crypto.getRandomValues(new Uint8Array(length));

const HEX_PAIRS = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

export function bytesToHex(bytes: Uint8Array): string {
  const pairs = new Array<string>(bytes.length);
  for (let at = 0; at < bytes.length; at += 1) pairs[at] = HEX_PAIRS[bytes[at] as number] as string;
  return pairs.join("");
}

const digit = (code: number) => (code <= 57 ? code - 48 : (code | 32) - 87);

/** Text that is not hex gives wrong bytes, which then fail as a wrong key does. */
export function hexToBytes(text: string): Bytes {
  const bytes = new Uint8Array(Math.ceil(text.length / 2));
  for (let at = 0; at < bytes.length; at += 1) {
    bytes[at] = (digit(text.charCodeAt(at * 2)) << 4) | digit(text.charCodeAt(at * 2 + 1));
  }
  return bytes;
}
