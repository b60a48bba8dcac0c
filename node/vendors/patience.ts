/** How long a vendor may take for an answer. It is one rule for all questions, whoever asks and in whatever way. */
import type { VendorId } from "#common/vendors.ts";

/** Models think for minutes, and a slow one on this computer writes for as long. */
export const ANSWER_TIMEOUT_MS = 10 * 60_000;
/** A vendor that falls silent in the midst of its words for so long hangs. */
const SILENCE_TIMEOUT_MS = 80_000;
/**
 * Before it begins to reply, it may take so many times as long: large files are still on their way, and some vendors send
 * nothing at all while the model thinks.
 */
const BEFORE_REPLY = 3;

export interface Patience {
  readonly timeoutMs?: number | undefined;
  /** How long the vendor may be silent, but for the time in which the model thinks. */
  readonly idleTimeoutMs?: number | undefined;
}

export interface RunningPatience {
  /** Aborted when it has ended. */
  readonly signal: AbortSignal;
  timeLeft(): number;
  /** The vendor has shown that it is at work, and the next sign is due. */
  awaitSign(): void;
  /** The question goes out now. */
  awaitReply(): void;
  /** Until its first word the model thinks, many without a sign of life. */
  letThink(): void;
  close(): void;
}

export function createPatience(
  vendor: VendorId,
  { timeoutMs = ANSWER_TIMEOUT_MS, idleTimeoutMs = SILENCE_TIMEOUT_MS }: Patience,
): RunningPatience {
  const timeout = new AbortController();
  const end = () => timeout.abort();
  const startedAt = performance.now();
  const timer = setTimeout(end, timeoutMs);
  let silence: NodeJS.Timeout | undefined;

  function wait(ms: number): void {
    clearTimeout(silence);
    // A model on this computer may have to be loaded first, which takes minutes for a large one.
    if (vendor !== "ollama") silence = setTimeout(end, ms);
  }
  const awaitReply = () => wait(BEFORE_REPLY * idleTimeoutMs);
  awaitReply();

  return {
    signal: timeout.signal,
    timeLeft: () => timeoutMs - (performance.now() - startedAt),
    awaitSign: () => wait(idleTimeoutMs),
    awaitReply,
    letThink: () => clearTimeout(silence),
    close() {
      clearTimeout(timer);
      clearTimeout(silence);
    },
  };
}
