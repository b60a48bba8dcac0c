/**
 * The privacy settings in force; `outgoing.ts` holds every request to them. A mode that the signed-in account has
 * saved holds over this computer's own. "Local only" is this computer's alone.
 */
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { REDACTION_MODES } from "#common/vocabulary.ts";
import { type PrivacySettings, parsePrivacySettings } from "#node/privacySettings.ts";
import { type AccountChoicesCopy, createAccountChoicesCopy } from "./accountChoices.ts";
import type { Documents } from "./documents.ts";

const SETTINGS = "privacy";
const OFF_CONFIRMED = "redaction-off-confirmed";
const CAPTURE_PAUSED = "capture-paused";

export type Privacy = ReturnType<typeof createPrivacy>;

export function createPrivacy(options: {
  documents: Documents;
  account?: AccountChoicesCopy;
  now: () => number;
}) {
  const { documents, now, account = createAccountChoicesCopy(documents) } = options;
  const listeners = new Set<() => void>();
  const stored = () => documents.get<{ lastModeChangeAt?: string }>(SETTINGS, {});

  function settings(): PrivacySettings {
    const own = parsePrivacySettings(stored());
    const {
      default_privacy_mode: cloudMode = own.cloudMode,
      pseudonymizer_mode: redactionMode = own.redactionMode,
      keeps_history_out: keepsHistoryOut,
    } = account.inForce();
    return parsePrivacySettings({ ...own, cloudMode, redactionMode, keepsHistoryOut });
  }

  const isOffConfirmed = () => documents.get(OFF_CONFIRMED, false);
  /** The web app's "Off" still hides passwords and keys. So does this computer, until its user confirms "Off" here. */
  const hidesOnlySecrets = () =>
    settings().redactionMode === "off" &&
    parsePrivacySettings(stored()).redactionMode !== "off" &&
    !isOffConfirmed();

  let announced = JSON.stringify(settings());
  function announceChange(): void {
    const current = JSON.stringify(settings());
    if (current === announced) return;
    announced = current;
    if (settings().redactionMode !== "off" && isOffConfirmed()) documents.set(OFF_CONFIRMED, false);
    for (const listener of [...listeners]) listener();
  }
  account.onChange(announceChange);

  return {
    settings,
    isLocalOnly: () => settings().localPrivateMode,
    lastChangeAt: () => stored().lastModeChangeAt,

    changeOwn(changes: Partial<PrivacySettings>): void {
      documents.set(SETTINGS, { ...stored(), ...changes, lastModeChangeAt: new Date(now()).toISOString() });
      announceChange();
    },
    hidesOnlySecrets,
    /** With "Off", what the user types leaves as it stands. */
    leavesTyped: () => settings().redactionMode === "off" && !hidesOnlySecrets(),
    /** Holds until another mode is in force. */
    confirmRedactionOff: () => documents.set(OFF_CONFIRMED, true),

    /** Makes those of the account's modes this computer's own that protect more. Writes only on a change. */
    keepStricterModes(): void {
      const [own, { cloudMode, redactionMode }] = [parsePrivacySettings(stored()), settings()];
      const hidesMore = REDACTION_MODES.indexOf(redactionMode) > REDACTION_MODES.indexOf(own.redactionMode);
      if (hidesMore) documents.set(SETTINGS, { ...stored(), redactionMode });
      if (cloudMode === "private" && own.cloudMode !== cloudMode)
        documents.set(SETTINGS, { ...stored(), cloudMode });
    },

    /** The returned function ends it. */
    onChange(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    pauseCapture: (paused: boolean) => documents.set(CAPTURE_PAUSED, paused),
    /** Whether a developer tool's hook may add to the history, which is not encrypted. */
    mayCapture: () => !documents.get(CAPTURE_PAUSED, false) && settings().cloudMode !== "private",

    /**
     * Fresh ones for every turn: a vendor cannot link two turns by them. "Off" still hides passwords and keys, as in files that go
     * along unasked. With `hidesDetails`, it counts as "Balanced".
     */
    pseudonyms(hidesDetails = false) {
      const { redactionMode } = settings();
      if (redactionMode !== "off") return createPseudonyms(redactionMode);
      return createPseudonyms(hidesDetails ? "balanced" : "credentials");
    },
  };
}
