/**
 * Room in the memory for what people send. A large body waits before any of it is read, so that no account can fill the
 * memory with uploads that it never ends, or hold up those of others.
 */
import type { ServiceContext } from "../context.ts";
import { refuse } from "../errors.ts";

const MB = 1_024 * 1_024;
/** Two conversations of the largest size. */
const OF_ACCOUNT = 128 * MB;
const OF_ALL = 512 * MB;
const LONGEST_WAIT_MS = 60_000;

interface Waiting {
  readonly accountId: string;
  readonly bytes: number;
  readonly enter: () => void;
}

export function createByteRoom(_: Partial<ServiceContext> = {}) {
  const held = new Map<string, number>();
  const waiting: Waiting[] = [];
  let total = 0;

  function admitWaiting(): void {
    for (const one of [...waiting]) {
      const own = held.get(one.accountId) ?? 0;
      if ((own > 0 && own + one.bytes > OF_ACCOUNT) || (total > 0 && total + one.bytes > OF_ALL)) continue;
      waiting.splice(waiting.indexOf(one), 1);
      held.set(one.accountId, own + one.bytes);
      total += one.bytes;
      one.enter();
    }
  }

  function release({ accountId, bytes }: Waiting): void {
    const left = (held.get(accountId) ?? 0) - bytes;
    if (left > 0) held.set(accountId, left);
    else held.delete(accountId);
    total -= bytes;
    admitWaiting();
  }

  return {
    /** Resolves with what frees the room again, or refuses when there was none for a minute. */
    enter: (accountId: string, bytes: number): Promise<() => void> =>
      new Promise((resolve, reject) => {
        const giveUp = setTimeout(() => {
          waiting.splice(waiting.indexOf(one), 1);
          reject(
            refuse(429, "rate_limited", "Too much is being sent at once. Wait until some of it has arrived."),
          );
        }, LONGEST_WAIT_MS).unref();
        const one: Waiting = {
          accountId,
          bytes,
          enter() {
            clearTimeout(giveUp);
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
