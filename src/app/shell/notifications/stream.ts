/**
 * The live stream of notifications. A browser opens only six connections to a host, so its tabs share one stream:
 * the tab that holds a lock reads it and passes every message on. When that tab closes, the next gets the lock.
 */
import { createParser } from "eventsource-parser";
import { parseJson } from "#common/normalise.ts";
import { openChannel } from "../../../lib/openChannel.ts";
import { type NotificationItem, openNotificationStream } from "../api.ts";

export type StreamMessage =
  | { type: "notification"; item: NotificationItem }
  /** The unread count may be out of date. */
  | { type: "recount" };

const FIRST_DELAY_MS = 2000;
const LONGEST_DELAY_MS = 30_000;

const pause = (ms: number, signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal.addEventListener("abort", end);
  });

/** Events with a name are no notifications, and one that can't be read does not end the stream. */
async function* readNotifications(body: ReadableStream<Uint8Array>): AsyncGenerator<NotificationItem> {
  const arrived: NotificationItem[] = [];
  const parser = createParser({
    onEvent({ event: name, data }) {
      const item = name ? undefined : parseJson(data);
      if (item !== undefined) arrived.push(item as NotificationItem);
    },
  });
  const reader = body.getReader();
  const decoder = new TextDecoder();
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
    parser.feed(decoder.decode(piece.value, { stream: true }));
    yield* arrived.splice(0);
  }
}

/** Reads the stream and connects again whenever it ends, until the signal says stop. */
export async function followStream(
  emit: (message: StreamMessage) => void,
  signal: AbortSignal,
): Promise<void> {
  let delay = FIRST_DELAY_MS;
  while (!signal.aborted) {
    let endedAfterEvents = false;
    try {
      const response = await openNotificationStream(signal);
      // The count goes through the API client, which renews a lapsed session for the next attempt.
      if (response.status === 401) emit({ type: "recount" });
      if (
        response.ok &&
        response.body &&
        response.headers.get("Content-Type")?.startsWith("text/event-stream")
      ) {
        delay = FIRST_DELAY_MS;
        // What arrived while there was no stream is not sent again.
        emit({ type: "recount" });
        let events = 0;
        for await (const item of readNotifications(response.body)) {
          events += 1;
          emit({ type: "notification", item });
        }
        endedAfterEvents = events > 0;
      }
    } catch {
      // The bell catches up when the stream is back. Meanwhile the count's request finds out whether all is lost.
      if (!signal.aborted) emit({ type: "recount" });
    }
    if (endedAfterEvents || signal.aborted) continue;
    await pause(delay, signal);
    delay = Math.min(delay * 2, LONGEST_DELAY_MS);
  }
}

export function joinSharedStream(accountId: string, onMessage: (message: StreamMessage) => void) {
  const name = `corvane:notifications:${accountId}`;
  const stopped = new AbortController();
  const { signal } = stopped;
  const channel = openChannel(name);
  channel?.addEventListener("message", ({ data }) => onMessage(data));
  const tellOtherTabs = (message: StreamMessage) => {
    if (!signal.aborted) channel?.postMessage(message);
  };
  const lead = () =>
    followStream((message) => {
      onMessage(message);
      tellOtherTabs(message);
    }, signal);

  if (channel && navigator.locks) navigator.locks.request(name, { signal }, lead).catch(() => {});
  else void lead();

  return {
    tellOtherTabs,
    leave() {
      stopped.abort();
      channel?.close();
    },
  };
}
