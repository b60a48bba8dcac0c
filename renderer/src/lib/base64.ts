/** Bytes as text that a bridge call can carry. */

export function toBase64(bytes: Uint8Array): string {
  let text = "";
  // In pieces, because a call takes only so many arguments.
  for (let at = 0; at < bytes.length; at += 8192)
    text += String.fromCharCode(...bytes.subarray(at, at + 8192));
  return btoa(text);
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
    return Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));
  };
}
