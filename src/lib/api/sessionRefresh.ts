/**
 * Renews a lapsed session. All requests of a tab share one attempt, and the tabs of the origin take turns: no refresh
 * cookie is spent twice, and what one tab has renewed the waiting ones take over.
 */
import { clearEncryptionKey } from "../crypto/contentKey.ts";
import { isInDesktopWindow } from "../desktopWindow.ts";
import { openChannel } from "../openChannel.ts";
import { authStore, signedOutHere } from "../stores/auth.ts";
import { resolveApiBase } from "./base.ts";
import { sendSignOut } from "./endSession.ts";

const LOCK = "corvane-auth-refresh";
const TIMEOUT_MS = 15_000;
/** News of another tab's success may come a moment after its turn has ended. */
const NEWS_DELAY_MS = 50;

export type RefreshReason =
  | "ok"
  | "invalid"
  | "missing_cookie"
  | "rate_limited"
  | "transient"
  /** The session has ended here meanwhile. */
  | "signed_out";

export interface SessionRefresh {
  ok: boolean;
  hardLogout: boolean;
}

export interface SessionRefreshOptions {
  base?: string;
  send?: typeof fetch;
  pause?(ms: number): Promise<void>;
  locks?: Pick<LockManager, "request"> | undefined;
}

const REASON_BY_STATUS: Readonly<Record<number, RefreshReason>> = {
  400: "missing_cookie",
  401: "invalid",
  429: "rate_limited",
};

const RENEWED: SessionRefresh = { ok: true, hardLogout: false };
const ENDED: SessionRefresh = { ok: false, hardLogout: true };
const FAILED: SessionRefresh = { ok: false, hardLogout: false };

export function createSessionRefresh({
  base = resolveApiBase(),
  send = (...args) => fetch(...args),
  pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
  locks = globalThis.navigator?.locks,
}: SessionRefreshOptions = {}): (since?: number) => Promise<SessionRefresh> {
  let inFlight: Promise<RefreshReason> | null = null;
  /** When this tab or another one last succeeded. */
  let renewedAt = Number.NEGATIVE_INFINITY;
  const news = openChannel(LOCK);
  news?.addEventListener("message", () => {
    renewedAt = performance.now();
  });

  function adoptRenewed(): RefreshReason {
    if (signedOutHere()) {
      // The new cookies would keep a session alive that the user has ended.
      sendSignOut();
      return "signed_out";
    }
    authStore.getState().login(authStore.getState().user);
    return "ok";
  }

  async function attempt(): Promise<RefreshReason> {
    // The cookies may be those of a sign-in that is still under way, which `adoptRenewed` would end.
    if (signedOutHere()) return "signed_out";
    const controller = new AbortController();
    const timer = setTimeout(() => controller.abort(), TIMEOUT_MS);
    try {
      const response = await send(`${base}/v1/auth/refresh`, {
        method: "POST",
        credentials: "include",
        headers: { "Content-Type": "application/json" },
        body: "{}",
        signal: controller.signal,
      });
      if (!response.ok) return REASON_BY_STATUS[response.status] ?? "transient";
      renewedAt = performance.now();
      news?.postMessage("renewed");
      return adoptRenewed();
    } catch {
      return "transient";
    } finally {
      clearTimeout(timer);
    }
  }

  async function inTurn(since: number): Promise<RefreshReason> {
    if (renewedAt > since) return adoptRenewed();
    if (!locks) return attempt();
    const inLock = async () => {
      await pause(NEWS_DELAY_MS);
      return renewedAt > since ? adoptRenewed() : attempt();
    };
    // Where storage is forbidden, browsers refuse locks as well.
    return locks.request(LOCK, inLock).catch(attempt);
  }

  function refreshExclusive(since: number): Promise<RefreshReason> {
    inFlight ??= inTurn(since).finally(() => {
      inFlight = null;
    });
    return inFlight;
  }

  /** `since` is when the refused request was sent: what has been renewed after that needs no renewal. */
  return async (since = performance.now()) => {
    // The window around the work pages holds the session and renews it. To end it here would sign out the whole computer.
    if (isInDesktopWindow()) return FAILED;
    const first = await refreshExclusive(since);
    if (first === "ok") return RENEWED;
    if (first === "invalid") return ENDED;
    if (first === "missing_cookie") {
      await pause(500);
      const next = await refreshExclusive(since);
      if (next === "ok") return RENEWED;
      // A sign-in in another tab would have set the cookie by now.
      return next === "missing_cookie" || next === "invalid" ? ENDED : FAILED;
    }
    if (first !== "transient") return FAILED;
    for (const wait of [500, 750]) {
      await pause(wait);
      const next = await refreshExclusive(since);
      if (next === "ok") return RENEWED;
      if (next === "invalid") return ENDED;
      if (next !== "transient") return FAILED;
    }
    return FAILED;
  };
}

export const refreshSession = createSessionRefresh();

const LONGEST_CLEANING_MS = 500;

let isLeaving = false;

/** For work that ends the session itself: what is refused meanwhile, such as a poll, must not lead elsewhere first. */
export async function whileLeaving<T>(work: () => Promise<T>): Promise<T> {
  isLeaving = true;
  try {
    return await work();
  } finally {
    isLeaving = false;
  }
}

/** Ends the session in this tab and leads to the sign-in page, once this browser has let go of the content key. */
export function hardLogout(): void {
  if (isLeaving) return;
  void authStore.getState().logout({ hasEnded: true });
  const late = new Promise((resolve) => setTimeout(resolve, LONGEST_CLEANING_MS));
  void Promise.race([clearEncryptionKey(), late]).then(() => {
    if (!window.location.pathname.startsWith("/login")) window.location.assign("/login");
  });
}
