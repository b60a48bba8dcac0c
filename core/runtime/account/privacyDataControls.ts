/**
 * The privacy settings that the daemon enforces, and the account's data. What cannot be undone or weakens
 * protection is confirmed in a native dialog here, so that no window can do it alone.
 */
import { basename } from "node:path";
import { cutText, dateText, oneOf } from "#common/normalise.ts";
import { REDACTION_MODES } from "#common/vocabulary.ts";
import { CodedError } from "#node/errors.ts";
import type { PrivacySettings } from "#node/privacySettings.ts";
import type { Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import type { ArgsOf, ReplyOf, Unread } from "../daemonCommands.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply } from "../readReply.ts";
import { clearGuiUsageLedger } from "../usage/clickCounts.ts";

/**
 * Replaces the client's usual limit, which is 15 seconds for the client created by default here.
 */
const DELETION_TIMEOUT_MS = 120_000;
/** Years of conversations can come over a slow line. The daemon gives up sooner once nothing more comes. */
const EXPORT_TIMEOUT_MS = 3_600_000;
type State = Result<"privacy.getState">;

const CLOUD_MODES = ["smart", "private"] as const;

/** A whole number of at least 0, from a number or a text of digits. */
function countOf(value: unknown): number {
  // Missing values and text that is no number give 0, as does infinity. Otherwise 2.5 becomes 3
  // and -4 becomes 0.
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? Math.max(Math.round(number), 0) : 0;
}

/**
 * Throwing is how a finding is rejected: readReply then leaves that entry out and keeps the rest.
 */
function labelOf(value: unknown): string {
  const label = cutText(value, 80);
  if (label === "") throw new Error("A finding without a label is none.");
  return label;
}

const COUNTS = { smart: countOf, private: countOf, incognito: countOf };

export function createPrivacyDataControlsProvider({
  chooseExport,
  confirmDanger,
  client = createDriftwellIpcClient({ timeoutMs: 15_000 }),
  telemetryLedgerPath,
  onSettings = () => {},
  earlierSettings = () => undefined,
  countUnknownToDaemon,
}: {
  chooseExport?: () => Promise<string | null | undefined>;
  confirmDanger?: (action: "redaction-off" | "delete-account") => Promise<boolean>;
  client?: IpcClient;
  telemetryLedgerPath?: string;
  /** Hears the settings in force before the window does. */
  onSettings?: (reply: unknown) => void;
  /** Those that held before the daemon lost its data. */
  earlierSettings?: () => PrivacySettings | undefined;
  countUnknownToDaemon?: () => Promise<{ private: number; incognito: number }>;
}): Provider<"privacy"> {
  // Both dialogs are required although their types are optional, so a provider without them fails
  // at creation and not in the middle of an export or a deletion.
  if (!chooseExport)
    throw new CodedError("PRIVACY_DIALOG_MISSING", "Desktop export selection is unavailable.");
  if (!confirmDanger)
    throw new CodedError("PRIVACY_CONFIRMATION_MISSING", "Desktop privacy confirmation is unavailable.");

  // Turns a daemon reply into the state for the window. Both getState and update end here, so the
  // listener hears of the settings in either case.
  async function takeState(reply: Unread<ReplyOf<"GET_PRIVACY_STATE">>): Promise<State> {
    // Gets the reply as the daemon sent it, before any default is filled in.
    onSettings(reply);
    // The later spread wins, so private and incognito come from countUnknownToDaemon when it is
    // given, and smart stays the daemon's. Without that function nothing is overwritten.
    const counts = { ...reply.counts, ...(await countUnknownToDaemon?.()) };
    // Fills in what the reply lacks or garbles. A missing cloudState becomes ready when
    // cloudAvailable is true and unavailable otherwise.
    const state = readReply(
      "privacy.getState",
      { ...reply, counts },
      {
        cloudState: (given, { cloudAvailable }) =>
          oneOf(
            given,
            ["ready", "signed-out", "unavailable"],
            cloudAvailable === true ? "ready" : "unavailable",
          ),
        cloudMode: "smart",
        redactionMode: "balanced",
        counts: COUNTS,
        lastModeChangeAt: dateText,
      },
    );
    // Earlier settings are looked up just when the daemon reports that its data was set aside;
    // otherwise the state goes out without them.
    const before = state.dataSetAside ? earlierSettings() : undefined;
    if (!before) return state;
    // The account says that one itself, and no page can choose it.
    const { keepsHistoryOut: _, ...earlier } = before;
    return { ...state, earlier };
  }

  return {
    getState: async () => takeState(await client.request("GET_PRIVACY_STATE")),

    async update({ localPrivateMode, cloudMode, redactionMode }) {
      // Filled field by field from checked values, so nothing else in the caller's object reaches
      // the daemon.
      const changes: ArgsOf<"SET_PRIVACY_SETTINGS"> = {};
      // A value that is not a boolean is passed over without an error. If nothing else was given,
      // the check for an empty update refuses the call.
      if (typeof localPrivateMode === "boolean") changes.localPrivateMode = localPrivateMode;
      if (cloudMode !== undefined) {
        if (!CLOUD_MODES.includes(cloudMode))
          throw new CodedError("INVALID_CLOUD_MODE", "Cloud mode must be smart or private.");
        changes.cloudMode = cloudMode;
      }
      if (redactionMode !== undefined) {
        if (!REDACTION_MODES.includes(redactionMode))
          throw new CodedError("INVALID_REDACTION_MODE", "Redaction mode must be strict, balanced, or off.");
        changes.redactionMode = redactionMode;
      }
      if (Object.keys(changes).length === 0)
        throw new CodedError("PRIVACY_UPDATE_EMPTY", "Choose at least one privacy setting.");
      // Asked last, so nobody has to confirm an update that would be refused anyway. Declining
      // throws before the request, which means that other changes in the same call are not made
      // either.
      if (redactionMode === "off") {
        if (!(await confirmDanger("redaction-off")))
          throw new CodedError("USER_CANCELED", "Redaction remains enabled.");
        // Set after the dialog was accepted and never taken from the caller's arguments.
        changes.confirmRedactionOff = true;
      }
      return takeState(await client.request("SET_PRIVACY_SETTINGS", changes));
    },

    async preview({ text }) {
      // Longer text is cut to 10,000 characters rather than refused, so the findings cover that
      // first part.
      const sample = cutText(text, 10_000);
      if (sample === "") throw new CodedError("PREVIEW_TEXT_REQUIRED", "Enter text to preview.");
      const reply = await client.request("PREVIEW_REDACTION", { text: sample });
      return readReply("privacy.preview", reply, {
        mode: "balanced",
        patternsFired: countOf,
        latencyMs: countOf,
        findings: { label: labelOf },
      });
    },

    async exportAccount() {
      const outputPath = await chooseExport();
      // Null, undefined and an empty path all count as a cancelled choice, and the daemon is not
      // asked.
      if (!outputPath) return { canceled: true, exported: false, bytes: 0 };
      const reply = await client.request("EXPORT_ACCOUNT_DATA", { outputPath }, EXPORT_TIMEOUT_MS);
      // The values after the spread win over fields of the same name in the reply, so the file
      // name comes from the path that was chosen here.
      return readReply(
        "privacy.exportAccount",
        { ...reply, canceled: false, filename: basename(outputPath) },
        { bytes: countOf },
      );
    },

    async deleteAccount() {
      // The confirmation comes before the request, so declining leaves the account untouched.
      if (!(await confirmDanger("delete-account")))
        throw new CodedError("USER_CANCELED", "Account deletion was canceled.");
      const reply = await client.request("DELETE_ACCOUNT", { confirm: "DELETE" }, DELETION_TIMEOUT_MS);
      const result = readReply("privacy.deleteAccount", reply, {
        conversationsDeleted: countOf,
        blobDeleteErrors: countOf,
        // The blob errors are used when no task count is given: 2 errors and no count make 2. A
        // given count of 0 stays 0.
        remoteCleanupTasks: (tasks, { blobDeleteErrors }) => countOf(tasks ?? blobDeleteErrors),
        localConversationsRetracted: countOf,
        localCleanupErrors: countOf,
      });
      // While the account stays, so do the figures about its use.
      if (result.deleted) clearGuiUsageLedger(telemetryLedgerPath ? { ledgerPath: telemetryLedgerPath } : {});
      return result;
    },
  };
}
