/** The teams, rooms and whiteboards that the made-up user shares with others. */
import type { Payload, Result } from "#core/bridge/contract.ts";
import type { Answers, FakeBridge } from "./fakeBridge.ts";

/**
 * Answers team and collaboration requests from sample data in memory, through a table of handlers
 * keyed by channel name. Each call of togetherAnswers makes its own arrays and map, and the
 * handlers close over them, so what one handler pushes or edits shows in the next list request and
 * is gone with a new table. Handlers answer by their return value; subscribing to a whiteboard
 * also sends events through the fake bridge on the global object, if there is one.
 */
type Team = Result<"teams.list">["teams"][number];
type Entry = Result<"collaboration.listRoomEntries">["entries"][number];

const person = (id: string, displayName: string, role: Team["role"]) => ({
  id,
  displayName,
  email: `${id}@harbour.example`,
  role,
});

/**
 * The position is added only if both numbers are given: with x alone, the entry gets no canvas key
 * at all. The comparison is with undefined, so a position of 0, 0 counts. As createdAt is the same
 * for each entry, only the order in the array tells which came first.
 */
const entry = (
  id: string,
  authorId: string,
  kind: string,
  content: string,
  x?: number,
  y?: number,
): Entry => ({
  id: `entry-${id}`,
  authorId,
  kind,
  content,
  createdAt: "2026-12-17T15:20:00.000Z",
  ...(x !== undefined && y !== undefined && { canvas: { x, y } }),
});

/** Two notes and a task, as a change of the shared document: the window brings the library that reads it. */
const FLOOR_BOARD =
  "AQMBACgBBmJsb2NrcwJiMQF3dHsiaWQiOiJiMSIsInR5cGUiOiJub3RlIiwidGl0bGUiOiJSZWFkaW5nIHJvb20iLCJjb250" +
  "ZW50IjoiT3BlbiB0aGUgZmxvb3IgZnJvbSBiZWxvdywgaW4gdHdvIGhhbHZlcy4iLCJ4IjozMiwieSI6MzJ9KAEGYmxvY2tz" +
  "AmIyAXd9eyJpZCI6ImIyIiwidHlwZSI6InRhc2siLCJ0aXRsZSI6IkFzayB0aGUgaGVyaXRhZ2Ugb2ZmaWNlIiwiY29udGVu" +
  "dCI6IkRvZXMgdGhlIGdhbGxlcnkgcmFpbCBjb3VudCBhcyBsaXN0ZWQ/IiwieCI6MzIwLCJ5Ijo1Nn0oAQZibG9ja3MCYjMB" +
  "d3d7ImlkIjoiYjMiLCJ0eXBlIjoibm90ZSIsInRpdGxlIjoiU3RhY2tzIiwiY29udGVudCI6IkJheXMgNSBhbmQgNiBjYXJy" +
  "eSB0aGUgbmV3IHNoZWx2ZXMuIDcuNSBrTiBwZXIgbTIiLCJ4Ijo2MDgsInkiOjMyfQA=";

/** Reaches the window that the answers are made for. */
const tell: FakeBridge["emit"] = (channel, payload) =>
  (globalThis as { fakeBridge?: FakeBridge }).fakeBridge?.emit(channel, payload);

export function togetherAnswers(): Answers {
  const teams: Team[] = [
    {
      id: "team-harbour",
      name: "Harbour Library",
      teamType: "team",
      role: "admin",
      ownerId: "mara",
      members: [
        person("mara", "Mara Lindqvist", "admin"),
        person("jonas", "Jonas Berg", "member"),
        person("ines", "Ines Carvalho", "viewer"),
      ],
      invites: [{ id: "invite-1", email: "oskar@bergtimber.example", role: "member", status: "pending" }],
    },
    {
      id: "team-family",
      name: "Lindqvist family",
      teamType: "family",
      role: "member",
      ownerId: "karin",
      members: [person("mara", "Mara Lindqvist", "member")],
      invites: [],
    },
  ];
  // Gives the stored object and no copy, so that handlers can change the team through it. An
  // unknown id throws, which ends the handler before it has changed anything.
  const team = (id: string) => {
    const found = teams.find((one) => one.id === id);
    if (!found) throw new Error("That team no longer exists.");
    return found;
  };
  const spaces: Result<"collaboration.listSpaces">["spaces"] = [
    {
      id: "space-site",
      name: "Site meetings",
      type: "team",
      description: "",
      visibility: "private",
      role: "owner",
    },
    {
      id: "space-wood",
      name: "Timber people",
      type: "interest",
      description: "",
      visibility: "listed",
      role: "member",
    },
  ];
  const whiteboards: Result<"collaboration.listWhiteboards">["whiteboards"] = [
    { id: "board-floor", title: "The floor, step by step", status: "active", pauseAi: false },
    { id: "board-opening", title: "Opening day", status: "active", pauseAi: true },
    { id: "board-early", title: "Early sketches", status: "archived", pauseAi: false },
  ];
  // Works as the lookup of teams does: the stored object, or an error. Only the handlers that need
  // an existing board call it; subscribing and sending updates do without.
  const board = (id: string) => {
    const found = whiteboards.find((one) => one.id === id);
    if (!found) throw new Error("That whiteboard no longer exists.");
    return found;
  };
  const entries: Entry[] = [
    entry(
      "00001",
      "jonas-berg",
      "message",
      "The joists are dry. We can start in the north half on Monday.",
      24,
      24,
    ),
    entry("00002", "ines-carvalho", "decision", "Boards stay where they are. All work from below.", 284, 72),
    entry("00003", "mara-lindqvist", "action", "Send the drawing of bays 5 and 6 to the engineer.", 544, 40),
  ];
  /** Every change of a board. Sent again in the same order, they make the same board. */
  const updates = new Map<string, string[]>([["board-floor", [FLOOR_BOARD]]]);

  return {
    "teams.list": () => ({ teams }),
    "teams.get": ({ id }) => ({ team: team(id) }),
    "teams.create": ({ name, teamType }) => {
      const created: Team = {
        id: `team-${Date.now()}`,
        name,
        teamType,
        role: "admin",
        ownerId: "mara",
        members: [person("mara", "Mara Lindqvist", "admin")],
        invites: [],
      };
      teams.push(created);
      return { team: created };
    },
    "teams.update": ({ id, name }) => {
      // A missing or empty name leaves the old one, because Object.assign passes over undefined
      // and an empty string. The team is still looked up, so an unknown id throws even when there
      // is nothing to change.
      Object.assign(team(id), name && { name });
      return { id, updated: true };
    },
    "teams.invite": ({ id, email, role }) => {
      team(id).invites.push({ id: `invite-${Date.now()}`, email, role, status: "pending" });
      return { ok: true };
    },
    "teams.revokeInvite": ({ id, inviteId }) => {
      const { invites } = team(id);
      // Replaces the contents in place, because the team has to keep the same array. The filter
      // has run before splice empties it, as arguments are evaluated first. With "invite-1" as the
      // only invite, revoking it leaves an empty list; an id that is not there puts all of them
      // back.
      invites.splice(0, invites.length, ...invites.filter((one) => one.id !== inviteId));
      return { ok: true };
    },
    "teams.removeMember": ({ id, memberId }) => {
      const { members } = team(id);
      // The same replacement in place: without "jonas", the members mara, jonas and ines become
      // mara and ines, in their old order.
      members.splice(0, members.length, ...members.filter((one) => one.id !== memberId));
      return { ok: true };
    },

    "collaboration.listSpaces": () => ({ spaces }),
    "collaboration.createSpace": (fields) => {
      // The request's fields are spread last, so one with the same name would win over the id or
      // role that is set here.
      const space = { id: `space-${Date.now()}`, role: "owner", ...fields };
      spaces.push(space);
      return { space };
    },
    "collaboration.updateSpace": ({ id, ...changes }) => {
      // Unlike the lookup of a team, an unknown id does not throw here: the changes go to an
      // object that nobody keeps, and the answer is the same.
      Object.assign(spaces.find((one) => one.id === id) ?? {}, changes);
      return { id, updated: true };
    },
    "collaboration.listRooms": ({ spaceId }) => ({
      rooms:
        spaceId === "space-site"
          ? [{ id: "room-reading", name: "Reading room", mode: "open", state: "active" }]
          : [],
    }),
    "collaboration.listRoomEntries": () => ({ entries }),
    "collaboration.postRoomEntry": ({ content, kind }) => {
      // Made without a position, so the entry has no canvas until
      // collaboration.updateCanvasPositions gives it one.
      const posted = entry(`${Date.now()}`, "mara-lindqvist", kind, content);
      entries.push(posted);
      return { entry: posted };
    },
    "collaboration.updateCanvasPositions": ({ roomId, positions }) => {
      // A position whose entry is not found changes nothing. The number in the answer counts the
      // positions that were sent.
      for (const { entryId, x, y } of positions)
        Object.assign(entries.find(({ id }) => id === entryId) ?? {}, { canvas: { x, y } });
      return { roomId, updated: positions.length };
    },
    "collaboration.synthesizeRoom": ({ operation }) => {
      const content =
        operation === "cluster" ? "Floor: 2 notes. Drawings: 1 note." : "All work is done from below.";
      // The operation becomes the entry's kind. Only "cluster" gets the text that counts notes;
      // other operations share the second text. Each result is put at the same place, 284, 250.
      entries.push(entry(`${Date.now()}`, "assistant", operation, content, 284, 250));
      return { operation };
    },
    "collaboration.subscribeRoomEntries": ({ roomId }) => ({ roomId, subscribed: true }),
    "collaboration.unsubscribeRoomEntries": ({ roomId }) => ({ roomId, unsubscribed: true }),

    "collaboration.listWhiteboards": () => ({ whiteboards }),
    "collaboration.getWhiteboard": ({ id }) => ({ whiteboard: { ...board(id), participants: [] } }),
    "collaboration.createWhiteboard": ({ title, spaceId }: Payload<"collaboration.createWhiteboard">) => {
      const id = `board-${Date.now()}`;
      // Without "as const", the status would widen to string. The key spaceId is left out when
      // none is given, and not set to undefined.
      const whiteboard = {
        id,
        title,
        status: "active" as const,
        pauseAi: false,
        ...(spaceId && { spaceId }),
      };
      whiteboards.push(whiteboard);
      return { whiteboard };
    },
    "collaboration.updateWhiteboard": ({ id, ...changes }) => {
      Object.assign(board(id), changes);
      return { id, updated: true };
    },
    "collaboration.archiveWhiteboard": ({ id }) => {
      board(id).status = "archived";
      return { id, archived: true };
    },
    "collaboration.subscribeWhiteboard": ({ boardId }) => {
      // The timer lets the handler return first, so the events come after it and not in its midst.
      // The updates are read when the timer fires, so one that was sent in between is among them.
      // A board without updates still gets the pointer.
      setTimeout(() => {
        for (const updateBase64 of updates.get(boardId) ?? [])
          tell("collaboration.whiteboardUpdated", { boardId, updateBase64 });
        const pointer = { userId: "jonas-berg", x: 300, y: 190, left: false };
        tell("collaboration.whiteboardPresenceUpdated", { boardId, ...pointer });
      });
      return { boardId, subscribed: true };
    },
    "collaboration.unsubscribeWhiteboard": ({ boardId }) => ({ boardId, unsubscribed: true }),
    "collaboration.sendWhiteboardUpdate": ({ boardId, updateBase64 }) => {
      // Appends at the end, since the order of the updates matters, and starts a list for a board
      // that has none. Nothing is sent back to the window now; a later subscription to
      // "board-floor" would get FLOOR_BOARD first and then this one.
      updates.set(boardId, [...(updates.get(boardId) ?? []), updateBase64]);
      return { boardId, sent: true };
    },
    "collaboration.sendWhiteboardPresence": ({ boardId }) => ({ boardId, sent: true }),
  };
}
