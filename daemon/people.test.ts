/** Teams, rooms and whiteboards of a user without an account. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import * as Y from "yjs";
import { createTeamsProvider } from "#core/runtime/people/teams.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";
import { openBoard, openTestWindow } from "./testing/testWindow.ts";

let daemon: TestDaemon;
beforeEach(async () => {
  daemon = await startTestDaemon();
});
afterEach(async () => {
  await daemon.stop();
  expect(daemon.logged).toEqual([]);
});

const openWindow = () => openTestWindow(daemon);

const spaceFields = { type: "team", description: "", visibility: "private" } as const;

test("two windows in one room see each other's notes and where they lie, also after a restart", async () => {
  const [ada, ben] = [openWindow(), openWindow()];
  const { space } = await ada.createSpace({ name: "Farm", ...spaceFields });
  const { rooms } = await ben.listRooms({ spaceId: space.id });
  // A new space already has a room; none is created here.
  const roomId = rooms[0]?.id ?? "";
  await ada.subscribeRoomEntries({ roomId });
  await ben.subscribeRoomEntries({ roomId });

  const { entry } = await ada.postRoomEntry({ roomId, content: "Feed the geese", kind: "message" });
  await ben.postRoomEntry({ roomId, content: "Done", kind: "message" });
  const place = { entryId: entry.id, x: 120, y: 40.5 };
  // The second window moves a note that the first one wrote, so a place belongs to the room and
  // not to the author. The half in 40.5 must survive storing.
  expect(await ben.updateCanvasPositions({ roomId, positions: [place] })).toEqual({ roomId, updated: 1 });
  const expected = [
    { id: entry.id, content: "Feed the geese", canvas: { x: 120, y: 40.5 } },
    { content: "Done" },
  ];
  // Each window hears about changes by the other and by itself. An update carries the room's list
  // of notes and not just the change, so the latest one is enough.
  for (const window of [ada, ben])
    await vi.waitFor(() =>
      expect(window.heard("collaboration.roomEntriesUpdated").at(-1)).toMatchObject({
        roomId,
        entries: expected,
      }),
    );
  ada.unsubscribeRoomEntries({ roomId });

  await daemon.restart();
  // The same window goes on after the restart, and what it reads now comes from storage.
  const { entries } = await ada.listRoomEntries({ roomId });
  expect(entries).toMatchObject(expected);
  // The limit counts from the newest note: of two, a limit of 1 leaves the second.
  expect((await ada.listRoomEntries({ roomId, limit: 1 })).entries).toMatchObject([{ content: "Done" }]);
});

test("what a model makes of a room stands among its notes", async () => {
  const window = openWindow();
  const { space } = await window.createSpace({ name: "Farm", ...spaceFields });
  const roomId = (await window.listRooms({ spaceId: space.id })).rooms[0]?.id ?? "";
  // No model is connected yet either, but the empty room is reported first. The other refusal
  // appears once there are notes.
  await expect(window.synthesizeRoom({ roomId, operation: "cluster" })).rejects.toThrow("no notes yet");
  for (const content of ["Buy corn", "Geese need corn", "Paint the gate"])
    await window.postRoomEntry({ roomId, content, kind: "message" });
  await expect(window.synthesizeRoom({ roomId, operation: "cluster" })).rejects.toThrow("Connect a model");

  await daemon.connect();
  // The answer is untidy on purpose: words before the JSON, note 2 twice, a note 9 that does not
  // exist, and a text for a number. What remains is notes 1 and 2, hence "Corn (2)", and the third
  // note falls to "Other notes (1)".
  daemon.answerWith(() => 'Here: {"groups": [{"title": "Corn", "notes": [1, 2, 2, 9, "x"]}]}');
  await window.synthesizeRoom({ roomId, operation: "cluster" });
  const { entries } = await window.listRoomEntries({ roomId });
  expect(entries.at(-1)).toMatchObject({
    kind: "synthesis",
    content: "Grouped notes\nCorn (2)\nOther notes (1)",
  });
  // Grouping also moves the notes: the two about corn share the column at 16, and the ungrouped
  // one stands in the next column, at 252.
  expect(entries.slice(0, 3).map(({ canvas }) => canvas?.x)).toEqual([16, 16, 252]);

  daemon.answerWith(() => '{"decisions": ["Corn is bought on Monday."]}');
  await window.synthesizeRoom({ roomId, operation: "decisions" });
  expect((await window.listRoomEntries({ roomId })).entries.at(-1)).toMatchObject({
    kind: "decision",
    content: "Corn is bought on Monday.",
  });
  // With the settings as they start, the author's name goes to the vendor along with the notes.
  // Once the cloud mode is private, the same words must be missing from the question.
  const signature = `${entries[0]?.authorName}, 2`;
  expect(daemon.questions.at(-1)?.raw).toContain(signature);
  expect(daemon.questions.at(-1)?.raw, "a model's words are nobody's").not.toContain("Grouped notes");
  await daemon.client.request("SET_PRIVACY_SETTINGS", { cloudMode: "private" });
  const extractAgain = () => window.synthesizeRoom({ roomId, operation: "decisions" });
  // The vendor still gives the decision about Monday, which is already in the room. A repeated
  // decision is refused and not stored twice.
  await expect(extractAgain()).rejects.toThrow("no new decision");
  expect(daemon.questions.at(-1)?.raw).toContain("<found-4>");
  expect(daemon.questions.at(-1)?.raw).not.toContain(signature);
  daemon.answerWith(() => "I can't help with that.");
  await expect(extractAgain()).rejects.toThrow("could not be read");
  // Three notes, one grouping and one decision. The two refused extractions have added nothing.
  expect((await window.listRoomEntries({ roomId })).entries, "nobody has said any of this").toHaveLength(5);
});

test("an address in a room reaches no vendor, and stands in what a model makes of the room", async () => {
  await daemon.connect();
  // Switching redaction off needs the explicit confirmation. The rest of the test shows that
  // addresses in a room are replaced all the same.
  await daemon.client.request("SET_PRIVACY_SETTINGS", { redactionMode: "off", confirmRedactionOff: true });
  const window = openWindow();
  const { space } = await window.createSpace({ name: "Farm", ...spaceFields });
  const roomId = (await window.listRooms({ spaceId: space.id })).rooms[0]?.id ?? "";
  await window.postRoomEntry({ roomId, content: "We ask mara@example.org", kind: "message" });
  // The model can only repeat the placeholder that it was given. The address is put back before
  // the decision is stored, so people in the room read the real one.
  daemon.answerWith(() => '{"decisions": ["[EMAIL_ADDRESS_1] is asked."]}');
  await window.synthesizeRoom({ roomId, operation: "decisions" });
  expect(daemon.questions.at(-1)?.raw).not.toContain("mara@");
  const { entries } = await window.listRoomEntries({ roomId });
  expect(entries.at(-1)?.content).toBe("mara@example.org is asked.");
});

test("who is answered on this computer in private has rooms read there too", async () => {
  daemon.localModels.push({ name: "qwen3:8b" });
  await daemon.connect();
  // This window has chosen the local model, although a vendor in the cloud is connected as well.
  // That vendor is the one that must not see the note.
  const window = openTestWindow(daemon, () => ({ vendor: "ollama", model: "qwen3:8b" }));
  const { space } = await window.createSpace({ name: "Farm", ...spaceFields });
  const roomId = (await window.listRooms({ spaceId: space.id })).rooms[0]?.id ?? "";
  await window.postRoomEntry({ roomId, content: "Ermintrude is ill", kind: "message" });
  // An empty list is a readable answer, so the refusal says that nothing new was found, and the
  // question has been asked by then.
  daemon.answerWith(() => '{"decisions": []}');
  const extract = () => window.synthesizeRoom({ roomId, operation: "decisions" });
  await expect(extract()).rejects.toThrow("no new decision");
  // Empties the array itself, because the test daemon holds the same one. The local model is gone
  // after that, and the daemon must refuse instead of turning to the connected vendor.
  daemon.localModels.length = 0;
  await daemon.restart();
  await expect(extract()).rejects.toThrow("Start it");
  const readers = daemon.questions.filter(({ raw }) => raw.includes("Ermintrude"));
  // Exactly one question carried the name, the one from before the restart.
  expect(readers.map(({ vendor }) => vendor)).toEqual(["ollama"]);
});

test("two windows on one whiteboard end equal; one that comes later gets everything first", async () => {
  const [ada, ben] = [openWindow(), openWindow()];
  const { whiteboard } = await ada.createWhiteboard({ title: "Plan" });
  const boardId = whiteboard.id;
  const [left, right] = [openBoard(ada), openBoard(ben)];
  await ada.subscribeWhiteboard({ boardId });
  // Written before the second window subscribes, so that window can get it only from the stored
  // board.
  await left.write(boardId, (blocks) => void blocks.set("a", "1"));
  // Alone on the board, a window does not hear its own changes.
  expect(ada.heard("collaboration.whiteboardUpdated")).toEqual([]);

  await ben.subscribeWhiteboard({ boardId });
  await vi.waitFor(() => expect(right.refresh()).toEqual({ a: "1" }));
  await right.write(boardId, (blocks) => void blocks.set("b", "2"));
  // Replaces a value that the other window has already received, so both must settle on 3 and not
  // keep the 1.
  await left.write(boardId, (blocks) => void blocks.set("a", "3"));
  for (const board of [left, right])
    await vi.waitFor(() => expect(board.refresh()).toEqual({ a: "3", b: "2" }));

  await ada.sendWhiteboardPresence({ boardId, x: 10, y: 20 });
  await vi.waitFor(() =>
    expect(ben.heard("collaboration.whiteboardPresenceUpdated")).toMatchObject([
      { x: 10, y: 20, left: false },
    ]),
  );
  // As with changes, a window is not told of its own pointer.
  expect(ada.heard("collaboration.whiteboardPresenceUpdated")).toEqual([]);
  ada.unsubscribeWhiteboard({ boardId });
  // Leaving the board is announced to those who stay, so that they can take the pointer away.
  await vi.waitFor(() =>
    expect(ben.heard("collaboration.whiteboardPresenceUpdated").at(-1)).toMatchObject({ left: true }),
  );
  // A refused update must leave no trace: the window that opens the board after the restart still
  // finds a at 3 and b at 2.
  await expect(ada.sendWhiteboardUpdate({ boardId, updateBase64: "bm90IGFuIHVwZGF0ZQ==" })).rejects.toThrow(
    /damaged/,
  );

  await daemon.restart();
  // The restart cuts the subscription, and the window learns which board it has lost. The first
  // window had left before.
  await vi.waitFor(() => expect(ben.heard("collaboration.whiteboardError")).toMatchObject([{ boardId }]));
  const later = openWindow();
  const board = openBoard(later);
  await later.subscribeWhiteboard({ boardId });
  await vi.waitFor(() => expect(board.refresh()).toEqual({ a: "3", b: "2" }));
  expect(await ada.updateWhiteboard({ id: boardId, pauseAi: true })).toEqual({ id: boardId, updated: true });
  await ada.archiveWhiteboard({ id: boardId });
  // Archiving changes the status, but the board stays in the list and keeps its other settings.
  expect((await ada.listWhiteboards()).whiteboards).toMatchObject([
    { title: "Plan", status: "archived", pauseAi: true },
  ]);
});

test("a whiteboard of many long notes arrives in pieces that a window accepts", async () => {
  const [ada, ben] = [openWindow(), openWindow()];
  const { whiteboard } = await ada.createWhiteboard({ title: "Full" });
  const boardId = whiteboard.id;
  const writer = openBoard(ada);
  // A note has 20,000 characters of text, so a batch of 25 comes to half a million and the whole
  // board to about two and a half million.
  const note = (text: string) => JSON.stringify({ content: text.repeat(20_000) });
  for (let batch = 0; batch < 5; batch++)
    await writer.write(boardId, (blocks) => {
      for (let at = 0; at < 25; at++) blocks.set(`${batch}-${at}`, note("x"));
    });
  // 125 notes less this one make the 124 expected below. The deletion has to reach a window that
  // never saw the note.
  await writer.write(boardId, (blocks) => blocks.delete("0-0"));

  await ben.subscribeWhiteboard({ boardId });
  const board = openBoard(ben);
  await vi.waitFor(() => expect(Object.keys(board.refresh())).toHaveLength(124));
  expect(board.refresh()).toEqual(writer.refresh());
  // Counting the updates shows that the board came in several pieces, and the comparison above
  // that they add up to the same board.
  expect(ben.heard("collaboration.whiteboardUpdated").length).toBeGreaterThan(2);
});

test("a change that would keep the others from opening a whiteboard is refused", async () => {
  const window = openWindow();
  const boardId = (await window.createWhiteboard({ title: "Plan" })).whiteboard.id;
  const followsItself = Uint8Array.of(1, 1, 7, 0, 0x88, 7, 0, 1, 119, 0, 0);
  const deletesNothing = Uint8Array.of(0, 1, 7, 1, 0, 0);
  // Yjs itself made this update, so it can be read without trouble. It is refused because it holds
  // a text, where the boards of these tests hold blocks with a key and a value.
  const growingText = new Y.Doc();
  growingText.getText("text").insert(0, "x");
  for (const update of [followsItself, deletesNothing, Y.encodeStateAsUpdate(growingText)]) {
    const updateBase64 = Buffer.from(update).toString("base64");
    await expect(window.sendWhiteboardUpdate({ boardId, updateBase64 })).rejects.toThrow(/damaged/);
  }
});

test("a team is created, renamed and left; nobody can be invited to it", async () => {
  const teams = createTeamsProvider({ client: daemon.client });
  expect((await teams.list()).teams).toEqual([]);
  const { team } = await teams.create({ name: "Farmers", teamType: "family" });
  const { id } = team;
  // Gives the name alone, and the type must remain "family", as the check after the restart shows.
  await teams.update({ id, name: "Farm hands" });
  // The refusal must also store nothing: the list of invites is still empty after the restart.
  await expect(teams.invite({ id, email: "ben@example.com", role: "viewer" })).rejects.toThrow(
    "made without an account",
  );

  await daemon.restart();
  const { team: stored } = await teams.get({ id });
  expect(stored).toMatchObject({
    name: "Farm hands",
    teamType: "family",
    role: "admin",
    members: [{ id: team.ownerId, role: "admin" }],
    invites: [],
  });
  // The creator is the only member, and the team ends when its last member leaves.
  expect(await teams.removeMember({ id, memberId: team.ownerId })).toEqual({ ok: true });
  await expect(teams.get({ id })).rejects.toThrow("That team no longer exists");
});
