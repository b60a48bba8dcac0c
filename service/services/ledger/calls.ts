/**
 * The ledger: one row for each call to a model, figures only. Every report and every limit is a query over this
 * table; there are no running totals. Traces and previews lie apart. A row outlasts its account: a report that was
 * handed on must come out the same when it is repeated.
 */
import { randomUUID } from "node:crypto";
import { SECRETS } from "#common/redaction/detectors.ts";
import { CERTAIN_PASSWORDS, LIKELY_PASSWORDS } from "#common/redaction/passwords.ts";
import { isVendorId } from "#common/vendors.ts";
import { migrate } from "#node/database.ts";
import { isPriceKnown } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createAccountRemoval } from "../accountRemoval.ts";
import { createAudit } from "../audit.ts";
import { CUSTOM_DLP_KIND } from "../guardedPseudonyms.ts";

/** US dollars per token of the model that savings are measured against. */
const BASELINE_RATES = { input: 0.000003, output: 0.000015 };
const EXPORT_PAGE = 1_000;

/** The purpose of the calls that a desktop made itself and reported. Nobody but its owner vouches for them. */
export const DESKTOP_PURPOSE = "desktop";
/** The purpose of the calls by which memory reads conversations. */
export const MEMORY_PURPOSE = "memory";

/** Kinds of redactions that count as secrets. All others are personal details. */
const SECRET_KINDS = new Set([
  CUSTOM_DLP_KIND,
  ...[...SECRETS, ...CERTAIN_PASSWORDS, ...LIKELY_PASSWORDS].flatMap(({ id, label }) => [id, label]),
]);

export interface NewCall {
  readonly accountId: string;
  /** What asked: "chat", "research", "agent", "routine", "room", "help" and the like. */
  readonly purpose: string;
  readonly vendor: string;
  readonly modelId: string;
  /** Whose key paid: the account's, its team's or the operator's. */
  readonly keySource: "own" | "team" | "shared";
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly costUsd: number;
  /** The cost is an estimate. Where nobody says so, the tables do. */
  readonly isPriceUnknown?: boolean;
  readonly latencyMs: number;
  readonly status?: "ok" | "error" | "policy-blocked";
  readonly privacyMode?: "smart" | "private" | "incognito";
  /** A call that is booked again under the same id counts once. */
  readonly id?: string;
  readonly at?: number;
  readonly teamId?: string | undefined;
  readonly projectId?: string | undefined;
  readonly conversationId?: string | undefined;
  /** Shared by all calls of one turn or run. */
  readonly turnId?: string | undefined;
  /** How many messages of the conversation stand before the turn. Ratings name a turn by it. */
  readonly turnIndex?: number | undefined;
  readonly workItemId?: string | undefined;
  readonly personaId?: string | undefined;
  readonly taskClass?: string | undefined;
  /** The call's part in its turn: "answer", "synthesizer", "verifier" and the like. */
  readonly role?: string | undefined;
  /** The program that asked with an API key, as its key is labelled. */
  readonly program?: string | undefined;
  /** How many details of each kind were hidden from the vendor. */
  readonly redactions?: Readonly<Record<string, number>> | undefined;
  /** How many pieces of outside content were held back as prompt injections. */
  readonly quarantines?: number | undefined;
  /** Earlier messages that did not have to be sent, and what they would have cost. */
  readonly compacted?: SavedInput | undefined;
  /** Files and passages that stood twice in the request and were sent once. */
  readonly repeated?: SavedInput | undefined;
  /** The part of the input that the vendor read from its own cache, and how much less that cost. */
  readonly fromCache?: SavedInput | undefined;
}

interface SavedInput {
  readonly tokens: number;
  readonly costUsd: number;
}

/** An answer in a conversation, as the chat names it. */
export interface AnswerRef {
  readonly accountId: string;
  readonly conversationId: string;
  readonly turnIndex: number;
  /** Any text that holds the model's id; empty when it is not known. */
  readonly model: string;
}

type CallFigures = Pick<
  NewCall,
  "vendor" | "modelId" | "keySource" | "inputTokens" | "outputTokens" | "costUsd"
>;

export interface Totals {
  readonly calls: number;
  readonly tokens: number;
  readonly costUsd: number;
}

const TABLE = `CREATE TABLE calls (
  key INTEGER PRIMARY KEY, id TEXT NOT NULL, at INTEGER NOT NULL,
  account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
  team_id TEXT, project_id TEXT, conversation_id TEXT, turn_id TEXT, work_item_id TEXT, persona_id TEXT,
  purpose TEXT NOT NULL, task_class TEXT, role TEXT, vendor TEXT NOT NULL, model TEXT NOT NULL,
  key_source TEXT NOT NULL, input_tokens INTEGER NOT NULL, output_tokens INTEGER NOT NULL, cost_usd REAL NOT NULL,
  baseline_cost_usd REAL NOT NULL, latency_ms INTEGER NOT NULL, status TEXT NOT NULL, privacy_mode TEXT NOT NULL,
  redactions TEXT, rating INTEGER, copied INTEGER NOT NULL DEFAULT 0, retried INTEGER NOT NULL DEFAULT 0,
  UNIQUE (account_id, id)
) STRICT;
CREATE INDEX calls_by_account ON calls (account_id, at);
CREATE INDEX calls_by_conversation ON calls (account_id, conversation_id, at) WHERE conversation_id IS NOT NULL;
CREATE INDEX calls_by_team ON calls (team_id, at) WHERE team_id IS NOT NULL;
CREATE INDEX calls_by_project ON calls (project_id, at) WHERE project_id IS NOT NULL`;

const TAKE_OVER_MODEL_CALLS = `CREATE TABLE IF NOT EXISTS model_calls (
  account_id, at, vendor, model, input_tokens, output_tokens, cost_usd, latency_ms
);
INSERT INTO calls (id, at, account_id, purpose, vendor, model, key_source, input_tokens, output_tokens, cost_usd,
  baseline_cost_usd, latency_ms, status, privacy_mode)
SELECT lower(hex(randomblob(16))), at, account_id, 'chat', vendor, model, 'own', input_tokens, output_tokens,
  cost_usd, input_tokens * 0.000003 + output_tokens * 0.000015, latency_ms, 'ok', 'smart' FROM model_calls;
DROP TABLE model_calls`;

const ADD_SAVINGS_AND_PROTECTION = `ALTER TABLE calls ADD COLUMN reuse_kind TEXT;
ALTER TABLE calls ADD COLUMN saved_tokens INTEGER NOT NULL DEFAULT 0;
ALTER TABLE calls ADD COLUMN saved_cost_usd REAL NOT NULL DEFAULT 0;
ALTER TABLE calls ADD COLUMN secret_redactions INTEGER NOT NULL DEFAULT 0;
ALTER TABLE calls ADD COLUMN personal_redactions INTEGER NOT NULL DEFAULT 0;
ALTER TABLE calls ADD COLUMN quarantines INTEGER NOT NULL DEFAULT 0;
CREATE INDEX calls_by_turn ON calls (account_id, turn_id) WHERE turn_id IS NOT NULL`;

const ADD_TURN_INDEX = "ALTER TABLE calls ADD COLUMN turn_index INTEGER";

const ADD_PROGRAM = "ALTER TABLE calls ADD COLUMN program TEXT";

/** What the vendor read from its own cache, at a lower price, and what stood twice in the request and was sent once. */
const ADD_CACHE_AND_REPEATS = `ALTER TABLE calls ADD COLUMN cache_read_tokens INTEGER NOT NULL DEFAULT 0;
ALTER TABLE calls ADD COLUMN cache_saved_usd REAL NOT NULL DEFAULT 0;
ALTER TABLE calls ADD COLUMN repeated_tokens INTEGER NOT NULL DEFAULT 0;
ALTER TABLE calls ADD COLUMN repeated_cost_usd REAL NOT NULL DEFAULT 0`;

/** What such a call has cost stays unknown, also once a later version knows the model's price. */
const ADD_UNKNOWN_PRICES = "ALTER TABLE calls ADD COLUMN is_price_unknown INTEGER NOT NULL DEFAULT 0";

/** For the figures of the whole service. */
const ADD_TIMES = `CREATE INDEX calls_by_time ON calls (at);
CREATE INDEX calls_failed ON calls (at) WHERE status = 'error'`;

/** What stays is what a team's or the service's figures are made of. */
const WITHOUT_PERSON = `conversation_id = NULL, turn_index = NULL, work_item_id = NULL, persona_id = NULL, program = NULL, redactions = NULL`;

/** What a desktop reported of itself is in no other's figures, so it goes. */
const RELEASE_FROM_DELETED_ACCOUNT = `CREATE TRIGGER calls_outlast_accounts BEFORE DELETE ON accounts BEGIN
  DELETE FROM calls WHERE account_id = old.id AND purpose = '${DESKTOP_PURPOSE}';
  INSERT OR IGNORE INTO audit_actors VALUES (old.id, lower(hex(randomblob(16))));
  UPDATE calls SET account_id = (SELECT actor FROM audit_actors WHERE account_id = old.id),
    ${WITHOUT_PERSON}
  WHERE account_id = old.id;
END`;

const countRedactions = (redactions: NewCall["redactions"], isSecret: boolean) =>
  Object.entries(redactions ?? {}).reduce(
    (sum, [kind, count]) => sum + (SECRET_KINDS.has(kind) === isSecret ? count : 0),
    0,
  );

export function createCalls({ db, now, use }: ServiceContext) {
  const audit = use(createAudit);

  /** `account_id` loses its reference: after a deletion it holds the account's pseudonym of the audit log. */
  function letRowsOutlastAccounts(): void {
    const selectSql = db
      .prepare<[string], string>(
        "SELECT sql FROM sqlite_master WHERE tbl_name = 'calls' AND type = ? AND sql NOT NULL",
      )
      .pluck();
    const [table = ""] = selectSql.all("table");
    const indexes = selectSql.all("index");
    const columns = table.slice(table.indexOf("(")).replace(" REFERENCES accounts ON DELETE CASCADE", "");
    db.exec(`CREATE TABLE lasting_calls ${columns};
      INSERT INTO lasting_calls SELECT * FROM calls;
      DROP TABLE calls;
      ALTER TABLE lasting_calls RENAME TO calls`);
    for (const sql of [...indexes, RELEASE_FROM_DELETED_ACCOUNT]) db.exec(sql);
  }

  migrate(db, "calls", [
    TABLE,
    TAKE_OVER_MODEL_CALLS,
    ADD_SAVINGS_AND_PROTECTION,
    ADD_TURN_INDEX,
    ADD_PROGRAM,
    ADD_CACHE_AND_REPEATS,
    letRowsOutlastAccounts,
    ADD_UNKNOWN_PRICES,
    ADD_TIMES,
  ]);
  const bookedListeners: ((call: NewCall) => void)[] = [];
  const insert = db.prepare(
    `INSERT OR IGNORE INTO calls (id, at, account_id, team_id, project_id, conversation_id, turn_id, work_item_id,
       persona_id, purpose, task_class, role, vendor, model, key_source, input_tokens, output_tokens, cost_usd,
       baseline_cost_usd, latency_ms, status, privacy_mode, redactions, saved_tokens, saved_cost_usd,
       secret_redactions, personal_redactions, quarantines, turn_index, program,
       cache_read_tokens, cache_saved_usd, repeated_tokens, repeated_cost_usd, is_price_unknown)
     VALUES ($id, $at, $accountId, $teamId, $projectId, $conversationId, $turnId, $workItemId, $personaId, $purpose,
       $taskClass, $role, $vendor, $modelId, $keySource, $inputTokens, $outputTokens, $costUsd, $baselineCostUsd,
       $latencyMs, $status, $privacyMode, $redactions, $savedTokens, $savedCostUsd,
       $secretRedactions, $personalRedactions, $quarantines, $turnIndex, $program,
       $cacheReadTokens, $cacheSavedUsd, $repeatedTokens, $repeatedCostUsd, $isPriceUnknown)`,
  );
  const selectAccount = db.prepare<[string], number>("SELECT 1 FROM accounts WHERE id = ?").pluck();
  const selectTotals = db.prepare<[string, number], Totals>(
    `SELECT count(*) AS calls, total(input_tokens + output_tokens) AS tokens, total(cost_usd) AS costUsd
     FROM calls WHERE account_id = ? AND at >= ?`,
  );
  const selectTypicalTimes = db.prepare<[string, number], { pin: string; latencyMs: number }>(
    `SELECT vendor || ':' || model AS pin, latency_ms AS latencyMs FROM (
       SELECT vendor, model, latency_ms, count(*) OVER (PARTITION BY vendor, model) AS calls,
         row_number() OVER (PARTITION BY vendor, model ORDER BY latency_ms) AS place
       FROM calls WHERE account_id = ? AND at >= ? AND status = 'ok' AND purpose != '${MEMORY_PURPOSE}')
     WHERE place = (calls + 1) / 2`,
  );
  const selectOfTurn = db.prepare<[string, string], CallFigures>(
    `SELECT vendor, model AS modelId, key_source AS keySource, input_tokens AS inputTokens,
       output_tokens AS outputTokens, cost_usd AS costUsd FROM calls WHERE account_id = ? AND turn_id = ? ORDER BY key`,
  );
  const selectPage = db.prepare<[string, number, number], { key: number; at: number }>(
    `SELECT * FROM calls WHERE account_id = ? AND (at, key) > (?, ?) ORDER BY at, key LIMIT ${EXPORT_PAGE}`,
  );

  /** The call that wrote the answer: the turn's last, unless that one only checked it or another model is named. */
  const ANSWERING_CALL = `SELECT key FROM calls
    WHERE account_id = $accountId AND conversation_id = $conversationId AND turn_index = $turnIndex
      AND status = 'ok' AND role IS NOT 'verifier'
    ORDER BY instr($model, model) > 0 DESC, key DESC LIMIT 1`;
  const selectPayer = db.prepare<
    [AnswerRef],
    { paidBy: NewCall["keySource"]; teamId: string | null; projectId: string | null; modelId: string }
  >(
    `SELECT key_source AS paidBy, team_id AS teamId, project_id AS projectId, model AS modelId FROM calls WHERE key = (${ANSWERING_CALL})`,
  );
  const updateRating = db.prepare(`UPDATE calls SET rating = $rating WHERE key = (${ANSWERING_CALL})`);
  const updateCopied = db.prepare(`UPDATE calls SET copied = 1 WHERE key = (${ANSWERING_CALL})`);
  const updateRetried = db.prepare(`UPDATE calls SET retried = 1 WHERE key = (${ANSWERING_CALL})`);

  function* listAll(accountId: string) {
    for (let last = { at: -1, key: 0 }, isFull = true; isFull; ) {
      const page = selectPage.all(accountId, last.at, last.key);
      yield* page;
      last = page.at(-1) ?? last;
      isFull = page.length === EXPORT_PAGE;
    }
  }
  use(createAccountExport).add((accountId) => ({ calls: listAll(accountId) }));

  const removeReported = db.prepare(
    `DELETE FROM calls WHERE key IN (SELECT key FROM calls WHERE account_id = ? AND purpose = '${DESKTOP_PURPOSE}' LIMIT ?)`,
  );
  const release = db.prepare(
    `UPDATE calls SET account_id = ?, ${WITHOUT_PERSON}
     WHERE key IN (SELECT key FROM calls WHERE account_id = ? LIMIT ?)`,
  );
  // What is left when the account itself goes is released by the trigger on its table.
  const { addRelease } = use(createAccountRemoval);
  addRelease((accountId, rows) => removeReported.run(accountId, rows).changes);
  addRelease((accountId, rows) => release.run(audit.actorOf(accountId), accountId, rows).changes);

  /** What is left of a call whose account was deleted while it ran. */
  const withoutPerson = ({
    conversationId: _1,
    turnIndex: _2,
    workItemId: _3,
    personaId: _4,
    program: _5,
    ...call
  }: NewCall): NewCall => ({ ...call, accountId: randomUUID() });

  return {
    /** Returns the call's id. Of several that one account has paid for, the budgets need to hear of the last alone. */
    book(given: NewCall, isLast = true): string {
      const hasAccount = selectAccount.get(given.accountId) !== undefined;
      const call = hasAccount ? given : withoutPerson(given);
      const id = call.id ?? randomUUID();
      insert.run({
        ...call,
        id,
        at: call.at ?? now(),
        teamId: call.teamId ?? null,
        projectId: call.projectId ?? null,
        conversationId: call.conversationId ?? null,
        turnId: call.turnId ?? null,
        turnIndex: call.turnIndex ?? null,
        workItemId: call.workItemId ?? null,
        personaId: call.personaId ?? null,
        taskClass: call.taskClass ?? null,
        role: call.role ?? null,
        baselineCostUsd: call.inputTokens * BASELINE_RATES.input + call.outputTokens * BASELINE_RATES.output,
        latencyMs: Math.round(call.latencyMs),
        status: call.status ?? "ok",
        privacyMode: call.privacyMode ?? "smart",
        redactions: call.redactions && hasAccount ? JSON.stringify(call.redactions) : null,
        savedTokens: Math.round(call.compacted?.tokens ?? 0),
        savedCostUsd: call.compacted?.costUsd ?? 0,
        cacheReadTokens: call.fromCache?.tokens ?? 0,
        cacheSavedUsd: call.fromCache?.costUsd ?? 0,
        repeatedTokens: Math.round(call.repeated?.tokens ?? 0),
        repeatedCostUsd: call.repeated?.costUsd ?? 0,
        secretRedactions: countRedactions(call.redactions, true),
        personalRedactions: countRedactions(call.redactions, false),
        quarantines: call.quarantines ?? 0,
        program: call.program ?? null,
        isPriceUnknown: Number(
          call.isPriceUnknown ??
            (call.inputTokens + call.outputTokens > 0 &&
              isVendorId(call.vendor) &&
              !isPriceKnown({ vendor: call.vendor, modelId: call.modelId })),
        ),
      });
      if (hasAccount && isLast) for (const listener of bookedListeners) listener(call);
      return id;
    },

    onBooked: (listener: (call: NewCall) => void) => void bookedListeners.push(listener),
    /** Whose key paid for the answer, in which team's and project's costs it counts, and the model. */
    findPayer: (answer: AnswerRef) => selectPayer.get(answer),
    /** From 1 to 5; a second rating replaces the first. */
    rate: (answer: AnswerRef, rating: number): void => void updateRating.run({ ...answer, rating }),
    markCopied: (answer: AnswerRef): void => void updateCopied.run(answer),
    markRetried: (answer: AnswerRef): void => void updateRetried.run(answer),

    /** The calls of one turn or run, in their order. */
    listOfTurn: (accountId: string, turnId: string) => selectOfTurn.all(accountId, turnId),
    /** The median time of the account's answers from each model, by "vendor:model". */
    typicalTimes: (accountId: string, since: number): ReadonlyMap<string, number> =>
      new Map(selectTypicalTimes.all(accountId, since).map(({ pin, latencyMs }) => [pin, latencyMs])),
    sumSince: (accountId: string, since: number) => selectTotals.get(accountId, since) as Totals,
  };
}
