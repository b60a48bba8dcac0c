/*
 * Calls the methods of the bridge's contract one after another through a test window, much as a
 * user would go through the application, and then checks that none was forgotten. Each call goes
 * through `ask`, which notes its channel; the end compares these notes with the contract's own
 * list, and the events that were heard with the known ones. Many calls have no expectation of
 * their own, but one that is rejected fails its test. All tests share one window, daemon and
 * account, so they must run together and in order: the first signs in, a later one deletes the
 * account, and the last needs the notes of all others.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { EVENTS } from "#core/bridge/contract/events.ts";
import { listMethods, type Namespace } from "#core/bridge/contract.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { register } from "#service/testing/testCloud.ts";
import { startTestWindow, type TestWindow } from "./testing/window.ts";

/** What the core answers by itself, as its own tests ask. All else is answered by the daemon or its tool. */
const BY_THE_CORE: readonly Namespace[] = [
  "browser",
  "capture",
  "files",
  "identity",
  "primaryStage",
  "retrieval",
  "sync",
  "system",
  "vault",
];

/**
 * Set once for the whole file. `daemon` and `shell` are the window's own, kept under short names.
 */
let window: TestWindow;
let daemon: TestWindow["daemon"];
let shell: TestWindow["shell"];
const asked = new Set<string>();

beforeAll(async () => {
  window = await startTestWindow();
  ({ daemon, shell } = window);
});
afterAll(() => window.stop());

/**
 * Has the type of the window's `ask`, so the payload and reply of each channel stay typed. The
 * channel is noted before the call, so a call that is expected to fail counts as well.
 */
const ask: TestWindow["ask"] = (channel, ...payload) => {
  asked.add(channel);
  return window.ask(channel, ...payload);
};

test("the account, models and conversations", async () => {
  await ask("account.startSignIn");
  await ask("account.cancelSignIn");
  // The sign-in above was cancelled, so a new one is started before the tokens arrive.
  await ask("account.startSignIn");
  await window.deliverTokens(await register(window.cloud, "mara@example.com"));
  expect((await ask("account.getStatus")).state).toBe("signed-in");
  await ask("account.limitSpending", {});

  const key = { vendor: "openai", credential: TEST_KEY, label: "Work" } as const;
  expect(await ask("connections.set", key)).toMatchObject({ validated: true });
  await ask("connections.list");
  const { models } = await ask("models.list");
  // The defaults only satisfy the types; if no such model were listed, empty names would be sent.
  const { vendor = "", modelId = "" } = models.find((model) => model.vendor === "openai") ?? {};
  await ask("models.select", { vendor, modelId });
  await ask("models.setFavorite", { vendor, modelId, favorite: true });
  await ask("models.setFallbacks", { models: [{ vendor, modelId }] });
  await ask("models.selectAutomatic");
  await ask("models.list");
  // The arguments that were worked out from the prompt go back unchanged, now confirmed.
  const { args = {} } = await ask("commands.resolve", { prompt: "Use the council" });
  await ask("commands.execute", { args, confirmed: true });
  await ask("commands.state");

  const { id } = await ask("projects.create", { title: "Farm", systemPrompt: "Speak like a farmer." });
  await ask("projects.update", { id, preferredVendors: ["openai"] });
  await ask("projects.activate", { id });
  // The project is active at this point and the history is saved, which is why its preview finds
  // one item below.
  await ask("chat.send", {
    sessionId: "6f1c2d3e-0000-4000-8000-000000000001",
    prompt: "Where do the geese of the farm go?",
    messages: [],
    mode: "council",
    contextEnabled: true,
    saveHistory: true,
    verifyLevel: "full",
  });
  // A turn that is not running is no error; the reply just says that nothing was stopped.
  expect(await ask("chat.stop", { turnId: "an-answered-turn" })).toEqual({ stopped: false });
  expect((await ask("projects.preview", { id })).items).toHaveLength(1);
  await ask("projects.list");
  await ask("projects.deactivate", { id });
  await ask("projects.remove", { id });

  const export_ = join(daemon.folder, "conversations.md");
  writeFileSync(export_, "# Ducks\n\n**You:**\n\nWhy?\n\n## Assistant\n\nBecause.\n");
  // The path that the dialog for opening files will give, so it is set before the call that opens
  // it. `shell.answers.save` does the same for saving.
  shell.answers.open = [export_];
  expect(await ask("history.importHistory", { sourceType: "file" })).toMatchObject({
    imported: 1,
    indexed: 1,
  });
  shell.answers.save = join(daemon.folder, "out.csv");
  // Two conversations: the one about geese from `chat.send`, which outlived its project, and the
  // imported one about ducks.
  expect(await ask("history.exportHistory", { format: "csv" })).toMatchObject({ exported: 2 });
  const { conversations } = await ask("history.search", { query: "geese" });
  await ask("history.get", { id: conversations[0]?.id ?? "" });
  // The search leads to the conversation about geese. With that one gone, one of the two is left
  // for `retractAll`.
  expect(await ask("history.retract", { id: conversations[0]?.id ?? "" })).toEqual({ retracted: true });
  expect(await ask("history.retractAll", {})).toEqual({ retracted: 1 });
  await ask("history.upload");
  await ask("history.list", {});
  expect((await ask("integrations.list")).integrations).toHaveLength(9);
  await ask("integrations.install", { target: "cursor-mcp" });
});

test("the library, routines, people and agents", async () => {
  // Slug and version together name an artifact in the calls below. The update sends all fields
  // again, not just the new status.
  const artifact = { slug: "geese", version: "1.0.0" };
  const fields = {
    kind: "prompt" as const,
    name: "Geese",
    description: "",
    tags: ["birds"],
    content: "Why?",
  };
  await ask("artifacts.create", { ...artifact, ...fields, status: "draft" });
  await ask("artifacts.update", { ...artifact, ...fields, status: "published" });
  await ask("artifacts.get", artifact);
  await ask("artifacts.list", { kind: "all", query: "", limit: 100 });
  await ask("artifacts.revoke", artifact);
  // A prompt may have blanks, which are filled in on the web.
  const { items } = await ask("artifacts.browseMarketplace", { kind: "policy", query: "", page: 1 });
  const { slug = "", version = "" } = items[0] ?? {};
  await ask("artifacts.install", { slug, version });
  await ask("artifacts.remove", { slug, version });

  const yaml = 'meta: { kind: routine, id: "@me/geese" }\nprompt: How are the geese?\n';
  // The import gives the routine its id, which all calls down to `routines.delete` need.
  const { id } = (await ask("routines.import", { yaml })).routine;
  await ask("routines.setEnabled", { id, enabled: true });
  await ask("routines.runNow", { id });
  await ask("routines.stop", { id });
  await ask("routines.get", { id });
  await ask("routines.list");
  await ask("routines.history", { id, limit: 10 });
  await ask("routines.export", { id });
  await ask("routines.delete", { id });

  await ask("tesk.listActions", {});
  // The input is JSON inside a string, not an object.
  await ask("tesk.executeAction", { actionName: "read_context_memory", inputJson: '{"query": "geese"}' });
  await ask("tesk.inspectEnvelope", { envelopeJson: '{"steps": [{}]}' });

  const { team } = await ask("teams.create", { name: "Farm", teamType: "family" });
  await ask("teams.update", { id: team.id, name: "Geese" });
  // The reply spells the id `invite_id`. It is needed to take the invitation back.
  const { invite_id: inviteId = "" } = await ask("teams.invite", {
    id: team.id,
    email: "ada@example.com",
    role: "viewer",
  });
  await ask("teams.get", { id: team.id });
  await ask("teams.revokeInvite", { id: team.id, inviteId });
  await ask("teams.list");
  // The member who is removed is the owner, so this comes after the other calls about the team.
  await ask("teams.removeMember", { id: team.id, memberId: team.ownerId });

  const { space } = await ask("collaboration.createSpace", {
    name: "Farm",
    type: "interest",
    description: "",
    visibility: "private",
  });
  await ask("collaboration.updateSpace", { id: space.id, name: "Geese" });
  await ask("collaboration.getSpace", { id: space.id });
  await ask("collaboration.listSpaces");
  // No room was created here: the new space already has one.
  const { rooms } = await ask("collaboration.listRooms", { spaceId: space.id });
  const roomId = rooms[0]?.id ?? "";
  // Subscribed before the entry is posted, so that the change can arrive as the event
  // `collaboration.roomEntriesUpdated`, which the last test looks for.
  await ask("collaboration.subscribeRoomEntries", { roomId });
  // The text of this entry is looked for again in the export of the account.
  const { entry } = await ask("collaboration.postRoomEntry", {
    roomId,
    content: "Feed them",
    kind: "action",
  });
  await ask("collaboration.updateCanvasPositions", {
    roomId,
    positions: [{ entryId: entry.id, x: 1, y: 2 }],
  });
  await ask("collaboration.synthesizeRoom", { roomId, operation: "decisions" });
  await ask("collaboration.listRoomEntries", { roomId });
  await ask("collaboration.unsubscribeRoomEntries", { roomId });

  const { whiteboard } = await ask("collaboration.createWhiteboard", { title: "Plan", spaceId: space.id });
  const boardId = whiteboard.id;
  await ask("collaboration.updateWhiteboard", { id: boardId, pauseAi: true });
  await ask("collaboration.subscribeWhiteboard", { boardId });
  await ask("collaboration.sendWhiteboardUpdate", { boardId, updateBase64: "AAA=" });
  await ask("collaboration.sendWhiteboardPresence", { boardId, x: 1, y: 2 });
  await ask("collaboration.unsubscribeWhiteboard", { boardId });
  await ask("collaboration.getWhiteboard", { id: boardId });
  await ask("collaboration.listWhiteboards");
  // Archived last, as the calls above work on the open board.
  await ask("collaboration.archiveWhiteboard", { id: boardId });

  // This time the dialog gives a folder, a fresh one inside the daemon's own.
  shell.answers.open = [mkdtempSync(join(daemon.folder, "repository-"))];
  const { id: grantId = "" } = await ask("work.addGrant");
  await ask("work.getRunnerStatus");
  await ask("work.listGrants");
  await ask("work.revokeGrant", { id: grantId });

  // The model gives this same answer every time and never a final one, so the run does not finish
  // by itself and has to be stopped below.
  daemon.answerWith(() => '{"tool": "write_workspace_note", "input": {"content": "Feed the geese"}}');
  const { runId } = await ask("agents.deviceRun", { goal: "Write a note", egressCeiling: "cloud-ok" });
  // The run goes on in the background; a decision can be made only once the note waits for
  // approval.
  await vi.waitFor(async () => expect((await ask("agents.deviceApprovals")).approvals).toHaveLength(1));
  await ask("agents.deviceStatus");
  await ask("agents.deviceDecide", { runId, approve: true });
  await ask("work.stopRun", { runId });
  await ask("agents.deviceRuns", {});
  // The run is over and its result cannot be given any more. The refusal is the expected reply,
  // and the method still counts as asked.
  await expect(ask("agents.deviceGiveResult", { runId })).rejects.toThrow("no longer among");
});

test("privacy, and the end of the account", async () => {
  await ask("privacy.getState");
  await ask("privacy.update", { redactionMode: "off" });
  await ask("privacy.preview", { text: "Write to ada@example.com" });
  shell.answers.save = join(daemon.folder, "account.json");
  expect(await ask("privacy.exportAccount")).toMatchObject({ exported: true });
  // The entry was posted in the test before, so the file holds the account's real content and not
  // just a frame.
  expect(readFileSync(shell.answers.save, "utf8")).toContain("Feed them");
  // Everything that needs the account has been asked by now. Removing the key and signing out must
  // still work afterwards.
  expect(await ask("privacy.deleteAccount")).toMatchObject({ deleted: true });
  await ask("connections.remove", { vendor: "openai" });
  await ask("account.signOut");
});

test("the application serves every method of the contract", async () => {
  const { methods } = await ask("system.getCapabilities");
  // Comparing lists, here and below, makes a failure name the methods concerned.
  expect(methods.filter(({ available }) => !available)).toEqual([]);
});

test("nothing was left out, and events came in their shape", () => {
  // The namespaces that the core's own tests cover are left out, so a method added to any other
  // namespace fails here until a test above asks for it.
  const served = listMethods().filter(({ namespace }) => !BY_THE_CORE.includes(namespace));
  expect(served.map(({ channel }) => channel).filter((channel) => !asked.has(channel))).toEqual([]);
  // `heard` is keyed by channel. `hasOwn` accepts only names that the table itself holds, not
  // inherited ones such as "toString".
  expect([...window.heard.keys()].filter((channel) => !Object.hasOwn(EVENTS, channel))).toEqual([]);
  // Without these two, the check above would also pass if no event had come at all.
  expect(window.heard.keys()).toContain("collaboration.roomEntriesUpdated");
  expect(window.heard.keys()).toContain("agents.deviceEvent");
});
