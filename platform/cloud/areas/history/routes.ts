/** Conversations and memories that the account keeps at the service. */

import { z } from "zod";
import { type Contract, reply } from "../../../../common/api/contract.ts";
import { pageLimit } from "../../../../common/api/schemas.ts";
import { defineRoutes } from "../../routes.ts";
import { createRecords } from "../../services/records.ts";

const historyApi = {
  "GET /v1/sync/delta": {
    access: "account",
    query: z.object({ limit: pageLimit(500, 10_000) }),
    reply: reply<{ conversations: object[] }>(),
  },
  "GET /v1/vendor-memory": { access: "account", reply: reply<{ entries: object[] }>() },
  "POST /v1/contexts/:id/hard-delete": { access: "account", reply: reply<{ status: string }>() },
  "GET /v1/contexts/:id/hard-delete": { access: "account", reply: reply<object>() },
} satisfies Contract;

/**
 * Each handler passes the signed-in account's id to the records, so an id from the path is looked
 * up among that account's own records only. The limit of the delta is applied after listing, and
 * keeps the first entries of the list.
 */
export default defineRoutes(historyApi, ({ now, use }) => {
  const records = use(createRecords);
  return {
    "GET /v1/sync/delta": ({ account, query }) => ({
      conversations: records.list(account.id, "conversation").slice(0, query.limit),
    }),
    "GET /v1/vendor-memory": ({ account }) => ({ entries: records.list(account.id, "vendor-memory") }),
    // Nothing has copies elsewhere, so what is removed is gone at once.
    "POST /v1/contexts/:id/hard-delete": ({ account, params: { id } }) => {
      // The conversation goes first and the confirmation is written after it, so a removal that
      // throws leaves no record claiming success.
      records.remove(account.id, "conversation", id);
      // The confirmation is kept under the conversation's own id, which lets the GET route below
      // find it from the same path.
      records.put(account.id, "removal", { status: "confirmed", at: new Date(now()).toISOString() }, id);
      return { status: "confirmed" };
    },
    "GET /v1/contexts/:id/hard-delete": ({ account, params }) =>
      records.get(account.id, "removal", params.id),
  };
});
