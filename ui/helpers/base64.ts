/** Bytes as base64 text and back. */

/** Newer browsers convert by themselves, several times faster. */
interface NativeBase64 {
  fromBase64?(text: string): Uint8Array<ArrayBuffer>;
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

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  if (native.fromBase64) return native.fromBase64(text);
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let at = 0; at < characters.length; at += 1) bytes[at] = characters.charCodeAt(at);
  return bytes;
}

type Fillable = Uint8Array & { setFromBase64?(text: string): { written: number } };

/**
 * Reads one text after the other into the same memory, since new memory takes longer than the reading. What it
 * answers holds until the next text is read.
 */
export function createBase64Reader(): (text: string) => Uint8Array {
  let memory: Fillable = new Uint8Array(0);
  return (text) => {
    const most = Math.ceil(text.length / 4) * 3;
    if (memory.length < most) memory = new Uint8Array(most);
    if (memory.setFromBase64) return memory.subarray(0, memory.setFromBase64(text).written);
    return fromBase64(text);
  };
}
