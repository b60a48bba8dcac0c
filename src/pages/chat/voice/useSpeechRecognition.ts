/** Listens for one utterance at a time with the browser's speech recognition. */
import { useEffect, useRef, useState } from "react";
import { type Recognition, speechRecognitionClass } from "#ui/helpers/speechRecognition.ts";

export function useSpeechRecognition(onFinal: (transcript: string, language: string) => void) {
  const [listening, setListening] = useState(false);
  const [interim, setInterim] = useState("");
  const [error, setError] = useState("");
  const active = useRef<Recognition>(undefined);
  const latestOnFinal = useRef(onFinal);
  latestOnFinal.current = onFinal;

  useEffect(() => () => active.current?.abort(), []);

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
      const textOf = (final: boolean) =>
        fresh.map((result) => (result.isFinal === final ? (result[0]?.transcript ?? "") : "")).join("");
      setInterim(textOf(false));
      const transcript = textOf(true).trim();
      if (transcript) latestOnFinal.current(transcript, recognition.lang);
    };
    recognition.onerror = ({ error: code }) => {
      setError(code === "not-allowed" ? "Microphone permission was denied." : `Voice input failed: ${code}`);
      setListening(false);
    };
    recognition.onend = () => {
      if (active.current !== recognition) return;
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
