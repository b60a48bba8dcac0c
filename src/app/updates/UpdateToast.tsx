/** Offers a new version of the app. Dismissing it in one tab dismisses it in all. */
import { useEffect, useState } from "react";
import { localStore } from "#ui/helpers/storage.ts";
import { Button, Notice } from "#ui/index.ts";
import { type AppUpdate, UPDATE_EVENT, wantReload } from "./registerServiceWorker.ts";

/** The new worker normally reloads the page by taking over. */
const UPDATE_RELOAD_DELAY_MS = 3000;
const ACKNOWLEDGED = "acknowledged";

/**
 * Updates without a version share the key that ends in “unknown”, so dismissing one dismisses them
 * all.
 */
const keyOf = ({ version }: AppUpdate) => `dw:sw-update:${version ?? "unknown"}`;

/**
 * The wish to reload is noted before the worker is told anything. Its takeover may follow at once,
 * and without the note unsaved input would hold the reload back.
 */
async function activate({ worker }: AppUpdate): Promise<void> {
  wantReload();
  const reload = () => window.location.reload();
  let waiting = worker;
  try {
    const registration = await navigator.serviceWorker.getRegistration();
    // No worker is waiting any more, so there is none to tell and loading the page again is
    // enough.
    if (registration && !registration.waiting) return reload();
    // A later version may have taken the place of the announced worker.
    waiting = registration?.waiting ?? worker;
  } catch {
    // The announced worker will do.
  }
  try {
    waiting.postMessage({ type: "SKIP_WAITING" });
    // Covers a takeover that doesn't come in time.
    setTimeout(reload, UPDATE_RELOAD_DELAY_MS);
  } catch {
    reload();
  }
}

export function UpdateToast() {
  const [update, setUpdate] = useState<AppUpdate | null>(null);

  useEffect(() => {
    const onUpdate = (event: Event) => {
      const { detail } = event as CustomEvent<AppUpdate>;
      if (detail.worker && localStore.get(keyOf(detail)) !== ACKNOWLEDGED) setUpdate(detail);
    };
    window.addEventListener(UPDATE_EVENT, onUpdate);
    return () => window.removeEventListener(UPDATE_EVENT, onUpdate);
  }, []);

  useEffect(() => {
    if (!update) return;
    // A storage event reaches the other tabs, not the one that wrote. That is why dismiss also
    // clears its own state.
    const onStorage = (event: StorageEvent) => {
      if (event.key === keyOf(update) && event.newValue === ACKNOWLEDGED) setUpdate(null);
    };
    window.addEventListener("storage", onStorage);
    return () => window.removeEventListener("storage", onStorage);
  }, [update]);

  if (!update) return null;
  const dismiss = () => {
    localStore.set(keyOf(update), ACKNOWLEDGED);
    setUpdate(null);
  };
  return (
    <Notice
      className="update-toast"
      role="status"
      onDismiss={dismiss}
      action={
        <Button small onClick={() => activate(update)}>
          Reload
        </Button>
      }
    >
      A new version is available.
    </Notice>
  );
}
