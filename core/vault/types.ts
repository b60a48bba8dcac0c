/** The encrypted vaults as the rest of the core process sees them: files, records, results and operations. */
import type { TeskConversation } from "./tesk.ts";

// Access

export type AclAction = "read" | "contribute" | "share";
/** A role is named after the furthest-reaching action that it allows. */
export type AclRole = AclAction;

/** One weekly period in UTC: days 0 (Sunday) to 6, times "HH:MM", the end not included. */
export interface AccessWindow {
  days: number[];
  start: string;
  end: string;
}

export interface AclPolicy {
  memberId: string;
  role: AclRole;
  /** ISO 8601 with `Z` or an offset; access ends at this instant. */
  expiresAt?: string | null;
  accessWindows?: AccessWindow[];
}

export interface AclVerdict {
  allowed: boolean;
  reason:
    | "allowed"
    | "unsupported_action"
    | "invalid_time"
    | "expired"
    | "insufficient_role"
    | "outside_access_window";
}

// Content

export interface FactDelta {
  key: string;
  value: unknown;
  /** One form for all writers of a vault: milliseconds, or ISO 8601 in UTC. */
  updatedAt: number | string;
  deviceId: string;
  tombstone?: boolean;
}

/** Has no prototype, so that a fact may have any name. */
export type ResolvedFacts = Record<string, Pick<FactDelta, "value" | "updatedAt" | "deviceId">>;

// Devices

/** Public record of a device; its secret seed lies in the credential store. */
export interface VaultDevice {
  deviceId: string;
  label: string;
  /** Ed25519, hex. */
  publicKey: string;
  /** ML-KEM-768, hex. */
  kemPublicKey: string;
  /** The device whose disk this computer's was copied from. */
  copyOf?: string;
}

/** All keys of a device, hex. They live for one operation and are never written. */
export interface VaultDeviceKeys {
  publicKey: string;
  privateKey: string;
  kemPublicKey: string;
  kemSecretKey: string;
}

/** What the recovery phrase opens an export with. They follow from the identity's words, as does the id. */
export type RecoveryKeys = VaultDeviceKeys & { id: string };

/** A device that is to receive a vault's key. */
export interface NewHolder {
  id: string;
  label: string;
  publicKey: string;
  kemPublicKey: string;
}

export interface VaultHolder extends NewHolder {
  memberId: string;
  addedAt: number;
}

// The vault file

export type VaultKind = "personal" | "team" | "share";
export type HistoryMode = "from-now" | "full";

export interface WrappedKeyEntry {
  recipientId: string;
  wrapped: string;
}

export interface VaultEntry {
  id: string;
  /** Base64 of the sealed stream. */
  ciphertext: string;
}

/** The vault file, the encrypted export and the form that a pairing grant carries. */
export interface VaultEnvelope {
  layoutVersion: 1;
  version: number;
  vaultId: string;
  createdAt: number;
  /** One more at each change of the content key. */
  epoch: number;
  /** One more at each change of holders or policies within an epoch. */
  metaRev: number;
  wrappedKeys: WrappedKeyEntry[];
  meta: string;
  bundles: VaultEntry[];
  factDeltas: VaultEntry[];
  indexBlob: string | null;
}

/** What `VaultEnvelope.meta` holds once it is opened. */
export interface VaultMeta {
  name: string;
  kind: VaultKind;
  holders: VaultHolder[];
  policies: Record<string, AclPolicy>;
  historyMode?: HistoryMode;
  revoked?: { memberId: string; reason: "expired" | "removed"; at: string }[];
  /**
   * Devices that lost the key, with the time in milliseconds. When two devices have changed the key on their
   * own, the one whose change gives way takes its removals over into the other's.
   */
  removedHolders?: { id: string; at: number }[];
  /** The vault that took this one's entries. What is left is not listed, and no other device can open it. */
  replacedBy?: string;
}

export interface VaultSummary {
  vaultId: string;
  name: string;
  kind: VaultKind;
  deviceCount: number;
  keyHolders: { deviceId: string; label: string; addedAt: number }[];
  sizeBytes: number;
  /** A larger one can be read here, and neither paired nor exported. It goes by this computer's memory. */
  maxSizeBytes: number;
  bundleCount: number;
  /** ISO 8601; only when a change from another device was ever taken in. */
  lastSyncAt?: string;
  /** Another device has taken this one out: nothing new reaches this copy. */
  removed?: true;
}

export interface VaultSurvey {
  vaults: VaultSummary[];
  /** Paths of the vault files that do not open on this device, or hold entries that do not. */
  damagedFiles: string[];
}

export interface ReadOptions {
  /** Passes over entries that do not open, in place of failing with VAULT_CORRUPT. */
  skipDamaged?: boolean;
}

export interface VaultMember extends AclPolicy {
  isYou: boolean;
  devices: { deviceId: string; label: string }[];
}

export interface VaultChangeEvent {
  type:
    | "vault-created"
    | "bundle-added"
    | "bundle-removed"
    | "holder-added"
    | "holder-renamed"
    | "holder-removed"
    | "member-invited"
    | "policy-changed"
    | "members-revoked"
    | "vault-imported"
    | "vault-synced"
    | "vault-removed";
  vaultId: string;
}

// Replication

export interface VaultDigest {
  vaultId: string;
  epoch: number;
  metaRev: number;
  bundleIds: string[];
  factIds: string[];
  hasIndex: boolean;
  /** SHA-256 (hex) of the `meta` text: tells apart two changes that reached the same revision alone. */
  metaHash?: string;
  /** Of `bundleIds`, those that were removed on the device: it neither wants them back nor has them to give. */
  emptiedIds?: string[];
}

/**
 * What a peer lacks. `full` is set for a peer at an older epoch; under a size limit even such a delta may hold
 * only a part of the entries, and the next digests bring the rest.
 */
export interface VaultDelta extends VaultEnvelope {
  full: boolean;
}

export type ApplyResult =
  // Adopted: this device did not have the vault, or was out of it until now.
  | { changed: true; adopted?: true; rekeyed?: true }
  | {
      changed: false;
      reason: "unknown-vault" | "stale" | "needs-full-state" | "removed-from-vault" | "up-to-date";
    };

export interface SizeLimit {
  /** The most bytes that the result may take as JSON text; no limit without it. */
  maxBytes?: number;
}

export interface DeltaLimit extends SizeLimit {
  /** Once the contents reach this size, the rest waits for the next delta. */
  enoughBytes?: number;
}

export type VaultErrorCode =
  | "INVALID_VAULT_ID"
  | "VAULT_NOT_FOUND"
  | "VAULT_CORRUPT"
  | "VAULT_NEWER_LAYOUT"
  | "VAULT_TOO_LARGE"
  | "DEVICE_KEY_MISSING"
  | "NOT_A_KEY_HOLDER"
  | "NO_RECOVERY_KEY"
  | "UNWRAP_FAILED"
  | "ACCESS_DENIED"
  | "INVALID_NAME"
  | "INVALID_KIND"
  | "ALREADY_A_HOLDER"
  | "CANNOT_REMOVE_SELF"
  | "ALREADY_A_MEMBER"
  | "POLICY_ALREADY_EXPIRED"
  | "NOT_A_MEMBER"
  | "CANNOT_EDIT_SELF"
  | "INVALID_FORMAT"
  | "INVALID_DESTINATION"
  | "INDEX_TOO_LARGE"
  | "INVALID_CONTEXT";

/** Failures are `CodedError`s with a `VaultErrorCode`, or the credential store's own `KEYCHAIN_UNAVAILABLE`. */
export interface VaultStore {
  getDevice(): Promise<VaultDevice>;
  getVault(vaultId: string): Promise<VaultSummary>;
  /** A 32-byte secret (hex) from the device's seed; `context` has 8 ASCII characters. */
  deriveSecret(context: string): Promise<string>;

  createVault(input: {
    name: string;
    kind?: VaultKind;
    historyMode?: HistoryMode;
  }): Promise<{ vaultId: string }>;
  ensurePersonalVault(): Promise<{ vaultId: string; created: boolean }>;
  /**
   * Personal vaults first: one that is shared with other devices, then the oldest. Damaged vaults are left out.
   * Fails when the personal vault may be one that can't be opened at this moment, as with a locked credential store.
   */
  listVaults(): Promise<VaultSummary[]>;
  /** The same list, and what is damaged. */
  surveyVaults(): Promise<VaultSurvey>;
  addBundle(vaultId: string, bundle: TeskConversation): Promise<{ bundleEntryId: string }>;
  /**
   * Wipes the conversations on this device alone. They leave an empty place, which keeps them from coming back until
   * the device is let in anew.
   */
  removeBundles(
    vaultId: string,
    isGone: (bundle: TeskConversation) => boolean,
  ): Promise<Record<string, never>>;
  addFactDelta(vaultId: string, delta: FactDelta): Promise<Record<string, never>>;
  readBundles(vaultId: string, options?: ReadOptions): Promise<TeskConversation[]>;
  readFacts(vaultId: string, options?: ReadOptions): Promise<ResolvedFacts>;
  /** An index that is too large fails with INDEX_TOO_LARGE, and the outdated copy goes. */
  setIndex(vaultId: string, bytes: Uint8Array): Promise<Record<string, never>>;
  getIndex(vaultId: string): Promise<Uint8Array | null>;
  /** 32 bytes that follow the vault's present content key; the caller wipes them. */
  deriveSubKey(vaultId: string, context: string): Promise<Uint8Array>;
  getHolders(vaultId: string): Promise<VaultHolder[]>;
  /** Gives this device the name in the vault that its computer has now. */
  renameOwnHolder(vaultId: string): Promise<Record<string, never>>;
  addHolder(vaultId: string, holder: NewHolder): Promise<Record<string, never>>;
  removeHolder(vaultId: string, deviceId: string): Promise<Record<string, never>>;
  rotateKey(vaultId: string): Promise<Record<string, never>>;
  listMembers(vaultId: string): Promise<VaultMember[]>;
  inviteMember(vaultId: string, invitation: AclPolicy & { holder: NewHolder }): Promise<{ memberId: string }>;
  setMemberPolicy(vaultId: string, policy: AclPolicy): Promise<Record<string, never>>;
  removeMember(vaultId: string, memberId: string): Promise<Record<string, never>>;
  sweepExpired(vaultId: string): Promise<{ rotated: boolean; expired: string[] }>;
  /** The ids of the vaults whose key changed. */
  sweepAllExpired(): Promise<string[]>;
  exportVault(
    vaultId: string,
    format: "encrypted" | "plaintext",
    destination: string,
    /** For an encrypted export. */
    beside?: {
      /** It opens with these too. */
      recovery?: Pick<RecoveryKeys, "id" | "publicKey" | "kemPublicKey"> | undefined;
      /** What else this computer holds, in pieces of any length, each of which is sealed for itself. */
      history?: AsyncIterable<Uint8Array> | undefined;
    },
  ): Promise<{ exportPath: string }>;
  /**
   * Takes the conversations of an exported vault into the personal one, and answers with those that are new. Undefined
   * for a file that is no such export. `recovery` is asked when this device holds no key of an encrypted one. `prepare` gets
   * all that the file has, and answers how each conversation is taken that is not there, or undefined for one that is not.
   */
  restoreExport(
    source: string,
    recovery: () => Promise<RecoveryKeys>,
    prepare?: (
      exported: readonly TeskConversation[],
    ) => (bundle: TeskConversation) => TeskConversation | undefined,
  ): Promise<TeskConversation[] | undefined>;
  /** The pieces that lie beside the vault in an export. A line feed stands for each that is damaged. */
  readExportedHistory(
    source: string,
    recovery: () => Promise<RecoveryKeys>,
  ): AsyncGenerator<Uint8Array, void>;

  signWithDevice(text: string): Promise<{ deviceId: string; signature: string }>;
  /** Never fails: malformed input gives false. */
  verifyDeviceSignature(publicKey: string, text: string, signature: string): boolean;
  /** Device id to Ed25519 public key (hex) of the present holders. */
  holderKeys(vaultId: string): Promise<ReadonlyMap<string, string>>;
  /** Ids of the devices that lost the key. */
  formerHolders(vaultId: string): Promise<ReadonlySet<string>>;
  /** Names only the entries that open. */
  digest(vaultId: string): Promise<VaultDigest>;
  /**
   * null when the peer lacks nothing that fits under the limit. An index or entry too large for the limit on
   * its own is left out, and is no reason for a delta.
   */
  makeDelta(vaultId: string, remote: VaultDigest, limit?: DeltaLimit): Promise<VaultDelta | null>;
  /**
   * `from` is the device whose signature came with the delta. Its member's role in this device's copy decides
   * what is taken: entries need `contribute`; holders, policies, keys and index need `share`. A delta with
   * nothing new but what its sender may not change fails with ACCESS_DENIED.
   */
  applyDelta(delta: VaultDelta, options?: { from?: string }): Promise<ApplyResult>;
  /** Over the limit the vault comes without entries and index; replication brings them later. */
  serialize(vaultId: string, limit?: SizeLimit): VaultEnvelope;
  /**
   * A vault that is already here is merged, never replaced. `from` is the device that let this one in; both know
   * each other afterwards, also when this one had removed it.
   */
  importEnvelope(envelope: VaultEnvelope, options?: { from?: string }): Promise<{ vaultId: string }>;
  /**
   * For a removed device that lets others in: its copy counts from then on for them and for itself, and those that
   * removed it can't tell it so again.
   */
  endRemoval(vaultId: string): Promise<void>;
  /** Writes the entries into the other vault, and only then gives this one up. */
  moveVault(vaultId: string, intoId: string): Promise<void>;
  markSynced(vaultId: string, at?: number): Promise<Record<string, never>>;
  recordPeerSeen(deviceId: string, at?: number): Promise<void>;
  /** ISO 8601. */
  peerLastSeen(deviceId: string): string | undefined;
}
