/**
 * Binds every method of the contract to an operation of a provider. Nearly all of them only pass the payload
 * on; the few that do more are written out at the end.
 */

import { CodedError } from "#node/errors.ts";
import { createCaptureControlPlane } from "../capture/controlPlane.ts";
import { listPermissionGuidance } from "../capture/permissionGuidance.ts";
import { createIdentityStore } from "../identity/store.ts";
import { createPrimaryStageProvider } from "../primary-stage/shapePrompt.ts";
import {
  type Channel,
  getMethod,
  listMethods,
  type Method,
  NAMESPACES,
  type Namespace,
  type Result,
} from "./contract.ts";
import type { BridgeHandler } from "./dispatcher.ts";
import type { BridgeProviders, Provider } from "./providers.ts";

/** The whole contract, served. */
export type HandlerTable = { [N in Namespace]: Provider<N> };

/**
 * The details name the channel as the missing capability and mark it as not retryable, so a caller
 * can tell a gap from a failure that may pass.
 */
export class NotImplementedError extends CodedError {
  override readonly name = "NotImplementedError";
  constructor(channel: string) {
    super("NOT_IMPLEMENTED", `${channel} is not implemented yet`, {
      details: { capability: channel, available: false, retryable: false },
    });
  }
}

/** Stands in for an operation that nobody serves. It says so in the list of capabilities. */
export function notImplemented(channel: string): (() => never) & { notImplemented: true } {
  return Object.assign(
    () => {
      throw new NotImplementedError(channel);
    },
    { notImplemented: true as const },
  );
}

/**
 * An absent operation gives false here, so `forward` has to test for a missing provider
 * separately.
 */
const isFallback = (operation: unknown) =>
  (operation as { notImplemented?: unknown } | undefined)?.notImplemented === true;

type Operations = { readonly [method: string]: BridgeHandler | undefined };

type KeysOf<T> = T extends object ? keyof T : never;
/** The methods of a namespace that at least one of the providers has. */
type OfferedBy<P extends readonly unknown[], N extends Namespace> = KeysOf<P[number]> & Method<N>;

/**
 * Each method goes to the first provider that offers it, as an operation of that provider. What none of them offers is
 * missing in the result's type, so that the table of handlers does not compile without it.
 */
function forward<N extends Namespace, const P extends readonly (object | undefined)[]>(
  namespace: N,
  ...providers: P
): Provider<N, OfferedBy<P, N>> {
  // The provider is chosen once, while the table is built, but its operation is looked up again on
  // each call. Calling it as `provider[method]` keeps `this` pointing at the provider, which a
  // detached function would lose.
  const bind = (method: string): BridgeHandler => {
    const channel = `${namespace}.${method}`;
    // The order of the arguments decides who wins, and absent providers are skipped. For `files`,
    // the shares provider is asked before the files provider.
    const provider = (providers as readonly (Operations | undefined)[]).find(
      (each) => typeof each?.[method] === "function",
    );
    if (!provider || isFallback(provider[method])) return notImplemented(channel);
    // For a method without params the payload is dropped here, so the operation gets no argument
    // whatever the caller passed.
    return getMethod(namespace, method)?.params
      ? (payload) => provider[method]?.(payload)
      : () => provider[method]?.();
  };
  // The contract's names drive the table, not the provider's members. A helper such as
  // `ensurePersonalVault` is therefore not bound unless the contract names it.
  const methods = Object.keys(NAMESPACES[namespace].methods) as Method<N>[];
  return Object.fromEntries(methods.map((method) => [method, bind(method)])) as unknown as Provider<
    N,
    OfferedBy<P, N>
  >;
}

/** What follows a step that has succeeded can't make it fail. */
function followedBy<P extends unknown[], R>(
  step: (...payload: P) => R | Promise<R>,
  follow: () => unknown,
): (...payload: P) => R | Promise<R> {
  if (isFallback(step)) return step;
  return async (...payload) => {
    // If the step fails, its error leaves from here and `follow` does not run.
    const result = await step(...payload);
    try {
      // The caller waits until `follow` has settled, and both a throw and a rejection are
      // swallowed. The await is needed for the latter.
      await follow();
    } catch {}
    return result;
  };
}

type RuntimeStatus = Result<"system.getRuntimeStatus">;

const RUNTIME_MISSING = "Corvane's local service is not available.";
const NO_UPDATER = { state: "unavailable", reason: "not-configured" } as const;
const TRACE_ENTRIES = 500;

/** Until the devices of an identity sync, the runtime's own state says how things are. */
function syncStatusOf(runtime: RuntimeStatus): Result<"sync.getStatus"> {
  // Anything but a literal true counts as disconnected, an absent field included.
  const connected = runtime.daemonConnected === true;
  // Connection is tested before the queue: 3 pending items give "syncing" while connected but
  // "offline" otherwise, and 0 or no count gives "synced". The transport follows `syncEnabled`
  // alone, so it can read "direct" while the state is "offline".
  return {
    state: !connected ? "offline" : Number(runtime.pendingCount ?? 0) > 0 ? "syncing" : "synced",
    deviceCount: 0,
    transport: runtime.syncEnabled === true ? "direct" : "none",
  };
}

export function createHandlers(providers: BridgeProviders = {}): HandlerTable {
  const {
    appVersion = "0.0.0",
    platform = process.platform,
    arch = process.arch,
    identityStore = createIdentityStore(),
    vaultProvider,
    syncProvider,
    captureControlPlane = createCaptureControlPlane(),
    accountSessionProvider = {
      getStatus: () => ({ state: "unavailable", persistence: "none", message: RUNTIME_MISSING }),
    },
    runtimeStatusProvider = (): RuntimeStatus => ({
      state: "unavailable",
      daemonConnected: false,
      pendingCount: 0,
      message: RUNTIME_MISSING,
    }),
    primaryStageProvider = createPrimaryStageProvider(),
    traceLedger = { list: () => [] },
    updateStatusProvider = () => NO_UPDATER,
    systemIntegrationProvider = {
      notify: () => ({ shown: false }),
      getLaunchAtLogin: () => ({ supported: false, enabled: false }),
      setLaunchAtLogin: () => ({ supported: false, enabled: false }),
    },
  } = providers;

  // Brings both accepted forms to one shape. With a bare function, download and install answer
  // that no updater is configured instead of throwing.
  const updater =
    typeof updateStatusProvider === "function"
      ? { check: updateStatusProvider, download: () => NO_UPDATER, install: () => NO_UPDATER }
      : updateStatusProvider;

  // These three are bound ahead of the table because it spreads them and then replaces some of
  // their operations. The replacements must come after the spread, since the later key wins.
  const account = forward("account", accountSessionProvider);
  const identity = forward("identity", identityStore);
  const sync = forward("sync", syncProvider);

  const unlinkEmail = () => identityStore.unlinkEmail?.();
  /** Should this fail, listing the vaults makes up for it. */
  const ensureVault = () => vaultProvider?.ensurePersonalVault();

  const table: HandlerTable = {
    chat: forward("chat", providers.chatRuntimeProvider),
    commands: forward("commands", providers.naturalCommandProvider, providers.sharedCommandsProvider),
    account: { ...account, signOut: followedBy(account.signOut, unlinkEmail) },
    models: forward("models", providers.modelCatalogProvider),
    projects: forward("projects", providers.projectWorkspaceProvider),
    artifacts: forward("artifacts", providers.artifactLibraryProvider),
    routines: forward("routines", providers.routineProvider),
    teams: forward("teams", providers.teamsProvider),
    collaboration: forward("collaboration", providers.collaborationProvider),
    identity: {
      ...identity,
      createSilent: followedBy(identity.createSilent, ensureVault),
      createAnonymous: followedBy(identity.createAnonymous, ensureVault),
      restoreFromRecoveryPhrase: followedBy(identity.restoreFromRecoveryPhrase, ensureVault),
      attestEmail: followedBy(identity.attestEmail, ensureVault),
    },
    vault: forward("vault", vaultProvider),
    sync: {
      ...sync,
      // The runtime is asked when the provider is absent, lacks `getStatus` or gives nothing. A
      // rejection from the provider is not covered by `??` and reaches the caller.
      getStatus: async () =>
        (await syncProvider?.getStatus?.()) ?? syncStatusOf(await runtimeStatusProvider()),
    },
    work: forward("work", providers.workProvider),
    browser: forward("browser", providers.browserProvider),
    capture: {
      getStatus: () => captureControlPlane.getStatus(),
      // The control plane takes the bare mode and returns a bare list of sources, so the payload
      // is unwrapped here and the list wrapped below.
      setMode: ({ mode }) => captureControlPlane.setMode(mode),
      listSources: () => ({ sources: captureControlPlane.listSources() }),
      getPermissionGuidance: () => listPermissionGuidance(platform),
    },
    files: forward("files", providers.sharesProvider, providers.filesProvider),
    retrieval: forward("retrieval", providers.retrievalProvider),
    primaryStage: forward("primaryStage", primaryStageProvider),
    history: forward("history", providers.conversationHistoryProvider, providers.dataPortabilityProvider),
    connections: forward("connections", providers.vendorConnectionsProvider),
    privacy: forward("privacy", providers.privacyDataControlsProvider),
    integrations: forward("integrations", providers.developerIntegrationsProvider),
    system: {
      ...forward("system", systemIntegrationProvider, providers.usageDashboardProvider),
      // A numeric status such as 404 becomes "404". An undefined one is left out altogether, so
      // the entry has no `status` key.
      listTraceEntries: () => ({
        entries: traceLedger
          .list({ limit: TRACE_ENTRIES })
          .map(({ status, ...entry }) =>
            status === undefined ? entry : { ...entry, status: String(status) },
          ),
      }),
      getVersion: () => ({ version: appVersion }),
      getPlatform: () => ({ platform, arch }),
      // `capabilities` is declared after the table, which works because this function runs only
      // once `createHandlers` has got past that line.
      getCapabilities: () => ({ methods: capabilities }),
      getRuntimeStatus: () => runtimeStatusProvider(),
      // Calling through `updater` keeps `this` for a provider passed as an object.
      checkForUpdate: () => updater.check(),
      downloadUpdate: () => updater.download(),
      installUpdate: () => updater.install(),
    },
    agents: forward("agents", providers.deviceAgentsProvider),
    tesk: forward("tesk", providers.teskBrelProvider),
  };

  // Needs the finished table, since it looks for the mark on each entry. The list is computed
  // once: without a chat provider, `chat.send` stays unavailable for as long as this table serves.
  const capabilities = listMethods().map(({ namespace, method, channel }) => ({
    channel: channel satisfies Channel,
    available: !isFallback((table[namespace] as Operations)[method]),
  }));
  return table;
}
