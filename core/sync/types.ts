/** How the devices of one identity reach each other, and what they say. */
import type { VaultDelta, VaultDigest, VaultEnvelope } from "../vault/types.ts";

/** Bytes of JSON text that a transport carries in one message. */
export const LARGEST_MESSAGE = 36_864_000;

export type TransportKind = "direct" | "relay" | "none";

/** A message protects itself: its receiver checks the signature in it, and vault content in it is encrypted. */
export interface DeviceMessage {
  readonly type: string;
  readonly [field: string]: unknown;
}

export type DeviceMessageHandler = (message: DeviceMessage, from: string) => unknown;

/** Moves JSON messages between devices, named by their vault device ids. It is given no trust. */
export interface DeviceTransport {
  readonly deviceId: string;
  /** Says why this device reaches no other one, where that is known. */
  readonly unavailable?: string;
  kind(): TransportKind;
  peers(): string[];
  send(to: string, message: DeviceMessage): Promise<boolean>;
  broadcast(message: DeviceMessage): Promise<void>;
  onMessage(handler: DeviceMessageHandler): () => void;
}

export interface PairRequestBody {
  readonly identityPublicKey: string;
  readonly deviceId: string;
  readonly label?: string;
  readonly devicePublicKey: string;
  readonly kemPublicKey: string;
  readonly nonce: string;
  readonly issuedAt: number;
}

export interface PairGrantBody {
  readonly requestNonce: string;
  readonly identityPublicKey: string;
  readonly from: string;
  readonly envelopes: readonly VaultEnvelope[];
}

export interface DigestBody {
  readonly vaultId: string;
  readonly digest: VaultDigest;
  /** Asks the receiver to answer with its own digest. */
  readonly reply: boolean;
  /** The sender understands a `HashBody` too. */
  readonly hashes?: boolean;
}

/** In place of a digest, between two devices that were level when they last spoke. */
export interface HashBody {
  readonly vaultId: string;
  readonly hash: string;
  readonly reply: boolean;
}

export interface DeltaBody {
  readonly vaultId: string;
  readonly delta: VaultDelta;
}

export interface DeviceSyncStatus {
  readonly state: "synced" | "syncing" | "offline";
  readonly deviceCount: number;
  readonly transport: TransportKind;
  /** Another device has removed this one. */
  readonly removed?: boolean;
  /** The vaults can't be opened at this moment, as with a locked credential store. */
  readonly locked?: boolean;
  /** Vault files that do not open, or not whole. */
  readonly damagedFiles?: string[];
  /** What another device sent does not fit on this one's disk. */
  readonly diskFull?: boolean;
}

export type EmitEvent = (channel: string, payload: unknown) => void;
