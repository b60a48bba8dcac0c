/*
 * Works the controls with clicks, keys and drops, then checks what the page shows, which callbacks
 * ran and where the focus stands. Tests that call `keepFocusNear()` start it before the focused
 * control vanishes or is disabled, and run the function it returns to stop it again. Small
 * components such as `Notes` and `Reviews` remove or swap their own buttons to bring such moments
 * about. Where the pace matters, key delays or fake timers set it.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { type ReactNode, type SyntheticEvent, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import {
  Button,
  type Column,
  CopyButton,
  DataTable,
  FileDrop,
  InlineConfirm,
  keepFocusNear,
  Popover,
  setFirstPopoversUpLater,
  useConfirmDialog,
} from "./index.ts";

it("DataTable sorts numbers largest first and texts from A, with missing values last either way", async () => {
  // The values tell the right order from a plain comparison of characters, which would put "b10"
  // before "b2" and 9 above 10. The row "a" has no cost and must stay last in both directions.
  const rows = [{ name: "b10", cost: 9 }, { name: "a" }, { name: "b2", cost: 10 }];
  const columns: Column<(typeof rows)[number]>[] = [
    {
      key: "name",
      header: "Name",
      cell: (row) => <i data-testid="name">{row.name}</i>,
      sortValue: (row) => row.name,
    },
    { key: "cost", header: "Cost", cell: (row) => row.cost, sortValue: (row) => row.cost, numeric: true },
  ];
  render(<DataTable label="Costs" columns={columns} rows={rows} rowKey={(row) => row.name} />);
  // The steps build on each other: the second click on Cost reverses the first, and the click on
  // Name starts afresh with that column's own first direction.
  for (const [header, direction, order] of [
    ["Cost", "descending", "b2 b10 a"],
    ["Cost", "ascending", "b10 b2 a"],
    ["Name", "ascending", "a b2 b10"],
  ] as const) {
    await userEvent.click(screen.getByRole("button", { name: header }));
    expect(screen.getByRole("columnheader", { name: header }).getAttribute("aria-sort")).toBe(direction);
    expect(
      screen
        .getAllByTestId("name")
        .map((cell) => cell.textContent)
        .join(" "),
    ).toBe(order);
  }
});

it("InlineConfirm acts only on the second step, and the focus follows", async () => {
  const onConfirm = vi.fn();
  render(<InlineConfirm onConfirm={onConfirm} />);
  await userEvent.click(screen.getByText("Delete"));
  expect(document.activeElement?.textContent).toBe("Cancel");
  // A `detail` of 2 marks the second click of a double click. Whoever double-clicks Delete may hit
  // Confirm with it, so it must not count.
  fireEvent.click(screen.getByText("Confirm"), { detail: 2 });
  await userEvent.keyboard("{Escape}");
  expect(document.activeElement?.textContent).toBe("Delete");
  expect(onConfirm).not.toHaveBeenCalled();

  // Enter opens the question again with the focus on Cancel, and Shift+Tab steps back to Confirm,
  // which stands before it.
  await userEvent.keyboard("{Enter}{Shift>}{Tab}{/Shift}{Enter}");
  expect(onConfirm).toHaveBeenCalledOnce();
  await screen.findByText("Delete");
});

const SaveRow = ({ busy, press }: { busy?: string; press(event: SyntheticEvent): void }) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: as a row of a list that can be clicked
  // biome-ignore lint/a11y/useKeyWithClickEvents: as above
  <div onClick={press}>
    <form onSubmit={press}>
      <Button type="submit" busy={busy} disabled={Boolean(busy)} onClick={press}>
        Save
      </Button>
    </form>
  </div>
);

it("a busy button keeps the focus and ignores presses, for its form and its row as well", () => {
  const press = vi.fn((event: { preventDefault(): void }) => event.preventDefault());
  // `press` hangs on the button, its form and the row around them, so one mock notices a press
  // that gets through to any of the three.
  const { rerender } = render(<SaveRow press={press} />);
  screen.getByRole("button").focus();
  rerender(<SaveRow busy="Saving…" press={press} />);
  const button = screen.getByRole("button", { name: "Saving…", busy: true });
  fireEvent.click(button);
  expect(press).not.toHaveBeenCalled();
  expect(document.activeElement).toBe(button);
  // The same click must work once the save is over, which shows that being busy was what held it
  // back.
  rerender(<SaveRow press={press} />);
  fireEvent.click(button);
  expect(press).toHaveBeenCalled();
});

it("CopyButton says copied only when the clipboard took the text", async () => {
  // `setup` puts a stub clipboard on `navigator`, so it has to run before the spy is set; the stub
  // also lets the end of the test read the copied text back.
  const user = userEvent.setup();
  render(<CopyButton text="a key" />);
  const write = vi.spyOn(navigator.clipboard, "writeText").mockRejectedValueOnce(new Error("Not allowed"));
  await user.click(screen.getByText("Copy"));
  expect(screen.queryByText("Copied!")).toBeNull();
  write.mockRestore();
  await user.click(screen.getByText("Copy"));
  await screen.findByText("Copied!");
  expect(await navigator.clipboard.readText()).toBe("a key");
});

it("FileDrop takes the first of several dropped files, and none while disabled", () => {
  const onFile = vi.fn();
  const files = [new File([], "one.json"), new File([], "two.json")];
  const { rerender } = render(<FileDrop title="Drop here" onFile={onFile} />);
  fireEvent.drop(screen.getByText("Drop here"), { dataTransfer: { files } });
  rerender(<FileDrop title="Drop here" onFile={onFile} disabled />);
  fireEvent.drop(screen.getByText("Drop here"), { dataTransfer: { files } });
  // The list of all calls covers both rules: a second file or a drop while disabled would add a
  // name.
  expect(onFile.mock.calls.map(([taken]) => taken.name)).toEqual(["one.json"]);
});

function Notes() {
  const [names, setNames] = useState(["a", "b", "c"]);
  const [isOpen, setOpen] = useState(false);
  const [confirm, question] = useConfirmDialog();
  const remove = async (name: string) => {
    // "c" goes at once and the others only after the dialog, so the focus is tested both with and
    // without a dialog that closes in between.
    if (name === "c" || (await confirm({ title: "Sure?" })))
      setNames(names.filter((other) => other !== name));
  };
  return (
    <main>
      <button type="button">Other</button>
      {isOpen ? (
        <input aria-label="Words" />
      ) : (
        <button type="button" onClick={() => setOpen(true)}>
          Open
        </button>
      )}
      <ul>
        {names.map((name) => (
          <li key={name}>
            <button type="button" onClick={() => void remove(name)}>{`Remove ${name}`}</button>
          </li>
        ))}
      </ul>
      {question}
    </main>
  );
}

it("who writes in a field that somebody else removes presses nothing with the next words", async () => {
  const stop = keepFocusNear();
  const onPress = vi.fn();
  const renderWith = (first?: ReactNode) => (
    <main>
      {first}
      <button type="button" onClick={onPress}>
        Next
      </button>
    </main>
  );
  const { rerender } = render(renderWith(<input aria-label="Words" />));
  await userEvent.type(screen.getByLabelText("Words"), "I write");
  rerender(renderWith());
  const user = userEvent.setup({ delay: 50 });
  // A space presses the button that has the focus. These ten keys, 50 ms apart, hold three spaces,
  // so a focus that moved to Next amid the typing could set off `onPress`.
  await user.keyboard(" on and on");
  expect(onPress).not.toHaveBeenCalled();
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText("Next")));
  stop();
});

it("the focus goes to what takes the place of a control that vanishes", async () => {
  const stop = keepFocusNear();
  render(<Notes />);
  const press = (name: string) => userEvent.click(screen.getByRole("button", { name }));
  const expectFocus = (name: string) =>
    waitFor(() => expect(document.activeElement).toBe(screen.getByText(name)));
  await press("Remove a");
  // This button belongs to the dialog; `Notes` gives it only a title, so the label is the dialog's
  // default.
  await press("Delete");
  await expectFocus("Remove b");
  await press("Remove c");
  // No row follows "c", so the focus goes to the one before it.
  await expectFocus("Remove b");
  await press("Open");
  await waitFor(() => expect(document.activeElement).toBe(screen.getByLabelText("Words")));
  stop();
});

function Reviews() {
  const [names, setNames] = useState(["a", "b", "c"]);
  return names.map((name) => (
    <button key={name} type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
      Approve {name}
    </button>
  ));
}

it("Enter that is held down presses only the control on which it began", async () => {
  onTestFinished(keepFocusNear());
  render(<Reviews />);
  screen.getByText("Approve a").focus();
  // Sends twelve Enter keydowns, 30 ms apart, before the release. The first removes "a" and the
  // focus moves on to "b"; if the repeats counted there, "b" and "c" would go as well.
  await userEvent.setup({ delay: 30 }).keyboard("{Enter>12/}");
  expect(screen.getAllByRole("button").map(({ textContent }) => textContent)).toEqual([
    "Approve b",
    "Approve c",
  ]);
  expect(document.activeElement).toBe(screen.getByText("Approve b"));
});

it("who presses again while a save takes a second presses nothing else", async () => {
  // The fake clock comes first, so that timers set from here on follow the steps below.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(keepFocusNear());
  const renderRows = (isSaving: boolean) => (
    <main>
      <button type="button" disabled={isSaving}>
        Share the first
      </button>
      <button type="button">Share the second</button>
    </main>
  );
  const { rerender } = render(renderRows(false));
  const pressed = screen.getByText("Share the first");
  pressed.focus();
  // Browsers take the focus from a control that is disabled.
  pressed.blur();
  rerender(renderRows(true));
  await vi.advanceTimersByTimeAsync(1_200);
  // After 1.2 seconds the focus still waits on the body. Had it moved to the second button,
  // another Enter would share the wrong row.
  expect(document.activeElement).toBe(document.body);
  rerender(renderRows(false));
  await vi.advanceTimersByTimeAsync(100);
  expect(document.activeElement).toBe(pressed);
});

it("a button keeps the focus when its popover is set up after the first screen", async () => {
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  // This root is rendered outside `act`, so that React does its later work on its own schedule, as
  // on a real page.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", false);
  onTestFinished(() => {
    root.unmount();
    page.remove();
    vi.unstubAllGlobals();
  });
  setFirstPopoversUpLater();
  // `flushSync` puts the first render into the DOM at once, so the plain button can be found and
  // focused before it is replaced.
  flushSync(() =>
    root.render(
      <Popover
        open={false}
        onOpenChange={() => {}}
        label="Limits"
        trigger={<button type="button">Open</button>}
      >
        None
      </Popover>,
    ),
  );
  const plain = screen.getByRole("button", { name: "Open" });
  plain.focus();
  // The set-up swaps the button for a new element of the same name, and the focus has to be on
  // that one by the time the old one is gone.
  await waitFor(() => expect(plain.isConnected).toBe(false));
  expect(document.activeElement).toBe(screen.getByRole("button", { name: "Open" }));
});
