/** Keeps a field's caret between the same letters while others change the text around it. */
import { useLayoutEffect, useRef } from "react";
import { movePlace } from "#common/people/edits.ts";
import { moveCaret, moveEnd, type Words } from "#common/people/letters.ts";

const hasWriters = ({ letters }: Words) => letters.some(([writer]) => writer !== "");

export function useSteadyCaret<Field extends HTMLInputElement | HTMLTextAreaElement>(words: Words) {
  const ref = useRef<Field>(null);
  const last = useRef({ value: words.text, start: 0, end: 0 });
  /** The text as it was drawn last. What the user has typed since is not in it. */
  const drawn = useRef(words);
  const expected = useRef<number>(undefined);
  /** Where the caret belongs once what was just typed is drawn among others' words. */
  const expect = (place: number | undefined) => {
    expected.current = place;
  };
  const remember = () => {
    expected.current = undefined;
    if (!ref.current) return;
    const { value, selectionStart, selectionEnd } = ref.current;
    last.current = { value, start: selectionStart ?? 0, end: selectionEnd ?? 0 };
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text is the occasion
  useLayoutEffect(() => {
    const [field, { value, start, end }, before] = [ref.current, last.current, drawn.current];
    const typedAt = expected.current;
    drawn.current = words;
    expected.current = undefined;
    if (!field || field.value === value) return;
    const isKnown = before.text === value && hasWriters(words);
    const moveLetter = start === end ? moveCaret : moveEnd;
    const move = (place: number) =>
      typedAt ?? (isKnown ? moveLetter(place, before, words) : movePlace(place, value, field.value));
    if (document.activeElement === field) field.setSelectionRange(move(start), move(end));
    remember();
  }, [words.text]);
  return { ref, remember, expect };
}
