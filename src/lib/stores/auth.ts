/** Who is signed in. Signing out removes from this browser everything that belongs to the account. */
import { create } from "zustand";
import { resolveApiBase } from "../api/base.ts";
import type { SessionUser } from "../api/types.ts";
import { clearChatTraces } from "../chat/accountTraces.ts";
import { openChannel } from "../openChannel.ts";
import { requestCache } from "../requestCache.ts";
import { accountOf, clearDeviceSecrets } from "../vault/deviceAccount.ts";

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

const signIns = openChannel("corvane:signed-in");

export const authStore = create<AuthState>()((set, get) => {
  const forget = () => {
    requestCache.clear();
    set({ user: null, isLoggedIn: false });
  };
  const isAnother = (account: string | undefined) => {
    const own = accountOf(get().user);
    return own !== undefined && account !== undefined && own !== account;
  };
  // All tabs share one session: what this one shows and encrypts would go to the other account.
  signIns?.addEventListener("message", ({ data }) => {
    if (isAnother(data)) window.location.reload();
  });

  return {
    user: null,
    isLoggedIn: false,
    bootChecked: false,
    login(user) {
      signedOut = false;
      const account = accountOf(user);
      if (isAnother(account)) forget();
      set({ user, isLoggedIn: true, bootChecked: true });
      signIns?.postMessage(account);
    },
    async logout() {
      signedOut = true;
      void clearDeviceSecrets();
      clearChatTraces();
      forget();
      sendSignOut();
    },
    setUser: (user) => set({ user }),
    setBootChecked: () => set({ bootChecked: true }),
  };
});

/** Runs whenever an account leaves this tab, so that no store shows the next one what the last one had. */
export function onSignOut(forget: () => void): void {
  authStore.subscribe((state, earlier) => {
    if (earlier.isLoggedIn && !state.isLoggedIn) forget();
  });
}
