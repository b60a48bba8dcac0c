/** How shares, their members and transfers read. */
import { pluralize } from "#common/text.ts";
import type { Payload, Result } from "../../lib/bridge/index.ts";
import { formatDateTime } from "../../lib/format.ts";

/**
 * Turns the states and counts that the bridge reports into sentences. The types are drawn from the
 * bridge's results, so these functions follow its answers. Texts that hang on a state or route
 * come from records with a fallback, so an unknown or absent value reads as waiting, or as finding
 * a route. `isDone` is the common test for a finished transfer, also for the drawer, the sums and
 * the polling.
 */
export type ShareDetails = Result<"files.getShare">;
export type Member = ShareDetails["members"][number];
export type Transfer = Result<"files.listTransfers">["transfers"][number];

/** A share with this handle is kept in step with the user's own devices. */
export const OWN_DEVICES_HANDLE: Payload<"files.createShare">["withHandle"] = "@my-devices";

/**
 * Shown for every state that SHARE_SYNC_TEXTS lacks, undefined included.
 */
const OFFLINE =
  "Waiting to connect. Changes are kept on this computer until the sharing engine reaches the other side.";
/**
 * Part of both "incomplete" texts, so that the two sides of a share give the same reasons.
 */
const LEFT_OUT =
  "Left out are links, names that keys, passwords and tools use, files that can't be read or written or would nearly fill the disk, and what lies beyond 10,000 files and folders.";
const SHARE_SYNC_TEXTS: Record<string, string> = {
  synced: "Up to date",
  syncing: "Synchronizing",
  incomplete: `The copy on another of your devices is not whole. ${LEFT_OUT} If you have moved or renamed what you share, nothing travels until it is back in its place, or shared anew.`,
};
export const syncText = (state: string | undefined): string => SHARE_SYNC_TEXTS[state ?? ""] ?? OFFLINE;

/**
 * The spread has to come first, so that this side's "incomplete" replaces the one taken over.
 */
const COPY_TEXTS: Record<string, string> = {
  ...SHARE_SYNC_TEXTS,
  incomplete: `This copy is not whole. ${LEFT_OUT} Its page on the other device names what is never shared.`,
};
/** How the copy of another device's share stands. */
export const copyText = (state: string | undefined): string =>
  COPY_TEXTS[state ?? ""] ??
  "Waiting for the device that shares this. Until it is connected, this copy may be out of date, and what you change in it stays here.";

/**
 * Two files with both names given read "2 files or folders stay on this computer: a, b." With a
 * count of 5 and two names, the list ends in ", …" instead of the full stop.
 */
export function leftOutText({ count, names }: NonNullable<ShareDetails["leftOut"]>): string {
  const counted = `${pluralize(count, "file or folder", "files or folders")} ${count === 1 ? "stays" : "stay"}`;
  const named = `${names.join(", ")}${count > names.length ? ", …" : "."}`;
  return `${counted} on this computer: ${named} Links and names that keys, passwords and tools use are never shared. To share such a file, give it another name.`;
}

const TRANSFER_ROUTE_TEXTS: Record<string, string> = {
  direct: "Direct between devices",
  relay: "Through the encrypted relay, which only ever carries encrypted data",
};
/**
 * `mergeTransferProgress` writes "unknown" when an event names no route, and that ends in the
 * fallback.
 */
export const routeText = (route: string | undefined): string =>
  TRANSFER_ROUTE_TEXTS[route ?? ""] ?? "Finding a route";

export const isDone = ({ bytesTransferred, bytesTotal }: Transfer): boolean => bytesTransferred >= bytesTotal;
export function directionText(transfer: Transfer): string {
  if (transfer.direction === "upload") return isDone(transfer) ? "Sent to" : "Sending to";
  return isDone(transfer) ? "Received from" : "Receiving from";
}

/** The member that stands for the user's own devices. */
export const OWN_DEVICES = "own-devices";

/**
 * Any permission other than "contribute" reads as reading only. The own devices with "contribute"
 * and no expiry give "can add and change files, with no end date"; another member's text begins
 * with "cannot be reached yet".
 */
export function memberAccessText({ memberId, permission, expiresAt }: Member): string {
  const right = permission === "contribute" ? "add and change files" : "read files";
  const access = memberId === OWN_DEVICES ? `can ${right}` : `cannot be reached yet; meant to ${right}`;
  return `${access}, ${expiresAt ? `until ${formatDateTime(expiresAt)}` : "with no end date"}`;
}
