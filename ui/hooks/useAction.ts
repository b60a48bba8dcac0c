/** An action that the user started: a marker while it runs, and the text of its failure. */
import { useCallback, useEffect, useRef, useState } from "react";
import { errorText } from "../helpers/errorText.ts";
import { useKeptFocus } from "./useKeptFocus.ts";

export interface Action {
  busy: boolean;
  error: string;
  /** For what the form finds wrong before it sends. */
  setError(text: string): void;
  clearError(): void;
  /** Answers whether the work succeeded. Nothing starts while another run is under way. */
  run(work: () => Promise<unknown>, fallback?: string): Promise<boolean>;
}

/** `explain` words a failure for the user (by default its message); "" when the page shows it another way. */
export function useAction(explain?: (failure: unknown) => string, initialError = ""): Action {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(initialError);
  useKeptFocus(busy);
  const running = useRef(false);
  const explainer = useRef(explain);
  explainer.current = explain;
  const gone = useRef(false);
  useEffect(() => {
    gone.current = false;
    return () => {
      gone.current = true;
    };
  }, []);

  const run = useCallback(async (work: () => Promise<unknown>, fallback?: string) => {
    if (running.current) return false;
    running.current = true;
    setBusy(true);
    setError("");
    try {
      await work();
      return true;
    } catch (failure) {
      if (!gone.current) setError(explainer.current?.(failure) ?? errorText(failure, fallback));
      return false;
    } finally {
      running.current = false;
      if (!gone.current) setBusy(false);
    }
  }, []);

  return { busy, error, setError, clearError: useCallback(() => setError(""), []), run };
}
