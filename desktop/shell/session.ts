/**
 * One browsing partition as the core process sees it: its hooks on requests and answers, its permissions, its
 * data. Every request of the partition's browser waits here before it leaves.
 */
import type { Protocol } from "devtools-protocol";
import type { Session as ShellSession } from "#core/shell/types.ts";
import type { Browser } from "./browser.ts";
import type { Session } from "./client.ts";
import type { LocalAnswer, Origins } from "./origin.ts";
import { createServiceRules, type Headers } from "./service.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;

/** A page of the partition, as its requests know it. */
export interface RequestingPage {
  readonly pageId: number;
  readonly targetId: string;
  owns(frameId: string): boolean;
  /** Whether a frame may ask for this document. */
  mayLoad(document: { url: string; isMainFrame: boolean; navigation: string | undefined }): boolean;
}

export interface Partition {
  readonly session: ShellSession;
  /** Puts the partition's rules on a browser, before its first page loads. */
  attach(
    browser: Browser,
    pages: () => RequestingPage[],
    proxyLogin?: { username: string; password: string },
  ): Promise<void>;
  /** A connection that no request hook sees, reported for the record. */
  noteSocket(url: string, pageId: number): void;
  detach(browser: Browser): void;
}

export interface PartitionOptions {
  /** The origins answered from the application's files; none in the agent browser. */
  origins?: Origins;
  /** The remote service whose answers the two local origins may read. */
  apiOrigin?: string;
  resolveHost: (host: string) => Promise<string[]>;
  /** Runs the judgement of a request, for whoever must know what was allowed. */
  judge?: (url: string, decide: () => Promise<boolean>) => Promise<boolean>;
  /** Starts the partition's browser, so that stored data can be cleared before the first page. */
  open?: () => Promise<unknown>;
}

/** Every kind that a page can ask for, by the browser's names. Microphone and camera are the media kinds. */
const PERMISSIONS = [
  "accelerometer",
  "ambient-light-sensor",
  "background-fetch",
  "background-sync",
  "clipboard-read",
  "clipboard-write",
  "geolocation",
  "gyroscope",
  "idle-detection",
  "local-fonts",
  "magnetometer",
  "midi",
  "notifications",
  "payment-handler",
  "persistent-storage",
  "screen-wake-lock",
  "window-management",
];

/** A frame with a document of the window's origin could reach the bridge. */
const NEVER_FRAMED: Headers = [["content-security-policy", "frame-ancestors 'none'"]];

/**
 * Stops new windows, which the protocol can't: the browser still reports what the page wanted to open. The
 * second policy adds to the core process's own, and the camera and the screen have no other switch.
 */
const PAGE_LIMITS: Headers = [
  [
    "content-security-policy",
    "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads",
  ],
  ["permissions-policy", "camera=(), display-capture=()"],
];

const toEntries = (headers: Headers) => headers.map(([name, value]) => ({ name, value }));

export function createPartition(options: PartitionOptions): Partition {
  const { origins, apiOrigin, judge = (_url, decide) => decide() } = options;
  const browsers = new Set<Browser>();
  let beforeRequest: Parameters<ShellSession["onBeforeRequest"]>[0] = null;
  let responseHeaders: Parameters<ShellSession["onResponseHeaders"]>[0] = null;
  let permissions: Parameters<ShellSession["setPermissions"]>[0] | undefined;
  let downloadsDenied = false;

  const toPublic = (url: string) => origins?.toPublic(url) ?? url;
  const service = createServiceRules(apiOrigin, origins);

  const fulfil = (browser: Session, requestId: string, url: string, answer: LocalAnswer) => {
    const headers = responseHeaders?.(toPublic(url), answer.headers) ?? answer.headers;
    return browser.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: answer.status,
      responseHeaders: toEntries([
        ...headers,
        ...PAGE_LIMITS,
        ...(url.startsWith(`${origins?.window}/`) ? NEVER_FRAMED : []),
      ]),
      body: answer.body.toString("base64"),
    });
  };

  const answerHeaders = (browser: Session, paused: Paused) => {
    const { requestId, responseStatusCode, responseHeaders: received = [], request } = paused;
    if (responseStatusCode === undefined) return browser.send("Fetch.continueRequest", { requestId });
    const headers = received.map(({ name, value }): [string, string] => [name, value]);
    const shared = service.shared(paused, headers);
    return browser.send("Fetch.continueResponse", {
      requestId,
      // A service that knows nothing of the two origins refuses the question that comes before a call.
      responseCode: shared !== headers && request.method === "OPTIONS" ? 204 : responseStatusCode,
      responseHeaders: toEntries(responseHeaders?.(request.url, shared) ?? shared),
    });
  };

  /** `windows` are the ids of all pages that the browser has open, asked for or not. */
  const decide = async (
    browser: Session,
    paused: Paused,
    pages: RequestingPage[],
    windows: ReadonlySet<string>,
  ) => {
    const { requestId, request, frameId, resourceType, networkId } = paused;
    const refuse = (errorReason: Protocol.Network.ErrorReason) =>
      browser.send("Fetch.failRequest", { requestId, errorReason });
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined)
      return answerHeaders(browser, paused);

    const url = request.url + (request.urlFragment ?? "");
    const isDocument = resourceType === "Document";
    const isWindow = windows.has(frameId);
    const page =
      pages.find(({ targetId }) => targetId === frameId) ??
      (isWindow ? undefined : pages.find(({ owns }) => owns(frameId)));
    const isMainFrame = isDocument && page?.targetId === frameId;
    // This refusal alone leaves the page in place; every other one shows an error page.
    if (isDocument && (page ? !page.mayLoad({ url, isMainFrame, navigation: networkId }) : isWindow))
      return refuse("Aborted");
    if (origins?.owns(url))
      return fulfil(browser, requestId, url, await origins.answer(request.url, isDocument));

    const asked = { url: request.url, method: request.method, pageId: page?.pageId ?? null, isMainFrame };
    if (!(await judge(request.url, async () => (await beforeRequest?.(asked)) ?? true)))
      return refuse(isMainFrame ? "Aborted" : "BlockedByClient");
    const headers = await service.signed(paused);
    return browser.send("Fetch.continueRequest", {
      requestId,
      interceptResponse: responseHeaders !== null || service.owns(request.url),
      ...(headers && { headers: toEntries(headers) }),
    });
  };

  const applyPermissions = async ({ browser }: Browser) => {
    if (!permissions) return;
    const allows = permissions;
    const kinds: [string, boolean][] = [
      ["microphone", allows("media", ["audio"])],
      ["camera", allows("media", ["video"])],
      ...PERMISSIONS.map((name): [string, boolean] => [name, allows(name, [])]),
    ];
    await Promise.all(
      kinds.map(([name, allowed]) =>
        browser
          .send("Browser.setPermission", {
            permission: { name },
            setting: allowed ? "granted" : "denied",
          })
          // A name that this version of the browser does not know is a kind that no page can ask for.
          .catch(() => {}),
      ),
    );
  };
  const applyDownloads = async ({ browser }: Browser) => {
    if (downloadsDenied) await browser.send("Browser.setDownloadBehavior", { behavior: "deny" });
  };
  /** Some things the browser does only when it is asked through a page. */
  const throughPage = async ({ browser, session }: Browser, run: (page: Session) => Promise<unknown>) => {
    const { targetInfos } = await browser.send("Target.getTargets");
    // A page of the agent browser may be closing just now; a new one there shows in no window.
    const open = options.open ? undefined : targetInfos.find(({ type }) => type === "page")?.targetId;
    const targetId = open ?? (await browser.send("Target.createTarget", { url: "about:blank" })).targetId;
    const { sessionId } = await browser.send("Target.attachToTarget", { targetId, flatten: true });
    await run(session(sessionId));
    if (open) await browser.send("Target.detachFromTarget", { sessionId });
    else await browser.send("Target.closeTarget", { targetId });
  };
  const everywhere = async (apply: (browser: Browser) => Promise<unknown>) => {
    await Promise.all([...browsers].map(apply));
  };

  return {
    session: {
      onBeforeRequest(f) {
        beforeRequest = f;
      },
      onResponseHeaders(f) {
        responseHeaders = f;
      },
      setServiceAccess: service.setAccess,
      async setPermissions(f) {
        permissions = f;
        await everywhere(applyPermissions);
      },
      async denyDownloads() {
        downloadsDenied = true;
        await everywhere(applyDownloads);
      },
      resolveHost: options.resolveHost,
      async clearStorage() {
        await options.open?.();
        await everywhere(async (browser) => {
          await browser.browser.send("Storage.clearCookies", {});
          await throughPage(browser, (page) =>
            page.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "all" }),
          );
        });
      },
      async clearCache() {
        await options.open?.();
        await everywhere((browser) => throughPage(browser, (page) => page.send("Network.clearBrowserCache")));
      },
    },
    async attach(attached, pages, proxyLogin) {
      const { browser } = attached;
      const windows = new Set<string>();
      browsers.add(attached);
      browser.on("Target.targetCreated", ({ targetInfo: { type, targetId, url } }) => {
        if (type !== "page") return;
        windows.add(targetId);
        // Only the shell itself opens an empty page; every other window is one that nobody asked it for.
        const isOurs = url === "about:blank" || pages().some((page) => page.targetId === targetId);
        if (!isOurs) browser.send("Target.closeTarget", { targetId }).catch(() => {});
      });
      browser.on("Target.targetDestroyed", ({ targetId }) => void windows.delete(targetId));
      browser.on("Fetch.requestPaused", (paused) => {
        decide(browser, paused, pages(), windows).catch((failure: Error) => {
          // The page has dropped the request meanwhile, or the browser has ended.
          if (attached.closed || /Invalid InterceptionId/.test(failure.message)) return;
          browser
            .send("Fetch.failRequest", { requestId: paused.requestId, errorReason: "Failed" })
            .catch(() => {});
        });
      });
      browser.on("Fetch.authRequired", ({ requestId, authChallenge }) => {
        const login = authChallenge.source === "Proxy" ? proxyLogin : undefined;
        browser
          .send("Fetch.continueWithAuth", {
            requestId,
            authChallengeResponse: login
              ? { response: "ProvideCredentials", ...login }
              : { response: "CancelAuth" },
          })
          .catch(() => {});
      });
      await Promise.all([
        browser.send("Fetch.enable", {
          patterns: [{ urlPattern: "*" }],
          handleAuthRequests: proxyLogin !== undefined,
        }),
        browser.send("Target.setDiscoverTargets", { discover: true }),
        applyPermissions(attached),
        applyDownloads(attached),
      ]);
    },
    noteSocket(url, pageId) {
      void beforeRequest?.({ url, method: "GET", pageId, isMainFrame: false });
    },
    detach: (browser) => void browsers.delete(browser),
  };
}
