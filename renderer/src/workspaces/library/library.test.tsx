/** The library keeps work, hands it to the chat, and takes over what others have published. */

import { render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../../dev/answers.ts";
import { createFakeBridge, type FakeBridge } from "../../../dev/fakeBridge.ts";
import { takeChatDraft } from "../../lib/chatDraft.ts";
import { slugifyArtifactName } from "./artifacts.ts";
import LibraryWorkspace from "./index.tsx";

/**
 * Made anew for each test, so that neither replaced answers nor recorded requests pass from one to
 * the next.
 */
let fake: FakeBridge;
beforeEach(() => {
  fake = createFakeBridge(sampleAnswers());
  // The bridge lies on the global object before a test renders anything, as the workspace asks for
  // its list soon after it is mounted.
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
});
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

// The third row shows other scripts: 会 is code point 20250, in base 36 "fmi", and 議 is 35696,
// "rjk". The fourth shows the cut: 119 letters, a hyphen and "b" make 121 characters, the cut at
// 120 leaves the hyphen last, and that is then taken off.
test.each([
  ["Rigorous Code Review!", "rigorous-code-review"],
  ["  --A__b  ", "a-b"],
  ["Über 会議 2", "uber-fmirjk-2"],
  [`${"a".repeat(119)} b`, "a".repeat(119)],
])("makes a short name of %j", (name, slug) => {
  expect(slugifyArtifactName(name)).toBe(slug);
});

// Follows one artifact through its whole course: created, opened in the reader, changed in a form
// whose save is refused, and at last handed to the chat in its saved wording.
test("new work is put into the library, changed there, and used in the chat", async () => {
  const user = userEvent.setup();
  const onNavigate = vi.fn();
  render(<LibraryWorkspace onNavigate={onNavigate} />);
  await user.click(await screen.findByRole("button", { name: "New artifact" }));
  const dialog = within(await screen.findByRole("dialog"));
  await user.type(dialog.getByLabelText(/^Name/), "Site talk");
  // The slug follows the name as long as nobody has typed a slug.
  expect(dialog.getByLabelText(/^Slug/)).toHaveProperty("value", "site-talk");
  await user.clear(dialog.getByLabelText(/^Slug/));
  await user.type(dialog.getByLabelText(/^Slug/), "talk");
  // Once a slug was typed by hand, a further change of the name leaves it alone: the request below
  // has "Site talks" beside "talk".
  await user.type(dialog.getByLabelText(/^Name/), "s");
  // Blank tags are dropped and spaces trimmed, but a repeated tag is kept, so this becomes a, b,
  // a.
  await user.type(dialog.getByLabelText(/^Tags/), "a, , b ,a");
  await user.type(dialog.getByLabelText(/^Reusable content/), "Ask first.");
  await user.click(dialog.getByRole("button", { name: "Add to library" }));
  // Compares the whole list of requests, so a second create would fail here too.
  expect(fake.sent("artifacts.create")).toEqual([
    {
      ...{ slug: "talk", version: "1.0.0", kind: "prompt", name: "Site talks", description: "" },
      ...{ tags: ["a", "b", "a"], content: "Ask first.", status: "published" },
    },
  ]);
  // The reader's heading shows that the saved artifact was selected after the list was loaded
  // again.
  await screen.findByRole("heading", { name: "Site talks" });

  // From here on each update is refused, while the other answers stay as they were.
  fake.answer({
    "artifacts.update": () => {
      throw new Error("Required artifact text is missing.");
    },
  });
  await user.click(screen.getByRole("button", { name: "Edit" }));
  const edit = within(await screen.findByRole("dialog"));
  // Slug and version together identify an artifact, so an edit may not change the slug.
  expect(edit.getByLabelText(/^Slug/)).toHaveProperty("disabled", true);
  await user.type(edit.getByLabelText(/^Reusable content/), " Then listen.");
  await user.click(edit.getByRole("button", { name: "Save changes" }));
  // The refusal is shown inside the dialog, which stays open with the typed text still in it.
  expect((await edit.findByRole("alert")).textContent).toBe("Required artifact text is missing.");
  expect(edit.getByLabelText(/^Reusable content/)).toHaveProperty("value", "Ask first. Then listen.");
  await user.click(edit.getByRole("button", { name: "Cancel" }));

  await user.click(screen.getByRole("button", { name: "Use in Chat" }));
  // The draft is the stored "Ask first.", without the words of the refused edit, and the chat was
  // the one place navigated to.
  expect([onNavigate.mock.calls, takeChatDraft()]).toEqual([[["chat"]], "Ask first."]);
});

// Confirm answers yes here, so that the removal goes through and what follows it can be seen.
test("what the system maintains can't be taken away, one's own only after a yes", async () => {
  const user = userEvent.setup();
  const confirm = vi.fn(() => true);
  answerQuestions(confirm);
  render(<LibraryWorkspace onNavigate={() => {}} />);
  await user.click(await screen.findByRole("button", { name: /^Plain language/ }));
  // Waits until this very artifact is open. Asked sooner, the missing Delete button would prove
  // nothing, as no detail might be on screen yet.
  await screen.findByText("plain-language@1.0.0 · system maintained");
  expect(screen.queryByRole("button", { name: "Delete" })).toBeNull();

  await user.click(screen.getByRole("button", { name: /^Heritage reader/ }));
  await user.click(await screen.findByRole("button", { name: "Delete" }));
  // The question ends without a word on the account, because this artifact has no webUse.
  expect(confirm).toHaveBeenCalledWith("Delete Heritage reader 1.2.0? This cannot be undone.");
  // Removing clears the selection, and the load after it falls back to the first artifact in the
  // list.
  await screen.findByRole("heading", { name: "Letter to an office" });
  // The reader passes on the whole artifact, yet the request holds no more than what identifies
  // it.
  expect(fake.sent("artifacts.remove")).toEqual([{ slug: "heritage-reader", version: "1.2.0" }]);
});

// One error text serves the list, the marketplace and the detail, so choosing another artifact has
// to clear it.
test("what could not be read of one artifact is not said of the next one", async () => {
  const { "artifacts.get": get } = sampleAnswers();
  fake.answer({
    "artifacts.get": (asked) => {
      if (asked.slug === "letter-to-an-office") throw new Error("The local service is not running.");
      return get?.(asked) as never;
    },
  });
  render(<LibraryWorkspace onNavigate={() => {}} />);
  // No click is needed for this first failure: the first artifact listed is opened by itself, and
  // it is the one that fails.
  await screen.findByRole("alert");
  // Picking the same row again stores a new object, which starts another read; this one fails like
  // the first.
  await userEvent.click(screen.getByRole("button", { name: /^Letter to an office/ }));
  await screen.findByRole("alert");
  await userEvent.click(screen.getByRole("button", { name: /^Heritage reader/ }));
  await screen.findByRole("heading", { name: "Heritage reader" });
  expect(screen.queryByRole("alert")).toBeNull();
});

// Any webUse value adds the sentence about the account to the question; "stored" is put on the
// sample answer for that.
test("what lies in the account is deleted only after a question that names the account", async () => {
  const user = userEvent.setup();
  // Answers no, as the test is about the words of the question and nothing needs to be removed.
  const confirm = vi.fn(() => false);
  answerQuestions(confirm);
  const getArtifact = sampleAnswers()["artifacts.get"];
  fake.answer({
    "artifacts.get": async (identity) => ({ ...(await getArtifact?.(identity)), webUse: "stored" }) as never,
  });
  render(<LibraryWorkspace onNavigate={() => {}} />);
  await user.click(await screen.findByRole("button", { name: "Delete" }));
  // Comparing all calls also proves that the question was asked just once.
  expect(confirm.mock.calls).toEqual([[expect.stringMatching(/cannot be undone\..* from your account/)]]);
});

test("reviewed work is installed from the marketplace", async () => {
  const user = userEvent.setup();
  render(<LibraryWorkspace onNavigate={() => {}} />);
  await user.click(screen.getByRole("tab", { name: "Marketplace" }));
  expect(await screen.findByRole("button", { name: "Unavailable" })).toHaveProperty("disabled", true);
  expect(screen.getByText(/^4\.3 · 1,840 installs/)).toBeTruthy();
  await user.click(screen.getByRole("button", { name: "Install" }));
  // The tab changes as the last step of an install, after the list was loaded with the new item.
  // Once it is selected, the row below must already be there and needs no waiting.
  await waitFor(() =>
    expect(screen.getByRole("tab", { name: "My library" }).getAttribute("aria-selected")).toBe("true"),
  );
  expect(screen.getByRole("button", { name: /^Site diary/ })).toBeTruthy();
});

// The library does not list routines, so install leaves for their workspace before it would load
// the list or change the tab.
test("a routine that is installed shows where routines are", async () => {
  const item = {
    ...{ slug: "digest", name: "Digest", description: "", version: "1.0.0" },
    kind: "routine",
  } as const;
  const rest = { tags: [], rating: 0, installs: 1, verified: true, installable: true, source: "corvane" };
  // Replaces the sample page with this one item, so that there is a single Install button to find.
  fake.answer({ "artifacts.browseMarketplace": () => ({ items: [{ ...item, ...rest }], page: 1 }) });
  const user = userEvent.setup();
  const onNavigate = vi.fn();
  render(<LibraryWorkspace onNavigate={onNavigate} />);
  await user.click(screen.getByRole("tab", { name: "Marketplace" }));
  await user.click(await screen.findByRole("button", { name: "Install" }));
  await waitFor(() => expect(onNavigate).toHaveBeenCalledWith("routines"));
});

// Goes through both answers: "Keep editing" returns to the form with its text, and a second Escape
// asks again, where "Discard" closes the dialog.
test("Escape asks before it drops what was typed", async () => {
  const user = userEvent.setup();
  render(<LibraryWorkspace onNavigate={() => {}} />);
  await user.click(await screen.findByRole("button", { name: "New artifact" }));
  await user.type(await screen.findByLabelText(/^Name/), "Site talk{Escape}");
  await user.click(screen.getByRole("button", { name: "Keep editing" }));
  expect(screen.getByLabelText(/^Name/)).toHaveProperty("value", "Site talk");
  await user.keyboard("{Escape}");
  await user.click(screen.getByRole("button", { name: "Discard" }));
  expect(screen.queryByRole("dialog")).toBeNull();
});

// The three cases all show a list without rows. They differ in whether a total was read and
// whether a filter is set, which is what emptyText goes by.
test("an empty library, a search without a match and a failure are told apart", async () => {
  const user = userEvent.setup();
  const list = sampleAnswers()["artifacts.list"];
  fake.answer({
    "artifacts.list": () => {
      throw new Error("The local service is not running.");
    },
  });
  render(<LibraryWorkspace onNavigate={() => {}} />);
  await screen.findByText("Your library could not be loaded.");
  // The next read succeeds with a total of 0, which turns the failure into an empty library
  // without any change of the filter.
  fake.answer({ "artifacts.list": () => ({ artifacts: [], total: 0 }) });
  await user.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText(/^Nothing here yet/);
  // The sample answer comes back, so that the search runs against a library that does hold work.
  if (list) fake.answer({ "artifacts.list": list });
  // Each letter starts the typing pause anew, so the text is waited for and not expected at once.
  await user.type(screen.getByLabelText("Search artifacts"), "zebra");
  await screen.findByText("Nothing in your library matches this view.");
});

// The list is asked for with a limit of 100; here the library holds 130.
test("a list that ends before the library does says so", async () => {
  const list = sampleAnswers()["artifacts.list"];
  fake.answer({
    "artifacts.list": async (filter) => {
      const [artifact] = (await list?.(filter))?.artifacts ?? [];
      // Copies one sample artifact 100 times. The slugs must differ, because slug and version make
      // the key of each row and decide which one is selected.
      const artifacts = Array.from({ length: 100 }, (_, at) => ({ ...artifact, slug: `text-${at}` }));
      return { artifacts, total: 130 } as never;
    },
  });
  render(<LibraryWorkspace onNavigate={() => {}} />);
  await screen.findByText("This list shows no more than 100 records.");
});

// A failed read leaves the items undefined, while an empty answer makes them an empty array; each
// has its own text.
test("a marketplace that could not be loaded is not called empty, and “Try again” reads it", async () => {
  const user = userEvent.setup();
  fake.answer({
    "artifacts.browseMarketplace": () => {
      throw new Error("The service of your account can't be reached.");
    },
  });
  render(<LibraryWorkspace onNavigate={() => {}} />);
  await user.click(screen.getByRole("tab", { name: "Marketplace" }));
  await screen.findByText("The marketplace could not be loaded.");
  fake.answer({ "artifacts.browseMarketplace": () => ({ items: [], page: 1 }) });
  // The button raises the count that the marketplace's effect depends on, so the page is read
  // again though neither filter nor tab has changed.
  await user.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("No published artifacts match this view.");
});
