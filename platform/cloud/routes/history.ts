/** Conversations and memories that the account keeps at the service. */
import { Hono } from "hono";
import { bodyOf, type CreateFamily, type SignedIn } from "../family.ts";

const createHistoryRoutes: CreateFamily = ({ records, now }) => {
  const signedIn = new Hono<SignedIn>();

  signedIn.get("/v1/sync/delta", (c) => {
    const limit = Number(c.req.query("limit")) || 500;
    const conversations = records.list(c.var.account.id, "conversation").slice(0, Math.max(limit, 1));
    return c.json({ conversations });
  });

  signedIn.get("/v1/vendor-memory", (c) =>
    c.json({ entries: records.list(c.var.account.id, "vendor-memory") }),
  );

  /** Here nothing has copies elsewhere, so what is removed is gone at once. */
  signedIn.post("/v1/contexts/:id/hard-delete", async (c) => {
    await bodyOf(c);
    const [account, id] = [c.var.account.id, c.req.param("id")];
    records.remove(account, "conversation", id);
    records.put(account, "removal", { status: "confirmed", at: new Date(now()).toISOString() }, id);
    return c.json({ status: "confirmed" });
  });
  signedIn.get("/v1/contexts/:id/hard-delete", (c) =>
    c.json(records.get(c.var.account.id, "removal", c.req.param("id"))),
  );

  return { signedIn };
};
export default createHistoryRoutes;
