import { expect, test, vi } from "vitest";
import { createTestClient } from "../testing/testClient.ts";
import { createCollaborationProvider } from "./collaboration.ts";
import { createTeamsProvider } from "./teams.ts";
import { createWspCollaborationProvider } from "./wspCollaboration.ts";

const ID = "6f1c2d3e-0000-4000-8000-000000000001";

function build(replies = {}) {
  const daemon = createTestClient(replies);
  const events: [string, unknown][] = [];
  const emit = (channel: string, payload: unknown) => void events.push([channel, payload]);
  return { ...daemon, events, provider: createCollaborationProvider({ client: daemon.client, emit }) };
}

test("teams: what is sent is bounded, and what comes back is what the window knows", async () => {
  const team = {
    id: "team-0001",
    name: " Geese ",
    teamType: "org",
    role: "admin",
    ownerId: "ada",
    members: [{ id: "ada", email: "a@b", displayName: "Ada", role: "admin" }],
    invites: [],
  };
  const { client, sent } = createTestClient({
    LIST_TEAMS: { teams: [team, { ...team, role: "emperor", colour: "red" }] },
  });
  const teams = createTeamsProvider({ client });
  expect(await teams.list()).toEqual({ teams: [team, { ...team, role: "viewer" }] });
  await teams.invite({ id: "team-0001", email: " a@b ", role: "owner" as never });
  await teams.create({ name: "x", teamType: "gang" as never });
  await teams.update({ id: "team-0001" });
  expect(sent.slice(1).map(([, args]) => args)).toEqual([
    { id: "team-0001", email: "a@b", role: "member" },
    { name: "x", teamType: "team" },
    { id: "team-0001" },
  ]);
  for (const id of ["short-1", "team_0001"])
    await expect(teams.get({ id })).rejects.toThrow("Team ID is invalid.");
  await expect(teams.revokeInvite({ id: "team-0001", inviteId: "abc" })).rejects.toThrow(
    "Identifier is invalid.",
  );
});

test("identifiers and limits", async () => {
  const { provider, sent } = build();
  for (const id of [ID, ID.toUpperCase(), "0123456789abcdef0123456789ABCDEF"])
    await provider.getSpace({ id });
  for (const id of ["12345678", `${ID.slice(0, -1)}g`])
    await expect(provider.getSpace({ id })).rejects.toMatchObject({ code: "VALIDATION_ERROR" });
  for (const limit of [undefined, 0, 500, 2.5, -3]) await provider.listRoomEntries({ roomId: ID, limit });
  expect(sent.slice(3).map(([, args]) => args.limit)).toEqual([50, 50, 100, 2.5, 1]);
  const space = { name: "x", type: "interest", description: "", visibility: "odd" } as never;
  await provider.createSpace(space);
  expect(sent.at(-1)?.[1]).toEqual({
    name: "x",
    spaceType: "interest",
    description: "",
    visibility: "private",
  });
  await provider.synthesizeRoom({ roomId: ID, operation: "decisions" });
  expect(sent.at(-1)?.[2]).toBe(610_000);

  const positions = Array.from({ length: 600 }, () => ({ entryId: ID, x: 1, y: 2 }));
  await provider.updateCanvasPositions({ roomId: ID, positions });
  expect(sent.at(-1)?.[1].positions).toHaveLength(500);
  await expect(
    provider.updateCanvasPositions({ roomId: ID, positions: [{ entryId: ID, x: 2_000_000, y: 0 }] }),
  ).rejects.toThrow("Canvas coordinate is invalid.");
});

test("a note stays where it lies, also left of and above the middle", async () => {
  const entry = { id: ID, authorId: "ada", kind: "message", content: " x ", canvas: { x: -40.5, y: -3 } };
  const { provider } = build({ LIST_ROOM_ENTRIES: { entries: [entry] } });
  expect(await provider.listRoomEntries({ roomId: ID })).toEqual({ entries: [entry] });
});

test.each(["a-b", "YWJj===", "", "A".repeat(1_400_001)])("refuses the update %.20s", async (updateBase64) => {
  const { provider, sent } = build();
  await expect(provider.sendWhiteboardUpdate({ boardId: ID, updateBase64 })).rejects.toThrow(
    "Whiteboard update must be base64.",
  );
  expect(sent).toEqual([]);
});

test("lines of a whiteboard become events; a damaged one is dropped and the next one comes", async () => {
  const { provider, events, subscriptions } = build();
  await provider.subscribeWhiteboard({ boardId: ID });
  const [daemon] = subscriptions;
  const presence = { event: "WHITEBOARD_PRESENCE", boardId: ID, userId: ID, x: 1, y: "2" };
  daemon?.send({ ...presence, x: 20_000 });
  daemon?.send({ event: "WHITEBOARD_UPDATE", boardId: ID, updateBase64: "A".repeat(1_400_004) });
  daemon?.send({ event: "ROOM_ENTRIES_UPDATE", roomId: ID, entries: [] });
  daemon?.send(presence);
  daemon?.send({ event: "WHITEBOARD_UPDATE", boardId: ID, updateBase64: "YWJj" });
  expect(events).toEqual([
    ["collaboration.whiteboardPresenceUpdated", { boardId: ID, userId: ID, x: 1, y: 2, left: false }],
    ["collaboration.whiteboardUpdated", { boardId: ID, updateBase64: "YWJj" }],
  ]);
  daemon?.end();
  expect(events.at(-1)).toMatchObject(["collaboration.whiteboardError", { boardId: ID }]);
});

test("however calls overlap, one subscription is left, or none after leaving", async () => {
  const { provider, events, subscriptions } = build();
  const line = { event: "ROOM_ENTRIES_ERROR", roomId: ID, message: "m".repeat(400) };
  await Promise.all([
    provider.subscribeRoomEntries({ roomId: ID }),
    provider.subscribeRoomEntries({ roomId: ID }),
  ]);
  expect(subscriptions.map(({ closed }) => closed)).toEqual([true, false]);
  for (const subscription of subscriptions) subscription.send(line);
  expect(events).toEqual([["collaboration.roomEntriesError", { roomId: ID, message: "m".repeat(300) }]]);

  const opening = provider.subscribeRoomEntries({ roomId: ID });
  expect(provider.unsubscribeRoomEntries({ roomId: ID })).toEqual({ roomId: ID, unsubscribed: true });
  await opening;
  expect(subscriptions.map(({ closed }) => closed)).toEqual([true, true, true]);
});

test("a room is followed again after the daemon went away, until the user leaves it", async () => {
  vi.useFakeTimers();
  try {
    const { provider, events, subscriptions } = build({
      SUBSCRIBE_ROOM_ENTRIES: [{}, new Error("The daemon is still starting."), {}],
    });
    await provider.subscribeRoomEntries({ roomId: ID });
    subscriptions[0]?.end();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(subscriptions).toHaveLength(3);
    subscriptions[2]?.send({ event: "ROOM_ENTRIES_UPDATE", roomId: ID, entries: [] });
    expect(events).toEqual([["collaboration.roomEntriesUpdated", { roomId: ID, entries: [] }]]);

    subscriptions[2]?.end();
    provider.unsubscribeRoomEntries({ roomId: ID });
    await vi.advanceTimersByTimeAsync(10_000);
    expect(subscriptions).toHaveLength(3);
  } finally {
    vi.useRealTimers();
  }
});

test("spaces of the peer network, read through a client that is brought along", async () => {
  const client = {
    workspaces: { list: async () => [{ workspace: { id: "1", name: "Farm" } }] },
    networks: { members: () => Promise.reject(new Error("offline")) },
    presence: { check: async (handle: string) => ({ handle, online: true, devices: [{ lastSeen: "now" }] }) },
  };
  const provider = createWspCollaborationProvider({ client });
  expect(await provider.listSpaces()).toEqual([{ id: "1", name: "Farm", type: "team", synced: true }]);
  expect(await provider.listMembers("1")).toEqual([]);
  expect(await provider.getMemberPresence("ada")).toEqual({ handle: "ada", online: true, lastSeen: "now" });
  expect(() => createWspCollaborationProvider({ client, endpoint: "http://x" })).toThrow(/pure WSP\/3/);
  expect(() => createWspCollaborationProvider({ localToken: " " })).toThrow(/WSP_LOCAL_TOKEN/);
});
