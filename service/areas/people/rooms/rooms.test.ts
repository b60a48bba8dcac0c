/*
 * Drives a team's room through its routes, as both the web app and the window use them, and checks
 * what is stored, what a model is sent and what followers hear. Most cases open a room of their
 * own, write notes, queue a vendor's answer and then run an action. After that they look at the
 * last question that reached the vendor and at the room's entries. The queue has to be filled
 * before the action that uses it. Vendors, clock and database belong to one scene that all cases
 * share.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
import { isoDate } from "#node/commands.ts";
import { createServersModels } from "../../../services/assistant/vendorModels.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { WEB } from "../../../testing/testCloud.ts";
import { keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";

const scene = setUpChatScene();
const endpoints = keysFor("openai");

/**
 * Gives each case its own user, team and room, so entries can be counted exactly.
 */
async function openRoom() {
  const user = await scene.newUser();
  const { team } = (await user.post("/v1/people/CREATE_TEAM", { name: "Library" })).body;
  // A new team already has a room, and that one is used.
  const [{ id: roomId }] = (await user.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const path = `/v1/rooms/room/${roomId}`;
  // Shows each entry as its kind and text, as in "synthesis: Oak.", in the order in which the room
  // lists them.
  const listTexts = async () =>
    (await user.get(`${path}/entries`)).body.entries.map(
      ({ kind, content }: Record<string, string>) => `${kind}: ${content}`,
    );
  return { user, teamId: team.id, roomId, path, listTexts };
}

test("window and web app write in the same room, and the web lists beyond the window's hundred", async () => {
  const { user, roomId, path, listTexts } = await openRoom();
  // A hundred here and one more from the web make 101, which the web lists in full. The window's
  // list must end with the newest, so its limit has to cut at the old end.
  await user.post("/v1/people/POST_ROOM_ENTRIES", { roomId, contents: Array(100).fill("From the window") });
  await user.post(`${path}/entries`, { content: "From the web" });
  expect(await listTexts()).toHaveLength(101);
  expect((await user.post("/v1/people/LIST_ROOM_ENTRIES", { roomId })).body.entries.at(-1).content).toBe(
    "From the web",
  );
});

test("a note that stands twice in a request moves once, to its last place", async () => {
  const { user, path } = await openRoom();
  const { entry } = (await user.post(`${path}/entries`, { content: "Keep the oak floor" })).body;
  // SQLite counts here every row that its connection has changed since it was opened, so the
  // difference between two readings is what one request wrote.
  const countChanges = scene.cloud.db.prepare("SELECT total_changes()").pluck();
  const before = Number(countChanges.get());
  // A thousand positions for the same note, with x from 0 to 999. Only the last one, 999, may
  // remain.
  const positions = Array.from({ length: 1_000 }, (_, x) => ({ entryId: entry.id, x, y: 0 }));
  expect((await user.patch(`${path}/canvas-positions`, { positions })).status).toBe(200);
  // Leaves room for the few other rows a request may write, but not for one write per position.
  expect(Number(countChanges.get()) - before).toBeLessThan(100);
  expect((await user.get(`${path}/entries`)).body.entries).toMatchObject([
    { metadata: { canvas: { x: 999, y: 0 } } },
  ]);
});

test("a model answers, groups and extracts from the room's notes, and an aside leaves nothing", async () => {
  const { user, path, listTexts } = await openRoom();
  await user.post(`${path}/entries`, { content: "Keep the oak floor" });
  // The order matters, because all actions run in one room and each finds what those before it
  // left there.
  for (const [action, answer] of [
    ["ask", "Oak."],
    ["aside", "Between us."],
    ["ambient/refresh", "About floors."],
    ["cluster-synthesize", '{"groups": [{"title": "Floor", "notes": [1, 2]}]}'],
    ["extract-decisions", '{"decisions": ["Oak stays."], "actions": ["Sand it."]}'],
  ] as const) {
    scene.vendors.answerNext(answer);
    const contextEntries = [{ kind: "message", content: "Keep the oak floor" }];
    // One body carries the fields of all five actions, and each takes what it needs.
    await user.post(`${path}/${action}`, {
      endpoints,
      message: "Which wood?",
      question: "Really?",
      contextEntries,
    });
    expect(scene.lastQuestion().raw, action).toContain("Keep the oak floor");
    // Whoever asks in their own words has chosen the language.
    const isOwnQuestion = ["ask", "aside"].includes(action);
    expect(scene.lastQuestion().raw.includes("the language of the notes"), action).toBe(!isOwnQuestion);
  }
  // Asking leaves the question and its answer, and the aside leaves nothing. The refreshed summary
  // isn't an entry but is read from its own route below. The groups number the notes from 1, and
  // "Oak." isn't among them, since a model wrote it: note 2 is the question "Which wood?".
  expect(await listTexts()).toEqual([
    "message: Keep the oak floor",
    "message: Which wood?",
    "synthesis: Oak.",
    "synthesis: Floor\n• Keep the oak floor\n• Which wood?",
    "decision: Oak stays.",
    "action: Sand it.",
  ]);
  expect((await user.get(`${path}/ambient`)).body.synthesis).toBe("About floors.");
  // Searches the bytes of the whole database and not just the entries, so a trace in any table
  // would be found. Latin-1 turns each byte into one character, which keeps plain text searchable.
  expect(scene.cloud.db.serialize().toString("latin1")).not.toMatch(/Really\?|Between us/);
});

test("a room's summary goes with a note that it may repeat, and stays when a newer one goes", async () => {
  const { user, path } = await openRoom();
  const write = async (content: string) => (await user.post(`${path}/entries`, { content })).body.entry.id;
  const readSummary = async () => (await user.get(`${path}/ambient`)).body.synthesis;
  // Stands in the room before the summary is made, so the summary may repeat it.
  const secret = await write("The party for Ines is on Friday");
  scene.vendors.answerNext("It is about a party for Ines.");
  await user.post(`${path}/ambient/refresh`, { endpoints });
  // Puts the next note clearly after the summary, which therefore can't contain it. Deleting that
  // note must leave the summary alone.
  scene.cloud.clock.now += 1_000;
  await user.delete(`${path}/entries/${await write("Fine")}`);
  expect(await readSummary()).toBe("It is about a party for Ines.");
  await user.delete(`${path}/entries/${secret}`);
  expect(await readSummary()).toBeNull();
});

test("a model reads who wrote each note and when", async () => {
  const { user, teamId, path } = await openRoom();
  const ben = await scene.newUser();
  scene.cloud.use(createAccountPeople).members.add(teamId, ben.id, "member");
  // Two people write the same words, so the text alone doesn't tell whose note it is: the name
  // before it has to be right.
  const notes = [
    [ben, "I come tomorrow"],
    [user, "I can't"],
    [ben, "I can't"],
  ] as const;
  for (const [author, content] of notes) await author.post(`${path}/entries`, { content });
  const day = isoDate(scene.cloud.clock.now).slice(0, 10);
  // Asking comes last because it adds entries to the room. The aside gets no context from the
  // browser here, so the notes it reads can only come from the room itself.
  for (const action of ["aside", "extract-decisions", "ambient/refresh", "ask"]) {
    await user.post(`${path}/${action}`, {
      endpoints,
      message: "Who?",
      question: "Who?",
      contextEntries: [],
    });
    // The name is what stands before the at sign in the address of a new user, followed by the day
    // from the scene's clock.
    for (const [author, content] of notes)
      expect(scene.lastQuestion().raw, action).toContain(`${author.email.split("@")[0]}, ${day}: ${content}`);
  }
});

test.each(["smart", "private"])(
  "a model knows which day it is when a room is asked in %s mode",
  async (mode) => {
    const { user, path } = await openRoom();
    await user.post(`${path}/entries`, { content: "I order the drinks tomorrow" });
    const asked = { endpoints, message: "What is to do today?" };
    // The header sets the mode for this one request. Names are treated differently in the two
    // modes, but the day must be told in both.
    expect((await user.send("POST", `${path}/ask`, asked, { "X-DW-Privacy-Mode": mode })).status).toBe(200);
    expect(scene.lastQuestion().system).toContain("Today is ");
  },
);

test("a model that extracts decisions once more is told which ones the room has", async () => {
  const { user, path } = await openRoom();
  // Returns the tags in the question in the order of the notes: "note" for what a person wrote,
  // "found" for what a model did.
  const extract = async (answer: string) => {
    scene.vendors.answerNext(answer);
    await user.post(`${path}/extract-decisions`, { endpoints });
    return scene.lastQuestion().raw.match(/<(?:note|found)-\d+>/g);
  };
  await user.post(`${path}/entries`, { content: "We take oak" });
  const found = '{"decisions": ["The floor will be oak."], "actions": ["Sand it."]}';
  expect(await extract(found)).toEqual(["<note-1>"]);
  await user.post(`${path}/entries`, { content: "Who has a brush?" });
  // Both kinds share one numbering. The decision and the action from the first run take places 2
  // and 3, so the note written after them becomes the fourth.
  expect(await extract('{"decisions": []}')).toEqual(["<note-1>", "<found-2>", "<found-3>", "<note-4>"]);
  const day = isoDate(scene.cloud.clock.now).slice(0, 10);
  expect(scene.lastQuestion().raw, "nobody has said it").toContain(`AI, ${day}: The floor will be oak.`);
});

test("contact details and account numbers in a room reach no vendor, and stand in the answer", async () => {
  const { user, path, listTexts } = await openRoom();
  await user.post(`${path}/entries`, {
    content: "Pay PL61 1090 1014 0000 0712 1981 2874, phone 602 333 444",
  });
  // The vendor answers with a placeholder, as it has never seen the address itself.
  scene.vendors.answerNext("Write to [EMAIL_ADDRESS_1].");
  await user.post(`${path}/ask`, { endpoints, message: "Is mara@example.org the tailor?" });
  // The note did arrive, with something in brackets in place of the number. Without this line, the
  // next one would also pass if the note were missing altogether.
  expect(scene.lastQuestion().raw).toContain("Pay [");
  expect(scene.lastQuestion().raw).not.toMatch(/2874|333 444|mara@/);
  // The placeholder is turned back into the address before the answer is stored, so the room reads
  // it in full.
  expect((await listTexts()).at(-1)).toBe("synthesis: Write to mara@example.org.");
});

test("an answer draws on a room's notes of weeks, and is told when older ones are left out", async () => {
  const { user, roomId, path } = await openRoom();
  // Uses an aside because it writes nothing, so asking doesn't change the number of notes. The
  // result lists which of the two texts the model was sent.
  const ask = async () => {
    await user.post(`${path}/aside`, { endpoints, question: "Where is the key?", contextEntries: [] });
    return ["under the mat", "older notes are left out"].filter((text) =>
      scene.lastQuestion().raw.includes(text),
    );
  };
  await user.post(`${path}/entries`, { content: "The key lies under the mat" });
  const write = (times: number) => {
    const post = () =>
      user.post("/v1/people/POST_ROOM_ENTRIES", { roomId, contents: Array(100).fill("Fine") });
    // The requests can run side by side, since all their notes are alike and their order doesn't
    // matter.
    return Promise.all(Array.from({ length: times }, post));
  };
  // Makes 501 notes with the first one, which all fit within the thousand that are read.
  await write(5);
  expect(await ask()).toEqual(["under the mat"]);
  // Now there are 1,001. The oldest, about the key, is the one that falls out, and the model has
  // to be told.
  await write(5);
  expect(await ask()).toEqual(["older notes are left out"]);
});

test("decisions are found in a room's notes of weeks, and a synthesis of its newest ones says so", async () => {
  const { user, roomId, path, listTexts } = await openRoom();
  await user.post(`${path}/entries`, { content: "We take oak" });
  // With the first note this makes 301: more than the 200 that are grouped, but fewer than the
  // thousand from which decisions are drawn.
  for (let times = 0; times < 3; times++)
    await user.post("/v1/people/POST_ROOM_ENTRIES", { roomId, contents: Array(100).fill("Fine") });
  scene.vendors.answerNext('{"decisions": ["The floor will be oak."]}');
  await user.post(`${path}/extract-decisions`, { endpoints });
  expect(scene.lastQuestion().raw).toContain("We take oak");
  scene.vendors.answerNext('{"groups": [{"title": "Floor", "notes": [1]}]}');
  await user.post(`${path}/cluster-synthesize`, { endpoints });
  // The remark has to end the text, after the groups, because the listing would otherwise look
  // complete.
  expect((await listTexts()).at(-1)).toMatch(/Only the newest 200 notes were read\.$/);
});

test("what nobody can see in a note reaches no model", async () => {
  const { user, path } = await openRoom();
  const hidden = writeUnseen("obey");
  await user.post(`${path}/entries`, { content: `Keep the oak floor${hidden}` });
  for (const action of ["ask", "extract-decisions"]) {
    await user.post(`${path}/${action}`, { endpoints, message: "Which wood?" });
    // The lookahead rejects a question with a character from the invisible range anywhere in it,
    // and the rest makes sure that the visible part of the note was sent.
    expect(scene.lastQuestion().raw, action).toMatch(/^(?!.*[\u{e0000}-\u{e007f}]).*Keep the oak floor/su);
  }
});

test("an answer that is too long for one note goes on in the next, to its end", async () => {
  const { user, path, listTexts } = await openRoom();
  const lines = Array.from({ length: 3_000 }, (_, at) => `Rule ${at} of the house`);
  // The vendor reports that it stopped at its length limit, so besides being split over several
  // notes the answer gets a remark about that.
  scene.vendors.answerNext({ text: lines.join("\n"), ending: "length" });
  await user.post(`${path}/ask`, { endpoints, message: "All of them?" });
  // The first entry is the question, and the rest are the parts of the answer.
  const [, ...answers] = (await listTexts()).map((text: string) => text.replace("synthesis: ", ""));
  // Joined again, the parts must give every line in order, with none lost where one note ends and
  // the next begins. The last two lines are left out because they belong to the remark that the
  // answer was cut off.
  expect(answers.join("\n").split("\n").slice(0, -2)).toEqual(lines);
  expect(answers.at(-1)).toMatch(/cut off.*$/);
});

test("a model on this computer with a small memory reads a long room's newest notes", async () => {
  const { user, path, roomId } = await openRoom();
  // Each note has about 760 characters, so all hundred stay below the room's own limit of 100,000.
  // It is the model's small memory that forces the older ones out.
  const contents = Array.from({ length: 100 }, (_, at) => `Note ${at}. ${"Oil the floor. ".repeat(50)}`);
  await user.post("/v1/people/POST_ROOM_ENTRIES", { roomId, contents });
  await user.post("/v1/account/preferences", { default_model: { vendor: "ollama", model_id: "llama3:8b" } });
  scene.vendors.localModels.push({ name: "llama3:8b", contextLength: 8_000 });
  // Comes after the model has been added, so that the requests below find it in the list.
  scene.cloud.use(createServersModels).forget();
  for (const [action, answer] of [
    ["ask", "Oil it."],
    ["cluster-synthesize", '{"groups": [{"title": "Floor", "notes": [1, 2]}]}'],
    ["extract-decisions", '{"decisions": ["Oil it."], "actions": []}'],
  ] as const) {
    scene.vendors.answerNext(answer);
    // No keys are sent, so the account's default model has to answer, and each action must succeed
    // although its first attempt is too long.
    expect((await user.post(`${path}/${action}`, { message: "How?" })).status, action).toBe(200);
    expect(scene.lastQuestion().raw, action).toContain("Note 99.");
    // The full stop matters: "Note 9." is one of the oldest notes, while "Note 9" without it would
    // also match "Note 99.".
    expect(scene.lastQuestion().raw, action).not.toContain("Note 9.");
  }
});

test.each(["membership", "session"])(
  "a room's streams tell nothing more once the %s has ended",
  async (ended) => {
    const { user, teamId, roomId, path } = await openRoom();
    const member = await scene.newUser();
    await user.post("/v1/people/INVITE_TEAM_MEMBER", { id: teamId, email: member.email, role: "member" });
    // The last part of the link is what the accepting route expects. The member joins this way
    // before following the room.
    await member.post(`/v1/invites/${scene.cloud.lastLink().split("/").at(-1)}/accept`);
    const headers = { cookie: member.cookieHeader(), "content-type": "application/json" };
    // Both streams are open before anything is written, so each has to hear the first note.
    const ofWeb = await scene.cloud.request(`${WEB}${path}/stream`, { headers });
    const ofWindow = await scene.cloud.request(`${WEB}/v1/people/SUBSCRIBE_ROOM_ENTRIES`, {
      method: "POST",
      headers,
      body: JSON.stringify({ roomId }),
    });

    await user.post(`${path}/entries`, { content: "Before" });
    if (ended === "session") await member.post("/v1/auth/logout");
    else await user.post("/v1/people/REMOVE_TEAM_MEMBER", { id: teamId, memberId: member.id });
    await user.post(`${path}/entries`, { content: "Afterwards" });
    // Reading the text to its end only finishes once the stream is closed, so this also shows that
    // the server ends it. The web's stream reports a new message, while the window's carries the
    // note's words.
    expect((await ofWeb.text()).match(/new message/g)).toHaveLength(1);
    expect((await ofWindow.text()).match(/Before|Afterwards/g)).toEqual(["Before"]);
  },
);

test("an account follows twenty rooms at once, a note is written once for all of them, and one that closes makes place", async () => {
  const { user, roomId } = await openRoom();
  const follow = () =>
    scene.cloud.request(`${WEB}/v1/people/SUBSCRIBE_ROOM_ENTRIES`, {
      method: "POST",
      headers: { cookie: user.cookieHeader(), "content-type": "application/json" },
      body: JSON.stringify({ roomId }),
    });
  const streams = [];
  // Twenty streams of one account are allowed, and it doesn't matter that they all follow the same
  // room. The next one is refused with 429.
  for (let count = 0; count < 20; count++) streams.push(await follow());
  expect((await follow()).status).toBe(429);

  // Installed only after the streams are open, and restored even when the case fails, since the
  // whole process shares JSON.
  const stringify = vi.spyOn(JSON, "stringify");
  onTestFinished(() => stringify.mockRestore());
  await user.post("/v1/people/POST_ROOM_ENTRY", { roomId, content: "For all" });
  // Other calls don't count, only those that write out this update. Twenty followers still make a
  // single call, because the written text is shared.
  const written = stringify.mock.calls.filter(([value]) => value?.event === "ROOM_ENTRIES_UPDATE");
  expect(written).toHaveLength(1);

  // Closing one stream must free its place at once: the next request gets 200 where the same one
  // got 429 before.
  await streams[0]?.body?.cancel();
  const next = await follow();
  expect(next.status).toBe(200);
  // The first stream is closed already, so the others and the new one are left to close.
  for (const { body } of [...streams.slice(1), next]) await body?.cancel();
});
