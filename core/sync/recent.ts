/** Answers from one load for a short while: for what peers may make us look up as often as they like. */
export function keepRecent<T>(load: () => Promise<T>, now: () => number, ms = 5_000): () => Promise<T> {
  let kept: { readonly until: number; readonly value: Promise<T> } | undefined;
  return () => {
    if (!kept || now() >= kept.until) {
      const value = load();
      value.catch(() => {
        kept = undefined;
      });
      kept = { until: now() + ms, value };
    }
    return kept.value;
  };
}
