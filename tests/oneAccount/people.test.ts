/** Teams, rooms and whiteboards: what one client does, as the other one sees it. */
import { expect, onTestFinished, test, vi } from "vitest";
import { createTeamsProvider } from "#core/runtime/people/teams.ts";
import { openBoard, openTestWindow } from "#daemon/testing/testWindow.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createAccountPeople } from "#service/services/people.ts";
import { register } from "#service/testing/testCloud.ts";
import { startSignedIn } from "./testing/computers.ts";

/** Ben has made a team in the web app. Ada has joined it, and sits at her window. */
async function joinTeam() {
  // One signed-in computer gives both clients: `ada` is its browser and `daemon` stands behind
  // `window`, so what either does counts as the same account. Ben is the other person, and has the
  // web app alone.
  const { cloud, daemon, browser: ada } = await startSignedIn();
  const ben = await register(cloud, "ben@example.org");
  await ben.post("/v1/teams", { name: "Farm" });
  // Ben has just registered, so the first team in his list can be taken as the one made a line
  // before.
  const [{ id }] = (await ben.get("/v1/teams")).body.teams;
  await ben.post(`/v1/teams/${id}/invite`, { email: ada.email, role: "member" });
  // The token is the last part of the link that the test cloud sent last. The accept must
  // therefore follow the invite directly, before anything else sends a link.
  await ada.post(`/v1/invites/${cloud.lastLink().split("/").at(-1)}/accept`);
  const { room } = (await ben.post(`/v1/rooms/spaces/${id}/rooms`, { name: "Barn", mode: "planning" })).body;
  return {
    ...{ cloud, ada, ben, id: id as string, roomId: room.id as string },
    roomPath: `/v1/rooms/room/${room.id}`,
    window: openTestWindow(daemon),
    teams: createTeamsProvider(daemon),
  };
}

test("a room, its mode, each kind of entry and each move reach the other client", async () => {
  const { cloud, ben, id, roomId, roomPath, window } = await joinTeam();
  // The room was made with "planning", so "research" below can come from this change alone.
  await ben.send("PATCH", roomPath, { mode: "research" });
  expect((await window.listRooms({ spaceId: id })).rooms).toMatchObject([
    { name: "General" },
    { name: "Barn", mode: "research" },
  ]);

  // `window.heard` is read at the end of the test, so the subscription has to stand before the
  // first entry is posted.
  await window.subscribeRoomEntries({ roomId });
  const { entry } = await window.postRoomEntry({ roomId, content: "Oak stays", kind: "decision" });
  // The web app reads the position under `metadata.canvas`, while the window's own events carry it
  // as `canvas` on the entry.
  await window.updateCanvasPositions({ roomId, positions: [{ entryId: entry.id, x: 5, y: 6 }] });
  expect((await ben.get(`${roomPath}/entries`)).body.entries).toMatchObject([
    { kind: "decision", content: "Oak stays", metadata: { canvas: { x: 5, y: 6 } } },
  ]);

  await ben.post(`${roomPath}/entries`, { content: "Sand it", kind: "action" });
  cloud
    .use(createAccountPeople)
    .rooms.post(roomId, ben.id, "AI answered", [{ kind: "synthesis", content: "Oak." }]);
  // The numbers differ from the 5 and 6 above, so an event from before this move can't satisfy the
  // last check.
  await ben.send("PATCH", `${roomPath}/canvas-positions`, { positions: [{ entryId: entry.id, x: 7, y: 8 }] });
  // Events arrive one by one. `at(-1)` looks at the newest, and the wait tries again until that
  // one holds all three entries in this order.
  await vi.waitFor(() =>
    expect(window.heard("collaboration.roomEntriesUpdated").at(-1)?.entries).toMatchObject([
      { kind: "decision", canvas: { x: 7, y: 8 } },
      { kind: "action", authorId: ben.id },
      { kind: "synthesis" },
    ]),
  );
});

test("a role that is changed on the web binds the window at once", async () => {
  const { ada, ben, id, roomId, window, teams } = await joinTeam();
  const giveRole = (role: string) =>
    ben.send("PATCH", `/v1/rooms/spaces/${id}/members/${ada.id}/role`, { role });
  await giveRole("guest");
  // The web's "guest" is the window's "viewer". No sync is called between the change and the read:
  // the role has to hold at once.
  expect((await teams.get({ id })).team.role).toBe("viewer");
  await expect(window.postRoomEntry({ roomId, content: "No", kind: "message" })).rejects.toThrow(
    "but not write",
  );

  // Both calls below need more than the viewer's rights that refused the post above, so they show
  // that a raised role arrives as quickly as a lowered one.
  await giveRole("admin");
  await teams.update({ id, name: "Goose farm" });
  await teams.invite({ id, email: "cleo@example.org", role: "viewer" });
  expect((await ben.get("/v1/teams")).body.teams).toMatchObject([{ name: "Goose farm" }]);
  expect((await ben.get(`/v1/teams/${id}/invites`)).body.invites).toMatchObject([
    { email: "cleo@example.org" },
  ]);
});

test("the web app lists beyond a hundred, where the window shows a hundred", async () => {
  const { cloud, ada, id, roomId, roomPath, window } = await joinTeam();
  const { rooms, spaces } = cloud.use(createAccountPeople);
  // The loop adds 101 of each to what is there. With the team's own space that makes 102 spaces,
  // with General and Barn 103 rooms, and the notes stay at 101.
  for (let at = 1; at <= 101; at++) {
    spaces.add(ada.id, { name: `Space ${at}` });
    rooms.add(id, `Room ${at}`);
    rooms.post(roomId, ada.id, "new message", [{ kind: "message", content: `Note ${at}` }]);
  }
  expect((await ada.get("/v1/rooms/spaces")).body.spaces).toHaveLength(102);
  expect((await ada.get(`/v1/rooms/spaces/${id}/rooms`)).body.rooms).toHaveLength(103);
  expect((await ada.get(`${roomPath}/entries`)).body.entries).toHaveLength(101);

  expect((await window.listSpaces()).spaces).toHaveLength(100);
  expect((await window.listRooms({ spaceId: id })).rooms).toHaveLength(100);
  const { entries } = await window.listRoomEntries({ roomId, limit: 100 });
  // One of 101 notes has to go, and the last one shown is still "Note 101": the limit cuts among
  // the older notes, not at the new end.
  expect([entries.length, entries.at(-1)?.content]).toEqual([100, "Note 101"]);
});

test("each client lists its own whiteboards, and reaches none of the other's", async () => {
  const { ada, window } = await joinTeam();
  // Both boards belong to the same account. What parts them is the client that made them, not the
  // person.
  const notes = (await window.createWhiteboard({ title: "Notes" })).whiteboard.id;
  const blocks: string = (await ada.post("/v1/whiteboards", { title: "Blocks" })).body.id;

  // Each way in is a function, so that it starts only when its turn comes. Its source text is the
  // message of a failing check.
  for (const reach of [
    () => window.subscribeWhiteboard({ boardId: blocks }),
    () => openBoard(window).write(blocks, (map) => void map.set("door", "1")),
    () => window.updateWhiteboard({ id: blocks, title: "Taken" }),
    () => window.archiveWhiteboard({ id: blocks }),
  ])
    await expect(reach(), String(reach)).rejects.toThrow("no longer exists");
  for (const method of ["GET", "PATCH", "DELETE"]) {
    const body = method === "PATCH" ? { title: "Taken" } : undefined;
    expect((await ada.send(method, `/v1/whiteboards/${notes}`, body)).status, method).toBe(404);
  }
  // Title and status are as they were made, so the refused renames and archivings above have
  // changed nothing.
  expect((await window.listWhiteboards()).whiteboards).toMatchObject([{ title: "Notes", status: "active" }]);
  expect((await ada.get("/v1/whiteboards")).body.whiteboards).toMatchObject([
    { title: "Blocks", status: "active" },
  ]);
});

test("who has no vendor's key has a room's notes grouped in the window too, on the operator's", async () => {
  const vendors = await startTestVendors(() => '{"groups": [{"title": "Wood", "notes": [1]}]}');
  // Registered before the computers start, so that the vendors stop even if a later step fails.
  onTestFinished(vendors.stop);
  const { browser: ada, daemon } = await startSignedIn({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
  });
  const { team } = (await ada.post("/v1/teams", { name: "Farm" })).body;
  const [{ id: roomId }] = (await ada.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  await ada.post(`/v1/rooms/room/${roomId}/entries`, { content: "Oak stays" });
  // "Wood" stands in the vendor's scripted answer and not in the note, so finding it proves that
  // the window's request got to that vendor.
  expect(await daemon.client.request("SYNTHESIZE_ROOM", { roomId, operation: "cluster" })).toMatchObject({
    entry: { content: expect.stringContaining("Wood (1)") },
  });
});
