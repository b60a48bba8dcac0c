/**
 * Recovers when a page's files can no longer be fetched, as happens to an open page after a new release: the caches
 * are cleared and the page loads again, by itself at most once in ten seconds.
 */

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

/** `navigator.onLine` stays true when only the host is gone. The worker never answers this path from a cache. */
const isHostReachable = () =>
  fetch("/api/health", { cache: "no-store" }).then(
    ({ status }) => status < 500,
    () => false,
  );

async function clearCaches(): Promise<void> {
  const names = "caches" in window ? await caches.keys() : [];
  await Promise.allSettled(names.map((name) => caches.delete(name)));
}

async function unregisterWorkers(): Promise<void> {
  const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  await Promise.allSettled(registrations.map((registration) => registration.unregister()));
}

/** Without the host the caches are all there is of the app: they stay, and only the user's wish reloads. */
async function clearCachesAndReload(force: boolean): Promise<void> {
  const isReachable = navigator.onLine !== false && (await isHostReachable());
  if (isReachable) await Promise.allSettled([clearCaches(), unregisterWorkers()]);
  if (isReachable || force) window.location.reload();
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

/** True when the recovery has begun. */
export function reloadForNewChunks(force = false): boolean {
  if (force) {
    try {
      sessionStorage.setItem(LAST_RELOAD_KEY, String(Date.now()));
    } catch {
      // The user asked for it; it needs no record.
    }
  } else if (navigator.onLine === false || !mayReloadByItself(Date.now())) return false;
  void clearCachesAndReload(force);
  return true;
}
