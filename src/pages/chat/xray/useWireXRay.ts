/** The state of the composer's privacy preview: what sending the draft will replace, and what the user lets through. */

import { useCallback, useEffect, useMemo, useState } from "react";
import type { NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { shortcutKey } from "#ui/helpers/shortcutKey.ts";
import { runNerIfLoaded } from "../../../lib/chat/privacy/ner.ts";
import { fetchPatterns, previewRedaction, type ReversalMap } from "../../../lib/chat/privacy/pseudonymize.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";

const TYPING_PAUSE_MS = 150;

/** The names in a draft of private mode; undefined until the entity model, which a draft never loads, has read it. */
function useNames(text: string, wanted: boolean): readonly NamedEntity[] | undefined {
  const [names, setNames] = useState<{ text: string; found: readonly NamedEntity[] | undefined }>();
  useEffect(() => {
    if (!wanted) return;
    let isCurrent = true;
    runNerIfLoaded(text).then(
      (found) => isCurrent && setNames({ text, found }),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [text, wanted]);
  return wanted && names?.text === text ? names.found : undefined;
}

export function useWireXRay(
  text: string,
  {
    isPrivate,
    reversalMap,
    listOpenTexts,
  }: { isPrivate: boolean; reversalMap: ReversalMap; listOpenTexts?: () => readonly string[] },
) {
  const [xrayOpen, setXrayOpen] = useState(false);
  const [excludedWords, setExcludedWords] = useState<ReadonlySet<string>>(new Set());
  const [settledText, setSettledText] = useState("");
  // What was let through in one chat, or in another mode, was not meant for the next.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each conversation has a map of its own
  useEffect(() => setExcludedWords(new Set()), [reversalMap, isPrivate]);

  useEffect(() => {
    const typing = new AbortController();
    const settle = () => {
      if (!typing.signal.aborted) setSettledText(text);
    };
    // Without the patterns it would be shown as it is typed, and not as it is sent.
    const timer = setTimeout(() => fetchPatterns().then(settle, () => {}), TYPING_PAUSE_MS);
    return () => {
      clearTimeout(timer);
      typing.abort();
    };
  }, [text]);

  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    // On a Mac Alt with X gives another letter. Ctrl with Alt is how some layouts type a character.
    if (!event.altKey || event.ctrlKey || shortcutKey(event) !== "x") return;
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

  const names = useNames(settledText, isPrivate && settledText !== "");
  const { pills, redacted } = useMemo(
    () =>
      previewRedaction(
        settledText,
        { excludedWords, reversalMap, listOpenTexts: isPrivate ? undefined : listOpenTexts },
        names,
      ),
    [settledText, excludedWords, reversalMap, isPrivate, listOpenTexts, names],
  );
  const namesFollow = isPrivate && settledText !== "" && !names;
  return { xrayOpen, setXrayOpen, excludedWords, pills, wireText: redacted, namesFollow, toggleBypassWord };
}
