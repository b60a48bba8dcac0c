/** Registers the worker that keeps the app for offline use, and announces new versions of it. */
import { hasUnsavedInput } from "../../lib/drafts/unsaved.ts";

export const UPDATE_EVENT = "dw:sw-update";

export interface AppUpdate {
  worker: ServiceWorker;
  version: string | null;
}

let isReloadWanted = false;

/** The user of this tab asked for the new version. */
export function wantReload(): void {
  isReloadWanted = true;
}

/** A worker that doesn't answer is not announced. */
function announce(worker: ServiceWorker): void {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }) => {
    const detail: AppUpdate = { worker, version: data?.version ?? null };
    window.dispatchEvent(new CustomEvent(UPDATE_EVENT, { detail }));
    port1.close();
  };
  worker.postMessage({ type: "GET_VERSION" }, [port2]);
}

export async function registerServiceWorker(workers: ServiceWorkerContainer = navigator.serviceWorker) {
  // On a first visit the new worker takes over a page that needs no reload, and that may hold a link's only copy.
  let mayReload = Boolean(workers.controller);
  workers.addEventListener("controllerchange", () => {
    // Another tab asked for the new version. What is being written here stays, and so does the notice.
    if (mayReload && (isReloadWanted || !hasUnsavedInput())) window.location.reload();
    mayReload = false;
  });

  try {
    const registration = await workers.register("/sw.js");
    registration.active?.postMessage({ type: "KEEP_PAGES" });
    if (registration.waiting && workers.controller) announce(registration.waiting);
    registration.addEventListener("updatefound", () => {
      const { installing } = registration;
      installing?.addEventListener("statechange", () => {
        if (installing.state === "installed" && workers.controller) announce(installing);
      });
    });
    // By itself a browser looks for another worker when a page loads, and this page may stay open for weeks.
    const look = () => void registration.update().catch(() => {});
    window.addEventListener("online", look);
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "visible") look();
    });
  } catch {
    // Without the worker the app runs as any other page.
  }
}
