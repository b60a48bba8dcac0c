/** The user's privacy settings. `outgoing.ts` holds every request to them. */
import { createPseudonyms } from "../../../common/redaction/pseudonyms.ts";
import { type PrivacySettings, parsePrivacySettings } from "../../../core/shared/privacySettings.ts";
import type { Documents } from "./documents.ts";

const SETTINGS = "privacy";
const CAPTURE_PAUSED = "capture-paused";

export type Privacy = ReturnType<typeof createPrivacy>;

export function createPrivacy({ documents, now }: { documents: Documents; now: () => number }) {
  const listeners = new Set<() => void>();
  const stored = () => documents.get<{ lastModeChangeAt?: string }>(SETTINGS, {});
  const settings = (): PrivacySettings => parsePrivacySettings(stored());
  return {
    settings,
    isLocalOnly: () => settings().localPrivateMode,
    lastChangeAt: () => stored().lastModeChangeAt,

    change(changes: Partial<PrivacySettings>): void {
      documents.set(SETTINGS, { ...settings(), ...changes, lastModeChangeAt: new Date(now()).toISOString() });
      for (const listener of [...listeners]) listener();
    },
    /** The returned function ends it. */
    onChange(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    pauseCapture: (paused: boolean) => documents.set(CAPTURE_PAUSED, paused),
    /** Whether a developer tool's hook may add to the history, which is not encrypted. */
    mayCapture: () => !documents.get(CAPTURE_PAUSED, false) && settings().cloudMode !== "private",

    /** Fresh ones for every turn: a vendor cannot link two turns by them. */
    pseudonyms: () => createPseudonyms(settings().redactionMode),
  };
}
