/** The errors of speech recognition, by the codes that dictation uses. */
const SPEECH_ERROR_CODES: Record<string, string> = {
  "not-allowed": "permission_denied",
  "service-not-allowed": "permission_denied",
  "audio-capture": "no_device",
  network: "network",
};

/** Silence and an abort are no errors. */
export const speechErrorCode = (name: string): string | undefined =>
  name === "no-speech" || name === "aborted"
    ? undefined
    : (SPEECH_ERROR_CODES[name] ?? "provider_unavailable");
