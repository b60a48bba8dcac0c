/*
 * Renders the question as a page would and checks what its promise answers, where the focus goes
 * and which events get out. `Page` asks through the hook and hands each answer to a spy, whose
 * calls are then compared with the presses made. Two of the tests add a `Dialog`, to see that
 * Escape or a submit inside doesn't reach what lies around it.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import type { FormEvent } from "react";
import { expect, it, vi } from "vitest";
import { useConfirmDialog } from "./ConfirmDialog.tsx";
import { Dialog } from "./Dialog.tsx";

function Page({ onAnswer }: { onAnswer(yes: boolean): void }) {
  const [confirm, question] = useConfirmDialog();
  return (
    <>
      <button type="button" onClick={async () => onAnswer(await confirm({ title: "Delete the list?" }))}>
        Open
      </button>
      {question}
    </>
  );
}

it("starts on Cancel, answers no to Escape and to a press outside, and gives the focus back", async () => {
  const onAnswer = vi.fn();
  render(<Page onAnswer={onAnswer} />);
  const opener = screen.getByText("Open");
  // Focus starts on Cancel, so in the last round Tab moves on to Delete and Enter presses it: the
  // only yes.
  for (const decide of [
    () => userEvent.keyboard("{Escape}"),
    () => userEvent.click(screen.getByLabelText("Close")),
    () => userEvent.keyboard("{Tab}{Enter}"),
  ]) {
    await userEvent.click(opener);
    expect(document.activeElement?.textContent).toBe("Cancel");
    await decide();
    expect(screen.queryByRole("alertdialog")).toBeNull();
    expect(document.activeElement).toBe(opener);
  }
  expect(onAnswer.mock.calls).toEqual([[false], [false], [true]]);
});

it("takes Escape also after a click on its text, and leaves the dialog around it open", async () => {
  const [onAnswer, onOpenChange] = [vi.fn(), vi.fn()];
  render(
    <Dialog open onOpenChange={onOpenChange} title="Lists">
      <Page onAnswer={onAnswer} />
    </Dialog>,
  );
  await userEvent.click(screen.getByText("Open"));
  // The text can't take the focus, so the click gives it to the panel, from where Escape still
  // bubbles to the handler.
  await userEvent.click(screen.getByText("Delete the list?"));
  await userEvent.keyboard("{Escape}");
  expect(onAnswer.mock.calls).toEqual([[false]]);
  expect(onOpenChange).not.toHaveBeenCalled();
});

// React bubbles events along the component tree, also out of a portal, so the outer form would
// hear this submit if `Dialog` didn't stop it.
it("sends its own form alone, and not the one in which it was opened", async () => {
  const [sendOuter, sendInner] = [vi.fn(), vi.fn((event: FormEvent) => event.preventDefault())];
  render(
    <form onSubmit={sendOuter}>
      <Dialog open onOpenChange={() => {}} title="Unlock">
        <form onSubmit={sendInner}>
          <button type="submit">Open the vault</button>
        </form>
      </Dialog>
    </form>,
  );
  await userEvent.click(screen.getByText("Open the vault"));
  expect([sendInner, sendOuter].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});

it("takes the second click of a double click for no answer", async () => {
  const onAnswer = vi.fn();
  render(<Page onAnswer={onAnswer} />);
  await userEvent.click(screen.getByText("Open"));
  // A `detail` of 2 marks the second click of a double click; both buttons act only below 2.
  fireEvent.click(screen.getByText("Delete"), { detail: 2 });
  fireEvent.click(screen.getByLabelText("Close"), { detail: 2 });
  // Throws if the question is gone, so it checks that neither click closed it.
  screen.getByRole("alertdialog");
  await userEvent.keyboard("{Escape}");
  expect(onAnswer.mock.calls).toEqual([[false]]);
});
