/** The clients of the window itself: who the user is, which devices and vaults there are, what may leave. */
import { bridgeClient, type Listener, type Payload, type Result, subscribe } from "./call.ts";

/**
 * Shared by the clients that word a missing bridge alike. It is also what the user reads when the
 * bridge exists but lacks the method.
 */
const noBridge = "The application bridge is not available.";

/**
 * The code is kept so that screens can tell failures apart; details are dropped. With no failure
 * sentence here, a failure that brings no message reads "This action failed."
 */
const account = bridgeClient({ missing: noBridge, keeps: ["code"] });
export const accountBridge = {
  getStatus: () => account("account.getStatus"),
  startSignIn: () => account("account.startSignIn"),
  cancelSignIn: () => account("account.cancelSignIn"),
  signOut: () => account("account.signOut"),
  // Called without limits, it still sends an object: the undefined field is removed and {} goes
  // out.
  limitSpending: (limits?: Payload<"account.limitSpending">["limits"]) =>
    account("account.limitSpending", { limits }),
};
export type AccountStatus = Result<"account.getStatus">;

/** Stands in wherever the account's status can't be read. */
export const ACCOUNT_UNREACHABLE: AccountStatus = {
  state: "unavailable",
  persistence: "none",
  message: "Corvane could not reach your account. Try again in a moment.",
};

/**
 * The Record type demands a label for each state, so a state added to the contract fails to
 * compile until it has one here.
 */
export const ACCOUNT_LABELS: Record<AccountStatus["state"], string> = {
  "signed-out": "Sign in",
  "signing-in": "Cancel sign-in",
  "signed-in": "Account",
  unavailable: "Offline",
};

const identity = bridgeClient({ missing: noBridge, keeps: ["code"] });
export const identityBridge = {
  getIdentityStatus: () => identity("identity.getStatus"),
  createSilent: () => identity("identity.createSilent"),
  revealRecoveryPhrase: () => identity("identity.revealRecoveryPhrase"),
  confirmRecoveryPhrase: () => identity("identity.confirmRecoveryPhrase"),
  // The acknowledgement is filled in here and the caller is not asked for it, so any question to
  // the user has to come before this call.
  discardPendingIdentity: () =>
    identity("identity.discardPendingIdentity", { acknowledgedPermanentLoss: true }),
  // The phrase goes out just as it was given; unlike the pairing code below, it is not stripped of
  // blanks.
  restoreFromRecoveryPhrase: (candidateRecoveryPhrase: string) =>
    identity("identity.restoreFromRecoveryPhrase", { candidateRecoveryPhrase }),
  // Answers with the bare boolean. A failed call throws, so false means that the core said no, not
  // that it could not be asked.
  canRestore: async () => (await identity("identity.canRestore")).possible,
  attestEmail: (email: string) => identity("identity.attestEmail", { email }),
  showRecoveryPhrase: () => identity("identity.showRecoveryPhrase"),
  markRecoveryPhraseBackedUp: () => identity("identity.markRecoveryPhraseBackedUp"),
};
export type IdentityStatus = Result<"identity.getStatus">;

/**
 * Nothing is kept of the bridge's error but its message, so a screen can show a project failure
 * but can't branch on its code.
 */
const projects = bridgeClient({
  missing: "Project workspace is unavailable in this build.",
  failure: "Project request failed.",
});
export const projectsBridge = {
  list: () => projects("projects.list"),
  create: (fields: Payload<"projects.create">) => projects("projects.create", fields),
  // A field set to undefined is removed before sending and so can't be used to clear a value; null
  // does get through.
  update: (fields: Payload<"projects.update">) => projects("projects.update", fields),
  activate: (id: string) => projects("projects.activate", { id }),
  deactivate: (id: string) => projects("projects.deactivate", { id }),
  remove: (id: string) => projects("projects.remove", { id }),
  // The limit is always sent: preview("p1") sends 30 along with the id.
  preview: (id: string, candidateLimit = 30) => projects("projects.preview", { id, candidateLimit }),
};
export type Project = Result<"projects.list">["projects"][number];

/**
 * Without a sentence for a missing method, the failure sentence serves both cases.
 */
const ledger = bridgeClient({ failure: "The trace ledger is unavailable." });
export const systemBridge = {
  // Takes the entries out of their wrapper, so callers get the array itself.
  listTraceEntries: async () => (await ledger("system.listTraceEntries")).entries,
  // The listener is typed with the entry type of the list above, so one entry can be handled alike
  // whether it was listed or has just been added.
  onTraceEntryAdded: (listener: (entry: TraceLedgerEntry) => void) =>
    subscribe("system.traceEntryAdded", listener),
  // The listener is given no status by its type; it has to ask for whatever it wants to show.
  onStatusChanged: (listener: () => void) => subscribe("system.statusChanged", listener),
  // This call and the two below each make a client of their own, for the sake of their own failure
  // sentence. A client holds nothing but its rules, so making one per call loses no state.
  getLaunchAtLogin: () =>
    bridgeClient({ failure: "Start-up settings are unavailable." })("system.getLaunchAtLogin"),
  setLaunchAtLogin: (enabled: boolean) =>
    bridgeClient({ failure: "Could not change the start-up setting." })("system.setLaunchAtLogin", {
      enabled,
    }),
  getUsageDashboard: () => bridgeClient({ failure: "Usage is unavailable." })("system.getUsageDashboard"),
};
export type TraceLedgerEntry = Result<"system.listTraceEntries">["entries"][number];
export type UsageDashboard = Result<"system.getUsageDashboard">;

const sync = bridgeClient({
  missing: "Device sync is unavailable in this build.",
  failure: "Device sync is unavailable.",
});
export const syncBridge = {
  getStatus: () => sync("sync.getStatus"),
  listDevices: () => sync("sync.listDevices"),
  requestPairing: () => sync("sync.requestPairing"),
  // Removes white space anywhere, not just at the ends, so "1234 5678" is sent as "12345678".
  // Other separators, such as hyphens, stay in.
  pairDevice: (typedCode: string) => sync("sync.pairDevice", { pairingCode: typedCode.replace(/\s/g, "") }),
  revokeDevice: (deviceId: string) => sync("sync.revokeDevice", { deviceId }),
  // The event brings the type that getStatus answers with, so a screen can put it in place of the
  // status it holds.
  onStatusChanged: (listener: (status: DeviceSyncStatus) => void) =>
    subscribe("sync.statusChanged", listener),
  onPairingRequested: (listener: () => void) => subscribe("sync.pairingRequested", listener),
  onPairingCompleted: (listener: (result: { vaultCount: number }) => void) =>
    subscribe("sync.pairingCompleted", listener),
};
export type DeviceSyncStatus = Result<"sync.getStatus">;

const capture = bridgeClient({ missing: noBridge, failure: "Capture control is unavailable." });
export const captureBridge = {
  getStatus: () => capture("capture.getStatus"),
  setMode: (mode: CaptureStatus["mode"]) => capture("capture.setMode", { mode }),
  listSources: () => capture("capture.listSources"),
  getPermissionGuidance: () => capture("capture.getPermissionGuidance"),
  onModeChanged: (listener: (status: CaptureStatus) => void) => subscribe("capture.modeChanged", listener),
};
export type CaptureStatus = Result<"capture.getStatus">;

/**
 * Two clients serve the one vault namespace, so that a failure about members reads differently
 * from one about the containers themselves.
 */
const access = bridgeClient({ failure: "Container access is unavailable." });
const containers = bridgeClient({ failure: "Containers are unavailable." });
export const vaultBridge = {
  listMembers: async (vaultId: string) => (await access("vault.listMembers", { vaultId })).members,
  /** Replaces the member's whole policy. */
  setMemberPolicy: (vaultId: string, policy: Omit<Payload<"vault.setMemberPolicy">, "vaultId">) =>
    access("vault.setMemberPolicy", { vaultId, ...policy }),
  // Needs both ids, since the member is removed from this one vault.
  removeMember: (vaultId: string, memberId: string) => access("vault.removeMember", { vaultId, memberId }),
  list: async () => (await containers("vault.list")).vaults,
  createTeamVault: (name: string) => containers("vault.createTeamVault", { name }),
  exportVault: (vaultId: string, format: Payload<"vault.exportVault">["format"]) =>
    containers("vault.exportVault", { vaultId, format }),
};
export type VaultMember = Result<"vault.listMembers">["members"][number];
export type VaultSummary = Result<"vault.list">["vaults"][number];

/**
 * As with the other clients that have only a failure sentence, a missing method and a failure
 * without a message read the same.
 */
const connections = bridgeClient({ failure: "Vendor connections are unavailable." });
export const connectionsBridge = {
  list: async () => (await connections("connections.list")).connections,
  set: (fields: Payload<"connections.set">) => connections("connections.set", fields),
  // A connection is named by its vendor alone; no other id is sent.
  remove: (vendor: ConnectionVendor) => connections("connections.remove", { vendor }),
};
export type Connection = Result<"connections.list">["connections"][number];
export type ConnectionVendor = Connection["vendor"];

/**
 * Listing and installing differ in their failure sentence, hence a client for each.
 */
export const integrationsBridge = {
  list: async () =>
    (await bridgeClient({ failure: "Developer integrations are unavailable." })("integrations.list"))
      .integrations,
  install: (target: DeveloperTool) =>
    bridgeClient({ failure: "Could not configure this integration." })("integrations.install", { target }),
};
export type Integration = Result<"integrations.list">["integrations"][number];
/**
 * Taken from the listed integrations, so install accepts only ids that the list can contain.
 */
export type DeveloperTool = Integration["id"];

const work = bridgeClient({
  missing: "The local runner is unavailable in this build.",
  failure: "The local runner is unavailable.",
});
export const workBridge = {
  getRunnerStatus: () => work("work.getRunnerStatus"),
  listGrants: async () => (await work("work.listGrants")).grants,
  addGrant: () => work("work.addGrant"),
  revokeGrant: (id: string) => work("work.revokeGrant", { id }),
  // Returns the function that ends the listening, as every listener method here does; the caller
  // has to keep it and call it when done.
  onRunnerChanged: (listener: Listener<"work.runnerChanged">) => subscribe("work.runnerChanged", listener),
};

/**
 * One client may call more than one namespace: stop goes to work.stopRun, yet fails with the
 * agents' sentences, since the wording belongs to the client and not to the channel.
 */
const agents = bridgeClient({
  missing: "Agents cannot run on this computer in this build.",
  failure: "The agent could not be reached.",
});
export const agentsBridge = {
  getStatus: () => agents("agents.deviceStatus"),
  run: (task: Payload<"agents.deviceRun">) => agents("agents.deviceRun", task),
  stop: (runId: string) => agents("work.stopRun", { runId }),
  // The limit is fixed, so at most 20 runs are asked for and a caller can't page further.
  listRuns: async () => (await agents("agents.deviceRuns", { limit: 20 })).runs,
  listApprovals: async () => (await agents("agents.deviceApprovals")).approvals,
  // The answer is tied to the run, not to an id of the approval. A refusal is sent as false, which
  // is kept because only undefined fields are removed.
  decide: (runId: string, approve: boolean) => agents("agents.deviceDecide", { runId, approve }),
  giveResult: (runId: string) => agents("agents.deviceGiveResult", { runId }),
  onEvent: (listener: Listener<"agents.deviceEvent">) => subscribe("agents.deviceEvent", listener),
};

const browser = bridgeClient({
  missing: "The agent browser is unavailable in this build.",
  failure: "The agent browser is unavailable.",
});
export const browserBridge = {
  getState: () => browser("browser.getState"),
  // The id names the prompt that is answered, so the answer goes with that prompt and not with
  // whichever one is open.
  respondToApproval: (id: string, choice: Payload<"browser.respondToApproval">["choice"]) =>
    browser("browser.respondToApproval", { id, choice }),
  stopRun: (runId: string) => browser("browser.stopRun", { runId }),
  setUserControl: (on: boolean) => browser("browser.setUserControl", { on }),
  // AgentBrowserSettings hands this method over without calling it. That works because it is an
  // arrow function and needs no "this"; the same holds for clearData.
  listAllowedSites: async () => (await browser("browser.listAllowedSites")).sites,
  // Agent and host together name one entry, so the same host stays allowed for other agents.
  removeAllowedSite: (agentId: string, host: string) =>
    browser("browser.removeAllowedSite", { agentId, host }),
  clearData: () => browser("browser.clearData"),
  onChanged: (listener: (state: BrowserState) => void) => subscribe("browser.changed", listener),
};
export type BrowserState = Result<"browser.getState">;

const privacy = bridgeClient({ failure: "Privacy controls are unavailable." });
export const privacyBridge = {
  getState: () => privacy("privacy.getState"),
  update: (changes: Payload<"privacy.update">) => privacy("privacy.update", changes),
  preview: (text: string) => privacy("privacy.preview", { text }),
  exportAccount: () => privacy("privacy.exportAccount"),
  deleteAccount: () => privacy("privacy.deleteAccount"),
  // Tells only that something changed; the new state has to be fetched with getState.
  onChanged: (listener: () => void) => subscribe("privacy.changed", listener),
};
export type PrivacyState = Result<"privacy.getState">;
