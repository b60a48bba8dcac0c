/**
 * Keeps the app's shell so that it opens at once and without a network. Answers of the cloud API and the agreement
 * documents never come from here.
 */
declare const self: ServiceWorkerGlobalScope;
/** The build fills these in: what the app needs to open, and the code of its pages. */
declare const __VERSION__: string;
declare const __PRECACHE_URLS__: readonly string[];
declare const __PAGE_URLS__: readonly string[];

const CACHE_PREFIX = "dw-shell-";
const SHELL_CACHE = CACHE_PREFIX + __VERSION__;

/** Pages whose address carries a token or a key; nothing of them may stay in a cache. */
const TOKEN_PAGES =
  /^\/(invite|join|intake|magic-login|shared?|oauth|auth|password-reset|reset-password|forgot-password|verify-email|tester-confirm)(\/|$)/;

const OFFLINE_PAGE = `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Offline</title><h1>Corvane is offline</h1><p>Check your connection and reload.</p></html>`;

const AT_ONCE = 6;
const PAUSES_MS = [300, 1_000] as const;

/** A train's network loses single requests. */
async function fetchPersistently(request: RequestInfo): Promise<Response> {
  for (const pause of PAUSES_MS) {
    try {
      return await fetch(request);
    } catch {
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
  return fetch(request);
}

const isPage = (response: Response) => (response.headers.get("content-type") ?? "").includes("text/html");

/** A browser refuses to open a page whose answer was led there from elsewhere, as before the first account. */
const withoutRedirect = async (response: Response) =>
  new Response(await response.blob(), { headers: response.headers });

/** Fetches what the cache does not have yet. */
async function keepFiles(urls: readonly string[]): Promise<void> {
  const cache = await caches.open(SHELL_CACHE);
  const kept = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname));
  const missing = urls.filter((url) => !kept.has(url));
  const keepNext = async (): Promise<void> => {
    for (let url = missing.pop(); url; url = missing.pop()) {
      const isAsset = url.startsWith("/assets/");
      // An asset's name changes with its content, so the copy of an earlier release will do.
      const response = (isAsset && (await caches.match(url))) || (await fetchPersistently(url));
      if (!response.ok || (isAsset && isPage(response))) throw new Error(`${url} is not there.`);
      await cache.put(url, response.redirected ? await withoutRedirect(response) : response);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, keepNext));
}

/** The app also works without them; what did not arrive is asked for when the app opens again. */
const keepPages = () => keepFiles(__PAGE_URLS__).catch(() => {});

self.addEventListener("install", (event) => {
  event.waitUntil(keepFiles(__PRECACHE_URLS__).then(keepPages));
});

self.addEventListener("activate", (event) => {
  const clean = async () => {
    const names = await caches.keys();
    const old = names.filter((name) => name.startsWith(CACHE_PREFIX) && name !== SHELL_CACHE);
    await Promise.all(old.map((name) => caches.delete(name)));
    await self.clients.claim();
  };
  event.waitUntil(clean());
});

self.addEventListener("message", (event) => {
  const { data, ports } = event;
  if (data?.type === "KEEP_PAGES") event.waitUntil(keepPages());
  if (data?.type === "SKIP_WAITING") void self.skipWaiting();
  if (data?.type === "GET_VERSION") ports[0]?.postMessage({ type: "SW_VERSION", version: __VERSION__ });
});

self.addEventListener("fetch", (event) => {
  const { request } = event;
  if (request.method !== "GET") return;
  const url = new URL(request.url);
  const isOwn = url.origin === self.location.origin;
  if (isOwn && url.pathname === "/__sw_kill") {
    event.respondWith(kill());
    return;
  }
  if (url.hostname.startsWith("api.") || /^\/(api|v1)\//.test(url.pathname)) return;
  // These are documents of their own, which must not take the app's place in the cache.
  if (/^\/(tester-supplement-.*\.html$|docs\/)/.test(url.pathname)) return;
  event.respondWith(
    request.mode === "navigate" ? answerNavigation(request, url) : answerFile(request, url, isOwn),
  );
});

async function kill(): Promise<Response> {
  await Promise.all((await caches.keys()).map((name) => caches.delete(name)));
  await self.registration.unregister();
  return new Response("Service worker killed. Reload the page to get a fresh copy.", {
    headers: { "Content-Type": "text/plain" },
  });
}

/** Stores a copy without keeping the page waiting for it, unless the host says that none may stay. */
function store(key: RequestInfo, response: Response): void {
  if (response.headers.get("cache-control")?.includes("no-store")) return;
  const copy = response.clone();
  caches
    .open(SHELL_CACHE)
    .then((cache) => cache.put(key, copy))
    .catch(() => {});
}

const APP_PATH = /^\/(app(\/|$)|$)/;
/** After that the app opens from here, and its own requests tell how the network is. */
const PATIENCE_MS = 4_000;
const GATEWAY_ERRORS = [502, 503, 504];

/** What the system's share sheet puts into this address may be longer than a host takes, and would stand in its logs. */
const SHARE_PATH = "/app/share-target";

/** The network first, so that a new release shows with the next page. */
async function answerNavigation(request: Request, { pathname }: URL): Promise<Response> {
  const shell = pathname === SHARE_PATH && (await caches.match("/"));
  if (shell) return shell;
  const mayStore = !TOKEN_PAGES.test(pathname);
  const fetched = fetch(request).then((response) => {
    if (GATEWAY_ERRORS.includes(response.status)) throw new Error("No service there.");
    return response;
  });
  // All of the app's addresses show one page. They name conversations, so none of them may stay here.
  if (APP_PATH.test(pathname)) {
    const kept = await caches.match("/");
    if (!kept) return fetched.catch(offlinePage);
    const late = new Promise<Response>((resolve) => setTimeout(() => resolve(kept), PATIENCE_MS));
    return Promise.race([fetched, late]).catch(() => kept);
  }
  try {
    const response = await fetched;
    // The query and the fragment may hold what nobody else should find here.
    if (mayStore && response.ok && !response.redirected) store(pathname, response);
    return response;
  } catch {
    const cached = (mayStore && (await caches.match(pathname))) || (await caches.match("/"));
    return cached || offlinePage();
  }
}

const offlinePage = () => new Response(OFFLINE_PAGE, { headers: { "Content-Type": "text/html" } });

/** Files keep their names only while their content stays, so the copy is as good as the original. */
async function answerFile(request: Request, { pathname }: URL, isOwn: boolean): Promise<Response> {
  // Where a file is missing, the host answers with the app's page; that must not pass for the file.
  const isAsset = pathname.startsWith("/assets/");
  const isPageForFile = (response: Response) => isAsset && isPage(response);
  // A precached file was fetched without the `Origin` header that a module script sends.
  const cached = await caches.match(request, { ignoreVary: true });
  if (cached && !isPageForFile(cached)) return cached;
  try {
    const response = await (isOwn && isAsset ? fetchPersistently(request) : fetch(request));
    if (response.ok && isOwn && !isPageForFile(response)) store(request, response);
    return response;
  } catch {
    return cached ?? Response.error();
  }
}

const THREAD_ID = /^[A-Za-z0-9_-]{1,128}$/;
const CHAT = "/app/chat";

function notificationDestination(data: { thread_id?: unknown }): string {
  const { thread_id: id } = data;
  return typeof id === "string" && THREAD_ID.test(id) ? `${CHAT}?thread=${encodeURIComponent(id)}` : CHAT;
}

/** The text says nothing of the message: it may stand on a locked screen. */
self.addEventListener("push", (event) => {
  let payload: { thread_id?: unknown } = {};
  try {
    payload = event.data?.json() ?? {};
  } catch {
    // The notification opens the chat as it is.
  }
  event.waitUntil(
    self.registration.showNotification("Corvane", {
      body: "You have an update. Open Corvane to view and reply.",
      icon: "/icon-any-192.png",
      data: { destination: notificationDestination(payload) },
    }),
  );
});

self.addEventListener("notificationclick", (event) => {
  event.notification.close();
  const stored: unknown = event.notification.data?.destination;
  const isThread = typeof stored === "string" && /^\/app\/chat\?thread=[A-Za-z0-9_-]{1,128}$/.test(stored);
  event.waitUntil(showChat(new URL(isThread ? stored : CHAT, self.location.origin).href));
});

async function showChat(target: string): Promise<void> {
  const windows = await self.clients.matchAll({ type: "window", includeUncontrolled: true });
  for (const client of windows) {
    if (new URL(client.url).origin !== self.location.origin || !("navigate" in client)) continue;
    try {
      const shown = await client.navigate(target);
      if (!shown) continue;
      await shown.focus();
      return;
    } catch {
      // This tab is closing; the next one will do.
    }
  }
  await self.clients.openWindow(target);
}
