/**
 * Questions of work that nobody waits for. A network that is away for minutes ends no agent, which would lose all that it
 * has done, and no routine, which often begins as the computer is switched on.
 */
import { setTimeout as delay } from "node:timers/promises";
import { isCodedError } from "./errors.ts";

/** What passes by itself. */
const PASSING = [
  "PROVIDER_UNAVAILABLE",
  "PROVIDER_RATE_LIMITED",
  "PROVIDER_BROKE_OFF",
  "PROVIDER_TIMEOUT",
  "PAGE_UNAVAILABLE",
] as const;
/** Some ten minutes in all, such as for a laptop that its user carries home. */
const PAUSES_MS = [2_000, 10_000, 30_000, 60_000, 180_000, 300_000];

type Wait = (ms: number, signal: AbortSignal) => Promise<unknown>;

export async function askPatiently<T>(
  ask: () => Promise<T>,
  signal: AbortSignal,
  wait: Wait = (ms) => delay(ms, undefined, { signal }),
): Promise<T> {
  for (const pause of PAUSES_MS) {
    try {
      return await ask();
    } catch (failure) {
      const isPassing = isCodedError(failure) && PASSING.some((code) => code === failure.code);
      if (!isPassing || signal.aborted) throw failure;
      await wait(pause, signal);
    }
  }
  return ask();
}
