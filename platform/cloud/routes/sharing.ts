/**
 * What people share by a link: conversations that only the link's key opens, and answers of several models that
 * everybody with the link may read.
 */
import { Hono } from "hono";
import { asRecord, capList, cutText, oneOf } from "../../../common/normalise.ts";
import { createPseudonyms } from "../../../common/redaction/pseudonyms.ts";
import { bodyOf, type CreateFamily, refuse, type SignedIn, textIn } from "../family.ts";
import { newToken } from "../tokens.ts";

/**
 * The columns of a row that the two reading routes need. The server holds the encrypted bytes and
 * what goes with them, but not the key.
 */
interface SharedConversation {
  readonly iv: string;
  readonly auth_tag: string;
  readonly tool: string | null;
  readonly ciphertext: Buffer;
}

/**
 * Whole bytes in lower-case hex: "0a1f" passes, while "0A", "abc" and an empty text do not.
 */
const HEX = /^(?:[0-9a-f]{2})+$/;

const createSharingRoutes: CreateFamily = ({ db, webOrigin, now }) => {
  // Runs each time the routes are created and leaves existing tables alone. Deleting an account
  // deletes what it shared. The inserts below name no columns, so their values have to follow the
  // order given here.
  db.exec(`CREATE TABLE IF NOT EXISTS shared_conversations (
    id TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, iv TEXT NOT NULL,
    auth_tag TEXT NOT NULL, tool TEXT, ciphertext BLOB NOT NULL, created_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS share_receipts (
    id TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, receipt TEXT NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT`);
  const open = new Hono();
  const signedIn = new Hono<SignedIn>();

  // Both public routes go through here, so an unknown id gets the same 404 from either.
  const conversation = (id: string): SharedConversation => {
    const found = db
      .prepare<[string], SharedConversation>("SELECT * FROM shared_conversations WHERE id = ?")
      .get(id);
    if (!found) throw refuse(404, "Share not found.", "Share not found.");
    return found;
  };

  open.get("/v1/social/share/link/:id", (c) => {
    const { iv, auth_tag, tool } = conversation(c.req.param("id"));
    // The column auth_tag goes out as authTag, and tool is left out when none was stored.
    return c.json({ iv, authTag: auth_tag, ...(tool && { tool }) });
  });
  open.get("/v1/social/share/blob/:id", (c) =>
    c.body(new Uint8Array(conversation(c.req.param("id")).ciphertext), 200, {
      "Content-Type": "application/octet-stream",
    }),
  );

  /** The key stays with the client, which puts it into the link. */
  signedIn.post("/v1/social/share/link", async (c) => {
    const body = await bodyOf(c);
    const [iv, authTag] = [textIn(body, "iv", 64), textIn(body, "authTag", 32)];
    // Base64 holds three bytes in four characters, so the cap of 15,000,000 characters allows
    // about 11 MB of data. Decoding skips characters that are not base64 instead of throwing; text
    // without a single usable byte is caught by the length check below.
    const ciphertext = Buffer.from(textIn(body, "ciphertext", 15_000_000), "base64");
    // Only the form can be checked here. Whether the parts belong together shows when a client
    // decrypts them.
    if (!HEX.test(iv) || !HEX.test(authTag) || ciphertext.length === 0)
      throw refuse(400, "invalid_request", "The encrypted conversation is not valid.");
    const id = newToken();
    db.prepare("INSERT INTO shared_conversations VALUES (?, ?, ?, ?, ?, ?, ?)").run(
      id,
      c.var.account.id,
      iv,
      authTag,
      cutText(body.tool, 64) || null,
      ciphertext,
      now(),
    );
    return c.json({ id });
  });

  signedIn.post("/v1/shares/receipt", async (c) => {
    const body = await bodyOf(c);
    // Anything but "smart", a missing privacy_mode included, needs an explicit true. This comes
    // before anything is stored.
    if (body.privacy_mode !== "smart" && body.confirm_public_share !== true)
      throw refuse(409, "confirmation_required", "A public link to a private answer needs a confirmation.");
    // One hide serves the prompt, the joint answer and each response of this receipt; the next
    // receipt gets a new one.
    const { hide } = createPseudonyms("balanced");
    // Names are hidden before the receipt is stored, so the table holds only the treated text. Any
    // mode other than "debate" is saved as "council".
    const receipt = {
      mode: oneOf(body.mode, ["debate"], "council"),
      prompt: hide(textIn(body, "prompt", 100_000)),
      synthesized_answer: hide(cutText(body.synthesized_answer, 200_000)),
      council_responses: capList(body.council_responses, 20, (response) => {
        // Copies just these three fields, so anything else a client sends along does not become
        // public. A missing vendor reads "model", and a model that is not a filled text is left
        // out.
        const { vendor, model, content } = asRecord(response);
        return {
          vendor: cutText(vendor, 64) || "model",
          ...(typeof model === "string" && model && { model: model.slice(0, 128) }),
          content: hide(cutText(content, 200_000)),
        };
      }),
    };
    const share_id = newToken();
    db.prepare("INSERT INTO share_receipts VALUES (?, ?, ?, ?)").run(
      share_id,
      c.var.account.id,
      JSON.stringify(receipt),
      now(),
    );
    return c.json({ share_id });
  });

  open.get("/v1/shares/receipt/:id", (c) => {
    const found = db
      .prepare<[string], { receipt: string }>("SELECT receipt FROM share_receipts WHERE id = ?")
      .get(c.req.param("id"));
    if (!found) throw refuse(404, "not_found", "Not found.");
    // The address is added on reading and not stored, so receipts follow a change of webOrigin. It
    // comes last and would win over a field of the same name.
    return c.json({ ...JSON.parse(found.receipt), attribution_url: webOrigin });
  });

  return {
    open,
    signedIn,
    // Receipts are exported in full. Of a conversation only the id, the tool and the time are
    // listed, since its content is unreadable without the key.
    exportOf: ({ id }) => ({
      shared_answers: db
        .prepare<[string], { id: string; receipt: string }>(
          "SELECT id, receipt FROM share_receipts WHERE account_id = ?",
        )
        .all(id)
        .map(({ id, receipt }) => ({ id, ...JSON.parse(receipt) })),
      shared_conversations: db
        .prepare("SELECT id, tool, created_at FROM shared_conversations WHERE account_id = ?")
        .all(id),
    }),
  };
};
export default createSharingRoutes;
