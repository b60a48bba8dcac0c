/** Finds out whether the visitor is signed in: when the app opens, or before a guarded page sends anybody away. */
import { type ReactNode, useEffect } from "react";
import { createStore, useStore } from "zustand";
import { nextChance } from "../lib/api/connection.ts";
import { deliverSignOutUntilHeard, isForgetting, isSigningOut } from "../lib/api/endSession.ts";
import type { SessionUser } from "../lib/api/types.ts";
import { askForSession } from "../lib/session.ts";
import { authStore } from "../lib/stores/auth.ts";
import { recallLastUser } from "../lib/stores/lastUser.ts";
import { accountOf, claimDeviceFor } from "../lib/vault/deviceAccount.ts";
import { FrameOutline } from "./FrameOutline.tsx";
import { Unreachable } from "./Unreachable.tsx";

/** These show the same to everybody, so the service is not asked for them. */
const OPEN_TO_ALL = [
  "/login",
  "/register",
  "/password-reset",
  "/forgot-password",
  "/reset-password",
  "/oauth/",
  "/magic-login",
  "/share/",
  "/intake/",
  "/verify-email",
  "/tester-confirm",
  "/tester-signup",
  "/request-access",
  "/terms",
  "/refunds",
  "/privacy-policy",
  "/privacy",
  "/dpa",
  "/cookies",
] as const;

/** Who was signed in last waits no longer than this for an answer. */
const PATIENCE_MS = 4_000;
const PAUSES_MS = [1_000, 2_000, 4_000, 8_000, 15_000] as const;

/** There is neither an answer nor anybody whom this browser knows. */
const silenceStore = createStore<"none" | "waiting" | "trying">(() => "none");

async function settle(user: SessionUser | null): Promise<void> {
  if (!user) return authStore.getState().lapse();
  await claimDeviceFor(user);
  authStore.getState().login(user);
}

/** Opens the app for whoever was signed in last. The service still has to confirm it. */
function openUnconfirmed(user: SessionUser): void {
  if (!authStore.getState().isLoggedIn) authStore.getState().login(user);
}

/** Until the service has confirmed it, the one who was signed in last may turn out not to be. */
const isUndecided = (last: SessionUser | null): boolean => {
  const { isLoggedIn, bootChecked, user } = authStore.getState();
  return isLoggedIn ? last !== null && accountOf(user) === accountOf(last) : !bootChecked;
};

async function askUntilAnswered(): Promise<void> {
  // The service has not heard of the sign-out yet, and would say that the user is signed in.
  if (isSigningOut()) return authStore.getState().setBootChecked();
  const last = recallLastUser();
  const patience = last ? setTimeout(() => openUnconfirmed(last), PATIENCE_MS) : undefined;
  for (let attempt = 0; isUndecided(last); attempt++) {
    if (silenceStore.getState() === "waiting") silenceStore.setState("trying", true);
    const user = await askForSession({ repeats: false }).catch(() => undefined);
    clearTimeout(patience);
    if (!isUndecided(last)) break;
    if (user !== undefined) {
      await settle(user);
      break;
    }
    if (last) openUnconfirmed(last);
    else silenceStore.setState("waiting", true);
    await nextChance(PAUSES_MS[Math.min(attempt, PAUSES_MS.length - 1)] as number);
  }
  silenceStore.setState("none", true);
}

let isAsking = false;

function checkSession(): void {
  const { isLoggedIn, bootChecked } = authStore.getState();
  if (isLoggedIn || bootChecked || isAsking) return;
  isAsking = true;
  void askUntilAnswered().finally(() => {
    isAsking = false;
  });
}

async function finishForgetting(): Promise<void> {
  if (!isForgetting()) return;
  const { forgetAccount } = await import("../lib/signOut.ts");
  // Somebody may have signed in before the code has arrived.
  if (isForgetting()) await forgetAccount();
}

export function checkSessionAtBoot(pathname: string): void {
  void finishForgetting();
  void deliverSignOutUntilHeard();
  if (!OPEN_TO_ALL.some((prefix) => pathname.startsWith(prefix))) checkSession();
}

/** For a page that only opens to those who are signed in: what to show in its place while that is not known. */
export function useSession(): { isLoggedIn: boolean; meanwhile?: ReactNode } {
  const { isLoggedIn, bootChecked } = authStore();
  const silence = useStore(silenceStore);
  // Whoever comes from a page that is open to all has not been looked up yet.
  useEffect(() => {
    if (!bootChecked) checkSession();
  }, [bootChecked]);
  if (isLoggedIn || bootChecked) return { isLoggedIn };
  return {
    isLoggedIn,
    meanwhile: silence === "none" ? <FrameOutline /> : <Unreachable isTrying={silence === "trying"} />,
  };
}
