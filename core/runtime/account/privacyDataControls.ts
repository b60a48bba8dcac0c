/**
 * The privacy settings that the daemon enforces, and the account's data. What cannot be undone or weakens
 * protection is confirmed in a native dialog here, so that no window can do it alone.
 */
import { basename } from "node:path";
import { asRecord, capList, cutText, dateText, oneOf } from "#common/normalise.ts";
import { REDACTION_MODES } from "#common/vocabulary.ts";
import { CodedError } from "#node/errors.ts";
import type { PrivacySettings } from "#node/privacySettings.ts";
import type { Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type DaemonArgs, type IpcClient } from "../driftwellIpcClient.ts";
import { clearGuiUsageLedger } from "../usage/clickCounts.ts";

const ACCOUNT_TIMEOUT_MS = 120_000;
const CLOUD_MODES = ["smart", "private"] as const;

/** A whole number of at least 0, from a number or a text of digits. */
function countOf(value: unknown): number {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? Math.max(Math.round(number), 0) : 0;
}

function stateOf(reply: Record<string, unknown>): Result<"privacy.getState"> {
  const cloudAvailable = reply.cloudAvailable === true;
  const counts = asRecord(reply.counts);
  const lastModeChangeAt = dateText(reply.lastModeChangeAt);
  return {
    localPrivateMode: reply.localPrivateMode === true,
    cloudAvailable,
    cloudState: oneOf(
      reply.cloudState,
      ["ready", "signed-out", "unavailable"],
      cloudAvailable ? "ready" : "unavailable",
    ),
    cloudMode: oneOf(reply.cloudMode, CLOUD_MODES, "smart"),
    redactionMode: oneOf(reply.redactionMode, REDACTION_MODES, "balanced"),
    ...(reply.hidesOnlySecrets === true && { hidesOnlySecrets: true }),
    ...(reply.waitsForAccount === true && { waitsForAccount: true }),
    counts: {
      smart: countOf(counts.smart),
      private: countOf(counts.private),
      incognito: countOf(counts.incognito),
    },
    ...(lastModeChangeAt && { lastModeChangeAt }),
  };
}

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
  if (!chooseExport)
    throw new CodedError("PRIVACY_DIALOG_MISSING", "Desktop export selection is unavailable.");
  if (!confirmDanger)
    throw new CodedError("PRIVACY_CONFIRMATION_MISSING", "Desktop privacy confirmation is unavailable.");

  async function takeState(reply: Record<string, unknown>) {
    onSettings(reply);
    const counts = { ...asRecord(reply.counts), ...(await countUnknownToDaemon?.()) };
    const dataSetAside = cutText(reply.dataSetAside, 4_096);
    const earlier = dataSetAside ? earlierSettings() : undefined;
    return {
      ...stateOf({ ...reply, counts }),
      ...(dataSetAside && { dataSetAside }),
      ...(earlier && { earlier }),
    };
  }

  return {
    getState: async () => takeState(await client.request("GET_PRIVACY_STATE")),

    async update({ localPrivateMode, cloudMode, redactionMode }) {
      const changes: DaemonArgs = {};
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
      if (redactionMode === "off") {
        if (!(await confirmDanger("redaction-off")))
          throw new CodedError("USER_CANCELED", "Redaction remains enabled.");
        changes.confirmRedactionOff = true;
      }
      return takeState(await client.request("SET_PRIVACY_SETTINGS", changes));
    },

    async preview({ text }) {
      const sample = cutText(text, 10_000);
      if (sample === "") throw new CodedError("PREVIEW_TEXT_REQUIRED", "Enter text to preview.");
      const reply = await client.request("PREVIEW_REDACTION", { text: sample });
      return {
        redactedText: cutText(reply.redactedText, 20_000),
        mode: oneOf(reply.mode, REDACTION_MODES, "balanced"),
        patternsFired: countOf(reply.patternsFired),
        latencyMs: countOf(reply.latencyMs),
        findings: capList(reply.findings, 200, (finding) => {
          const { label, token } = asRecord(finding);
          return cutText(label, 80) ? { label: cutText(label, 80), token: cutText(token, 160) } : undefined;
        }),
      };
    },

    async exportAccount() {
      const outputPath = await chooseExport();
      if (!outputPath) return { canceled: true, exported: false, bytes: 0 };
      const reply = await client.request("EXPORT_ACCOUNT_DATA", { outputPath }, ACCOUNT_TIMEOUT_MS);
      return {
        canceled: false,
        exported: reply.exported === true,
        filename: basename(outputPath).slice(0, 180),
        bytes: countOf(reply.bytes),
      };
    },

    async deleteAccount() {
      if (!(await confirmDanger("delete-account")))
        throw new CodedError("USER_CANCELED", "Account deletion was canceled.");
      const reply = await client.request("DELETE_ACCOUNT", { confirm: "DELETE" }, ACCOUNT_TIMEOUT_MS);
      const deleted = reply.deleted === true;
      // While the account stays, so do the figures about its use.
      if (deleted) clearGuiUsageLedger(telemetryLedgerPath ? { ledgerPath: telemetryLedgerPath } : {});
      return {
        deleted,
        conversationsDeleted: countOf(reply.conversationsDeleted),
        blobDeleteErrors: countOf(reply.blobDeleteErrors),
        remoteCleanupTasks: countOf(reply.remoteCleanupTasks ?? reply.blobDeleteErrors),
        localConversationsRetracted: countOf(reply.localConversationsRetracted),
        localCleanupErrors: countOf(reply.localCleanupErrors),
      };
    },
  };
}
