/** Runs pairing and replication over one transport, and tells the window how the user's devices stand. */

import { isDiskFull as isDiskFullFailure, messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import type { Result } from "../bridge/contract.ts";
import type { IdentityFacade } from "../identity/types.ts";
import type { VaultStore, VaultSummary } from "../vault/types.ts";
import { NONE_REACHED, PairingError } from "./errors.ts";
import { nameDevice, tellOwnName } from "./ownDevices.ts";
import { createPairing, formatPairingCode } from "./pairing.ts";
import { gatherLeftoverVaults } from "./personalVault.ts";
import { createReplicator } from "./replicator.ts";
import type { DeviceSyncStatus, DeviceTransport, EmitEvent } from "./types.ts";

type Device = Result<"sync.listDevices">["devices"][number];

const INTERVAL_MS = 30_000;
/** Devices that are on find each other within seconds. Whoever takes longer than this may be off, or gone. */
const TIME_TO_ANSWER_MS = 10 * 60_000;
/** Being let in counts as an answer. A device that took its vaults in then goes on to speak for longer than this. */
const JOINING_MS = INTERVAL_MS;
const ALONE_INTERVAL_MS = 5 * 60_000;
/** A device that is connected but can't open its vault answers no pass. After this long it is not in step. */
const SILENCE_MS = 3 * INTERVAL_MS;

export interface SyncEngine {
  /** Resolves when the first pass has ended, whatever came of it. */
  start(): Promise<void>;
  stop(): void;
  getStatus(): Promise<DeviceSyncStatus>;
  syncNow(): Promise<{ digestsSent: number }>;
  listDevices(): Promise<Result<"sync.listDevices">>;
  requestPairing(): Promise<{ pairingCode: string; expiresAt: string; displayCode: string }>;
  approvePairing(params: { pairingCode: string }): Promise<{ deviceId: string }>;
  revokeDevice(params: { deviceId: string }): Promise<{ revoked: boolean }>;
}

export interface SyncEngineOptions {
  readonly vaultStore: VaultStore;
  readonly identity: IdentityFacade;
  readonly transport: DeviceTransport;
  readonly emit: EmitEvent;
  readonly now?: () => number;
  readonly intervalMs?: number;
  /** For requests to be let in that outlast a restart. */
  readonly requestsFile?: string;
  readonly timers?: Pick<typeof globalThis, "setInterval" | "clearInterval">;
}

export function createSyncEngine({
  vaultStore,
  identity,
  transport,
  emit,
  now = Date.now,
  intervalMs = INTERVAL_MS,
  requestsFile,
  timers = globalThis,
}: SyncEngineOptions): SyncEngine {
  const replicator = createReplicator({
    vaultStore,
    transport,
    now,
    onApplied() {
      isDiskFull = false;
      tell();
    },
    onHeard() {
      if (!isAnswered) tell();
    },
    onLevelChanged: tell,
    onFailed: noteFailure,
    onRemoved: tell,
  });
  const pairing = createPairing({ vaultStore, identity, transport, emit, now, requestsFile });
  /** Something of another device's did not fit here. It comes again, and then there may be room. */
  let isDiskFull = false;
  let passes = 0;
  let deviceCount = 1;
  let isAnswered = false;
  let wasLocked = false;
  let hasPartners = false;
  let surveyedAt = 0;
  let published: string | undefined;
  let timer: NodeJS.Timeout | undefined;
  let unsubscribe: (() => void) | undefined;

  function tell(): void {
    publish().catch(() => undefined);
  }
  function noteFailure(failure: unknown): void {
    if (!isDiskFullFailure(failure)) return;
    isDiskFull = true;
    tell();
  }

  /** The devices that share the personal vault; once removed from it, this device knows of itself alone. */
  async function personalHolders(vaults: readonly VaultSummary[]) {
    const personal = vaults.find(({ kind }) => kind === "personal");
    const { keyHolders = [], removed = false, vaultId = "" } = personal ?? {};
    const { deviceId } = await vaultStore.getDevice();
    return {
      vaultId,
      removed,
      holders: removed ? keyHolders.filter((one) => one.deviceId === deviceId) : keyHolders,
    };
  }

  async function status(): Promise<DeviceSyncStatus> {
    const survey = await vaultStore.surveyVaults().catch((failure) => {
      if (!wasLocked) log.warn(`the vaults can't be opened: ${messageOf(failure)}`);
    });
    wasLocked = !survey;
    surveyedAt = now();
    if (!survey) return { state: "offline", deviceCount, transport: "none", locked: true };
    const { vaults, damagedFiles } = survey;
    const isDamaged = damagedFiles.length > 0;
    const { vaultId, holders, removed } = await personalHolders(vaults);
    deviceCount = Math.max(1, holders.length);
    const { deviceId } = await vaultStore.getDevice();
    hasPartners = vaults.some(({ keyHolders }) => keyHolders.some((one) => one.deviceId !== deviceId));
    const others = holders.filter((holder) => holder.deviceId !== deviceId);
    const reachable = transport.peers();
    const isReached = others.some((holder) => reachable.includes(holder.deviceId));
    const kind = isReached ? transport.kind() : "none";
    const answering = others.filter(
      (holder) => now() - Date.parse(vaultStore.peerLastSeen(holder.deviceId) ?? "") < SILENCE_MS,
    );
    isAnswered = answering.length > 0;
    const isOffline =
      removed || isDamaged || isDiskFull || (others.length > 0 && (kind === "none" || !isAnswered));
    const isLevel = answering.every((holder) => replicator.isLevel(holder.deviceId, vaultId));
    const settled = isLevel ? "synced" : "syncing";
    return {
      state: passes > 0 ? "syncing" : isOffline ? "offline" : settled,
      deviceCount,
      transport: kind,
      ...(removed && { removed }),
      ...(isDamaged && { damagedFiles }),
      ...(isDiskFull && { diskFull: true }),
    };
  }

  async function publish(): Promise<DeviceSyncStatus> {
    const current = await status();
    const text = JSON.stringify(current);
    if (text !== published) {
      published = text;
      emit("sync.statusChanged", current);
    }
    return current;
  }

  async function syncNow() {
    passes++;
    try {
      await publish();
      return await replicator.syncAll();
    } finally {
      passes--;
      await publish();
    }
  }
  const tryToSync = () =>
    syncNow().then(
      () => undefined,
      () => undefined,
    );

  async function follow(joining: Promise<boolean>): Promise<void> {
    const hasJoined = await joining.catch((failure) => {
      noteFailure(failure);
      return false;
    });
    if (!hasJoined) return;
    isDiskFull = false;
    await tryToSync();
  }

  /** A device that shares no vault and sees no other one has nobody to sync with, and opens its vaults rarely. */
  async function runTimedPass(): Promise<void> {
    if (isDiskFull) await follow(pairing.retryGrant());
    await pairing.repeatRequests().catch(() => undefined);
    const isAlone = !hasPartners && !wasLocked && transport.peers().length === 0;
    if (!isAlone) await tryToSync();
    else if (now() - surveyedAt >= ALONE_INTERVAL_MS) await publish().catch(() => undefined);
  }

  return {
    async start() {
      // On a failure both vaults stay as they are, until the next start.
      await gatherLeftoverVaults(vaultStore).catch((failure) =>
        log.warn(`joining the personal vaults failed: ${messageOf(failure)}`),
      );
      // A member that may only read keeps its earlier name.
      await tellOwnName(vaultStore).catch(() => undefined);
      await pairing.resume();
      replicator.start();
      unsubscribe ??= transport.onMessage(async (message) => {
        await follow(pairing.handle(message));
      });
      timer ??= timers.setInterval(runTimedPass, intervalMs);
      timer.unref?.();
      await tryToSync();
    },
    stop() {
      replicator.stop();
      unsubscribe?.();
      unsubscribe = undefined;
      timers.clearInterval(timer);
      timer = undefined;
    },
    getStatus: publish,
    syncNow,

    async listDevices() {
      const { deviceId: own, copyOf } = await vaultStore.getDevice();
      const { holders } = await personalHolders(await vaultStore.listVaults());
      const joinedAt = holders.find(({ deviceId }) => deviceId === own)?.addedAt ?? 0;
      const reachable = transport.peers();
      const devices = holders.map((holder) => {
        const { deviceId, label, addedAt } = holder;
        const name = nameDevice(holder, holders, deviceId);
        if (deviceId === own)
          return { deviceId, label: `${name} (this device)`, lastSeenAt: new Date(now()).toISOString() };
        const lastSeenAt = vaultStore.peerLastSeen(deviceId);
        const heardUntil = Math.max(addedAt, Date.parse(lastSeenAt ?? "") || 0);
        // Two computers can have one name: the other one is there, too.
        const isReplaced =
          !reachable.includes(deviceId) &&
          holders.some((other) => other.label === label && other.addedAt > heardUntil);
        const hadTime = now() - Math.max(addedAt, joinedAt) > TIME_TO_ANSWER_MS;
        const isSilent = heardUntil - addedAt <= JOINING_MS && hadTime;
        const doubt: Device["doubt"] = isReplaced ? "replaced" : isSilent ? "unanswered" : undefined;
        return { deviceId, label: name, ...(lastSeenAt && { lastSeenAt }), ...(doubt && { doubt }) };
      });
      const isReached = devices.some(({ deviceId }) => reachable.includes(deviceId));
      // Another device may have let it in meanwhile, or it has let this one in.
      const isIn = ({ deviceId, receivedAt }: ReturnType<typeof pairing.openRequests>[number]) =>
        holders.some((one) => one.deviceId === deviceId && Math.max(one.addedAt, joinedAt) >= receivedAt);
      const asking = pairing.openRequests().findLast((request) => !isIn(request));
      return {
        devices,
        ...(devices.length > 1 && !isReached && { unreached: transport.unavailable ?? NONE_REACHED }),
        ...(asking && { asking: asking.label }),
        ...(asking?.clocksDiffer && { clocksDiffer: true }),
        ...(copyOf !== undefined && devices.length < 2 && { isCopy: true }),
      };
    },

    async requestPairing() {
      const request = await pairing.requestPairing();
      return { ...request, displayCode: formatPairingCode(request.pairingCode) };
    },

    async approvePairing({ pairingCode }) {
      const approved = await pairing.approve(pairingCode);
      await publish();
      return approved;
    },

    /** A vault that this device may not share now does not keep the others from leaving the device out. */
    async revokeDevice({ deviceId }) {
      const own = await vaultStore.getDevice();
      if (deviceId === own.deviceId)
        throw new PairingError(
          "CANNOT_REVOKE_SELF",
          "This device cannot revoke itself. Revoke it from another device.",
        );
      const failures: unknown[] = [];
      let revoked = false;
      for (const { vaultId, keyHolders } of await vaultStore.listVaults()) {
        if (!keyHolders.some((holder) => holder.deviceId === deviceId)) continue;
        try {
          await vaultStore.removeHolder(vaultId, deviceId);
          revoked = true;
          await replicator.dismiss(deviceId, vaultId).catch(() => undefined);
        } catch (failure) {
          failures.push(failure);
        }
      }
      if (revoked) await tryToSync();
      if (failures.length > 0) throw failures[0];
      return { revoked };
    },
  };
}
