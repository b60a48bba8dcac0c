/** The words of the status bar. */
import { pluralize } from "#common/text.ts";
import type { Tone } from "#ui/index.ts";
import type { CaptureStatus, DeviceSyncStatus, PrivacyState, Result } from "../lib/bridge/index.ts";

export type RuntimeStatus = Result<"system.getRuntimeStatus">;

/** Memory is synced with paired devices, with the account, or with both. */
export function privacyStatusLabel(
  privacy: Pick<PrivacyState, "localPrivateMode" | "cloudState" | "cloudMode"> | undefined,
  isSynced: boolean,
): string {
  if (!privacy) return "Checking privacy…";
  if (privacy.localPrivateMode) return "Private — this device only";
  // An account that is only out of reach still gets the chats, later.
  if (privacy.cloudState === "signed-out") return isSynced ? "Your own devices only" : "This device only";
  const memory = privacy.cloudMode === "private" ? "Private memory" : "Smart memory";
  return `${memory}, ${isSynced ? "synced" : "on this device"}`;
}

const SYNC_STATES: Record<string, string> = { synced: "Synchronized", syncing: "Synchronizing" };
const ROUTES: Record<string, string> = { direct: "Direct connection", relay: "Through the encrypted relay" };

function describeTrouble({ removed, locked, damagedFiles, diskFull }: DeviceSyncStatus): string | undefined {
  if (locked) return "Vaults can't be opened";
  if (damagedFiles?.length) return "A vault is damaged";
  if (diskFull) return "The disk is full";
  return removed ? "Removed from your devices" : undefined;
}

type AccountSyncStatus = Pick<
  RuntimeStatus,
  "syncEnabled" | "isFetching" | "pendingCount" | "accountReachable"
>;

function describeDelay({
  syncEnabled,
  isFetching,
  pendingCount,
  accountReachable,
}: AccountSyncStatus): string | undefined {
  if (syncEnabled && accountReachable === false) return "Account out of reach";
  if (pendingCount > 0) return "Waiting to upload";
  return isFetching ? "Fetching your history" : undefined;
}

export function summarizeSync(status: DeviceSyncStatus, account: AccountSyncStatus = { pendingCount: 0 }) {
  const { state, deviceCount, transport } = status;
  const connects = deviceCount > 1 || transport !== "none";
  const delay = describeDelay(account);
  const isIdle = state === "synced" && !connects && !account.syncEnabled;
  // A pass looks for the other devices, and synchronizes nothing before it has found one.
  const isSeeking = state === "syncing" && deviceCount > 1 && transport === "none";
  const progress = isIdle ? "Nothing to synchronize" : isSeeking ? undefined : SYNC_STATES[state];
  // That all stays on this device is said once, by the label of the memory.
  const isAlone = !connects && !account.syncEnabled;
  return {
    state: describeTrouble(status) ?? delay ?? progress ?? "Offline",
    isDone: state === "synced" && !delay,
    details: isAlone
      ? []
      : [
          pluralize(deviceCount, "device"),
          // The account, with which it is synchronized, lacks what would be lost with this computer.
          connects ? (ROUTES[transport] ?? "No connection") : "Private chats only here",
        ],
  };
}

export function runtimeHealth({ compatibility, state }: RuntimeStatus): { label: string; tone: Tone } {
  if (compatibility === "incompatible")
    return { label: "Local service version does not match", tone: "danger" };
  if (state === "ready") return { label: "Local service running", tone: "ok" };
  if (state === "degraded") return { label: "Local service is slow", tone: "warning" };
  return { label: "Local service is not running", tone: "danger" };
}

const BUILDS_WITHOUT_UPDATES = ["store-managed", "unsupported-build"];

/** What the user reads who has asked for an update and got none. */
export function noUpdateLabel({
  state,
  reason = "",
}: {
  state: string;
  reason?: string | undefined;
}): string {
  if (state === "current") return "Up to date";
  return BUILDS_WITHOUT_UPDATES.includes(reason) ? "No updates for this build" : "Update failed · try again";
}

/** With Private memory, what developer tools hand over is dropped in each mode. */
export function captureLabel(mode: CaptureStatus["mode"], cloudMode?: PrivacyState["cloudMode"]): string {
  if (mode === "active") return cloudMode === "private" ? "Capture off (Private memory)" : "Capture active";
  return mode === "incognito" ? "Capture off (incognito)" : "Capture paused";
}

/** Only a running capture service can be active, so the others are offered while it rests. */
export function nextCaptureMode({ mode, daemonState }: CaptureStatus): CaptureStatus["mode"] {
  const running = daemonState === "running";
  if (mode === "active") return "paused";
  if (mode === "incognito") return running ? "active" : "paused";
  return running ? "active" : "incognito";
}
