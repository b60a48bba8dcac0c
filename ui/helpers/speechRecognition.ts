/** The browser's speech recognition, as far as dictation uses it. */
interface SpeechResult {
  isFinal: boolean;
  /**
   * An index beyond the alternatives gives undefined.
   */
  [alternative: number]: { transcript: string; confidence?: number } | undefined;
}

export interface Recognition {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  maxAlternatives: number;
  /**
   * `results` also holds earlier results of the session; `resultIndex` is the lowest one that
   * changed.
   */
  onresult: ((event: { resultIndex: number; results: ArrayLike<SpeechResult> }) => void) | null;
  onerror: ((event: { error: string }) => void) | null;
  onend: (() => void) | null;
  start(track?: MediaStreamTrack): void;
  /**
   * Still delivers a result for the sound captured so far, whereas `abort` drops it.
   */
  stop(): void;
  abort(): void;
}
export type RecognitionConstructor = new () => Recognition;

/**
 * Undefined where the browser offers neither name, so check before constructing.
 */
export function speechRecognitionClass(): RecognitionConstructor | undefined {
  const offered = globalThis as {
    SpeechRecognition?: RecognitionConstructor;
    webkitSpeechRecognition?: RecognitionConstructor;
  };
  return offered.SpeechRecognition ?? offered.webkitSpeechRecognition;
}
