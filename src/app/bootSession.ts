/** Finds out, once per page load, whether the visitor is signed in. */

import { fetchSessionUser } from "../lib/session.ts";
import { authStore } from "../lib/stores/auth.ts";
import { claimDeviceFor } from "../lib/vault/deviceAccount.ts";

/** On these the visitor counts as signed out until a sign-in, and the service is not asked. */
export const BOOT_CHECK_EXEMPT_PATHS = [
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

export async function checkSessionAtBoot(pathname: string): Promise<void> {
  const { isLoggedIn, setBootChecked } = authStore.getState();
  if (BOOT_CHECK_EXEMPT_PATHS.some((prefix) => pathname.startsWith(prefix))) {
    setBootChecked();
    return;
  }
  if (isLoggedIn) return;
  const user = await fetchSessionUser();
  if (!user) {
    setBootChecked();
    return;
  }
  await claimDeviceFor(user);
  authStore.getState().login(user);
}
