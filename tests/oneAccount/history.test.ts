/** One history: what the window's chat and Memory do, seen in the account, and the other way round. */

import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { CUT_NOTES, writeCutLine } from "#common/chat/cutNotes.ts";
import { ACCOUNT_COPY_PREFIX } from "#common/desktopChats.ts";
import { shapeQuestion } from "#core/primary-stage/shapePrompt.ts";
import { createPrivacySettingsStore } from "#core/privatemode/privacySettings.ts";
import { readProjectContext, recallChats } from "#core/privatemode/projectContext.ts";
import { createVectorStore } from "#core/retrieval/vectorStore.ts";
import { createPrivacyDataControlsProvider } from "#core/runtime/account/privacyDataControls.ts";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { createTeskBrelProvider } from "#core/runtime/teskBrel.ts";
import { createSystemKeystore } from "#daemon/services/secrets.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory } from "#node/history/history.ts";
import { keyringLocked } from "#node/keystore.ts";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { assertMemory, remember } from "#service/areas/memory/testing/memories.ts";
import { createConversations } from "#service/services/conversations/conversations.ts";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { createAccountPeople } from "#service/services/people.ts";
import { register, type TestAccount } from "#service/testing/testCloud.ts";
import { toHistoryMessage } from "#src/lib/history/record.ts";
import { type Computer, startComputer, startSignedIn } from "./testing/computers.ts";

/**
 * Connects the daemon first, then builds the chat and the history provider on its one client, so
 * what `ask` writes and what `readAll` reads go through the same daemon. The laptop's window is
 * opened with it as well, and each window gets an `inVault` list of its own.
 */
async function openWindow({ daemon }: Computer) {
  await daemon.connect();
  const { client } = daemon;
  const inVault: string[] = [];
  const chat = createChatRuntimeProvider(client, undefined, {
    // Every prompt that the chat hands over for keeping lands here, so `inVault` shows which
    // questions took the private way instead of the account's. `void` drops the new length that
    // `push` returns.
    keep: async ({ prompt }) => void inVault.push(prompt),
  });
  const history = createConversationHistoryProvider(client);
  return {
    history,
    inVault,
    sync: daemon.syncAccount,
    status: () => client.request("GET_DAEMON_STATUS"),
    setPrivacy: (changes: Record<string, unknown>) => client.request("SET_PRIVACY_SETTINGS", changes),
    // Without a `sessionId` each call opens a new chat; passing the same one again adds a turn to
    // that chat. `messages` is always empty, so earlier turns can show up in a stored conversation
    // only because the history put them together. Context is off, which leaves recall out of these
    // tests.
    ask: (prompt: string, sessionId: string = randomUUID(), saveHistory = true) =>
      chat.send({ prompt, sessionId, saveHistory, messages: [], mode: "auto", contextEnabled: false }),
    /** Each conversation as its source, its title and its questions. */
    async readAll() {
      // A row reads like "cloud Geese: Geese". The tests see "cloud" for what the account holds
      // and "capture" for what is on this computer alone. Sorting makes the result independent of
      // the order in which the list comes.
      const rows: string[] = [];
      for (const { id, source, title } of (await history.list({})).conversations)
        rows.push(`${source} ${title}: ${questionsOf((await history.get({ id })).conversation.messages)}`);
      return rows.sort();
    },
  };
}

/**
 * The window's members are spread last, so they would win over a member of the computer with the
 * same name.
 */
async function start() {
  const computer = await startSignedIn();
  return { ...computer, ...(await openWindow(computer)) };
}

/**
 * Answers are left out and the questions joined in their order, so "Geese, Ducks" proves order and
 * number at once. A conversation without a readable question gives an empty string, which is why
 * such a row ends in a colon and a space.
 */
const questionsOf = (messages: readonly { role: string; content: string }[]) =>
  messages.flatMap(({ role, content }) => (role === "user" ? [content] : [])).join(", ");

/**
 * The body carries the conversation as a JSON string in `blob`, next to its `revision`, which the
 * first test compares to see that nothing was written.
 */
const readStored = async (browser: TestAccount, id: string) =>
  (await browser.get(`/v1/sync/conversation/${id}`)).body;

/**
 * Looks at the account as the browser does, past the daemon and its copy on disk. The blob must be
 * JSON: one like the "sealed" of the encrypted account would make the parse throw, so that test
 * reads through the window alone.
 */
async function readAccount(browser: TestAccount) {
  const rows: string[] = [];
  for (const { id, title } of (await browser.get("/v1/sync/search")).body.hits)
    rows.push(`${title}: ${questionsOf(JSON.parse((await readStored(browser, id)).blob).messages)}`);
  return rows.sort();
}

/** As the web chat does it: the title follows the latest question, and the messages lose their times. */
async function continueOnWeb(browser: TestAccount, id: string, question: string) {
  // The stored turns are read first because the upload replaces the whole record. What the desktop
  // has not uploaded yet is therefore missing from it, and the daemon has to bring the two
  // together later.
  const stored: { role: string; content: string }[] = JSON.parse(
    (await readStored(browser, id)).blob,
  ).messages;
  const messages = [
    ...stored.map(({ role, content }) => ({ role, content })),
    { role: "user", content: question },
    { role: "assistant", content: "Yes.", trace_text: "Kept" },
  ];
  // The same `id` makes this a new state of the same conversation. The title is the new question,
  // so "Geese" is called "Ducks" afterwards, and rows must expect the later title.
  await uploadConversation(browser, { id, title: question, record: { messages } });
}

/** Stands between the daemon and its next upload. */
function interceptUpload(handle: (send: () => Promise<Response>) => Promise<Response>) {
  // The real function has to be taken before the spy replaces it; otherwise passing a request on
  // would call the spy again without end.
  const send = fetch;
  // Other requests pass through untouched. The first upload removes the spy before `handle` runs,
  // so one upload is disturbed and a retry, or a web save made inside `handle`, goes out normally.
  // `handle` decides whether and when the request is really sent.
  const spy = vi.spyOn(globalThis, "fetch").mockImplementation((input, init) => {
    if (!String(input).endsWith("/v1/sync/upload")) return send(input, init);
    spy.mockRestore();
    return handle(() => send(input, init));
  });
  // Covers the test in which no upload ever comes and the spy would otherwise stay on for the next
  // one.
  onTestFinished(() => spy.mockRestore());
}

/**
 * Reads the raw bytes of the database and of the files beside it whose names start alike, such as
 * the write-ahead log, since a row that no query finds any more can still lie there. The match is
 * case-sensitive, so callers drop the first letter: "uillfeather" finds both "Quillfeather" and a
 * lower-cased copy in an index.
 */
function isOnDisk({ daemon }: Computer, word: string): boolean {
  const folder = join(daemon.folder, "home", "data");
  return readdirSync(folder)
    .filter((name) => name.startsWith("runtime.sqlite"))
    .some((name) => readFileSync(join(folder, name)).includes(word));
}

test("a Smart chat reaches the account and its other computer, goes on at both ends, and then all is quiet", async () => {
  const { cloud, browser, daemon, ask, sync, status, readAll, inVault } = await start();
  const id = randomUUID();
  const { trace } = await ask("Geese", id);
  expect(trace.at(-1)?.detail).toContain("go to your account");
  // Nobody waits for the next pass of the sync.
  await vi.waitFor(async () => expect(await readAll()).toEqual(["cloud Geese: Geese"]), 5_000);
  expect((await browser.get("/v1/sync/search")).body.hits).toMatchObject([
    { id, title: "Geese", tool: "corvane-desktop", vendor: "openai" },
  ]);

  // The web adds its turn before the desktop asks again, and no sync was called in between. The
  // account must end up with Geese, Ducks, Geese: a repeated question counts as a turn of its own
  // and is not taken for a duplicate of the first.
  await continueOnWeb(browser, id, "Ducks");
  await ask("Geese", id);
  await sync();
  expect(await readAccount(browser)).toEqual(["Ducks: Geese, Ducks, Geese"]);
  // The window's chat has no such field on its turns, so this shows that its upload hands back
  // what the web stored and does not rebuild the messages from role and content.
  expect((await readStored(browser, id)).blob).toContain('"trace_text":"Kept"');
  const laptop = await startComputer(cloud, browser);
  await laptop.signIn();
  await laptop.daemon.syncAccount();
  for (const read of [readAll, (await openWindow(laptop)).readAll])
    expect(await read()).toEqual(["cloud Ducks: Geese, Ducks, Geese"]);
  expect(inVault).toEqual([]);

  // Comparing the write-ahead log byte for byte also catches a write that stores the same values
  // again, which no query would show.
  const readLog = () => readFileSync(join(daemon.folder, "home", "data", "runtime.sqlite-wal"));
  // Both are taken once the two computers agree. The three passes after this take turns between
  // the computers, so a pair that kept answering each other's uploads would change the log or the
  // revision.
  const [log, { revision }] = [readLog(), await readStored(browser, id)];
  for (const pass of [sync, laptop.daemon.syncAccount, sync]) await pass();
  expect(readLog().equals(log)).toBe(true);
  expect(await readStored(browser, id)).toMatchObject({ revision });
  expect(await status()).toMatchObject({ pendingCount: 0 });
});

test.each([
  [
    "its reply is lost and the web goes on",
    async (send, goOn) => {
      // The account takes the upload, so it holds Geese, Oaks; then the web adds Ducks. The daemon
      // sees nothing but a failed request and will try Oaks again, which must be recognised as
      // already there although it is no longer the last question.
      await send();
      await goOn();
      throw new TypeError("fetch failed");
    },
    "Geese, Oaks, Ducks",
  ],
  ["it never arrives", () => Promise.reject(new TypeError("fetch failed")), "Geese, Oaks"],
  ["the web saves just before it", (send, goOn) => goOn().then(send), "Geese, Ducks, Oaks"],
] satisfies [
  string,
  (send: () => Promise<Response>, goOn: () => Promise<void>) => Promise<Response>,
  string,
][])("an upload loses and doubles nothing when %s", async (_, disturb, questions) => {
  const { browser, daemon, ask, sync, readAll } = await start();
  const id = randomUUID();
  await ask("Geese", id);
  await sync();
  await ask("Oaks", id);
  // The spy is gone by the time this handler runs, so the web's own save is not caught by it.
  interceptUpload((send) => disturb(send, () => continueOnWeb(browser, id, "Ducks")));
  // The first pass meets the disturbance. The restart then leaves the daemon with what it wrote to
  // disk, so the second pass has to settle the open upload from that alone.
  await sync();
  await daemon.restart();
  await sync();
  for (const rows of [await readAccount(browser), await readAll()])
    expect(rows.map((row) => row.split(": ")[1])).toEqual([questions]);
});

test("a chat whose upload got no answer, and which was deleted on the web since then, does not come back", async () => {
  const { browser, ask, sync, readAll, status } = await start();
  const id = randomUUID();
  // Set up before the question, because a saved chat may be uploaded without a sync being called.
  // The account accepts the chat and then deletes it, while the daemon is told that the request
  // failed. Sending it again as if it were new would bring the deleted chat back.
  interceptUpload(async (send) => {
    await send();
    await browser.delete(`/v1/threads/${id}`);
    throw new TypeError("fetch failed");
  });
  await ask("Geese", id);
  await sync();
  await sync();
  expect([await readAll(), await readAccount(browser)]).toEqual([[], []]);
  expect(await status()).toMatchObject({ pendingCount: 0 });
});

test("what is rewritten or deleted on the web leaves the disk, but a turn that the account never had stays", async () => {
  const computer = await start();
  const { browser, ask, sync, readAll, history } = computer;
  const id = randomUUID();
  await ask("Quillfeather", id);
  await uploadConversation(browser, { id: "web", question: "Marrowgate" });
  await sync();
  // The query is in lower case and finds "Marrowgate", so the word is known to be in the search
  // before the rewrite; its absence from the disk later means something.
  expect(await history.search({ query: "marrowgate" })).toMatchObject({ total: 1 });
  await uploadConversation(browser, { id: "web", title: "Renamed", question: "Oaks" });
  await browser.delete(`/v1/threads/${id}`);
  // At this moment the computer's chat has one turn that the account deleted and one that it never
  // saw. The sync has to part them: Quillfeather goes, and Later lives on under the same id with a
  // title of its own.
  await ask("Later", id);
  await sync();
  expect(await readAll()).toEqual(["cloud Later: Later", "cloud Renamed: Oaks"]);
  expect(await readAccount(browser)).toEqual(["Later: Later", "Renamed: Oaks"]);
  // Waited for, as the bytes may leave the files some time after the sync has finished.
  await vi.waitFor(() =>
    expect(["uillfeather", "arrowgate"].filter((word) => isOnDisk(computer, word))).toEqual([]),
  );
});

test("removing one conversation deletes it in the account, also from offline; removing all only clears the computer", async () => {
  const { browser, daemon, line, ask, sync, status, readAll, history } = await start();
  for (const id of ["Geese", "Oaks"]) await uploadConversation(browser, { id });
  await sync();
  line.cut();
  // Offline, the removal is accepted at once and put in the queue. The window's id is the
  // account's own id with "account:" in front.
  await history.retract({ id: "account:Geese" });
  // The web goes on with the very conversation that is being removed. The removal still wins once
  // the line is back, so a newer state in the account does not cancel it.
  await continueOnWeb(browser, "Geese", "Ducks");
  // An upload that is asked for by hand must fail with a message while the account is out of
  // reach, so that the user doesn't take the queued removal for done. The one pending item below
  // is that removal.
  await expect(history.upload()).rejects.toThrow("wait on this computer");
  expect(await status()).toMatchObject({ accountReachable: false, pendingCount: 1 });
  await line.mend();
  await sync();
  expect(await readAll()).toEqual(["cloud Oaks: Oaks"]);

  line.cut();
  await ask("Regretted");
  // Clears the chat that was still waiting as well as the copy of Oaks. Afterwards a sync neither
  // uploads Regretted, nor deletes Oaks in the account, nor fetches Oaks again: removing all
  // queues no removals and is remembered over the next pull.
  await daemon.client.request("RETRACT_ALL_CONVERSATIONS");
  await line.mend();
  await sync();
  expect(await readAll()).toEqual([]);
  expect(await readAccount(browser)).toEqual(["Oaks: Oaks"]);
  expect(await status()).toMatchObject({ pendingCount: 0 });
});

test("a removal waits until the account has said whether a team requires the conversation", async () => {
  const { browser, daemon, sync } = await start();
  await uploadConversation(browser, { id: "Geese" });
  await sync();
  const { retract } = createConversationHistoryProvider(daemon.createClient(1));
  expect(await retract({ id: "account:Geese" })).toEqual({ retracted: true });
});

test("what a team requires to be saved stays in the window too, also when it was removed offline", async () => {
  const { cloud, browser, daemon, history, sync, readAll, setPrivacy, status } = await start();
  const owner = await register(cloud, "owner@example.org");
  const { team } = (await owner.post("/v1/teams", { name: "Farm" })).body;
  // The membership and the locked field are set after the computer signed in, so the daemon has to
  // learn of them from the account.
  cloud.use(createAccountPeople).members.add(team.id, browser.id, "member");
  await owner.put(`/v1/teams/${team.id}/locked-fields`, { save_history: true });
  await uploadConversation(browser, { id: "geese", title: "Geese", question: "How many?" });
  await uploadConversation(browser, { id: "ducks", title: "Ducks", question: "How many?" });
  await sync();
  const id = `${ACCOUNT_COPY_PREFIX}geese`;
  // With the account in reach the refusal comes straight away and names the team, so the
  // conversation never leaves the window.
  await expect(daemon.client.request("RETRACT_CONVERSATION", { id })).rejects.toThrow(
    /^Your team "Farm" .* requires/,
  );

  // In this mode the two removals are accepted without the account's word, and both conversations
  // vanish from the window for the time being.
  await setPrivacy({ localPrivateMode: true });
  await history.retract({ id });
  await history.retract({ id: `${ACCOUNT_COPY_PREFIX}ducks` });
  expect(await readAll()).toEqual([]);
  // What the account has no more either is settled.
  cloud.use(createConversations).remove(browser.id, "ducks");
  // Now the queue is worked off. The account refuses to drop "geese", so it comes back into the
  // window; "ducks" is gone there already, which counts as done and not as an error. Neither may
  // stay in the queue, hence no pending items.
  await setPrivacy({ localPrivateMode: false });
  await sync();
  expect(await readAll()).toEqual(["cloud Geese: How many?"]);
  expect(await status()).toMatchObject({ pendingCount: 0 });
});

test("unsaved and captured chats and those under Private memory stay out; one that waited is held back meanwhile", async () => {
  const { browser, daemon, line, ask, sync, setPrivacy, history, inVault } = await start();
  await ask("Unsaved", randomUUID(), false);
  // The client name is the one under which the account lists the window's own chats, so the name
  // can't be what keeps a captured prompt out of the upload.
  const captured = {
    client: "corvane-desktop",
    vendor_session_id: "s",
    payload_kind: "prompt" as const,
    payload: "Captured",
  };
  await daemon.client.request("CAPTURE", captured);
  line.cut();
  // Asked in Smart mode but stuck behind the cut line. Switching to Private memory holds it back
  // even after the line is mended, and the switch to Smart releases it. "Private", asked in
  // between, is not released with it: the mode at the time of the question decides.
  await ask("Waited");
  await setPrivacy({ cloudMode: "private" });
  await line.mend();
  await ask("Private");
  await expect(history.upload()).rejects.toThrow("Private memory");
  expect(await readAccount(browser)).toEqual([]);
  await setPrivacy({ cloudMode: "smart" });
  await sync();
  expect(await readAccount(browser)).toEqual(["Waited: Waited"]);
  expect(inVault).toEqual(["Private"]);
});

test("with a manual sync the window still pulls, and uploads when it is asked to", async () => {
  const { browser, ask, sync, status, readAll, history } = await start();
  // An interval of 0 turns the automatic upload off, and nothing else: the same sync still fetches
  // Oaks.
  await browser.patch("/v1/sync/settings", { interval: 0 });
  await uploadConversation(browser, { id: "Oaks" });
  await ask("Geese");
  await sync();
  expect(await readAll()).toEqual(["capture Geese: Geese", "cloud Oaks: Oaks"]);
  expect(await readAccount(browser)).toEqual(["Oaks: Oaks"]);
  expect(await status()).toMatchObject({ syncEnabled: true, pendingCount: 1 });
  // Uploading by hand sends what waits now and does not turn the automatic upload on again. Ducks,
  // asked afterwards, stays behind in the next sync.
  await history.upload();
  await ask("Ducks");
  await sync();
  expect(await readAccount(browser)).toEqual(["Geese: Geese", "Oaks: Oaks"]);
});

test("what was said on the web a moment ago is there when the window asks for it, before the next sync", async () => {
  const { browser, sync, history } = await start();
  // The next one is five minutes away.
  await browser.patch("/v1/sync/settings", { interval: 0 });
  await uploadConversation(browser, { id: "c", title: "Geese" });
  await sync();
  await continueOnWeb(browser, "c", "Ducks");
  // No sync is called after the web's turn, so the daemon has to fetch it because of this request.
  // The read is repeated until it shows, since a first reply may still be the older copy.
  const read = async () => {
    const { conversation } = await history.get({ id: "account:c", newest: true, fresh: true });
    return questionsOf(conversation.messages);
  };
  await expect.poll(read).toBe("Geese, Ducks");
});

test("an account that is encrypted end to end is sent no chat, and gives titles only", async () => {
  const { cloud, browser, ask, sync, status, readAll, inVault } = await start();
  const id = randomUUID();
  await ask("Readable", id);
  await sync();
  await ask("Waited", id);
  // Written straight into the service's database, so that the account turns into an encrypted one
  // between two syncs and the daemon finds out in the middle of its work.
  cloud.db.prepare("UPDATE accounts SET encryption_salt = 'salt'").run();
  const sealed = { tool: "dw-web", title: "Private conversation", encrypted: true, blob: "sealed" };
  await browser.post("/v1/sync/upload", sealed);
  // Passes an upload on and counts it. The spy on `fetch` is still in place at the end, as no
  // upload came to remove it.
  const uploads = vi.fn((send: () => Promise<Response>) => send());
  interceptUpload(uploads);
  await sync();
  await ask("Afterwards");
  await sync();
  expect(uploads).not.toHaveBeenCalled();
  // Readable and Waited were asked under one id. The turn that the account has stays a cloud
  // conversation, and the one that can no longer be sent becomes a row of its own on this
  // computer.
  expect(await readAll()).toEqual([
    "capture Afterwards: Afterwards",
    "capture Waited: Waited",
    "cloud Private conversation: ",
    "cloud Readable: Readable",
  ]);
  // Waited was asked before the daemon knew about the encryption and so went the usual way; only
  // the later question went to the vault. Two chats remain on the computer, yet none counts as
  // pending, because nothing will upload them.
  expect(inVault).toEqual(["Afterwards"]);
  expect(await status()).toMatchObject({ syncEnabled: false, pendingCount: 0 });
});

test.each([
  ["signs out", (computer) => computer.signOut()],
  [
    "lost the session with the daemon",
    async ({ daemon }) => {
      // The session disappears without a sign-out, so the daemon notices only when it starts and
      // looks for it. It must then clear the account's copies just as a sign-out does.
      await daemon.secrets.deleteSecret("session");
      await daemon.restart();
      await daemon.syncAccount();
    },
  ],
] satisfies [string, (computer: Computer) => Promise<unknown>][])(
  "who %s keeps only what was not uploaded, and the next account gets none of it",
  async (_, leave) => {
    const computer = await start();
    const { cloud, browser, line, ask, sync, readAll, signIn } = computer;
    const id = randomUUID();
    await ask("Quillfeather", id);
    await sync();
    await ask("Unsent", id);
    // With the line cut, leaving can't upload Unsent first. That gives both cases the same start:
    // one turn in the account and one that exists here alone.
    line.cut();
    await leave(computer);
    await line.mend();
    expect(await readAll()).toEqual(["capture Unsent: Unsent"]);
    await vi.waitFor(() => expect(isOnDisk(computer, "uillfeather")).toBe(false));

    const ben = await register(cloud, "ben@example.org");
    await signIn(ben);
    // Uses the id of the first user's chat on purpose. Ben's account must get his question alone,
    // not the Unsent turn that lies under the same id.
    await ask("For Ben", id);
    await sync();
    expect(await readAccount(ben)).toEqual(["For Ben: For Ben"]);
    await signIn(browser);
    await sync();
    // Back in the first account, Quillfeather is fetched anew and Ben's chat has gone. Unsent is
    // still marked as a capture: once its user left, it is no longer uploaded, not even to the
    // account it came from.
    expect(await readAll()).toEqual(["capture Unsent: Unsent", "cloud Quillfeather: Quillfeather"]);
  },
);

test("a keyring that its user does not unlock for once takes no chat away, nor keeps one from the account", async () => {
  const { browser, daemon, line, ask, sync, readAll } = await start();
  const id = randomUUID();
  await ask("First", id);
  await sync();
  line.cut();
  await ask("Second", id);
  // Only reading fails; the other operations are those of the real store. A locked keyring must
  // not be taken for a missing session, as that would clear the account's copies from the
  // computer.
  const getSecret = () => Promise.reject(keyringLocked());
  await daemon.restart({ secrets: createSystemKeystore({ ...daemon.secrets, getSecret }) });
  await daemon.syncAccount();
  // While the session can't be read, the chat is shown whole as the computer's own. After a start
  // with a readable keyring, Second joins First in the account as one conversation.
  expect(await readAll()).toEqual(["capture First: First, Second"]);
  await line.mend();
  await daemon.restart();
  await sync();
  expect(await readAccount(browser)).toEqual(["First: First, Second"]);
});

test("an answer that comes after another account has signed in stays on the computer", async () => {
  const { cloud, daemon, ask, sync, readAll, signIn } = await start();
  const ben = await register(cloud, "ben@example.org");
  // The answer is held until Ben has signed in, so the turn begins under one account and ends
  // under another. Saving it by whoever is signed in at the end would put Ada's question into
  // Ben's account.
  daemon.answerWith(() => signIn(ben).then(() => "Late."));
  await ask("Ada's question");
  await sync();
  expect(await readAccount(ben)).toEqual([]);
  expect(await readAll()).toEqual(["capture Ada's question: Ada's question"]);
});

test("a history of several pages arrives whole, with its removals, and leaves with the account", async () => {
  const { cloud, browser, daemon, sync, history } = await start();
  const conversations = cloud.use(createConversations);
  // Saved directly through the service to be quick. The first three hold 600,000 characters each
  // and the other 247 a single one, so both the size and the number of conversations are put to
  // the test.
  for (let at = 0; at < 250; at++) {
    const blob = JSON.stringify({ messages: [{ role: "user", content: "x".repeat(at < 3 ? 600_000 : 1) }] });
    conversations.save(browser.id, { id: `c${at}`, tool: "chatgpt", title: null, encrypted: false, blob });
  }
  // On a slow computer it comes in several turns.
  const syncUntil = (total: number) =>
    expect.poll(() => sync().then(() => history.list({})), { timeout: 120_000 }).toMatchObject({ total });
  await syncUntil(250);
  // Removes c0 to c119, which leaves 250 - 120 = 130. Every later count has to come to 130, and c0
  // has to be reported as deleted, not merely as unknown.
  for (let at = 0; at < 120; at++) conversations.remove(browser.id, `c${at}`);
  await syncUntil(130);
  const read = async (id: string) => history.get({ id: `account:${id}` });
  await expect(read("c0")).rejects.toMatchObject({ code: "CONVERSATION_DELETED" });
  expect(await daemon.client.request("GET_PRIVACY_STATE")).toMatchObject({ counts: { smart: 130 } });
  expect(await daemon.client.request("DELETE_ACCOUNT", { confirm: "DELETE" })).toMatchObject({
    conversationsDeleted: 130,
    localConversationsRetracted: 130,
  });
  expect(await history.list({})).toMatchObject({ total: 0 });
  // c200 was never removed one by one; it went with the account. Its read must fail, but not with
  // the code for a deleted conversation.
  await expect(read("c200")).rejects.not.toMatchObject({ code: "CONVERSATION_DELETED" });
});

test("Private memory chosen on the web a moment ago holds for the next turn, also once it is left again", async () => {
  const { browser, ask, sync, inVault } = await start();
  // No sync follows, so the window's settings are still the old ones when the question is asked.
  // The turn has to find out the account's current choice by itself, and a later return to Smart
  // must not upload it.
  await browser.post("/v1/account/preferences", { default_privacy_mode: "private" });
  await ask("Private");
  await browser.post("/v1/account/preferences", { default_privacy_mode: "smart" });
  await sync();
  expect(await readAccount(browser)).toEqual([]);
  expect(inVault).toEqual(["Private"]);
});

test("nothing is uploaded while the account's memory mode can't be read", async () => {
  const { browser, ask, sync } = await start();
  await ask("Waited");
  const send = fetch;
  const spy = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(async (input, init) =>
      String(input).endsWith("/v1/account/choices") ? new Response(null, { status: 503 }) : send(input, init),
    );
  onTestFinished(() => spy.mockRestore());
  await sync();
  expect(await readAccount(browser)).toEqual([]);
});

test.each([
  [30_000, ["Last words: Last words"], []],
  [0, [], ["capture Last words: Last words"]],
])("a sign-out uploads what waits, unless sync is manual (interval %i)", async (interval, there, here) => {
  // Each row gives the interval, then what the account holds and what the computer holds after the
  // sign-out. With 30,000 the chat moves to the account and leaves the computer; with 0 it stays
  // here as a capture, so it is never in both places or in neither.
  const { browser, ask, signOut, readAll } = await start();
  await browser.patch("/v1/sync/settings", { interval });
  await ask("Last words");
  await signOut();
  expect([await readAccount(browser), await readAll()]).toEqual([there, here]);
});

test("Private mode recalls the account's Smart chats and imported ones, redacted, and no captured ones", async () => {
  const { daemon, ask } = await start();
  await ask("The geese belong to ben@example.org");
  const captured = {
    client: "editor",
    vendor_session_id: "s",
    payload_kind: "prompt" as const,
    payload: "Captured geese",
  };
  await daemon.client.request("CAPTURE", captured);
  // A second connection to the daemon's own database, used to put in an imported chat without
  // going through an import. It is closed before anything is recalled.
  const db = openDatabase(dataFolderOf(daemon.tokenPath));
  const imported = { id: "import:1", tool: "claude", title: "Hay", timestamp: Date.UTC(2026, 2, 5) };
  createHistory(db).append({ ...imported, source: "local" }, [
    { role: "user", content: "The hay for the horses lies in the red barn." },
  ]);
  db.close();
  // The vector store is new and empty, so an excerpt in the prompt can come only from
  // `recallChats`.
  const shaper = {
    store: createVectorStore(),
    recallChats: (question: string) => recallChats(daemon.client, question),
  };
  const { prompt } = await shapeQuestion(shaper, { question: "Whose geese?" });
  expect(prompt).toContain("The geese belong to");
  expect(prompt).not.toMatch(/ben@|Captured/);
  const asked = await shapeQuestion(shaper, { question: "Where is the hay for my horses?" });
  // Months count from 0 in `Date.UTC`, so (2026, 2, 5) is 5 March and the excerpt must carry
  // 2026-03-05.
  expect(asked.prompt).toMatch(/said-on="2026-03-05">Q: The hay for the horses lies in the red barn/);
  expect(asked.sources).toEqual([{ id: "import:1", title: "Hay" }]);
  expect(await shapeQuestion(shaper, { question: "Whose geese?", contextEnabled: false })).toMatchObject({
    sources: [],
  });
});

test("in Private mode, an allergy that was told in another chat counts as long as the chat about a meal goes on", async () => {
  const { daemon, ask } = await start();
  await ask("My son Theo is allergic to peanuts. What do I tell his school?");
  const shaper = {
    store: createVectorStore(),
    recallChats: (...asked: [string, boolean, boolean]) => recallChats(daemon.client, ...asked),
  };
  // The question itself says nothing about food. Alone it must not bring up the allergy; with the
  // dinner in the earlier messages it must, so the recall has to look at the open chat and not
  // just at the latest question.
  const shape = async (...messages: { role: "user" | "assistant"; content: string }[]) =>
    (await shapeQuestion(shaper, { question: "Something quicker, please", messages })).prompt;
  expect(await shape()).not.toContain("peanuts");
  const plan = { role: "assistant", content: "First a soup, then a risotto." } as const;
  expect(await shape({ role: "user", content: "What could I cook for dinner?" }, plan)).toContain("peanuts");
});

test("Private mode recalls earlier chats also while the model that finds them by meaning is still starting", async () => {
  const { daemon, ask, sync } = await start();
  await ask("The safe in my winter house stands behind the piano.");
  await sync();
  // `embed` returns a promise that never settles, as if the model were loading for good. The
  // recall has to answer without it, so the question shares its words with the stored chat.
  await daemon.restart({ sentenceModel: { embed: () => new Promise(() => {}), close() {} } });
  const usualClient = daemon.createClient(1_500);
  const found = await recallChats(usualClient, "Where does the safe in my winter house stand?");
  expect(JSON.stringify(found)).toContain("piano");
});

test("what the account remembers goes along with a question that the account gets, and with no other", async () => {
  const { daemon, browser, sync, setPrivacy } = await start();
  const fact = await remember(browser, "My dentist is Kim Osei.");
  await remember(browser, "The hay is stored in the red barn.");
  await browser.post("/v1/account/preferences", { system_prompt: "Use metres." });
  await sync();
  const chat = createChatRuntimeProvider(daemon.client);
  // `changes` is spread last and so overrides the defaults. What is returned is the system prompt
  // that the model really received, next to the sources that the window would show.
  const ask = async (changes: { saveHistory?: boolean; contextEnabled?: boolean } = {}) => {
    const { context } = await chat.send({
      ...{ prompt: "Who is my dentist?", messages: [], sessionId: randomUUID(), mode: "single" },
      ...{ contextEnabled: true, saveHistory: true, ...changes },
    });
    return { system: daemon.questions.at(-1)?.system, sources: context.sources.map(({ id }) => id) };
  };
  const { system, sources } = await ask();
  // The order is fixed: the user's own instruction, the date, then the context. A dot doesn't
  // match a line break, so the line right after the dentist has to be the closing one; a second
  // remembered line, such as the one about the hay, would break the match.
  expect(system).toMatch(
    /^Use metres\.\n\nToday is [^\n]+\n\n<context>\nWhat is remembered about the user:\n- My dentist is Kim Osei\. \(said on [-\d]{10}\)\n.*What Corvane remembers/,
  );
  expect(sources).toEqual([fact]);

  const without = expect.not.stringMatching(/Use metres|What is remembered/);
  expect(await ask({ saveHistory: false })).toMatchObject({ system: without });
  expect(await ask({ contextEnabled: false })).toMatchObject({ system: without });
  // Either switch keeps the memories back but leaves the user's own instruction in place, unlike
  // an unsaved question or Private memory, where neither goes along.
  for (const switchedOff of ["injectContext", "applyMemory"]) {
    await browser.post("/v1/account/preferences", { prompt_defaults: { [switchedOff]: false } });
    const withoutMemories = await ask();
    expect(withoutMemories.system).toContain("Use metres.");
    expect(withoutMemories.sources).not.toContain(fact);
  }
  await setPrivacy({ cloudMode: "private" });
  expect(await ask()).toMatchObject({ system: without });
});

const OLD_DENTIST = "My dentist is Kim Osei.";

/** The account remembers a fact that one of its conversations states too. `ask` answers with what the model got. */
async function startWithDentist() {
  const { cloud, daemon, browser, sync } = await start();
  const id = await remember(browser, OLD_DENTIST);
  // The fact now has two ways into an answer: the memory itself and this conversation, which can
  // be quoted. Correcting or deleting the memory has to close both.
  await uploadConversation(browser, { id: "told", question: OLD_DENTIST, answer: "Noted." });
  await sync();
  const chat = createChatRuntimeProvider(daemon.client);
  async function ask(
    prompt: string,
    earlier: readonly { role: "user" | "assistant"; content: string }[] = [],
  ) {
    // Nothing is saved, so the questions of a test don't become earlier chats that a later
    // question could quote.
    await chat.send({
      ...{ prompt, messages: [...earlier], sessionId: randomUUID(), mode: "single" },
      ...{ contextEnabled: true, saveHistory: false },
    });
    const asked = daemon.questions.at(-1);
    // Joins the system prompt with the last turn, minus the question itself, so a match can't stem
    // from the test's own words. Earlier turns are left out: a name in the open chat doesn't count
    // as something the window added.
    return `${asked?.system}\n${asked?.turns.at(-1)?.content.replace(prompt, "")}`.trim();
  }
  return { cloud, daemon, browser, id, ask };
}

test("a fact that was corrected in the account is so from the window's next answer on, also in the open chat", async () => {
  const { browser, id, ask } = await startWithDentist();
  const messages = [
    { role: "user", content: "Draft a note to my dentist." },
    { role: "assistant", content: "Dear Kim Osei, your patient is late." },
  ] as const;
  expect(await ask("Who is my dentist?")).toContain(OLD_DENTIST);
  // The open chat names Kim Osei and nothing contradicts that yet, so the model gets the date and
  // nothing more.
  expect(await ask("Write it again, shorter.", messages)).toMatch(/^Today is [^\n]+$/);

  // None of the following questions is preceded by a sync, so each has to learn the account's
  // latest state by itself. The open chat still says Osei, which is why the new fact is stated,
  // and why the old one is called no longer true once it is withdrawn.
  await assertMemory(browser, "My dentist is Ada Lind.", { intent: "correction", target_memory_id: id });
  expect(await ask("Who is my dentist?")).not.toContain("Osei");
  expect(await ask("Write it again, shorter.", messages)).toContain("My dentist is Ada Lind.");
  await browser.post(`/v1/tesk/memory/${id}/withdraw`, { rationale: "Wrong" });
  expect(await ask("Write it again, shorter.", messages)).toContain(`No longer: ${OLD_DENTIST}`);
});

test("the window quotes no earlier chat about a topic that its account never remembers", async () => {
  const { browser, ask } = await startWithDentist();
  expect(await ask("Who is my dentist?")).toContain("Osei");
  // The policy holds the conversation back without removing it: as soon as the topic may be
  // remembered again, the same quote returns.
  await browser.put("/v1/tesk/memory/preferences/dentist", { policy: "never" });
  expect(await ask("Who is my dentist?")).not.toContain("Osei");
  await browser.put("/v1/tesk/memory/preferences/dentist", { policy: "remember" });
  expect(await ask("Who is my dentist?")).toContain("Osei");
});

test("the window quotes no earlier chat while its user keeps context from history out of every question", async () => {
  const { browser, ask } = await startWithDentist();
  // Turning the setting on again brings the quote back, so it hides earlier chats and deletes
  // nothing.
  const switchContext = (injectContext: boolean) =>
    browser.post("/v1/account/preferences", { prompt_defaults: { injectContext } });
  expect(await ask("Who is my dentist?")).toContain("Osei");
  await switchContext(false);
  expect(await ask("Who is my dentist?")).not.toContain("Osei");
  await switchContext(true);
  expect(await ask("Who is my dentist?")).toContain("Osei");
});

test("nor does what an agent or a routine on the computer looks up then", async () => {
  const { daemon, browser } = await startWithDentist();
  const { executeAction } = createTeskBrelProvider(daemon.client);
  const inputJson = JSON.stringify({ query: "Who is my dentist?" });
  const lookUp = async () =>
    (await executeAction({ actionName: "read_context_memory", inputJson })).outputJson;
  expect(await lookUp()).toContain("Osei");
  await browser.post("/v1/account/preferences", { prompt_defaults: { injectContext: false } });
  await daemon.syncAccount();
  // The agent must be told that the user keeps context out; an empty result would read as if
  // nothing were known.
  const told = await lookUp();
  expect(told).not.toContain("Osei");
  expect(told).toContain("keep saved context out");
});

test("nor does a question in Private mode, whose process hears of it with the privacy settings", async () => {
  const { daemon, browser } = await startWithDentist();
  const { client } = daemon;
  // The store keeps its copy in a file, and `privacy.take` is the one way in which this test feeds
  // it: once by hand and once through `onSettings` of the controls.
  const privacy = createPrivacySettingsStore({
    client,
    getFilePath: () => join(daemon.folder, "privacy.json"),
  });
  const controls = createPrivacyDataControlsProvider({
    client,
    chooseExport: async () => undefined,
    confirmDanger: async () => true,
    onSettings: privacy.take,
  });
  const shaper = {
    store: createVectorStore(),
    recallChats: (question: string) => recallChats(client, question),
    // Compared with `true`, so a copy that lacks the field counts as not keeping history out.
    keepsHistoryOut: async () => (await privacy.read()).keepsHistoryOut === true,
  };
  const shape = async () => (await shapeQuestion(shaper, { question: "Who is my dentist?" })).prompt;
  expect(await shape()).toContain("Osei");
  await browser.post("/v1/account/preferences", { prompt_defaults: { injectContext: false } });
  await daemon.syncAccount();
  // Hands the setting to the store as a reply from the daemon would. The look at the controls
  // after it renews the same copy, and that must not drop `keepsHistoryOut`.
  privacy.take(await client.request("GET_PRIVACY_SETTINGS"));
  // The window looks at its settings after each change, and the same copy is renewed by that reply.
  await controls.getState();
  expect(await shape()).not.toContain("Osei");
});

test("a session that ends by itself lets no imported chat tell what was corrected, or is never remembered", async () => {
  const { cloud, daemon, browser, id } = await startWithDentist();
  const db = openDatabase(dataFolderOf(daemon.tokenPath));
  const history = createHistory(db);
  const imported = { tool: "chatgpt", timestamp: Date.UTC(2026, 2, 5), source: "local" } as const;
  // These chats belong to the computer and not to the account, so they outlast the session. One
  // repeats the fact that gets corrected, the other touches the topic that will be forbidden.
  for (const [title, content] of [
    ["Teeth", OLD_DENTIST],
    ["Hay", "The hay for the horses lies in the red barn."],
  ] as const)
    history.append({ ...imported, id: `import:${title}`, title }, [{ role: "user", content }]);
  db.close();
  /** What goes along with questions in Private mode, which needs no account. */
  async function recall(): Promise<string> {
    const excerpts = [
      ...(await recallChats(daemon.client, "Who is my dentist?")),
      ...(await recallChats(daemon.client, "Where is the hay for my horses?")),
    ];
    return excerpts.map(({ text }) => text).join("\n");
  }
  // `[\s\S]` also matches line breaks, and the dentist is asked about first, so both excerpts are
  // shown to be recalled before anything is changed.
  expect(await recall()).toMatch(/Osei[\s\S]*barn/);

  await assertMemory(browser, "My dentist is Ada Lind.", { intent: "correction", target_memory_id: id });
  await browser.put("/v1/tesk/memory/preferences/hay", { policy: "never" });
  await daemon.syncAccount();
  expect(await recall()).not.toMatch(/Osei|barn/);

  // Ends the session in the service without a sign-out on the computer. What was learnt about
  // corrected facts and forbidden topics must outlast it, or the imported chats would tell them
  // again.
  cloud.db.prepare("DELETE FROM sessions WHERE platform = 'desktop'").run();
  await daemon.syncAccount();
  expect(await daemon.client.request("AUTH_STATUS")).toMatchObject({ authenticated: false });
  expect(await recall()).not.toMatch(/Osei|barn/);
  // The list that keeps these facts out must not become a place where they can be read, so neither
  // the old name nor the new one may stand in it.
  const { facts } = await daemon.client.request("LIST_RETIRED_FACTS", { from: 0, known: "" });
  expect(JSON.stringify(facts)).not.toMatch(/Osei|Lind/);
});

test("what a project's memory says no more is not quoted by the window, and nothing is said against it", async () => {
  const { browser, id, ask } = await startWithDentist();
  const { project } = (await browser.post("/v1/projects", { title: "Teeth" })).body;
  const scope = { scope_type: "project", scope_id: project.id };
  // Moves the memory into a project. That alone doesn't make it wrong, so the conversation may
  // still be quoted; the correction within the project is what stops it.
  await browser.post(`/v1/tesk/memory/${id}/reparent`, { ...scope, rationale: "" });
  expect(await ask("Who is my dentist?")).toContain(OLD_DENTIST);
  const correction = { intent: "correction", target_memory_id: id, ...scope };
  await assertMemory(browser, "My dentist is Ada Lind.", correction);
  expect(await ask("Who is my dentist?")).not.toContain("Osei");
  // Another project's chat may say it as well.
  const messages = [{ role: "user", content: OLD_DENTIST }] as const;
  // The open chat may belong to another project, where the old fact can still hold. The quote is
  // therefore left out silently, and the model isn't told that the chat is wrong.
  expect(await ask("Write to my dentist.", messages)).not.toContain("No longer");
  await browser.delete(`/v1/tesk/memory/${id}`, { rationale: "User deleted this memory" });
  expect(await ask("Who is my dentist?")).not.toContain("Osei");
});

test("what one project's memory says no more keeps no other project's chat out of the window's answers", async () => {
  const { daemon, browser, ask } = await startWithDentist();
  const newProject = async (title: string) => (await browser.post("/v1/projects", { title })).body.project.id;
  const [kestrel, marlow] = [await newProject("Kestrel"), await newProject("Marlow")];
  const question = "What did we decide for the Marlow project?";
  const answer = "Marlow uses MySQL, with a covering index.";
  await uploadConversation(browser, { id: "decided", projectId: marlow, question, answer });
  // Belongs to Kestrel but shares the word MySQL with Marlow's answer. Deleting it must not hold
  // back Marlow's conversation, which a comparison of the words without their projects would do.
  const id = await remember(browser, "We use MySQL", { scope_type: "project", scope_id: kestrel });
  await daemon.syncAccount();
  const projects = createProjectWorkspaceProvider(daemon.client);
  await projects.list();
  await projects.activate({ id: marlow });
  expect(await ask(question)).toContain("covering index");

  await browser.delete(`/v1/tesk/memory/${id}`);
  await daemon.syncAccount();
  expect(await ask(question)).toContain("covering index");
});

test("a chat that was held with a model on this computer on the web goes on with the same model in the window", async () => {
  const { daemon, browser, sync, ask } = await start();
  // The wanted model comes second, so simply taking the first one on the computer would fail the
  // test.
  daemon.localModels.push({ name: "another" }, { name: "qwen3:8b" });
  const answer = { role: "assistant", content: "Twelve.", vendor: "ollama", model: "ollama:qwen3:8b" };
  const id = randomUUID();
  await uploadConversation(browser, { id, record: { messages: [answer] } });
  await sync();
  // "ollama:qwen3:8b" becomes "qwen3:8b": only the part up to the first colon is the vendor.
  // Splitting at every colon would lose the "8b", which belongs to the model's name.
  expect(await ask("And then?", id)).toMatchObject({ vendor: "ollama", model: "qwen3:8b" });
});

test("a correction that only a model on this computer was told goes to no vendor with an open chat", async () => {
  const { cloud, browser, id, ask } = await startWithDentist();
  const [vendor, content] = ["ollama", "My dentist is Ada Lind."];
  const messages = [{ role: "user", content: OLD_DENTIST }] as const;
  const told = { role: "assistant", content: "Noted.", vendor, model: "ollama:qwen3:8b" };
  await uploadConversation(browser, { id: "here", record: { messages: [...messages, told] } });
  // The correction names "here" as its source, a conversation in which only the local model has
  // answered. So the window may tell a vendor that the old fact no longer holds, but not what
  // replaced it.
  cloud.use(createAssertions).remember(browser.id, {
    ...{ origin: "conversation", content, tool: "dw-web", sourceId: "here", targetId: id },
    finding: { quote: content, kind: "fact", names: [], topics: [], confidence: 1 },
  });
  expect(await ask("Write to my dentist.", messages)).toContain(`No longer: ${OLD_DENTIST}`);
  // From then on a vendor knows it.
  const shown = { ...told, vendor: "openai", model: "openai:gpt" };
  await uploadConversation(browser, { id: "here", record: { messages: [...messages, told, shown] } });
  expect(await ask("Write to my dentist.", messages)).toContain(`- ${content}`);
});

test("a fact that was deleted in the account comes back through no earlier conversation in the window, pinned or not", async () => {
  const { daemon, browser, id, ask } = await startWithDentist();
  const projects = createProjectWorkspaceProvider(daemon.client);
  // Pins the conversation that states the fact, so it goes along with each question in this
  // project. The question about geese checks that way, as nothing in it would lead to the dentist.
  const farm = await projects.create({ title: "Farm", memoryScopeIds: [`${ACCOUNT_COPY_PREFIX}told`] });
  await projects.activate(farm);
  for (const question of ["Who is my dentist?", "How many geese?"])
    expect(await ask(question)).toContain("Osei");
  await browser.delete(`/v1/tesk/memory/${id}`, { rationale: "Private" });
  for (const question of ["Who is my dentist?", "How many geese?"])
    expect(await ask(question)).not.toContain("Osei");
  // The pin must go too, as it would otherwise carry the deleted fact into questions that have
  // nothing to do with it.
  expect((await readProjectContext(daemon.client, farm.id)).pinned).toEqual([]);
  expect((await daemon.client.request("LIST_RETIRED_FACTS", { from: 0, known: "" })).facts).toHaveLength(1);
});

test("what the web chat said in private is marked, so that the window's chat takes it along nowhere", async () => {
  const { browser, sync, history } = await start();
  const messages = [
    { role: "user", content: "Debts", _privacy: "private" },
    { role: "user", content: "Geese" },
  ];
  await uploadConversation(browser, { id: "c", record: { messages } });
  await sync();
  const { conversation } = await history.get({ id: "account:c" });
  // A message without the mark gives `undefined` and not `false`, so code that reads the flag
  // should test whether it is true.
  expect(conversation.messages.map(({ isPrivate }) => isPrivate)).toEqual([true, undefined]);
});

test("a question of the web chat keeps its day, from which the window counts what it calls tomorrow", async () => {
  const { browser, sync, history } = await start();
  // `_sentAt` has to come back unchanged as the `timestamp`. If the time of the upload or the sync
  // took its place, "tomorrow" would point to another day.
  const asked = { role: "user", content: "My flight is tomorrow.", _sentAt: "2026-03-05T20:00:00.000Z" };
  await uploadConversation(browser, { id: "c", record: { messages: [toHistoryMessage(asked)] } });
  await sync();
  const { conversation } = await history.get({ id: "account:c" });
  expect(conversation.messages).toMatchObject([{ content: asked.content, timestamp: asked._sentAt }]);
});

test("an answer of the web chat is in the window too as it was rewritten last, and says where it is not whole", async () => {
  const { browser, sync, history } = await start();
  // Covers three ways to be cut short and one rewrite. A `canceled` answer is shown with the
  // "stopped" line, and a note with a detail behind it, such as the team's limit, is still
  // recognised by its beginning.
  const messages = [
    { role: "user", content: "Geese?" },
    { role: "assistant", content: "They", interrupted: CUT_NOTES.filtered },
    { role: "user", content: "Ducks?" },
    { role: "assistant", content: "They", canceled: true },
    { role: "user", content: "Hens?" },
    { role: "assistant", content: "They", interrupted: `${CUT_NOTES.length} Your team allows 9 tokens.` },
    { role: "user", content: "Storks?" },
    { role: "assistant", content: "They fly south.", _rewritten: "South." },
  ];
  await uploadConversation(browser, { id: "c", record: { messages } });
  await sync();
  const { conversation } = await history.get({ id: "account:c" });
  // The notes become part of the text, so a reader of the plain content sees that an answer is
  // incomplete. The detail about the 9 tokens is dropped, and a rewrite follows the first answer
  // without replacing it.
  expect(conversation.messages.map(({ content }) => content)).toEqual([
    "Geese?",
    `They\n\n${writeCutLine("filtered")}`,
    "Ducks?",
    `They\n\n${writeCutLine("stopped")}`,
    "Hens?",
    `They\n\n${writeCutLine("length")}`,
    "Storks?",
    "They fly south.\n\nRewritten:\n\nSouth.",
  ]);
});
