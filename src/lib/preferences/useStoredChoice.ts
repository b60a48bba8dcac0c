/** A choice kept in browser storage that every open use of it follows, in this tab and, where asked, in others. */
import { useCallback, useSyncExternalStore } from "react";

export function useStoredChoice<T extends string | boolean>(
  read: () => T,
  { changed, key }: { changed: string; key?: string },
): T {
  const subscribe = useCallback(
    (notify: () => void) => {
      const onStorage = (event: StorageEvent) => {
        if (key && (event.key === key || event.key === null)) notify();
      };
      window.addEventListener(changed, notify);
      window.addEventListener("storage", onStorage);
      return () => {
        window.removeEventListener(changed, notify);
        window.removeEventListener("storage", onStorage);
      };
    },
    [changed, key],
  );
  return useSyncExternalStore(subscribe, read);
}
