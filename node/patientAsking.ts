/**
 * Questions of work that nobody waits for. A network that is away for minutes ends no agent, which would lose all that it
 * has done, and no routine, which often begins as the computer is switched on.
 */
import { setTimeout as delay } from "node:timers/promises";
import { isCodedError } from "./errors.ts";

/** What passes by itself, and has cost nothing. */
const AWAY: readonly string[] = ["PROVIDER_UNAVAILABLE", "PROVIDER_RATE_LIMITED", "PAGE_UNAVAILABLE"];
/** The vendor may want money for these too. */
const BROKEN: readonly string[] = ["PROVIDER_BROKE_OFF", "PROVIDER_TIMEOUT"];
/** The models on this computer often start later than the application. Whoever has begun the work by hand is told at once. */
const NOT_STARTED: readonly string[] = ["LOCAL_MODEL_UNAVAILABLE", "PROVIDER_UNREACHABLE", "NO_MODEL"];
/** Some ten minutes in all, such as for a laptop that its user carries home. */
const PAUSES_MS = [2_000, 10_000, 30_000, 60_000, 180_000, 300_000];

interface Patience {
  /** For work with a budget of its own, which a second answer could pass. */
  readonly paysOnce?: boolean;
  readonly isScheduled?: boolean;
  readonly wait?: (ms: number) => Promise<unknown>;
}

export async function askPatiently<T>(
  ask: () => Promise<T>,
  signal: AbortSignal,
  { paysOnce = false, isScheduled = false, wait = (ms) => delay(ms, undefined, { signal }) }: Patience = {},
): Promise<T> {
  const passing = [...AWAY, ...(paysOnce ? [] : BROKEN), ...(isScheduled ? NOT_STARTED : [])];
  for (const pause of PAUSES_MS) {
    try {
      return await ask();
    } catch (failure) {
      // The account's service writes the same codes in small letters.
      const isPassing = isCodedError(failure) && passing.includes(failure.code.toUpperCase());
      if (!isPassing || signal.aborted) throw failure;
      await wait(pause);
    }
  }
  return ask();
}

/** For a run whose budget a second paid answer could pass. */
export const askWithinBudget = <T>(
  ask: () => Promise<T>,
  signal: AbortSignal,
  isScheduled = true,
): Promise<T> => askPatiently(ask, signal, { paysOnce: true, isScheduled });
