/**
 * What serves the bridge: one provider for each area of the application. Their operations carry the names of
 * the contract's methods and take and give the contract's types, so the compiler holds them to it.
 */
import type { Channel, Method, Namespace, Payload, Result } from "./contract.ts";

type Awaitable<T> = T | Promise<T>;

export type Operation<C extends Channel> = [Payload<C>] extends [undefined]
  ? () => Awaitable<Result<C>>
  : (payload: Payload<C>) => Awaitable<Result<C>>;

/** The operations of a namespace, or some of them: `Provider<"chat">`, `Provider<"history", "list" | "get">`. */
export type Provider<N extends Namespace, M extends Method<N> = Method<N>> = {
  [K in M]: Operation<`${N}.${K}` & Channel>;
};

type SyncStatus = Result<"sync.getStatus">;
type TraceEntry = Result<"system.listTraceEntries">["entries"][number];

/**
 * Everything is optional. Where a provider is missing, its methods answer that they are not implemented, or
 * with a fixed result that says so. A provider that is passed serves all its operations; only `syncProvider`
 * may leave some out.
 */
export interface BridgeProviders {
  appVersion?: string;
  platform?: string;
  arch?: string;

  identityStore?: Provider<"identity"> & { unlinkEmail?(): unknown };
  vaultProvider?: Provider<"vault"> & { ensurePersonalVault(): unknown };
  /** `getStatus` may give nothing while there is no identity; the runtime's status then stands in. */
  syncProvider?: Partial<Omit<Provider<"sync">, "getStatus">> & {
    getStatus?(): Awaitable<SyncStatus | undefined>;
  };

  accountSessionProvider?: Provider<"account">;
  chatRuntimeProvider?: Provider<"chat">;
  naturalCommandProvider?: Provider<"commands", "resolve">;
  sharedCommandsProvider?: Provider<"commands", "state" | "execute">;
  modelCatalogProvider?: Provider<"models">;
  projectWorkspaceProvider?: Provider<"projects">;
  artifactLibraryProvider?: Provider<"artifacts">;
  routineProvider?: Provider<"routines">;
  teamsProvider?: Provider<"teams">;
  collaborationProvider?: Provider<"collaboration">;
  workProvider?: Provider<"work">;
  browserProvider?: Provider<"browser">;
  deviceAgentsProvider?: Provider<"agents">;
  teskBrelProvider?: Provider<"tesk">;

  sharesProvider?: Provider<
    "files",
    | "listShares"
    | "createShare"
    | "getShareStatus"
    | "getShare"
    | "updateShareMember"
    | "removeShareMember"
    | "removeShare"
    | "answerMissing"
    | "listTransfers"
  >;
  filesProvider?: Provider<"files", "choosePath" | "addToIndex" | "removeFromIndex" | "listIndexed">;
  retrievalProvider?: Provider<"retrieval">;
  primaryStageProvider?: Provider<"primaryStage">;

  conversationHistoryProvider?: Provider<"history", "list" | "search" | "get" | "retract" | "upload">;
  dataPortabilityProvider?: Provider<"history", "importHistory" | "exportHistory" | "retractAll">;
  vendorConnectionsProvider?: Provider<"connections">;
  privacyDataControlsProvider?: Provider<"privacy">;
  developerIntegrationsProvider?: Provider<"integrations">;

  captureControlPlane?: {
    getStatus(): Result<"capture.getStatus">;
    setMode(mode: Payload<"capture.setMode">["mode"]): Awaitable<Result<"capture.setMode">>;
    listSources(): Result<"capture.listSources">["sources"];
  };
  runtimeStatusProvider?: Operation<"system.getRuntimeStatus">;
  /** An HTTP status stays a number in the ledger; the bridge carries it as text. */
  traceLedger?: {
    list(options: { limit: number }): (Omit<TraceEntry, "status"> & { status?: string | number })[];
  };
  /** The bare function serves `check` alone. */
  updateStatusProvider?:
    | Operation<"system.checkForUpdate">
    | {
        check: Operation<"system.checkForUpdate">;
        download: Operation<"system.downloadUpdate">;
        install: Operation<"system.installUpdate">;
      };
  systemIntegrationProvider?: Provider<"system", "notify" | "getLaunchAtLogin" | "setLaunchAtLogin">;
  usageDashboardProvider?: Provider<"system", "getUsageDashboard">;
}
