/** Signing in through the system's browser: starting it, and waiting for it to end. */
import type { AccountStatus } from "../lib/bridge/index.ts";

type SignInStart = { ok: true } | { failed: "identity"; error: unknown } | { failed: "sign-in" };

/** The device needs its identity before the browser opens. */
export async function createThenSignIn({
  createSilent,
  startSignIn,
}: {
  createSilent(): Promise<unknown>;
  startSignIn(): Promise<unknown>;
}): Promise<SignInStart> {
  try {
    await createSilent();
  } catch (error) {
    return { failed: "identity", error };
  }
  try {
    await startSignIn();
  } catch {
    return { failed: "sign-in" };
  }
  return { ok: true };
}

interface SignInWatch {
  getStatus(): Promise<Pick<AccountStatus, "state">>;
  pollMs: number;
  onStatus(state: AccountStatus["state"]): void;
  onSignedIn(): void;
}

/** Reads the account's status again and again, never twice at once, until the user is signed in. */
export function watchSignIn({ getStatus, pollMs, onStatus, onSignedIn }: SignInWatch): () => void {
  let stopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function read(): Promise<void> {
    const state = await getStatus().then(
      (status) => status.state,
      () => "unavailable" as const,
    );
    if (stopped) return;
    if (state === "signed-in") {
      stopped = true;
      onSignedIn();
      return;
    }
    onStatus(state);
    timer = setTimeout(() => void read(), pollMs);
  }

  void read();
  return () => {
    stopped = true;
    clearTimeout(timer);
  };
}
