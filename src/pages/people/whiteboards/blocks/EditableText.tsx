/**
 * A plain text that is edited in place. While it has the focus its content is the user's alone: another person's
 * change neither replaces it nor moves the caret. It is stored when it loses the focus, if it has changed.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { cx } from "#ui/index.ts";

export interface EditableTextProps {
  label: string;
  value: string;
  onCommit(text: string): void;
  /** Enter starts a new line; otherwise it ends the edit. */
  multiline?: boolean;
  readOnly?: boolean;
  takesFocus?: boolean;
  onKeyDown?(event: KeyboardEvent, text: string): void;
  className?: string;
}

/** Browsers keep one line break after the last line of an editable element. */
// biome-ignore lint/performance/useDomNodeTextContent: only the rendered text has the line breaks
const readText = (element: HTMLElement) => (element.innerText ?? element.textContent).replace(/\n$/, "");

export function EditableText({
  label,
  value,
  onCommit,
  multiline = false,
  readOnly = false,
  takesFocus,
  ...props
}: EditableTextProps) {
  const field = useRef<HTMLSpanElement>(null);
  const [textAtFocus, setTextAtFocus] = useState<string>();

  useLayoutEffect(() => {
    if (field.current && textAtFocus === undefined && field.current.textContent !== value)
      field.current.textContent = value;
  }, [value, textAtFocus]);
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
      contentEditable={!readOnly && "plaintext-only"}
      onFocus={({ currentTarget }) => setTextAtFocus(readText(currentTarget))}
      onBlur={({ currentTarget }) => {
        if (readText(currentTarget) !== textAtFocus) onCommit(readText(currentTarget));
        setTextAtFocus(undefined);
      }}
      onKeyDown={(event) => {
        if (readOnly || event.nativeEvent.isComposing) return;
        props.onKeyDown?.(event, readText(event.currentTarget));
        if (event.key !== "Enter" || multiline || event.defaultPrevented) return;
        event.preventDefault();
        event.currentTarget.blur();
      }}
    />
  );
}
