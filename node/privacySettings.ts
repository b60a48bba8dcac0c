/** The privacy settings as the core process and the daemon both obey them. */
import { asRecord, oneOf } from "#common/normalise.ts";
import { REDACTION_MODES, type RedactionMode } from "#common/vocabulary.ts";
import { CodedError } from "./errors.ts";

export interface PrivacySettings {
  /** "Local only": nothing leaves this computer. */
  readonly localPrivateMode: boolean;
  /** With "private", chats are saved in the encrypted vault alone. */
  readonly cloudMode: "smart" | "private";
  readonly redactionMode: RedactionMode;
  /** No question takes earlier chats along. Only an account says so. */
  readonly keepsHistoryOut?: true;
}

/** In force wherever the user's own settings are lost, until others are chosen. */
export const STRICTEST_SETTINGS: PrivacySettings = {
  localPrivateMode: true,
  cloudMode: "private",
  redactionMode: "strict",
};

/** What is missing or unknown reads as its default. */
export function parsePrivacySettings(value: unknown): PrivacySettings {
  const { localPrivateMode, cloudMode, redactionMode, keepsHistoryOut } = asRecord(value);
  return {
    localPrivateMode: localPrivateMode === true,
    cloudMode: oneOf(cloudMode, ["private"], "smart"),
    redactionMode: oneOf(redactionMode, REDACTION_MODES, "balanced"),
    ...(keepsHistoryOut === true && { keepsHistoryOut }),
  };
}

export const LOCAL_ONLY = "LOCAL_ONLY";

export const localOnlyError = () =>
  new CodedError(
    LOCAL_ONLY,
    "This computer is set to local only, so nothing leaves it. Switch it to connected under Privacy.",
  );
