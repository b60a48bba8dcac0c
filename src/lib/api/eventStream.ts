/**
 * Reads the service's event streams. Every line that begins with "data: " is an event of its own, and a last line
 * without a line end is dropped; a general event-stream reader would treat both differently.
 */

export type OnEvent = (name: string, data: unknown) => void;

export async function readEventStream(
  response: Response,
  onEvent: OnEvent,
  onFirstByte?: () => void,
): Promise<void> {
  const reader = response.body?.getReader();
  if (!reader) return;
  const decoder = new TextDecoder();
  /** The beginning of a line whose end has not arrived yet. */
  let unfinished = "";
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
    const lines = decoder.decode(value, { stream: true }).split("\n");
    const last = lines.pop() ?? "";
    if (lines.length === 0) {
      unfinished += last;
      continue;
    }
    lines[0] = unfinished + lines[0];
    unfinished = last;
    for (const line of lines) readLine(line);
  }
}
