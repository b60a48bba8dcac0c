/*
 * Types a question into AiBlock letter by letter, merges each change into a block as it comes, and
 * then merges the whole record a second time. The prompt must still read "When", neither doubled
 * nor cut.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { mergeChange, type WhiteboardBlock } from "#common/people/whiteboards.ts";
import { AiBlock } from "./AiBlock.tsx";

test("a question stands there once, also when its letters are sent again after a break", () => {
  let block: WhiteboardBlock = { id: "question", type: "ai", prompt: "" };
  const changes: Parameters<typeof mergeChange>[1][] = [];
  const onChange = (fields: object, base: Record<string, unknown> = {}) => {
    const change = {
      type: "object_update",
      object_id: block.id,
      data: { ...block, ...fields },
      base,
    } as const;
    changes.push(change);
    block = mergeChange(block, change);
  };
  const unused = { isReadOnly: false, onDelete: () => {}, ask: async () => "" };
  // Rendered only once, so while typing the field goes on from its own draft and not from the
  // merged block.
  render(<AiBlock block={block} onChange={onChange} {...unused} />);
  const field = screen.getByLabelText("Question");
  fireEvent.focus(field);
  for (const value of ["W", "Wh", "Whe", "When"]) fireEvent.change(field, { target: { value } });
  expect(changes.reduce(mergeChange, block).prompt).toBe("When");
});
