/** Keeps guessing slow: so many tries within a time, then none until it has passed. */

import { MINUTE_MS } from "../../../common/periods.ts";
import type { ServiceContext } from "../context.ts";
import { refuse } from "../errors.ts";
import { hashToken } from "./tokens.ts";

export function createRateLimits({ now }: Pick<ServiceContext, "now">) {
  /** When each try stops counting. Keys are hashed, so that long made-up ones weigh no more than others. */
  const expiries = new Map<string, number[]>();
  let nextSweep = 0;

  /** Only entries whose time has passed are dropped: a flood of new keys must not end a running limit. */
  function sweep(): void {
    nextSweep = now() + MINUTE_MS;
    for (const [key, times] of expiries) if (times.every((time) => time <= now())) expiries.delete(key);
  }

  return {
    /** Counts a try, or refuses it with 429. */
    take(what: string, most: number, minutes = 1): void {
      if (now() >= nextSweep) sweep();
      const key = hashToken(what);
      const running = (expiries.get(key) ?? []).filter((time) => time > now());
      if (running.length >= most) {
        const wait = minutes === 1 ? "a minute" : `${minutes} minutes`;
        throw refuse(429, "rate_limited", `Too many attempts. Wait ${wait} and try again.`, {
          retry_after: Math.ceil((Math.min(...running) - now()) / 1_000),
        });
      }
      expiries.set(key, [...running, now() + minutes * MINUTE_MS]);
    },
  };
}
