/** Switches the account's active profile, and knows how the last switch went. */
import { useEffect, useState } from "react";
import { personaStore } from "../../../lib/stores/personas.ts";

/** A switch that is over sooner shows no spinner. */
const SPINNER_DELAY_MS = 200;
const TOAST_MS = 3000;

export interface SwitchError {
  personaId: string;
  message: string;
  action: { label?: string; kind?: string } | undefined;
}

export function usePersonaSwitch(activeId: string, onSwitched: () => void) {
  const [switchingTo, setSwitchingTo] = useState<string | null>(null);
  const [slowId, setSlowId] = useState<string | null>(null);
  const [error, setError] = useState<SwitchError | null>(null);
  const [toast, setToast] = useState<{ text: string } | null>(null);

  useEffect(() => {
    // A switch that ends within 200 ms clears this timer before it fires, so `slowId` never gets
    // its id. After a longer one, the null follows with no delay and takes the id out again.
    const timer = setTimeout(() => setSlowId(switchingTo), switchingTo ? SPINNER_DELAY_MS : 0);
    return () => clearTimeout(timer);
  }, [switchingTo]);

  // Each toast is a new object, so one with the same text as the last still gets its full 3
  // seconds.
  useEffect(() => {
    if (!toast) return;
    const timer = setTimeout(() => setToast(null), TOAST_MS);
    return () => clearTimeout(timer);
  }, [toast]);

  async function switchTo(personaId: string): Promise<void> {
    // The active persona can be chosen again only while the store's status is "error", as another
    // try.
    if (switchingTo || (personaId === activeId && personaStore.getState().status !== "error")) return;
    setSwitchingTo(personaId);
    setError(null);
    await personaStore.getState().activate(personaId);
    setSwitchingTo(null);
    // Read after the wait, since the store's `lastError` decides here whether the switch failed.
    // If so, neither `onSwitched` nor the toast follows.
    const { lastError, activeName, activeGreeting } = personaStore.getState();
    if (lastError) {
      const action = (lastError.action as { primary?: SwitchError["action"] } | null)?.primary;
      return setError({ personaId, message: lastError.message || "Failed to switch persona", action });
    }
    onSwitched();
    setToast({ text: `${activeName || "Corvane"} · ${activeGreeting || "Hey, what are we working on?"}` });
  }

  return {
    switchTo,
    isSwitching: switchingTo !== null,
    spinnerId: switchingTo && slowId,
    error,
    clearError: () => setError(null),
    toast: toast?.text,
  };
}
