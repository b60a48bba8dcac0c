/**
 * Renews a lapsed session. All requests of a tab share one attempt, and the tabs of the origin take turns, so that
 * no refresh cookie is spent twice.
 */
import { authStore, sendSignOut, signedOutHere } from "../stores/auth.ts";
import { resolveApiBase } from "./base.ts";

const LOCK = "corvane-auth-refresh";
const TIMEOUT_MS = 15_000;

export type RefreshReason =
  | "ok"
  | "invalid"
  | "missing_cookie"
  | "rate_limited"
  | "transient"
  /** The user signed out meanwhile. */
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
}: SessionRefreshOptions = {}): () => Promise<SessionRefresh> {
  let inFlight: Promise<RefreshReason> | null = null;

  async function attempt(): Promise<RefreshReason> {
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
      if (signedOutHere()) {
        // The new cookies would keep a session alive that the user has ended.
        sendSignOut();
        return "signed_out";
      }
      authStore.getState().login(authStore.getState().user);
      return "ok";
    } catch {
      return "transient";
    } finally {
      clearTimeout(timer);
    }
  }

  function exclusive(): Promise<RefreshReason> {
    inFlight ??= (locks ? locks.request(LOCK, attempt) : attempt()).finally(() => {
      inFlight = null;
    });
    return inFlight;
  }

  return async () => {
    const first = await exclusive();
    if (first === "ok") return RENEWED;
    if (first === "invalid") return ENDED;
    if (first === "missing_cookie") {
      await pause(500);
      return (await exclusive()) === "ok" ? RENEWED : FAILED;
    }
    if (first !== "transient") return FAILED;
    for (const wait of [500, 750]) {
      await pause(wait);
      const next = await exclusive();
      if (next === "ok") return RENEWED;
      if (next === "invalid") return ENDED;
      if (next !== "transient") return FAILED;
    }
    return FAILED;
  };
}

export const refreshSession = createSessionRefresh();

/** Ends the session in this tab and leads to the sign-in page. */
export function hardLogout(): void {
  void authStore.getState().logout();
  if (!window.location.pathname.startsWith("/login")) window.location.assign("/login");
}
