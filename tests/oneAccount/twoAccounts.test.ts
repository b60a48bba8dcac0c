/** People with accounts, each with a daemon of their own, who meet at the account service. */

import { beforeEach, expect, test, vi } from "vitest";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { createSharedCommandsProvider } from "#core/runtime/models/sharedCommands.ts";
import { createTeamsProvider } from "#core/runtime/people/teams.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { openBoard, openTestWindow } from "#daemon/testing/testWindow.ts";
import { createSessions } from "#service/services/auth/sessions.ts";
import { register, type TestCloud } from "#service/testing/testCloud.ts";
import { startComputer, startService } from "./testing/computers.ts";

let cloud: TestCloud;
// Each test has a service of its own. The helpers below read `cloud` when they are called, so they
// always meet the current one.
beforeEach(() => {
  cloud = startService();
});

/**
 * `computer` is spread last, so its own daemon, browser and line win over anything of the same
 * name from the test window.
 */
async function computerOf(name: string) {
  const computer = await startComputer(cloud, name);
  const { daemon } = computer;
  return {
    ...openTestWindow(daemon),
    teams: createTeamsProvider(daemon),
    projects: createProjectWorkspaceProvider(daemon.client),
    commands: createSharedCommandsProvider(daemon.client),
    models: createModelCatalogProvider(daemon.client),
    ...computer,
  };
}
type Computer = Awaited<ReturnType<typeof computerOf>>;

/**
 * Takes the last part of the newest link that was mailed: one that ends in "/abc" gives
 * "/v1/invites/abc". It must be read right after its invitation, since the next mail replaces it.
 */
const mailedInvitation = () => `/v1/invites/${cloud.lastLink().split("/").at(-1)}`;
/**
 * Looks at the newest event only, which is expected to carry the room's whole list and not just
 * the latest note. Before any event the result is undefined, so a check inside `waitFor` goes on
 * waiting.
 */
const notesHeardBy = (computer: Computer) =>
  (
    computer.heard("collaboration.roomEntriesUpdated").at(-1)?.entries as { content: string }[] | undefined
  )?.map(({ content }) => content);

/** Ada has made a team with a whiteboard, and Ben has joined it. */
async function farm(role: "member" | "viewer" = "member") {
  const [ada, ben] = [await computerOf("ada"), await computerOf("ben")];
  // Both are signed in before the team exists, as its creation and Ben's later listing go through
  // their account.
  for (const computer of [ada, ben]) await computer.signIn();
  const { id } = (await ada.teams.create({ name: "Farm", teamType: "family" })).team;
  const { whiteboard } = await ada.createWhiteboard({ title: "Barn", spaceId: id });
  await ada.teams.invite({ id, email: ben.browser.email, role });
  await ben.browser.post(`${mailedInvitation()}/accept`);
  // Ben asks for the rooms himself, after he has accepted, so the room's id is one that a new
  // member can see.
  const { rooms } = await ben.listRooms({ spaceId: id });
  return { ada, ben, id, boardId: whiteboard.id, roomId: rooms[0]?.id ?? "" };
}

test("both end with everything in the room and on the whiteboard, also after one was offline", async () => {
  const { ada, ben, boardId, roomId } = await farm();
  const [left, right] = [openBoard(ada), openBoard(ben)];
  // Both subscribe before anything is written, so the events below are news and not the state at
  // the opening.
  for (const computer of [ada, ben]) {
    await computer.subscribeRoomEntries({ roomId });
    await computer.subscribeWhiteboard({ boardId });
  }
  const { entry } = await ben.postRoomEntry({ roomId, content: "Buy corn", kind: "message" });
  // The author is the account's id at the service, the same that Ada's computer sees.
  expect(entry.authorId).toBe(ben.browser.id);
  await left.write(boardId, (blocks) => void blocks.set("door", "1"));
  await ada.sendWhiteboardPresence({ boardId, x: 3, y: 4 });
  // The update and the presence travel on their own and may arrive in either order, so both are
  // checked until they hold together. The list must have exactly one entry.
  await vi.waitFor(() => {
    expect(right.refresh()).toEqual({ door: "1" });
    expect(ben.heard("collaboration.whiteboardPresenceUpdated")).toMatchObject([
      { userId: ada.browser.id, x: 3 },
    ]);
  });
  // Who writes is not told of the own change. Checked after Ben has received it, so an echo has
  // had time to come.
  expect(ada.heard("collaboration.whiteboardUpdated")).toEqual([]);

  // Both sides notice the break: Ben's window gets one error, and Ada is told that he left. That
  // is her first presence event, as Ben never sent a position.
  ben.line.cut();
  await vi.waitFor(() => {
    expect(ben.heard("collaboration.whiteboardError")).toHaveLength(1);
    expect(ada.heard("collaboration.whiteboardPresenceUpdated")).toMatchObject([
      { userId: ben.browser.id, left: true },
    ]);
  });
  // A note written offline is refused and not kept for later, which is why "Lost?" is absent from
  // the final list.
  await expect(ben.postRoomEntry({ roomId, content: "Lost?", kind: "message" })).rejects.toThrow(
    "can't be reached",
  );
  await expect(ben.subscribeWhiteboard({ boardId })).rejects.toThrow("can't be reached");
  await ada.postRoomEntry({ roomId, content: "Paint the gate", kind: "message" });
  await left.write(boardId, (blocks) => void blocks.set("roof", "2"));

  await ben.line.mend();
  // Only the whiteboard is subscribed again. The room's notes must come back by the subscription
  // from the start of the test.
  await ben.subscribeWhiteboard({ boardId });
  // Ben adds his block without having refreshed his board since Ada wrote "roof". All three blocks
  // at the end show that the changes are merged and neither side overwrites the other.
  await right.write(boardId, (blocks) => void blocks.set("hinges", "3"));
  await vi.waitFor(() => {
    for (const board of [left, right]) expect(board.refresh()).toEqual({ door: "1", roof: "2", hinges: "3" });
    for (const computer of [ada, ben]) expect(notesHeardBy(computer)).toEqual(["Buy corn", "Paint the gate"]);
  });
});

// Three ways to lose access: through the team, on the own computer, and at the service. Each
// function gets what `farm` returned, and `satisfies` gives its parameters their types.
test.each([
  ["was removed", ({ ada, ben, id }) => ada.teams.removeMember({ id, memberId: ben.browser.id })],
  ["has signed out", ({ ben }) => ben.daemon.client.request("LOGOUT")],
  ["was signed out from afar", ({ ben }) => cloud.use(createSessions).endAll(ben.browser.id)],
] satisfies [string, (met: Awaited<ReturnType<typeof farm>>) => unknown][])(
  "who %s hears nothing more",
  async (_, leave) => {
    const met = await farm();
    const { ada, ben, boardId } = met;
    // Ben must be listening before he leaves, or the silence afterwards would prove nothing.
    await ben.subscribeWhiteboard({ boardId });
    await leave(met);
    await openBoard(ada).write(boardId, (blocks) => void blocks.set("secret", "1"));
    // Waits for the error before looking for updates. An empty list checked at once would pass
    // simply because nothing had had time to arrive.
    await vi.waitFor(() => expect(ben.heard("collaboration.whiteboardError")).toHaveLength(1));
    expect(ben.heard("collaboration.whiteboardUpdated")).toEqual([]);
    await expect(ben.subscribeWhiteboard({ boardId })).rejects.toThrow();
  },
);

test("a viewer reads and changes nothing, and pays no model for it", async () => {
  const { ada, ben, id, boardId, roomId } = await farm("viewer");
  await ada.postRoomEntry({ roomId, content: "Buy corn", kind: "message" });
  // Leaves an invitation open, so that the empty `invites` below shows that a viewer is not told
  // of it. Cleo has not accepted, hence two members.
  await ada.teams.invite({ id, email: "cleo@example.org", role: "member" });
  // With a vendor connected, a question to a model would be possible. The count is taken
  // afterwards, so anything asked while connecting does not disturb the comparison at the end.
  await ben.daemon.connect();
  const asked = ben.daemon.questions.length;
  expect((await ben.listRoomEntries({ roomId })).entries).toHaveLength(1);
  expect((await ben.teams.get({ id })).team).toMatchObject({
    role: "viewer",
    members: [{}, {}],
    invites: [],
  });
  // Functions and not promises, so one change starts only after the one before was refused.
  // `String(change)` puts the source of the call into the message, which tells the nine apart. The
  // two patterns stand for the two refusals: no right to write, and a matter for administrators.
  for (const change of [
    () => ben.postRoomEntry({ roomId, content: "No", kind: "message" }),
    () => ben.updateCanvasPositions({ roomId, positions: [] }),
    () => ben.synthesizeRoom({ roomId, operation: "cluster" }),
    () => ben.sendWhiteboardUpdate({ boardId, updateBase64: "AAA=" }),
    () => ben.archiveWhiteboard({ id: boardId }),
    () => ben.createWhiteboard({ title: "Mine", spaceId: id }),
    () => ben.updateSpace({ id, name: "Mine" }),
    () => ben.teams.invite({ id, email: "dan@example.org", role: "admin" }),
    () => ben.teams.removeMember({ id, memberId: ada.browser.id }),
  ])
    await expect(change(), String(change)).rejects.toThrow(/but not write|Only an administrator/);
  // The refusal of `synthesizeRoom` has to come before any model is asked, or this count would
  // have grown.
  expect(ben.daemon.questions).toHaveLength(asked);
});

test("an invitation works once, and not after it was revoked or has grown old", async () => {
  const { ada, ben, id } = await farm();
  const cleo = await register(cloud, "cleo@example.org");
  const invite = async () => {
    // Written with a capital on purpose: the list below shows the address in lower case.
    const { invite_id = "" } = await ada.teams.invite({ id, email: "Cleo@example.org", role: "viewer" });
    return { inviteId: invite_id, accept: `${mailedInvitation()}/accept` };
  };
  await expect(ada.teams.invite({ id, email: "nobody", role: "member" })).rejects.toThrow(/valid email/);
  // Ben is a member already, and asking for a higher role does not get around that.
  await expect(ada.teams.invite({ id, email: ben.browser.email, role: "admin" })).rejects.toThrow(/already/);

  const revoked = await invite();
  const { inviteId } = revoked;
  expect((await ada.teams.get({ id })).team.invites).toMatchObject([
    { id: inviteId, email: "cleo@example.org", role: "viewer", status: "pending" },
  ]);
  expect(await ada.teams.revokeInvite({ id, inviteId })).toEqual({ ok: true });
  // Revoking twice is no error, but the second answer tells that there was nothing left to revoke.
  expect(await ada.teams.revokeInvite({ id, inviteId })).toEqual({ ok: false });
  expect((await cleo.post(revoked.accept)).status).toBe(404);

  const used = await invite();
  // Ada opens the link that was meant for Cleo. That Cleo still gets 200 afterwards shows that the
  // attempt did not use it up.
  await ada.browser.post(used.accept);
  expect((await cleo.post(used.accept)).status).toBe(200);
  // Ben is a member and Cleo a viewer, so without Ada the team would have nobody to run it.
  await expect(ada.teams.removeMember({ id, memberId: ada.browser.id })).rejects.toThrow(
    "last administrator",
  );
  await ada.teams.removeMember({ id, memberId: cleo.id });
  // A used link does not let a removed person back in.
  expect((await cleo.post(used.accept)).status).toBe(404);

  const old = await invite();
  // Eight days in milliseconds. An invitation that has grown old answers 410, while a revoked or
  // used one answers 404, and it also disappears from the team's list.
  cloud.clock.now += 8 * 86_400_000;
  expect((await cloud.browser().get(old.accept.replace("/accept", ""))).status).toBe(410);
  expect((await ada.teams.get({ id })).team.invites).toEqual([]);
});

test("what was made without an account stays on its computer", async () => {
  // Not signed in yet: the space and the project named "Diary" are made before there is an account
  // on this computer.
  const ada = await computerOf("ada");
  const { space } = await ada.createSpace({
    name: "Diary",
    type: "team",
    description: "",
    visibility: "private",
  });
  const { id } = await ada.projects.create({ title: "Diary" });
  await ada.signIn();
  await ada.teams.create({ name: "Farm", teamType: "team" });
  // Made while signed in, but in the local space, and so it must stay local as well. The space
  // decides, not the moment.
  await ada.createWhiteboard({ title: "Diary", spaceId: space.id });
  // The change succeeds and `synced: false` tells that it went no further than this computer.
  expect(await ada.projects.update({ id, systemPrompt: "Diary" })).toEqual({ updated: true, synced: false });
  expect((await ada.listSpaces()).spaces).toMatchObject([{ name: "Farm" }, { name: "Diary" }]);
  expect(await ada.projects.list()).toMatchObject({ projects: [{ id }], source: "cache", stale: false });
  // The name is searched in the whole export as text, so it would be found in whatever field it
  // had got into.
  expect((await ada.browser.get("/v1/auth/export")).text).not.toContain("Diary");

  await ada.daemon.client.request("LOGOUT");
  // Signing out takes the account's team away and leaves what belongs to the computer.
  expect((await ada.listSpaces()).spaces).toMatchObject([{ name: "Diary" }]);
});

test("an account's projects are the same in the web app, readable offline, and gone after signing out", async () => {
  const { projects, browser, line, daemon, signIn } = await computerOf("ada");
  await signIn();
  const { id, synced } = await projects.create({ title: "Farm", systemPrompt: "Answer like a farmer." });
  await projects.activate({ id });
  expect(synced).toBe(true);
  expect((await browser.get("/v1/projects")).body.projects).toMatchObject([
    { id, title: "Farm", is_active: true },
  ]);
  // Renamed in the browser, so the list can only show "Geese" if the daemon has asked the service
  // again. The system prompt must survive a change that names only the title.
  await browser.send("PATCH", `/v1/projects/${id}`, { title: "Geese" });
  const geese = { id, title: "Geese", systemPrompt: "Answer like a farmer.", active: true };
  expect(await projects.list()).toMatchObject({ projects: [geese], source: "cloud", stale: false });

  line.cut();
  // The line is cut before the restart, so the daemon starts with nothing but its stored copy. It
  // reports that as `cache` and `stale`.
  await daemon.restart();
  expect(await projects.list()).toMatchObject({ projects: [geese], source: "cache", stale: true });
  // Offline, projects can be read but not changed: the removal is refused and not put off, so the
  // project is still there for `deactivate`.
  await expect(projects.remove({ id })).rejects.toThrow("can't be reached");
  await line.mend();
  await projects.deactivate({ id });
  expect(await projects.list()).toMatchObject({ projects: [{ id, active: false }], stale: false });

  await daemon.client.request("LOGOUT");
  await expect(projects.preview({ id })).rejects.toThrow("no longer exists");
});

test("an account's projects go with a session that ended with the daemon", async () => {
  const { projects, daemon, signIn } = await computerOf("ada");
  await signIn();
  const { id } = await projects.create({ title: "Farm" });
  // The session disappears without a sign-out, so no code for signing out has run. The copies have
  // to go when the daemon starts and finds no session.
  await daemon.secrets.deleteSecret("session");
  await daemon.restart();
  await expect(projects.preview({ id })).rejects.toThrow("no longer exists");
});

const MINI = { vendor: "openai", modelId: "gpt-5.4-mini" };
/**
 * Names no expected revision, so it applies to whatever state the account has. The tests use it as
 * the other side that changes things behind the window's back.
 */
const changeOnWeb = ({ browser }: Computer, args: object) =>
  browser.post("/v1/commands/execute", {
    protocolVersion: 1,
    commandId: "settings.update",
    confirmed: true,
    args,
  });
const stateOnWeb = async ({ browser }: Computer) => (await browser.get("/v1/commands/state")).body.state;

test("signed in, the shared settings are the account's, and a stale change overwrites nothing", async () => {
  const ada = await computerOf("ada");
  const { commands, models, daemon } = ada;
  // Changed before the sign-in, so it belongs to the computer. The account starts from "auto" at
  // revision 0 all the same, and "debate" is back after the sign-out.
  await commands.execute({ args: { strategy: "debate" }, confirmed: true });
  await ada.signIn();
  expect((await commands.state()).state).toEqual({ strategy: "auto", revision: 0 });

  const args = { vendor: MINI.vendor, model: MINI.modelId };
  const change = { args, confirmed: true, expectedRevision: 0, idempotencyKey: "first" } as const;
  expect(await commands.execute(change)).toMatchObject({ changed: true, state: { ...args, revision: 1 } });
  // The same key again is answered from the first time and changes nothing. The web's change below
  // therefore makes revision 2 and not 3.
  expect(await commands.execute(change)).toMatchObject({ replayed: true });
  expect(await stateOnWeb(ada)).toMatchObject({ model: "openai:gpt-5.4-mini", updatedBy: "desktop" });

  await changeOnWeb(ada, { vendor: "mistral" });
  expect((await commands.state()).state).toMatchObject({ vendor: "mistral", revision: 2, updatedBy: "web" });
  expect((await models.list()).selected?.vendor).toBe("mistral");
  // Expects revision 1, but the web has already made it 2. The answer is a conflict that carries
  // the current state, and the account stays at 2.
  expect(await commands.execute({ args, confirmed: true, expectedRevision: 1 })).toMatchObject({
    status: "conflict",
    state: { vendor: "mistral" },
  });
  expect(await stateOnWeb(ada)).toMatchObject({ vendor: "mistral", revision: 2 });

  // Selecting a model in the window is a shared change too: it raises the account's revision to 3.
  await models.select(MINI);
  expect(await stateOnWeb(ada)).toMatchObject({ model: "openai:gpt-5.4-mini", revision: 3 });

  await daemon.client.request("LOGOUT");
  expect((await commands.state()).state).toMatchObject({ strategy: "debate", revision: 1 });
});

test("offline or with local only, a shared change is refused, and a model selected meanwhile stays", async () => {
  const ada = await computerOf("ada");
  const { commands, models, daemon, line } = ada;
  await ada.signIn();
  await changeOnWeb(ada, { vendor: "mistral" });
  await commands.state();
  const change = { args: { strategy: "debate" }, confirmed: true } as const;

  line.cut();
  await expect(commands.execute(change)).rejects.toThrow("can't be reached");
  await line.mend();
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  // Local only refuses the change although the line works again, and even reading the state is
  // refused.
  await expect(commands.execute(change)).rejects.toThrow("local only");
  await expect(commands.state()).rejects.toThrow("local only");
  // Selecting is still allowed, but the choice must not leave the computer: the web keeps its
  // vendor and revision 1.
  await models.select(MINI);
  expect(await stateOnWeb(ada)).toMatchObject({ vendor: "mistral", revision: 1 });

  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: false });
  // The restart shows that the choice was stored and not just held in memory until it could be
  // sent.
  await daemon.restart();
  await daemon.syncAccount();
  await changeOnWeb(ada, { strategy: "council" });
  // Revision 3 counts three changes: the web's vendor, the model selected meanwhile and the web's
  // strategy. Neither of the last two undid the other.
  expect((await commands.state()).state).toMatchObject({
    model: MINI.modelId,
    strategy: "council",
    revision: 3,
  });
  expect((await models.list()).selected).toEqual(MINI);
});

test("of more projects than a window lists, the active one is never left out", async () => {
  const { projects, browser, signIn } = await computerOf("ada");
  await signIn();
  const { id } = await projects.create({ title: "The first" });
  await projects.activate({ id });
  for (let at = 0; at < 100; at++) {
    // The clock moves on before each project, so all hundred are newer than the first. That one is
    // the oldest of 101, the first to drop out of a list by age, and must stay because it is
    // active.
    cloud.clock.now += 1_000;
    await browser.post("/v1/projects", { title: `Later ${at}` });
  }
  const list = (await projects.list()).projects;
  // The length stays at 100, so the active project takes a place in the list and is not added on
  // top.
  expect(list).toHaveLength(100);
  expect(list.filter(({ active }) => active)).toMatchObject([{ id }]);
});
