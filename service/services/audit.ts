/**
 * The audit log: an append-only chain in which each entry's hash covers the one before it. It holds no content, and
 * names an account only by a random pseudonym, so deleting the account breaks nothing and leaves nothing personal.
 */

import { createHash, randomUUID } from "node:crypto";
import { setImmediate as pause } from "node:timers/promises";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { toJsonLines } from "../files.ts";
import { createAccountExport } from "./accountExport.ts";

/** Stands as `prev_hash` in the first entry. */
const GENESIS_HASH = "0".repeat(64);

export interface NewAuditEvent {
  readonly accountId: string;
  readonly kind: "model_call" | "tool_call" | "admin_change" | "data_access" | "flagged_event";
  readonly status?: "ok" | "error" | "policy-blocked" | "truncated";
  /** The tool that ran, the setting that changed, or the severity of a flag. Never a value. */
  readonly action?: string;
  readonly vendor?: string;
  readonly modelId?: string;
  readonly callType?: "managed" | "byok";
  readonly tokensIn?: number;
  readonly tokensOut?: number;
  readonly privacyMode?: string;
  /** The program that called, in its user's words. Only its owner sees it: it stands beside the chain, and goes with the account. */
  readonly program?: string;
}

/** What an entry's hash covers, in this order. */
const HASHED_FIELDS = [
  "id",
  "occurred_at",
  "actor",
  "kind",
  "action",
  "vendor",
  "model_id",
  "call_type",
  "tokens_in",
  "tokens_out",
  "status",
  "privacy_mode",
  "prev_hash",
] as const;

interface HashedEntry {
  id: number;
  occurred_at: string;
  actor: string;
  kind: NewAuditEvent["kind"];
  action: string | null;
  vendor: string | null;
  model_id: string | null;
  call_type: string | null;
  tokens_in: number | null;
  tokens_out: number | null;
  status: string;
  privacy_mode: string | null;
  prev_hash: string;
}
export type AuditEntry = HashedEntry & { readonly hash: string };

const FILTERS = {
  actor: "actor = $actor",
  kind: "kind = $kind",
  vendor: "vendor = $vendor",
  call_type: "call_type = $call_type",
  status: "status = $status",
  after: "occurred_at >= $after",
  before: "occurred_at <= $before",
  notInPrivacyMode: "privacy_mode IS NOT $notInPrivacyMode",
  /** For what lies beyond a page, whatever was added meanwhile. */
  beforeId: "id < $beforeId",
};

/** Times are written as `toISOString` writes them. */
export type AuditQuery = {
  readonly [Name in keyof typeof FILTERS]?: (Name extends "beforeId" ? number : string) | undefined;
} & {
  readonly limit?: number;
  readonly offset?: number;
};

const conditionOf = (query: AuditQuery): string =>
  [
    "TRUE",
    ...Object.entries(FILTERS).flatMap(([name, sql]) => (query[name as keyof AuditQuery] ? sql : [])),
  ].join(" AND ");

/** Long walks over the log hold the service's thread no longer than these take. */
const READ_AT_ONCE = 1_000;

export interface ChainCheck {
  readonly isIntact: boolean;
  readonly count: number;
  /** The hash of the chain's last entry. */
  readonly root: string;
  /** Of the file that an export with the given filters would be. */
  readonly exportHash: string;
}

/** SHA-256 of the entry's JSON without `hash`, so that a reader of the exported file can repeat it. */
const hashEntry = (entry: HashedEntry) =>
  createHash("sha256")
    .update(JSON.stringify(entry, [...HASHED_FIELDS]))
    .digest("hex");

export function createAudit({ db, now, use }: ServiceContext) {
  migrate(db, "audit", [
    `CREATE TABLE audit_events (
      id INTEGER PRIMARY KEY, occurred_at TEXT NOT NULL, actor TEXT NOT NULL, kind TEXT NOT NULL, action TEXT,
      vendor TEXT, model_id TEXT, call_type TEXT, tokens_in INTEGER, tokens_out INTEGER, status TEXT NOT NULL,
      privacy_mode TEXT, prev_hash TEXT NOT NULL, hash TEXT NOT NULL
    ) STRICT;
    CREATE INDEX audit_events_by_actor ON audit_events (actor, kind, id);
    CREATE TABLE audit_actors (
      account_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, actor TEXT NOT NULL
    ) STRICT`,
    `CREATE TABLE audit_programs (
      event_id INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, program TEXT NOT NULL
    ) STRICT;
    CREATE INDEX audit_programs_by_account ON audit_programs (account_id)`,
    "CREATE INDEX audit_events_by_time ON audit_events (kind, occurred_at)",
  ]);
  const insert = db.prepare(
    `INSERT INTO audit_events (${HASHED_FIELDS}, hash) VALUES (${HASHED_FIELDS.map((field) => `$${field}`)}, $hash)`,
  );
  const selectLastTime = db
    .prepare<[string, string, string], string>(
      "SELECT occurred_at FROM audit_events WHERE actor = ? AND kind = ? AND action = ? ORDER BY id DESC LIMIT 1",
    )
    .pluck();
  const selectLast = db.prepare<[], { id: number; hash: string }>(
    "SELECT id, hash FROM audit_events ORDER BY id DESC LIMIT 1",
  );
  const selectActor = db
    .prepare<[string], string>("SELECT actor FROM audit_actors WHERE account_id = ?")
    .pluck();
  const selectAccount = db.prepare<[string], number>("SELECT 1 FROM accounts WHERE id = ?").pluck();
  const isAccount = (id: string) => selectAccount.get(id) !== undefined;
  // The account may be gone by the time its last call ends.
  const insertActor = db.prepare("INSERT INTO audit_actors SELECT id, ? FROM accounts WHERE id = ?");

  const insertProgram = db.prepare("INSERT INTO audit_programs VALUES (?, ?, ?)");
  const selectPrograms = db.prepare<[string], { event_id: number; program: string }>(
    "SELECT event_id, program FROM audit_programs WHERE account_id = ?",
  );
  const selectProgramsOf = db.prepare<[string, string], { event_id: number; program: string }>(
    `SELECT event_id, program FROM json_each(?) AS wanted CROSS JOIN audit_programs ON event_id = wanted.value
     WHERE account_id = ?`,
  );

  const selectPage = db.prepare<[string, number], AuditEntry>(
    "SELECT * FROM audit_events WHERE actor = ? AND id > ? ORDER BY id LIMIT 5000",
  );
  function* exportOf(accountId: string) {
    const actor = selectActor.get(accountId) ?? "";
    for (
      let page = selectPage.all(actor, 0);
      page.length > 0;
      page = selectPage.all(actor, page.at(-1)?.id ?? 0)
    )
      yield* page;
  }
  use(createAccountExport).add((accountId) => ({
    audit_events: exportOf(accountId),
    audit_programs: selectPrograms.all(accountId),
  }));

  const list = (query: AuditQuery): AuditEntry[] =>
    db
      .prepare<[object], AuditEntry>(
        `SELECT * FROM audit_events WHERE ${conditionOf(query)} ORDER BY id DESC LIMIT $limit OFFSET $offset`,
      )
      .all({ limit: -1, offset: 0, ...query });

  function ensureActor(accountId: string): string {
    const known = selectActor.get(accountId);
    if (known) return known;
    const actor = randomUUID();
    insertActor.run(actor, accountId);
    return actor;
  }

  return {
    append(event: NewAuditEvent): void {
      const last = selectLast.get();
      const entry: HashedEntry = {
        id: (last?.id ?? 0) + 1,
        occurred_at: new Date(now()).toISOString(),
        actor: ensureActor(event.accountId),
        kind: event.kind,
        action: event.action ?? null,
        vendor: event.vendor ?? null,
        model_id: event.modelId ?? null,
        call_type: event.callType ?? null,
        tokens_in: event.tokensIn ?? null,
        tokens_out: event.tokensOut ?? null,
        status: event.status ?? "ok",
        privacy_mode: event.privacyMode ?? null,
        prev_hash: last?.hash ?? GENESIS_HASH,
      };
      insert.run({ ...entry, hash: hashEntry(entry) });
      if (event.program) insertProgram.run(entry.id, event.accountId, event.program);
    },

    /** When the account last caused an entry of this kind and action. */
    findLastTime(accountId: string, kind: NewAuditEvent["kind"], action: string): number | undefined {
      const time = selectLastTime.get(selectActor.get(accountId) ?? "", kind, action);
      return time === undefined ? undefined : Date.parse(time);
    },

    /**
     * For a row of the ledger, which names a deleted account by its pseudonym already. An account that has no entry yet
     * gets its pseudonym now.
     */
    actorOf: (owner: string): string => (isAccount(owner) ? ensureActor(owner) : owner),
    /** The pseudonym under which an account stands in the log. */
    findActor: (accountId: string): string | undefined => selectActor.get(accountId),

    /** By the ids of the entries that they caused, of which there can be a million. */
    programsOf: (accountId: string, ids: readonly number[]): ReadonlyMap<number, string> =>
      new Map(
        selectProgramsOf
          .all(JSON.stringify(ids), accountId)
          .map(({ event_id, program }) => [event_id, program]),
      ),

    /** The newest first. */
    list,
    /** The newest entries as JSON lines, the oldest of them first. Others are answered between the pieces. */
    async writeLines(query: AuditQuery, limit: number): Promise<string> {
      const pieces: string[] = [];
      for (let [beforeId, left] = [query.beforeId, limit]; left > 0; ) {
        const entries = list({ ...query, beforeId, limit: Math.min(left, READ_AT_ONCE) });
        if (entries.length === 0) break;
        beforeId = entries.at(-1)?.id;
        left -= entries.length;
        pieces.unshift(toJsonLines(entries.reverse()));
        await pause();
      }
      return pieces.join("");
    },
    count: (query: AuditQuery): number =>
      db
        .prepare<[object], number>(`SELECT count(*) FROM audit_events WHERE ${conditionOf(query)}`)
        .pluck()
        .get(query) ?? 0,

    /** Walks the whole chain, and answers others between its pieces. */
    async verify(exported: AuditQuery): Promise<ChainCheck> {
      const selectPiece = db.prepare<[object], AuditEntry & { isExported: 0 | 1 }>(
        `SELECT *, ${conditionOf(exported)} AS isExported FROM audit_events
         WHERE id > $lastId ORDER BY id LIMIT ${READ_AT_ONCE}`,
      );
      const exportHash = createHash("sha256");
      let [isIntact, count, root] = [true, 0, GENESIS_HASH];
      for (let lastId = 0, isFull = true; isFull; await pause()) {
        const piece = selectPiece.all({ ...exported, lastId });
        for (const { isExported, ...entry } of piece) {
          isIntact &&= entry.prev_hash === root && entry.hash === hashEntry(entry);
          root = entry.hash;
          if (isExported) exportHash.update(toJsonLines([entry]));
        }
        count += piece.length;
        lastId = piece.at(-1)?.id ?? lastId;
        isFull = piece.length === READ_AT_ONCE;
      }
      return { isIntact, count, root, exportHash: exportHash.digest("hex") };
    },
  };
}
