/**
 * A plain text that is edited in place. What is typed is stored a moment later, and at once when the field loses the
 * focus or goes away. What others write in the same text arrives while it is edited, without moving the caret.
 */
import { type KeyboardEvent, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { readWords, type Words, type Writer, writeWords } from "#common/people/letters.ts";
import { cx, isComposingKey } from "#ui/index.ts";
import { randomId } from "../../../../lib/randomId.ts";
import { findCaret, setTextInPlace } from "./setTextInPlace.ts";
import { createTextHistory, readHistoryKey } from "./textHistory.ts";

const COMMIT_DELAY_MS = 250;
const NOTHING: Words = { text: "", letters: [] };

export interface EditableTextProps {
  label: string;
  value: string;
  /** Whose they are, where others write too. */
  letters?: Words["letters"] | undefined;
  /** `seen` is the text that the user has changed. */
  onCommit(typed: Words, seen: Words): void;
  /** For a text that is only worth storing as a whole. */
  waitsForBlur?: boolean;
  /** Enter starts a new line; otherwise it ends the edit. */
  multiline?: boolean;
  readOnly?: boolean;
  takesFocus?: boolean;
  onFocus?(): void;
  onKeyDown?(event: KeyboardEvent, text: string): void;
  className?: string;
}

/** Browsers keep one line break after the last line of an editable element. */
// biome-ignore lint/performance/useDomNodeTextContent: only the rendered text has the line breaks
const readText = (element: HTMLElement) => (element.innerText ?? element.textContent).replace(/\n$/, "");

/** Firefox before version 136 has no editable plain text. There, a paste has to be made plain. */
function canEditPlainText(): boolean {
  try {
    document.createElement("span").contentEditable = "plaintext-only";
    return true;
  } catch {
    return false;
  }
}

/** This page, as the writer of what is typed in it. */
export const writer: Writer = { id: randomId().slice(0, 8), written: 0 };

export function EditableText({
  label,
  value,
  letters,
  onCommit,
  waitsForBlur = false,
  multiline = false,
  readOnly = false,
  takesFocus,
  ...props
}: EditableTextProps) {
  const field = useRef<HTMLSpanElement>(null);
  /** `seen` is the stored text that the user is changing to `typed`. */
  const edit = useRef({ typed: NOTHING, seen: NOTHING, isComposing: false });
  const [history] = useState(createTextHistory);
  const [isPlain] = useState(canEditPlainText);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** Counts the edits that have ended: then the field shows what became of its text. */
  const [endedEdits, setEndedEdits] = useState(0);

  const commit = useEffectEvent((isOwnStep = true) => {
    clearTimeout(timer.current);
    timer.current = undefined;
    const { typed, seen, isComposing } = edit.current;
    if (typed.text === seen.text || isComposing) return;
    if (isOwnStep) history.record(seen.text, typed.text);
    edit.current.seen = typed;
    onCommit(typed, seen);
  });
  const takeValue = useEffectEvent((element: HTMLElement) => {
    const { typed, seen, isComposing } = edit.current;
    // Storing what is typed brings a new value with the words of both.
    if (typed.text !== seen.text) return waitsForBlur || commit();
    if (isComposing) return;
    const received = readWords(value, letters);
    if (typed.text !== value) setTextInPlace(element, typed, received);
    edit.current = { typed: received, seen: received, isComposing };
  });
  function changeBack(element: HTMLElement, direction: "undo" | "redo") {
    commit();
    const { typed } = edit.current;
    const text = history[direction](typed.text);
    if (text === typed.text) return;
    edit.current.typed = writeWords(typed, text, writer);
    setTextInPlace(element, typed, edit.current.typed);
    commit(false);
  }
  function endEdit() {
    edit.current.isComposing = false;
    commit();
    history.endStep();
    setEndedEdits((count) => count + 1);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new value and the end of an edit are the occasions
  useLayoutEffect(() => {
    if (field.current) takeValue(field.current);
  }, [value, letters, endedEdits]);
  useLayoutEffect(() => () => commit(), []);
  useLayoutEffect(() => {
    if (!takesFocus || !field.current) return;
    field.current.focus();
    getSelection()?.collapse(field.current, field.current.childNodes.length);
  }, [takesFocus]);

  return (
    // biome-ignore lint/a11y/useSemanticElements: the text is edited where it stands, and grows with its lines
    <span
      ref={field}
      className={cx("board-text", props.className)}
      role="textbox"
      tabIndex={0}
      aria-label={label}
      aria-multiline={multiline}
      aria-readonly={readOnly}
      data-placeholder={label}
      contentEditable={!readOnly && (isPlain ? "plaintext-only" : true)}
      onPaste={(event) => {
        const text = !isPlain && !readOnly && event.clipboardData.getData("text/plain");
        if (!text) return;
        event.preventDefault();
        document.execCommand("insertText", false, text);
      }}
      onInput={({ currentTarget }) => {
        const text = readText(currentTarget);
        edit.current.typed = writeWords(edit.current.typed, text, writer, findCaret(currentTarget));
        if (!waitsForBlur) timer.current ??= setTimeout(commit, COMMIT_DELAY_MS);
      }}
      onCompositionStart={() => {
        edit.current.isComposing = true;
      }}
      onCompositionEnd={() => {
        edit.current.isComposing = false;
        if (!waitsForBlur) endEdit();
      }}
      onFocus={props.onFocus}
      onBlur={endEdit}
      onKeyDown={(event) => {
        if (readOnly || isComposingKey(event)) return;
        const direction = waitsForBlur ? undefined : readHistoryKey(event);
        if (direction) {
          event.preventDefault();
          return changeBack(event.currentTarget, direction);
        }
        if (!waitsForBlur && ["Enter", "Backspace"].includes(event.key)) commit();
        props.onKeyDown?.(event, readText(event.currentTarget));
        if (event.key !== "Enter" || multiline || event.defaultPrevented) return;
        event.preventDefault();
        endEdit();
      }}
    />
  );
}
