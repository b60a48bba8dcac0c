/** The user's privacy settings, which everything that leaves this computer has to keep to. */
import type { RedactionMode } from "../../../common/vocabulary.ts";
import { createPseudonyms } from "../../models/redaction.ts";
import type { Documents } from "./documents.ts";

export interface PrivacySettings {
  /** Nothing leaves this computer. */
  readonly localPrivateMode: boolean;
  readonly cloudMode: "smart" | "private";
  readonly redactionMode: RedactionMode;
  readonly lastModeChangeAt?: string;
}

export type Privacy = ReturnType<typeof createPrivacy>;

export function createPrivacy({ documents, now }: { documents: Documents; now: () => number }) {
  const settings = (): PrivacySettings =>
    documents.get<PrivacySettings>("privacy", {
      localPrivateMode: false,
      cloudMode: "smart",
      redactionMode: "balanced",
    });
  return {
    settings,
    change: (changes: Partial<PrivacySettings>) =>
      documents.set("privacy", {
        ...settings(),
        ...changes,
        lastModeChangeAt: new Date(now()).toISOString(),
      }),
    /** Fresh ones for every turn: a vendor cannot link two turns by them. */
    pseudonyms: () => createPseudonyms(settings().redactionMode),
  };
}
