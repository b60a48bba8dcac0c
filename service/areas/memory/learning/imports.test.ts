/** Imported conversations are read for facts on request, by the vendor that the user has chosen. */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createKeys } from "../../../services/assistant/keys.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { createHeavyWork } from "../../../services/heavyWork/heavyWork.ts";
import { createRecords } from "../../../services/records.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import { type ChatUser, keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";
import { createCarefulReader, type Subject } from "../testing/carefulReader.ts";

/**
 * The tests drive a whole reading over HTTP: they upload conversations, post a start with a tool
 * and a vendor, poll until the state is no longer "running", and then check the counters, the
 * questions that reached the vendor and the offers that are left. The vendor's answers are
 * scripted; a default script is set before each test, and a test that needs other answers replaces
 * it before it starts the reading. Time is the scene's own clock, which some tests move by hand. A
 * final state can be checked only once the reading has settled.
 */
const scene = setUpChatScene();
// The default answer holds one JSON line for each different "FriendN lives in TownN" in the
// question, so `stored` can be compared with the number of uploads. The Set drops repeats, and
// where nothing matches, `new Set(null)` is empty and the answer is an empty text.
beforeEach(() =>
  scene.vendors.learn(({ raw }) =>
    [...new Set(raw.match(/Friend\d+ lives in Town\d+/g))]
      .map((text) =>
        JSON.stringify({ text, quote: text, kind: "fact", confidence: 1, sensitive: false, relation: "new" }),
      )
      .join("\n"),
  ),
);
const LEARNING = "/v1/tesk/memory/learning";
const state = async (user: ChatUser) => (await user.get(LEARNING)).body;
/**
 * Lends the key first, as the reading needs it from the start. The same call also resumes a paused
 * reading; `withKey: false` then shows what happens when no page has lent a key again.
 */
async function start(user: ChatUser, { withKey = true } = {}) {
  if (withKey) await user.post("/v1/byok/lend", { endpoints: keysFor("openai") });
  return user.post(`${LEARNING}/imports`, { tool: "chatgpt", vendor: "openai" });
}

/**
 * Chat 0 is the newest and each next one is a day older. The full stop after the town lets tests
 * look for "Town1." without also finding "Town10.". `length` repeats a sentence of 19 characters,
 * so 500 gives about 9,500 characters a chat.
 */
async function importChats(user: ChatUser, count: number, length = 0) {
  for (let at = 0; at < count; at++) {
    const record = { updated_at: new Date(scene.cloud.clock.now - at * 86_400_000).toISOString() };
    const question = `Friend${at} lives in Town${at}. ${"What a day it was. ".repeat(length)}`;
    await uploadConversation(user, { id: `import-${at}`, tool: "chatgpt", question, record });
  }
}
/**
 * Waits for any end, "done" or "paused", so the caller still has to check which one it was. It
 * would also pass at once where there is no reading yet, so the start has to be awaited first.
 */
const settled = (user: ChatUser) =>
  expect.poll(async () => (await state(user)).reading?.state).not.toBe("running");

test("an import is offered with its price, read in few questions, newest first, and then no more", async () => {
  const user = await scene.newUser();
  await importChats(user, 90);
  // This one has no tool, so it must be neither counted in the offer (90, not 91) nor sent to the
  // vendor.
  await uploadConversation(user, { id: "own", question: "Friend999 lives in Town999." });
  const { imports } = await state(user);
  expect(imports).toMatchObject([{ tool: "chatgpt", conversations: 90, estimates: [{ vendor: "openai" }] }]);
  expect(imports[0].estimates[0].cost_usd).toBeGreaterThan(0);

  await start(user);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", total: 90, read: 90, stored: 90 });
  // Ninety short chats share three questions, instead of costing one question each.
  expect(scene.vendors.learning).toHaveLength(3);
  expect(scene.vendors.learning[0]?.raw).toContain("Town0.");
  expect(scene.vendors.learning.some(({ raw }) => raw.includes("Town999"))).toBe(false);
  expect((await state(user)).imports).toEqual([]);
});

test("a conversation that a later export has with more questions is offered again, and only those are read", async () => {
  const user = await scene.newUser();
  await importChats(user, 2);
  await start(user);
  await settled(user);
  // The stored record is taken back and uploaded under the same id with one more message, just as
  // a later export would bring it.
  const { blob } = (await user.get("/v1/sync/conversation/import-1")).body;
  const record = JSON.parse(blob);
  record.messages.push({ role: "user", content: "Friend7 lives in Town7." });
  await uploadConversation(user, { id: "import-1", tool: "chatgpt", record });
  expect((await state(user)).imports).toMatchObject([{ conversations: 1 }]);
  // Without the reset, the first question below would still be that of the first reading, which
  // does contain Town1.
  scene.vendors.reset();
  await start(user);
  await settled(user);
  const [{ raw = "" } = {}] = scene.vendors.learning;
  expect([raw.includes("Town7"), raw.includes("Town1")]).toEqual([true, false]);
  expect((await state(user)).imports).toEqual([]);
});

test("others don't wait for what is read: small ones once for the prices of all vendors, large ones in a thread", async () => {
  const user = await scene.newUser();
  await importChats(user, 3);
  const large = { id: "large", tool: "chatgpt", question: "Friend9 lives in Town9." };
  // The filler makes this record large without adding anything that the user said.
  await uploadConversation(user, { ...large, record: { filler: "-".repeat(300_000) } });
  await user.post("/v1/byok/lend", { endpoints: keysFor("openai", "anthropic", "google") });
  // The spies are set after the uploads, so they count only what the offer and the reading open.
  // They are restored even when an expectation fails.
  const opened = vi.spyOn(scene.cloud.use(createConversations), "blobOf");
  const inThread = vi.spyOn(scene.cloud.use(createHeavyWork), "run");
  onTestFinished(() => void vi.restoreAllMocks());
  expect((await state(user)).imports).toMatchObject([{ conversations: 4, estimates: [{}, {}, {}] }]);
  // Three small chats with prices for three vendors take three openings, not nine. The large one
  // isn't among them: it goes through the single "readSaid" run.
  expect(opened).toHaveBeenCalledTimes(3);
  expect(inThread.mock.calls.filter(([, name]) => name === "readSaid")).toHaveLength(1);

  await start(user);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 4, stored: 4 });
  // Three openings for the offer and three for the reading. `settled` asks for the state too, so
  // polling must not open the conversations again.
  expect(opened).toHaveBeenCalledTimes(6);
});

test("conversations that state nothing don't hold up the reading of those that do", async () => {
  const user = await scene.newUser();
  await importChats(user, 50);
  // The question with the newest chats gets an empty answer. Chat 45 comes in the second one,
  // whose single fact must still be stored, while all 50 count as read.
  scene.vendors.learn(({ raw }) =>
    raw.includes("Town0.")
      ? ""
      : '{"text":"Friend45 lives in Town45","quote":"Friend45 lives in Town45","kind":"fact","confidence":1,"sensitive":false}',
  );
  await start(user);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 50, stored: 1 });
  expect(scene.vendors.learning).toHaveLength(2);
});

test("a conversation that the vendor's filter declines is left out; where it declines each one, the reading pauses", async () => {
  const user = await scene.newUser();
  await importChats(user, 50);
  // A declined question has no text and ends as "filtered"; the others get "NONE", which stores
  // nothing.
  const declineWhere = (isDeclined: (raw: string) => boolean) =>
    scene.vendors.learn(({ raw }) => (isDeclined(raw) ? { text: "", ending: "filtered" } : "NONE"));
  declineWhere((raw) => raw.includes("Town7."));
  await start(user);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 50 });
  // Finding the one declined chat may take extra questions, but fewer than half as many as there
  // are chats, so asking about them one by one would fail here.
  expect(scene.vendors.learning.length).toBeLessThan(25);

  const other = await scene.newUser();
  await importChats(other, 50);
  declineWhere(() => true);
  await start(other);
  await settled(other);
  expect((await state(other)).reading).toMatchObject({
    state: "paused",
    reason: expect.stringMatching(/declined/),
  });
});

test("a conversation with more words than a model can read is left out, and keeps no other from being read", async () => {
  const user = await scene.newUser();
  // `Array.from` passes an undefined value and the index; the index makes each message different.
  // With 300 sentences of 19 characters, 1,100 messages come to more than 6 million characters.
  const say = (_: unknown, at: number) => ({
    role: "user",
    content: `${at} ${"What a day it was. ".repeat(300)}`,
  });
  const messages = Array.from({ length: 1_100 }, say);
  await importChats(user, 2);
  await uploadConversation(user, { id: "endless", tool: "chatgpt", record: { messages } });
  await start(user);
  await settled(user);
  // The endless chat counts as read, so the reading can reach its total, though only the two
  // others gave a fact.
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 3, stored: 2 });
});

test("a reading is paused, goes on where it stood, and is stopped; without a key it pauses and says why", async () => {
  const user = await scene.newUser();
  // Long texts keep the forty chats from fitting into one question, so there is something left to
  // read when the pause comes.
  await importChats(user, 40, 500);
  expect((await start(user)).body.reading.state).toBe("running");
  // Polls every 5 ms to send the pause soon after the first question, before the reading can
  // finish.
  await expect.poll(() => scene.vendors.learning, { interval: 5 }).not.toHaveLength(0);
  await user.patch(`${LEARNING}/imports`, { state: "paused" });
  await settled(user);
  const { read } = (await state(user)).reading;
  expect(read).toBeLessThan(40);

  // A lent key is kept for half an hour, so after 31 minutes a start without a new one finds none.
  scene.cloud.clock.now += 31 * 60_000;
  await start(user, { withKey: false });
  await settled(user);
  expect((await state(user)).reading).toMatchObject({
    state: "paused",
    reason: expect.stringMatching(/key/),
  });
  await start(user);
  await settled(user);
  // The counters cover both parts of the reading: 40 of 40, not just what was left after the
  // pause.
  expect((await state(user)).reading).toMatchObject({ state: "done", total: 40, read: 40 });

  await importChats(await scene.newUser(), 1);
  await user.patch(`${LEARNING}/imports`, { state: "stopped" });
  expect((await state(user)).reading.state).toBe("done");
});

test("a reading outlasts a vendor that is overloaded for a moment, as its user has left the page", async () => {
  const user = await scene.newUser();
  await importChats(user, 2);
  const answers = [{ status: 503 }, "NONE"];
  // The first question meets the 503 and the next gets "NONE"; the fallback serves any question
  // after the list is used up.
  scene.vendors.learn(() => answers.shift() ?? "NONE");
  await start(user);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 2 });
});

test("a reading outlasts an answer that breaks off", async () => {
  const user = await scene.newUser();
  await importChats(user, 2);
  let hasBroken = false;
  // Only the first answer breaks off, after "NO", the first half of the "NONE" that later
  // questions get.
  scene.vendors.learn(() => {
    if (hasBroken) return "NONE";
    hasBroken = true;
    return { text: "NO", ending: "break" };
  });
  await start(user);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 2 });
});

test("a reading of hours keeps the key that it has begun with, while no page is open", async () => {
  const user = await scene.newUser();
  await importChats(user, 90);
  scene.vendors.learn(() => {
    // Each answer takes 20 minutes. Ninety chats need three questions, so an hour passes, longer
    // than a lent key is kept, and nothing lends it again meanwhile.
    scene.cloud.clock.now += 20 * 60_000;
    return "NONE";
  });
  await start(user);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 90 });
});

/**
 * The named group `value` catches the capitalised word after the phrase, such as "Graz" in "We
 * live in Graz". Both phrases belong to one topic, so "moved to Porto" can take the place of "live
 * in Graz".
 */
const HOME: Subject = { topic: "home", says: /\b(?:live in|moved to) (?<value>\p{Lu}\p{L}+)/u };
const CAR: Subject = { topic: "car", says: /\b(?:drive|bought) a (?<value>\p{Lu}\p{L}+)/u };
/**
 * Puts the year of `said_at` before the text, as in "2024 moved to Porto", which shows the date of
 * the chat and not that of the import.
 */
const listMemories = async (user: ChatUser, status = "active") =>
  (await user.get(`/v1/tesk/memory?status=${status}`)).body.memories.map(
    ({ body, said_at }: { body: string; said_at: string }) => `${said_at.slice(0, 4)} ${body}`,
  );
async function importSaid(user: ChatUser, said: Record<string, string>) {
  // Keys that look like whole numbers are listed in ascending order, however the object is
  // written, so the oldest year is uploaded first.
  for (const [year, question] of Object.entries(said)) {
    const record = { updated_at: `${year}-06-01T12:00:00.000Z` };
    await uploadConversation(user, { id: `${year} ${question}`, tool: "chatgpt", question, record });
  }
  await start(user);
  await settled(user);
}

test("what an import says is as old as its chats: the newest statement holds, whatever the order in which they came", async () => {
  scene.vendors.learn(createCarefulReader([HOME, CAR]));
  const user = await scene.newUser();
  // In one reading.
  await importSaid(user, { 2021: "We live in Graz, any parks?", 2024: "We moved to Porto. Any parks?" });
  expect(await listMemories(user)).toEqual(["2024 moved to Porto"]);
  // The prompt names Graz on purpose: even then the replaced statement must stay out of the system
  // text.
  await user.ask({ prompt: "Any parks in Graz?" });
  expect(scene.lastQuestion().system).not.toContain("We live in Graz");
  // An older one later on, in other words.
  await importSaid(user, { 2019: "Where to eat? We live in Linz", 2020: "I drive a Golf, which tyres?" });
  // The Golf is active at once, as nothing was known about a car. Linz from 2019 is older than
  // Porto and goes straight to the expired ones, without a review.
  expect(await listMemories(user)).toEqual(["2020 drive a Golf", "2024 moved to Porto"]);
  expect((await listMemories(user, "expired")).sort()).toEqual(["2019 live in Linz", "2021 live in Graz"]);
  expect((await user.get("/v1/tesk/memory/reviews")).body.reviews).toEqual([]);
  // A newer one waits for the user.
  await importSaid(user, { 2025: "I bought a Skoda, which tyres?" });
  expect(await listMemories(user)).toEqual(["2020 drive a Golf", "2024 moved to Porto"]);
  expect((await user.get("/v1/tesk/memory/reviews")).body.reviews).toMatchObject([
    {
      reason: "contradicts_a_memory",
      candidate: { content: "bought a Skoda", saidAt: expect.stringMatching(/^2025/) },
    },
  ]);
  // Until then the old fact is no certain one.
  const [{ id }] = (await user.get("/v1/tesk/memory?q=golf")).body.memories;
  // Naming the Golf's memory as used brings it into the question, where the note with the date and
  // words of the waiting statement has to follow it.
  await user.ask({ prompt: "Which tyres do I need?", prompt_options: { used_memory_ids: [id] } });
  expect(scene.lastQuestion().system).toMatch(
    /drive a Golf\n {2}\(May be outdated: on 2025-06-01 the user wrote "bought a Skoda"/,
  );
});

test("a reading that began on the user's own key pauses without it, and never goes on at a team's cost", async () => {
  const user = await scene.newUser();
  const { team } = (await user.post("/v1/teams", { name: "Farm" })).body;
  const { api_key: key } = keysFor("openai").openai ?? {};
  // The team has a key for the same vendor, so the reading would have something to fall back on
  // once the user's own is gone.
  expect((await user.post(`/v1/teams/${team.id}/keys/openai`, { key })).status).toBe(200);
  await importChats(user, 50);
  // The promise runs its function at once, so `goOn` is already the real resolver when it is
  // called below.
  let goOn = () => {};
  const holdUntil = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  scene.vendors.learn(() => ({ text: "NONE", holdUntil }));
  await start(user);
  // The key may be forgotten only once a question is under way; otherwise the reading could pause
  // before it has read anything.
  await expect.poll(() => scene.vendors.learning, { interval: 5 }).not.toHaveLength(0);
  // The service keeps what a page has lent for half an hour.
  scene.cloud.use(createKeys).forget(user.id);
  goOn();
  await settled(user);
  // The held question still counts once it is answered, which makes 40; the remaining ten would
  // need another question, and there is no key for it.
  expect((await state(user)).reading).toMatchObject({ state: "paused", read: 40 });
  expect(user.listCalls().map(({ key_source }) => key_source)).not.toContain("team");
  const { notifications } = (await user.get("/v1/notifications")).body;
  expect(notifications).toContainEqual(expect.objectContaining({ kind: "run_result", path: "/app/memory" }));
});

test("a team's key reads only where the offer has named the team, and no other team's takes its place", async () => {
  const user = await scene.newUser();
  const teams: { id: string; name: string }[] = [];
  for (const name of ["Farm", "Mill"]) {
    const { id } = (await user.post("/v1/teams", { name })).body.team;
    await user.post(`/v1/teams/${id}/keys/openai`, { key: keysFor("openai").openai?.api_key });
    teams.push({ id, name });
  }
  const [farm, mill] = teams;
  await importChats(user, 2);
  expect((await state(user)).imports[0].estimates).toMatchObject([{ vendor: "openai", team: farm }]);

  // Somebody whose own key is locked, or an older page.
  await start(user, { withKey: false });
  await settled(user);
  expect((await state(user)).reading).toMatchObject({
    state: "paused",
    reason: expect.stringMatching(/key/),
  });
  // Both teams have a key, but the start named neither, so nothing may be sent at their cost.
  expect(scene.vendors.learning).toHaveLength(0);

  const startWith = (teamId?: string) =>
    user.post(`${LEARNING}/imports`, { tool: "chatgpt", vendor: "openai", team_id: teamId });
  expect((await startWith("another")).status).toBe(400);
  // The offer named Farm, but the team in the request decides: the reading and all its calls must
  // carry Mill.
  await startWith(mill?.id);
  await settled(user);
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 2, team: mill });
  expect(new Set(user.listCalls().map(({ team_id }) => team_id))).toEqual(new Set([mill?.id]));
});

test("a reading of any length is watched, so that it goes on after a restart", async () => {
  const user = await scene.newUser();
  await importChats(user, 1);
  let goOn = () => {};
  const holdUntil = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  scene.vendors.learn(() => ({ text: "NONE", holdUntil }));
  await start(user);
  await expect.poll(() => scene.vendors.learning, { interval: 5 }).not.toHaveLength(0);
  const scheduler = scene.cloud.use(createScheduler);
  scene.cloud.clock.now += 16 * 60_000;
  // The answer is still held here, so the scheduled run has to return without waiting for the
  // reading. It must also leave a new due time behind, or a later restart would find nothing to
  // resume.
  await scheduler.runDue();
  expect(scheduler.findDueTime("memory-import-reading", user.id)).toBeGreaterThan(scene.cloud.clock.now);
  goOn();
  await settled(user);
  expect(scheduler.findDueTime("memory-import-reading", user.id)).toBeUndefined();
});

test("a reading that the service's end has cut off goes on after the restart", async () => {
  const user = await scene.newUser();
  await importChats(user, 2);
  await user.ask();
  // Sets up what a cut-off reading leaves behind: a record that says "running" while nothing is
  // reading, and a schedule entry for the same user.
  const reading = { tool: "chatgpt", vendor: "openai", state: "running", total: 2, read: 0 };
  scene.cloud
    .use(createRecords)
    .put(user.id, "memory-import-reading", { ...reading, stored: 0, waiting: 0, cost_usd: 0 });
  // A due time of 0 lies in the past, so `runDue` takes the entry at once.
  scene.cloud
    .use(createScheduler)
    .schedule({ kind: "memory-import-reading", key: user.id, accountId: user.id, dueAt: 0 });
  await scene.cloud.use(createScheduler).runDue();
  // There is no `settled` before this check, so the test relies on `runDue` resolving only after
  // the resumed reading has ended.
  expect((await state(user)).reading).toMatchObject({ state: "done", read: 2 });
});

test("a text of an import is read together with what its chat had asked for before", async () => {
  const user = await scene.newUser();
  const chats = {
    essays: ["Correct my pupils' essays.", "My name is Lena and I have two cats."],
    trip: ["We live in Graz, any parks?"],
  };
  for (const [id, said] of Object.entries(chats)) {
    const messages = said.flatMap((content) => [
      { role: "user", content },
      { role: "assistant", content: "Gladly." },
    ]);
    await uploadConversation(user, { id, tool: "chatgpt", record: { messages } });
  }
  await start(user);
  await settled(user);
  const { system = "" } = scene.vendors.learning[0] ?? {};
  // Picks the chat number and the first word of each text from the system text, and swaps them
  // into pairs such as ["My", "2"].
  const told = Array.from(system.matchAll(/"chat":(\d+),"text":"(\w+)/g), ([, chat, word]) => [word, chat]);
  // The newest chat comes first.
  expect(Object.fromEntries(told)).toEqual({ We: "1", Correct: "2", My: "2" });
});
