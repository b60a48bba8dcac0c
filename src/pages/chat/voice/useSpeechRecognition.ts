/** Listens for one utterance at a time with the browser's speech recognition. */
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { type Recognition, speechRecognitionClass } from "#ui/helpers/speechRecognition.ts";

export function useSpeechRecognition(onFinal: (transcript: string, language: string) => void) {
  const [listening, setListening] = useState(false);
  const [interim, setInterim] = useState("");
  const [error, setError] = useState("");
  const active = useRef<Recognition>(undefined);
  /** The words on the screen that the browser may still correct. */
  const unsettled = useRef("");
  const latestOnFinal = useRef(onFinal);
  latestOnFinal.current = onFinal;

  /** They never become final where the connection breaks off, or whoever has read them closes the microphone. */
  const keepUnsettled = useCallback(() => {
    const words = unsettled.current.trim();
    unsettled.current = "";
    if (words && active.current) latestOnFinal.current(words, active.current.lang);
  }, []);

  // A page that is left keeps its draft only until the other effects end.
  useLayoutEffect(
    () => () => {
      keepUnsettled();
      active.current?.abort();
    },
    [keepUnsettled],
  );

  function start(): void {
    const Recognizer = speechRecognitionClass();
    setInterim("");
    setError(Recognizer ? "" : "Voice dictation is not supported in this browser.");
    if (!Recognizer) return;

    const recognition = new Recognizer();
    recognition.lang = navigator.language || "en-US";
    recognition.continuous = false;
    recognition.interimResults = true;
    recognition.maxAlternatives = 1;
    recognition.onresult = ({ results, resultIndex }) => {
      const fresh = Array.from(results).slice(resultIndex);
      // Chrome on Android calls each of its guesses final, and gives them no confidence before the last.
      const isSettled = (result: (typeof fresh)[number]) => result.isFinal && result[0]?.confidence !== 0;
      const textOf = (settled: boolean) =>
        fresh.map((result) => (isSettled(result) === settled ? (result[0]?.transcript ?? "") : "")).join("");
      unsettled.current = textOf(false);
      setInterim(unsettled.current);
      const transcript = textOf(true).trim();
      if (transcript) latestOnFinal.current(transcript, recognition.lang);
    };
    recognition.onerror = ({ error: code }) => {
      setError(code === "not-allowed" ? "Microphone permission was denied." : `Voice input failed: ${code}`);
      setListening(false);
    };
    recognition.onend = () => {
      if (active.current !== recognition) return;
      keepUnsettled();
      setListening(false);
      setInterim("");
    };
    active.current = recognition;
    recognition.start();
    setListening(true);
  }

  return {
    available: speechRecognitionClass() !== undefined,
    listening,
    interim,
    error,
    clearError: () => setError(""),
    start,
    stop: () => active.current?.stop(),
  };
}
