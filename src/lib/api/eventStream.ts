/**
 * Reads the service's event streams. Every line that begins with "data: " is an event of its own, and a last line
 * without a line end is dropped; a general event-stream reader would treat both differently.
 */

export type OnEvent = (name: string, data: unknown) => void;

const LINE_FEED = 10;

export async function readEventStream(
  response: Response,
  onEvent: OnEvent,
  onFirstByte?: () => void,
): Promise<void> {
  const reader = response.body?.getReader();
  if (!reader) return;
  const decoder = new TextDecoder();
  /** The beginning of a line whose end has not arrived yet. */
  let unfinished: Uint8Array[] = [];
  let eventName = "message";
  let started = false;

  const readLine = (line: string) => {
    if (line.startsWith("event: ")) {
      eventName = line.slice(7).trim();
      return;
    }
    if (!line.startsWith("data: ")) return;
    const name = eventName;
    eventName = "message";
    try {
      onEvent(name, JSON.parse(line.slice(6)));
    } catch {
      // One unreadable event, or a page that fails on it, must not end the answer.
    }
  };

  for (;;) {
    const { done, value } = await reader.read();
    if (done) return;
    if (value.length === 0) continue;
    if (!started) {
      started = true;
      onFirstByte?.();
    }
    // Only the new piece is searched, so that an event of many megabytes is not searched again with each piece.
    const lastEnd = value.lastIndexOf(LINE_FEED);
    if (lastEnd < 0) {
      unfinished.push(value);
      continue;
    }
    const complete = joined([...unfinished, value.subarray(0, lastEnd)]);
    unfinished = lastEnd + 1 < value.length ? [value.subarray(lastEnd + 1)] : [];
    const text = decoder.decode(complete);
    if (text.includes("\n")) for (const line of text.split("\n")) readLine(line);
    else readLine(text);
  }
}

function joined(pieces: Uint8Array[]): Uint8Array {
  if (pieces.length === 1) return pieces[0] as Uint8Array;
  const whole = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}
