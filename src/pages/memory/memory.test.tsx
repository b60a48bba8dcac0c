/** The pages of the memory centre, against the real service. */
import { fireEvent, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { Route, Routes, useNavigate } from "react-router";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { assertMemory, remember } from "#service/areas/memory/testing/memories.ts";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { createRecords } from "#service/services/records.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService, type TestService } from "#tests/testService.tsx";
import { speakNews, useLoad } from "#ui/index.ts";
import { askDocs } from "../../app/ask/api.ts";
import { ToldFacts } from "../../components/ToldFacts.tsx";
import { ACTIVE_PRIVACY_KEY } from "../../lib/api/privacyMode.ts";
import { listToldFacts } from "../../lib/memory/learned.ts";
import Memory from "./Memory.tsx";
import MemoryDetail from "./MemoryDetail.tsx";
import MemoryEntries from "./MemoryEntries.tsx";
import MemoryLibrary from "./MemoryLibrary.tsx";
import MemoryProfiles from "./MemoryProfiles.tsx";
import MemoryReviews from "./MemoryReviews.tsx";
import MemorySettings from "./MemorySettings.tsx";
import PromotionQueue from "./PromotionQueue.tsx";
import { listDecisions } from "./reviews/decisions.ts";

/**
 * Renders the memory pages against a test service that is started anew for each test, so no
 * memory, team or setting carries over. Most tests prepare their data through the account or
 * directly through the service's own functions, act on the page as a user would, and then read
 * back what the service holds. A request through the account behind the page's back plays the part
 * of another device. The privacy mode is set in the session storage before the page is rendered.
 */
let service: TestService;
beforeEach(async () => {
  service = await startTestService();
});

/**
 * Asks the service as the account does and not through the page, so a page that merely looks right
 * does not pass.
 */
const read = async (path: string) => (await service.account.get(path)).body;
const stored = async () => (await read("/v1/tesk/memory")).memories;

it("a new fact shows at once, and one click keeps it to the active project, which is heard", async () => {
  // The spy has to be in place before `speakNews` runs: its first result is the shadow root that
  // receives the announcements, and the usual screen queries do not look into shadow roots.
  const shadows = vi.spyOn(Element.prototype, "attachShadow");
  // `speakNews` starts at once; what it returns is called when the test is over and ends it.
  onTestFinished(speakNews());
  renderPage(<Memory />);
  await userEvent.type(await screen.findByLabelText("Memory assertion"), "The barn is red");
  await press("Remember");
  await screen.findByText("My Project · active");
  await press("Correct this memory");
  await userEvent.click(screen.getByRole("menuitem", { name: "Only for this project" }));
  await screen.findByText("Marked only for this project");
  expect(shadows.mock.results[0]?.value.textContent).toContain("Marked only for this project");
  expect(await stored()).toMatchObject([{ body: "The barn is red", scope_type: "project" }]);
});

it("one click gives no memory to the team whose project is active", async () => {
  const { account } = service;
  // Remembered before the team exists, so this is a personal memory that could be given away by a
  // change of scope.
  await remember(account, "The barn is red");
  const { team } = (await account.post("/v1/teams", { name: "Harbour" })).body;
  const { project } = (await account.post(`/v1/teams/${team.id}/projects`, { name: "Quay" })).body;
  await account.post(`/v1/projects/${project.id}/activate`);
  renderPage(<Memory />);
  await screen.findByText("Only Quay");
  await press("Correct this memory");
  const only = screen.getByRole<HTMLButtonElement>("menuitem", { name: "Only for this project" });
  // The title is checked along with the disabled state, because it is what tells the user the
  // reason.
  expect([only.disabled, only.title]).toEqual([true, "A team reads what this project remembers"]);
});

it.each([
  [<Memory key="home" />, "Memory is paused"],
  [<MemorySettings key="settings" />, "Memory settings are available in Smart mode."],
])("in a mode that is not smart a page asks for nothing (%#)", async (page, text) => {
  // A mode that the app does not know has to count as not smart, so it must not open memory by
  // default.
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "unheard-of");
  renderPage(page);
  await screen.findByText(text);
  // The frame around it asks for the account's own settings.
  expect(service.requests.filter((request) => request !== "GET /v1/prefs")).toEqual([]);
});

it("what is remembered can be deleted after a private chat, too", async () => {
  const id = await remember(service.account, "The barn is red");
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "private");
  renderPage(<MemoryDetail />, { at: `/${id}`, path: "/:id" });
  // After a private chat the record can be read but not changed until this has been pressed.
  await press("Open memory for changes");
  await press("Delete record");
  await userEvent.click(
    within(screen.getByRole("alertdialog")).getByRole("button", { name: "Delete record" }),
  );
  await screen.findByText(/This memory was deleted/);
});

it("whoever deletes a team's memory reads that all of the team lose it", async () => {
  const { team } = (await service.account.post("/v1/teams", { name: "Harbour" })).body;
  const id = await remember(service.account, "Geese", { scope_type: "team", scope_id: team.id });
  renderPage(<MemoryDetail />, { at: `/${id}`, path: "/:id" });
  // This only opens the question. The test ends there, so the wording is checked before anything
  // is deleted.
  await press("Delete record");
  expect((await screen.findByRole("alertdialog")).textContent).toContain("the memory of your whole team");
});

it("what waits can be approved, and a thought captured, after a private chat, too", async () => {
  // A statement about health is not remembered at once but waits among the reviews, which gives
  // the page something to approve.
  await remember(service.account, "I have asthma");
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "private");
  renderPage(<MemoryReviews />);
  await press("Approve");
  await screen.findByText("Nothing needs your attention");
  renderPage(<MemoryLibrary />);
  await userEvent.type(screen.getByLabelText("Content to capture"), "Geese{Enter}");
  // Sorted, so that the comparison does not depend on the order in which the library lists its
  // memories.
  const listBodies = async () => (await stored()).map(({ body }: { body: string }) => body).sort();
  await waitFor(async () => expect(await listBodies()).toEqual(["Geese", "I have asthma"]));
});

it("while memory is open for changes after a private chat, a question about the app still goes to no vendor", async () => {
  // With a key at hand a vendor could be asked. The answer from the help articles therefore comes
  // from the privacy mode and not from a lack of keys.
  service.addVendorKeys("openai");
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "private");
  renderPage(<Memory />);
  await press("Open memory for changes");
  await screen.findByLabelText("Memory assertion");
  const asked = { question: "How do I delete a memory?", history: [], session_id: null };
  expect((await askDocs(asked)).model).toBe("help-articles");
});

it("the correction menu skips what is not available, and two quick presses send one request", async () => {
  await remember(service.account, "The barn is red");
  renderPage(<MemoryLibrary />);
  await press("Correct this memory");
  await userEvent.keyboard("{ArrowUp}");
  const outdated = screen.getByRole("menuitem", { name: "Outdated" });
  expect(document.activeElement).toBe(outdated);
  // Both clicks happen without an await between them, so the second arrives while the first
  // request is still under way. Awaited user events would give the page time to close the menu.
  outdated.click();
  outdated.click();
  await screen.findByText("Marked outdated");
  // The memory begins at revision 1 and one mark makes it 2, so the number shows that a single
  // change was made.
  expect(await stored()).toMatchObject([{ status: "expired", current_revision: 2 }]);

  await userEvent.type(screen.getByLabelText("Content to capture"), "Geese{Enter}");
  await screen.findByText("Geese");
  // This depends on `pickStatus` in the filters: with an expiry of "Not expired" still set, the
  // expired record could not be found.
  await userEvent.selectOptions(screen.getByLabelText("Status"), "Expired");
  await screen.findByText("The barn is red");
});

/**
 * Takes the place of the record page and goes one step back in the history, as the browser's own
 * button does.
 */
function BackButton() {
  const navigate = useNavigate();
  return (
    <button type="button" onClick={() => navigate(-1)}>
      Back
    </button>
  );
}

it("whoever comes back from a record finds what they had searched for", async () => {
  await remember(service.account, "The barn is red");
  // Opening the record replaces the library by another route and so unmounts it. The search words
  // have to outlive the component to be there on return.
  renderPage(
    <Routes>
      <Route path="app/memory/library/:id" element={<BackButton />} />
      <Route path="*" element={<MemoryLibrary />} />
    </Routes>,
  );
  await userEvent.type(screen.getByLabelText("Search memory"), "barn");
  await userEvent.click(await screen.findByRole("link", { name: "The barn is red" }));
  await press("Back");
  expect(await screen.findByLabelText("Search memory")).toHaveProperty("value", "barn");
});

it("a record is corrected, restored and deleted, and is then read-only", async () => {
  const id = await remember(service.account, "Red");
  renderPage(<MemoryDetail />, { at: `/${id}`, path: "/:id" });
  await press("Correct this memory");
  fireEvent.change(screen.getByLabelText("Correct memory content"), { target: { value: "Blue" } });
  await press("Save correction");
  await screen.findByRole("heading", { name: "Blue" });
  await press("Restore as new revision");
  // Restoring does not turn the history back: the old wording becomes a new revision, whose entry
  // names the revision it came from.
  await screen.findByText(/User restored revision 1/);
  screen.getByRole("heading", { name: "Red" });
  await press("Delete record");
  await userEvent.click(
    within(screen.getByRole("alertdialog")).getByRole("button", { name: "Delete record" }),
  );
  await screen.findByText(/This memory was deleted/);
  // The deleted page may say that there was a memory, but no longer what it said.
  expect(screen.queryByText("Red")).toBeNull();
});

it.each([
  ["Keep mine", "Blue"],
  ["Use the other", "Green"],
])("of two devices' corrections of one memory the user chooses: %s", async (choice, chosen) => {
  const id = await remember(service.account, "Red");
  renderPage(<MemoryDetail />, { at: `/${id}`, path: "/:id" });
  await press("Correct this memory");
  fireEvent.change(screen.getByLabelText("Correct memory content"), { target: { value: "Blue" } });
  // Sent after the editor was opened on "Red", so the page's correction rests on a wording that no
  // longer holds.
  await service.account.post("/v1/tesk/memory/assert", {
    ...{ content: "Green", intent: "correction", target_memory_id: id },
    ...{ scope_type: "individual", scope_id: service.account.id },
  });
  await press("Save correction");
  await screen.findByText(/This was changed elsewhere/);
  // Checked before the choice: the refused save must not have replaced the other device's text
  // already.
  expect(await stored()).toMatchObject([{ body: "Green" }]);
  await press(choice);
  await screen.findByRole("heading", { name: chosen });
  expect(await stored()).toMatchObject([{ body: chosen }]);
  // Either choice has to settle the draft too, otherwise the editor would stay open on it.
  await waitFor(() => expect(screen.queryByLabelText("Correct memory content")).toBeNull());
});

it("an edited candidate is remembered as edited; a failed decision keeps what was typed", async () => {
  await remember(service.account, "I have asthma");
  const [{ id }] = (await read("/v1/tesk/memory/reviews")).reviews;
  // Makes this one request fail until the returned function is called.
  const mend = service.fail(`POST /v1/tesk/memory/reviews/${id}/decision`);
  renderPage(<MemoryReviews />);
  await press("Details");
  fireEvent.change(screen.getByLabelText(/Candidate content/), { target: { value: "No smoke" } });
  await press("Approve edited");
  await screen.findByText("That did not work.");
  mend();
  // Pressed again without typing anew, so "No smoke" can only come from the text that the failed
  // attempt left in the field.
  await press("Approve edited");
  await screen.findByText("Nothing needs your attention");
  expect(await stored()).toMatchObject([{ body: "No smoke", status: "active" }]);
  // Searches the whole record and not only its body, as the original words could also survive in a
  // summary or another field.
  expect(JSON.stringify(await stored())).not.toContain("asthma");
});

// The review was last updated at time zero, so the minutes passed in are also its age: 14 minutes,
// or 840,000 ms, enable nothing, and 15 minutes, or 900,000 ms, enable "reject" alone. The lists
// are compared with their lengths, so a second enabled decision would fail the test.
it("a review that hangs accepts only its own decision again, after 15 minutes", () => {
  const review = {
    id: "",
    reason: "",
    state: "processing",
    updatedAt: new Date(0).toISOString(),
    resolutionAction: "reject",
  } as const;
  const enabledAt = (minutes: number) =>
    listDecisions(review, { content: "", targetId: "" }, minutes * 60_000).filter(({ enabled }) => enabled);
  expect([enabledAt(14), enabledAt(15)]).toMatchObject([[], [{ decision: "reject" }]]);
});

it("a typed profile field goes as its JSON value", async () => {
  renderPage(<MemoryProfiles />);
  const field = await screen.findByLabelText("Languages");
  // Each profile field has a form of its own, so the button is looked for beside the field and not
  // on the whole page.
  const save = within(field.closest("form") as HTMLElement).getByRole("button");
  // The first value is plain text and is refused with a message. The second is valid JSON for a
  // list and is stored, which the evidence shown with it tells.
  for (const [value, outcome] of [
    ["Norsk", "languages must be valid array JSON."],
    ['["Norsk"]', "Evidence"],
  ] as const) {
    fireEvent.change(field, { target: { value } });
    await userEvent.click(save);
    await screen.findByText(outcome);
  }
  // The body is a list and not the string that was typed, so the value was parsed on its way.
  expect(await stored()).toMatchObject([{ body: ["Norsk"] }]);
});

// The last column differs by the kind of field. The home page empties what it has sent and keeps "
// sails", while the profile and the record go on showing their value and keep "Ada sails".
it.each([
  [<Memory key="home" />, "Memory assertion", "Remember", " sails"],
  [<MemoryProfiles key="profile" />, "Occupation", "Set field", "Ada sails"],
  [<MemoryDetail key="record" />, "Correct memory content", "Save correction", "Ada sails"],
])("what is typed while a memory is being saved stays (%#)", async (page, label, button, left) => {
  const id = await remember(service.account, "Red");
  renderPage(page, { at: `/${id}`, path: "/:id" });
  if (label === "Correct memory content") await press("Correct this memory");
  const field = await screen.findByLabelText(label);
  fireEvent.change(field, { target: { value: "Ada" } });
  // Holds the answer back until `goOn` is called, so the typing below surely falls into the time
  // of the save.
  const goOn = service.hold("POST /v1/tesk/memory/assert");
  await userEvent.click(within(field.closest("form") as HTMLElement).getByRole("button", { name: button }));
  await userEvent.type(field, " sails");
  goOn();
  // Looks for one memory among several, since the "Red" one stays beside it when the page saves a
  // new fact.
  await waitFor(async () => expect(await stored()).toContainEqual(expect.objectContaining({ body: "Ada" })));
  // The field is emptied only after the answer, so it is read once the saving has ended.
  await waitFor(() => expect(screen.queryByText("Saving…")).toBeNull());
  expect(screen.getByLabelText(label)).toHaveProperty("value", left);
});

it("adding a listed topic leaves its policy alone, and one of two words holds for texts that name both", async () => {
  await service.account.put("/v1/tesk/memory/preferences/health", { policy: "never" });
  renderPage(<MemorySettings />);
  await screen.findByLabelText("health retention");
  // "Health!" comes down to the listed topic "health", whose policy must stay "never"; "Frau Olsen
  // " becomes the new topic "frau-olsen". Two preferences are expected below, so a duplicate would
  // show.
  await userEvent.type(screen.getByLabelText("New memory topic"), "Health!{Enter}Frau Olsen {Enter}");
  await userEvent.selectOptions(await screen.findByLabelText("frau-olsen retention"), "never");
  await waitFor(async () =>
    expect((await read("/v1/tesk/memory/preferences")).preferences).toMatchObject([
      { policy: "never" },
      { policy: "never" },
    ]),
  );
  // Nothing comes back because nothing was stored: the text names both words of the topic that is
  // never to be remembered.
  await expect(remember(service.account, "Frau Olsen hat einen Hund.")).resolves.toBeUndefined();
});

it("a note of another assistant moves into memory with one click, after a private chat, too, and no later import brings it back", async () => {
  // Called twice with the same note. The second call stands for a later import, and its count of
  // added notes shows whether the entry was recognized.
  const importNote = () =>
    service.account.post("/v1/vendor-memory/notes", { vendor: "openai", notes: ["Keeps geese"] });
  await importNote();
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "private");
  renderPage(<MemoryEntries />);
  await press("Remember");
  await screen.findByRole("link", { name: "Remembered" });
  expect(await stored()).toMatchObject([{ body: "Keeps geese", status: "active" }]);
  expect((await importNote()).body).toEqual({ added: 0 });
  // The remembered entry has left the list of the other assistant's notes, yet the service still
  // knows it well enough to refuse it.
  expect((await read("/v1/vendor-memory")).entries).toEqual([]);
});

it("no later import brings back a note of another assistant that was removed", async () => {
  const importNote = () =>
    service.account.post("/v1/vendor-memory/notes", { vendor: "openai", notes: ["Has debts"] });
  await importNote();
  const [{ id }] = (await read("/v1/vendor-memory")).entries;
  // Deleted through the service and not through the row, as the point here is what a later import
  // does.
  await service.account.delete(`/v1/vendor-memory/${id}`);
  expect((await importNote()).body).toEqual({ added: 0 });
  expect((await read("/v1/vendor-memory")).entries).toEqual([]);
});

/**
 * Shows what memory has from one chat, and nothing until that is loaded. The tests that use it
 * must give their facts the source "chat-1", or the list stays empty.
 */
function Told() {
  const { data } = useLoad(() => listToldFacts("chat-1"));
  return data ? <ToldFacts heading={String} title="Remembered" {...data} /> : null;
}

it("what waits is remembered or dropped where it was said", async () => {
  // Hands a finding straight to the service, as if a vendor had read the chat. The doubt keeps the
  // statement waiting, where it would otherwise be remembered at once.
  const tell = (content: string) =>
    service.cloud.use(createAssertions).remember(service.account.id, {
      ...{ origin: "conversation", content, sourceId: "chat-1" },
      finding: {
        ...{ quote: content, confidence: 1, kind: "fact", names: [], topics: [] },
        doubt: "sensitive_without_consent",
      },
    });
  for (const content of ["I have asthma", "I have debts"]) tell(content);
  renderPage(<Told />);
  await press("Remember: I have asthma");
  await press("Do not remember: I have debts");
  await screen.findByText("Not remembered");
  // Only one memory is left in the list, so the dropped statement is not kept there under another
  // status either.
  expect(await stored()).toMatchObject([{ body: "I have asthma", status: "active" }]);
});

it("a conversation of years ago still tells what memory has from it", async () => {
  const { account, cloud } = service;
  const said = { origin: "conversation", content: "I keep geese", sourceId: "chat-1" } as const;
  cloud.use(createAssertions).remember(account.id, said);
  // Dates the learned fact back to 1970, so a list limited to recent facts would come out empty.
  cloud.db.exec("UPDATE learned_facts SET at = 0");
  renderPage(<Told />);
  await screen.findByText("I keep geese");
});

it("what is new about somebody is kept beside the rest that is known of them", async () => {
  const known = "Clara lives in Seville with her son Mateo";
  const content = "Clara has moved to Cádiz";
  const assertions = service.cloud.use(createAssertions);
  // The id of the known fact goes into the finding as its target; "Keep both" needs it to know
  // which memory to extend.
  const { memory_id: targetId } = assertions.remember(service.account.id, { content: known });
  assertions.remember(service.account.id, {
    ...{ origin: "conversation", content, sourceId: "chat-1", targetId },
    finding: {
      ...{ quote: content, confidence: 1, kind: "fact", names: [], topics: [] },
      doubt: "contradicts_a_memory",
    },
  });
  renderPage(<Told />);
  await press(`Keep both: ${content}`);
  await screen.findByText("Both remembered");
  // Keeping both makes one memory of the two, with the known text first and the new one on a line
  // of its own.
  expect(await stored()).toMatchObject([{ body: `${known}\n${content}`, status: "active" }]);
});

it("a vendor's entry is edited and excluded", async () => {
  // Written directly into the records with a known id, so the later change from elsewhere can
  // address the same entry.
  service.cloud
    .use(createRecords)
    .put(service.account.id, "vendor-memory", { id: "e", vendor_name: "openai", content: "Tea" }, "e");
  renderPage(<MemoryEntries />);
  await press("Edit");
  await userEvent.type(screen.getByLabelText("Entry content"), " at five");
  await press("Save");
  await press("Exclude");
  await screen.findByText("(excluded) Tea at five");
  expect((await read("/v1/vendor-memory")).entries).toMatchObject([
    { content: "Tea at five", excluded: true },
  ]);

  await press("Edit");
  // Changes the entry after the editor was opened on "Tea at five", so saving has to meet a
  // conflict.
  await service.account.put("/v1/vendor-memory/e", { content: "Coffee" });
  await userEvent.type(screen.getByLabelText("Entry content"), " sharp");
  await press("Save");
  await screen.findByText(/^This was changed elsewhere since you opened it\./);
  // The refused save has left the other device's text alone; only "Keep mine" replaces it.
  expect((await read("/v1/vendor-memory")).entries).toMatchObject([{ content: "Coffee" }]);
  await press("Keep mine");
  await waitFor(async () =>
    expect((await read("/v1/vendor-memory")).entries).toMatchObject([{ content: "Tea at five sharp" }]),
  );
  // The button exists only outside the editor, so finding it shows that settling the conflict has
  // closed the editor.
  await press("Edit");
});

it("a conversation becomes public only after a question", async () => {
  await uploadConversation(service.account, { id: "a" });
  renderPage(<PromotionQueue />);
  await press("→ Public");
  // The first press may only ask. The request is looked for by name, since the page sends others
  // while loading.
  expect(service.requests).not.toContain("POST /v1/context/promote");
  await press("Mark as public");
  await screen.findByText("→ Private");
  expect((await read("/v1/context/promotable")).conversations).toMatchObject([{ scope: "public" }]);
});

it("who is in several teams learns which ones a promoted conversation reaches", async () => {
  const { account } = service;
  await uploadConversation(account, { id: "a" });
  await account.post("/v1/teams", { name: "German department" });
  renderPage(<PromotionQueue />);
  // With a single team there is nothing to tell apart, and the conversation goes there without a
  // question. It is then taken back to private, so that the same step can be repeated with two
  // teams.
  await press("→ Team");
  await press("→ Private");
  await account.post("/v1/teams", { name: "Class 10b" });
  await press("→ Team");
  // The names come in alphabetical order, although the German department was created first.
  expect((await screen.findByRole("alertdialog")).textContent).toContain("Class 10b and German department");
  // The question is still open, so the conversation must not have reached anybody yet.
  expect((await read("/v1/context/promotable")).conversations).toMatchObject([{ scope: "private" }]);
  await press("Share with all");
  await screen.findByText("→ Private");
  expect((await read("/v1/context/promotable")).conversations).toMatchObject([{ scope: "team" }]);
});

it("a merge takes the candidate as it was edited", async () => {
  await remember(service.account, "Kim lives in Porto");
  await service.account.post("/v1/tesk/memory/assert", {
    ...{ content: "Kim has debts and a red car", scope_type: "individual", scope_id: service.account.id },
    sensitivity: "sensitive",
  });
  renderPage(<MemoryReviews />);
  await press("Details");
  const box = screen.getByLabelText(/^Candidate content/);
  await userEvent.clear(box);
  await userEvent.type(box, "Kim has a red car");
  await userEvent.type(screen.getByLabelText("Find a memory to merge with or to keep"), "Porto");
  await press("Choose: Kim lives in Porto");
  await press("Merge");
  await screen.findByText("Nothing needs your attention");
  // The debts are gone from the merged text, which shows that the edited wording was sent and not
  // the stored candidate.
  expect(await stored()).toMatchObject([{ body: "Kim lives in Porto\nKim has a red car" }]);
});

it("a contradiction shows the memory that it names; another one is found by its words and merged", async () => {
  const { team } = (await service.account.post("/v1/teams", { name: "Harbour" })).body;
  const [named, other] = [
    await remember(service.account, "My dog is Rex"),
    await remember(service.account, "Geese", { scope_type: "team", scope_id: team.id }),
  ];
  // The finding names the dog's memory as its target, so the page can show it without a search.
  service.cloud.use(createAssertions).remember(service.account.id, {
    ...{ origin: "conversation", content: "My dog is Fido", targetId: named },
    finding: {
      quote: "Fido",
      confidence: 1,
      kind: "fact",
      names: [],
      topics: [],
      doubt: "contradicts_a_memory",
    },
  });
  renderPage(<MemoryReviews />);
  await screen.findByText("My dog is Rex");
  await press("Details");
  // Part of a word in lower case is enough to find "Geese".
  await userEvent.type(screen.getByLabelText("Find another memory"), "gee");
  await press("Choose: Geese");
  await screen.findByText("Existing memory · a team reads it");
  await press("Merge");
  await screen.findByText("Nothing needs your attention");
  const bodies = Object.fromEntries(
    (await stored()).map(({ id, body }: { id: string; body: string }) => [id, body]),
  );
  // The chosen memory takes the text, while the one that the contradiction names stays as it was.
  // Keyed by id, the comparison does not depend on the order of the list.
  expect(bodies).toEqual({ [named]: "My dog is Rex", [other]: "Geese\nMy dog is Fido" });
});

it("whoever is to replace a team's memory reads so, and can keep both texts without a look at the details", async () => {
  const { team } = (await service.account.post("/v1/teams", { name: "Harbour" })).body;
  const ofTeam = { scope_type: "team", scope_id: team.id };
  const targetId = await remember(service.account, "A berth costs 40, a shower 2", ofTeam);
  service.cloud.use(createAssertions).remember(service.account.id, {
    ...{ origin: "conversation", content: "A berth costs 45", targetId },
    finding: {
      ...{ quote: "A berth costs 45", confidence: 1, kind: "fact", names: [], topics: [] },
      doubt: "contradicts_a_memory",
    },
  });
  renderPage(<MemoryReviews />);
  await screen.findByText(/^Your whole team reads this memory\. “Approve” replaces all of it/);
  // Pressed without opening the details, so the merge goes into the memory that the finding names.
  // The stored text keeps the price of a shower, which an approval would have replaced.
  await press("Merge");
  await screen.findByText("Nothing needs your attention");
  expect(await stored()).toMatchObject([{ body: "A berth costs 40, a shower 2\nA berth costs 45" }]);
});

it("whoever undoes a change that they approved has again what was remembered before", async () => {
  const { account, cloud } = service;
  const targetId = await remember(account, "I can't eat nuts");
  const finding = { quote: "", confidence: 1, kind: "fact", names: [], topics: [], doubt: "x" } as const;
  const said = { origin: "conversation", content: "I can't eat shrimps", sourceId: "chat-1" } as const;
  // With a target and a doubt the statement waits, and approving it replaces the memory about
  // nuts.
  cloud.use(createAssertions).remember(account.id, { ...said, targetId, finding });
  // Fetched once and passed in as plain data, so this list does not load itself again after the
  // decision.
  const { learned, waiting } = await listToldFacts("chat-1");
  renderPage(
    <ToldFacts heading={(text) => <h2>{text}</h2>} title="Here" learned={learned} waiting={waiting} />,
  );
  await press("Remember: I can't eat shrimps");
  await screen.findByText("Remembered");
  expect(await stored()).toMatchObject([{ body: "I can't eat shrimps" }]);
  renderPage(<Memory />);
  await press("Undo: I can't eat shrimps");
  await screen.findByText(/holds again/);
  // Undoing gives back the former wording as an active memory, and does not merely remove the
  // approved one.
  expect(await stored()).toMatchObject([{ body: "I can't eat nuts", status: "active" }]);
});

it("a former fact that is undone after the newer one was remembered takes nothing of that away", async () => {
  const { account, cloud } = service;
  const assertions = cloud.use(createAssertions);
  const said = { origin: "conversation", sourceId: "chat-1" } as const;
  const finding = { quote: "", confidence: 1, kind: "fact", names: [], topics: [] } as const;
  // Without a doubt this is remembered at once. Its id becomes the target of the newer statement,
  // which then has to wait.
  const former = assertions.remember(account.id, { ...said, content: "I live in Bergen", finding });
  assertions.remember(account.id, {
    ...{ ...said, content: "I live in Oslo", targetId: former.memory_id },
    finding: { ...finding, doubt: "contradicts_a_memory" },
  });
  renderPage(<Told />);
  await press("Remember: I live in Oslo");
  // "Remembered" is also the title of the list, so only the status message may count as the sign
  // that the request is done.
  await screen.findByText("Remembered", { selector: "[role=status]" });
  await press("Undo: I live in Bergen");
  await screen.findByText(/says something else by now/);
  // The undo belongs to Bergen, but the memory has said Oslo since the approval. Taking it back
  // would delete the newer fact, so it is refused.
  expect(await stored()).toMatchObject([{ body: "I live in Oslo", status: "active" }]);
});

it("a card that shows a former wording takes away no correction of another device", async () => {
  const { account } = service;
  const id = await remember(account, "I live in Bergen");
  renderPage(<MemoryLibrary />);
  await screen.findByText("I live in Bergen");
  // Sent once the card is on the screen, so the card goes on showing Bergen while the service
  // already holds Oslo.
  await assertMemory(account, "I live in Oslo", { intent: "correction", target_memory_id: id });
  await press("Correct this memory");
  await userEvent.click(screen.getByRole("menuitem", { name: "Outdated" }));
  await screen.findByText(/says something else by now/);
  expect(await stored()).toMatchObject([{ body: "I live in Oslo", status: "active" }]);
});

it("what was learned from chats is listed with the user's words, and goes with one click", async () => {
  const { id } = service.account;
  service.cloud.use(createAssertions).remember(id, {
    ...{ origin: "conversation", content: "I keep geese", sourceId: "chat-1" },
    finding: { quote: "as I keep geese", confidence: 1, kind: "fact", names: [], topics: [] },
  });
  renderPage(<Memory />);
  // The quote may stand in more than one place on the page, so several matches are accepted.
  await screen.findAllByText("as I keep geese");
  await press("Undo: I keep geese");
  await screen.findByText("Forgotten");
  // The memory stays in the list as withdrawn, so undoing a learned fact leaves a trace and does
  // not erase the record.
  expect(await stored()).toMatchObject([{ status: "tombstoned" }]);
});

it("a learned fact that its card calls wrong can no longer be undone", async () => {
  const { id } = service.account;
  const fact = { origin: "conversation", content: "I keep geese", sourceId: "chat-1" } as const;
  service.cloud.use(createAssertions).remember(id, fact);
  renderPage(<Memory />);
  // Waits until the undo button is there; otherwise its absence at the end would also be met by a
  // list that has not loaded.
  await screen.findByRole("button", { name: "Undo: I keep geese" });
  await press(/^Correct/);
  await userEvent.click(await screen.findByRole("menuitem", { name: "Wrong" }));
  await waitFor(() => expect(screen.queryByRole("button", { name: "Undo: I keep geese" })).toBeNull());
});

it("learning is on, and is switched off; an import is offered with its reader and price", async () => {
  await uploadConversation(service.account, { id: "old", tool: "chatgpt", question: "I keep geese." });
  renderPage(<MemorySettings />);
  // One short conversation costs less than a cent, which `priceOf` words as "less than".
  await screen.findByRole("button", { name: /^Find facts in 1 conversation with OpenAI, less than/ });
  const learning = screen.getByRole("switch", { name: "Remember useful things from my chats" });
  // Nothing has set the preference before, so this is the state that a new account starts with.
  expect(learning.getAttribute("aria-checked")).toBe("true");
  await userEvent.click(learning);
  // The switch follows the answer of the service and not the click, so its new state has to be
  // waited for.
  await waitFor(() => expect(learning.getAttribute("aria-checked")).toBe("false"));
  expect((await read("/v1/tesk/memory/learning")).enabled).toBe(false);
});

it("who can read an import on a team's key is said before it is read", async () => {
  const { team } = await service.account.post("/v1/teams", { name: "Farm" }).then(({ body }) => body);
  // The account has entered no key of its own here, so the only estimate comes with the team's
  // key.
  await service.account.post(`/v1/teams/${team.id}/keys/openai`, { key: "sk-test-of-the-farm" });
  await uploadConversation(service.account, { id: "old", tool: "chatgpt", question: "I keep geese." });
  renderPage(<MemorySettings />);
  await screen.findByText(
    /asked on the key of Farm\. Whoever has entered it can read there what you wrote\.$/,
  );
  await press(/^Find facts in 1 conversation with OpenAI/);
  // The team has to travel from the estimate into the request, so that the reading is asked on the
  // very key that the page has named.
  await waitFor(async () =>
    expect((await read("/v1/tesk/memory/learning")).reading).toMatchObject({ team: { name: "Farm" } }),
  );
});

it("a repository's decisions are remembered under their titles, and then count as known", async () => {
  renderPage(<MemorySettings />);
  await userEvent.click(await screen.findByText("For coding projects"));
  // Two headings with one line below each: the heading becomes the summary of a memory, and the
  // line its body.
  const file = new File(["# Tests\nVitest\n# Indent\nTabs"], "CLAUDE.md");
  await userEvent.upload(await screen.findByLabelText("Repository context files"), file);
  await press("Remember these");
  await screen.findByText(/2 already in memory · 0 not in memory yet/);
  expect(await stored()).toMatchObject([
    { summary: "Indent", body: "Tabs" },
    { summary: "Tests", body: "Vitest" },
  ]);
});

it("a topic that another device never remembers stays so, whatever this page still shows", async () => {
  const path = "/v1/tesk/memory/preferences/health";
  await service.account.put(path, { policy: "ask" });
  renderPage(<MemorySettings />);
  const consent = await screen.findByRole("checkbox", { name: "OK to remember sensitive details" });
  // Set after the page has loaded "ask", so the page holds an outdated policy when the box is
  // ticked.
  await service.account.put(path, { policy: "never" });
  await userEvent.click(consent);
  // The consent is added and the policy stays "never". Had the page sent back the policy that it
  // shows, "ask" would have returned.
  await waitFor(async () =>
    expect((await read("/v1/tesk/memory/preferences")).preferences).toEqual([
      { topic: "health", policy: "never", sensitiveConsent: true },
    ]),
  );
});
