/** Files: what is asked before something is added, removed or shared, and what is sent then. */

import { render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../../dev/answers.ts";
import { type Answers, createFakeBridge } from "../../../dev/fakeBridge.ts";
import FilesWorkspace from "./index.tsx";
import { shortenPath } from "./path.ts";
import type { ShareDetails, Transfer } from "./shareTexts.ts";
import { mergeTransferProgress } from "./transfers.ts";

/**
 * Drives the whole workspace against a fake bridge, and calls a few plain functions directly.
 * `open` lays a test's own answers over the sample ones, so a test names only the calls that it
 * changes, then renders and hands back the simulated user, the trace spy and `sent`, which gives
 * the payloads that went to a named call. A test that comes to a confirmation sets
 * `answerQuestions` before the click that raises it.
 */
const open = (answers: Answers = {}) => {
  const fake = createFakeBridge({ ...sampleAnswers(), ...answers });
  // The bridge has to be in place before the render, so that the components find it from their
  // first load on.
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const onTrace = vi.fn();
  render(<FilesWorkspace onTrace={onTrace} />);
  const { sent } = fake;
  return { fake, user: userEvent.setup(), onTrace, sent };
};
// Without this, a test that did not call `open` would run on the fake of the one before it.
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

test("a long path is known by its last three parts", () => {
  // The second path splits into five parts, the first of them empty because of the leading slash,
  // and keeps the last three. "C:\work\app" has just three and stays as it is, backslashes
  // included; with four, the rest is joined by slashes.
  const cases = [
    ["", ""],
    ["/home/user/code/app", "…/user/code/app"],
    ["C:\\work\\app", "C:\\work\\app"],
    ["C:\\home\\work\\app", "…/home/work/app"],
  ] as const;
  for (const [path, shown] of cases) expect(shortenPath(path)).toBe(shown);
});

test("a cancelled picker adds nothing, and a refused question removes nothing", async () => {
  answerQuestions(() => false);
  const { user, sent } = open({ "files.choosePath": ({ sourceType }) => ({ canceled: true, sourceType }) });
  // The entries must have loaded, or there would be no "Remove" button to press.
  await screen.findByText("2 files or folders added");
  await user.click(screen.getAllByRole("button", { name: "Choose a file" })[0] as HTMLElement);
  await user.click(screen.getAllByRole("button", { name: "Remove" })[0] as HTMLElement);
  // The two leave by different ways: the cancelled pick ends inside `run` before anything is
  // added, the refused question returns before `run` is called.
  expect(sent("files.addToIndex")).toEqual([]);
  expect(sent("files.removeFromIndex")).toEqual([]);
  // `queryByText` gives null where `getByText` would throw, so it can show that something is
  // absent.
  expect(screen.queryByText(/^Added file/)).toBeNull();
});

test("an answer whose question was closed is dropped, and its trace too", async () => {
  // Replaced by each question that reaches the bridge, so the test decides when that question is
  // answered.
  let answer: () => void = () => {};
  const ask = sampleAnswers()["retrieval.ask"];
  const { user, onTrace } = open({
    "retrieval.ask": async (payload) => {
      // Holds the sample answer back until `answer` is called. Each question makes a promise of
      // its own and needs a call of its own.
      await new Promise<void>((resolve) => {
        answer = resolve;
      });
      return ask?.(payload) as never;
    },
  });
  const [first, second] = await screen.findAllByRole("button", { name: "Ask about this" });
  await user.click(first as HTMLElement);
  await user.type(screen.getByPlaceholderText("Ask a question about this…"), "How far?{Enter}");
  // Opening the second file's question closes the first while its answer is still held back.
  await user.click(second as HTMLElement);
  answer();
  // An absence can't be waited for, so the late answer gets a moment in which it could wrongly
  // show.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(screen.queryByText(/^Joists 75/)).toBeNull();
  expect(onTrace).not.toHaveBeenCalled();

  // The same question is now left open and does show its answer and trace, which proves that the
  // first was dropped and not merely never delivered.
  await user.type(screen.getByPlaceholderText("Ask a question about this…"), "How far?{Enter}");
  answer();
  expect(await screen.findByText(/^Joists 75/)).toBeTruthy();
  expect(onTrace.mock.calls[0]?.[0].trace[0].detail).toBe(
    "2 local sources matched — nothing left this device",
  );
});

test("the added paths and the shares tell the same of the index, whichever of them changed it", async () => {
  answerQuestions(() => true);
  const { user } = open();
  await user.click(await screen.findByRole("button", { name: /^summer-school/ }));
  const remember = await screen.findByRole("switch", { name: "Add to Memory" });
  await user.click(remember);
  // The two sample entries and the folder of the share make three.
  await screen.findByText("3 files or folders added");
  // The last "Remove" is taken as the one of the entry that was just added.
  await user.click(screen.getAllByRole("button", { name: "Remove" }).at(-1) as HTMLElement);
  // This asks the very element found before, so the switch must follow the index in place; one
  // built anew would leave this element at "true".
  await waitFor(() => expect(remember.getAttribute("aria-checked")).toBe("false"));
});

test("a share is for one's own devices, and for nobody else yet", async () => {
  const { user, sent } = open();
  await user.click(await screen.findByRole("button", { name: "New share" }));
  // The search is kept within the form, because the page has a "Choose a folder" button of its
  // own.
  const form = within(screen.getByRole("form", { name: "New share" }));
  await user.click(form.getByRole("button", { name: "Choose a folder" }));
  // Sync is on to begin with: this click turns it off, which blocks the form, and the same click
  // further down turns it on again.
  await user.click(form.getByLabelText(/^Keep this in sync/));
  // `getByText` throws when it finds nothing, so the line is a check without `expect`.
  form.getByText("Sharing with other people is not possible yet.");
  expect((form.getByRole("button", { name: "Create share" }) as HTMLButtonElement).disabled).toBe(true);
  await user.click(form.getByLabelText(/^Keep this in sync/));
  await user.click(form.getByRole("button", { name: "Create share" }));
  const path = "/home/mara/projects/summer-school";
  // The whole list is compared, so a second request would fail here as well. The handle is the
  // value of OWN_DEVICES_HANDLE.
  expect(sent("files.createShare")).toEqual([{ path, withHandle: "@my-devices", readOnly: false }]);
});

test("what is missing on another device all of a sudden is deleted here only when the user says so", async () => {
  const { user, sent } = open();
  // The row is found by the text that `audience` gives to a share with 214 missing files.
  await user.click(await screen.findByRole("button", { name: /Asks before it deletes 214 files/ }));
  await screen.findByText(/214 files of this are missing on laptop all of a sudden/);
  await user.click(screen.getByRole("button", { name: "Keep and send back" }));
  // "Keep" must send `remove: false`: the answer goes out, but asks for no deletion.
  expect(sent("files.answerMissing")).toEqual([{ shareId: "s2", remove: false }]);
});

test("the copy of what a computer shared that is gone can be taken off the list", async () => {
  answerQuestions(() => true);
  const share = { shareId: "s2", name: "summer-school", memberCount: 0, from: "old laptop" } as const;
  const state = { planeBadge: "private-synced", syncState: "offline", folderSync: true } as const;
  // The sample details fill in what this test does not care about. `share` and `state` are laid
  // over them below, so that the list and the detail tell the same.
  const details = await sampleAnswers()["files.getShare"]?.({ shareId: "s2" });
  const { user, sent } = open({
    "files.listShares": () => ({ shares: [{ ...share, ...state }] }),
    "files.getShare": () => ({ ...(details as ShareDetails), ...share, ...state }),
  });
  await user.click(await screen.findByRole("button", { name: /From old laptop, which is not connected/ }));
  await user.click(await screen.findByRole("button", { name: "Take off the list" }));
  // The request goes out only after the question has been answered, hence the wait.
  await waitFor(() => expect(sent("files.removeShare")).toEqual([{ shareId: "s2" }]));
});

test("progress moves a known transfer on and begins an unknown one", () => {
  const known: Transfer = {
    transferId: "t1",
    shareId: "s1",
    name: "plan.pdf",
    direction: "upload",
    bytesTransferred: 1,
    bytesTotal: 9,
    route: "direct",
    peerLabel: "@jonas",
  };
  // With neither a transfer id nor a route, the event can be matched only by share and direction.
  const event = { shareId: "s1", bytesTransferred: 5, bytesTotal: 9 };
  // The upload matches and moves from 1 to 5 bytes. Its route turns from "direct" to "unknown",
  // because the event's route counts, not the last known one.
  expect(mergeTransferProgress([known], { ...event, direction: "upload" })).toEqual([
    { ...known, bytesTransferred: 5, route: "unknown" },
  ]);
  const [begun, ...others] = mergeTransferProgress([known], { ...event, direction: "download" });
  expect(begun).toMatchObject({
    transferId: "s1",
    name: "Transfer",
    peerLabel: "Another device",
    route: "unknown",
  });
  expect(others).toEqual([known]);
  // Another file of the same share.
  const second = { ...event, direction: "upload", transferId: "t2", name: "b.pdf" } as const;
  // Once an event has a transfer id, only that id is compared, so "t2" does not overwrite "t1"
  // although share and direction are equal.
  expect(mergeTransferProgress([known], second)).toMatchObject([{ transferId: "t2", name: "b.pdf" }, known]);
});

test("a share whose copy is not whole says so on both devices, and one that is open to nobody waits for none", async () => {
  const share = {
    memberCount: 1,
    planeBadge: "private-synced",
    folderSync: true,
    syncState: "incomplete",
  } as const;
  // One state, three readings: sent to a member, received from "desk", and a synced folder with no
  // members, which gives a count instead of "Waiting for your other devices".
  const { user } = open({
    "files.listShares": () => ({
      shares: [
        { ...share, shareId: "s1", name: "Sent" },
        { ...share, shareId: "b", name: "Received", from: "desk" },
        { ...share, shareId: "c", name: "Ended", memberCount: 0, syncState: "offline" },
      ],
    }),
  });
  await screen.findByText(/Only partly copied to your other devices/);
  await screen.findByText(/From desk, only partly copied/);
  await screen.findByText("0 people");
  await user.click(screen.getByRole("button", { name: /^Sent/ }));
  await screen.findByText(
    /^2 files or folders stay on this computer: id_card-surveyor\.jpg, opening-talk\.key\./,
  );
});
