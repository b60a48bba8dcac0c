/** What the clients report about themselves: consent to cookies, how things went, and bugs. */
import { Hono } from "hono";
import { cutText } from "../../../common/normalise.ts";
import { bodyOf, type CreateFamily } from "../family.ts";

const KEPT = 10_000;
const LONGEST = 64 * 1_024;

/** All of it also comes from visitors who are not signed in. */
const REPORTS = {
  "/v1/consent": "consent",
  "/v1/analytics/event": "product-event",
  "/v1/events/track": "sign-up",
  "/v1/telemetry/event": "telemetry",
  "/v1/feedback/bug": "bug",
} as const;

const createMeasurementRoutes: CreateFamily = ({ db, signIn, now }) => {
  db.exec(`CREATE TABLE IF NOT EXISTS reports (
    key INTEGER PRIMARY KEY, kind TEXT NOT NULL, at INTEGER NOT NULL, report TEXT NOT NULL,
    account_id TEXT REFERENCES accounts ON DELETE CASCADE
  ) STRICT`);
  const insert = db.prepare("INSERT INTO reports (kind, at, report, account_id) VALUES (?, ?, ?, ?)");
  const trim = db.prepare("DELETE FROM reports WHERE key <= ?");
  const open = new Hono();

  open.get("/health", (c) => c.json({ ok: true }));

  for (const [path, kind] of Object.entries(REPORTS))
    open.post(path, async (c) => {
      const report = cutText(JSON.stringify(await bodyOf(c)), LONGEST);
      const accountId = signIn.sessionOf(c)?.account_id ?? null;
      const { lastInsertRowid } = insert.run(kind, now(), report, accountId);
      trim.run(Number(lastInsertRowid) - KEPT);
      // No tracker stands behind this service: a bug report stays here.
      return c.json({ tracked: false });
    });

  return {
    open,
    exportOf: ({ id }) => ({
      reports: db.prepare("SELECT kind, at, report FROM reports WHERE account_id = ?").all(id),
    }),
  };
};
export default createMeasurementRoutes;
