/** What the clients report about themselves: consent to cookies, and how things went. */

import { telemetryApi } from "#common/api/telemetry.ts";
import { migrate } from "#node/database.ts";
import { defineRoutes } from "../../routes.ts";
import { createAccountExport, createRowReader } from "../../services/accountExport.ts";
import { createLearning } from "../../services/ledger/learning.ts";

const KEPT = 10_000;
/** An account changes its mind about cookies now and then. All visitors together have as many as there are reports. */
const KEPT_CONSENTS = 100;
/** Anybody can send it, without end. */
const LONGEST = 2 * 1_024;

export default defineRoutes(telemetryApi, ({ db, now, use }) => {
  migrate(db, "reports", [
    `CREATE TABLE IF NOT EXISTS reports (
    key INTEGER PRIMARY KEY, kind TEXT NOT NULL, at INTEGER NOT NULL, report TEXT NOT NULL,
    account_id TEXT REFERENCES accounts ON DELETE CASCADE
  ) STRICT`,
    // What strangers report must not push out who has agreed to what.
    `CREATE TABLE consents (
      key INTEGER PRIMARY KEY, at INTEGER NOT NULL, consent TEXT NOT NULL,
      account_id TEXT REFERENCES accounts ON DELETE CASCADE
    ) STRICT;
    CREATE INDEX consents_by_account ON consents (account_id, key);
    INSERT INTO consents (at, consent, account_id)
      SELECT at, report, account_id FROM reports WHERE kind = 'consent' ORDER BY key;
    DELETE FROM reports WHERE kind = 'consent'`,
  ]);
  const insert = db.prepare("INSERT INTO reports (kind, at, report, account_id) VALUES (?, ?, ?, ?)");
  const trim = db.prepare("DELETE FROM reports WHERE key <= ?");
  const insertConsent = db.prepare("INSERT INTO consents (at, consent, account_id) VALUES (?, ?, ?)");
  const trimConsents = db.prepare(
    `DELETE FROM consents WHERE account_id IS $accountId AND key <= (
       SELECT key FROM consents WHERE account_id IS $accountId ORDER BY key DESC LIMIT 1 OFFSET $kept
     )`,
  );
  const readReports = createRowReader(db, "reports", "kind, at, report");
  use(createAccountExport).add((accountId) => ({
    reports: readReports(accountId),
    consents: db.prepare("SELECT at, consent FROM consents WHERE account_id = ?").all(accountId),
  }));

  const removeRouting = db.prepare("DELETE FROM reports WHERE account_id = ? AND kind = 'routing'");
  use(createLearning).onForgetAll((accountId) => removeRouting.run(accountId));

  interface Report {
    readonly account?: { readonly id: string };
    readonly body: object;
  }
  const write = ({ body }: Pick<Report, "body">) => JSON.stringify(body).slice(0, LONGEST);

  const storeAs =
    (kind: string) =>
    ({ account, body }: Report) => {
      const report = write({ body });
      const { lastInsertRowid } = insert.run(kind, now(), report, account?.id ?? null);
      trim.run(Number(lastInsertRowid) - KEPT);
      // No tracker stands behind this service: a report stays here.
      return { tracked: false };
    };

  const storeProductEvent = storeAs("product-event");

  return {
    "GET /health": () => ({ ok: true, service: "corvane" }),
    "POST /v1/consent": ({ account, body }) => {
      const accountId = account?.id ?? null;
      insertConsent.run(now(), write({ body }), accountId);
      trimConsents.run({ accountId, kept: account ? KEPT_CONSENTS : KEPT });
      return { tracked: false };
    },
    // These arrive without consent and from incognito chats too, so they are kept without their account.
    "POST /v1/analytics/event": ({ body }) => storeProductEvent({ body }),
    "POST /v1/events/track": storeAs("sign-up"),
    "POST /v1/telemetry/event": storeAs("telemetry"),
    "POST /v1/telemetry/routing": storeAs("routing"),
  };
});
