/** What may leave this computer, and the account's data. */
import { REDACTION_MODES } from "#common/vocabulary.ts";
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";

const redactionMode = literal(...REDACTION_MODES);
const cloudMode = literal("smart", "private");
const privacyState = object({
  localPrivateMode: boolean(),
  cloudAvailable: boolean(),
  cloudState: literal("ready", "signed-out", "unavailable"),
  cloudMode,
  redactionMode,
  /** Redaction is "off" by the account's word alone, so passwords and keys are still hidden. */
  hidesOnlySecrets: optional(boolean()),
  /** A mode that was chosen here has not reached the account yet. */
  waitsForAccount: optional(boolean()),
  /** Where the daemon's data lies that could not be read any more, until the user has chosen privacy settings anew. */
  dataSetAside: optional(text(0, 4_096)),
  /** Those that held before. */
  earlier: optional(object({ localPrivateMode: boolean(), cloudMode, redactionMode })),
  counts: object({ smart: number(), private: number(), incognito: number() }),
  lastModeChangeAt: optional(text(0, 64)),
});

export const privacy = {
  summary: "What may leave this computer, and the account's data.",
  methods: {
    getState: { summary: "The privacy settings in force.", params: null, result: privacyState },
    update: {
      summary: "Changes the given settings. The user confirms before redaction is turned off.",
      params: object({
        localPrivateMode: optional(boolean()),
        cloudMode: optional(cloudMode),
        redactionMode: optional(redactionMode),
      }),
      result: privacyState,
    },
    preview: {
      summary: "How a text would be redacted, without sending it anywhere.",
      params: object({ text: text(1, 10_000) }),
      result: object({
        redactedText: text(0, 20_000),
        mode: redactionMode,
        patternsFired: number(),
        latencyMs: number(),
        findings: array(object({ label: text(1, 80), token: text(0, 160) }), { maxLength: 200 }),
      }),
    },
    exportAccount: {
      summary: "Writes the account's data to a file that the user picks.",
      params: null,
      result: object({
        canceled: boolean(),
        exported: boolean(),
        bytes: number(),
        filename: optional(text(0, 180)),
      }),
    },
    deleteAccount: {
      summary: "Deletes the account for good, once the user has confirmed.",
      params: null,
      result: object({
        deleted: boolean(),
        conversationsDeleted: number(),
        blobDeleteErrors: number(),
        remoteCleanupTasks: number(),
        localConversationsRetracted: number(),
        localCleanupErrors: number(),
      }),
    },
  },
};
