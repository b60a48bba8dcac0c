/**
 * Keeps the app's shell so that it opens at once and without a network. Answers of the cloud API and the agreement
 * documents never come from here.
 */
declare const self: ServiceWorkerGlobalScope;
/** Both are filled in by the build. */
declare const __VERSION__: string;
declare const __PRECACHE_URLS__: readonly string[];

const CACHE_PREFIX = "dw-shell-";
const SHELL_CACHE = CACHE_PREFIX + __VERSION__;

/** Pages whose address carries a token or a key; nothing of them may stay in a cache. */
const TOKEN_PAGES =
  /^\/(invite|join|intake|magic-login|share|oauth|auth|password-reset|reset-password|forgot-password|verify-email|tester-confirm)(\/|$)/;

const OFFLINE_PAGE = `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Offline</title><h1>Driftwell is offline</h1><p>Check your connection and reload.</p></html>`;

self.addEventListener("install", (event) => {
  event.waitUntil(caches.open(SHELL_CACHE).then((cache) => cache.addAll(__PRECACHE_URLS__)));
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

self.addEventListener("message", ({ data, ports }) => {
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

/** The network first, so that a new release shows with the next page. */
async function answerNavigation(request: Request, { pathname }: URL): Promise<Response> {
  const mayStore = !TOKEN_PAGES.test(pathname);
  try {
    const response = await fetch(request);
    // The query and the fragment may hold what nobody else should find here.
    if (mayStore && response.ok && !response.redirected) store(pathname, response);
    return response;
  } catch {
    const cached = (mayStore && (await caches.match(pathname))) || (await caches.match("/"));
    return cached || new Response(OFFLINE_PAGE, { headers: { "Content-Type": "text/html" } });
  }
}

/** Files keep their names only while their content stays, so the copy is as good as the original. */
async function answerFile(request: Request, { pathname }: URL, isOwn: boolean): Promise<Response> {
  // Where a file is missing, the host answers with the app's page; that must not pass for the file.
  const isPageForFile = (response: Response) =>
    pathname.startsWith("/assets/") && (response.headers.get("content-type") ?? "").includes("text/html");
  // A precached file was fetched without the `Origin` header that a module script sends.
  const cached = await caches.match(request, { ignoreVary: true });
  if (cached && !isPageForFile(cached)) return cached;
  try {
    const response = await fetch(request);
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
