/** The state of the composer's privacy preview: what the patterns find in the draft, and what the user lets through. */
import { useCallback, useEffect, useMemo, useState } from "react";
import { redactPii } from "../../../lib/chat/privacy/redactPii.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";

const TYPING_PAUSE_MS = 150;

export function useWireXRay(text: string) {
  const [xrayOpen, setXrayOpen] = useState(false);
  const [excludedWords, setExcludedWords] = useState<ReadonlySet<string>>(new Set());
  const [settledText, setSettledText] = useState(text);

  useEffect(() => {
    const timer = setTimeout(() => setSettledText(text), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text]);

  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    // On a Mac Alt with X gives another letter. Ctrl with Alt is how some layouts type a character.
    if (!event.altKey || event.ctrlKey || (event.code !== "KeyX" && !/^x$/i.test(event.key))) return;
    event.preventDefault();
    setXrayOpen((open) => !open);
  });

  const toggleBypassWord = useCallback((original: string) => {
    setExcludedWords((before) => {
      const words = new Set(before);
      if (!words.delete(original)) words.add(original);
      return words;
    });
  }, []);

  const { pills, redacted } = useMemo(
    () => redactPii(settledText, excludedWords),
    [settledText, excludedWords],
  );
  return { xrayOpen, setXrayOpen, excludedWords, pills, wireText: redacted, toggleBypassWord };
}
