/** Bytes as text and back: hex, base64, UTF-8. */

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

/** Newer browsers convert by themselves, several times faster. */
interface NativeBase64 {
  fromBase64?(text: string): Bytes;
  prototype: { toBase64?(): string };
}
const native = Uint8Array as unknown as NativeBase64;

/** Characters per call: a whole conversation in one call would overflow the stack. */
const PIECE = 0x8000;

export function toBase64(bytes: Uint8Array): string {
  if (native.prototype.toBase64) return native.prototype.toBase64.call(bytes);
  const pieces: string[] = [];
  for (let at = 0; at < bytes.length; at += PIECE) {
    pieces.push(String.fromCharCode(...bytes.subarray(at, at + PIECE)));
  }
  return btoa(pieces.join(""));
}

export function fromBase64(text: string): Bytes {
  if (native.fromBase64) return native.fromBase64(text);
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let at = 0; at < characters.length; at += 1) bytes[at] = characters.charCodeAt(at);
  return bytes;
}
