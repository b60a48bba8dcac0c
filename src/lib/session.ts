/** Asks the service who is signed in. */
import { apiClient } from "./api/client.ts";
import { failureStatus } from "./api/errors.ts";
import type { SessionUser } from "./api/types.ts";
import { isInDesktopWindow } from "./desktopWindow.ts";
import { authStore } from "./stores/auth.ts";

/**
 * Null when nobody is: only the service's own refusal says so. Fails when it gives no answer. A lapsed session is not
 * renewed for this.
 */
export async function askForSession({ repeats = true } = {}): Promise<SessionUser | null> {
  try {
    // A page in the place of the answer, such as a train's sign-in page, must not count as a refusal.
    const options = { retry401: false, repeats };
    const reply = JSON.parse((await apiClient.getText("/v1/auth/me", options)) ?? "");
    return reply?.user ?? null;
  } catch (failure) {
    // The window around the work pages holds the session, may be renewing it, and asks for a sign-in itself.
    if (failureStatus(failure) === 401 && !isInDesktopWindow()) return null;
    throw failure;
  }
}

/** Null also when the service can't be reached. */
export const fetchSessionUser = (): Promise<SessionUser | null> => askForSession().catch(() => null);

/** Repeats the test until it holds or the time is up. */
export async function pollUntil(
  test: () => Promise<boolean>,
  timeLimitMs = 2000,
  stepMs = 100,
): Promise<boolean> {
  const started = performance.now();
  for (;;) {
    if (await test().catch(() => false)) return true;
    if (performance.now() - started >= timeLimitMs) return false;
    await new Promise((resolve) => setTimeout(resolve, stepMs));
  }
}

/** Marks the user signed in and waits a moment until the new session holds. */
export async function enterSession(user: SessionUser): Promise<void> {
  authStore.getState().login(user);
  await pollUntil(async () => {
    const current = await fetchSessionUser();
    if (current && authStore.getState().isLoggedIn) authStore.getState().setUser(current);
    return current !== null;
  });
}
