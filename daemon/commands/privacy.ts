/** Privacy settings, a look at what redaction hides, and the account's data at the cloud service. */
import { stat } from "node:fs/promises";
import { ACCOUNT_COPY_PREFIX, RECORDING_TOOL } from "#common/desktopChats.ts";
import { isRecord, oneOf } from "#common/normalise.ts";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { REDACTION_MODES } from "#common/vocabulary.ts";
import { refuseCommand, requiredText } from "#node/commands.ts";
import { writeOwnerFile } from "#node/ownerFiles.ts";
import type { PrivacySettings } from "#node/privacySettings.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

/**
 * A mode that is undefined is one the request did not name, or named with a value outside its
 * list. Both keys must still be passed, so a caller can't forget one by accident.
 */
type Modes = { [Mode in "cloudMode" | "redactionMode"]: PrivacySettings[Mode] | undefined };

/**
 * In milliseconds, so 110 seconds. DELETE_ACCOUNT gives its request no longer than this before the
 * signal aborts it.
 */
const DELETION_TIMEOUT_MS = 110_000;

export const privacy = (({ privacy, lostData, choicesSync, history, session, accountService }) => {
  // The later spread wins: a field that lostData.unconfirmed() returns covers the setting of the
  // same name. Every reply and event about the settings in force goes through here, so they can't
  // disagree.
  const inForce = () => ({ ...privacy.settings(), ...lostData.unconfirmed() });

  // The sign-in is checked first, so a signed-out user reads "signed-out" even with "Local only".
  // This never rejects because of a failed cloud call; it answers "unavailable" instead.
  async function cloudState(): Promise<"ready" | "signed-out" | "unavailable"> {
    if (!(await session.status()).authenticated) return "signed-out";
    // With "Local only" the service is not asked how it is; export and deletion still reach it.
    if (privacy.isLocalOnly()) return "ready";
    try {
      const { ok, status } = await session.cloud("/v1/auth/me");
      // A 401 means that the service no longer accepts the session, so it counts as signed out. A
      // 500, say, gives "unavailable".
      return ok ? "ready" : status === 401 ? "signed-out" : "unavailable";
    } catch {
      return "unavailable";
    }
  }

  async function state() {
    // Both waits run side by side. The settings are read only afterwards, so the reply already
    // holds what the refresh has brought from the account.
    const [cloud] = await Promise.all([cloudState(), choicesSync.refresh()]);
    const lastModeChangeAt = privacy.lastChangeAt();
    return {
      ...inForce(),
      cloudAvailable: cloud === "ready",
      cloudState: cloud,
      hidesOnlySecrets: privacy.hidesOnlySecrets(),
      waitsForAccount: choicesSync.hasUnsentPrivacy(),
      // Private and incognito chats never come here; the application counts them.
      counts: { smart: history.countReadable([`${RECORDING_TOOL}:`, ACCOUNT_COPY_PREFIX]) },
      ...(lastModeChangeAt && { lastModeChangeAt }),
    };
  }

  // A change goes either to the account or to this computer's own settings, never to both from
  // here. Modes that are undefined are left out of the object, so they overwrite nothing.
  async function changeModes({ cloudMode, redactionMode }: Modes): Promise<void> {
    if (!(await choicesSync.followsAccount()))
      return privacy.changeOwn({ ...(cloudMode && { cloudMode }), ...(redactionMode && { redactionMode }) });
    await choicesSync.change({
      ...(cloudMode && { default_privacy_mode: cloudMode }),
      ...(redactionMode && { pseudonymizer_mode: redactionMode }),
    });
  }

  return {
    subscriptions: {
      /** The settings in force, at once and after every change, also one that came from the account. */
      FOLLOW_PRIVACY_SETTINGS(_, subscriber) {
        const tell = () => subscriber.send({ event: "PRIVACY_SETTINGS", ...inForce() });
        // The listener is in place before the first send below, and what onChange returns is
        // handed to onClose, so that it ends with the subscriber.
        subscriber.onClose(privacy.onChange(tell));
        tell();
        return undefined;
      },
    },

    commands: defineCommands({
      GET_PRIVACY_STATE: state,
      /** The settings alone, without a word to the service. */
      GET_PRIVACY_SETTINGS: inForce,

      SET_CAPTURE_MODE({ mode }) {
        // Only the exact word "active" resumes capture; any other value, also a missing one,
        // pauses it.
        privacy.pauseCapture(mode !== "active");
        return { mode };
      },

      async SET_PRIVACY_SETTINGS(args) {
        const cloudMode = oneOf(args.cloudMode, ["smart", "private"], undefined);
        const redactionMode = oneOf(args.redactionMode, REDACTION_MODES, undefined);
        // This stands before the first change, so a refused request leaves the other settings it
        // names untouched as well.
        if (redactionMode === "off" && args.confirmRedactionOff !== true)
          throw refuseCommand("CONFIRMATION_REQUIRED", "Redaction is only turned off after a confirmation.");
        lostData.confirm();
        if (redactionMode === "off") privacy.confirmRedactionOff();
        // This setting is changed on this computer alone and does not pass through changeModes. An
        // explicit false counts too, hence the check of the type.
        if (typeof args.localPrivateMode === "boolean")
          privacy.changeOwn({ localPrivateMode: args.localPrivateMode });
        if (cloudMode || redactionMode) await changeModes({ cloudMode, redactionMode });
        return state();
      },

      PREVIEW_REDACTION(args) {
        const text = requiredText(args, "text", 10_000);
        const started = performance.now();
        // The preview has to follow the same rule as typed text: where that is left as it is, the
        // pseudonyms are made with the mode "off".
        const pseudonyms = privacy.leavesTyped() ? createPseudonyms("off") : privacy.pseudonyms();
        // The findings are read from the same object afterwards, so this call has to come first.
        // The reply counts all of them but lists 200 at most.
        const redactedText = pseudonyms.hide(text);
        return {
          redactedText,
          mode: privacy.settings().redactionMode,
          patternsFired: pseudonyms.found.length,
          latencyMs: Math.round(performance.now() - started),
          findings: pseudonyms.found.slice(0, 200).map(({ label, token }) => ({ label, token })),
        };
      },

      async EXPORT_ACCOUNT_DATA(args) {
        const path = requiredText(args, "outputPath", 4_096);
        // The file is written to its end before its size is asked for. If the download fails, the
        // command rejects and reports no export.
        await writeOwnerFile(path, accountService.download("/v1/auth/export"));
        return { exported: true, bytes: (await stat(path)).size };
      },

      async DELETE_ACCOUNT(args) {
        if (args.confirm !== "DELETE")
          throw refuseCommand("CONFIRMATION_REQUIRED", "The account is only deleted after a confirmation.");
        // Counted before the request and the sign-out, while the copies of the account's
        // conversations can still be listed under it.
        const localConversationsRetracted = history.listIds(ACCOUNT_COPY_PREFIX, "cloud").length;
        const response = await accountService.send("/v1/auth/me", {
          method: "DELETE",
          body: { confirm: "DELETE" },
          signal: AbortSignal.timeout(DELETION_TIMEOUT_MS),
          aboutAccount: true,
        });
        // A body that is no JSON does not turn a finished deletion into an error; the reply then
        // goes without the service's own fields.
        const deleted: unknown = await response.json().catch(() => undefined);
        // Reached only when the request did not reject. After a timeout the user stays signed in
        // and can try again.
        await session.signOut();
        // The service's fields are spread first, so the ones set here win over any of the same
        // name.
        return {
          ...(isRecord(deleted) ? deleted : {}),
          deleted: true,
          localConversationsRetracted,
          localCleanupErrors: 0,
        };
      },
    }),
  };
}) satisfies CreateCommandGroup;
