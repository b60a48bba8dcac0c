/*
 * Fills a team with sample content for two accounts: a key, a memory, an invitation, a room with a
 * conversation, a whiteboard, a connection and a group. Nearly all of it goes through the
 * endpoints as Ada or Ben, so each piece has its proper author; only the blocks of the board are
 * applied through their service. The steps run one after another, since later ones need the ids
 * that earlier ones return.
 */
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import type { AddSamples } from "../../../testing/areaFixtures.ts";
import { createBlocks } from "../whiteboards/blocks.ts";

const BLOCKS = [
  { type: "heading", text: "Opening day", level: 2 },
  { type: "bullet", items: ["Doors open at nine", "Speech in the reading room", "Tours every hour"] },
  { type: "sticky", text: "Ask the harbour master about the quay lights." },
  { type: "code", language: "js", code: "const seats = tables * 6;" },
  {
    type: "ai",
    role: "engineering-lead",
    prompt: "What could go wrong?",
    result: "The lift takes four people at a time.",
  },
  { type: "comment", comments: [{ text: "Ten minutes are enough for the speech.", ts: 0 }] },
];

export default (async ({ cloud, ada, ben, teamId, daysAgo }) => {
  await ada.post(`/v1/teams/${teamId}/keys/groq`, { key: TEST_KEY, label: "Library account" });
  await ada.post(`/v1/teams/${teamId}/memory`, {
    content: "The building is listed: ask before any drilling.",
  });
  await ada.post(`/v1/teams/${teamId}/invites`, { email: "dora@example.org", role: "external" });

  const { room } = (
    await ada.post(`/v1/rooms/spaces/${teamId}/rooms`, { name: "The floor", mode: "planning" })
  ).body;
  // Each entry is awaited before the next is sent, so the conversation is stored in the order
  // written here.
  for (const [author, kind, content] of [
    [ada, "message", "The survey is in. The joists carry readers, but not the stacks."],
    [ben, "message", "Then the stacks go to the ground floor, beside the lift."],
    [ada, "decision", "The reading room keeps its oak floor."],
    [ben, "action", "Ben asks for two quotes for sanding."],
  ] as const)
    await author.post(`/v1/rooms/room/${room.id}/entries`, { kind, content });

  const { id: boardId } = (await ada.post("/v1/whiteboards", { title: "Plans for the opening" })).body;
  await ben.post("/v1/whiteboards/join", (await ada.post(`/v1/whiteboards/${boardId}/invite`)).body);
  const blocks = cloud.use(createBlocks).open(boardId);
  // The position gives each block its id, from block-0 to block-5, and the same id stands in the
  // update and in its data.
  for (const [at, block] of BLOCKS.entries())
    blocks.apply({ type: "object_update", object_id: `block-${at}`, data: { id: `block-${at}`, ...block } });
  // Saved once, after all blocks have been applied.
  blocks.save();

  await daysAgo(3, async () => {
    await ben.post("/v1/social/connections", { recipientId: ada.id });
    // Ben's request is taken as the first connection in Ada's list, so this relies on her having
    // no other before it.
    const [request] = (await ada.get("/v1/social/connections")).body.connections;
    await ada.patch(`/v1/social/connections/${request.id}`, { action: "accept" });
  });
  const { group } = (
    await ada.post("/v1/social/groups", { name: "Readers", description: "One book a month" })
  ).body;
  // Ben joins the group before he starts a thread in it.
  await ada.post(`/v1/social/groups/${group.id}/members`, { userId: ben.id });
  await ben.post(`/v1/social/groups/${group.id}/threads`, {
    title: "Autumn list",
    content: "Something about the sea?",
  });
}) satisfies AddSamples;
