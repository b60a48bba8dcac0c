/**
 * The calls to models that the account's totals lack, figures only. A call with a `privacy_mode` waits to be
 * reported, and is removed then; one without stays on this computer.
 */
import { randomUUID } from "node:crypto";
import type { ReportedCall, VendorSpending } from "#common/api/usage/desktop.ts";
import { MAX_REPORTED } from "#common/usage.ts";
import { type Database, migrate } from "#node/database.ts";
import type { AnsweredCall } from "#node/models/askModels.ts";

const TABLE = `CREATE TABLE IF NOT EXISTS model_calls (
  at INTEGER NOT NULL, vendor TEXT NOT NULL, model TEXT NOT NULL,
  input_tokens INTEGER NOT NULL, output_tokens INTEGER NOT NULL, cost_usd REAL NOT NULL, latency_ms INTEGER NOT NULL
) STRICT; CREATE INDEX IF NOT EXISTS model_calls_by_time ON model_calls (at)`;

const ADD_REPORTING = `ALTER TABLE model_calls ADD COLUMN id TEXT;
ALTER TABLE model_calls ADD COLUMN turn_id TEXT;
ALTER TABLE model_calls ADD COLUMN privacy_mode TEXT;
CREATE INDEX model_calls_waiting ON model_calls (at) WHERE privacy_mode NOT NULL`;

/** Two people may use one computer. A call without an owner belongs to the computer. */
const ADD_OWNER = "ALTER TABLE model_calls ADD COLUMN owner TEXT";
const SIGNED_IN = "(SELECT owner FROM signed_in_account)";

export type ReportedTurn = Pick<ReportedCall, "turn_id" | "privacy_mode">;

export function createUnsentCalls(db: Database) {
  migrate(db, "model-calls", [TABLE, ADD_REPORTING, ADD_OWNER]);
  const insert = db.prepare(
    `INSERT INTO model_calls VALUES ($at, $vendor, $modelId, $inputTokens, $outputTokens, $costUsd, $latencyMs,
       $id, $turn_id, $privacy_mode, ${SIGNED_IN})`,
  );
  const selectSame = db.prepare("SELECT 1 FROM model_calls WHERE at = ? AND model = ? AND latency_ms = ?");
  // Cut to what the service takes: one absurd count from a vendor must not hold back all later calls.
  const selectWaiting = db.prepare<[object], ReportedCall>(
    `SELECT id, turn_id, privacy_mode, at, vendor, substr(model, 1, 256) AS model,
       max(0, min(input_tokens, $tokens)) AS input_tokens, max(0, min(output_tokens, $tokens)) AS output_tokens,
       max(0, min(cost_usd, $costUsd)) AS cost_usd, min(latency_ms, $latencyMs) AS latency_ms
     FROM model_calls WHERE privacy_mode NOT NULL ORDER BY at LIMIT $calls`,
  );
  const deleteReported = db.prepare(
    "DELETE FROM model_calls WHERE privacy_mode NOT NULL AND id IN (SELECT value FROM json_each(?))",
  );
  const updateToLocal = db.prepare("UPDATE model_calls SET privacy_mode = NULL WHERE privacy_mode NOT NULL");
  const selectSpending = db.prepare<[number], VendorSpending>(
    `SELECT vendor, 'own' AS key_source, count(*) AS calls, count(*) AS answered, total(input_tokens) AS tokens_in,
       total(output_tokens) AS tokens_out, total(cost_usd) AS cost_usd, total(latency_ms) AS latency_ms
     FROM model_calls WHERE at >= ? AND coalesce(owner = ${SIGNED_IN}, true) GROUP BY vendor`,
  );

  return {
    add: (call: AnsweredCall, at: number, turn?: ReportedTurn): void =>
      void insert.run({ ...call, at, id: randomUUID(), turn_id: null, privacy_mode: null, ...turn }),
    has: ({ modelId, latencyMs }: AnsweredCall, at: number): boolean =>
      selectSame.get(at, modelId, latencyMs) !== undefined,
    /** The oldest first, as many as one report takes. */
    listWaiting: () => selectWaiting.all(MAX_REPORTED),
    removeReported: (calls: readonly ReportedCall[]): void =>
      void deleteReported.run(JSON.stringify(calls.map(({ id }) => id))),
    /** No other account may get the calls that waited for the one that was left. */
    keepWaitingHere: (): void => void updateToLocal.run(),
    sumByVendor: (since: number) => selectSpending.all(since),
  };
}
