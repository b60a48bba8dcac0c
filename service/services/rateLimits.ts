/** Keeps guessing slow: so many tries within a time, then none until it has passed. */

import { MINUTE_MS } from "#common/periods.ts";
import type { ServiceContext } from "../context.ts";
import { refuse } from "../errors.ts";
import { hashToken } from "./auth/tokens.ts";

/** How long one account may hold the thread within a minute. The work that passes this limit still ends. */
const HEAVY_MS_A_MINUTE = 5_000;

/** A thread for a PDF takes a second to start, and somebody may add a dozen papers in a row. */
const USUAL_PDF_MS = 3_000;

export function createRateLimits({ steadyNow: now }: Pick<ServiceContext, "steadyNow">) {
  /** When each try stops counting. Keys are hashed, so that long made-up ones weigh no more than others. */
  const expiries = new Map<string, number[]>();
  /** The time that each account has used, in the minute that ends at `until`. */
  const usedTimes = new Map<string, { ms: number; until: number }>();
  let nextSweep = 0;

  /** Only entries whose time has passed are dropped: a flood of new keys must not end a running limit. */
  function sweep(): void {
    nextSweep = now() + MINUTE_MS;
    for (const [key, times] of expiries) if (times.every((time) => time <= now())) expiries.delete(key);
    for (const [key, { until }] of usedTimes) if (until <= now()) usedTimes.delete(key);
  }

  /**
   * Gives what counts the time that an account takes now, or refuses with 429 when it has used up this minute's. What takes
   * no longer than `usualMs` counts nothing.
   */
  function openTime(accountId: string, usualMs = 0): () => void {
    if (now() >= nextSweep) sweep();
    const started = now();
    const running = usedTimes.get(accountId);
    const used = running && running.until > started ? running : { ms: 0, until: started + MINUTE_MS };
    if (used.ms >= HEAVY_MS_A_MINUTE)
      throw refuse(
        429,
        "rate_limited",
        "Your last requests took the service too long. Wait a minute and try again.",
        { retry_after: Math.ceil((used.until - started) / 1_000) },
      );
    usedTimes.set(accountId, used);
    return () => {
      used.ms += Math.max(0, now() - started - usualMs);
      // What took minutes at once is followed by a minute's rest. No more: on a laptop it may have slept through a night.
      if (used.ms >= HEAVY_MS_A_MINUTE)
        used.until = Math.max(used.until, now() + Math.min(used.ms, MINUTE_MS));
    };
  }

  function refuseUntil(until: number) {
    const minutes = Math.ceil((until - now()) / MINUTE_MS);
    const hours = Math.ceil(minutes / 60);
    const wait = minutes === 1 ? "a minute" : minutes < 120 ? `${minutes} minutes` : `${hours} hours`;
    return refuse(429, "rate_limited", `Too many attempts. Wait ${wait} and try again.`, {
      retry_after: Math.ceil((until - now()) / 1_000),
    });
  }

  /** Counts a try, or several at once. Where there were too many, it answers when they would count, and counts none. */
  function count(what: string, most: number, minutes = 1, tries = 1): number | undefined {
    if (now() >= nextSweep) sweep();
    const key = hashToken(what);
    const running = (expiries.get(key) ?? []).filter((time) => time > now());
    const tooMany = running.length + tries - most;
    if (tooMany > 0) return Math.min(...running.slice(tooMany - 1));
    expiries.set(key, [...running, ...Array<number>(tries).fill(now() + minutes * MINUTE_MS)]);
    return undefined;
  }

  return {
    openTime,
    count,
    /** For the queue of PDFs, in which each account has one place. Their time is their own: the question that brings one has its text screened. */
    placeOf: (accountId: string) => ({
      id: accountId,
      countTime: () => openTime(`${accountId} PDF`, USUAL_PDF_MS),
    }),

    /** Counts a try, or several at once, or refuses with 429. */
    take(what: string, most: number, minutes = 1, tries = 1): void {
      const until = count(what, most, minutes, tries);
      if (until === undefined) return;
      throw refuseUntil(until);
    },
    refuseUntil,

    /** Runs synchronous work and counts its time, or refuses with 429 when the account has used up this minute's. */
    takeTime<Result>(accountId: string, work: () => Result, usualMs = 0): Result {
      const countTime = openTime(accountId, usualMs);
      try {
        return work();
      } finally {
        countTime();
      }
    },
  };
}
