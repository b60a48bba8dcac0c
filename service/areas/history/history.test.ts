/** The history's endpoints, down to the database files. */
import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, onTestFinished, test } from "vitest";
import { readPublicPage } from "#node/agents/publicPage.ts";
import { makePdf } from "#node/documents/testing/makePdf.ts";
import { createNamedFetch } from "#node/wayOut.ts";
import { createContext } from "../../context.ts";
import { createConversations } from "../../services/conversations/conversations.ts";
import { createConversationTurns } from "../../services/conversations/turns.ts";
import { createAccountPeople } from "../../services/people.ts";
import { createProjects } from "../../services/projects.ts";
import { createTextIndex } from "../../services/recall/textIndex.ts";
import { createRecords } from "../../services/records.ts";
import { createScheduler } from "../../services/scheduler.ts";
import { INDEXED_LENGTH } from "../../services/search/blindIndex.ts";
import { createSourceReader } from "../../services/sources/reader.ts";
import { createSources } from "../../services/sources/sources.ts";
import { register, startTestCloud, type TestAccount, type TestCloud, WEB } from "../../testing/testCloud.ts";
import { createConversationShares } from "./shares.ts";
import { uploadConversation } from "./testing/conversations.ts";

/**
 * Both are made anew before each test, so a test may expect whole tables to be empty and may use
 * the same ids as another.
 */
let cloud: TestCloud;
let ada: TestAccount;
beforeEach(async () => {
  cloud = startTestCloud();
  ada = await register(cloud, "ada@example.org");
});
afterEach(() => cloud.close());

/**
 * Keeps the order of the reply, so a comparison with `toEqual` also checks how the hits are
 * sorted.
 */
const idsOf = async (path: string): Promise<string[]> =>
  (await ada.get(path)).body.hits.map(({ id }: { id: string }) => id);
/**
 * Writes a turn straight through the service, without uploading a conversation. A trace can
 * therefore exist for an id that the history doesn't hold yet.
 */
const recordTurn = (id: string, turnIndex: number, model: string) =>
  cloud.use(createConversationTurns).record(ada.id, id, {
    turnIndex,
    snapshot: { model, artifacts_active: [], fallback_chain: [] },
    trace: { model },
  });

test("pages run newest first and miss nothing, also among equal times and with a common word", async () => {
  const conversations = cloud.use(createConversations);
  // With 320 conversations and pages of 100, a query that matches them all takes four pages, the
  // last with 20 hits.
  const ids = Array.from({ length: 320 }, (_, at) => `c${at}`);
  for (const id of ids)
    conversations.save(ada.id, { id, tool: "claude", title: `Ärger ${id}`, encrypted: false, blob: "{}" });

  // The empty query, "ärger" and the single letter "c" match all 320. "r c1" runs across the gap
  // between two words and matches c1, c10 to c19 and c100 to c199, which makes 111 hits on two
  // pages.
  for (const q of ["", "ärger", "r c1", "c"]) {
    const found: string[] = [];
    let cursor = "";
    // The first request sends an empty cursor, and the loop ends with the page that brings no
    // further one. A hit that was repeated or skipped at the border of two pages would show in the
    // comparison below.
    do {
      const { body } = await ada.get(`/v1/sync/search?limit=100&q=${encodeURIComponent(q)}&cursor=${cursor}`);
      found.push(...body.hits.map(({ id }: { id: string }) => id));
      cursor = body.cursor;
    } while (cursor);
    expect(found, q).toEqual(ids.filter((id) => `ärger ${id}`.includes(q)).reverse());
  }
  // The query is a quotation mark, a percent sign and an underscore. They have a meaning in search
  // expressions, but must be taken literally here, and no title contains them.
  expect(await idsOf("/v1/sync/search?q=%22%25_")).toEqual([]);
  expect((await ada.get("/v1/sync/search?cursor=x")).status).toBe(400);
});

test("a title is found by its words in any order, also where others have all their pieces", async () => {
  const text = "Weekly report of the northern garden";
  for (const id of [`${text}s, May`, `${text}, May`, "banana"])
    await uploadConversation(ada, { id, title: id });
  const find = (q: string) => idsOf(`/v1/sync/search?q=${encodeURIComponent(q)}`);
  // The first two titles differ by one "s", so the plural must find just one of them, in the order
  // of the title or reversed. "anan" lies inside "banana". "nanana" doesn't, though its
  // three-letter pieces "nan" and "ana" both occur there, so finding the pieces alone is not
  // enough.
  expect([
    await find(`${text}s`),
    await find("may gardens"),
    await find("anan"),
    await find("nanana"),
  ]).toEqual([[`${text}s, May`], [`${text}s, May`], ["banana"], []]);
});

test("a title is found without its accents, in other forms of its letters, and where a letter is stored as two signs", async () => {
  // What is typed stands on the left, the stored title on the right. The title of the PDF has a
  // plain "u" followed by a combining diaeresis, while the query has "ü" as one sign. The two look
  // alike but differ as strings until they are normalised.
  const titles = {
    istanbul: "İstanbul'da üç gün",
    strasse: "Die längste Straße",
    montreal: "Un café à Montréal",
    افضل: "ما هي أفضل طريقة؟",
    zürich: "Zu\u0308rich.pdf",
    // Phones write other apostrophes than keyboards.
    "don’t": "Don't forget the oats",
    "l'ete": "L’été à Liège",
  };
  for (const title of Object.values(titles)) await uploadConversation(ada, { id: title, title });
  // Each title is also the id of its conversation, so the single expected id shows that none of
  // the other titles matched.
  for (const [typed, title] of Object.entries(titles))
    expect(await idsOf(`/v1/sync/search?q=${encodeURIComponent(typed)}`)).toEqual([title]);
});

test("an upload replaces its earlier one, and filters go by tool, last answer, project and the export's time", async () => {
  const { project } = (await ada.post("/v1/projects", { title: "P" })).body;
  await uploadConversation(ada, { id: "chat", title: "First title" });
  // The same id again, with another title and now a project. The query "first" below must find
  // nothing, which shows that the old title has left the search as well.
  await uploadConversation(ada, { id: "chat", title: "Second title", projectId: project.id });
  // Its `updated_at` lies in 2020 although it is uploaded now. The two date filters below tell the
  // conversations apart by that time, not by the time of the upload.
  await uploadConversation(ada, {
    id: "old",
    tool: "claude",
    record: { updated_at: "2020-05-01T10:00:00Z" },
  });

  // Each query stands with the ids it must find. "q=claude" finds a conversation by its tool, and
  // the case of the letters doesn't matter, as "SECOND" shows.
  for (const [query, ids] of Object.entries({
    "": ["chat", "old"],
    "q=first": [],
    "q=SECOND": ["chat"],
    "q=claude": ["old"],
    "tool=claude": ["old"],
    "vendor=openai&model=gpt-4o": ["chat"],
    [`tesk_project_id=${project.id}`]: ["chat"],
    "to=2020-05-01T23:59:59.999Z": ["old"],
    "from=2021-01-01T00:00:00.000Z": ["chat"],
    "privacy=team": [],
  }))
    expect(await idsOf(`/v1/sync/search?${query}`), query).toEqual(ids);
  expect((await ada.get("/v1/conversations?limit=1")).body.conversations).toMatchObject([
    { title: "Second title" },
  ]);
});

test("search by meaning finds shared words in any script, and an end-to-end blob only once it is decrypted", async () => {
  const blob = JSON.stringify({ messages: [{ role: "user", content: "Joists and beetles" }] });
  await ada.post("/v1/sync/upload", { conversationId: "e2e", tool: "dw-web", storageMode: "e2e", blob });
  // The only conversation so far is end-to-end encrypted and adds nothing to the index. With a
  // total of zero the search calls itself unavailable instead of giving an empty result.
  expect((await ada.get("/v1/sync/semantic-search?q=joist")).body.mode).toBe("unavailable");
  await uploadConversation(ada, { id: "floor", answer: "The timber joists hold." });
  await uploadConversation(ada, { id: "tokyo", answer: "東京の天気は晴れです" });

  expect(await idsOf("/v1/sync/semantic-search?q=timber+joist")).toEqual(["floor"]);
  // Japanese puts no spaces between words, so the query has to be found at the start of an
  // unbroken run of signs.
  expect(await idsOf(`/v1/sync/semantic-search?q=${encodeURIComponent("東京")}`)).toEqual(["tokyo"]);
  expect((await ada.get("/v1/sync/conversations?encrypted=true")).body.conversations).toMatchObject([
    { id: "e2e" },
  ]);

  // Sends the same text as readable. From then on it is indexed and found by "Joists", but ranks
  // behind "floor", which has both words of the query.
  await ada.patch("/v1/sync/conversation/e2e", { blob, encrypted: false });
  expect(await idsOf("/v1/sync/semantic-search?q=timber+joist")).toEqual(["floor", "e2e"]);
  expect((await ada.get("/v1/sync/conversation/e2e")).body).toMatchObject({
    storageMode: "standard",
    encrypted: false,
  });
  // The likeliest of all must not keep out the likeliest within the filters.
  await uploadConversation(ada, { id: "beam", tool: "claude", answer: "A joist is a beam." });
  expect(await idsOf("/v1/sync/semantic-search?q=timber+joist&limit=1")).toEqual(["floor"]);
  expect(await idsOf("/v1/sync/semantic-search?q=timber+joist&limit=1&tool=claude")).toEqual(["beam"]);
});

test("a conversation of a megabyte is stored whole and found by its latest words, also when it is saved again at once", async () => {
  // The sentence has 18 characters with its space, so 60,000 of them make 1,080,000. The first
  // message alone tells two versions apart.
  const write = (first: string) =>
    JSON.stringify({
      messages: [first, "The timber holds. ".repeat(60_000)].map((content) => ({ role: "user", content })),
    });
  const upload = (blob: string) =>
    ada.post("/v1/sync/upload", { conversationId: "long", tool: "claude", blob });
  await upload(write("Quokkas graze at noon."));
  // Sent right after the first version, without waiting for the index, whose work on that version
  // may still be under way. Waiting with `settle` comes after both, so the searches below see the
  // final state.
  await upload(write("Žluťoučký pelicans fish at noon."));
  await cloud.use(createTextIndex).settle();

  const blob = write("Žluťoučký pelicans fish at noon.");
  expect((await ada.get("/v1/sync/conversation/long")).body).toMatchObject({ id: "long", blob });
  const ids = ["long"];
  for (const { body } of [
    await ada.get("/v1/sync/delta?since=0"),
    await ada.post("/v1/sync/conversations/read", { ids }),
  ])
    expect(body.conversations).toMatchObject([{ id: "long", blob }]);
  // The words are looked for in the stored text itself here, not in the index, and an empty `rest`
  // says that the search got through its list.
  const said = { ids, text: "pelicans fish", match: "contains" };
  expect((await ada.post("/v1/sync/conversations/find", said)).body).toEqual({ found: ids, rest: [] });
  expect(await idsOf("/v1/sync/semantic-search?q=pelicans")).toEqual(["long"]);
  // A hit here would mean that passages of the replaced version had outlived it.
  expect(await idsOf("/v1/sync/semantic-search?q=quokkas")).toEqual([]);
});

test("an answer is found by the words of its rewritten version", async () => {
  // "floor is" occurs in the rewritten text alone, as the original answer is just "Oak.".
  const answer = { role: "assistant", content: "Oak.", _rewritten: "The floor is of oak." };
  await uploadConversation(ada, { id: "floor", record: { messages: [answer] } });
  const said = { ids: ["floor"], text: "floor is", match: "contains" };
  expect((await ada.post("/v1/sync/conversations/find", said)).body.found).toEqual(["floor"]);
});

// An import goes through the endpoint for many uploads, which replies with the ids it has stored.
// The second run sends the same id, stores nothing and so gets an empty list. The endpoint for a
// single upload does replace, unless `isNew` is set: then an id that exists is refused with 409.
test("an import replaces nothing that is there by now, such as when the answer to its first try got lost", async () => {
  const sent = (answer: string) => ({
    conversationId: "trip",
    tool: "claude",
    blob: JSON.stringify({ messages: [{ role: "assistant", content: answer }] }),
  });
  const importAll = async () =>
    (await ada.post("/v1/sync/uploads", { conversations: [sent("Oslo.")] })).body.ids;
  expect(await importAll()).toEqual(["trip"]);
  await ada.post("/v1/sync/upload", sent("Oslo, then Bergen."));
  expect(await importAll()).toEqual([]);
  expect((await ada.post("/v1/sync/upload", { ...sent("Oslo."), isNew: true })).status).toBe(409);
  expect((await ada.get("/v1/sync/conversation/trip")).body.blob).toContain("Bergen");
});

test("deleting takes the trace, snapshots, passages and shares along", async () => {
  // Both turns are recorded before the conversation is uploaded. The trace that comes back is that
  // of the later turn, while the snapshots list both in order.
  recordTurn("c", 0, "first");
  recordTurn("c", 1, "second");
  expect((await ada.get("/v1/sync/conversation/c/trace")).body).toEqual({ model: "second" });
  await uploadConversation(ada, { id: "c", title: "Timber" });
  cloud.use(createConversationShares).add(ada.id, "c", { mode: "link", target_type: "user", target_id: "x" });
  expect((await ada.get("/v1/sync/conversation/c/snapshots")).body.snapshots).toMatchObject([
    { turn_index: 0 },
    { turn_index: 1 },
  ]);

  expect((await ada.delete("/v1/threads/c")).status).toBe(200);
  // Reads whole tables without a filter, so a row left behind is found even if it no longer names
  // the conversation.
  for (const table of ["conversation_bodies", "conversation_shares", "conversation_turns", "passage_texts"])
    expect(cloud.db.prepare(`SELECT rowid FROM ${table}`).all(), table).toEqual([]);
  // With the turns gone, the trace endpoint falls back to looking for the conversation, and that
  // gives the 404. Deleting a single conversation twice gives one too, unlike the deletion of a
  // selection.
  expect((await ada.get("/v1/sync/conversation/c/trace")).status).toBe(404);
  expect((await ada.delete("/v1/threads/c")).status).toBe(404);
});

test("the database files hold titles, but no word of an answer, a trace, a source or a memory", async () => {
  await uploadConversation(ada, { id: "c", title: "Readabletitle", answer: "Quokkas outlive us." });
  recordTurn("c", 0, "quokka-model");
  await ada.post("/v1/sources", { type: "text", title: "Notes", content: "Quokkas smile." });
  await ada.post("/v1/tesk/memory/assert", {
    content: "I keep a quokka.",
    scope_type: "individual",
    scope_id: ada.id,
  });

  // Latin-1 turns each byte into one character, so binary files can be searched like text and no
  // byte gets lost. Whatever else lies in the folder beside the main database file is read as
  // well.
  const files = readdirSync(cloud.folder).map((name) => readFileSync(join(cloud.folder, name), "latin1"));
  // The title must be found, or the search for "quokka" would prove nothing: it would also come
  // out empty if the data had not reached the files yet.
  expect(files.join("")).toContain("Readabletitle");
  expect(/quokka/i.test(files.join(""))).toBe(false);
  // The account's own export still has the answer in full, so it is stored, just not legibly in
  // the files.
  expect((await ada.get("/v1/auth/export")).text).toContain("Quokkas outlive us.");
});

test("conversations that an earlier version kept among the records move into the table", async () => {
  // Puts a row straight into the table of records, in the form a conversation had there.
  cloud.db
    .prepare("INSERT INTO records VALUES (NULL, ?, 'conversation', 'old', ?, 0)")
    .run(ada.id, JSON.stringify({ title: "Kept", messages: [] }));
  // A second context on the same database creates the service anew, and that is when the move
  // happens. The result is read through the first cloud, as both share the database.
  createContext({ db: cloud.db, webOrigin: WEB, webFolder: cloud.folder }).context.use(createConversations);
  expect((await ada.get("/v1/sync/conversation/old")).body).toMatchObject({
    title: "Kept",
    blob: '{"title":"Kept","messages":[]}',
  });
  // The record must be gone, so it was moved and not copied.
  expect(cloud.use(createRecords).list(ada.id, "conversation")).toEqual([]);
});

describe("sources", () => {
  // A web page is read by the scheduler, not while the request is answered. The helper therefore
  // runs what is due and then fetches the source again from the list, since the first reply holds
  // its state before the reading.
  async function addAndRead(source: object) {
    const { body } = await ada.post("/v1/sources", source);
    await cloud.use(createScheduler).runDue();
    return (await ada.get("/v1/sources")).body.sources.find(
      ({ id }: { id: string }) => id === body.source.id,
    );
  }

  test("a page is really read; a missing one and a file that is no text end in an error", async () => {
    const server = createServer(({ url }, response) => {
      if (url === "/picture") response.setHeader("content-type", "image/png");
      if (url === "/paper") response.setHeader("content-type", "application/pdf");
      // The sentence has 15 characters, so the book comes to 450,000, well beyond the 300,000 that
      // are kept.
      const text = "They fly south.".repeat(url === "/book" ? 30_000 : 1);
      response.writeHead(url === "/gone" ? 404 : 200).end(`<title>Geese</title><p>${text}</p>`);
    });
    // Port 0 lets the system choose a free port. It is known only once the server listens, so the
    // address can't be built earlier.
    await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
    // `close` alone waits for connections that are kept open, so these are cut as well. It is
    // registered here so that the server also stops when an expectation fails.
    onTestFinished(() => void server.close().closeAllConnections());
    const send = createNamedFetch({
      resolveHost: (_host, _options, answer) => answer(null, [{ address: "127.0.0.1", family: 4 }]),
    });
    cloud.use(createSourceReader).readPage = (url) =>
      readPublicPage(url, { fetch: send, maxLength: INDEXED_LENGTH });
    const site = `http://site.test:${(server.address() as AddressInfo).port}`;

    const page = await addAndRead({ type: "web", url: `${site}/geese` });
    expect(page).toMatchObject({ status: "ready", title: "Geese" });
    expect((await ada.get(`/v1/sources/${page.id}/content`)).text).toBe("Geese\nThey fly south.");
    expect(page.error_message).toBeNull();
    // A text that is cut short still counts as ready. `error_message` then carries a remark, so a
    // message there doesn't mean that the reading failed.
    expect(await addAndRead({ type: "web", url: `${site}/book` })).toMatchObject({
      status: "ready",
      error_message: expect.stringContaining("Only its first 300,000 characters"),
    });
    for (const path of ["/gone", "/picture"])
      expect(await addAndRead({ type: "web", url: site + path })).toMatchObject({ status: "error" });
    // The server's reply to "/paper" has the content type of a PDF but no PDF in it, so the file
    // itself is supplied here.
    cloud.use(createSourceReader).loadPdf = async () => makePdf("Geese fly south.");
    expect(await addAndRead({ type: "web", url: `${site}/paper` })).toMatchObject({
      status: "ready",
      title: "Geese fly south.",
    });
  });

  /** Ben's source in a project of Ada's team. */
  async function addInTeam() {
    const ben = await register(cloud, "ben@example.org");
    const { team } = (await ada.post("/v1/teams", { name: "Farm" })).body;
    cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
    const project = cloud.use(createProjects).add({ teamId: team.id }, { title: "Wheel" });
    // A source with the scope "project" goes to the project that is active, and without one it is
    // refused. Ben has to activate the team's project before he adds his notes.
    await ben.post(`/v1/projects/${project.id}/activate`);
    await ben.post("/v1/sources", { type: "text", content: "My notes.", scope: "project" });
    /** In a project of his own: it never answered the questions of any other. */
    const expectBenToHaveIt = async () => {
      // What must hold once Ben has lost the team's project: his source is there, in a project
      // with the same title that belongs to no team.
      expect((await ben.get("/v1/sources")).body.sources).toMatchObject([
        { title: "My notes.", scope: "project", project_title: "Wheel" },
      ]);
      const { projects } = (await ben.get("/v1/projects")).body;
      expect(projects).toMatchObject([{ title: "Wheel", team_id: null }]);
    };
    return { ben, teamId: team.id, projectId: project.id, expectBenToHaveIt };
  }

  test("whoever deletes a team's project deletes no source that a teammate alone could read", async () => {
    const { projectId, expectBenToHaveIt } = await addInTeam();
    // It is Ada who deletes the project, though the source in it is Ben's.
    expect((await ada.delete(`/v1/projects/${projectId}`)).status).toBe(200);
    await expectBenToHaveIt();
  });

  test("whoever leaves a team takes their sources along, and keeps them when the team ends", async () => {
    const { ben, teamId, expectBenToHaveIt } = await addInTeam();
    expect((await ben.delete(`/v1/teams/${teamId}/members/${ben.id}`)).status).toBe(200);
    await expectBenToHaveIt();
    // Ben's project must outlast this too, as by now it has no tie to Ada's account or her team.
    expect((await ada.delete("/v1/auth/me", { confirm: "DELETE" })).status).toBe(200);
    await expectBenToHaveIt();
  });

  test("a leaving that a restart has cut off lets go of the leaver's sources at the next start", async () => {
    const { ben, teamId, projectId, expectBenToHaveIt } = await addInTeam();
    await ben.delete(`/v1/teams/${teamId}/members/${ben.id}`);
    await expectBenToHaveIt();
    // The leaving above ran to its end, so its last step is undone by hand: the source points to
    // the team's project again, as if the process had stopped halfway.
    cloud.db.prepare("UPDATE sources SET project_id = ? WHERE account_id = ?").run(projectId, ben.id);
    // Starting a second cloud on the same database stands for the restart, and the repair must
    // come from the start alone.
    const restarted = startTestCloud({ db: cloud.db });
    await expectBenToHaveIt();
    await restarted.close();
  });

  test("a text that could not be stored ends in an error, and can be read again", async () => {
    let isFull = true;
    // This listener is called when a source has been read, and by throwing it plays a failed
    // storing. Turning `isFull` off lets the second attempt through.
    cloud.use(createSources).onRead(() => {
      if (isFull) throw new Error("The disk is full.");
    });
    cloud.use(createSourceReader).readPage = async () => "Geese";
    const page = await addAndRead({ type: "web", url: "https://example.org/geese" });
    // The text of the thrown error becomes the message of the source, which stays in the list and
    // keeps its id. That is what makes another reading possible.
    expect(page).toMatchObject({ status: "error", error_message: "The disk is full." });
    isFull = false;
    await ada.post(`/v1/sources/${page.id}/reingest`);
    await cloud.use(createScheduler).runDue();
    expect((await ada.get("/v1/sources")).body.sources[0]).toMatchObject({ id: page.id, status: "ready" });
  });

  test("a PDF's text is stored, from its address or the file itself", async () => {
    const file = await makePdf("Geese fly south.");
    cloud.use(createSourceReader).loadPdf = async () => file;
    const read = await addAndRead({ type: "web", url: "https://example.org/geese.pdf" });
    // A PDF that is sent along is ready in the reply itself, whereas the one from an address first
    // needs a run of the scheduler.
    const { body } = await ada.post("/v1/sources", { type: "pdf", pdf: file.toString("base64") });
    for (const { id, status } of [read, body.source]) {
      expect(status).toBe("ready");
      expect((await ada.get(`/v1/sources/${id}/content`)).text).toBe("Geese fly south.");
    }
    // A damaged file is refused at once with 400, so it doesn't turn into a source that ends in an
    // error.
    const damaged = await ada.post("/v1/sources", { type: "pdf", pdf: "AAAA" });
    expect(damaged).toMatchObject({ status: 400, text: expect.stringContaining("is damaged or not a PDF") });
  });

  // These addresses are accepted when they are added and fail when they are read, so the reason
  // stands in the source and not in the reply.
  test.each([
    ["web", "http://127.0.0.1:1/", "public web"],
    ["youtube", "https://youtu.be/x", "can't read videos"],
    ["pdf", "http://127.0.0.1:1/", "public web"],
  ])("%s at %s ends in an error with its reason", async (type, url, reason) => {
    expect(await addAndRead({ type, url })).toMatchObject({
      status: "error",
      error_message: expect.stringContaining(reason),
    });
  });

  // These are turned down by the request itself. The one with the scope "project" fails because
  // Ada has no active project in this test.
  test.each([
    [{ type: "text", content: "x", scope: "conversation" }, "one conversation"],
    [{ type: "text", content: "x", scope: "project" }, "Choose a project"],
    [{ type: "text", content: " " }, "Paste the text"],
    [{ type: "web", url: "file:///etc/passwd" }, "Enter an address"],
  ])("%j is refused", async (source, reason) => {
    expect(await ada.post("/v1/sources", source)).toMatchObject({
      status: 400,
      text: expect.stringContaining(reason),
    });
  });
});
