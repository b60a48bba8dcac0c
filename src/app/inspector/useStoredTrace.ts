/** Fetches a conversation's stored trace. One that is still being saved is asked for twice more. */
import { useEffect, useState } from "react";
import { ApiError } from "../../lib/api/errors.ts";
import { normalizeReplyTrace, type ReplyTrace } from "../../lib/inspector/trace.ts";
import { loadStoredTrace } from "./api.ts";

/**
 * Counted down from call to call, so at most three requests go out, with two seconds of waiting
 * before the second and the third.
 */
const RETRIES = 2;
const RETRY_DELAY_MS = 2000;

type Outcome = ReplyTrace | "failed";

/** Null without a conversation to ask about. */
export function useStoredTrace(threadId: string | null): Outcome | "loading" | null {
  const [outcome, setOutcome] = useState<Outcome | null>(null);

  useEffect(() => {
    if (!threadId) return;
    let wanted = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const ask = async (retriesLeft: number) => {
      const askAgain = () => {
        timer = setTimeout(() => ask(retriesLeft - 1), RETRY_DELAY_MS);
      };
      try {
        const trace = normalizeReplyTrace(await loadStoredTrace(threadId));
        if (!wanted) return;
        // A trace still marked pending after the last retry is shown as it is, and does not count
        // as failed.
        if (trace._pending && retriesLeft > 0) askAgain();
        else setOutcome(trace);
      } catch (failure) {
        if (!wanted) return;
        const status = failure instanceof ApiError ? failure.status : undefined;
        // A 404 can mean that nothing is stored yet, so it is retried like a pending trace. Other
        // failures end the asking at once.
        if (status === 404 && retriesLeft > 0) return askAgain();
        console.warn("[TraceView] trace fetch failed", status, (failure as Error).message);
        setOutcome("failed");
      }
    };
    void ask(RETRIES);
    return () => {
      // An answer still on its way is dropped and a waiting retry is cancelled. Clearing the
      // outcome makes the next conversation start at "loading" rather than with the trace of the
      // one before.
      wanted = false;
      clearTimeout(timer);
      setOutcome(null);
    };
  }, [threadId]);

  return threadId ? (outcome ?? "loading") : null;
}
