/** Who is signed in. Signing out removes from this browser everything that belongs to the account. */
import { create } from "zustand";
import { resolveApiBase } from "../api/base.ts";
import type { SessionUser } from "../api/types.ts";
import { requestCache } from "../requestCache.ts";
import { clearDeviceSecrets } from "../vault/deviceAccount.ts";

export interface AuthState {
  user: SessionUser | null;
  /** A session is believed valid. */
  isLoggedIn: boolean;
  /** The first look for a session has ended, so guards may decide. */
  bootChecked: boolean;
  /** Tokens that a reply carries are not kept: the session lives in cookies. */
  login(user: SessionUser | null, tokens?: unknown): void;
  logout(): Promise<void>;
  setUser(user: SessionUser): void;
  setBootChecked(): void;
}

let signedOut = false;

/** True between a sign-out in this tab and the next sign-in. */
export const signedOutHere = (): boolean => signedOut;

/** Asks the service to end the session, without waiting for it. */
export function sendSignOut(): void {
  if (typeof fetch === "undefined") return;
  for (const path of ["/v1/auth/logout", "/auth/logout"]) {
    fetch(resolveApiBase() + path, { method: "POST", credentials: "include" }).catch(() => {});
  }
}

export const authStore = create<AuthState>()((set) => ({
  user: null,
  isLoggedIn: false,
  bootChecked: false,
  login(user) {
    signedOut = false;
    set({ user, isLoggedIn: true, bootChecked: true });
  },
  async logout() {
    signedOut = true;
    void clearDeviceSecrets();
    requestCache.clear();
    set({ user: null, isLoggedIn: false });
    sendSignOut();
  },
  setUser: (user) => set({ user }),
  setBootChecked: () => set({ bootChecked: true }),
}));

/** Runs after each sign-out, so that no store shows the next account what the last one had. */
export function onSignOut(forget: () => void): void {
  authStore.subscribe((state, earlier) => {
    if (earlier.isLoggedIn && !state.isLoggedIn) forget();
  });
}
