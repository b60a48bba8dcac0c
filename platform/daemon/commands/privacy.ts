/** Privacy settings, a look at what redaction hides, and the account's data at the cloud service. */
import { isRecord, oneOf } from "../../../common/normalise.ts";
import { REDACTION_MODES } from "../../../common/vocabulary.ts";
import { writeOwnerFile } from "../../../core/shared/ownerFiles.ts";
import { refuse, requiredText } from "../../commands.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";

/**
 * Reads and changes the privacy settings, previews redaction on a given text, and exports or
 * deletes the account's data through the cloud service. Reading and changing both end in one state
 * reply, which joins the local settings to a live check of the session and the cloud. Changes are
 * checked in full before they are stored, and the two risky commands ask for an explicit
 * confirmation. This limit of 110 seconds applies to the export and the deletion, not to the
 * status check.
 */
const WHOLE_ACCOUNT_TIMEOUT_MS = 110_000;

export const privacy: CreateCommandGroup = ({ privacy, history, session, accountService }) => {
  // Asks the local session first, so nobody who is signed out causes a cloud request. A session
  // that looks valid here but gets a 401 from the cloud also counts as signed out; other failed
  // statuses count as unavailable.
  async function cloudState(): Promise<"ready" | "signed-out" | "unavailable"> {
    if (!(await session.status()).authenticated) return "signed-out";
    // Only the cloud request is inside the try: a network failure becomes "unavailable", while an
    // error from the session's own status reaches the caller.
    try {
      const { ok, status } = await session.cloud("/v1/auth/me");
      return ok ? "ready" : status === 401 ? "signed-out" : "unavailable";
    } catch {
      return "unavailable";
    }
  }

  async function state() {
    const cloud = await cloudState();
    const { localPrivateMode, cloudMode, redactionMode, lastModeChangeAt } = privacy.settings();
    return {
      localPrivateMode,
      cloudAvailable: cloud === "ready",
      cloudState: cloud,
      cloudMode,
      redactionMode,
      counts: { smart: history.list({ limit: 1 }).total, private: 0, incognito: 0 },
      ...(lastModeChangeAt && { lastModeChangeAt }),
    };
  }

  // Makes a new signal for each request, because a timeout signal starts to count when it is
  // created. A single shared one would run out for later commands.
  const inItsTime = () => AbortSignal.timeout(WHOLE_ACCOUNT_TIMEOUT_MS);

  return {
    commands: {
      GET_PRIVACY_STATE: state,

      // An unknown mode becomes undefined and is left out of the change, so a bad value leaves
      // that setting as it was and raises no error. The refusal comes before the change, so a
      // refused command stores none of its fields.
      SET_PRIVACY_SETTINGS(args) {
        const cloudMode = oneOf(args.cloudMode, ["smart", "private"], undefined);
        const redactionMode = oneOf(args.redactionMode, REDACTION_MODES, undefined);
        // Only the boolean true confirms; the text "true" is refused.
        if (redactionMode === "off" && args.confirmRedactionOff !== true)
          throw refuse("CONFIRMATION_REQUIRED", "Redaction is only turned off after a confirmation.");
        privacy.change({
          ...(typeof args.localPrivateMode === "boolean" && { localPrivateMode: args.localPrivateMode }),
          ...(cloudMode && { cloudMode }),
          ...(redactionMode && { redactionMode }),
        });
        return state();
      },

      PREVIEW_REDACTION(args) {
        const text = requiredText(args, "text", 10_000);
        const started = performance.now();
        const pseudonyms = privacy.pseudonyms();
        // The findings are read after this call, because hiding the text is what fills the list of
        // them.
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
        const data = await accountService.ask("/v1/auth/export", { signal: inItsTime() });
        const text = JSON.stringify(data, null, 2);
        // The file is written only once the whole export has arrived, so a failed request leaves
        // the path untouched. The byte count in the reply is that of UTF-8, where "é" counts as 2.
        await writeOwnerFile(path, text);
        return { exported: true, bytes: Buffer.byteLength(text) };
      },

      async DELETE_ACCOUNT(args) {
        if (args.confirm !== "DELETE")
          throw refuse("CONFIRMATION_REQUIRED", "The account is only deleted after a confirmation.");
        // The cloud comes first: if this request throws, the local history and the session stay as
        // they are and the user can try again.
        const response = await accountService.send("/v1/auth/me", {
          method: "DELETE",
          body: { confirm: "DELETE" },
          signal: inItsTime(),
        });
        // A body that is empty or not JSON must not stop the local clean-up that follows, so a
        // parse error becomes undefined.
        const deleted: unknown = await response.json().catch(() => undefined);
        const localConversationsRetracted = history.remove({});
        await session.signOut();
        // The service's own fields are spread first, so the fixed fields below win when names
        // collide.
        return {
          ...(isRecord(deleted) ? deleted : {}),
          deleted: true,
          localConversationsRetracted,
          localCleanupErrors: 0,
        };
      },
    },
  };
};
