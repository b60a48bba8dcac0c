/** Many requests at once over one channel, and an end for a session whose peer has fallen silent. */

import type { DeviceCertificate, MuxOptions, PeerMux } from "#core/wsp/engineTypes.ts";
import { messageOf } from "#node/errors.ts";
import { type Channel, LARGEST_FRAME } from "./channel.ts";

const REQUEST = 1;
const REPLY = 2;
const FAILURE = 3;
const PING = 4;
const HEADER = 5;

export interface Pace {
  /** Time is counted in beats, so that a computer that slept or was busy does not take its peers for gone. */
  readonly beatMs: number;
  readonly silentBeats: number;
  readonly answerBeats: number;
  readonly idleBeats: number;
}
/** Gone after 15 s of silence, no answer after 30 s, unused for 2 minutes. */
const PACE: Pace = { beatMs: 5_000, silentBeats: 3, answerBeats: 6, idleBeats: 24 };

/**
 * When the last packet of a request or reply is lost, the stream notices only after a second. Whatever follows
 * it shows the gap at once, so while nothing comes back something small is sent after it.
 */
const NUDGE_MS = 30;
const MAX_NUDGES = 5;

/** What one peer may have us work on at a time. */
const MAX_RUNNING = 256;

interface Waiting {
  readonly resolve: (reply: unknown) => void;
  readonly reject: (failure: Error) => void;
  beats: number;
}

export function createMux(
  channel: Channel,
  peerCert: DeviceCertificate,
  { onRequest }: MuxOptions,
  pace: Pace = PACE,
): PeerMux {
  const waiting = new Map<number, Waiting>();
  let nextId = 0;
  let running = 0;
  let silent = 0;
  let idle = 0;
  let nudges = 0;
  let nudging: NodeJS.Timeout | undefined;
  let closed = false;

  function send(kind: number, id: number, payload: string): void {
    if (closed) return;
    const frame = Buffer.allocUnsafe(HEADER + Buffer.byteLength(payload));
    frame[0] = kind;
    frame.writeUInt32LE(id, 1);
    frame.write(payload, HEADER);
    if (frame.length > LARGEST_FRAME - 64) throw new Error("That is too much for one request.");
    channel.send(frame);
    if (kind === PING) return;
    nudges = MAX_NUDGES;
    if (!nudging) nudging = setTimeout(nudge, NUDGE_MS).unref();
  }

  function nudge(): void {
    nudging = undefined;
    if (closed || nudges-- <= 0) return;
    send(PING, 0, "");
    nudging = setTimeout(nudge, NUDGE_MS).unref();
  }

  async function answer(id: number, payload: string): Promise<void> {
    try {
      const [operation, body] = JSON.parse(payload) as [string, unknown];
      const reply = await onRequest({ operation: String(operation), body, peerCert });
      send(REPLY, id, JSON.stringify(reply) ?? "null");
    } catch (failure) {
      send(FAILURE, id, messageOf(failure).slice(0, 1_000));
    }
  }

  /** A request counts until the peer takes replies, but is kept in memory only until it is answered. */
  function serve(id: number, payload: string): void {
    if (running >= MAX_RUNNING) return void send(FAILURE, id, "E_TOO_MANY_REQUESTS");
    running++;
    void answer(id, payload)
      .then(channel.drained)
      .then(() => running--);
  }

  function receive(frame: Buffer): void {
    silent = 0;
    const kind = frame[0];
    if (kind === PING) return;
    idle = 0;
    nudges = 0;
    const id = frame.readUInt32LE(1);
    const payload = frame.toString("utf8", HEADER);
    if (kind === REQUEST) return void serve(id, payload);
    const call = waiting.get(id);
    if (kind === REPLY) call?.resolve(JSON.parse(payload));
    else call?.reject(new Error(payload));
    // Last, so that a reply that is no JSON, which ends the session, fails the call with it.
    waiting.delete(id);
  }

  function finish(): void {
    if (closed) return;
    closed = true;
    clearInterval(beat);
    for (const call of waiting.values()) call.reject(new Error("The session with this peer has ended."));
    waiting.clear();
  }

  const beat = setInterval(() => {
    for (const [id, call] of waiting) {
      if (++call.beats <= pace.answerBeats) continue;
      waiting.delete(id);
      call.reject(new Error("The peer did not answer."));
    }
    if (++silent > pace.silentBeats) return void channel.stream.destroy();
    if (waiting.size + running === 0 && ++idle > pace.idleBeats) return close();
    send(PING, 0, "");
  }, pace.beatMs);
  beat.unref();

  function close(): void {
    finish();
    channel.end();
    // A peer that is gone never confirms the end.
    setTimeout(() => channel.stream.destroy(), 1_000).unref();
  }

  channel.stream.on("end", close);
  channel.stream.on("close", finish);
  channel.onFrame(receive);

  return {
    request(operation, body) {
      if (closed) return Promise.reject(new Error("The session with this peer has ended."));
      idle = 0;
      const id = nextId++ >>> 0;
      return new Promise((resolve, reject) => {
        send(REQUEST, id, JSON.stringify([operation, body]));
        waiting.set(id, { resolve, reject, beats: 0 });
      });
    },
    close,
    get closed() {
      return closed;
    },
  };
}
