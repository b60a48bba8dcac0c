/** Actions that may run beside each other, each under its own name: one that ends leaves the others marked. */
import { useCallback, useState } from "react";
import { errorText } from "#ui/index.ts";

export function useActions(onError: (message: string) => void) {
  const [running, setRunning] = useState<readonly string[]>([]);
  const run = useCallback(
    async (name: string, work: () => Promise<unknown>) => {
      setRunning((now) => [...now, name]);
      try {
        await work();
      } catch (failure) {
        onError(errorText(failure));
      } finally {
        setRunning((now) => now.toSpliced(now.indexOf(name), 1));
      }
    },
    [onError],
  );
  return { running, run };
}
