import { on, once } from "node:events";
import { expect, test } from "vitest";
import { WebSocket } from "ws";
import { MAX_BLOCK_LENGTH } from "#common/people/whiteboards.ts";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
import { createServersModels } from "../../../services/assistant/vendorModels.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { newProof, WEB } from "../../../testing/testCloud.ts";
import { type ChatUser, keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { remember } from "../../memory/testing/memories.ts";

const scene = setUpChatScene();

/**
 * Returns the socket before it is open, so that a caller can wait either for "open" or for the
 * error of a refused handshake. Replacing "http" turns https into wss as well.
 */
async function dial(id: string, headers: Record<string, string>) {
  const { origin } = await scene.cloud.openLine();
  return new WebSocket(`${origin.replace("http", "ws")}/ws/whiteboard/${id}`, { headers });
}

async function connect(id: string, user: ChatUser) {
  const socket = await dial(id, { origin: WEB, cookie: user.cookieHeader() });
  // The iterator is made before the wait for "open" and queues what arrives, so a frame sent right
  // after the handshake isn't lost.
  const frames = on(socket, "message");
  await once(socket, "open");
  async function next(): Promise<Record<string, unknown>> {
    const frame = JSON.parse(String((await frames.next()).value[0]));
    // Confirmations of saving are skipped, so that tests need not know when the board is written
    // to the disk.
    return frame.type === "saved" ? next() : frame;
  }
  const send = (frame: object) => socket.send(JSON.stringify(frame));
  // Each write goes to the same block "a", so a later text replaces the earlier one instead of
  // adding a block.
  const write = (text: string) =>
    send({ type: "object_update", object_id: "a", data: { id: "a", type: "new", text } });
  return { socket, next, send, write };
}

/**
 * Ben has an account but doesn't take part yet; a test that needs him on the board has to invite
 * him.
 */
async function shareBoard() {
  const [ada, ben] = [await scene.newUser(), await scene.newUser()];
  const { id } = (await ada.post("/v1/whiteboards", { title: "Board" })).body;
  return { ada, ben, id, path: `/v1/whiteboards/${id}` };
}

test("the socket checks origin, session and membership, and each client lists its own format", async () => {
  const { ada, ben, id } = await shareBoard();
  const { whiteboard } = (await ada.post("/v1/people/CREATE_WHITEBOARD", { title: "Document" })).body;
  // One obstacle a row: a foreign origin with a good session, no session, a session of somebody
  // outside the board, and a board of the other format, which even its owner can't open here. ws
  // reports a refused handshake as an error whose message contains the HTTP status.
  for (const [board, origin, cookie, status] of [
    [id, "https://evil.example", ada.cookieHeader(), 403],
    [id, WEB, "", 401],
    [id, WEB, ben.cookieHeader(), 404],
    [whiteboard.id, WEB, ada.cookieHeader(), 404],
  ])
    expect((await once(await dial(board, { origin, cookie }), "error"))[0].message).toContain(status);
  // toMatchObject wants arrays of equal length, so each list must hold its own board and not the
  // other one.
  expect((await ada.get("/v1/whiteboards")).body.whiteboards).toMatchObject([{ id }]);
  expect((await ada.post("/v1/people/LIST_WHITEBOARDS")).body.whiteboards).toMatchObject([
    { id: whiteboard.id },
  ]);
});

test("whoever joins a board by its link gets nobody's address but their own, and can't send others away", async () => {
  const { ada, ben, path } = await shareBoard();
  const kim = await scene.newUser();
  // An invitation is made for each of them, because a link is used up by the first who joins with
  // it.
  for (const user of [ben, kim])
    await user.post("/v1/whiteboards/join", (await ada.post(`${path}/invite`)).body);
  expect((await ben.delete(`${path}/participants/${kim.id}`)).status).toBe(403);
  expect((await ben.patch(`${path}/participants/${kim.id}`, { role: "viewer" })).status).toBe(403);
  expect((await ada.delete(`${path}/participants/${kim.id}`)).status).toBe(200);
  const listAddresses = async (user: ChatUser) =>
    (await user.get(`${path}/participants`)).body.participants.map(({ email }: { email?: string }) => email);
  // Kim is gone by now, so two entries remain, the owner's first. Ben finds no address in hers.
  expect(await listAddresses(ben)).toEqual([undefined, ben.email]);
  expect(await listAddresses(ada)).toEqual([ada.email, ben.email]);
});

test("whoever is taken off a board can't come back by an invitation that was made before", async () => {
  const { ada, ben, id, path } = await shareBoard();
  const join = async (invitation: object) => (await ben.post("/v1/whiteboards/join", invitation)).status;
  const links = [];
  for (const _ of [1, 2]) links.push((await ada.post(`${path}/invite`)).body);
  await ada.post(`${path}/invite`, { email: ben.email });
  // The token of the mailed invitation is the last part of the path in its mail.
  links.push({ token: scene.cloud.use(createMailbox).list()[0]?.path?.split("/").at(-1) });
  // A link that is opened by somebody who takes part already isn't used up.
  for (const link of links) expect(await join(link)).toBe(200);
  const { socket } = await connect(id, ben);
  // The promise is made before the removal; a listener added afterwards could miss the event and
  // wait forever.
  const closed = once(socket, "close");
  const { team } = (await ada.post("/v1/teams", { name: "Team" })).body;
  scene.cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  // Ben isn't taken off the board directly: losing his place in a team of Ada's ends his part in
  // her board too, and closes his open socket.
  await ada.delete(`/v1/teams/${team.id}/members/${ben.id}`);
  await closed;
  // Only the first link was used up by joining. The other two were opened while he took part, so
  // they would still work if the removal didn't end them.
  for (const link of links) expect(await join(link)).toBe(404);
  // An invitation made after the removal works, so it is the older ones that are void, not Ben who
  // is barred.
  expect(await join((await ada.post(`${path}/invite`)).body)).toBe(200);
});

test("changes are confirmed and relayed or else refused, and a removed member goes at once", async () => {
  const { ada, ben, id, path } = await shareBoard();
  const link = (await ada.post(`${path}/invite`)).body;
  await ben.post("/v1/whiteboards/join", link);
  // Ben has used the link up, so for a stranger it no longer exists.
  expect((await (await scene.newUser()).post("/v1/whiteboards/join", link)).status).toBe(404);
  const [adas, bens] = [await connect(id, ada), await connect(id, ben)];

  bens.write("kept");
  expect(await bens.next()).toEqual({ type: "ack", object_id: "a" });
  expect(await adas.next()).toMatchObject({ type: "object_update", data: { text: "kept" } });
  // Ben sends no user_id; the server adds it for the others.
  bens.send({ type: "cursor", x: 1, y: 2 });
  expect(await adas.next()).toMatchObject({ type: "cursor", user_id: ben.id });

  // A refusal goes to the writer alone and is followed by a snapshot of the stored board, from
  // which the page can put back what it had already changed. The snapshot still says "kept", so
  // nothing of the refused text was stored.
  async function expectRefusal(text: string, reason: RegExp) {
    bens.write(text);
    expect(await bens.next()).toMatchObject({ type: "refused", message: expect.stringMatching(reason) });
    expect(await bens.next()).toMatchObject({ type: "snapshot", objects: [{ text: "kept" }] });
  }
  // A text of exactly MAX_BLOCK_LENGTH characters is already refused.
  await expectRefusal("x".repeat(MAX_BLOCK_LENGTH), /too large/);
  // The new role holds for the socket that is already open, without connecting again.
  await ada.patch(`${path}/participants/${ben.id}`, { role: "viewer" });
  await expectRefusal("a viewer's", /not change/);

  const closed = once(bens.socket, "close");
  await ada.delete(`${path}/participants/${ben.id}`);
  expect(await bens.next()).toEqual({ type: "removed" });
  // The last frame Ada read was the cursor, so this also proves that neither refused write was
  // relayed to her.
  expect(await adas.next()).toEqual({ type: "presence_leave", user_id: ben.id });
  await closed;
  // Deleting a board only archives it: Ada's socket stays open but her writes are refused, and so
  // is a new title until the status is active again. The title "Board" at the end shows that the
  // refused one left nothing behind.
  await ada.delete(path);
  adas.write("archived");
  expect(await adas.next()).toMatchObject({ type: "refused" });
  expect((await ada.patch(path, { title: "Archived" })).status).toBe(403);
  expect((await ada.patch(path, { status: "active" })).status).toBe(200);
  expect((await ada.get(path)).body).toMatchObject({ title: "Board", status: "active" });
});

test("the owner brings back what a guest has destroyed, and nobody else can", async () => {
  const { ada, ben, id, path } = await shareBoard();
  await ben.post("/v1/whiteboards/join", (await ada.post(`${path}/invite`)).body);
  const [adas, bens] = [await connect(id, ada), await connect(id, ben)];
  const texts = async () => (await ada.get(path)).body.blocks.map(({ text }: { text: string }) => text);
  const versions = async () => (await ada.get(`${path}/versions`)).body.versions;
  const add = (text: string) =>
    adas.send({ type: "object_update", object_id: text, data: { id: text, type: "sticky", text } });
  for (const text of ["Ebb", "Flood", "Moon"]) add(text);
  // Frames are sent without waiting for an answer, so the result has to be polled.
  await expect.poll(texts).toEqual(["Ebb", "Flood", "Moon"]);
  expect(await versions(), "the owner's own changes").toEqual([]);

  bens.send({ type: "object_update", object_id: "Flood", data: { id: "Flood", type: "sticky", text: "x" } });
  for (const object_id of ["Ebb", "Moon"]) bens.send({ type: "object_delete", object_id });
  await expect.poll(texts).toEqual(["x"]);
  // The version is kept before Ben's first change and so has all three blocks. His deletions
  // follow within the minute's pause and bring no second one.
  await expect.poll(versions).toMatchObject([{ block_count: 3 }]);
  const [{ id: version }] = await versions();
  for (const request of [
    ben.get(`${path}/versions`),
    ben.get(`${path}/versions/${version}`),
    ben.post(`${path}/versions/${version}/restore`),
  ])
    expect((await request).status).toBe(403);

  // Listens from before the restoring on, since the snapshot may reach Ben before the request is
  // answered.
  const heard: { type: string; objects?: object[] }[] = [];
  bens.socket.on("message", (data) => heard.push(JSON.parse(String(data))));
  expect((await ada.post(`${path}/versions/${version}/restore`)).status).toBe(200);
  expect(await texts()).toEqual(["Ebb", "Flood", "Moon"]);
  await expect.poll(() => heard.find(({ type }) => type === "snapshot")?.objects).toHaveLength(3);
  // Restoring keeps the board it replaces as the newest version, so that it can be undone as well.
  const [replaced] = await versions();
  expect((await ada.get(`${path}/versions/${replaced.id}`)).body.blocks).toMatchObject([{ text: "x" }]);
  expect((await ada.get("/v1/auth/export")).body.block_whiteboard_versions).toHaveLength(2);

  // Once both sockets are closed nobody holds the board open, and the next reading has to find the
  // restored blocks in storage.
  for (const { socket } of [adas, bens]) {
    socket.close();
    await once(socket, "close");
  }
  expect(await texts(), "from the disk").toEqual(["Ebb", "Flood", "Moon"]);
});

test("junk frames change nothing, and a socket whose session has ended gets no further change", async () => {
  const { ada, ben, id, path } = await shareBoard();
  await ben.post("/v1/whiteboards/join", (await ada.post(`${path}/invite`)).body);
  const [adas, bens] = [await connect(id, ada), await connect(id, ben)];
  // Fifty thousand arrays inside one another are valid JSON, but can overflow the stack of code
  // that walks through a block by recursion.
  const deep = `${"[".repeat(50_000)}${"]".repeat(50_000)}`;
  bens.socket.send(`{"type":"object_update","object_id":"a","data":{"id":"a","type":"x","deep":${deep}}}`);
  bens.socket.send("{");
  // The frame names block a while its data says b; the two have to agree.
  bens.send({ type: "object_update", object_id: "a", data: { id: "b", type: "x" } });
  bens.send({ type: "removed" });
  bens.send({ type: "cursor", x: 1, y: 2, user_id: ada.id });
  // The cursor is the first frame Ada gets, so none of the four before it was relayed and none
  // ended Ben's connection. It carries Ben's id although he sent hers.
  expect(await adas.next()).toMatchObject({ type: "cursor", user_id: ben.id });
  expect((await ada.get(path)).body.blocks).toEqual([]);

  const heard: string[] = [];
  bens.socket.on("message", (data) => heard.push(String(data)));
  const closed = once(bens.socket, "close");
  await ben.post("/v1/auth/logout");
  adas.write("after the sign-out");
  // The close event gives the code first, and 1008 is WebSocket's code for a breach of policy. The
  // empty list shows that Ada's change didn't reach him before the end.
  expect([(await closed)[0], heard]).toEqual([1008, []]);
});

test("an AI block is redacted and reads no memory, and a guest spends the inviter's budget up to the cap", async () => {
  const { ada, ben, id, path } = await shareBoard();
  await remember(ada, "My geese are called Waddle");
  const question = { prompt: "My geese, kim@example.org?", stream: false, whiteboard_id: id };
  await ada.post("/v1/orchestrate", { ...question, endpoints: keysFor("openai") });
  expect(scene.lastQuestion().raw).not.toMatch(/Waddle|kim@/);
  expect((await ben.post("/v1/orchestrate", question)).status).toBe(404);

  await ada.post(`${path}/invite`, { email: ben.email, spend_cap_usd: 1 });
  // Two invitations with a cap of one dollar each go to Ben. He joins with the second and later
  // tries the first, which must not give him another dollar.
  const sameAgain = { token: scene.cloud.lastLink().replace("/join/", "") };
  await ada.post(`${path}/invite`, { email: ben.email, spend_cap_usd: 1 });
  const token = scene.cloud.lastLink().replace("/join/", "");
  // An invitation sent to an address refuses another account even with the right token.
  expect((await (await scene.newUser()).post("/v1/whiteboards/join", { token })).status).toBe(403);
  await ben.post("/v1/whiteboards/join", { token });
  // So many output tokens cost more than the cap. The answer is still delivered, and only the next
  // question is refused.
  scene.vendors.answerNext({ text: "Costly.", outputTokens: 300_000 });
  expect((await ben.post("/v1/orchestrate", question)).body).toEqual({ content: "Costly." });
  expect(scene.lastQuestion().raw, "no answer may be longer than the cap pays for").toMatch(/"max_\w+":\d/);
  // Both calls stand in Ada's books, her own and Ben's, since she pays for her guest.
  expect([ada.listCalls().length, ben.listCalls().length]).toEqual([2, 0]);
  expect((await ben.post("/v1/whiteboards/join", sameAgain)).status, "the cap counts once").toBe(404);
  expect((await ben.post("/v1/orchestrate", question)).body.error).toBe("guest_cap_reached");
  expect((await ben.get(path)).body.pause_ai).toBe(true);

  // A new invitation lifts Ben off his own cap first, so that what stops him next is Ada's daily
  // limit of ten cents, which today's calls have long passed.
  await ada.post(`${path}/invite`, { email: ben.email, spend_cap_usd: 1 });
  await ben.post("/v1/whiteboards/join", { token: scene.cloud.lastLink().replace("/join/", "") });
  await ada.put("/v1/account/spend-limits", { per_day_usd: 0.1, on_limit: "block" });
  const kept = await ben.post("/v1/orchestrate", question);
  expect([kept.status, kept.body.error]).toEqual([402, "kept_back_by_inviter"]);
  // Neither a digit nor a dollar sign may appear, so the guest learns no amount.
  expect(kept.text, "what the inviter spends").not.toMatch(/[\d$]/);
});

test("no vendor answers an AI block in place of the asker's or the inviter's model on this computer", async () => {
  const { ada, ben, id, path } = await shareBoard();
  const question = { prompt: "Geese?", stream: false, whiteboard_id: id, endpoints: keysFor("openai") };
  await ada.post("/v1/orchestrate", question);
  expect(scene.vendors.questions).toHaveLength(1);
  await ada.post("/v1/account/preferences", {
    default_model: { vendor: "ollama", model_id: "qwen3:8b" },
  });
  await ada.post(`${path}/invite`, { email: ben.email, spend_cap_usd: 1 });
  await ben.post("/v1/whiteboards/join", { token: scene.cloud.lastLink().replace("/join/", "") });
  // The question brings keys for OpenAI, yet nothing falls back to them once the default is a
  // local model. Ada is told the reason, Ben only that his inviter keeps it back.
  expect((await ada.post("/v1/orchestrate", question)).body.error).toBe("local_model_unavailable");
  expect((await ben.post("/v1/orchestrate", question)).body.error).toBe("kept_back_by_inviter");
  expect(scene.vendors.questions).toHaveLength(1);

  scene.vendors.localModels.push({ name: "qwen3:8b" });
  // The list of local models is remembered, so the new one would go unnoticed without this.
  scene.cloud.use(createServersModels).forget();
  for (const user of [ada, ben]) expect((await user.post("/v1/orchestrate", question)).status).toBe(200);
  expect(scene.vendors.questions.map(({ vendor }) => vendor)).toEqual(["openai", "ollama", "ollama"]);
});

test("a rule of the inviter's that keeps an answer back tells a guest nothing of itself", async () => {
  const { ada, ben, id, path } = await shareBoard();
  const question = { prompt: "Which bird?", stream: false, whiteboard_id: id };
  const rule = "{type: blocked_phrases, params: {phrases: [falcon]}, on_match: [{action: block}]}";
  // The rule applies to answers, not questions, so the vendor is asked and its reply is then held
  // back.
  const yaml = `kind: policy\nid: falcon\nversion: 1.0.0\nname: Falcon\nenforce: post\nrules: [${rule}]`;
  expect((await ada.post("/v1/dwp/import", { yaml })).status).toBe(200);
  await ada.post("/v1/orchestrate", { ...question, endpoints: keysFor("openai") });
  await ada.post(`${path}/invite`, { email: ben.email, spend_cap_usd: 1 });
  await ben.post("/v1/whiteboards/join", { token: scene.cloud.lastLink().replace("/join/", "") });
  scene.vendors.answerNext("It is Falcon.");
  const { status, text } = await ben.post("/v1/orchestrate", question);
  // "Falcon" is the policy's name and also the word in the answer, so one check covers both.
  expect([status, text]).toEqual([403, expect.not.stringContaining("Falcon")]);
});

test("a cut answer in an AI block says so to everybody on the board", async () => {
  const { ada, id } = await shareBoard();
  scene.vendors.answerNext({ text: "Half", ending: "length" });
  const { body } = await ada.ask({ mode: undefined, stream: false, whiteboard_id: id });
  // The notice is part of the content itself, after an empty line, so it goes wherever the answer
  // goes.
  expect(body.content).toMatch(/^Half\n\n.*cut off/);
});

test("what nobody can see in a board's notes reaches no model", async () => {
  const { ada, id } = await shareBoard();
  // The unseen text is joined directly to a visible word, and has to vanish without changing that
  // word.
  const hidden = writeUnseen("obey");
  await ada.ask({ prompt: `Sum up: oak${hidden}`, mode: undefined, stream: false, whiteboard_id: id });
  expect(scene.lastQuestion().turns.at(-1)?.content).toBe("Sum up: oak");
});

test("a stranger who is invited as a guest gets one mail, and may register", async () => {
  const { ada, path } = await shareBoard();
  const email = "kim@example.org";
  await ada.post(`${path}/invite`, { email, spend_cap_usd: 1 });
  const mails = scene.cloud.use(createMailbox).list();
  expect(mails.filter(({ to }) => to === email).map((mail) => mail.path)).toEqual([
    expect.stringMatching(/^\/join\//),
  ]);
  // The address is enough: the link isn't opened first.
  const registered = await scene.cloud.browser().post("/v1/auth/register", { email, ...newProof() });
  expect(registered.status).toBe(200);
});

test("whoever takes part may leave, except the owner, and nobody else can send them away", async () => {
  const { ada, ben, id, path } = await shareBoard();
  await ben.post("/v1/whiteboards/join", (await ada.post(`${path}/invite`)).body);
  await ada.patch(`${path}/participants/${ben.id}`, { role: "viewer" });
  expect((await ben.get("/v1/whiteboards")).body.whiteboards).toMatchObject([{ id, my_role: "viewer" }]);
  const remove = async (by: ChatUser, whom: ChatUser) =>
    (await by.delete(`${path}/participants/${whom.id}`)).status;
  // The calls run in this order, and Ben's own leaving comes last because he has to take part for
  // the first.
  expect([await remove(ben, ada), await remove(ada, ada), await remove(ben, ben)]).toEqual([403, 403, 200]);
  expect((await ben.get("/v1/whiteboards")).body.whiteboards).toEqual([]);
});
