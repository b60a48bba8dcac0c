/** The server-sent events that a page listens to. A test tells it of them by `onopen`, `onmessage` and `onerror`. */
import { onTestFinished, vi } from "vitest";

export function collectEventStreams(): EventSource[] {
  const streams: EventSource[] = [];
  vi.stubGlobal(
    "EventSource",
    class {
      constructor() {
        streams.push(this as never);
      }
      close() {}
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  return streams;
}
