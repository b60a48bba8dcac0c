import { createConversationTurns } from "../../../services/conversations/turns.ts";
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";
import { createConversationShares } from "../shares.ts";
import { uploadConversation } from "./conversations.ts";

export default (async ({ cloud, owner, secret }) => {
  await uploadConversation(owner, { id: "conversation-1", title: secret });
  await owner.post("/v1/contexts/conversation-2/hard-delete");
  const snapshot = { model: secret, artifacts_active: [], fallback_chain: [] };
  cloud
    .use(createConversationTurns)
    .record(owner.id, "conversation-1", { turnIndex: 0, snapshot, trace: { model: secret } });
  const share = { mode: "link", target_type: "user", target_id: owner.id, note: secret };
  const shareId = cloud.use(createConversationShares).add(owner.id, "conversation-1", share);
  const { body } = await owner.post("/v1/sources", { type: "text", content: secret });
  return {
    paths: ["/v1/sync/", "/v1/conversations", "/v1/threads", "/v1/context", "/v1/shares", "/v1/sources"],
    ids: ["conversation-1", "conversation-2", shareId, body.source.id],
    fields: (id) => ({
      q: "owner",
      conversation_id: id,
      scope: "public",
      ids: [id],
      blob: "{}",
      sealedHead: "x",
      encrypted: true,
    }),
  };
}) satisfies CreateAccessFixture;
