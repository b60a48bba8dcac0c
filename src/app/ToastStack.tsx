/** Shows the notices of the toast bus: the last three, each for six seconds. */
import { useCallback, useEffect, useState } from "react";
import { Toasts } from "#ui/index.ts";
import { subscribeToasts, type Toast } from "../lib/toastBus.ts";

const SHOWN_MS = 6000;

export function ToastStack() {
  const [toasts, setToasts] = useState<readonly Toast[]>([]);

  // Has to stay the same function: the effect below depends on it, and a new one would clear the
  // running timers and leave the notices standing.
  const remove = useCallback(
    (id: string | number) => setToasts((shown) => shown.filter((toast) => toast.id !== id)),
    [],
  );

  useEffect(() => {
    const timers = new Set<ReturnType<typeof setTimeout>>();
    const unsubscribe = subscribeToasts((toast) => {
      // Keeps the last two and adds the new one, so a fourth notice pushes out the first.
      setToasts((shown) => [...shown.slice(-2), toast]);
      // The timer of a notice already pushed out or dismissed still fires, and then finds nothing
      // to remove.
      timers.add(setTimeout(() => remove(toast.id), SHOWN_MS));
    });
    return () => {
      unsubscribe();
      for (const timer of timers) clearTimeout(timer);
    };
  }, [remove]);

  return <Toasts items={toasts} onDismiss={remove} />;
}
