/*
 * Saves a conversation between a sweep's listing of unused pieces and its deletions, then reads it
 * back whole.
 */
import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { createBodies } from "./bodies.ts";
import { createConversations } from "./conversations.ts";

test("a long conversation that is saved while an earlier version is removed stays whole", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  const conversations = cloud.use(createConversations);
  const blob = JSON.stringify({ messages: [{ role: "user", content: "Geese ".repeat(200_000) }] });
  const ahead = await conversations.sealAhead(user.id, blob);
  // No conversation names this revision, so the sweep has a piece to remove and awaits.
  cloud.db.prepare("INSERT INTO conversation_pieces VALUES ('', 1, x'00')").run();

  const swept = cloud.use(createBodies).sweep();
  // Not awaiting the sweep first matters: `put` ends the staging grace, and then only the check in
  // `removePiece` keeps the listed pieces.
  const id = conversations.save(user.id, { tool: "claude", title: null, encrypted: false, blob, ahead });
  await swept;
  expect((await user.get(`/v1/sync/conversation/${id}`)).body.blob).toBe(blob);
});
