/** Keeps guessing slow: so many tries within a time, then none until it has passed. */
import { refuse } from "./family.ts";

const MOST_KEYS = 10_000;

export type Limits = ReturnType<typeof createLimits>;

export function createLimits(now: () => number) {
  const tries = new Map<string, number[]>();
  return {
    take(what: string, most: number, minutes = 1): void {
      const since = now() - minutes * 60_000;
      const recent = (tries.get(what) ?? []).filter((at) => at > since);
      if (recent.length >= most) {
        const wait = minutes === 1 ? "a minute" : `${minutes} minutes`;
        throw refuse(429, "rate_limited", `Too many attempts. Wait ${wait} and try again.`);
      }
      if (tries.size >= MOST_KEYS) tries.clear();
      tries.set(what, [...recent, now()]);
    },
  };
}
