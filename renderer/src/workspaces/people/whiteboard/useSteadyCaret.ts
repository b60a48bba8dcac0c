/** Keeps a field's caret between the same letters while others change the text around it. */
import { useLayoutEffect, useRef } from "react";
import { movePlace } from "#common/people/edits.ts";

export function useSteadyCaret<Field extends HTMLInputElement | HTMLTextAreaElement>(value: string) {
  const ref = useRef<Field>(null);
  const last = useRef({ value, start: 0, end: 0 });
  const remember = () => {
    if (!ref.current) return;
    const { value, selectionStart, selectionEnd } = ref.current;
    last.current = { value, start: selectionStart ?? 0, end: selectionEnd ?? 0 };
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new value is the occasion
  useLayoutEffect(() => {
    const [field, before] = [ref.current, last.current];
    if (!field || field.value === before.value) return;
    if (document.activeElement === field)
      field.setSelectionRange(
        movePlace(before.start, before.value, field.value),
        movePlace(before.end, before.value, field.value),
      );
    remember();
  }, [value]);
  return { ref, remember };
}
