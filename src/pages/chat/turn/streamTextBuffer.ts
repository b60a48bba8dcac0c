/** Collects the pieces of a streamed text and hands them on at most once for each scheduled moment. */

export function createStreamTextBuffer(owner: {
  flush(text: string): void;
  schedule(callback: () => void): void;
}) {
  let pending = "";
  let isScheduled = false;
  /** A callback that was scheduled under an earlier number does nothing. */
  let generation = 0;

  function flush(): void {
    const text = pending;
    pending = "";
    isScheduled = false;
    if (text) owner.flush(text);
  }

  return {
    flush,
    append(text: string): void {
      pending += text;
      if (isScheduled) return;
      isScheduled = true;
      const mine = ++generation;
      owner.schedule(() => mine === generation && flush());
    },
    clear(): void {
      pending = "";
      isScheduled = false;
      generation++;
    },
  };
}

const LONGEST_FRAME_MS = 500;

/** A hidden tab draws no frames, and what arrives there is kept all the same. */
export function onNextFrame(callback: () => void): void {
  let isDone = false;
  const run = () => {
    clearTimeout(timer);
    if (!isDone) callback();
    isDone = true;
  };
  const timer = setTimeout(run, LONGEST_FRAME_MS);
  globalThis.requestAnimationFrame?.(run);
}
