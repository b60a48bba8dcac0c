/**
 * Code that did not arrive. After a new release the files of an open page are gone from the host: the caches are cleared
 * and the page loads again, by itself at most once in ten seconds. In every other case the network is to blame.
 */

import { isServiceThere } from "../lib/api/connection.ts";
import { isTabHeld } from "../lib/drafts/holdTab.ts";

const LAST_RELOAD_KEY = "dw_chunk_reload_at";
const PAUSE_MS = 10_000;

const LOAD_FAILURES = [
  /dynamically imported module/i,
  /Importing a module script failed/i,
  /error loading dynamically imported module/i,
  /ChunkLoadError/i,
  /Unable to preload CSS/i,
  // A load that was cancelled ends without a module; each browser says so in its own words.
  /undefined \(reading 'default'\)|property "default".*undefined|undefined is not an object \(evaluating '[^']*\.default'\)/i,
];

export function isChunkLoadError(error: unknown): boolean {
  const text = String((error as { message?: unknown } | null)?.message || error);
  return LOAD_FAILURES.some((pattern) => pattern.test(text));
}

export type Release = "this" | "another" | "unknown";

/** Which release the host has: another one has replaced the script that this page began with. */
export async function findHostRelease(): Promise<Release> {
  const entry = document.querySelector<HTMLScriptElement>('script[type="module"][src]')?.src;
  if (!entry) return "unknown";
  try {
    // The worker answers only GET. Where a file is missing, the host sends the app's page in its place.
    const signal = AbortSignal.timeout(PAUSE_MS);
    const reply = await fetch(entry, { method: "HEAD", cache: "no-store", signal });
    if (reply.ok && reply.headers.get("content-type")?.includes("javascript")) return "this";
    // So does the sign-in page of a train's network.
    return (await isServiceThere()) ? "another" : "unknown";
  } catch {
    return "unknown";
  }
}

/** Those of the app itself. The others hold downloads, such as the 100 MB of the model that hides names. */
async function clearCaches(): Promise<void> {
  const names = "caches" in window ? await caches.keys() : [];
  const own = names.filter((name) => name.startsWith("dw-shell-"));
  await Promise.allSettled(own.map((name) => caches.delete(name)));
}

async function unregisterWorkers(): Promise<void> {
  const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  await Promise.allSettled(registrations.map((registration) => registration.unregister()));
}

/** Without storage there is no telling how often the page has reloaded: then only the user may ask for it. */
function mayReloadByItself(now: number): boolean {
  try {
    const since = now - Number(sessionStorage.getItem(LAST_RELOAD_KEY) ?? 0);
    // A clock that was set back must not hold the reload up until it has caught up.
    if (since >= 0 && since < PAUSE_MS) return false;
    sessionStorage.setItem(LAST_RELOAD_KEY, String(now));
    return true;
  } catch {
    return false;
  }
}

/** Only for a host that has another release: without one, the caches are all there is of the app. */
export async function loadNewRelease({ force = false } = {}): Promise<void> {
  // An answer under way, or a chat that is kept nowhere else, ends only if the user asks for it.
  if (!force && (isTabHeld() || !mayReloadByItself(Date.now()))) return;
  await Promise.allSettled([clearCaches(), unregisterWorkers()]);
  window.location.reload();
}
