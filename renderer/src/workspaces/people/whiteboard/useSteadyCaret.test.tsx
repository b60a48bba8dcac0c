/*
 * Draws a block and then draws it again with another text, as others' changes would, to see where
 * the caret lands and when typing is handed on. Selection and composition go through events on the
 * field, because the hooks learn of them there.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { newWhiteboardBlock } from "./blocks.ts";
import { WhiteboardBlock } from "./WhiteboardBlock.tsx";

test("the caret stays between its letters while others write before it", () => {
  const block = { ...newWhiteboardBlock("note"), content: "The geese" };
  const show = (content: string) => (
    <WhiteboardBlock
      block={{ ...block, content }}
      fresh={false}
      onWrite={() => undefined}
      onRemove={() => {}}
    />
  );
  const { rerender } = render(show("The geese"));
  const field = screen.getByLabelText<HTMLTextAreaElement>("Block content");
  field.focus();
  field.setSelectionRange(4, 4);
  // The hook moves the place it remembered last, so place 4 has to be reported before the new text
  // is drawn. It then becomes 11, behind "Today: The ".
  fireEvent.select(field);
  rerender(show("Today: The grey geese"));
  expect(field.value.slice(0, field.selectionStart)).toBe("Today: The ");
});

test("others' words wait until an input method has composed a word", () => {
  const block = { ...newWhiteboardBlock("note"), content: "Lamps: " };
  const onWrite = vi.fn();
  const show = (content: string) => (
    <WhiteboardBlock block={{ ...block, content }} fresh={false} onWrite={onWrite} onRemove={() => {}} />
  );
  const { rerender } = render(show("Lamps: "));
  const field = screen.getByLabelText<HTMLTextAreaElement>("Block content");
  fireEvent.compositionStart(field);
  fireEvent.change(field, { target: { value: "Lamps: み" } });
  rerender(show("Today: Lamps: "));
  expect(field.value).toBe("Lamps: み");
  fireEvent.change(field, { target: { value: "Lamps: 港" } });
  expect(onWrite).not.toHaveBeenCalled();
  fireEvent.compositionEnd(field);
  // The block from before the composition is passed as seen, not the one redrawn meanwhile, so
  // that only the composed word counts as typed. The caret is 7 + 1 = 8.
  expect(onWrite).toHaveBeenCalledExactlyOnceWith(
    { ...block, content: "Lamps: 港" },
    { seen: block, caret: 8 },
  );
  // The mock stores nothing, so the field falls back to the block as it was drawn last.
  expect(field.value).toBe("Today: Lamps: ");
});
