/** What the window opens with: the way in, the shell, or why neither can be shown. */
import { identityBridge, type Result } from "../lib/bridge/index.ts";

export type BootState =
  "checking" | "bridge-unavailable" | "keys-out-of-reach" | "needs-identity" | "pending-recovery" | "ready";

function bootStateOf({
  configured,
  recoveryPhrasePending,
  fingerprint,
}: Result<"identity.getStatus">): BootState {
  if (configured) return "ready";
  if (recoveryPhrasePending) return "pending-recovery";
  // Greeted as a newcomer, a returning user would believe that everything is gone.
  return fingerprint ? "keys-out-of-reach" : "needs-identity";
}

export const readBootState = async (): Promise<BootState> =>
  bootStateOf(await identityBridge.getIdentityStatus());
