/** Topics in memory, and the one writer of streams to clients. */
import type { ServiceContext } from "../context.ts";

const HEARTBEAT_MS = 15_000;
/** A reader that has stopped reading is let go before its events fill the memory. */
const MAX_UNREAD_BYTES = 64 * 1_024 * 1_024;

export interface EventStream {
  /** `name` becomes the `event:` line of a server-sent event. */
  send(data: unknown, name?: string): void;
  end(): void;
  /** Runs once: when the client has gone, the stream has ended or the service closes. */
  onClose(listener: () => void): void;
  readonly signal: AbortSignal;
}

export interface StreamOptions {
  /** Server-sent events unless this says otherwise. */
  readonly format?: keyof typeof FORMATS;
  /** Asked before each write: the stream ends once the session or the membership has. */
  readonly isAllowed?: () => boolean;
  /** Sent as the heartbeat, for clients that only count events as signs of life. */
  readonly heartbeat?: object;
  readonly headers?: Record<string, string>;
}

const FORMATS = {
  sse: {
    type: "text/event-stream",
    idle: ":\n\n",
    write: (data: unknown, name?: string) =>
      `${name ? `event: ${name}\n` : ""}data: ${JSON.stringify(data)}\n\n`,
  },
  ndjson: {
    type: "application/x-ndjson",
    idle: "\n",
    write: (data: unknown) => `${JSON.stringify(data)}\n`,
  },
};

type Format = (typeof FORMATS)[keyof typeof FORMATS];
type Subscriber = (data: unknown, name?: string) => void;

export function createEvents({ onClose }: ServiceContext) {
  const topics = new Map<string, Set<Subscriber>>();
  const openStreams = new Set<EventStream>();
  onClose(() => {
    for (const stream of openStreams) stream.end();
  });

  let latest: { data: unknown; name: string | undefined; format: Format; bytes: Buffer } | undefined;

  /** Written once for all who hear it now, and held in memory once however many have yet to read it. */
  function encode(format: Format, data: unknown, name?: string): Buffer {
    if (!latest || latest.data !== data || latest.name !== name || latest.format !== format) {
      latest = { data, name, format, bytes: Buffer.from(format.write(data, name)) };
      // Whoever sent it may change it afterwards.
      queueMicrotask(() => {
        latest = undefined;
      });
    }
    return latest.bytes;
  }

  /** Returns the function that unsubscribes. */
  function subscribe(topic: string, subscriber: Subscriber): () => void {
    const subscribers = topics.get(topic) ?? new Set();
    topics.set(topic, subscribers.add(subscriber));
    return () => {
      if (subscribers.delete(subscriber) && subscribers.size === 0) topics.delete(topic);
    };
  }

  /** A reply that stays open until `end` or until the client goes. What `start` throws refuses the request. */
  function openStream(start: (stream: EventStream) => void, options: StreamOptions = {}): Response {
    const format = FORMATS[options.format ?? "sse"];
    const closed = new AbortController();
    const { signal } = closed;
    let controller: ReadableStreamDefaultController<Uint8Array>;
    const body = new ReadableStream<Uint8Array>(
      {
        start(given) {
          controller = given;
        },
        cancel: () => closed.abort(),
      },
      new ByteLengthQueuingStrategy({ highWaterMark: MAX_UNREAD_BYTES }),
    );

    function write(prepare: () => Buffer): void {
      if (signal.aborted) return;
      if (options.isAllowed?.() === false) stream.end();
      else if ((controller.desiredSize ?? 0) > 0) controller.enqueue(prepare());
      else {
        // Closed in order, it would hold what is unread for as long as the connection stands.
        controller.error(new Error("A client has stopped reading its events."));
        closed.abort();
      }
    }
    const stream: EventStream = {
      signal,
      send: (data, name) => write(() => encode(format, data, name)),
      onClose: (listener) => (signal.aborted ? listener() : signal.addEventListener("abort", listener)),
      end() {
        if (signal.aborted) return;
        controller.close();
        closed.abort();
      },
    };

    // The first bytes make the headers leave at once.
    write(() => Buffer.from(format.idle));
    start(stream);
    const beat = options.heartbeat ? format.write(options.heartbeat) : format.idle;
    const heartbeat = setInterval(write, HEARTBEAT_MS, () => Buffer.from(beat));
    openStreams.add(stream);
    stream.onClose(() => {
      clearInterval(heartbeat);
      openStreams.delete(stream);
    });
    return new Response(body, { headers: { "Content-Type": format.type, ...options.headers } });
  }

  return {
    subscribe,
    openStream,
    publish(topic: string, data: unknown, name?: string): void {
      for (const subscriber of topics.get(topic) ?? []) subscriber(data, name);
    },
    /** A stream of everything that is published to the topic from now on. */
    streamTopic: (topic: string, options?: StreamOptions): Response =>
      openStream((stream) => stream.onClose(subscribe(topic, stream.send)), options),
  };
}
