import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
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
  fireEvent.select(field);
  rerender(show("Today: The grey geese"));
  expect(field.value.slice(0, field.selectionStart)).toBe("Today: The ");
});
