/** The history is searched once the user pauses, and what was asked earlier never overwrites what was asked last. */

import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../../dev/answers.ts";
import { createFakeBridge, type FakeBridge } from "../../../dev/fakeBridge.ts";
import { Questions } from "../../app/Questions.tsx";
import { AccountChanges, Projects } from "../../app/shellState.ts";
import type { Project } from "../../lib/bridge/index.ts";
import { takeContinued } from "../../lib/chatDraft.ts";
import MemoryWorkspace from "./index.tsx";
import { formatHistoryRowTime, placeLabel } from "./texts.ts";

/**
 * Shared by all the tests and not reset between them, so a check on its calls may also see those
 * of an earlier test.
 */
const onNavigate = vi.fn();
let fake: FakeBridge;
// A new fake for each test keeps overridden answers and the record of sent requests from reaching
// the next one.
beforeEach(() => {
  fake = createFakeBridge(sampleAnswers());
  // The window's code finds the bridge under this global name, so it has to stand there before
  // anything is rendered.
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
});
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
  // Also covers a test that fails while its timers are still faked, which would otherwise stall
  // the ones after it.
  vi.useRealTimers();
});
/**
 * Reads the titles from the page in the order shown, so the checks cover the order as well as the
 * number of rows.
 */
const rows = () =>
  [...document.querySelectorAll(".memory-list .pick-row strong")].map((row) => row.textContent);

// Each change starts the wait again, and the search goes out when 180 ms have passed without one.
// The steps of 179 ms stay just below that limit, so a wait that was not restarted would show as
// an early request.
test("one search after the last key, within the filters, and the tools stay to choose from", async () => {
  // Keys without a pause, so that a busy machine does not make two searches of them.
  const user = userEvent.setup({ delay: null });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  // The first conversation must have opened while timers are still real, so that only the wait for
  // the search runs on the faked ones.
  await screen.findByRole("heading", { name: "Strengthen or replace the floor" });

  vi.useFakeTimers();
  const search = screen.getByLabelText("Search conversation history");
  // The changes fall at 179, 358 and 537 ms, each 1 ms before the wait of the one before it would
  // be over.
  for (const value of ["flo", "floo", "floor"]) {
    vi.advanceTimersByTime(179);
    fireEvent.change(search, { target: { value } });
  }
  vi.advanceTimersByTime(179);
  // Picked at 716 ms, while the wait for “floor” is still running, so that the text and the tool
  // must go out together.
  fireEvent.click(screen.getByRole("button", { name: "cli" }));
  vi.advanceTimersByTime(179);
  // At 895 ms, 179 after the last change, nothing may have been sent.
  expect(fake.sent("history.search")).toEqual([]);
  // The 180th millisecond after the click on the tool.
  vi.advanceTimersByTime(1);
  // Real time has to be back before waitFor, which needs it to look again and again.
  vi.useRealTimers();
  // One request with the last text and the tool. The source and the date are not set, and are
  // absent rather than sent empty.
  expect(fake.sent("history.search")).toEqual([{ limit: 50, tool: "cli", query: "floor" }]);
  await waitFor(() => expect(rows()).toEqual(["Survey tables to CSV"]));
  // The result holds one tool, yet the other stays on offer; otherwise a chosen filter could not
  // be changed for another.
  expect(screen.getByRole("button", { name: "Corvane Desktop" })).toBeTruthy();

  await user.selectOptions(screen.getByLabelText("Filter by date"), "Last 7 days");
  expect(await screen.findByText("No conversations found")).toBeTruthy();
  // The label follows from the filters that are set, and the disabled state from a total of 0.
  expect(screen.getByRole("button", { name: "Export all" })).toHaveProperty("disabled", true);
  // “All” clears the tool and nothing else. The search and the date still narrow the list, so the
  // button keeps its longer label.
  fireEvent.click(screen.getByRole("button", { name: "All" }));
  expect(screen.getByRole("button", { name: "Export all" })).toBeTruthy();
});

// With 120 conversations and 50 to a page, the list grows from 50 to 100 to 120, while the figure
// says 120 from the start.
test("the list goes on to its end, and its figure is that of the whole history", async () => {
  // The timestamps fall from 1000 to 881, so the array is already ordered from newest to oldest,
  // as the pages hand it out.
  const conversations = Array.from({ length: 120 }, (_, at) => ({
    ...{ id: `c${at}`, title: `Chat ${at}`, timestamp: 1_000 - at, messageCount: 2 },
    ...{ tool: "chatgpt", source: "local", scope: "private", tier: "draft", excerpt: "" },
  }));
  fake.answer({
    "history.list": ({ limit = 0, after }) => {
      // Starts behind the row that the request names as its last: after c49 the page begins at
      // index 50. Without one it begins at 0.
      const start = after ? conversations.findIndex(({ id }) => id === after.id) + 1 : 0;
      return { conversations: conversations.slice(start, start + limit), total: 120, tools: ["chatgpt"] };
    },
  });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  expect(await screen.findByText("120")).toBeTruthy();
  // The second click brings only the remaining 20, so a page that isn't full is covered too.
  for (const count of [100, 120]) {
    await userEvent.click(screen.getByRole("button", { name: "Load more" }));
    await waitFor(() => expect(rows()).toHaveLength(count));
  }
  expect(rows().at(-1)).toBe("Chat 119");
  // The button goes once the rows reach the total.
  expect(screen.queryByRole("button", { name: "Load more" })).toBeNull();
  // Three requests have been sent by now, one for each page. The change makes the list load again
  // to the same depth, which takes three more and gives 6.
  fake.emit("history.changed", {});
  await waitFor(() => expect(fake.sent("history.list")).toHaveLength(6));
  // Somebody who has scrolled far down must not be thrown back to the first 50 by a change in the
  // background.
  expect(rows()).toHaveLength(120);
});

// The conversation that opens first is held back while another is picked and shown. Its answer
// then arrives last and must be dropped.
test("a slow answer does not show under another conversation's name", async () => {
  const user = userEvent.setup();
  // Does nothing until the fake below puts the waiting promise's resolve function here.
  let answerFirst = () => {};
  const { "history.get": get } = sampleAnswers();
  fake.answer({
    "history.get": async (asked) => {
      // Only h1, the one that opens by itself, waits; the others are answered at once.
      if (asked.id === "h1") await new Promise<void>((resolve) => (answerFirst = resolve));
      return get?.(asked) as never;
    },
  });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  await user.click(await screen.findByRole("button", { name: /^Survey tables/ }));
  await screen.findByRole("heading", { name: "Survey tables to CSV" });
  answerFirst();
  // That something does not happen can't be waited for, so the late answer gets 10 ms in which it
  // could do its harm.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(screen.getByRole("heading", { level: 2 }).textContent).toBe("Survey tables to CSV");
});

// Covers both ways out of a failed reading: picking another conversation clears the error, and
// trying again repeats the reading that failed.
test("a conversation that could not be read mars no other one, and “Try again” reads it", async () => {
  const { "history.get": get } = sampleAnswers();
  // Stands for a service that is down for h1 alone, until it is set to false.
  let isAway = true;
  fake.answer({
    "history.get": (asked) => {
      if (isAway && asked.id === "h1") throw new Error("The local service is not running.");
      return get?.(asked) as never;
    },
  });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  // The alert comes without a click, since h1 is opened as the page loads.
  await screen.findByRole("alert");
  await userEvent.click(screen.getByRole("button", { name: /^Survey tables/ }));
  await screen.findByRole("heading", { name: "Survey tables to CSV" });
  expect(screen.queryByRole("alert")).toBeNull();

  // Going back to h1 must ask for it again and fail again, so that there is something to try anew.
  await userEvent.click(screen.getByRole("button", { name: /^Strengthen or replace/ }));
  const again = await screen.findByRole("button", { name: "Try again" });
  // Has to change before the click, because the fake looks at it when the request comes in.
  isAway = false;
  await userEvent.click(again);
  await screen.findByRole("heading", { name: "Strengthen or replace the floor" });
});

// Both rows get the same scope, “private”, and differ in the id alone. The prefix “account:” is
// what makes the header leave the readers out.
test.each([
  ["a conversation of this computer", "claude:barn", true],
  // It may have been promoted to a team there.
  ["no conversation of the account", "account:barn", false],
])("%s is said to be only for its user", async (_, id, isSaid) => {
  const { "history.get": get } = sampleAnswers();
  fake.answer({
    "history.get": async (asked) => {
      const reply = (await get?.(asked)) as { conversation: object };
      // The sample answer is kept except for the id and the scope, so the 4 messages that are
      // looked for below come from the sample.
      return { ...reply, conversation: { ...reply.conversation, id, scope: "private" } } as never;
    },
  });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  const note = await screen.findByText(/ · 4 messages/);
  expect(note.textContent?.includes("only for you")).toBe(isSaid);
});

// The hint needs two things at once: no messages, and the exact title that the page compares with.
test("a conversation that is encrypted end to end says where it opens", async () => {
  const { "history.get": get } = sampleAnswers();
  fake.answer({
    "history.get": async (asked) => {
      const reply = (await get?.(asked)) as { conversation: object };
      // The title is written out here instead of being imported, so a change to the shared
      // constant alone would make this fail.
      const sealed = { id: "account:barn", title: "Private conversation", messages: [] };
      return { ...reply, conversation: { ...reply.conversation, ...sealed } } as never;
    },
  });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  await screen.findByText(/ is not available locally .* open it in the web app, with your passphrase\.$/);
});

// The header must take the title from the context. The second check makes sure that the page sends
// no request for projects of its own.
test("a conversation names its project as the window knows it, and asks for no newer choice than the window shows", async () => {
  const { "history.get": get } = sampleAnswers();
  fake.answer({
    "history.get": async (asked) => {
      const reply = (await get?.(asked)) as { conversation: object };
      // Matches the id of the project that is provided below; the sample is otherwise left as it
      // is.
      return { ...reply, conversation: { ...reply.conversation, projectId: "barn" } } as never;
    },
  });
  render(
    <Projects value={[{ id: "barn", title: "Barn" } as Project]}>
      <MemoryWorkspace onNavigate={onNavigate} />
    </Projects>,
  );
  await screen.findByText(/ · project Barn$/);
  expect(fake.sent("projects.list")).toEqual([]);
});

// Showing the conversations of other accounts is a choice that must end when the account changes,
// even though the page stays open.
test("whoever signs in next does not see the chats that another one has had listed", async () => {
  const { "history.list": list } = sampleAnswers();
  // A count above 0 is what brings up the “Show all” button.
  fake.answer({
    "history.list": async (asked) => ({ ...((await list?.(asked)) as object), others: 2 }) as never,
  });
  // Only the provided number differs between the two renders. The page stays mounted, so its state
  // would outlive the change if nothing reset it.
  const screenAfter = (accountChanges: number) => (
    <AccountChanges value={accountChanges}>
      <MemoryWorkspace onNavigate={onNavigate} />
    </AccountChanges>
  );
  const { rerender } = render(screenAfter(0));
  await userEvent.click(await screen.findByRole("button", { name: "Show all" }));
  await waitFor(() => expect(fake.sent("history.list").at(-1)).toMatchObject({ withOthers: true }));
  rerender(screenAfter(1));
  // The property must be absent from the newest request, not merely false.
  await waitFor(() => expect(fake.sent("history.list").at(-1)).not.toHaveProperty("withOthers"));
});

// Goes through the page in one sitting: continue, refuse and confirm a removal, import three
// times, export twice, and remove one tool. The steps build on each other, so their order matters.
test("removes only after a yes, and says what was imported and removed", async () => {
  const user = userEvent.setup();
  // Refuses until it is told otherwise, so that the first click on “Remove” shows that a no sends
  // nothing.
  const confirm = vi.fn(() => false);
  answerQuestions(confirm);
  // One device means unpaired, which leaves the question below without a sentence about other
  // devices. That is why its full text can be compared.
  fake.answer({ "sync.getStatus": () => ({ state: "synced", deviceCount: 1, transport: "none" }) });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  await user.click(await screen.findByRole("button", { name: "Continue in chat" }));
  expect(onNavigate).toHaveBeenCalledWith("chat");
  // Takes the conversation as the chat would, which shows that it was handed over and not only
  // that the page was left.
  expect(takeContinued()).toMatchObject({ title: "Strengthen or replace the floor" });
  await user.click(await screen.findByRole("button", { name: "Remove" }));
  expect(confirm).toHaveBeenCalledWith("Remove “Strengthen or replace the floor” from local context?");
  expect(fake.sent("history.retract")).toEqual([]);
  confirm.mockReturnValue(true);
  await user.click(screen.getByRole("button", { name: "Remove" }));
  // After the removal another conversation opens, which shows that the selection and the list were
  // both renewed.
  await screen.findByRole("heading", { name: "Questions for the heritage office" });

  await user.click(screen.getByRole("button", { name: "Import file" }));
  expect(
    await screen.findByText(
      "Imported 1 ChatGPT conversation with 5 messages. No keys or passwords detected.",
    ),
  ).toBeTruthy();
  // An import that ran but found nothing. The next case spreads it and changes only what it needs.
  const nothing = {
    canceled: false,
    vendor: "chatgpt",
    imported: 0,
    messageCount: 0,
    redactions: 0,
    indexed: 0,
  };
  fake.answer({ "history.importHistory": () => nothing });
  await user.click(screen.getByRole("button", { name: "Import file" }));
  // With neither a vault nor anything kept out, the long form applies, and it ends in “lacks.” as
  // nothing was left out.
  expect(await screen.findByText(/^Nothing new: .* lacks\.$/)).toBeTruthy();
  // The flag fromAccount adds its sentence even though conversations were imported.
  fake.answer({ "history.importHistory": () => ({ ...nothing, imported: 2, fromAccount: true }) });
  await user.click(screen.getByRole("button", { name: "Import file" }));
  expect(
    await screen.findByText(/^Imported 2 .* Left out: the account's memories and projects\./),
  ).toBeTruthy();
  // The 2 encrypted ones are put into words by describeLack, and the 1 of another account by the
  // export itself; the pattern below expects them in this order.
  const exported = { canceled: false, exported: 3, encrypted: 2, others: 1, filename: "history.json" };
  fake.answer({ "history.exportHistory": ({ format }) => ({ ...exported, format }) });
  await user.click(screen.getByRole("button", { name: "Export" }));
  expect(
    await screen.findByText(
      /^Exported 3 .* in 2 end-to-end encrypted conversations.* 1 conversation of another account/,
    ),
  ).toBeTruthy();
  // JSON is the format at the start and can be imported again, so the advice to use it must not
  // appear.
  expect(screen.queryByText(/export as JSON/)).toBeNull();
  await user.selectOptions(screen.getByRole("combobox", { name: "Export as" }), "CSV");
  await user.click(screen.getByRole("button", { name: "Export" }));
  expect(await screen.findByText(/to import them again later, export as JSON/)).toBeTruthy();
  // Picking the tool changes the label of the removal from “all local” to its own name.
  await user.click(screen.getByRole("button", { name: "cli" }));
  await user.click(await screen.findByRole("button", { name: "Remove cli" }));
  expect(await screen.findByText("Removed 1 conversation from local history and context.")).toBeTruthy();
  // Of the filters the tool alone is sent. The earlier removal of a single conversation uses
  // another request and doesn't count here.
  expect(fake.sent("history.retractAll")).toEqual([{ tool: "cli" }]);
});

// A removal of everything can leave the conversations of another account in place, and the notice
// has to say how many.
test("after removing all, what another account has said here is named", async () => {
  const user = userEvent.setup();
  answerQuestions(() => true);
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  const button = await screen.findByRole("button", { name: "Remove all local" });
  // The button is disabled while the total is 0, and a click before the list has loaded would do
  // nothing.
  await waitFor(() => expect(button).toHaveProperty("disabled", false));
  // Replaced only now, after loading but before the click, so that the count of 8 belongs to the
  // state after the removal.
  fake.answer({ "history.list": () => ({ conversations: [], total: 0, others: 8 }) });
  await user.click(button);
  expect(await screen.findByText(/Still here: 8 conversations of another account/)).toBeTruthy();
});

// The outer array goes by whether the computer is paired, the inner one by whether the
// conversation is shared. Only when both hold does the label speak of the other devices; unpaired,
// the flag makes no difference.
test("what came from another device is not called synced, which stands for the account's chats", () => {
  expect(
    [true, false].map((isPaired) =>
      [true, false].map((shared) => placeLabel({ source: "cloud", shared }, isPaired)),
    ),
  ).toEqual([
    ["Shared with your devices", "Synced"],
    ["On this device", "Synced"],
  ]);
});

// All the questions are answered with no, so the same conversations stay in place while their
// wording is compared.
test("where computers are paired, each question and row says which of them it is about", async () => {
  const user = userEvent.setup();
  const confirm = vi.fn(() => false);
  answerQuestions(confirm);
  // Two devices are the smallest number that counts as paired.
  fake.answer({ "sync.getStatus": () => ({ state: "synced", deviceCount: 2, transport: "direct" }) });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  // These labels exist only once the pairing is known. Without the wait, the first question could
  // still be worded for a single computer.
  await screen.findAllByText(/Only on this device|Shared with your devices/);
  await user.click(await screen.findByRole("button", { name: "Remove" }));
  await user.click(screen.getByRole("button", { name: "Remove all local" }));
  // Compares the whole list of calls, so it also fails if a question is asked twice or in the
  // other order. The part on imported and captured conversations depends on the list offering
  // tools besides the chat's own.
  expect(confirm.mock.calls).toEqual([
    [expect.stringContaining("Your other devices keep it.")],
    [expect.stringMatching(/Your other devices keep theirs\..* imported or captured .* is on no other one/)],
  ]);

  // It was captured here, and no other device has it.
  await user.click(screen.getByRole("button", { name: /^Survey tables to CSV/ }));
  await screen.findByRole("heading", { name: "Survey tables to CSV" });
  await user.click(screen.getByRole("button", { name: "Remove" }));
  expect(confirm).toHaveBeenLastCalledWith(expect.stringContaining("None of your other devices has it."));

  // A date alone is enough to count as narrowed; neither a search nor a source is set.
  await user.selectOptions(screen.getByLabelText("Filter by date"), "Last 7 days");
  await user.click(screen.getByRole("button", { name: "Remove all local" }));
  expect(confirm).toHaveBeenLastCalledWith(expect.stringContaining("filters leave out of the list"));
});

// The counterpart for a single computer: no other device keeps a copy, so the advice to export
// first applies to whatever is found here alone.
test("on a computer that is paired with none, the question before removing all says what is gone for good", async () => {
  const confirm = vi.fn(() => false);
  answerQuestions(confirm);
  fake.answer({ "sync.getStatus": () => ({ state: "synced", deviceCount: 1, transport: "none" }) });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  await userEvent.click(await screen.findByRole("button", { name: "Remove all local" }));
  expect(confirm).toHaveBeenCalledWith(
    expect.stringContaining("What only this computer has is gone for good"),
  );
});

// The account's status is read when the button is clicked, not when the page loads, so the
// sentence depends on the answer given at that moment.
test("whoever removes all while nobody is signed in reads that everybody else's conversations go too", async () => {
  const confirm = vi.fn(() => false);
  answerQuestions(confirm);
  fake.answer({
    "account.getStatus": () => ({ state: "signed-out", persistence: "none", message: "Signed out" }),
  });
  render(<MemoryWorkspace onNavigate={onNavigate} />);
  const button = await screen.findByRole("button", { name: "Remove all local" });
  await waitFor(() => expect(button).toHaveProperty("disabled", false));
  await userEvent.click(button);
  const warning = expect.stringContaining("those of everybody else who uses this window go too");
  // The question comes only after the status has been answered, so it may not have been asked yet
  // when the click returns.
  await waitFor(() => expect(confirm).toHaveBeenCalledWith(warning));
});

// The current time is passed in, which keeps the result independent of the day on which the tests
// run. Months count from 0, so 11 is December.
test("today's conversations tell the time, others the day", () => {
  const now = new Date(2026, 11, 18, 20, 0);
  // Looks for the minutes alone and so leaves open how the hour is written.
  expect(formatHistoryRowTime(new Date(2026, 11, 18, 9, 5).getTime(), now)).toContain("05");
  // Only 20 hours and 1 minute earlier, yet shown as a date: what counts is the calendar day, not
  // a span of 24 hours.
  expect(formatHistoryRowTime(new Date(2026, 11, 17, 23, 59).getTime(), now)).toBe("Dec 17");
  // The same day and month a year before must show its year, or it would look like today.
  expect(formatHistoryRowTime(new Date(2025, 11, 18, 9, 5).getTime(), now)).toBe("Dec 18, 2025");
  // A timestamp that is no number gives an empty text instead of “Invalid Date”.
  expect(formatHistoryRowTime(Number.NaN, now)).toBe("");
});

// Goes through the loop of the import three times: without a phrase, with a misspelled one and
// with the right one.
test("a recovery phrase with a wrong word is asked for again, with the words that were typed", async () => {
  const user = userEvent.setup();
  const restored = {
    canceled: false,
    fromVault: true,
    imported: 2,
    messageCount: 4,
    redactions: 0,
    indexed: 2,
  };
  // Answers by phrase: the right one restores, none at all asks for one, and anything else fails.
  fake.answer({
    "history.importHistory": ({ candidateRecoveryPhrase: phrase }) => {
      if (phrase === "real wish") return restored;
      if (phrase === undefined) return { ...restored, imported: 0, needsPhrase: true };
      const fault = "That recovery phrase is not valid. Check the spelling of word 2.";
      // The code is what sends the import back to the question; the message becomes the note that
      // stands beside it.
      throw Object.assign(new Error(fault), { code: "INVALID_RECOVERY_PHRASE" });
    },
  });
  // The questions are drawn by a component of their own, which has to be on the page for the text
  // field to appear.
  render(
    <>
      <Questions />
      <MemoryWorkspace onNavigate={onNavigate} />
    </>,
  );
  await user.click(await screen.findByRole("button", { name: "Import file" }));
  const field = { name: "What is this export's recovery phrase?" };
  await user.type(await screen.findByRole("textbox", field), "real wishh{Enter}");
  await screen.findByText(/Check the spelling of word 2/);
  // The field must still hold the typed words, mistake included.
  expect(screen.getByRole("textbox", field)).toHaveProperty("value", "real wishh");
  // Deleting one letter turns “real wishh” into “real wish”, which succeeds only if the earlier
  // text was kept.
  await user.type(screen.getByRole("textbox", field), "{Backspace}{Enter}");
  expect(await screen.findByText(/^Restored 2 conversations/)).toBeTruthy();
});
