/** What the web view offers for speech, as far as dictation uses it. */
interface SpeechResult {
  isFinal: boolean;
  [alternative: number]: { transcript: string } | undefined;
}

export interface Recognition {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  maxAlternatives: number;
  onresult: ((event: { resultIndex: number; results: ArrayLike<SpeechResult> }) => void) | null;
  onerror: ((event: { error: string }) => void) | null;
  onend: (() => void) | null;
  start(track?: MediaStreamTrack): void;
  abort(): void;
}
export type RecognitionConstructor = new () => Recognition;

export function platformRecognition(): RecognitionConstructor | undefined {
  const offered = globalThis as {
    SpeechRecognition?: RecognitionConstructor;
    webkitSpeechRecognition?: RecognitionConstructor;
  };
  return offered.SpeechRecognition ?? offered.webkitSpeechRecognition;
}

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
