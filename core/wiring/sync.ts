/**
 * Device sync and file shares, assembled. Both use one peer node, which exists once there is an identity;
 * until then sync says so and shares wait.
 */

import { dirname, join } from "node:path";
import { CodedError, isCodedError } from "#node/errors.ts";
import { localOnlyError } from "#node/privacySettings.ts";
import type { BridgeProviders } from "../bridge/providers.ts";
import { createFolderSync } from "../files/folderSync.ts";
import { createReceivedShares } from "../files/receivedShares.ts";
import { createWsp3ShareEngine } from "../files/shareEngine.ts";
import { createSharesStore, type SharesStore } from "../files/sharesStore.ts";
import { createSyncAgreements } from "../files/syncAgreements.ts";
import { createTrash } from "../files/trash.ts";
import type { IdentityFacade } from "../identity/types.ts";
import { dataPath, receivedFolder } from "../paths.ts";
import { createSharesProvider } from "../runtime/shares.ts";
import { once } from "../shared/once.ts";
import { createSyncEngine, type SyncEngine } from "../sync/engine.ts";
import { clocksDiffer, PEER_PORT } from "../sync/errors.ts";
import { createOwnDevices, type OwnDevices } from "../sync/ownDevices.ts";
import type { DeviceTransport, EmitEvent } from "../sync/types.ts";
import { createUnavailableTransport } from "../sync/unavailableTransport.ts";
import type { VaultChangeEvent, VaultStore } from "../vault/types.ts";
import {
  beaconKeyFromIdentity,
  type LanDiscovery,
  type LanDiscoveryOptions,
  startLanDiscovery,
} from "../wsp/discovery.ts";
import type { PeerEngineSource } from "../wsp/engineTypes.ts";
import { createWsp3Loader } from "../wsp/loader.ts";
import { createWsp3Transport, type Wsp3Transport, type Wsp3TransportOptions } from "../wsp/transport.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { MemoryGroup } from "./memory.ts";
import type { PrivacyGroup } from "./privacy.ts";
import type { Stores } from "./stores.ts";

const RECEIVE_MS = 10_000;
/** Beacons come every few seconds for as long as the other device is there. */
const WRONG_CLOCK_MS = 30_000;
/** What the other devices hear of at once, and not with the next pass. */
const OWN_CHANGES: VaultChangeEvent["type"][] = ["bundle-added", "bundle-removed"];

export interface SyncOptions {
  readonly getVaultStore: () => VaultStore;
  readonly getIdentity: () => IdentityFacade;
  readonly emit: EmitEvent;
  readonly onVaultChange?: Stores["onVaultChange"];
  /** With "Local only" there is no peer node: no beacon, no listener and no connection. */
  readonly isLocalOnly?: () => Promise<boolean>;
  readonly loadPeerEngine?: PeerEngineSource | undefined;
  /** Where the user's shares are kept. */
  readonly getSharesFile: () => string;
  /** Where copies of the other devices' shares go; without it none are made. */
  readonly receivedFolder?: string;
  readonly getFiles: () => {
    isPathPicked(path: string): boolean;
    isAdded(path: string): Promise<boolean>;
  };
  /** Other addresses and ports than those of the local network. */
  readonly network?: Pick<Wsp3TransportOptions, "host" | "port" | "peers"> & {
    readonly discovery?: Pick<LanDiscoveryOptions, "listenPort" | "bindHost" | "targets" | "intervalMs">;
    /** Time between two passes. */
    readonly intervalMs?: number;
  };
}

export interface Sync {
  readonly syncProvider: Required<NonNullable<BridgeProviders["syncProvider"]>>;
  /** Built for the first window. */
  getSharesProvider(): NonNullable<BridgeProviders["sharesProvider"]>;
  /** Ends every connection and begins anew, for a change of "Local only". */
  restart(): Promise<void>;
  stop(): Promise<void>;
}

export function createSync({
  getVaultStore,
  getIdentity,
  emit,
  onVaultChange,
  isLocalOnly = async () => false,
  loadPeerEngine,
  getSharesFile,
  receivedFolder,
  getFiles,
  network: { discovery: lan, intervalMs, ...node } = {},
}: SyncOptions): Sync {
  const loadWsp3 = createWsp3Loader(loadPeerEngine);
  let transport: Wsp3Transport | undefined;
  let discovery: LanDiscovery | undefined;
  let building: Promise<SyncEngine> | undefined;
  let builtFor: string | undefined;
  let restarting = Promise.resolve();
  let receiving: NodeJS.Timeout | undefined;
  let stopListening: (() => void) | undefined;
  let shares: SharesStore | undefined;
  let sharesProvider: ReturnType<typeof createSharesProvider> | undefined;

  let wrongClockSeenAt = Number.NEGATIVE_INFINITY;
  const explain = (failure: unknown): never => {
    const isNearby = performance.now() - wrongClockSeenAt < WRONG_CLOCK_MS;
    throw isNearby && isCodedError(failure) && failure.code === "TRANSPORT_UNAVAILABLE"
      ? clocksDiffer()
      : failure;
  };

  let ownDevices: OwnDevices | undefined;
  const getAgreements = once(() => createSyncAgreements(join(dirname(getSharesFile()), "folder-sync")));
  const shareEngine = createWsp3ShareEngine({
    getNode: () => transport?.node,
    isOwnDevice: async (peerId) => ownDevices?.isOwnDevice(peerId) ?? false,
    nameOf: async (peerId) => ownDevices?.nameOf(peerId),
    replicaOf: (shareId) => getAgreements().replicaOf(shareId),
    noteTaken: (...taken) => getAgreements().noteTaken(...taken),
    onProgress: (transfer) => emit("files.transferProgress", transfer),
  });
  /** The share engine starts empty, so the stored shares are handed to it as soon as peers can reach it. */
  const publishShares = () => {
    if (transport) void shares?.publishAll().catch(() => undefined);
  };

  async function discover(started: Wsp3Transport): Promise<void> {
    discovery = await startLanDiscovery({
      loadWsp3,
      beaconKey: await beaconKeyFromIdentity(getIdentity()),
      advertisePort: started.port,
      onPeer(endpoint) {
        started.addPeer(endpoint);
        started.dial(endpoint).catch(() => undefined);
      },
      onWrongClock() {
        wrongClockSeenAt = performance.now();
      },
      ...lan,
    });
  }

  /** Without the engine or a free port the rest goes on; a locked credential store fails, to be tried again. */
  async function connect(deviceId: string): Promise<DeviceTransport> {
    if (await isLocalOnly()) return createUnavailableTransport(deviceId, localOnlyError);
    const vaultStore = getVaultStore();
    try {
      transport = await createWsp3Transport({
        vaultStore,
        loadWsp3,
        extraHandlers: shareEngine.handlers(),
        port: PEER_PORT,
        ...node,
      });
    } catch (failure) {
      if (isCodedError(failure) && failure.code !== "WSP_UNAVAILABLE") throw failure;
      return createUnavailableTransport(deviceId);
    }
    ownDevices = createOwnDevices({ vaultStore, deviceOf: transport.deviceOf });
    await discover(transport).catch(() => undefined);
    publishShares();
    return transport;
  }

  async function build(): Promise<SyncEngine> {
    const vaultStore = getVaultStore();
    const { deviceId } = await vaultStore.getDevice();
    const engine = createSyncEngine({
      vaultStore,
      identity: getIdentity(),
      transport: await connect(deviceId),
      emit,
      requestsFile: join(dirname(getSharesFile()), "pairing-requests.json"),
      ...(intervalMs === undefined ? {} : { intervalMs }),
    });
    await engine.start();
    stopListening = onVaultChange?.(({ type }) => {
      if (type === "vault-imported")
        getAgreements()
          .forgetAll()
          .catch(() => undefined);
      if (OWN_CHANGES.includes(type)) engine.syncNow().catch(() => undefined);
    });
    return engine;
  }

  async function disconnect(): Promise<void> {
    const engine = await building?.catch(() => undefined);
    const closing = transport;
    stopListening?.();
    discovery?.stop();
    engine?.stop();
    building = transport = discovery = undefined;
    await closing?.close();
  }

  function scheduleDisconnect(): void {
    restarting = restarting.then(disconnect).catch(() => {});
  }

  async function getSyncEngine(): Promise<SyncEngine | undefined> {
    const identity = await getIdentity().getPublicKey();
    if (!identity) return undefined;
    // The beacon belongs to the identity, and a restored one may have taken the place of an unused one.
    if (builtFor !== undefined && builtFor !== identity) scheduleDisconnect();
    builtFor = identity;
    await restarting;
    building ??= build().catch((failure) => {
      building = undefined;
      throw failure;
    });
    return building;
  }

  async function needSyncEngine(): Promise<SyncEngine> {
    const engine = await getSyncEngine();
    if (!engine) throw new CodedError("NO_IDENTITY", "Create or restore an identity before pairing devices.");
    return engine;
  }

  return {
    syncProvider: {
      // A locked credential store hides the identity. The engine that runs already then says that it is locked.
      getStatus: async () => ((await getSyncEngine()) ?? (await building))?.getStatus(),
      listDevices: async () => (await needSyncEngine()).listDevices(),
      requestPairing: async () => (await needSyncEngine()).requestPairing().catch(explain),
      pairDevice: async (params) => (await needSyncEngine()).approvePairing(params),
      revokeDevice: async (params) => (await needSyncEngine()).revokeDevice(params),
    },
    getSharesProvider() {
      if (sharesProvider) return sharesProvider;
      shares = createSharesStore({
        filePath: getSharesFile(),
        engine: shareEngine,
        forgetAgreements: getAgreements().forget,
        isIndexed: (path) => getFiles().isAdded(path),
      });
      const folderSync = createFolderSync({
        engine: shareEngine,
        agreements: getAgreements(),
        ownName: async () => (await getVaultStore().getDevice()).label,
        ask: shares.setMissing,
        trash: createTrash(),
        onRemoved: shares.noteRemoved,
      });
      sharesProvider = createSharesProvider({
        store: shares,
        folderSync,
        isPathApproved: (path) => getFiles().isPathPicked(path),
      });
      publishShares();
      if (receivedFolder) {
        const received = createReceivedShares({
          folder: receivedFolder,
          store: shares,
          engine: shareEngine,
          folderSync,
          getNode: () => transport?.node,
          nameOf: async (peerId) => ownDevices?.nameOf(peerId),
        });
        receiving = setInterval(() => void received.refresh(), RECEIVE_MS).unref();
      }
      getSyncEngine().catch(() => undefined);
      return sharesProvider;
    },
    async restart() {
      scheduleDisconnect();
      await getSyncEngine();
    },
    async stop() {
      clearInterval(receiving);
      await disconnect();
    },
  };
}

/** A self-check starts everything and looks for nobody. */
const THIS_COMPUTER_ONLY: SyncOptions["network"] = {
  host: "127.0.0.1",
  discovery: { bindHost: "127.0.0.1", targets: [] },
};

export function createSyncGroup(
  core: Core,
  { getFiles }: MemoryGroup,
  { privacy }: PrivacyGroup,
): ProviderGroup {
  const { shell, smokeTest, stores, events, loadPeerEngine } = core;
  const { syncProvider, getSharesProvider, restart, stop } = createSync({
    getVaultStore: stores.getProductionVaultStore,
    getIdentity: stores.getProductionIdentityStore,
    emit: events.emit as EmitEvent,
    onVaultChange: stores.onVaultChange,
    isLocalOnly: async () => (await privacy.read()).localPrivateMode,
    loadPeerEngine,
    getSharesFile: () => dataPath(shell, "shares"),
    ...(!smokeTest && { receivedFolder: receivedFolder() }),
    getFiles,
    ...(smokeTest && { network: THIS_COMPUTER_ONLY }),
  });
  privacy.onChange((now, before) => {
    if (now.localPrivateMode !== before.localPrivateMode) restart().catch(() => {});
  });
  // The other devices look for this one under its new identity, also when its user does nothing more here.
  stores.onIdentityRestored(() => void restart().catch(() => {}));
  return {
    providers: () => ({ syncProvider, sharesProvider: getSharesProvider() }),
    stop: () => void stop().catch(() => {}),
  };
}
