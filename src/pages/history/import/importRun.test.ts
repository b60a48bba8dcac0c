/*
 * Runs whole imports against a test service and then asks that service, or the import store, what
 * came of them. Exports are built by hand or fetched from an account, go through a reader and
 * `toRecord`, and reach `runImport` as records. The store holds the result of a run, and the next
 * run replaces it, so a test reads it before it imports again. The service has to be started
 * first, and an import goes into the account that is signed in at that moment, which `signInAs`
 * changes.
 */
import { expect, it, vi } from "vitest";
import { detectExportVendor, EXPORT_READERS } from "#common/imports/readExport.ts";
import type { MemoryRecord } from "#common/memory.ts";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { remember } from "#service/areas/memory/testing/memories.ts";
import { createLocalConversations } from "#service/services/conversations/localConversations.ts";
import { register } from "#service/testing/testCloud.ts";
import { startTestService } from "#tests/testService.tsx";
import { ACTIVE_PRIVACY_KEY } from "../../../lib/api/privacyMode.ts";
import { deriveConversationId } from "../../../lib/history/record.ts";
import { uploadConversation as upload } from "../../../lib/history/upload.ts";
import { listMemories } from "./exportedMemories.ts";
import { bringProjects, listProjects } from "./exportedProjects.ts";
import { findStoppedImport, importStore, runImport } from "./importRun.ts";
import { toRecord } from "./records.ts";

/**
 * All conversations made here have the same creation time and no id. What tells two of them apart
 * is the title and the questions, so a second call with one more question stands for the same
 * conversation after it has grown.
 */
const read = (title: string, ...questions: string[]) => {
  const turns = questions.map((message) => ({ role: "human", message }));
  const conversations = [{ title, created_at: "2026-01-01T10:00:00Z", turns }];
  return EXPORT_READERS.copilot({ conversations }).map(toRecord);
};

it("knows a conversation without an id of its own again: when it has grown, and as earlier versions named it", async () => {
  const { account } = await startTestService();
  const bringIn = async (...records: ReturnType<typeof read>) => {
    await runImport(records, { label: "Copilot", notes: [] });
    return importStore.getState().result?.imported;
  };
  const early = read("Early", "Who?", "Why?", "Where?");
  // These go up under the id derived from record and account, past `runImport`, so that the import
  // below meets a conversation which it did not name itself.
  for (const record of early)
    await upload(record, { conversationId: await deriveConversationId(record, account.id) });
  // Early and Geese differ in nothing but their title. Early is there already, so only Geese
  // counts: 1, not 2.
  expect(await bringIn(...early, ...read("Geese", "Who?", "Why?", "Where?"))).toBe(1);
  // Geese comes with a fourth question and counts as imported again, while Early stays as it is.
  expect(await bringIn(...early, ...read("Geese", "Who?", "Why?", "Where?", "When?"))).toBe(1);
  // Two hits after three uploads or imports that changed something: the longer Geese took the
  // place of the shorter one and does not stand beside it.
  expect((await account.get("/v1/sync/search")).body.hits).toHaveLength(2);
});

it("leaves out what was deleted here, until its user wants it back", async () => {
  const { account } = await startTestService();
  const records = [...read("Tea", "Which?"), ...read("Geese", "Who?")];
  await runImport(records, { label: "Copilot", notes: [] });
  const { hits } = (await account.get("/v1/sync/search")).body;
  // The records have no id of their own, so the one to delete is looked up by its title among the
  // hits.
  await account.delete("/v1/threads", {
    ids: [hits.find(({ title }: { title: string }) => title === "Tea").id],
  });
  const listTitles = async () =>
    (await account.get("/v1/sync/search")).body.hits.map(({ title }: { title: string }) => title).sort();

  const later = [...records, ...read("Ducks", "Where?")];
  await runImport(later, { label: "Copilot", notes: [] });
  // `deleted` holds the records that the run left out. It is kept for the last run below.
  const { deleted, ...result } = importStore.getState().result ?? {};
  // Of three records Ducks is new and Geese is present. Tea is in neither count, nor is it a
  // failure: it is only told of in `deleted`.
  expect([result, await listTitles()]).toMatchObject([
    { imported: 1, present: 1, failed: 0 },
    ["Ducks", "Geese"],
  ]);
  // Only what was left out goes in again. Were `deleted` missing, the list would be empty, and the
  // check of the titles would fail for want of Tea.
  await runImport(deleted?.records ?? [], { label: "Copilot", notes: [], bringsBack: true });
  expect(importStore.getState().result?.deleted).toBeUndefined();
  expect(await listTitles()).toEqual(["Ducks", "Geese", "Tea"]);
});

it("leaves that out also where another account's next export has it, and brings it back into its project", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const { id: projectId } = (await account.post("/v1/projects", { title: "Home" })).body.project;
  for (const id of ["Debt", "Shed"]) await uploadConversation(account, { id, projectId });
  const ben = await register(cloud, "ben@example.org");
  // From here on imports go into Ben's account, while `account` still reads and writes the first
  // one.
  await signInAs(ben);
  const bringIn = async () => {
    // Fetched anew on each call, so the second import also sees what the first account has gained
    // in between.
    const document = (await account.get("/v1/auth/export")).body;
    const records = EXPORT_READERS.corvane(document).map(toRecord);
    await runImport(records, { label: "Corvane", notes: [], projects: listProjects([document]) });
    return importStore.getState().result;
  };
  const list = async (query = ""): Promise<{ id: string; title: string }[]> =>
    (await ben.get(`/v1/sync/search${query}`)).body.hits;
  const listTitles = async (query?: string) => (await list(query)).map(({ title }) => title).sort();

  await bringIn();
  // Found by title, so that nothing here depends on the id that Ben's copy was given.
  const debt = (await list()).find(({ title }) => title === "Debt");
  await ben.delete(`/v1/threads/${debt?.id}`);
  await uploadConversation(account, { id: "Oil" });
  const { deleted, ...result } = (await bringIn()) ?? {};
  // Oil is new, Shed is present, and Debt stays away although the other account's export still
  // holds it.
  expect([result, await listTitles()]).toMatchObject([{ imported: 1, present: 1 }, ["Oil", "Shed"]]);

  // The projects come out of the result together with the records. Without them the last run would
  // not know that Debt belongs to Home.
  const { records = [], projects } = deleted ?? {};
  await runImport(records, { label: "Corvane", notes: [], projects, bringsBack: true });
  const own: { id: string; title: string }[] = (await ben.get("/v1/projects")).body.projects;
  const home = own.find(({ title }) => title === "Home");
  // Oil was uploaded without a project, so this filter leaves it out. Debt has to be back beside
  // Shed, and not merely back in the account.
  expect(await listTitles(`?tesk_project_id=${home?.id}`)).toEqual(["Debt", "Shed"]);
});

it("knows what a model on this computer has answered again: no vendor gets it with later questions", async () => {
  const { account, cloud } = await startTestService();
  const answer = { role: "assistant", content: "Larch.", vendor: "ollama", model: "qwen3:8b" };
  const question = { role: "user", content: "Which wood?" };
  // Asked again, and for that question alone, of a vendor's model.
  const aside = [
    { ...question, repeats: "q" },
    { ...answer, vendor: "openai", model: "gpt" },
  ];
  // The first question gets the id `q`, to which `repeats` in the aside refers. The aside comes
  // last, so the latest answer names a vendor, although the conversation itself was held with a
  // local model.
  await uploadConversation(account, {
    id: "shed",
    record: { messages: [{ ...question, id: "q" }, answer, ...aside] },
  });
  const document = (await account.get("/v1/auth/export")).body;
  await account.delete("/v1/threads/shed");
  await runImport(EXPORT_READERS.corvane(document).map(toRecord), { label: "Corvane", notes: [] });
  // Judged by its last answer alone, the conversation would not be listed here.
  expect(cloud.use(createLocalConversations).listTexts(account.id).size).toBe(1);
});

it("takes the window's export as what it is: what stays from vendors there stays from them here", async () => {
  const { account, cloud } = await startTestService();
  await uploadConversation(account, { id: "shed" });
  // The copy in the export takes the time of the stored conversation, so it is not newer than that
  // one.
  const [{ updated_at: timestamp }] = (await account.get("/v1/sync/search")).body.hits;
  const messages = [
    { role: "user", content: "Which wood?" },
    { role: "assistant", content: "Larch." },
  ];
  const said = { tool: "corvane-desktop", title: "Wood", timestamp, source: "local", messages };
  // One entry for each case: a chat that the account has already, one answered by a local model,
  // and one with a private id.
  const document = [
    { ...said, id: "account:shed", tool: "dw-web", source: "cloud" },
    { ...said, id: "corvane-desktop:1", localModel: "qwen3:8b" },
    { ...said, id: "private:2" },
  ];
  const vendor = detectExportVendor(document);
  const records = EXPORT_READERS[vendor ?? "chatgpt"](document).map(toRecord);
  // The same records go in twice. First two are new and one is present, then all three are
  // present, so a repeated import adds nothing.
  for (const result of [
    { imported: 2, present: 1 },
    { imported: 0, present: 3 },
  ]) {
    await runImport(records, { label: "Corvane", notes: [] });
    expect(importStore.getState().result).toMatchObject(result);
  }
  expect(cloud.use(createLocalConversations).listTexts(account.id).size).toBe(1);
  const { conversations } = (await account.get("/v1/auth/export")).body;
  // The blob is JSON in a string and is searched as text, so the mark is found only when written
  // without a space after the colon.
  const marked = conversations.filter(({ blob }: { blob: string }) => blob.includes('"_privacy":"private"'));
  expect(marked).toHaveLength(1);
});

it("doubles no chat of the account whose export comes in behind another assistant's", async () => {
  const { account } = await startTestService();
  await uploadConversation(account, { id: "shed" });
  const own = EXPORT_READERS.corvane((await account.get("/v1/auth/export")).body).map(toRecord);
  // The label names Copilot for the whole run, yet the account's own records among them must still
  // be matched with what is stored.
  await runImport([...read("Tea", "Which?"), ...own], { label: "Copilot", notes: [] });
  expect(importStore.getState().result).toMatchObject({ imported: 1, present: 1 });
  expect((await account.get("/v1/sync/search")).body.hits).toHaveLength(2);
});

it("brings back what was said since the backup from which the service was restored, and changes nothing else", async () => {
  const { account } = await startTestService();
  const say = (day: number, ...questions: string[]) => {
    const messages = questions.map((content) => ({ id: content, role: "user", content }));
    // The day fills a single digit, so only 1 to 9 give a valid date. Day 2 becomes 2026-05-02.
    const updated_at = `2026-05-0${day}T10:00:00.000Z`;
    return uploadConversation(account, { id: "shed", record: { messages, updated_at } });
  };
  const readShed = async () =>
    JSON.parse((await account.get("/v1/sync/conversation/shed")).body.blob).messages.map(
      ({ content }: { content: string }) => content,
    );
  await say(2, "Oak?", "Larch?");
  // Taken once, at day 2 with two questions. Both rounds below import this same state.
  const own = EXPORT_READERS.corvane((await account.get("/v1/auth/export")).body).map(toRecord);
  // Day 1 puts back an older state with one question, and the import restores the second. Day 3 is
  // newer than the export and has three questions, so the import must leave it alone.
  for (const [day, questions, expected] of [
    [1, ["Oak?"], { imported: 1, present: 0 }],
    [3, ["Oak?", "Larch?", "Elm?"], { imported: 0, present: 1 }],
  ] as const) {
    await say(day, ...questions);
    await runImport(own, { label: "Corvane", notes: [] });
    expect(importStore.getState().result).toMatchObject(expected);
    expect(await readShed()).toEqual(["Oak?", "Larch?", "Elm?"].slice(0, day === 1 ? 2 : 3));
  }
});

it("adds to a restored conversation what the window's export has more, and no rewritten answer twice", async () => {
  const { account } = await startTestService();
  const question = { id: "q", role: "user", content: "Which wood?" };
  const answer = { id: "a", role: "assistant", content: "Larch.", _rewritten: "Take larch." };
  await uploadConversation(account, { id: "shed", record: { messages: [question, answer] } });
  const next = { id: "q2", role: "user", content: "And for the roof?" };
  // This export has the rewritten answer joined to the first wording in one text, while the stored
  // message keeps it in `_rewritten`. The ids are the same, and only the last question is new.
  const messages = [
    question,
    { id: "a", role: "assistant", content: "Larch.\n\nRewritten:\n\nTake larch." },
    next,
  ];
  // Far in the future, so that the copy counts as later than the upload whenever the test runs.
  const timestamp = "2100-01-01T10:00:00.000Z";
  const copy = { id: "account:shed", tool: "dw-web", title: "shed", timestamp, source: "cloud", messages };
  await runImport(EXPORT_READERS.corvane([copy]).map(toRecord), { label: "Corvane", notes: [] });
  const { blob } = (await account.get("/v1/sync/conversation/shed")).body;
  // The length of the list is compared, too: a second copy of the answer would fail here, as would
  // the joined text in place of the stored one.
  expect(JSON.parse(blob).messages).toMatchObject([question, answer, next]);
});

it("waits with the other assistant's notes, too, while there is no connection", async () => {
  const { account } = await startTestService();
  const send = vi.mocked(fetch).getMockImplementation() as typeof fetch;
  // Only the first request for the notes fails. It puts the former implementation back before it
  // throws, so the next attempt gets through. A `TypeError` is what `fetch` gives when the network
  // fails.
  vi.mocked(fetch).mockImplementation(async (...request) => {
    if (!String(request[0]).endsWith("/notes")) return send(...request);
    vi.mocked(fetch).mockImplementation(send);
    throw new TypeError("No connection");
  });
  const records = read("Tea", "Which?");
  // Beside another assistant's export.
  records.push(...records.map((record) => ({ ...record, tool: "chatgpt" })));
  await runImport(records, { label: "ChatGPT", notes: ["Likes tea."] });
  // One entry shows that the notes were sent again after the failure, and were not stored twice.
  expect((await account.get("/v1/vendor-memory")).body.entries).toHaveLength(1);
});

/** Whether it comes along in an account's own export. What does not is made anew there. */
const MEMORY_FIELDS: Record<keyof MemoryRecord, boolean> = {
  summary: true,
  body: true,
  status: true,
  pinned: true,
  sensitivity: true,
  expires_at: true,
  said_at: true,
  scope_type: true,
  scope_id: false,
  id: false,
  current_revision: false,
  topics_json: false,
  kind: false,
  sources: false,
  source_tool: false,
  trust: false,
  confidence: false,
  authority: false,
  use_count: false,
  last_used_at: false,
  created_at: false,
  updated_at: false,
  can_mutate: false,
  deleted: false,
};

it("brings a memory to another account with all that was decided to come along, after a private chat, too", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const readMemory = async (owner = account) => (await owner.get("/v1/tesk/memory")).body.memories[0];
  const id = await remember(account, "My dentist is in Porto.");
  // Pinned, so that the comparison would notice if the import dropped the pin.
  await account.patch(`/v1/tesk/memory/${id}`, { action: "pin", rationale: "" });
  const before = await readMemory();
  const document = (await account.get("/v1/auth/export")).body;
  const ben = await register(cloud, "ben@example.org");
  await signInAs(ben);
  // Without projects, only memories of the individual scope are listed.
  const { memories } = listMemories([document], { projects: [] });
  // Set as a private chat would leave it. `bringMemories` names its own privacy mode with each
  // request, so this must not matter.
  sessionStorage.setItem(ACTIVE_PRIVACY_KEY, "private");
  await runImport([], { label: "Corvane", notes: [], memories });
  const after = await readMemory(ben);
  for (const [name, comesAlong] of Object.entries(MEMORY_FIELDS))
    if (comesAlong) expect(after[name], name).toEqual(before[name]);
});

it("gives a project of the same title the instructions that it lacks, and leaves it its own", async () => {
  const { account } = await startTestService();
  await account.post("/v1/projects", { title: "My Project" });
  await account.post("/v1/projects", { title: "Barn", system_prompt: "Elm." });
  // The instructions serve as id and memory scope as well. No id matches a project of the account,
  // so `bringProjects` has to go by the title.
  const exportOf = (title: string, system_prompt: string) => ({
    ...{ id: system_prompt, title, system_prompt },
    ...{ memory_scope_id: system_prompt, memory_scope_ids: [], preferred_vendors: [] },
  });
  // Oak fills the empty instructions of My Project. Ash meets the same project, listed before Oak
  // was written, and is sent too, but its base of empty instructions no longer holds. Fir is not
  // sent, since Barn has instructions.
  const exported = [exportOf("My Project", "Oak."), exportOf("My Project", "Ash."), exportOf("Barn", "Fir.")];
  await bringProjects(exported, (send) => send());
  const { projects } = (await account.get("/v1/projects")).body;
  expect(projects).toMatchObject([{ system_prompt: "Oak." }, { system_prompt: "Elm." }]);
});

it("keeps the chats of a project that does not come along apart: other chats draw on what is in none", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const { id: projectId } = (await account.post("/v1/projects", { title: "Divorce" })).body.project;
  await uploadConversation(account, { id: "Offer", projectId });
  await uploadConversation(account, { id: "Geese" });
  // The export still names this project for Offer, but no longer lists it among the projects.
  await account.delete(`/v1/projects/${projectId}`);
  const document = (await account.get("/v1/auth/export")).body;
  const ben = await register(cloud, "ben@example.org");
  await signInAs(ben);
  const records = EXPORT_READERS.corvane(document).map(toRecord);
  await runImport(records, { label: "Corvane", notes: [], projects: listProjects([document]) });
  const { conversations } = (await ben.get("/v1/auth/export")).body;
  const projects = conversations.map(({ title, project_id }: Record<string, unknown>) => [title, project_id]);
  // Offer keeps the id of the project that did not come along. With null it would be among the
  // chats without a project, as Geese is.
  expect(Object.fromEntries(projects)).toEqual({ Offer: projectId, Geese: null });
});

it("is known as stopped where its page ended before it, until it has been made again", async () => {
  await startTestService();
  const bringIn = () => runImport(read("Geese", "Who?"), { label: "Copilot", notes: [] });
  // Not awaited yet: the mark of a running import has to be read while the import is underway, and
  // is gone once it has ended.
  const importing = bringIn();
  const left = localStorage.getItem("dw_import_underway") ?? "";
  await importing;
  expect(await findStoppedImport()).toBeNull();
  // As a phone ends a page behind a locked screen: without a word.
  localStorage.setItem("dw_import_underway", left);
  // The mark was taken at the very start, so it tells of none done out of one.
  expect(await findStoppedImport()).toMatchObject({ vendor: "Copilot", done: 0, total: 1 });
  await bringIn();
  expect(await findStoppedImport()).toBeNull();
});
