/**
 * Keeps every vault equal on the devices that hold its key: they tell each other what they have and send what
 * the other lacks. Each message counts only for the vault it names, and only from a present holder of it.
 */
import { asRecord } from "#common/normalise.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ApplyResult, VaultDelta, VaultDigest, VaultStore } from "../vault/types.ts";
import { canonicalJson } from "./canonicalJson.ts";
import {
  type DeltaBody,
  type DeviceMessage,
  type DeviceTransport,
  type DigestBody,
  type HashBody,
  LARGEST_MESSAGE,
} from "./types.ts";

const PROTOCOL = 1;
/** Room in a message for what stands around a delta. */
const ENVELOPE_BYTES = 4 * 1024;
/** Signing and checking a message holds up the window, the longer the larger it is. */
const ENOUGH_BYTES = 8 * 1024 * 1024;

/** A device that has been silent for longer is told everything: it may run an earlier version by now. */
const HEARD_MS = 75_000;

export type Applied = ApplyResult & { readonly vaultId: string; readonly from: string };

export interface Replicator {
  start(): void;
  stop(): void;
  /** Tells a device that the vault goes on without it. */
  dismiss(deviceId: string, vaultId: string): Promise<void>;
  syncAll(): Promise<{ digestsSent: number }>;
  /** Whether the device last named the same entries of the vault as this one; false before it has named any. */
  isLevel(deviceId: string, vaultId: string): boolean;
}

export interface ReplicatorOptions {
  readonly vaultStore: VaultStore;
  readonly transport: DeviceTransport;
  readonly now?: () => number;
  readonly onApplied?: (applied: Applied) => void;
  /** A holder's message has been accepted. */
  readonly onHeard?: () => void;
  /** A device has caught up with this one, or fallen behind. */
  readonly onLevelChanged?: () => void;
  /** What another device sent could not be taken in. */
  readonly onFailed?: (failure: unknown) => void;
  /** This device has been removed from the vault. */
  readonly onRemoved?: (vaultId: string) => void;
}

/** What was removed on a device is neither missing there nor to be had from it. */
function hasWhatOtherGives(one: VaultDigest, other: VaultDigest): boolean {
  const named = new Set([...one.bundleIds, ...one.factIds]);
  const emptied = new Set(other.emptiedIds);
  return [...other.bundleIds, ...other.factIds].every((id) => named.has(id) || emptied.has(id));
}

/** All but the entries: who holds the vault's key, under which policies, and whether it has an index. */
const controlOf = (digest: VaultDigest) => [digest.epoch, digest.metaRev, digest.metaHash, digest.hasIndex];

const hashOf = (digest: VaultDigest) =>
  sha256Hex(JSON.stringify([...controlOf(digest), digest.bundleIds.toSorted(), digest.factIds.toSorted()]));

const isSame = (one: VaultDigest, other: VaultDigest) =>
  one.epoch === other.epoch && hasWhatOtherGives(one, other) && hasWhatOtherGives(other, one);

const hasSameControl = (one: VaultDigest, other: VaultDigest) =>
  JSON.stringify(controlOf(one)) === JSON.stringify(controlOf(other));

/**
 * How two devices stand. Their hashes can differ for good: what was removed on one device before the other has heard
 * of it keeps its id there. A restored backup brings it back under that id, which no hash tells: so what was removed
 * here counts, too.
 */
const restOf = (own: VaultDigest, theirHash: string) =>
  sha256Hex(JSON.stringify([hashOf(own), theirHash, own.emptiedIds]));

export function createReplicator({
  vaultStore,
  transport,
  now = Date.now,
  onApplied = () => undefined,
  onHeard = () => undefined,
  onLevelChanged = () => undefined,
  onFailed = () => undefined,
  onRemoved = () => undefined,
}: ReplicatorOptions): Replicator {
  let unsubscribe: (() => void) | undefined;
  /**
   * Deltas on their way, with what the other side said of itself meanwhile: over a slow network one takes longer
   * than the time between two passes.
   */
  const sending = new Map<string, { next: VaultDigest | undefined }>();
  const levels = new Map<string, boolean>();
  /** How both sides stood when neither lacked anything. */
  const rests = new Map<string, string>();
  const hashReaders = new Set<string>();
  const levelKey = (deviceId: string, vaultId: string) => `${deviceId}:${vaultId}`;

  async function compare(from: string, vaultId: string, theirs: VaultDigest): Promise<void> {
    const own = await vaultStore.digest(vaultId);
    const isLevel = isSame(own, theirs);
    const key = levelKey(from, vaultId);
    const wasLevel = levels.get(key);
    levels.set(key, isLevel);
    if (isLevel && hasSameControl(own, theirs)) rests.set(key, restOf(own, hashOf(theirs)));
    else rests.delete(key);
    if (isLevel !== wasLevel) onLevelChanged();
  }

  async function send(to: string, type: string, body: DigestBody | HashBody | DeltaBody): Promise<boolean> {
    const { deviceId: from } = await vaultStore.getDevice();
    const ts = now();
    const { signature } = await vaultStore.signWithDevice(
      canonicalJson([PROTOCOL, from, to, type, ts, body]),
    );
    return transport.send(to, { v: PROTOCOL, from, to, type, ts, body, sig: signature });
  }

  const sendDigest = async (to: string, vaultId: string, reply: boolean) =>
    send(to, "sync-digest", {
      vaultId,
      digest: await vaultStore.digest(vaultId),
      reply,
      hashes: true,
    });
  const sendHash = async (to: string, vaultId: string, reply: boolean) =>
    send(to, "sync-hash", { vaultId, hash: hashOf(await vaultStore.digest(vaultId)), reply });

  /** With many years of entries a digest is large, and two devices at rest have nothing to say. */
  const sendState = (to: string, vaultId: string) =>
    hashReaders.has(to) &&
    levels.get(levelKey(to, vaultId)) === true &&
    now() - Date.parse(vaultStore.peerLastSeen(to) ?? "") < HEARD_MS
      ? sendHash(to, vaultId, true)
      : sendDigest(to, vaultId, true);

  async function sendMissing(to: string, vaultId: string, theirs: VaultDigest): Promise<void> {
    const key = `${to}:${vaultId}`;
    const underWay = sending.get(key);
    if (underWay) {
      underWay.next = theirs;
      return;
    }
    const work: { next: VaultDigest | undefined } = { next: theirs };
    sending.set(key, work);
    try {
      // The same again only says that the delta has not arrived yet.
      for (let answered = ""; work.next && JSON.stringify(work.next) !== answered; ) {
        const digest = work.next;
        work.next = undefined;
        answered = JSON.stringify(digest);
        const delta = await vaultStore.makeDelta(vaultId, digest, {
          maxBytes: LARGEST_MESSAGE - ENVELOPE_BYTES,
          enoughBytes: ENOUGH_BYTES,
        });
        if (delta) await send(to, "sync-delta", { vaultId, delta });
      }
    } finally {
      sending.delete(key);
    }
  }

  /** The control part alone, in which the device finds no key for itself. */
  async function dismiss(deviceId: string, vaultId: string): Promise<void> {
    const digest = await vaultStore.digest(vaultId);
    const delta = await vaultStore.makeDelta(vaultId, { ...digest, epoch: 0 }, { maxBytes: 0 });
    if (delta) await send(deviceId, "sync-delta", { vaultId, delta });
  }

  /** A device that was away when it was removed still asks for news. */
  async function answerFormerHolder({ type, from, body }: DeviceMessage): Promise<void> {
    const { vaultId } = asRecord(body);
    const asks = type === "sync-digest" || type === "sync-hash";
    if (!asks || typeof from !== "string" || typeof vaultId !== "string") return;
    if ((await vaultStore.formerHolders(vaultId)).has(from)) await dismiss(from, vaultId);
  }

  /** The vault that the message is about, when a present holder of it has signed the message for this device. */
  async function authenticate(
    message: DeviceMessage,
  ): Promise<{ from: string; vaultId: string } | undefined> {
    const { v, from, to, type, ts, body, sig } = message;
    const { vaultId } = asRecord(body);
    const { deviceId } = await vaultStore.getDevice();
    if (v !== PROTOCOL || to !== deviceId || typeof from !== "string" || typeof vaultId !== "string")
      return undefined;
    const key = (await vaultStore.holderKeys(vaultId)).get(from);
    const text = canonicalJson([v, from, to, type, ts, body]);
    if (!key || !vaultStore.verifyDeviceSignature(key, text, String(sig))) return undefined;
    return { from, vaultId };
  }

  async function handle(message: DeviceMessage): Promise<void> {
    if (!["sync-digest", "sync-hash", "sync-delta"].includes(message.type)) return;
    const sender = await authenticate(message);
    if (!sender) return answerFormerHolder(message);
    const { from, vaultId } = sender;
    await vaultStore.recordPeerSeen(from, now());
    onHeard();

    if (message.type === "sync-hash") {
      const { hash, reply } = message.body as HashBody;
      const own = await vaultStore.digest(vaultId);
      const isAtRest = hash === hashOf(own) || rests.get(levelKey(from, vaultId)) === restOf(own, hash);
      if (!isAtRest) await sendDigest(from, vaultId, true);
      else if (reply === true) await sendHash(from, vaultId, false);
      return;
    }
    if (message.type === "sync-digest") {
      const { digest, reply, hashes } = message.body as DigestBody;
      if (hashes === true) hashReaders.add(from);
      else hashReaders.delete(from);
      await compare(from, vaultId, digest);
      await sendMissing(from, vaultId, digest);
      if (reply === true) await sendDigest(from, vaultId, false);
      return;
    }
    const delta = asRecord((message.body as DeltaBody).delta) as unknown as VaultDelta;
    if (delta.vaultId !== vaultId) return;
    const result = await vaultStore.applyDelta(delta, { from }).catch((failure) => {
      onFailed(failure);
      throw failure;
    });
    if (!result.changed) {
      if (result.reason === "removed-from-vault") onRemoved(vaultId);
      return;
    }
    await vaultStore.markSynced(vaultId, now());
    onApplied({ vaultId, from, ...result });
    await sendDigest(from, vaultId, true);
  }

  return {
    dismiss,
    isLevel: (deviceId, vaultId) => levels.get(levelKey(deviceId, vaultId)) === true,
    start() {
      unsubscribe ??= transport.onMessage((message) => handle(message).catch(() => undefined));
    },
    stop() {
      unsubscribe?.();
      unsubscribe = undefined;
    },
    /** One device that is away must not keep the others from hearing of each other's changes. */
    async syncAll() {
      const { deviceId } = await vaultStore.getDevice();
      const away = new Set<string>();
      const failures: unknown[] = [];
      let digestsSent = 0;
      for (const { vaultId, keyHolders, removed } of await vaultStore.listVaults().catch(() => [])) {
        if (removed) continue;
        for (const holder of keyHolders) {
          if (holder.deviceId === deviceId || away.has(holder.deviceId)) continue;
          try {
            if (await sendState(holder.deviceId, vaultId)) digestsSent++;
          } catch (failure) {
            away.add(holder.deviceId);
            failures.push(failure);
          }
        }
      }
      if (failures.length > 0) throw failures[0];
      return { digestsSent };
    },
  };
}
