/** Listens to an event of the window while a component is mounted, always with its newest listener. */
import { useEffect, useEffectEvent } from "react";

export function useWindowEvent<E extends Event = Event>(name: string, listener: (event: E) => void): void {
  const onEvent = useEffectEvent((event: Event) => listener(event as E));
  useEffect(() => {
    const forward = (event: Event) => onEvent(event);
    window.addEventListener(name, forward);
    return () => window.removeEventListener(name, forward);
  }, [name]);
}
