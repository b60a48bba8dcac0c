/** The browser's own protocol over its pipe: one JSON message after another, each ended by a zero byte. */
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { CodedError } from "#node/errors.ts";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type Off = () => void;

/** One thing that is driven: the browser itself, a page, a frame in a process of its own, a worker. */
export interface Session {
  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]["paramsType"]
  ): Promise<Commands[M]["returnType"]>;
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): Off;
}

export interface Connection {
  readonly browser: Session;
  /** A session that the browser has announced or handed out. */
  session(id: string): Session;
  readonly closed: boolean;
  onClosed(listener: () => void): void;
}

interface Message {
  id?: number;
  sessionId?: string;
  method: keyof Events;
  params: unknown;
  result: unknown;
  error?: { message: string };
}

interface Call {
  readonly method: string;
  readonly sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(failure: Error): void;
}

export const browserGone = () => new CodedError("BROWSER_GONE", "The window's browser has ended.");
export const pageGone = () => new CodedError("PAGE_GONE", "The page's process has ended.");

/** These bring a page back whose process was lost. It would answer nothing else. */
const REVIVING = ["Page.navigate", "Page.reload"];

export function connect(input: Writable, output: Readable): Connection {
  const pending = new Map<number, Call>();
  const sessions = new Map<string | undefined, { session: Session; events: EventEmitter }>();
  const lost = new Set<string | undefined>();
  const ending = new EventEmitter();
  let closed = false;
  let count = 0;
  let parts: Buffer[] = [];

  const open = (id: string | undefined) => {
    const known = sessions.get(id);
    if (known) return known;
    const events = new EventEmitter().setMaxListeners(0);
    const session: Session = {
      send: (method, ...[params]) =>
        new Promise((resolve, reject) => {
          if (closed) return reject(browserGone());
          if (lost.has(id) && !REVIVING.includes(method)) return reject(pageGone());
          count += 1;
          pending.set(count, { method, sessionId: id, resolve: resolve as Call["resolve"], reject });
          input.write(`${JSON.stringify({ id: count, method, params, sessionId: id })}\0`);
        }),
      on(event, listener) {
        events.on(event, listener);
        return () => void events.off(event, listener);
      },
    };
    const made = { session, events };
    sessions.set(id, made);
    return made;
  };

  /** What a page was asked before its process was lost, nobody answers any more. */
  const abandon = (sessionId: string | undefined) => {
    for (const [id, call] of pending) {
      if (call.sessionId !== sessionId) continue;
      pending.delete(id);
      call.reject(pageGone());
    }
  };

  const take = (message: Message) => {
    if (message.id !== undefined) {
      const call = pending.get(message.id);
      pending.delete(message.id);
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
      else call?.resolve(message.result);
      return;
    }
    // What is said of a session may come in the same read as its announcement.
    if (message.method === "Target.attachedToTarget")
      open((message.params as Events["Target.attachedToTarget"][0]).sessionId);
    sessions.get(message.sessionId)?.events.emit(message.method, message.params);
    if (message.method === "Inspector.targetReloadedAfterCrash") lost.delete(message.sessionId);
    if (message.method === "Inspector.targetCrashed") {
      lost.add(message.sessionId);
      abandon(message.sessionId);
    }
    if (message.method === "Target.detachedFromTarget") {
      const { sessionId } = message.params as Events["Target.detachedFromTarget"][0];
      sessions.delete(sessionId);
      lost.delete(sessionId);
      abandon(sessionId);
    }
  };

  const read = (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      const text = parts.length === 1 ? (parts[0] as Buffer).toString() : Buffer.concat(parts).toString();
      parts = [];
      start = end + 1;
      try {
        take(JSON.parse(text) as Message);
      } catch (failure) {
        // A listener's fault must not cost the messages behind it.
        queueMicrotask(() => {
          throw failure;
        });
      }
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  };

  const close = () => {
    if (closed) return;
    closed = true;
    for (const call of pending.values()) call.reject(browserGone());
    pending.clear();
    ending.emit("closed");
  };

  output.on("data", read);
  for (const stream of [input, output]) stream.on("close", close).on("error", close);

  return {
    browser: open(undefined).session,
    session: (id) => open(id).session,
    get closed() {
      return closed;
    },
    onClosed(listener) {
      if (closed) queueMicrotask(listener);
      else ending.once("closed", listener);
    },
  };
}
