/** What a form sends: once at a time, with a mark while it is on its way and the text of its failure. */
import { useState } from "react";

export function useSubmission(
  /** What a failure says to the user; nothing when the page shows it in a way of its own. */
  explain: (failure: unknown) => string,
  firstError = "",
) {
  const [error, setError] = useState(firstError);
  const [busy, setBusy] = useState(false);

  const run = async (work: () => Promise<unknown>): Promise<void> => {
    if (busy) return;
    setError("");
    setBusy(true);
    try {
      await work();
    } catch (failure) {
      setError(explain(failure));
    } finally {
      setBusy(false);
    }
  };
  return { busy, error, setError, run };
}
