/*
 * Checks what a screen reader is given when the page changes: speakNews puts text into a region of
 * its own, and the tests compare the paragraphs found there. The setup starts it under a fake
 * clock and keeps its stop function and its shadow root for the running test. Each test renders a
 * small component, changes it and lets the clock run before it looks. The news is found in the
 * page itself, so the components pass nothing to speakNews.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  CopyButton,
  Dialog,
  InlineConfirm,
  LoadingState,
  PaneEmptyState,
  PickRow,
  speakNews,
  Toasts,
} from "./index.ts";

let stop: () => void;
let region: ShadowRoot;
/** What was said since the last call. */
const heard = async (afterMs = 300) => {
  // The text is read after `afterMs`; the 6000 ms that follow let it leave the region, so the next
  // call finds only what is new.
  await vi.advanceTimersByTimeAsync(afterMs);
  const said = [...region.querySelectorAll("p")].map(({ textContent }) => textContent);
  await vi.advanceTimersByTimeAsync(6000);
  return said;
};

beforeEach(() => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  // Queries on the document don't enter a shadow root, so the spy catches it as speakNews attaches
  // it; the last result is this test's.
  const shadows = vi.spyOn(Element.prototype, "attachShadow");
  stop = speakNews();
  region = shadows.mock.results.at(-1)?.value;
});
afterEach(() => {
  // Stopped while the clock it was started under is still in place.
  stop();
  vi.useRealTimers();
});

function Chats() {
  const [search, setSearch] = useState("");
  const [names, setNames] = useState(["Rome", "Oslo"]);
  const shown = names.filter((name) => name.includes(search));
  return (
    <>
      <input aria-label="Search" value={search} onChange={({ target }) => setSearch(target.value)} />
      {shown.length === 0 && <PaneEmptyState text={`No chat has “${search}”`} />}
      {shown.map((name) => (
        <InlineConfirm
          key={name}
          aria-label={`Delete ${name}`}
          onConfirm={async () => setNames(names.filter((other) => other !== name))}
        />
      ))}
    </>
  );
}

it("each piece of news is heard once, and nothing while somebody types", async () => {
  render(<Chats />);
  const field = screen.getByLabelText("Search");
  field.focus();
  // None of the three values matches a name, so each shows an empty state. 500 ms after each input
  // the region is still silent, and at 1500 ms after the last one only “xyz” is said.
  for (const value of ["x", "xy", "xyz"]) {
    fireEvent.input(field, { target: { value } });
    expect(await vi.advanceTimersByTimeAsync(500).then(() => region.textContent)).toBe("");
  }
  expect(await heard(1000)).toEqual(["No chat has “xyz”"]);

  fireEvent.input(field, { target: { value: "" } });
  // This news is due 300 ms after the field was emptied, where typing alone still meant silence at
  // 500: what a click brings isn't held back.
  fireEvent.click(screen.getByRole("button", { name: "Delete Rome" }));
  fireEvent.click(screen.getByRole("button", { name: "Confirm" }));
  expect(await heard()).toEqual(["Done: Delete Rome"]);
});

it("toasts, lines of status and changed buttons are read out, and what was there before is not", async () => {
  // React makes several text nodes of this message, which must still be heard as one sentence.
  const first = { id: 1, message: <>Imported {3} chats</> };
  const { rerender } = render(<Toasts items={[first]} onDismiss={() => {}} />);
  expect(await heard()).toEqual(["Imported 3 chats"]);
  rerender(<Toasts items={[first, { id: 2, message: "Saved" }]} onDismiss={() => {}} />);
  expect(await heard()).toEqual(["Saved"]);
  rerender(<Toasts items={[first]} onDismiss={() => {}} />);
  expect(await heard()).toEqual([]);

  vi.stubGlobal("navigator", { clipboard: { writeText: async () => {} } });
  rerender(<CopyButton text="words" copiedMs={5000} />);
  expect(await heard()).toEqual([]);
  fireEvent.click(screen.getByRole("button"));
  // Lets the promise of `writeText` settle and React render before the clock moves on.
  await act(async () => {});
  expect(await heard()).toEqual(["Copied!"]);
  vi.unstubAllGlobals();

  // The 5000 ms of `copiedMs` ran out within the last call's 6000, and the end of “Copied!” is no
  // news.
  expect(await heard()).toEqual([]);

  rerender(<LoadingState />);
  expect(await heard(1000)).toEqual([]);
});

const DialogWithNews = ({ isOpen, news }: { isOpen: boolean; news: string }) => (
  <>
    {isOpen && <Dialog open onOpenChange={() => {}} title="Key" />}
    {news && <p role="status">{news}</p>}
  </>
);

it("news are heard inside of an open dialog, and outside once it has gone", async () => {
  const { rerender } = render(<DialogWithNews isOpen news="" />);
  rerender(<DialogWithNews isOpen news="Not accepted" />);
  expect(await heard()).toEqual(["Not accepted"]);
  // A screen reader may ignore what lies outside a modal dialog, so the region has to move into it
  // and back to the body afterwards.
  expect(screen.getByRole("dialog").contains(region.host)).toBe(true);
  rerender(<DialogWithNews isOpen={false} news="Saved" />);
  expect(await heard(500)).toEqual(["Saved"]);
  expect(region.host.parentElement).toBe(document.body);
});

function Letters({ takesFocus }: { takesFocus: boolean }) {
  const [open, setOpen] = useState("");
  return (
    <>
      <PickRow title="To Ada" current={open === "Ada"} onPick={() => setOpen("Ada")} />
      {open && (
        <h2 tabIndex={-1} ref={(heading) => void (takesFocus && heading?.focus())}>
          Dear {open}
        </h2>
      )}
    </>
  );
}

// A heading that takes the focus is read out by the screen reader itself, so saying it again would
// double it.
it.each([
  [false, ["To Ada is open"]],
  [true, []],
])("what a row opens beside its list is heard, unless it takes the focus: %s", async (takesFocus, said) => {
  render(<Letters takesFocus={takesFocus} />);
  const row = screen.getByRole("button");
  row.focus();
  fireEvent.click(row);
  expect(await heard(600)).toEqual(said);
});

const Talk = ({ answer, isWriting = false }: { answer?: string; isWriting?: boolean }) => (
  <section role="log">
    <p>Earlier</p>
    <p aria-live="off">Why?</p>
    {answer && (
      <article aria-busy={isWriting} aria-label="Answer">
        {answer.split(" ").map((word) => (
          <b key={word}>{word} </b>
        ))}
        <footer aria-live="off">$0.01</footer>
      </article>
    )}
  </section>
);

it("a conversation's new entries are heard once each, when they are finished", async () => {
  const { rerender } = render(<Talk />);
  for (const answer of ["It", "It rains"]) {
    // While `aria-busy` is true the growing answer stays unsaid; once it is false the whole text
    // comes at once, without the footer, whose `aria-live` is off.
    rerender(<Talk answer={answer} isWriting />);
    expect(await heard()).toEqual([]);
  }
  rerender(<Talk answer="It rains today" />);
  expect(await heard()).toEqual(["It rains today"]);
  // No screen reader says it by itself as well.
  for (const part of screen.getByRole("log").children) expect(part.getAttribute("aria-live")).toBe("off");
});

it("an answer is heard in its language, once the typing rests", async () => {
  const { rerender } = render(<section role="log" />);
  expect(await heard()).toEqual([]);
  rerender(
    <section role="log">
      <p lang="de">Es regnet</p>
    </section>,
  );
  // An input event anywhere counts as typing: silence at 500 ms, the answer by 1300. The paragraph
  // is read directly because `heard` returns only text, not the `lang` that picks the voice.
  fireEvent.input(document.body);
  await vi.advanceTimersByTimeAsync(500);
  expect(region.textContent).toBe("");
  await vi.advanceTimersByTimeAsync(800);
  expect(region.querySelector("p")?.lang).toBe("de");
});
