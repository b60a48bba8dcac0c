/** Waits that have a longest time and that can be cut short, for one run or for all. */

export interface RunWait {
  /** True when the time has run out, false when the wait was cut short. */
  readonly ended: Promise<boolean>;
  end(): void;
}

export function createRunWaits() {
  const waits = new Map<RunWait, string>();
  return {
    begin(runId: string, ms: number): RunWait {
      let finish = (_timedOut: boolean) => {};
      const ended = new Promise<boolean>((resolve) => {
        finish = resolve;
      });
      const settle = (timedOut: boolean) => {
        clearTimeout(timer);
        waits.delete(wait);
        finish(timedOut);
      };
      const timer = setTimeout(() => settle(true), ms);
      const wait: RunWait = { ended, end: () => settle(false) };
      waits.set(wait, runId);
      return wait;
    },
    release(runId?: string): void {
      for (const [wait, owner] of [...waits]) if (runId === undefined || owner === runId) wait.end();
    },
  };
}
