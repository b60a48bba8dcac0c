/*
 * Renders the field in a DOM and drives it by input, blur, key and paste events. In the first test
 * `stored` plays the parent: a commit writes it, and a rerender hands it back as `value`, which is
 * how a change of somebody else's comes in too.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { EditableText } from "./EditableText.tsx";

test("Ctrl+Z takes back one's own last change, also after somebody else's, which stays", () => {
  let stored = "Buy oil.";
  const commit = ({ text }: { text: string }) => {
    stored = text;
  };
  const draw = () => <EditableText label="Note" multiline value={stored} onCommit={commit} />;
  const { rerender } = render(draw());
  // Stands for a text arriving from outside: no commit runs, so it never enters the history.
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
    // A commit only sets the variable, so the rerender is what gives the field its new value, as a
    // parent's state would.
    store(stored);
    return note.textContent;
  };

  type("Buy lamp oil.");
  // Leaving the field commits and ends the history step. Without it both inputs, less than a
  // second apart, would be undone together.
  fireEvent.blur(note);
  store("Ada: Buy lamp oil.");
  // Still uncommitted when the first Ctrl+Z comes, which commits it before taking it back. The
  // third finds no step and changes nothing.
  type("Ada: Buy lamp oil. Today.");
  expect([press("z"), press("z"), press("z")]).toEqual([
    "Ada: Buy lamp oil.",
    "Ada: Buy oil.",
    "Ada: Buy oil.",
  ]);
  expect([press("y"), press("y")]).toEqual(["Ada: Buy lamp oil.", "Ada: Buy lamp oil. Today."]);
});

test("where a browser can't edit plain text alone, a text is edited all the same, and a paste brings its words", () => {
  Object.defineProperty(HTMLSpanElement.prototype, "contentEditable", {
    configurable: true,
    // Makes the field's check for "plaintext-only" fail. React sets the attribute and not this
    // property, so rendering doesn't throw.
    set: () => {
      throw new DOMException("Not known here", "SyntaxError");
    },
  });
  const execCommand = vi.fn();
  Object.assign(document, { execCommand });
  onTestFinished(() => {
    Reflect.deleteProperty(HTMLSpanElement.prototype, "contentEditable");
    Reflect.deleteProperty(document, "execCommand");
  });
  render(<EditableText label="Note" value="" onCommit={() => {}} />);
  const note = screen.getByRole("textbox");
  expect(note.getAttribute("contenteditable")).toBe("true");
  // The two answers differ, so the last line passes only if the plain text was asked for.
  const getData = (type: string) => (type === "text/plain" ? "Ebb" : "<b>Ebb</b>");
  fireEvent.paste(note, { clipboardData: { getData } });
  expect(execCommand).toHaveBeenCalledWith("insertText", false, "Ebb");
});
