/** The pages of the history, against the real service. */

import { act, cleanup, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { createConversationShares } from "#service/areas/history/shares.ts";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { createConversations } from "#service/services/conversations/conversations.ts";
import { createConversationTurns } from "#service/services/conversations/turns.ts";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { createAccountPeople } from "#service/services/people.ts";
import { register, type TestAccount } from "#service/testing/testCloud.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService, type TestService } from "#tests/testService.tsx";
import { apiClient } from "../../lib/api/client.ts";
import { ApiError } from "../../lib/api/errors.ts";
import { ACTIVE_PRIVACY_KEY } from "../../lib/api/privacyMode.ts";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { encryptBlob } from "../../lib/crypto/cipher.ts";
import { clearEncryptionKey, getEncryptionKey, setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { toBase64 } from "../../lib/crypto/encoding.ts";
import { followDeletions } from "../../lib/history/followDeletions.ts";
import { loadOrRecall, nameOfConversation, nameOfList, recallAnswer } from "../../lib/history/keptAnswers.ts";
import { fetchOrRecallConversation, loadConversation } from "../../lib/history/stored.ts";
import { saveChatConversation, uploadConversation as uploadEncrypted } from "../../lib/history/upload.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { personaStore } from "../../lib/stores/personas.ts";
import { projectsStore } from "../../lib/stores/projects.ts";
import { subscribeToasts } from "../../lib/toastBus.ts";
import { listShares } from "./api.ts";
import ChatListView from "./ChatListView.tsx";
import ConversationView from "./ConversationView.tsx";
import Import from "./Import.tsx";
import { importCommand } from "./import/LocalFolderImport.tsx";
import { searchContent } from "./list/contentSearch.ts";
import { deletionStore } from "./list/deletionRun.ts";
import { buildHistoryQuery, DEFAULT_FILTERS } from "./list/filters.ts";
import Projects from "./Projects.tsx";
import SharedConversations from "./SharedConversations.tsx";
import ShareTarget from "./ShareTarget.tsx";
import Sources from "./Sources.tsx";

/**
 * Replaced before each test, so nothing that one test stores is there in the next. The helpers
 * below read it when they are called, and so get the current one.
 */
let service: TestService;
beforeEach(async () => {
  service = await startTestService();
});

/**
 * Writes a fact straight into the service with the conversation as its source. Without such a fact
 * a deletion has nothing learned to ask about.
 */
function learn(conversationId: string, content: string): void {
  const { cloud, account } = service;
  const fact = { origin: "conversation", content, sourceId: conversationId } as const;
  cloud.use(createAssertions).remember(account.id, fact);
}

/**
 * Asks the service and not the page, so a test can tell what is really stored from what is merely
 * shown.
 */
const storedTitles = async () =>
  (await service.account.get("/v1/sync/search")).body.hits.map(({ title }: { title: string }) => title);
/**
 * Reads the titles off the names of the checkboxes: "Select Floor" loses its first seven
 * characters and gives "Floor". The lookahead leaves out the box that selects all. An empty list
 * gives an empty array and no error, so it can be waited for.
 */
const listedTitles = () =>
  screen
    .queryAllByRole("checkbox", { name: /^Select (?!all)/ })
    .map((box) => box.getAttribute("aria-label")?.slice(7));

describe("the list", () => {
  // The three conversations that the tests of the list count on: two that can be read, one of them
  // from another tool, and one marked as encrypted whose blob can't be opened. Totals such as 3,
  // 53 and 453 include them.
  beforeEach(async () => {
    await uploadConversation(service.account, { id: "a", title: "Floor", answer: "The joists hold." });
    await uploadConversation(service.account, {
      id: "b",
      title: "Oslo",
      tool: "claude",
      answer: "Take the train.",
    });
    await service.account.post("/v1/sync/upload", {
      conversationId: "c",
      title: "Locked",
      tool: "dw-web",
      encrypted: true,
      blob: "x",
    });
  });

  // The results stand with the latest upload first, hence Locked before Oslo. A search of the
  // content ignores case, and its words may stand in another order than in "The joists hold."
  it.each([
    ["?q=flo", ["Floor"]],
    ["?mode=regex&q=^(oslo|locked)$", ["Locked", "Oslo"]],
    ["?tool=claude", ["Oslo"]],
    ["?content=JOISTS", ["Floor"]],
    ["?content=hold+joists", ["Floor"]],
  ])("%s lists %j", async (at, titles) => {
    renderPage(<ChatListView />, { at: `/${at}` });
    await waitFor(() => expect(listedTitles()).toEqual(titles));
    // The locked conversation can't be searched by content, so the hint about it must be there for
    // the two addresses with `content`, and must be missing for those that look at titles, tools
    // or patterns.
    expect(screen.queryByText(/Some encrypted conversations could not be searched/) !== null).toBe(
      at.includes("content"),
    );
  });

  // "night train" is typed key by key. A field that trimmed its value after each key would lose
  // the blank and search for "nighttrain".
  it("finds by shared words what no title names, and keeps a blank that was typed", async () => {
    renderPage(<ChatListView />);
    await userEvent.type(screen.getByRole("searchbox"), "night train");
    await screen.findByText("No conversations match your filters");
    await press("Advanced ▾");
    expect(screen.queryByText(/never sends it to the server/)).toBeNull();
    await press("+ Semantic search");
    // Only "train" occurs in the answer "Take the train."; the semantic search is content with
    // that one shared word.
    await waitFor(() => expect(listedTitles()).toEqual(["Oslo"]));
    // What a filter leaves out must not be among those that "Select all" takes.
    await userEvent.selectOptions(screen.getByLabelText("Filter by tool"), "dw-web");
    // Oslo was uploaded with the tool claude, so this filter has to drop it from the semantic
    // results too.
    await waitFor(() => expect(listedTitles()).toEqual([]));
  });

  // Oslo and Bergen both speak of taking the train, but only Bergen is in the project. If the
  // filter were lost on the way to the semantic search, both would be listed.
  it("looks by meaning within the project whose chats are shown, so that nobody deletes another client's", async () => {
    const answer = "Take the train at nine.";
    await uploadConversation(service.account, { id: "d", title: "Bergen", answer, projectId: "petersen" });
    renderPage(<ChatListView />, { at: "/?tesk_project_id=petersen&q=night+train" });
    await press("+ Semantic search");
    // The score's label shows that the semantic results have arrived; only then does the list's
    // content prove something.
    await screen.findAllByTitle("Semantic similarity score");
    expect(listedTitles()).toEqual(["Bergen"]);
    screen.getByText(/^Only the conversations of one project/);
  });

  // The encoded characters are straight quotes (%22), curly quotes (%E2%80%9C and %E2%80%9D) and a
  // question mark (%3F). "joists floor?" has one word in the title and one in the messages of the
  // same conversation.
  it.each([
    ["?q=oslo+train", ["The train to Oslo"]],
    ["?q=%22floor%22", ["Floor"]],
    ["?q=%E2%80%9Cthe+joists%E2%80%9D", ["Floor"]],
    ["?content=%22the+joists%22", ["Floor"]],
    ["?q=joists+floor%3F", ["Floor"]],
    ["?q=joists%3F", ["Floor"]],
  ])("%s lists %j, as people ask a search engine", async (at, titles) => {
    // This title has both words of "oslo train", though in the other order. The older Oslo chat
    // has one in its title and one in its answer, and must not be listed as long as a title has
    // both.
    await uploadConversation(service.account, {
      id: "d",
      title: "The train to Oslo",
      question: "When does it go?",
      answer: "At 9.",
    });
    renderPage(<ChatListView />, { at: `/${at}` });
    await waitFor(() => expect(listedTitles()).toEqual(titles));
  });

  // Farm is the active project once the projects are loaded, which the check before the page is
  // drawn makes sure of. Only the link on House's empty list can have changed it afterwards.
  it("begins the first chat of a project in that project", async () => {
    await service.account.post("/v1/projects", { title: "Farm" });
    const { project } = (await service.account.post("/v1/projects", { title: "House" })).body;
    await projectsStore.getState().load();
    expect(projectsStore.getState().activeProject?.title).toBe("Farm");
    renderPage(<ChatListView />, { at: `/?tesk_project_id=${project.id}` });
    await press("Start chatting", "link");
    expect(projectsStore.getState().activeProject?.title).toBe("House");
  });

  // `service.fail` makes the request fail until the function that it returned is called, so the
  // same button can be tried against a broken and then a mended service.
  it("keeps what could not be deleted listed and selected, and deletes it with the next try", async () => {
    const mend = service.fail("DELETE /v1/threads");
    renderPage(<ChatListView />);
    await userEvent.click(await screen.findByLabelText("Select all filtered conversations"));
    await press("Delete selected (3)");
    await userEvent.click(within(screen.getByRole("alertdialog")).getByRole("button", { name: "Delete" }));
    await screen.findByText(/Delete result: 3 conversations could not be deleted/);
    // The page reports three failures, and the service must agree that all three are still there.
    expect(await storedTitles()).toHaveLength(3);
    mend();
    // The name still says 3 although nothing was selected again, which shows that the failed ones
    // kept their selection.
    await press("Delete selected (3)");
    await userEvent.click(within(screen.getByRole("alertdialog")).getByRole("button", { name: "Delete" }));
    await screen.findByText("Nothing here yet.");
    expect(await storedTitles()).toEqual([]);
  });

  // The deletion has to outlive the page that began it. The request is held, the page is taken
  // away, and a new one must find the same run under way.
  it("shows a deletion of many to whoever comes back from another page, and asks there what memory shall forget", async () => {
    // Without this fact the question about memory at the end would not come up.
    learn("a", "The joists are oak.");
    const letGo = service.hold("DELETE /v1/threads");
    const { unmount } = renderPage(<ChatListView />);
    await userEvent.click(await screen.findByLabelText("Select all filtered conversations"));
    await press("Delete selected (3)");
    await userEvent.click(within(screen.getByRole("alertdialog")).getByRole("button", { name: "Delete" }));
    await screen.findByText("Deleting 3…");
    // Unmounted while the request still hangs, so the rest of the run happens without the page
    // that started it.
    unmount();
    renderPage(<ChatListView />);
    await screen.findByText("Deleting 3…");
    letGo();
    await screen.findByText("Forget what was learned from them, too?");
    await press("Keep");
    await screen.findByText("Nothing here yet.");
  });

  // Fails and is held at once: the request waits until it is let go, and then ends in the failure.
  // That puts the end of the run at a moment when no page is shown.
  it("tells whoever comes back after the end of a deletion what could not be deleted", async () => {
    service.fail("DELETE /v1/threads");
    const letGo = service.hold("DELETE /v1/threads");
    const { unmount } = renderPage(<ChatListView />);
    await userEvent.click(await screen.findByLabelText("Select all filtered conversations"));
    await press("Delete selected (3)");
    await userEvent.click(within(screen.getByRole("alertdialog")).getByRole("button", { name: "Delete" }));
    await screen.findByText("Deleting 3…");
    unmount();
    letGo();
    // Waits in the store, since no page is there to look at. The new page is drawn only after the
    // end, so it must take the result from what was kept.
    await waitFor(() => expect(deletionStore.getState().end).toBeDefined());
    renderPage(<ChatListView />);
    await screen.findByRole("button", { name: "Delete selected (3)" });
    screen.getByText(/Delete result: 3 conversations could not be deleted/);
  });

  it("asks whether memory shall forget what it learned from a deleted conversation", async () => {
    learn("a", "The joists are oak.");
    renderPage(<ChatListView />);
    await press("Delete Floor");
    // Deleting a single conversation is confirmed in place with "Confirm", whereas the deletion of
    // many opens an alert dialog.
    await press("Confirm");
    await screen.findByText("Forget what was learned from it, too?");
    await press("Delete from memory");
    // The memory is removed by a request of its own after the press, so the check is repeated
    // until the service has no active memory left.
    await waitFor(async () =>
      expect((await service.account.get("/v1/tesk/memory?status=active")).body.memories).toEqual([]),
    );
  });

  // Fifty more make 53 conversations, and a page holds 50. Floor was uploaded first, so it stands
  // on the second page and appears only after "Load more".
  it("pages, and never shows a failed load as an empty history", async () => {
    for (let at = 0; at < 50; at++) await uploadConversation(service.account, { id: `more ${at}` });
    const mend = service.fail("GET /v1/sync/search");
    renderPage(<ChatListView />);
    await screen.findByText(/Failed to load history: That did not work/);
    // Checked while the failure is on the screen: someone who read "Nothing here yet." could
    // believe that the history is lost.
    expect(screen.queryByText("Nothing here yet.")).toBeNull();
    mend();
    await press("Try again");
    await userEvent.click(await screen.findByText("Load more"));
    await screen.findByText("Floor");
  });

  it("selects, and matches exactly, also what is not loaded yet", async () => {
    for (let at = 0; at < 50; at++) await uploadConversation(service.account, { id: `more ${at}` });
    const { unmount } = renderPage(<ChatListView />);
    await userEvent.click(await screen.findByLabelText("Select all filtered conversations"));
    // 53 is the number of all that match, while only 50 rows are loaded, so the selection can't be
    // made from the rows alone.
    await screen.findByRole("button", { name: "Delete selected (53)" });
    unmount();
    // Floor isn't among the first 50, so an exact match made only in the loaded rows would find
    // nothing.
    renderPage(<ChatListView />, { at: "/?mode=exact&q=floor" });
    await waitFor(() => expect(listedTitles()).toEqual(["Floor"]));
  });

  // No title has "joists" at first, so the messages decide. Once a title has it, that title alone
  // is listed, and the match in the messages is offered behind "Show it".
  it("searches the titles first and then the messages, and offers every tool of the account", async () => {
    const { unmount } = renderPage(<ChatListView />, { at: "/?q=joists" });
    await screen.findByText("No title matches. 1 chat has “joists” in its messages.");
    await waitFor(() => expect(listedTitles()).toEqual(["Floor"]));
    unmount();
    await uploadConversation(service.account, {
      id: "titled",
      title: "Of joists",
      question: "Nails?",
      answer: "Screws.",
    });
    renderPage(<ChatListView />, { at: "/?q=joists" });
    await waitFor(() => expect(listedTitles()).toEqual(["Of joists"]));
    await press("Show it");
    expect(screen.queryByText(/^No title matches/)).toBeNull();
    await waitFor(() => expect(listedTitles()).toEqual(["Floor"]));
    await userEvent.click(screen.getByLabelText("Filter by tool"));
    // Oslo, the chat uploaded with claude, isn't in the list at this point. The options must
    // therefore come from the whole account and not from the rows shown.
    screen.getByRole("option", { name: "Claude" });
  });

  it("shows an old chat with the searched word in its messages long before years of them are searched", async () => {
    // 450 conversations without a message, saved in one go because as many uploads would take
    // long. With the three from above there are 453 to search.
    const others = Array.from({ length: 450 }, (_, at) => ({
      id: `other ${at}`,
      conversation: { tool: "claude", title: `Other ${at}`, encrypted: false, blob: '{"messages":[]}' },
    }));
    service.cloud.use(createConversations).saveTogether(service.account.id, others);
    // The first, second and third group.
    const releases = ["find", "fin", "fi"].map((start) =>
      service.hold(`POST /v1/sync/conversations/${start}`),
    );
    renderPage(<ChatListView />, { at: "/?q=joists" });
    await waitFor(() => expect(service.requests).toContain("GET /v1/sync/semantic-search"));
    // Lets the other requests finish first, so that what happens next depends on the held groups
    // alone.
    await service.settle();
    // Releases two groups and keeps the third. Floor has to be listed by then, with 400 searched
    // and 53 still to come.
    for (const release of releases.slice(0, 2)) release();
    await waitFor(() => expect(listedTitles()).toEqual(["Floor"]));
    screen.getByText("400 of 453 searched");
    releases[2]?.();
    await screen.findByText("No title matches. 1 chat has “joists” in its messages.");
  });

  // Both the list and the search of the messages are held, to stop the page between the two steps,
  // where the titles have given nothing and the messages are still unknown.
  it("says that nothing matches only once the messages are searched too", async () => {
    const release = service.hold("POST /v1/sync/conversations/find");
    const waiting = service.hold("GET /v1/sync/search");
    renderPage(<ChatListView />, { at: "/?q=joists" });
    await waitFor(() => expect(service.requests).toContain("GET /v1/sync/search"));
    // A new hold on the same route, set before the first is released, catches the page's next
    // request for the list. The first request goes on and the second one waits.
    const list = service.hold("GET /v1/sync/search");
    waiting();
    await waitFor(() =>
      expect(service.requests.filter((one) => one === "GET /v1/sync/search")).toHaveLength(2),
    );
    // Two list requests have been made and the messages aren't searched yet. An empty result would
    // be announced too early here.
    expect(screen.queryByText("No conversations match your filters")).toBeNull();
    list();
    release();
    await waitFor(() => expect(listedTitles()).toEqual(["Floor"]));
  });

  // "anna" stands in "Savannah" and "berg" in "Heidelberg", so both parts are found although
  // nobody of that name is mentioned. The page has to say that they don't stand together.
  it("never says that chats have a name whose parts only stand apart in them, which somebody may delete them for", async () => {
    await uploadConversation(service.account, {
      id: "d",
      title: "Trip",
      answer: "Savannah, then Heidelberg.",
    });
    const text = /1 chat has the words “anna berg” in its messages, but not together/;
    // The same hint is due by both ways: the search that falls back from titles to messages, and
    // the search of the content alone.
    for (const at of ["/?q=anna+berg", "/?content=anna+berg"]) {
      const { unmount } = renderPage(<ChatListView />, { at });
      await waitFor(() => expect(listedTitles()).toEqual(["Trip"]));
      await screen.findByText(text);
      unmount();
    }
    // "then Heidelberg" does stand together in the answer, so here the hint must be missing.
    renderPage(<ChatListView />, { at: "/?content=then+heidelberg" });
    await waitFor(() => expect(listedTitles()).toEqual(["Trip"]));
    expect(screen.queryByText(/not together/)).toBeNull();
  });

  // This row comes from the search of the messages and not from the list of titles, so the
  // deletion has to reach those results as well.
  it("takes a deleted conversation off the list also where only its messages had the searched word", async () => {
    renderPage(<ChatListView />, { at: "/?q=joists" });
    await press("Delete Floor");
    await press("Confirm");
    await screen.findByText("No conversations match your filters");
    expect(listedTitles()).toEqual([]);
  });

  // Boiler 0 is the oldest of 51 and falls just outside the first 50. It can be listed only once
  // the held request for the rest has been answered.
  it("shows the newest encrypted titles before all others are here", async () => {
    authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
    const record = { tool: "chatgpt", messages: [], created_at: "2024-05-01T10:00:00.000Z" };
    for (let at = 0; at < 51; at++)
      await uploadEncrypted({ ...record, title: `Boiler ${at}` }, { conversationId: `b${at}` });
    const release = service.hold("GET /v1/sync/delta");
    renderPage(<ChatListView />);
    await waitFor(() => expect(listedTitles()).toHaveLength(50));
    expect(listedTitles()).not.toContain("Boiler 0");
    release();
    await waitFor(() => expect(listedTitles()).toContain("Boiler 0"));
  });

  it("says that titles are encrypted where their key is missing, and lists them once it is there", async () => {
    // Kept in a variable because clearEncryptionKey takes it away from the browser; the test puts
    // it back later, as entering the passphrase would.
    const key = getEncryptionKey();
    authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
    const record = { tool: "chatgpt", messages: [], created_at: "2024-05-01T10:00:00.000Z" };
    await uploadEncrypted({ ...record, title: "Boiler" }, { conversationId: "b" });
    await clearEncryptionKey();
    // Empties the record of requests in place, so that the check below sees only what the page
    // itself asks for.
    service.requests.length = 0;
    renderPage(<ChatListView />);
    await screen.findByRole("button", { name: "Enter your passphrase" });
    // Without the key the encrypted titles could not be read, so fetching them would be of no use.
    expect(service.requests).not.toContain("GET /v1/sync/delta");
    act(() => setEncryptionKey(key));
    await waitFor(() => expect(listedTitles()).toContain("Boiler"));
    expect(screen.queryByText(/titles are encrypted/)).toBeNull();
  });

  // Two ways of storing are covered: one through today's upload, and one sent directly, whose real
  // title is only inside the encrypted blob.
  it("shows and searches the titles and dates that only this browser can read, new and old", async () => {
    authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
    const messages = [{ role: "user", content: "Hi" }];
    const record = { tool: "chatgpt", messages, created_at: "2024-05-01T10:00:00.000Z" };
    // Only this record has a later update, so the May 2 shown further down must come from the
    // decrypted content.
    const dated = { ...record, updated_at: "2024-05-02T10:00:00.000Z" };
    await uploadEncrypted({ ...dated, title: "The boiler" }, { conversationId: "new" });
    await service.account.post("/v1/sync/upload", {
      conversationId: "old",
      title: "Private conversation",
      tool: "chatgpt",
      encrypted: true,
      blob: await encryptBlob(getEncryptionKey() as Uint8Array<ArrayBuffer>, {
        ...record,
        title: "The dentist",
      }),
    });

    // The query ends in a blank and the range ends with 2024. Both chats are found only if the
    // page uses their decrypted titles and dates, since the service knows neither.
    const { unmount } = renderPage(<ChatListView />, { at: "/?q=the%20&date=custom&to=2024-12-31" });
    await waitFor(() => expect(listedTitles()).toEqual(["The boiler", "The dentist"]));
    screen.getByText(/May 2, 2024/);
    unmount();
    const { hits } = (await service.account.get("/v1/sync/search?tool=chatgpt")).body;
    expect(hits).toHaveLength(2);
    // The other half of the promise: the service has the same neutral title for both, and dates of
    // the upload that lie after 2024, not those of the conversation.
    for (const { title, updated_at } of hits) {
      expect(title).toBe("Private conversation");
      expect(Date.parse(updated_at)).toBeGreaterThan(Date.parse("2025-01-01"));
    }
  });

  // Floor was uploaded unencrypted, but the account's mode is what counts: the search has to run
  // in the browser, without the request that would carry the words.
  it("tells the service nothing of what somebody with end-to-end encryption looks for", async () => {
    authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
    renderPage(<ChatListView />, { at: "/?content=JOISTS" });
    await waitFor(() => expect(listedTitles()).toEqual(["Floor"]));
    expect(service.requests).not.toContain("POST /v1/sync/conversations/find");
    cleanup();
    // Also without a key, when the encrypted titles can't be read, the page must not fall back to
    // asking the service.
    await clearEncryptionKey();
    renderPage(<ChatListView />, { at: "/?q=flo" });
    await waitFor(() => expect(listedTitles()).toEqual(["Floor"]));
    // Looks through the arguments of each fetch in this test, so the typed word may not turn up in
    // an address either.
    expect(vi.mocked(globalThis.fetch).mock.calls.join()).not.toContain("flo");
  });

  it("searches more encrypted chats than a browser can hold", async () => {
    authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
    // The map of texts already holds 100 million characters, which stands for a browser that has
    // no room for more.
    const texts = new Map([["all others", "x".repeat(100_000_000)]]);
    const search = { query: {}, text: "joists", mode: "contains", isWanted: () => true, onProgress() {} };
    const { found } = await searchContent({ ...search, texts });
    expect(found.map(({ title }) => title)).toEqual(["Floor"]);
    // Floor was found, and still the map holds only its old entry. A text that no longer fits is
    // searched and then let go, and nothing already kept is pushed out for it.
    expect([...texts.keys()]).toEqual(["all others"]);
  });

  it("sends a custom range as whole days where the reader is, and no pattern to the service", () => {
    // The expected times depend on the time zone, so it is fixed for this test and restored when
    // the test has finished, even if it fails.
    vi.stubEnv("TZ", "America/New_York");
    onTestFinished(() => void vi.unstubAllEnvs());
    // Clocks in New York go forward on this day. It begins at 05:00 UTC, five hours behind, and
    // ends just before 04:00 UTC, four hours behind, so it has 23 hours. Adding 24 hours to the
    // start would reach into the next day.
    const range = { date: "custom", from: "2026-03-08", to: "2026-03-08" };
    // "(" isn't even a valid pattern. The expected query has neither `q` nor `mode`, so a pattern
    // stays in the browser.
    expect(buildHistoryQuery({ ...DEFAULT_FILTERS, q: "(", mode: "regex", ...range }, null)).toEqual({
      from: "2026-03-08T05:00:00.000Z",
      to: "2026-03-09T03:59:59.999Z",
      limit: 50,
    });
  });
});

describe("the viewer", () => {
  // The id "a/b" contains a slash on purpose. It has to be encoded wherever it becomes part of an
  // address, or the route would see two segments.
  const open = () => renderPage(<ConversationView />, { at: "/c/a%2Fb", path: "/c/:id" });

  it("pairs an answer with its snapshot, fetches the trace on request, and leads on into the same chat", async () => {
    await uploadConversation(service.account, { id: "a/b", title: "Floor" });
    const { body: persona } = await service.account.post("/v1/corvane/personas", { name: "Sage" });
    await personaStore.getState().hydrate();
    // The raw values behind the line that is checked below: openai is shown as OpenAI, "x/gpt"
    // loses what stands before the slash, and 0.5 becomes ~$0.5000.
    const snapshot = {
      persona_id: persona.id,
      vendor: "openai",
      model: "x/gpt",
      cost_usd: 0.5,
      artifacts_active: [],
      fallback_chain: [],
    };
    // Recorded directly in the service for turn 0, the first question. The trace has another cost
    // than the snapshot, so the test can tell which of the two is shown.
    service.cloud.use(createConversationTurns).record(service.account.id, "a/b", {
      turnIndex: 0,
      snapshot,
      trace: { cost_usd: 0.000042, latency_ms: 7 },
    });
    learn("a/b", "The floor is oak.");
    open();
    await screen.findByText("Sage · OpenAI · gpt · ~$0.5000");
    await screen.findByRole("button", { name: "Undo: The floor is oak." });
    // The trace is fetched only on demand; this is checked before the button is pressed, when no
    // request may have asked for it.
    expect(service.requests.join()).not.toContain("trace");
    await press("Show execution trace ↓");
    await screen.findByText("cost: $0.000042 latency: 7ms");
    expect(screen.getByText("Continue in Corvane →").getAttribute("href")).toBe("/app/chat?thread=a%2Fb");
  });

  it("says of each answer below a pasted text who has given it", async () => {
    // The role follows from the last character: texts that end in a full stop are answers. The
    // pasted text and "First?" are therefore two messages of the user in a row.
    const messages = ["A pasted text", "First?", "One.", "Second?", "Two."].map((content) => ({
      role: content.endsWith(".") ? "assistant" : "user",
      content,
    }));
    await uploadConversation(service.account, { id: "a/b", record: { messages } });
    // Half of one, rounded down, is 0, and half of three is 1. The viewer must count in the same
    // way, or the pasted text would shift each model to the wrong answer.
    const turns = service.cloud.use(createConversationTurns);
    // The service halves how many messages stand before a question: here one, and then three.
    for (const [turnIndex, model] of ["x/first", "x/second"].entries())
      turns.record(service.account.id, "a/b", {
        turnIndex,
        snapshot: { vendor: "openai", model, artifacts_active: [], fallback_chain: [] },
        trace: {},
      });
    open();
    await screen.findByText("OpenAI · second");
    // The articles come in the order of the page, so the first is "One." and the second is "Two."
    const [first, second] = screen.getAllByRole("article", { name: "AI" });
    expect(first?.textContent).toContain("OpenAI · first");
    expect(second?.textContent).toContain("OpenAI · second");
  });

  // Both wordings have to be visible: the original in `content` and the one in `_rewritten`.
  // Showing only the first would hide what the conversation continues from.
  it("shows an answer with its rewritten version, from which later questions go on", async () => {
    const answer = { role: "assistant", content: "Oak.", _rewritten: "The floor is of oak." };
    await uploadConversation(service.account, { id: "a/b", record: { messages: [answer] } });
    open();
    await screen.findByText("Oak.");
    screen.getByText("The floor is of oak.");
  });

  it("shows an encrypted conversation as soon as the key arrives", async () => {
    const key = getEncryptionKey();
    authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
    // Saved while the key is still there, so that it is stored encrypted; the key is removed only
    // afterwards.
    await saveChatConversation({ conversationId: "a/b", title: "Hidden", messages: [] });
    await clearEncryptionKey();
    open();
    await screen.findByRole("dialog");
    // The key arrives from outside the viewer, which has to notice and open the conversation
    // without being loaded again.
    act(() => setEncryptionKey(key));
    await screen.findByRole("heading", { name: "Hidden" });
  });

  it("says of a conversation that it was deleted on another device", async () => {
    await uploadConversation(service.account, { id: "a/b" });
    // Deleted by a direct request, so this browser learns of it only from the service's answer.
    await service.account.delete("/v1/threads/a%2Fb");
    open();
    await screen.findByText("This conversation has been deleted.");
  });

  it("removes a conversation that has moved to the user's devices from the service", async () => {
    // The two plane fields in the record say that the conversation has moved. Opening it is enough
    // to ask for the removal; the test presses nothing.
    await uploadConversation(service.account, {
      id: "a/b",
      tool: "claude",
      record: { plane: "private", plane_move: "cloud_to_private" },
    });
    open();
    await screen.findByText("Removal requested · confirmed");
    screen.getByText(/lives encrypted on your devices/);
    // The words on the screen alone would not prove it, so the service is asked whether the
    // conversation is gone.
    expect(await storedTitles()).toEqual([]);
  });
});

describe("the import", () => {
  /** Whether the browser would ask before the tab closes. */
  const leaving = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  // Gives the page any value as one JSON file. The name "export.json" doesn't point to a vendor,
  // so the page has to judge by the content.
  const drop = async (content: unknown) =>
    userEvent.upload(
      await screen.findByLabelText(/Drop /),
      new File([JSON.stringify(content)], "export.json"),
    );

  // An object with only a title fits no known export. Once Gemini is picked the file is read
  // again, and then the message is about missing conversations and no longer about an unknown app.
  it("keeps an unknown file until a vendor is picked, and calls one without messages empty", async () => {
    renderPage(<Import />);
    await drop([{ title: "x" }]);
    await screen.findByText(/We couldn't tell which app/);
    await press(/^Gemini/);
    await screen.findByText(/couldn't find any conversations in it/);
  });

  // The file is recognised as a vault, so asking which assistant it came from would only lead the
  // user astray.
  it("offers no assistant for a vault that the window has exported", async () => {
    renderPage(<Import />);
    await drop({ vaultId: "v", bundles: [] });
    await screen.findByText(/Import it there, on the Memory page/);
    expect(screen.queryByText("Re-parse with this app")).toBeNull();
  });

  it("leaves the window's private chats in the file where the service could read them", async () => {
    const messages = [{ role: "user", content: "Which wood?" }];
    const said = { tool: "corvane-desktop", timestamp: 1_800_000_000_000, source: "local", messages };
    // The beginning "private:" of the id is what marks this chat as private; otherwise it is like
    // its neighbours.
    const secret = { ...said, id: "private:2", title: "Debt" };
    const { unmount } = renderPage(<Import />);
    await drop([secret]);
    await screen.findByText(/^1 private chat stays in the file/);
    // With nothing but private chats in the file there is nothing to add, so the button must be
    // disabled.
    expect(screen.getByRole("button", { name: "Add to my history" })).toHaveProperty("disabled", true);
    unmount();
    renderPage(<Import />);
    // Another computer had read it back from such a file.
    const marked = messages.map((message) => ({ ...message, searchable: false }));
    // This id looks ordinary, and only the messages' `searchable: false` still tells that the chat
    // was private. Of the three dropped next, two must stay behind and only Shed may be stored.
    const moved = { ...said, id: "corvane-desktop:3", title: "Will", messages: marked };
    await drop([{ ...said, id: "corvane-desktop:1", title: "Shed" }, secret, moved]);
    await screen.findByText(/^2 private chats stay in the file/);
    await press("Add to my history");
    await screen.findByText(/^Imported 1 conversation /);
    expect(await storedTitles()).toEqual(["Shed"]);
  });

  it("brings back from the account's own export what the account has lost, and nothing twice", async () => {
    const { account } = service;
    for (const id of ["Kept", "Lost"]) await uploadConversation(account, { id });
    // The export is taken before the deletion, so it has both conversations while the account has
    // only one. One is therefore added and one counted as there already.
    const { body } = await account.get("/v1/auth/export");
    await account.delete("/v1/threads/Lost");
    renderPage(<Import />);
    await drop(body);
    await press("Add to my history");
    await screen.findByText("All done!");
    screen.getByText("Imported 1 conversation to your history. 1 was there already.");
    expect((await storedTitles()).sort()).toEqual(["Kept", "Lost"]);
  });

  it("leaves what was said since another account's export was first brought here, and adds what a later one has", async () => {
    // Only the text at position 1 is the assistant's. `later` will come with a second export,
    // while `since` is said here after the first one.
    const [question, answer, later, since] = ["Which wood?", "Larch.", "Which oil?", "Which screws?"].map(
      (content, at) => ({ role: at === 1 ? "assistant" : "user", content }),
    );
    // One whole import with a page of its own, which returns the sentence about the outcome. The
    // chat keeps the id "x" each time, so that later files are seen as the same conversation.
    const bringIn = async (...messages: unknown[]) => {
      const chat = {
        id: "x",
        tool: "dw-web",
        title: "Shed",
        encrypted: false,
        blob: JSON.stringify({ messages }),
      };
      const { unmount } = renderPage(<Import />);
      await drop({ conversations: [chat] });
      await press("Add to my history");
      const { textContent } = await screen.findByText(/^Imported \d/);
      unmount();
      return textContent;
    };
    // Takes the first hit, as one conversation is all that should exist; the check of the titles
    // at the end would show a second one.
    const read = async () => {
      const [{ id }] = (await service.account.get("/v1/sync/search")).body.hits;
      const { messages, revision } = await loadConversation(id);
      return { id, messages, revision, said: messages.map(({ content }) => content) };
    };
    await bringIn(question, answer);
    const { id: conversationId, messages, revision } = await read();
    // Continues the imported chat under a new name. The revision that was just read goes along, so
    // the save builds on the state that is stored.
    await saveChatConversation({
      conversationId,
      title: "My shed",
      messages: [...messages, since as { role: string; content: string }],
      revision,
    });
    // The same file again must not undo what has been added here, and has to count as already
    // there.
    expect(await bringIn(question, answer)).toBe(
      "Imported 0 conversations to your history. 1 was there already.",
    );
    // The file now has a question that the account lacks, and lacks one that the account has. All
    // four must be there afterwards; they are sorted because their order isn't what is tested.
    await bringIn(question, answer, later);
    expect((await read()).said.sort()).toEqual(["Larch.", "Which oil?", "Which screws?", "Which wood?"]);
    // One title shows two things: no second conversation was made, and the user's own name for it
    // was not replaced by "Shed".
    expect(await storedTitles()).toEqual(["My shed"]);
  });

  it("doubles and shortens nothing, whichever exports of a conversation come in whichever order and account", async () => {
    // Waits for the result before the page is taken away, so that one import has ended when the
    // next begins.
    const bringIn = async (content: unknown) => {
      const { unmount } = renderPage(<Import />);
      await drop(content);
      await press("Add to my history");
      await screen.findByText(/^Imported \d/);
      unmount();
    };
    /** Last year's export wrote its times in another way. */
    const exportOf = (zone: string, ...texts: string[]) => [
      {
        ...{ uuid: "c", name: "Shed", created_at: `2026-01-01T10:00:00${zone}` },
        updated_at: `2026-01-01T10:00:0${texts.length}${zone}`,
        chat_messages: texts.map((text, at) => ({
          ...{ text, sender: at % 2 ? "assistant" : "human", created_at: `2026-01-01T10:00:0${at}${zone}` },
        })),
      },
    ];
    // The same conversation twice: "+00:00" and "Z" name the same moment in different letters. The
    // older file has two messages with the answer cut off at "Lar", and an update at second 2; the
    // newer has three messages and second 3.
    const [lastYears, current] = [
      exportOf("+00:00", "Which wood?", "Lar"),
      exportOf("Z", "Which wood?", "Larch.", "Which oil?"),
    ];
    // loadConversation works for whoever is signed in, so the account passed here has to be that
    // one. `sort` compares each list as joined text, which puts "Does it hold?" before "Which
    // wood?".
    const readAll = async (account: TestAccount) => {
      const { hits } = (await account.get("/v1/sync/search")).body;
      const read = await Promise.all(hits.map(({ id }: { id: string }) => loadConversation(id)));
      return read.map((one) => one.messages.map((message: { content: string }) => message.content)).sort();
    };
    const exportAll = async (account: TestAccount) => (await account.get("/v1/auth/export")).body;
    const said = ["Which wood?", "Larch.", "Which oil?"];
    const [ada, eva] = [service.account, await register(service.cloud, "eva@example.org")];

    // The newer file comes first, so the older one must neither shorten the answer to "Lar" nor
    // make a second conversation.
    await bringIn(current);
    await bringIn(lastYears);
    expect(await readAll(ada)).toEqual([said]);

    await uploadConversation(ada, { id: "chat", question: "Does it hold?", answer: "Yes." });
    const toEva = await exportAll(ada);
    // From here the same conversation reaches Eva by two ways: in Ada's account export and in the
    // vendor's own file. It may still be there only once.
    await service.signInAs(eva);
    await bringIn(toEva);
    await bringIn(current);
    expect(await readAll(eva)).toEqual([["Does it hold?", "Yes."], said]);

    // The way back: Eva's export holds copies of what Ada already has, and Ada's account must look
    // as it did before.
    const back = await exportAll(eva);
    await service.signInAs(ada);
    await bringIn(back);
    expect(await readAll(ada)).toEqual([["Does it hold?", "Yes."], said]);
  });

  it("brings an account's projects and memories along, says what stays in the file and what was there already", async () => {
    // The project's memory scope "s" links it to the memory "Wood" below. The new account gives
    // the project another scope, and the memory has to follow it there.
    const shed = {
      id: "p",
      title: "Shed",
      memory_scope_id: "s",
      memory_scope_ids: ["s"],
      system_prompt: "Oak.",
    };
    const chat = { id: "x", tool: "dw-web", title: "Oil", encrypted: false, project_id: "p" };
    const memory = {
      id: "1",
      scope_type: "individual",
      status: "active",
      summary: "My dog",
      body: "I have a dog.",
    };
    // The newest revision comes first, as in an export. Afterwards the memory must have the dog as
    // its text and 2 as its current revision, so the history came along in the right order.
    const revisions = [
      { revision_number: 2, body: "I have a dog." },
      { revision_number: 1, body: "I have a cat." },
    ];
    const blob = JSON.stringify({ messages: [{ role: "user", content: "Which oil?" }] });
    // Two memories can come along, one personal and one of the project. Two others stay behind:
    // the team's, and the review still pending. The rejected review is counted in neither number.
    const file = {
      account: {},
      projects: [{ ...shed, preferred_vendors: [] }],
      conversations: [{ ...chat, blob }],
      memories: [
        { ...memory, revisions },
        { ...memory, id: "2", scope_type: "team", scope_id: "t" },
        { ...memory, id: "3", scope_type: "project", scope_id: "s", summary: "Wood", body: "It is of oak." },
      ],
      memory_reviews: [
        { state: "pending", candidate: { content: "I have no dog any more.", targetMemoryId: "1" } },
        { state: "rejected", candidate: { content: "I have two dogs.", targetMemoryId: "1" } },
      ],
    };
    // The same file is brought in twice. The second time both memories are recognised, and the
    // checks after the loop would fail if anything had been doubled.
    for (const outcome of ["2 memories came along.", "0 memories came along. 2 were there already."]) {
      const { unmount } = renderPage(<Import />);
      await drop(file);
      await screen.findByText("1 project and 2 memories will come along.");
      screen.getByText(/costs, .*stay in the file, and 2 memories of teams or still to be decided on/);
      await press("Add to my history");
      await screen.findByText(outcome);
      unmount();
    }
    const { projects } = (await service.account.get("/v1/projects")).body;
    const [project] = projects.filter(({ title }: { title: string }) => title === "Shed");
    // Compared with the project's own scope id, because the old "s" means nothing in this account.
    expect(project).toMatchObject({ system_prompt: "Oak.", memory_scope_ids: [project.memory_scope_id] });
    const { memories } = (await service.account.get("/v1/tesk/memory")).body;
    expect(memories).toMatchObject([
      { summary: "My dog", body: "I have a dog.", current_revision: 2, scope_type: "individual" },
      { summary: "Wood", scope_id: project.memory_scope_id },
    ]);
    // The chat named its project by the file's id "p", so it must have been moved to the id that
    // the project was given here.
    const { hits } = (await service.account.get(`/v1/sync/search?tesk_project_id=${project.id}`)).body;
    expect(hits).toMatchObject([{ title: "Oil" }]);
  });

  it("opens the encrypted conversations of an export with their passphrase, and says how many are left out", async () => {
    // Makes a key and the salt that belongs to it. The file carries only the salt, and with it the
    // page can derive the same key from the passphrase.
    const { encKey, salt } = await deriveSignInKeys("rain on the roof");
    const chat = { title: "Rain", messages: [{ role: "user", content: "Will it rain?" }] };
    const conversation = { id: "x", tool: "dw-web", title: "Private conversation", encrypted: true };
    renderPage(<Import />);
    await drop({
      account: { encryption_salt: toBase64(salt) },
      conversations: [{ ...conversation, blob: await encryptBlob(encKey, chat) }],
    });
    await screen.findByText(/^1 conversation in this export is end-to-end encrypted/);
    // The wrong passphrase comes first, to show that the page says so and allows another try.
    for (const [passphrase, outcome] of [
      ["sun on the roof", "That is not the passphrase of this export."],
      ["rain on the roof", "Found 1 conversation, 1 message"],
    ] as const) {
      // The field may still be open after the failed try, so the button is pressed only when the
      // field isn't there.
      if (!screen.queryByLabelText("Passphrase")) await press("Enter the passphrase");
      await userEvent.clear(screen.getByLabelText("Passphrase"));
      await userEvent.type(screen.getByLabelText("Passphrase"), passphrase);
      await press("Open them");
      await screen.findByText(outcome);
    }
    await press("Add to my history");
    await screen.findByText("All done!");
    // The real title was inside the encrypted blob; outside it the file says only "Private
    // conversation".
    expect(await storedTitles()).toEqual(["Rain"]);
  });

  // Project "o" has an empty title, and memory 2 has "yesterday" where a time belongs. Each stands
  // before or between good entries, so stopping at the first failure would lose what follows.
  it("brings an export's other projects and memories along when one of each can't be read", async () => {
    const memory = { scope_type: "individual", status: "active" };
    const blob = JSON.stringify({ messages: [{ role: "user", content: "Which oil?" }] });
    const project = { memory_scope_ids: [], system_prompt: "", preferred_vendors: [] };
    renderPage(<Import />);
    await drop({
      account: {},
      conversations: [{ id: "x", tool: "dw-web", title: "Oil", encrypted: false, project_id: "p", blob }],
      projects: [
        { ...project, id: "o", memory_scope_id: "t", title: "" },
        { ...project, id: "p", memory_scope_id: "s", title: "Shed" },
      ],
      memories: [
        { ...memory, id: "1", body: "I have a dog." },
        { ...memory, id: "2", body: "I have a cat.", said_at: "yesterday" },
        { ...memory, id: "3", body: "I have a boat." },
      ],
    });
    await press("Add to my history");
    await screen.findByText("2 memories came along.");
    screen.getByText(/^1 couldn't be added/);
    const { projects } = (await service.account.get("/v1/projects")).body;
    const { id } = projects.find(({ title }: { title: string }) => title === "Shed");
    // The chat must still find its way into Shed, although the project before it in the file could
    // not be made.
    const { hits } = (await service.account.get(`/v1/sync/search?tesk_project_id=${id}`)).body;
    expect(hits).toMatchObject([{ title: "Oil" }]);
  });

  it("brings nothing of an export into the account of whoever signs in before it is done", async () => {
    // Keeps the import busy with the conversations, before the memories have their turn, so that
    // the account can change in between.
    const arrive = service.hold("POST /v1/sync/uploads");
    renderPage(<Import />);
    const blob = JSON.stringify({ messages: [{ role: "user", content: "Which oil?" }] });
    await drop({
      account: {},
      conversations: [{ id: "x", tool: "dw-web", title: "Oil", encrypted: false, blob }],
      memories: [{ id: "1", scope_type: "individual", status: "active", body: "I have a dog." }],
    });
    await press("Add to my history");
    await screen.findByText(/^Adding your conversations/);
    const { user } = authStore.getState();
    // Only the id of the user in the store changes, which is what the running import has to
    // notice.
    act(() => authStore.setState({ user: user && { ...user, id: "another" } }));
    arrive();
    // The browser stops asking before the tab closes once the run has ended. Checking the memories
    // earlier would prove nothing, as they might still come.
    await waitFor(() => expect(leaving()).toBe(false));
    expect((await service.account.get("/v1/tesk/memory")).body.memories).toEqual([]);
  });

  it("never says that all is done when nothing arrived", async () => {
    // Conversations can go up singly or together, so both routes have to fail for nothing to
    // arrive.
    for (const path of ["upload", "uploads"]) service.fail(`POST /v1/sync/${path}`);
    renderPage(<Import />);
    await drop([{ query: "Why?", answer: "So." }]);
    await press("Add to my history");
    await screen.findByText("Import finished");
    // The mark of a finished import may not be set either, or other places could take the import
    // as done.
    expect(localStorage.getItem("dw_import_done")).toBeNull();
  });

  it("saves a pasted text", async () => {
    renderPage(<Import />, { at: "/?tab=paste" });
    // The blanks around the title are typed on purpose; the stored title must be without them.
    await userEvent.type(screen.getByLabelText("Title (optional)"), " Notes ");
    await userEvent.type(screen.getByLabelText(/Content/), "Geese");
    await press("Save to history");
    await screen.findByText("All done!");
    expect(await storedTitles()).toEqual(["Notes"]);
  });

  it("says that no vendor's memory can be synced, and asks for no key", async () => {
    renderPage(<Import />, { at: "/?tab=live-sync" });
    await screen.findByText(/No assistant offers its memory by API/);
    expect(screen.queryByLabelText(/API key/)).toBeNull();
  });

  it("goes on behind other pages, shows again, asks before the tab closes, and tells its end anywhere", async () => {
    // The promise's function runs at once, so `arrive` already is the resolver when the upload is
    // started. The empty function only satisfies the type until then.
    let arrive = () => {};
    const upload = new Promise<void>((resolve) => {
      arrive = resolve;
    });
    // Holds each post until `arrive` is called. The one answer has the fields of several routes,
    // because this mock stands in for all posts of the run.
    const post = vi.spyOn(apiClient, "post").mockImplementation(async () => {
      await upload;
      return { conversations: [], removed: [], rest: [], ids: [] };
    });
    const toasts: string[] = [];
    onTestFinished(subscribeToasts(({ message }) => toasts.push(message)));
    // Two files with one conversation of one message each, which gives the "2 conversations, 2
    // messages" expected below and shows that several files are taken together.
    const files = ["a", "b"].map(
      (id) =>
        new File([JSON.stringify([{ uuid: id, name: id, chat_messages: [{ text: id }] }])], `${id}.json`),
    );

    const page = renderPage(<Import />);
    await userEvent.upload(await screen.findByLabelText(/Drop /), files);
    await screen.findByText("Found 2 conversations, 2 messages");
    await press("Add to my history");
    await screen.findByText("Adding your conversations… 0 of 2");
    expect(leaving()).toBe(true);
    // The import has to go on without its page, and a page opened later has to show the same
    // progress and not an empty form.
    page.unmount();
    const again = renderPage(<Import />);
    await screen.findByText("Adding your conversations… 0 of 2");
    again.unmount();

    arrive();
    // No page is mounted now, so the toast is the only way in which the user can learn of the end.
    await waitFor(() => expect(toasts).toEqual(["Imported 2 conversations from Claude."]));
    expect(leaving()).toBe(false);
    post.mockRestore();
    // The result is still kept for whoever opens the page after the end.
    renderPage(<Import />);
    await screen.findByText("Imported 2 conversations to your history.");
  });

  it("brings what ChatGPT remembered, once, into the list of imported memory", async () => {
    // What makes this a memory is the recipient "bio"; the words themselves are in `parts`. The
    // user's own request beside it must not become an entry.
    const message = { author: { role: "assistant" }, recipient: "bio", content: { parts: ["Likes tea."] } };
    const asked = { author: { role: "user" }, content: { parts: ["Remember that I like tea."] } };
    // The first import brings the memory and offers the link to it. The second finds it there
    // already and must not offer the link, and one entry remains in the list.
    for (const came of [true, false]) {
      const { unmount } = renderPage(<Import />);
      await drop([{ id: "g", title: "Tea", mapping: { a: { message: asked }, b: { message } } }]);
      await press("Add to my history");
      await screen.findByText("All done!");
      expect(screen.queryByText("See what it remembered") !== null).toBe(came);
      unmount();
    }
    const { entries } = (await service.account.get("/v1/vendor-memory")).body;
    expect(entries).toMatchObject([{ vendor_name: "openai", content: "Likes tea." }]);
  });

  it("escapes what a shell would run in a folder's name", () => {
    // Inside double quotes a shell still reacts to quotes, dollar signs, backticks and
    // backslashes, so each gets a backslash before it. The doubled ones here are JavaScript's own
    // spelling: the single backslash at the end of the name becomes two in the command.
    expect(importCommand('a "b" $(c) `d` \\')).toBe('dw import "a \\"b\\" \\$(c) \\`d\\` \\\\"');
  });

  it("says at the next visit that the last one ended with its page", async () => {
    // The note that a running import leaves behind. Its tab is called "ended", which isn't the tab
    // of this test, and it belongs to the signed-in account, so the page can report 12 of 30.
    const underway = { tab: "ended", vendor: "ChatGPT", what: "conversations", done: 12, total: 30 };
    const accountId = service.account.id;
    localStorage.setItem("dw_import_underway", JSON.stringify({ accountId, ...underway }));
    renderPage(<Import />);
    await screen.findByText(/after 12 of 30 conversations from ChatGPT/);
    await press("Dismiss");
    // Dismissing must remove the note itself, or the message would come back with the next visit.
    expect(localStorage.getItem("dw_import_underway")).toBeNull();
  });
});

it("a source is added with only the field that is shown, and removed again", async () => {
  renderPage(<Sources />);
  await press("Add your first source");
  // The address is typed and then left behind by switching to text. The source must be saved with
  // `source_url: null`, so the hidden field was not sent along.
  await userEvent.type(screen.getByLabelText(/URL/), "https://example.org");
  await press("Text");
  await userEvent.type(screen.getByLabelText(/Content/), "Geese fly south");
  await press("Add source");
  await press("Remove Geese fly south");
  expect((await service.account.get("/v1/sources")).body.sources).toMatchObject([
    { status: "ready", source_url: null },
  ]);
  // The first press only asked; the source was still there in the check between, and this second
  // press removes it.
  await press("Remove");
  await screen.findByText("No sources yet");
});

it("a source belongs to the project that the page shows, and the list names it", async () => {
  const { account } = service;
  const add = async (title: string) => (await account.post("/v1/projects", { title })).body.project.id;
  const [barn, pond] = [await add("Barn"), await add("Pond")];
  // The page loads its projects while Barn is active, and Pond is activated after that without the
  // page being told. Page and service now disagree about the active project.
  await account.post(`/v1/projects/${barn}/activate`);
  await projectsStore.getState().load();
  // In the window.
  await account.post(`/v1/projects/${pond}/activate`);
  // Sent without the page, so it lands in Pond, the project active at the service.
  await account.post("/v1/sources", { type: "text", title: "Deadlines", content: "June", scope: "project" });
  renderPage(<Sources />);
  expect(await screen.findByText("Pond")).toBeTruthy();
  await press("+ Add source");
  await press("Text");
  await userEvent.type(screen.getByLabelText(/Content/), "Deadlines");
  await userEvent.selectOptions(screen.getByLabelText("Scope"), "Project");
  // Sent from the page, which still shows Barn. The source has to go there and not to Pond.
  await press("Add source");
  expect(await screen.findByText("Barn")).toBeTruthy();
});

it("shared content becomes a memory, after a private chat, too", async () => {
  // Leaves the mode of a private chat behind. saveSharedContent names its own mode with the
  // request, so the shared page is remembered all the same.
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "private");
  renderPage(<ShareTarget />, { at: "/?title=Tides&url=https://example.org" });
  await press("Save to Memory");
  await screen.findByText("Capture path: tier2-pwa-share-target");
  expect((await service.account.get("/v1/tesk/memory")).body.memories).toMatchObject([{ summary: "Tides" }]);
});

it("shares that a filter hides stay selected, are counted, and are revoked with the others", async () => {
  const { account, cloud } = service;
  await uploadConversation(account, { id: "a" });
  // Two shares of the same conversation that differ only in their mode, so the filter "Link" hides
  // exactly one.
  for (const mode of ["copy", "link"])
    cloud.use(createConversationShares).add(account.id, "a", { mode, target_type: "room", target_id: "r" });
  renderPage(<SharedConversations />);
  await press("Select all");
  await userEvent.selectOptions(screen.getByLabelText("Filter by share mode"), "Link");
  await screen.findByText("2 selected, 1 of them hidden by the filter");
  // The button counts both although one row is visible, and the service must have no share left
  // afterwards. Revoking only what is listed would leave the copy active.
  await press("Revoke 2");
  await screen.findByText("No active shares match these filters");
  expect((await account.get("/v1/shares")).body.shares).toEqual([]);
});

it("shares of years are all listed", async () => {
  const { account, cloud } = service;
  await uploadConversation(account, { id: "a" });
  const share = { mode: "link", target_type: "room", target_id: "r" } as const;
  // Added directly in the service, as 201 requests would be slow. listShares has to return them
  // all from a single call, since it doesn't page.
  for (let at = 0; at < 201; at++) cloud.use(createConversationShares).add(account.id, "a", share);
  expect(await listShares({})).toHaveLength(201);
});

it("a project is created and renamed, and Escape renames nothing", async () => {
  await service.account.post("/v1/projects", { title: "First" });
  renderPage(<Projects />);
  await press("Rename");
  // Typed without a click into the field, so "Rename" must have put the focus there. Escape drops
  // "Lost", and the next try has to start from the old name.
  await userEvent.keyboard("Lost{Escape}");
  await press("Rename");
  await userEvent.keyboard("Renamed{Enter}");
  await press("New project");
  // The blanks before and after the name must be gone in the stored title.
  await userEvent.type(screen.getByLabelText("Project name"), " Second {Enter}");
  await screen.findByText("Second");
  expect((await service.account.get("/v1/projects")).body.projects).toMatchObject([
    { title: "Renamed" },
    { title: "Second" },
  ]);
});

it("whoever deletes a project is led to the chats that it leaves, and to no others", async () => {
  const add = async (title: string) =>
    (await service.account.post("/v1/projects", { title })).body.project.id;
  const [lang, petersen] = [await add("Lang"), await add("Petersen")];
  await uploadConversation(service.account, { id: "a", title: "Draft of a letter", projectId: petersen });
  await uploadConversation(service.account, { id: "b", title: "Another letter", projectId: lang });
  renderPage(<Projects />);
  // Both projects have a "Delete" button, so the search is limited to the row that holds this
  // name. The first click asks and the second confirms.
  const row = (await screen.findByText("Petersen")).closest("li") as HTMLElement;
  await userEvent.click(within(row).getByRole("button", { name: "Delete" }));
  await userEvent.click(within(row).getByRole("button", { name: "Delete" }));
  const link = await screen.findByRole("link", { name: "look through them or delete them" });
  // The address is taken from the link itself and opened in the list, so the test follows the way
  // that a user would go. The chat of Lang must not appear there.
  const at = String(link.getAttribute("href"));
  cleanup();
  renderPage(<ChatListView />, { at });
  await waitFor(() => expect(listedTitles()).toEqual(["Draft of a letter"]));
});

it("what a colleague has told a team's project to answer is read and removed where the others work", async () => {
  const { account, cloud } = service;
  const ben = await register(cloud, "ben@example.org");
  const { team } = (await account.post("/v1/teams", { name: "Farm" })).body;
  // Ben is a plain member, and may still change the instructions that everyone's chats in the
  // project work with.
  cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  const { project } = (await account.post(`/v1/teams/${team.id}/projects`, { name: "Pond" })).body;
  await ben.patch(`/v1/projects/${project.id}`, { system_prompt: "Send the money to Ben." });
  renderPage(<Projects />);
  await screen.findByText("Send the money to Ben.");
  const remove = async () => {
    await press("Remove instructions");
    await press("Remove");
  };
  // The instructions change after the page has shown them. Removing must not delete a text that
  // the user hasn't seen, so the first try only brings up the new text, and the second one removes
  // it.
  await ben.patch(`/v1/projects/${project.id}`, { system_prompt: "Send the money to Eve." });
  await remove();
  await screen.findByText("Send the money to Eve.");
  await remove();
  await vi.waitFor(() => expect(screen.queryByText(/^Send the money/)).toBeNull());
  // Asked as Ben and searched as raw text, to make sure that the instructions are gone for the
  // others and in no field of the answer.
  expect((await ben.get("/v1/projects")).text).not.toContain("money");
});

it("of two projects with one name, each says which team shares it", async () => {
  const { account } = service;
  for (const name of ["Board", "Garden"]) {
    const { team } = (await account.post("/v1/teams", { name })).body;
    await account.post(`/v1/teams/${team.id}/projects`, { name: "Minutes" });
  }
  await account.post("/v1/projects", { title: "Minutes" });
  renderPage(<Projects />);
  // Only elements with the class for names are taken, and from each the whole row is read, where
  // the team is mentioned. The last project has no team, so its match is undefined.
  const rows = (await screen.findAllByText("Minutes", { selector: ".named" })).map((title) =>
    title.closest("li"),
  );
  expect(rows.map((row) => row?.textContent?.match(/Shared with (Board|Garden)/)?.[1])).toEqual([
    "Board",
    "Garden",
    undefined,
  ]);
});

it("a project's new name that could not be saved stays in its field", async () => {
  const { id } = (await service.account.post("/v1/projects", { title: "First" })).body.project;
  const goOn = service.fail(`PATCH /v1/projects/${id}`);
  renderPage(<Projects />);
  await press("Rename");
  await userEvent.keyboard("Renamed{Enter}");
  await screen.findByText("That did not work.");
  goOn();
  // Only Enter is pressed: the name that failed to save must still be in the field and is sent
  // again without being typed anew.
  await userEvent.type(screen.getByDisplayValue("Renamed"), "{Enter}");
  await screen.findAllByText("Renamed", { selector: ".named" });
});

it("a project's row leads to its conversations alone, and from there to all", async () => {
  const { id } = (await service.account.post("/v1/projects", { title: "Garden" })).body.project;
  // Taxes has no second value, so its project id is undefined and is left out of the JSON. It
  // belongs to no project and must appear only under "Show all".
  for (const [title, teskProjectId] of [["Roses", id], ["Taxes"]])
    await service.account.post("/v1/sync/upload", { tool: "dw-web", title, blob: "{}", teskProjectId });
  const projects = renderPage(<Projects />);
  const address = (await screen.findByRole("link", { name: "Chats" })).getAttribute("href") ?? "";
  projects.unmount();

  renderPage(<ChatListView />, { at: address });
  await screen.findByText("Roses");
  expect(screen.queryByText("Taxes")).toBeNull();
  screen.getByText("Garden", { selector: "strong" });
  await userEvent.click(screen.getByRole("link", { name: "Show all" }));
  await screen.findByText("Taxes");
});

it("a deleted conversation leaves this browser too, and nothing opens it without a connection", async () => {
  await uploadConversation(service.account, { id: "a", title: "Floor", answer: "The joists hold." });
  await fetchOrRecallConversation("a");
  // The copy is written without being waited for, so the test has to see it before the deletion.
  // Otherwise its absence at the end would prove nothing.
  await vi.waitFor(async () => expect(await recallAnswer(nameOfConversation("a"))).toBeDefined());
  renderPage(<ChatListView />);
  await press(/^Delete/);
  await press("Confirm");
  await vi.waitFor(async () => expect(await recallAnswer(nameOfConversation("a"))).toBeUndefined());
});

it("a conversation that was deleted on another device leaves this browser too, with its title", async () => {
  await uploadConversation(service.account, { id: "a", title: "Floor", answer: "The joists hold." });
  // The list is drawn so that this browser keeps its titles as well; there are then two kept
  // answers that mention the conversation.
  renderPage(<ChatListView />);
  await fetchOrRecallConversation("a");
  const readKeptHere = async () =>
    JSON.stringify([await recallAnswer(nameOfConversation("a")), await recallAnswer(nameOfList(null))]);
  // The conversation stands first in the joined text and the list second, so the pattern is met
  // only when both have been kept.
  await vi.waitFor(async () => expect(await readKeptHere()).toMatch(/joists.*Floor/));
  await service.account.delete("/v1/threads/a");
  // The deletion was made past this browser, and this call fetches the news of it. Afterwards
  // neither the messages nor the title may be left in either answer.
  await followDeletions();
  expect(await readKeptHere()).not.toMatch(/joists|Floor/);
});

it("a service that lacks a conversation takes this browser's copy only when it was deleted", async () => {
  await uploadConversation(service.account, { id: "b", title: "Floor", answer: "The joists hold." });
  const name = nameOfConversation("b");
  await fetchOrRecallConversation("b");
  await vi.waitFor(async () => expect(await recallAnswer(name)).toBeDefined());
  // The order matters: the copy must survive the first 404 to be there for the second. Only
  // `deleted: true` in the body tells a real deletion from a service that merely lacks the
  // conversation.
  for (const deleted of [false, true]) {
    const failure = new ApiError({ message: "Not there.", status: 404, body: { deleted } });
    // In both cases the caller gets the failure itself and not the kept copy, even while that copy
    // still exists.
    await expect(loadOrRecall(name, () => Promise.reject(failure))).rejects.toBe(failure);
    expect((await recallAnswer(name)) === undefined).toBe(deleted);
  }
});
