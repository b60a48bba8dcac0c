/** What the clients report about themselves: consent to cookies, and how things went. */

import { telemetryApi } from "#common/api/telemetry.ts";
import { migrate } from "#node/database.ts";
import { defineRoutes } from "../../routes.ts";
import { createAccountExport } from "../../services/accountExport.ts";
import { createLearning } from "../../services/ledger/learning.ts";

const KEPT = 10_000;
const LONGEST = 64 * 1_024;

export default defineRoutes(telemetryApi, ({ db, now, use }) => {
  migrate(db, "reports", [
    `CREATE TABLE IF NOT EXISTS reports (
    key INTEGER PRIMARY KEY, kind TEXT NOT NULL, at INTEGER NOT NULL, report TEXT NOT NULL,
    account_id TEXT REFERENCES accounts ON DELETE CASCADE
  ) STRICT`,
  ]);
  const insert = db.prepare("INSERT INTO reports (kind, at, report, account_id) VALUES (?, ?, ?, ?)");
  const trim = db.prepare("DELETE FROM reports WHERE key <= ?");
  use(createAccountExport).add((accountId) => ({
    reports: db.prepare("SELECT kind, at, report FROM reports WHERE account_id = ?").all(accountId),
  }));

  const removeRouting = db.prepare("DELETE FROM reports WHERE account_id = ? AND kind = 'routing'");
  use(createLearning).onForgetAll((accountId) => removeRouting.run(accountId));

  const storeAs =
    (kind: string) =>
    ({ account, body }: { account?: { id: string }; body: object }) => {
      const report = JSON.stringify(body).slice(0, LONGEST);
      const { lastInsertRowid } = insert.run(kind, now(), report, account?.id ?? null);
      trim.run(Number(lastInsertRowid) - KEPT);
      // No tracker stands behind this service: a report stays here.
      return { tracked: false };
    };

  const storeProductEvent = storeAs("product-event");

  return {
    "GET /health": () => ({ ok: true, service: "corvane" }),
    "POST /v1/consent": storeAs("consent"),
    // These arrive without consent and from incognito chats too, so they are kept without their account.
    "POST /v1/analytics/event": ({ body }) => storeProductEvent({ body }),
    "POST /v1/events/track": storeAs("sign-up"),
    "POST /v1/telemetry/event": storeAs("telemetry"),
    "POST /v1/telemetry/routing": storeAs("routing"),
  };
});
