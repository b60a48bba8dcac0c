/** A queue for heavy work in which each owner has one place at a time, so that nobody waits for all of somebody else's. */
export interface FairQueue {
  /** Work without an owner takes any place. */
  run<T>(owner: string | undefined, task: () => Promise<T>): Promise<T>;
}

export function createFairQueue(places: number): FairQueue {
  const waiting: { readonly owner: string | undefined; readonly begin: () => Promise<unknown> }[] = [];
  const busy = new Set<string | undefined>();
  let running = 0;

  function beginNext(): void {
    const at = running < places ? waiting.findIndex(({ owner }) => !busy.has(owner)) : -1;
    const [next] = at < 0 ? [] : waiting.splice(at, 1);
    if (!next) return;
    const { owner, begin } = next;
    running += 1;
    if (owner !== undefined) busy.add(owner);
    void begin().finally(() => {
      running -= 1;
      busy.delete(owner);
      beginNext();
    });
    beginNext();
  }

  return {
    run: (owner, task) =>
      new Promise((resolve, reject) => {
        waiting.push({ owner, begin: () => task().then(resolve, reject) });
        beginNext();
      }),
  };
}
