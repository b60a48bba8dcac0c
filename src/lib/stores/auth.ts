/** Who is signed in. Signing out removes from this browser everything that belongs to the account. */
import { create } from "zustand";
import { forgetSignOut, sendSignOut } from "../api/endSession.ts";
import type { SessionUser } from "../api/types.ts";
import { clearChatTraces, clearTabTraces, takeOwnDefaults } from "../chat/accountTraces.ts";
import { setEncryptionKey } from "../crypto/contentKey.ts";
import { clearKeptOnDevice } from "../crypto/deviceKeyStore.ts";
import { openChannel } from "../openChannel.ts";
import { requestCache } from "../requestCache.ts";
import { accountOf, clearDeviceSecrets } from "../vault/deviceAccount.ts";
import { clearVendorKeys } from "../vault/vendorKeys.ts";
import { forgetLastUser, rememberLastUser } from "./lastUser.ts";

export interface AuthState {
  user: SessionUser | null;
  /** A session is believed valid. */
  isLoggedIn: boolean;
  /** The first look for a session has ended, so guards may decide. */
  bootChecked: boolean;
  /** Tokens that a reply carries are not kept: the session lives in cookies. */
  login(user: SessionUser | null, tokens?: unknown): void;
  /** `hasEnded` when nobody asked for it: then the next sign-in goes on at the same page. */
  logout(how?: { hasEnded: boolean }): Promise<void>;
  /** The session has ended by itself. What the same account's next sign-in needs stays in this browser. */
  lapse(): void;
  setUser(user: SessionUser): void;
  setBootChecked(): void;
}

let signedOut = false;
let hasEndedHere = false;

/** True between a sign-out, in this tab or by hand in another one, and the next sign-in. */
export const signedOutHere = (): boolean => signedOut;

/** True when that was not the user's wish, but the service's refusal. */
export const sessionEndedHere = (): boolean => hasEndedHere;

/** True when it was: nothing of the account may be kept any more. */
export const signedOutByHand = (): boolean => signedOut && !hasEndedHere;

const signIns = openChannel("corvane:signed-in");
const signOuts = openChannel("corvane:signed-out");

const leaveOtherTab = new Set<() => void>();

/** Runs when the user has signed out by hand in another tab, for what would outlast an ended session. */
export const onSignOutElsewhere = (forget: () => void): void => void leaveOtherTab.add(forget);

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
  // The tab of the sign-out has cleaned the browser's storage, where another account may have moved in by now.
  signOuts?.addEventListener("message", ({ data }) => {
    if (isAnother(data)) return;
    signedOut = true;
    hasEndedHere = false;
    setEncryptionKey(null);
    clearVendorKeys();
    clearTabTraces();
    forget();
    for (const leave of leaveOtherTab) leave();
  });

  return {
    user: null,
    isLoggedIn: false,
    bootChecked: false,
    login(user) {
      signedOut = false;
      hasEndedHere = false;
      forgetSignOut();
      const account = accountOf(user);
      if (isAnother(account)) forget();
      takeOwnDefaults(account);
      set({ user, isLoggedIn: true, bootChecked: true });
      if (user) rememberLastUser(user);
      signIns?.postMessage(account);
    },
    async logout({ hasEnded } = { hasEnded: false }) {
      signedOut = true;
      // Several requests may be refused at once, also those that a sign-out by hand has overtaken.
      if (get().isLoggedIn || !hasEnded) hasEndedHere = hasEnded;
      forgetLastUser();
      void clearDeviceSecrets();
      void clearKeptOnDevice({ sparesEarlierKeys: hasEnded });
      // After an ended session they wait for the same account. `claimDeviceFor` removes them before another one's.
      if (!hasEnded) clearChatTraces(accountOf(get().user));
      forget();
      sendSignOut();
    },
    lapse() {
      forgetLastUser();
      void clearKeptOnDevice({ sparesEarlierKeys: true });
      forget();
      set({ bootChecked: true });
    },
    setUser(user) {
      set({ user });
      rememberLastUser(user);
    },
    setBootChecked: () => set({ bootChecked: true }),
  };
});

/** Whether the account is still the one of this browser, for work that has waited. */
export const isSignedIn = (accountId: string): boolean => authStore.getState().user?.id === accountId;

/** Whether the account is encrypted end to end, so that the service can't read its history. */
export const isHistoryEncrypted = (): boolean => authStore.getState().user?.encryption_mode === "private";

/** Runs whenever an account leaves this tab, so that no store shows the next one what the last one had. */
export function onSignOut(forget: () => void): void {
  authStore.subscribe((state, earlier) => {
    if (earlier.isLoggedIn && !state.isLoggedIn) forget();
  });
}

/** After a sign-out by hand: the other tabs show the account no longer, either. */
export const signOutOtherTabs = (account: string | undefined): void => signOuts?.postMessage(account);
