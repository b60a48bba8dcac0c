/*
 * Checks rooms through real requests, as the window and the web app send them. Each test gets a
 * new user with a new team and works in the room that comes with it, so nothing carries over
 * between tests. The vendor's next answer is set before each request, and both the question it
 * received and the entries left in the room are compared.
 */
import { expect, test } from "vitest";
import { keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";

const scene = setUpChatScene();
const endpoints = keysFor("openai");

async function openRoom() {
  const user = await scene.newUser();
  const { team } = (await user.post("/v1/people/CREATE_TEAM", { name: "Library" })).body;
  // A team's id serves as the id of its space, and a new team already has a room.
  const [{ id: roomId }] = (await user.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const path = `/v1/rooms/room/${roomId}`;
  const listTexts = async () =>
    (await user.get(`${path}/entries`)).body.entries.map(
      ({ kind, content }: Record<string, string>) => `${kind}: ${content}`,
    );
  return { user, roomId, path, listTexts };
}

test("window and web app write in the same room, and the web lists beyond the window's hundred", async () => {
  const { user, roomId, path, listTexts } = await openRoom();
  await user.post("/v1/people/POST_ROOM_ENTRIES", { roomId, contents: Array(100).fill("From the window") });
  await user.post(`${path}/entries`, { content: "From the web" });
  // A hundred entries from the window and one from the web make 101. The window's own listing must
  // still end with the newest entry.
  expect(await listTexts()).toHaveLength(101);
  expect((await user.post("/v1/people/LIST_ROOM_ENTRIES", { roomId })).body.entries.at(-1).content).toBe(
    "From the web",
  );
});

test("a model answers, groups and extracts from the room's notes, and an aside leaves nothing", async () => {
  const { user, path, listTexts } = await openRoom();
  await user.post(`${path}/entries`, { content: "Keep the oak floor" });
  // The order matters, as each action works on what the earlier ones left. The note numbers count
  // from one: 1 is the oak floor, 2 the question that "ask" has written down.
  for (const [action, answer] of [
    ["ask", "Oak."],
    ["aside", "Between us."],
    ["ambient/refresh", "About floors."],
    ["cluster-synthesize", '{"groups": [{"title": "Floor", "notes": [1, 2]}]}'],
    ["extract-decisions", '{"decisions": ["Oak stays."], "actions": ["Sand it."]}'],
  ] as const) {
    scene.vendors.answerNext(answer);
    const contextEntries = [{ kind: "message", content: "Keep the oak floor" }];
    await user.post(`${path}/${action}`, {
      endpoints,
      message: "Which wood?",
      question: "Really?",
      contextEntries,
    });
    // The action is passed as the message, so a failure inside the loop tells which one it was.
    expect(scene.lastQuestion().raw, action).toContain("Keep the oak floor");
  }
  // The aside and the ambient summary add no entry; the summary is read from its own path below.
  expect(await listTexts()).toEqual([
    "message: Keep the oak floor",
    "message: Which wood?",
    "synthesis: Oak.",
    "synthesis: Floor\n• Keep the oak floor\n• Which wood?",
    "decision: Oak stays.",
    "action: Sand it.",
  ]);
  expect((await user.get(`${path}/ambient`)).body.synthesis).toBe("About floors.");
  // Latin-1 turns every byte of the database file into one character, so the search covers all
  // tables at once.
  expect(scene.cloud.db.serialize().toString("latin1")).not.toMatch(/Really\?|Between us/);
});
