/** A made-up user's computer: an architect at work on a library. What is changed in the window holds until a reload. */

import { KEY_VENDOR_IDS } from "#common/vendors.ts";
import type { Payload, Result } from "#core/bridge/contract.ts";
import type { Answers } from "./fakeBridge.ts";
import { workspaceAnswers } from "./workspaceAnswers.ts";

/**
 * The state the window opens in. `first-run` and `pending-phrase` begin without a configured
 * identity, signed out and with no provider connected. `lost-data` and `offline` begin like
 * `at-home` and have some of their answers replaced at the end of `sampleAnswers`.
 */
export type Scene = "at-home" | "first-run" | "pending-phrase" | "offline" | "lost-data";

/**
 * Kept as a list because the window is given separate words; restoring joins them again for the
 * comparison.
 */
const PHRASE =
  "orbit velvet canvas harvest ladder museum ocean pencil quarter ribbon saddle timber umbrella violin walnut copper garden island marble nephew olive puzzle ritual sunset".split(
    " ",
  );

/**
 * Returns a function that throws, so the result can stand in the table as an answer that fails
 * when it is asked. Inside another answer it has to be called at once, as in `fail(code,
 * message)()`. The `never` result fits wherever an answer of some other type is expected.
 */
const fail = (code: string, message: string) => (): never => {
  throw Object.assign(new Error(message), { code });
};

/**
 * The variables below are made anew by each call and shared by the answers through closures. An
 * answer reads them when it is asked, so a change made through one method shows in the next reply
 * of another.
 */
export function sampleAnswers(scene: Scene = "at-home"): Answers {
  const known = scene !== "first-run" && scene !== "pending-phrase";
  // One object that is changed in place and handed out as it is by `identity.getStatus`. Several
  // fields have narrow literal types, such as `attestationStatus` with only "none", which is why
  // later changes to them go through `Object.assign` and not through plain assignments.
  const identity = {
    configured: known,
    accountType: known ? ("anonymous" as const) : ("none" as const),
    attestationStatus: "none" as const,
    recoveryPhrasePending: scene === "pending-phrase",
    recoveryPhraseBackedUp: false,
    ...(known ? { fingerprint: "7f3a 91c2 04be 5d18 c6e0 22f9" } : {}),
  };
  // `account.startSignIn` moves this to "signing-in", where it stays until the sign-in is
  // cancelled or the account is signed out. The name and email address are part of the status only
  // while it is "signed-in".
  let account: "signed-in" | "signed-out" | "signing-in" = known ? "signed-in" : "signed-out";
  // The casts widen the two modes so that an update may set another value. Unlike `identity`, this
  // object is replaced on each update, so a state handed out earlier keeps its old values.
  let privacy = {
    localPrivateMode: false,
    cloudAvailable: true,
    cloudState: "ready" as const,
    cloudMode: "smart" as "smart" | "private",
    redactionMode: "balanced" as "strict" | "balanced" | "off",
    counts: { smart: 212, private: 38, incognito: 4 },
  };
  let capture = {
    mode: "active" as "active" | "paused" | "incognito",
    daemonState: "running" as const,
    sourceCount: 4,
    healthySourceCount: 3,
  };
  // Holds the limits without `base`. `NonNullable` is needed because a request may leave `limits`
  // out, while there is always a current set here.
  let spendingLimits: NonNullable<Payload<"account.limitSpending">["limits"]> = {
    perMonth: 20,
    onLimit: "ask",
  };
  let launch = { supported: true, enabled: true };
  // Newest first. A run enters as "waiting_for_approval", goes to "running" when it is decided on
  // and to "stopped" when it is stopped. Runs are never taken out of the list, and the run ids
  // depend on that.
  let agentRuns: Result<"agents.deviceRuns">["runs"] = [];
  // A vendor is configured when its key is present, whatever the value: `anthropic` is configured
  // without a label. Ask `has`, because `get` gives undefined both for such a vendor and for an
  // unknown one.
  const configured = new Map<string, string | undefined>([
    ["mistral", "Work"],
    ["anthropic", undefined],
  ]);
  const createIdentity = () => {
    // Read before the assignment below, which sets it to true. The first call in `first-run`
    // therefore returns true and a second one false; in `at-home` the first call already returns
    // false.
    const created = !identity.configured;
    Object.assign(identity, { configured: true, accountType: "anonymous", fingerprint: "7f3a 91c2 04be" });
    return created;
  };

  // The workspace answers are spread first, so an entry below with the same name would take their
  // place.
  const answers: Answers = {
    ...workspaceAnswers(),
    "identity.getStatus": () => identity,
    "identity.createSilent": () => ({ fingerprint: "7f3a 91c2 04be", created: createIdentity() }),
    "identity.revealRecoveryPhrase": () => ({ phraseWords: PHRASE }),
    "identity.showRecoveryPhrase": () => ({ phraseWords: PHRASE }),
    "identity.confirmRecoveryPhrase": () => {
      // Showing the phrase leaves the identity as it is; only this confirmation configures it, so
      // a window opened in `pending-phrase` stays without an identity until then.
      createIdentity();
      return { confirmed: true };
    },
    "identity.discardPendingIdentity": () => ({ discarded: true }),
    "identity.canRestore": () => ({ possible: false }),
    "identity.restoreFromRecoveryPhrase": ({ candidateRecoveryPhrase }) => {
      // Several blanks or a line break between two words count as one space, while capitals still
      // make a difference. The call at the end throws at once, so a wrong phrase never reaches
      // `createIdentity` and leaves the identity unchanged.
      if (candidateRecoveryPhrase.split(/\s+/).join(" ") !== PHRASE.join(" "))
        fail("INVALID_PHRASE", "That recovery phrase is not valid.")();
      createIdentity();
      return { fingerprint: "7f3a 91c2 04be" };
    },
    "identity.attestEmail": ({ email }) => {
      // Works on the shared object, so the address and the new status appear in the next
      // `identity.getStatus`. The identity need not be configured for this.
      Object.assign(identity, { attestedEmail: email, attestationStatus: "local-only" });
      return { attested: true };
    },
    "identity.markRecoveryPhraseBackedUp": () => {
      identity.recoveryPhraseBackedUp = true;
      return { backedUp: true };
    },
    "account.getStatus": () => ({
      state: account,
      persistence: "secure-store",
      message: account === "signed-in" ? "Signed in" : "Sign in to use your Corvane account.",
      ...(account === "signed-in" ? { user: { name: "Mara Lindqvist", email: "mara@harbour.example" } } : {}),
    }),
    "account.startSignIn": () => {
      account = "signing-in";
      return { started: true };
    },
    "account.cancelSignIn": () => {
      account = "signed-out";
      return { cancelled: true };
    },
    "account.limitSpending": ({ limits }) => {
      // Without `limits` the call only reads: it returns the current limits and what was spent.
      // With them it replaces the whole set, so a limit missing from the request is gone
      // afterwards and not carried over.
      if (limits) {
        // `base` belongs to the request and not to the limits; taking it out here keeps it from
        // being stored and sent back with every later answer.
        const { base: _, ...own } = limits;
        spendingLimits = own;
      }
      // The spent amounts are fixed, so limits can be tried out against known figures: at the
      // start, 7.90 of the 20 per month is used.
      return { ...spendingLimits, spentToday: 0.42, spentThisMonth: 7.9 };
    },
    "account.signOut": () => {
      account = "signed-out";
      return { signedOut: true };
    },
    "system.getVersion": () => ({ version: "1.0.0" }),
    "system.getRuntimeStatus": () => ({
      state: "ready",
      daemonConnected: true,
      pendingCount: 0,
      compatibility: "compatible",
      message: "The local service is ready.",
    }),
    "system.checkForUpdate": () => ({ state: "current" }),
    "system.listTraceEntries": () => ({
      entries: [
        {
          id: "t1",
          timestamp: "2026-12-18T10:42:19.000Z",
          destination: "api.mistral.ai",
          plane: "private",
          summary: "POST /v1/chat/completions",
          preview:
            "Compare the two quotations for the [REDACTED:person] staircase and list what each leaves out.",
        },
      ],
    }),
    "system.getLaunchAtLogin": () => launch,
    "system.setLaunchAtLogin": ({ enabled }) => {
      // Copies the old state so that `supported` survives, and changes only the switch itself.
      launch = { ...launch, enabled };
      return launch;
    },
    "system.getUsageDashboard": () => ({
      scope: "account",
      usage: {
        inputTokens: 1_912_400,
        outputTokens: 388_412,
        costUsd: 9.8124,
        averageLatencyMs: 1840,
        averageQuality: 4.3,
      },
      budget: { mode: "balanced", blocked: false },
      vendorSpend: [
        { vendor: "anthropic", estimatedUsd: 6.204, calls: 214 },
        { vendor: "mistral", estimatedUsd: 2.11, calls: 387 },
        { vendor: "openai", estimatedUsd: 1.4984, calls: 61 },
      ],
    }),
    "sync.getStatus": () => ({ state: "synced", deviceCount: 2, transport: "direct" }),
    "sync.listDevices": () => ({
      devices: [
        { deviceId: "d1", label: "Drawing office (this device)", lastSeenAt: "2026-12-18T10:42:00.000Z" },
        { deviceId: "d2", label: "Travel laptop", lastSeenAt: "2026-12-17T18:05:00.000Z" },
      ],
    }),
    "sync.requestPairing": () => ({
      pairingCode: "12345678",
      displayCode: "1234 5678",
      expiresAt: "2026-12-18T11:00:00.000Z",
    }),
    "sync.pairDevice": () => ({ deviceId: "d3" }),
    "sync.revokeDevice": () => ({ revoked: true }),
    "capture.getStatus": () => capture,
    "capture.setMode": ({ mode }) => {
      // Only the mode changes. The daemon state and the source counts are carried over, so a
      // paused capture still reports a running daemon.
      capture = { ...capture, mode };
      return capture;
    },
    "capture.listSources": () => ({
      sources: [
        { sourceId: "s1", label: "Terminal", state: "healthy" },
        { sourceId: "s2", label: "Editor", state: "healthy" },
        { sourceId: "s3", label: "Browser", state: "degraded" },
      ],
    }),
    "capture.getPermissionGuidance": () => ({
      platform: "linux",
      sources: [
        {
          id: "cli",
          name: "Command line",
          summary: "Conversations in the terminal.",
          step: "Run dw capture on.",
        },
        {
          id: "ide",
          name: "Editors",
          summary: "Conversations in your editor.",
          step: "Configure the editor above.",
        },
        {
          id: "browser",
          name: "Browser",
          summary: "Conversations on the web.",
          step: "Install the extension.",
        },
        {
          id: "folder",
          name: "Folders",
          summary: "Exports in a folder.",
          step: "Add the folder under Files.",
        },
      ],
    }),
    "privacy.getState": () => privacy,
    "privacy.update": (changes) => {
      // Changes are laid over the current state, so a request needs to name only what differs: `{
      // cloudMode: "private" }` leaves `redactionMode` at "balanced". The `lost-data` scene puts
      // another answer in the place of this one.
      privacy = { ...privacy, ...changes };
      return privacy;
    },
    "privacy.preview": ({ text }) => ({
      redactedText: text.replace(/\S+@\S+/g, "[REDACTED:email]"),
      mode: privacy.redactionMode,
      patternsFired: 1,
      latencyMs: 11,
      findings: [{ label: "Email", token: "[REDACTED:email]" }],
    }),
    "privacy.exportAccount": () => ({
      canceled: false,
      exported: true,
      bytes: 482_113,
      filename: "corvane.zip",
    }),
    "privacy.deleteAccount": fail("CANCELED", "Account deletion was canceled."),
    "primaryStage.listProviders": () => ({
      online: true,
      providers: [
        { vendor: "mistral", label: "Mistral", connected: known, available: known },
        { vendor: "anthropic", label: "Anthropic", connected: known, available: known },
        {
          vendor: "openai",
          label: "OpenAI",
          connected: false,
          available: false,
          unavailableReason: "not-connected",
        },
      ],
    }),
    "primaryStage.getProviderChoice": () => ({
      contextId: "default",
      choice: { vendor: "mistral" },
      model: "mistral-large",
    }),
    "primaryStage.setProviderChoice": ({ vendor }) => ({ contextId: "default", choice: { vendor } }),
    "primaryStage.listRules": () => ({
      rules: ["Email addresses", "Telephone numbers", "Payment cards", "Bank accounts", "Private keys"].map(
        (label) => ({ id: label.toLowerCase().replace(" ", "-"), label }),
      ),
    }),
    "connections.list": () => ({
      connections: KEY_VENDOR_IDS.map((vendor) => {
        // The label is left out of the row when there is none, instead of being sent as undefined.
        // At the start `mistral` gives `configured: true` with "Work", `anthropic` gives
        // `configured: true` alone, and a vendor outside the map gives `configured: false`.
        const label = configured.get(vendor);
        return { vendor, configured: configured.has(vendor), ...(label ? { label } : {}) };
      }),
    }),
    "connections.set": ({ vendor, label }) => {
      // Storing a key again without a label also clears the earlier label, because the entry is
      // overwritten with undefined.
      configured.set(vendor, label);
      return { stored: true, validated: true, vendor };
    },
    "connections.remove": ({ vendor }) => ({ removed: configured.delete(vendor), vendor }),
    "integrations.list": () => ({
      integrations: [
        { id: "claude-code", method: "MCP entry", hint: "", detected: true, configured: true },
        { id: "vscode", method: "MCP entry", hint: "", detected: true, configured: false },
        { id: "zed", method: "Context server", hint: "", detected: false, configured: false },
      ].map((row) => ({ ...row, hint: "Restart it" })) as never,
    }),
    "work.getRunnerStatus": () => ({
      state: "online",
      activeRuns: 0,
      message: "",
      cloudAvailable: true,
      localAvailable: true,
    }),
    "work.listGrants": () => ({
      grants: [{ id: "g1", label: "harbour-library", createdAt: "2026-12-01T09:00:00.000Z" }],
    }),
    "work.addGrant": () => ({ granted: false }),
    "work.revokeGrant": () => ({ revoked: true }),
    "work.stopRun": ({ runId }) => {
      // Builds a new list in which only the matching run differs. An unknown id changes nothing,
      // yet the reply is the same.
      agentRuns = agentRuns.map((run) =>
        run.runId === runId ? { ...run, status: "stopped", finishedAt: new Date().toISOString() } : run,
      );
      return { runId, stopped: true };
    },
    "agents.deviceStatus": () => ({
      ...{ enabled: true, transport: "local", delegateRunning: false, peers: [] },
      servedTools: ["read_file", "write_file"],
    }),
    "agents.deviceRun": () => {
      // Numbered by the length of the list: the first run is `run-0`, the next `run-1`. This stays
      // unique only as long as no run is removed.
      const runId = `run-${agentRuns.length}`;
      const startedAt = new Date().toISOString();
      // Put in front to keep the newest first. Because of its status, `agents.deviceApprovals`
      // lists the run from now on without a separate record of approvals.
      agentRuns = [
        { runId, agentId: "corvane-agent", status: "waiting_for_approval", startedAt },
        ...agentRuns,
      ];
      return { runId, agentId: "corvane-agent" };
    },
    "agents.deviceRuns": () => ({ runs: agentRuns }),
    "agents.deviceApprovals": () => ({
      approvals: agentRuns
        .filter(({ status }) => status === "waiting_for_approval")
        .map(({ runId, agentId }) => ({
          ...{ runId, agentId, actionName: "write_file", createdAt: "", expiresAt: "" },
          arguments: { path: "harbour-library/joists.md", content: "Joists 75 × 250 mm at 400 mm centres." },
        })),
    }),
    "agents.deviceGiveResult": ({ runId }) => {
      // Marks the result as given and leaves the status alone, so a run that waits for approval
      // goes on waiting.
      agentRuns = agentRuns.map((run) => (run.runId === runId ? { ...run, result: "given" } : run));
      return { runId, result: "given" };
    },
    "agents.deviceDecide": ({ runId }) => {
      // With the new status the run drops out of `agents.deviceApprovals`, which is filtered from
      // this list on each request.
      agentRuns = agentRuns.map((run) => (run.runId === runId ? { ...run, status: "running" } : run));
      return { runId, status: "approved" };
    },
    "browser.getState": () => ({
      paneVisible: false,
      userControl: false,
      url: "",
      tabs: [],
      activity: [],
      runIds: [],
    }),
    "browser.listAllowedSites": () => ({ sites: [{ agentId: "researcher", host: "heritage.example" }] }),
    "browser.removeAllowedSite": () => ({ removed: true }),
    "browser.clearData": () => ({ cleared: true }),
    "browser.setUserControl": ({ on }) => ({ userControl: on }),
    "browser.stopRun": ({ runId }) => ({ runId, stopped: true }),
    "browser.respondToApproval": () => ({ accepted: true }),
    "vault.list": () => ({
      vaults: [
        {
          vaultId: "v1",
          name: "Personal",
          kind: "personal",
          deviceCount: 2,
          sizeBytes: 50_540_000,
          maxSizeBytes: 1_900_000_000,
          keyHolders: [
            { deviceId: "d1", label: "Drawing office" },
            { deviceId: "d2", label: "Travel laptop" },
          ],
          lastSyncAt: "2026-12-18T10:42:00.000Z",
        },
        {
          vaultId: "v2",
          name: "Harbour Library",
          kind: "team",
          deviceCount: 3,
          sizeBytes: 1536,
          maxSizeBytes: 1_900_000_000,
          keyHolders: [{ deviceId: "d1", label: "Drawing office" }],
        },
      ],
    }),
    "vault.listMembers": () => ({
      members: [
        {
          memberId: "mara",
          role: "share",
          isYou: true,
          devices: [{ deviceId: "d1", label: "Drawing office" }],
        },
        {
          memberId: "jonas",
          role: "read",
          isYou: false,
          devices: [{ deviceId: "d9", label: "Workshop" }],
          expiresAt: "2027-03-01T17:00:00.000Z",
          accessWindows: [{ days: [1, 2], start: "09:00", end: "17:00" }],
        },
      ],
    }),
    "vault.setMemberPolicy": () => ({ updated: true }),
    "vault.removeMember": () => ({ removed: true }),
    "vault.createTeamVault": () => ({ vaultId: "v3" }),
    "vault.exportVault": () => ({ exportPath: "/home/mara/personal.vault" }),
  };

  if (scene === "lost-data") {
    // Read before the assignment overwrites them: `earlier` has to carry false, "smart" and
    // "balanced", while the state itself moves to true, "private" and "strict".
    const { localPrivateMode, cloudMode, redactionMode } = privacy;
    // `Object.assign` can add `dataSetAside` and `earlier`, which the type of `privacy` does not
    // have. `privacy.getState` then hands them out with the rest.
    Object.assign(privacy, {
      localPrivateMode: true,
      cloudMode: "private",
      redactionMode: "strict",
      dataSetAside: "/home/mara/.driftwell/data/damaged-1798340313001.sqlite",
      earlier: { localPrivateMode, cloudMode, redactionMode },
    });
    // Replaces the table's answer for this scene, so that the first update of whatever kind also
    // ends the report of lost data. After `{ redactionMode: "balanced" }` the state still has
    // `localPrivateMode: true` and `cloudMode: "private"`, but no longer `dataSetAside` or
    // `earlier`.
    answers["privacy.update"] = (changes) => {
      // The wider type is needed to name the two added fields; pulling them out leaves the
      // ordinary state in `state`.
      const { dataSetAside, earlier, ...state } = privacy as typeof privacy & Record<string, unknown>;
      privacy = { ...state, ...changes };
      return privacy;
    };
  }
  // Overrides just these six methods, and `fail` throws when they are asked, not here. The other
  // answers reply as before: `capture.getStatus`, for instance, still reports a running daemon.
  // This has to come after the table is built, or the ordinary answers would win.
  if (scene === "offline")
    Object.assign(answers, {
      "system.getRuntimeStatus": fail("RUNTIME_UNAVAILABLE", "The local service is not running."),
      "chat.send": fail("RUNTIME_UNAVAILABLE", "The local service is not running. Start it and try again."),
      "system.getUsageDashboard": fail("RUNTIME_UNAVAILABLE", "The local service is not running."),
      "privacy.getState": fail("RUNTIME_UNAVAILABLE", "The local service is not running."),
      "account.getStatus": fail("RUNTIME_UNAVAILABLE", "The local service is not running."),
      "projects.list": fail("RUNTIME_UNAVAILABLE", "The local service is not running."),
    });
  return answers;
}
