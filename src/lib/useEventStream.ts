/**
 * Server-sent events of one address. All that listen to it share a connection, which is taken up again when it breaks.
 * A hidden page holds none, since a browser opens only a few to one host.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { parseJson } from "#common/normalise.ts";

const RECONNECT_MS = 3_000;

interface Listener {
  onEvent(event: unknown): void;
  onLive(isLive: boolean): void;
}

interface Stream {
  readonly listeners: Set<Listener>;
  isLive: boolean;
  close(): void;
}

const streams = new Map<string, Stream>();

function openStream(url: string): Stream {
  let source: EventSource | undefined;
  let timer: number | undefined;
  const stream: Stream = {
    listeners: new Set(),
    isLive: false,
    close() {
      disconnect();
      document.removeEventListener("visibilitychange", follow);
      streams.delete(url);
    },
  };
  function setLive(isLive: boolean): void {
    if (stream.isLive === isLive) return;
    stream.isLive = isLive;
    for (const { onLive } of stream.listeners) onLive(isLive);
  }
  function disconnect(): void {
    clearTimeout(timer);
    source?.close();
    source = undefined;
  }
  function connect(): void {
    source = new EventSource(url, { withCredentials: true });
    source.onopen = () => setLive(true);
    source.onmessage = ({ data }) => {
      const event = parseJson(data);
      if (event) for (const { onEvent } of stream.listeners) onEvent(event);
    };
    source.onerror = () => {
      // Left open, the browser would reconnect beside the timer.
      disconnect();
      setLive(false);
      timer = window.setTimeout(connect, RECONNECT_MS);
    };
  }
  function follow(): void {
    disconnect();
    if (document.hidden) setLive(false);
    else connect();
  }
  document.addEventListener("visibilitychange", follow);
  if (!document.hidden) connect();
  streams.set(url, stream);
  return stream;
}

/**
 * Tells whether the connection stands. `onEvent` gets each event. Each time the connection is made it gets nothing,
 * since events may have been missed before; and when the connection ends, since that may be the end of the user's right
 * to read, which the next request tells.
 */
export function useEventStream<T>(url: string, onEvent: (event: T | undefined) => void): boolean {
  const [isLive, setLive] = useState(false);
  const tell = useEffectEvent(onEvent);
  useEffect(() => {
    const stream = streams.get(url) ?? openStream(url);
    const listener: Listener = {
      onEvent: (event) => tell(event as T),
      onLive(isLive) {
        setLive(isLive);
        if (isLive || !document.hidden) tell(undefined);
      },
    };
    stream.listeners.add(listener);
    setLive(stream.isLive);
    return () => {
      stream.listeners.delete(listener);
      if (stream.listeners.size === 0) stream.close();
    };
  }, [url]);
  return isLive;
}
