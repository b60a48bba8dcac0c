/** Where a conversation is stored, whether the user's desktop can open it, and its removal from the service. */

import type { accountApi, Device } from "#common/api/account.ts";
import type { historyApi } from "#common/api/history.ts";
import { clientFor } from "./api/clientFor.ts";

const callAccount = clientFor<typeof accountApi>();
const callHistory = clientFor<typeof historyApi>();

/**
 * The keys are also the list of valid planes: the type below and the check in `conversationPlane`
 * both derive from them.
 */
export const PLANE_LABELS = {
  "private-device": { label: "Private, this device", tone: "private" },
  "private-synced": { label: "Private, synchronized", tone: "private" },
  cloud: { label: "Cloud", tone: "cloud" },
  session: { label: "Incognito", tone: "session" },
} as const;

export type Plane = keyof typeof PLANE_LABELS;

export const PRIVATE_PLANE_NOTICE =
  "This conversation lives encrypted on your devices. Open Corvane Desktop on any of them to continue here.";

export const REMOVAL_LABELS = {
  requested: "Removal requested",
  confirmed: "Removal requested · confirmed",
  failed: "Removal could not be confirmed yet",
} as const;

/**
 * Five minutes: a device last seen 240,000 ms ago still counts as online, one at exactly 300,000
 * ms does not.
 */
const ONLINE_WITHIN_MS = 300_000;

/**
 * Null stands for a missing record or a value without a label, so callers must not read it as
 * cloud.
 */
export function conversationPlane(record: { plane?: unknown } | null | undefined): Plane | null {
  const plane = record?.plane;
  // The plain value "private" is no key of the labels and has to be translated before the check
  // below would turn it into null.
  if (plane === "private") return "private-synced";
  return typeof plane === "string" && Object.hasOwn(PLANE_LABELS, plane) ? (plane as Plane) : null;
}

export const isPrivatePlane = (plane: Plane | null): boolean =>
  plane === "private-device" || plane === "private-synced";

export async function getDesktopPairingStatus(): Promise<{ paired: boolean; online: boolean }> {
  const { devices } = await callAccount("GET /v1/auth/devices");
  // Platform and name are searched together, in any case of letters, so the word may stand in
  // either.
  const desktops = devices.filter(({ platform, name }) => /desktop/i.test(`${platform} ${name}`));
  // A date that cannot be parsed gives NaN, and the comparison is then false: the device counts as
  // offline.
  const isOnline = ({ last_seen_at }: Device) => Date.now() - Date.parse(last_seen_at) < ONLINE_WITHIN_MS;
  return { paired: desktops.length > 0, online: desktops.some(isOnline) };
}

export const requestHardDelete = (contextId: string) =>
  callHistory("POST /v1/contexts/:id/hard-delete", { params: { id: contextId } });

/**
 * Any status but "confirmed" is reported as still requested. A failed call rejects, which leaves
 * the "failed" label to the caller.
 */
export async function getHardDeleteStatus(contextId: string): Promise<"confirmed" | "requested"> {
  const { status } = await callHistory("GET /v1/contexts/:id/hard-delete", { params: { id: contextId } });
  return status === "confirmed" ? "confirmed" : "requested";
}
