/**
 * What people share by a link: conversations that only the link's key opens, and answers of several models that
 * everybody with the link may read.
 */

import { type Receipt, sharingApi } from "#common/api/sharing.ts";
import { hideKnown } from "#common/redaction/knownValues.ts";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { readFile } from "../../../bodies.ts";
import { notFound, refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccountExport, createRowReader } from "../../../services/accountExport.ts";
import { newToken } from "../../../services/auth/tokens.ts";
import { type Arrival, createByteRoom, streamInRoom } from "../../../services/byteRoom.ts";
import { createConversations } from "../../../services/conversations/conversations.ts";
import { createHeavyWork } from "../../../services/heavyWork/heavyWork.ts";
import { createListLimit } from "../../../services/wholeLists.ts";
import { createConversationShares } from "../shares.ts";

interface SharedConversation {
  readonly iv: string;
  readonly auth_tag: string;
  readonly tool: string | null;
  readonly ciphertext: Buffer;
}

export default defineRoutes(sharingApi, ({ db, now, config, use }) => {
  const [heavyWork, byteRoom] = [use(createHeavyWork), use(createByteRoom)];
  use(createConversationShares);
  const removeReceipts = db.prepare(
    "DELETE FROM share_receipts WHERE account_id = ? AND conversation_id = ?",
  );
  use(createConversations).onRemoved((accountId, id) => removeReceipts.run(accountId, id));
  // The list of an account's shares reads all of them.
  const requireRoom = createListLimit<[string]>(db, {
    table: "share_receipts",
    content: "receipt",
    which: "account_id = ?",
    megabytes: 16,
  });
  const readReceipts = createRowReader<{ id: string; receipt: string }>(db, "share_receipts", "id, receipt");
  function* exportReceipts(accountId: string) {
    for (const { id, receipt } of readReceipts(accountId)) yield { id, ...JSON.parse(receipt) };
  }
  use(createAccountExport).add((id) => ({
    shared_answers: exportReceipts(id),
    shared_conversations: db
      .prepare("SELECT id, tool, created_at FROM shared_conversations WHERE account_id = ?")
      .all(id),
  }));

  const selectSize = db.prepare<[string], { owner: string; size: number }>(
    "SELECT account_id AS owner, length(ciphertext) AS size FROM shared_conversations WHERE id = ?",
  );
  const requireConversation = (id: string): SharedConversation => {
    const found = db
      .prepare<[string], SharedConversation>("SELECT * FROM shared_conversations WHERE id = ?")
      .get(id);
    if (!found) throw refuse(404, "Share not found.", "Share not found.");
    return found;
  };

  return {
    "POST /v1/social/share/link": ({ account, body, c }) => {
      const id = newToken();
      db.prepare("INSERT INTO shared_conversations VALUES (?, ?, ?, ?, ?, ?, ?)").run(
        id,
        account.id,
        body.iv,
        body.authTag,
        body.tool || null,
        Buffer.from(readFile(c, body.ciphertext)),
        now(),
      );
      return { id };
    },

    "GET /v1/social/share/link/:id": ({ params }) => {
      const { iv, auth_tag, tool } = requireConversation(params.id);
      return { iv, authTag: auth_tag, ...(tool && { tool }) };
    },

    "GET /v1/social/share/blob/:id": async ({ params: { id }, c }) => {
      const { owner = "", size = 0 } = selectSize.get(id) ?? {};
      const departure: Arrival = {};
      const release = await byteRoom.enter(owner, size, departure);
      try {
        const { buffer } = new Uint8Array(requireConversation(id).ciphertext);
        return c.body(streamInRoom(buffer, { departure, release }), 200, {
          "Content-Type": "application/octet-stream",
        });
      } catch (failure) {
        release();
        throw failure;
      }
    },

    "POST /v1/shares/receipt": async ({ account, body }) => {
      if (body.privacy_mode !== "smart" && !body.confirm_public_share)
        throw refuse(409, "confirmation_required", "A public link to a private answer needs a confirmation.");
      const texts = [
        body.prompt,
        body.synthesized_answer,
        ...body.council_responses.map((one) => one.content),
      ];
      const search = await heavyWork.searchDetails(account.id, "balanced", texts);
      const { hide, found } = createPseudonyms("balanced", [], search);
      const [prompt = "", synthesized_answer = "", ...contents] = hideKnown(texts.map(hide), found);
      const receipt: Receipt = {
        mode: body.mode,
        prompt,
        synthesized_answer,
        council_responses: body.council_responses.map((response, at) => ({
          ...response,
          content: contents[at] ?? "",
        })),
      };
      const [share_id, written] = [newToken(), JSON.stringify(receipt)];
      requireRoom(share_id, Buffer.byteLength(written), account.id);
      db.prepare("INSERT INTO share_receipts VALUES (?, ?, ?, ?, ?)").run(
        share_id,
        account.id,
        written,
        now(),
        body.session_id ?? null,
      );
      return { share_id };
    },

    "GET /v1/shares/receipt/:id": ({ params }) => {
      const receipt = db
        .prepare<[string], string>("SELECT receipt FROM share_receipts WHERE id = ?")
        .pluck()
        .get(params.id);
      if (!receipt) throw notFound();
      return { ...JSON.parse(receipt), attribution_url: config.webOrigin };
    },
  };
});
