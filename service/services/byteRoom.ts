/**
 * Room in the memory for what people send, and for large replies until they have been read. Both wait before any of it is
 * in the memory, so that no account can fill that with what it never ends or never reads, or hold up others.
 */
import { setImmediate } from "node:timers/promises";
import type { ServiceContext } from "../context.ts";
import { refuse } from "../errors.ts";

const MB = 1_024 * 1_024;
/** Two conversations of the largest size. */
const OF_ACCOUNT = 128 * MB;
const OF_ALL = 512 * MB;
const LONGEST_WAIT_MS = 60_000;
/** A body of the largest size takes no longer on a usual line. */
const USUAL_ARRIVAL_MS = 5_000;

/** What is known of a body while it is coming, or of a reply while it is read. */
export interface Arrival {
  /** Set until all of it is there. */
  cut?: (() => void) | undefined;
  /** Called once all of a body is there: not every sender says how long it is, and then it has room for the longest. */
  weigh?: ((bytes: number) => void) | undefined;
}

export const tooMuchAtOnce = () =>
  refuse(429, "rate_limited", "Too much is being sent at once. Wait until some of it has arrived.");

interface Waiting {
  readonly accountId: string;
  bytes: number;
  readonly enter: () => void;
  readonly arrival?: Arrival | undefined;
  since: number;
}

export function createByteRoom(_: Partial<ServiceContext> = {}) {
  const held = new Map<string, number>();
  const waiting: Waiting[] = [];
  const entered = new Set<Waiting>();
  let total = 0;

  /** Slow bodies of accounts that take more room than whoever waits are no reason to wait. */
  function cutSlow({ accountId, bytes }: Waiting): void {
    const heldBy = (one: Pick<Waiting, "accountId">) => held.get(one.accountId) ?? 0;
    const isSlow = ({ arrival, since }: Waiting) =>
      arrival?.cut && performance.now() - since >= USUAL_ARRIVAL_MS;
    const [largest] = [...entered].filter(isSlow).sort((a, b) => heldBy(b) - heldBy(a));
    if (largest && heldBy(largest) > heldBy({ accountId }) + bytes) largest.arrival?.cut?.();
  }

  function admitWaiting(): void {
    for (const one of [...waiting]) {
      const own = held.get(one.accountId) ?? 0;
      if (own > 0 && own + one.bytes > OF_ACCOUNT) continue;
      if (total > 0 && total + one.bytes > OF_ALL) {
        cutSlow(one);
        continue;
      }
      one.since = performance.now();
      entered.add(one);
      waiting.splice(waiting.indexOf(one), 1);
      held.set(one.accountId, own + one.bytes);
      total += one.bytes;
      one.enter();
    }
  }

  function release(one: Waiting): void {
    const { accountId, bytes } = one;
    entered.delete(one);
    const left = (held.get(accountId) ?? 0) - bytes;
    if (left > 0) held.set(accountId, left);
    else held.delete(accountId);
    total -= bytes;
    admitWaiting();
  }

  function shrink(one: Waiting, bytes: number): void {
    const spare = Math.max(one.bytes - bytes, 0);
    one.bytes -= spare;
    held.set(one.accountId, (held.get(one.accountId) ?? 0) - spare);
    total -= spare;
    admitWaiting();
  }

  return {
    /** Resolves with what frees the room again, or refuses when there was none for a minute. */
    enter: (accountId: string, bytes: number, arrival?: Arrival): Promise<() => void> =>
      new Promise((resolve, reject) => {
        const lookAgain = setInterval(admitWaiting, 1_000).unref();
        const giveUp = setTimeout(() => {
          clearInterval(lookAgain);
          waiting.splice(waiting.indexOf(one), 1);
          reject(tooMuchAtOnce());
        }, LONGEST_WAIT_MS).unref();
        const one: Waiting = {
          accountId,
          bytes,
          arrival,
          since: 0,
          enter() {
            clearInterval(lookAgain);
            clearTimeout(giveUp);
            if (arrival) arrival.weigh = (arrived) => shrink(one, arrived);
            let isReleased = false;
            resolve(() => {
              if (!isReleased) release(one);
              isReleased = true;
            });
          },
        };
        waiting.push(one);
        admitWaiting();
      }),
  };
}

const PIECE_BYTES = 512 * 1_024;

/**
 * As a whole, the bytes would be copied at once. They keep their room in the memory until they are sent: whoever asks again
 * and again, and reads nothing, would fill it.
 */
export function streamInRoom(
  bytes: ArrayBuffer,
  { departure, release }: { departure: Arrival; release: () => void },
): ReadableStream<Uint8Array> {
  let at = 0;
  function end(): void {
    departure.cut = undefined;
    release();
  }
  return new ReadableStream({
    start(controller) {
      departure.cut = () => {
        controller.error(new Error("It was read too slowly."));
        // Not at once: whoever waits for the room is looking through all who do.
        queueMicrotask(release);
        departure.cut = undefined;
      };
    },
    async pull(controller) {
      await setImmediate();
      if (!departure.cut) return;
      const piece = new Uint8Array(bytes, at, Math.min(PIECE_BYTES, bytes.byteLength - at));
      at += piece.length;
      controller.enqueue(piece);
      if (at < bytes.byteLength) return;
      controller.close();
      end();
    },
    cancel: end,
  });
}
