/** File shares: what is shared with whom, and the engine that serves it to peers. */
import type { TreeEntry } from "./listTree.ts";

export type ShareKind = "folder" | "file";
export type SharePermission = "read" | "contribute";
/** `incomplete`: the last pass over the share left something out of the copy. */
export const SHARE_STATES = ["synced", "syncing", "offline", "incomplete"] as const;
export type ShareState = (typeof SHARE_STATES)[number];

/** The member that stands for all of the user's other devices. */
export const OWN_DEVICES = "own-devices";

export interface FileShareMember {
  readonly memberId: string;
  readonly handle: string;
  readonly permission: SharePermission;
  /** When access ends, kept as it was given. */
  readonly expiresAt?: string;
}

export interface FileShareRecord {
  readonly id: string;
  readonly name: string;
  readonly path: string;
  readonly kind: ShareKind;
  readonly folderSync: boolean;
  readonly createdAt: string;
  readonly members: readonly FileShareMember[];
  /** The device that shares it, where this one only has a copy: its name, and its peer identity. */
  readonly from?: string;
  readonly origin?: string;
  /** Newest first. */
  readonly activity: readonly { readonly at: string; readonly text: string }[];
}

export interface MissingFiles {
  readonly count: number;
  /** The device's name. */
  readonly device: string;
}

export interface FileShareSummary {
  readonly shareId: string;
  readonly name: string;
  readonly memberCount: number;
  readonly planeBadge: "private-device" | "private-synced";
  readonly syncState: ShareState;
  readonly folderSync: boolean;
  readonly kind: ShareKind;
  readonly from?: string;
  /** The files that a device lacks all of a sudden: it is asked for before they are deleted here too. */
  readonly missing?: MissingFiles;
  /** Whether the shared path is in the on-device index, so that questions can be asked about it. */
  readonly askable: boolean;
}

export interface FileShareDetail extends FileShareSummary {
  readonly path: string;
  readonly sizeBytes: number;
  readonly members: FileShareMember[];
  readonly tree: TreeEntry[];
  readonly treeTruncated: boolean;
  /** What lies in it and is never shared, with the names of some. */
  readonly leftOut?: { readonly count: number; readonly names: string[] };
  readonly activity: { at: string; text: string }[];
}

export interface FileShareTransfer {
  readonly transferId: string;
  readonly shareId?: string;
  readonly name: string;
  readonly direction: "upload" | "download";
  readonly bytesTransferred: number;
  readonly bytesTotal: number;
  readonly route: "direct" | "relay" | "unknown";
  readonly peerLabel: string;
}

export interface FileShareEngine {
  readonly name: string;
  publish(share: FileShareRecord): unknown;
  revokeMember(shareId: string, memberId: string): unknown;
  remove(shareId: string): unknown;
  status(shareId: string): unknown;
  transfers(): unknown;
}

/** Whether the peer of this identity proved to be a device that holds the user's personal vault. */
export type IsOwnDevice = (peerId: string) => Promise<boolean>;
