/** Answers from one load for a short while: for what peers may make us look up as often as they like. */
const KEPT_MS = 5_000;

/** Timed by the process's own clock: the computer's may be set back, and a removed device would count for as long. */
export function keepRecent<T>(load: () => Promise<T>, elapsed = () => performance.now()): () => Promise<T> {
  let kept: { readonly until: number; readonly value: Promise<T> } | undefined;
  return () => {
    if (!kept || elapsed() >= kept.until) {
      const value = load();
      value.catch(() => {
        kept = undefined;
      });
      kept = { until: elapsed() + KEPT_MS, value };
    }
    return kept.value;
  };
}
