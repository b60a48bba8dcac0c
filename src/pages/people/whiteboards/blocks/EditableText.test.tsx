import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { EditableText } from "./EditableText.tsx";

test("Ctrl+Z takes back one's own last change, also after somebody else's, which stays", () => {
  let stored = "Buy oil.";
  const commit = ({ text }: { text: string }) => {
    stored = text;
  };
  const draw = () => <EditableText label="Note" multiline value={stored} onCommit={commit} />;
  const { rerender } = render(draw());
  const store = (text: string) => {
    stored = text;
    rerender(draw());
  };
  const note = screen.getByRole("textbox");
  const type = (text: string) => {
    note.textContent = text;
    fireEvent.input(note);
  };
  const press = (key: string) => {
    fireEvent.keyDown(note, { key, ctrlKey: true });
    store(stored);
    return note.textContent;
  };

  type("Buy lamp oil.");
  fireEvent.blur(note);
  store("Ada: Buy lamp oil.");
  type("Ada: Buy lamp oil. Today.");
  expect([press("z"), press("z"), press("z")]).toEqual([
    "Ada: Buy lamp oil.",
    "Ada: Buy oil.",
    "Ada: Buy oil.",
  ]);
  expect([press("y"), press("y")]).toEqual(["Ada: Buy lamp oil.", "Ada: Buy lamp oil. Today."]);
});
