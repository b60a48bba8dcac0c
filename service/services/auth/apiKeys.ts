/**
 * The programs that act for an account: by a key that the user has made, or let in at the sign-in for programs. Each is
 * a session of its own kind, so its tokens are stored as hashes, end at their time, and go when a password reset ends
 * all sessions.
 */
import type { MemoryRight } from "#common/api/mcp.ts";
import type { ApplicationApiKey, ModeScope } from "#common/api/settings/apiKeys.ts";
import { DAY_MS } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { forbidden, notFound } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createPreferences } from "../preferences.ts";
import {
  APPLICATION_KEY_PREFIX,
  createSessions,
  type Grant,
  isApplicationKey,
  type Session,
} from "./sessions.ts";
import { newToken } from "./tokens.ts";

/**
 * A row of application_keys joined with last_seen_at, which lives in the sessions table. Reads
 * therefore go through SELECT below, and a key without its session is not found.
 */
interface Row {
  readonly id: string;
  readonly label: string | null;
  readonly mode_scope: ModeScope;
  readonly created_at: number;
  readonly expires_at: number | null;
  readonly last_seen_at: number;
  /**
   * One or more words with a single space between them. toKey and findProgram split at that space,
   * so a scope must not contain one.
   */
  readonly scopes: string;
  /**
   * Null for a key that the user made, set for a program that was let in.
   */
  readonly client_id: string | null;
}

interface NewKey {
  readonly label?: string | undefined;
  readonly mode_scope: ModeScope;
  /**
   * Left out, the key has no end. Zero is not the same: it gives an end at the moment of creation.
   */
  readonly expires_in_days?: number | undefined;
}

/** Stands for every endpoint that admits API keys. */
const FULL_SCOPE = "api";

export interface ProgramGrant {
  readonly clientId: string;
  readonly name: string;
  readonly rights: readonly MemoryRight[];
}

export interface Program {
  readonly name: string;
  readonly clientId: string | null;
  readonly scopes: readonly string[];
  may(right: MemoryRight): boolean;
}

const toKey = (row: Row): ApplicationApiKey => ({
  id: row.id,
  label: row.label,
  mode_scope: row.mode_scope,
  created_at: isoDate(row.created_at),
  expires_at: row.expires_at === null ? null : isoDate(row.expires_at),
  scopes: row.scopes.split(" "),
  // A session counts as seen when it begins.
  last_used_at: row.last_seen_at > row.created_at ? isoDate(row.last_seen_at) : null,
});

export function createApiKeys({ db, now, use }: ServiceContext) {
  const [sessions, preferences] = [use(createSessions), use(createPreferences)];
  // A key has the id of its session, so the session must exist before the row is inserted, and
  // deleting the session's row takes the key along. The second step gives existing rows the full
  // scope, so they keep their reach. The constant's text ends up in stored rows: changing it would
  // leave them with a scope that may() no longer recognises.
  migrate(db, "application-keys", [
    `CREATE TABLE application_keys (
      id TEXT PRIMARY KEY REFERENCES sessions ON DELETE CASCADE,
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, label TEXT, mode_scope TEXT NOT NULL,
      created_at INTEGER NOT NULL, expires_at INTEGER
    ) STRICT;
    CREATE INDEX application_keys_by_account ON application_keys (account_id)`,
    `ALTER TABLE application_keys ADD COLUMN scopes TEXT NOT NULL DEFAULT '${FULL_SCOPE}';
    ALTER TABLE application_keys ADD COLUMN client_id TEXT`,
  ]);
  const insert = db.prepare(
    `INSERT INTO application_keys (id, account_id, label, mode_scope, created_at, expires_at, scopes, client_id)
     VALUES ($id, $accountId, $label, $mode_scope, $created_at, $expires_at, $scopes, $client_id)`,
  );
  // Ends in an open condition, so that each statement can add to it. The account is part of it,
  // which keeps one account's keys out of another's reach.
  const SELECT = `SELECT application_keys.*, last_seen_at FROM application_keys JOIN sessions USING (id)
    WHERE application_keys.account_id = ?`;
  const selectAll = db.prepare<[string], Row>(`${SELECT} ORDER BY application_keys.rowid DESC`);
  const selectOne = db.prepare<[string, string], Row>(`${SELECT} AND id = ?`);

  const list = (accountId: string) => selectAll.all(accountId).map(toKey);
  const isAdvanced = (accountId: string) => preferences.getAppPrefs(accountId).user_mode === "advanced";
  use(createAccountExport).add((accountId) => ({ application_keys: list(accountId) }));

  // In one transaction, so no session is left without its key when the insert fails. The advanced
  // setting is checked here and again in isSimple, because the user can turn it off later.
  const create = db.transaction((accountId: string, { label, mode_scope, expires_in_days: days }: NewKey) => {
    if (mode_scope === "advanced" && !isAdvanced(accountId))
      throw forbidden("Turn on “Advanced features” in your profile to make an advanced key.");
    const key = `${APPLICATION_KEY_PREFIX}${newToken()}`;
    // With 30 days, the end is now plus 30 times DAY_MS.
    const expires_at = days === undefined ? null : now() + days * DAY_MS;
    const id = sessions.startForKey(accountId, key, expires_at);
    const row: Row = {
      ...{ id, label: label || null, mode_scope, created_at: now(), expires_at, last_seen_at: now() },
      ...{ scopes: FULL_SCOPE, client_id: null },
    };
    insert.run({ ...row, accountId });
    // The key itself is handed out here and nowhere else: the row does not hold it, so neither the
    // list nor the export can show it.
    return { ...toKey(row), key };
  });

  // Stores the rights as scopes, without the full one, and returns what the session gave except
  // its id. The mode is simple, so isSimple ignores advanced parameters if the session counts as
  // an application key.
  const letIn = db.transaction((accountId: string, program: ProgramGrant) => {
    const { id, ...tokens } = sessions.startForProgram(accountId);
    insert.run({
      id,
      accountId,
      label: program.name,
      mode_scope: "simple",
      created_at: now(),
      expires_at: null,
      scopes: program.rights.join(" "),
      client_id: program.clientId,
    });
    return tokens;
  });

  return {
    list,
    letIn: (accountId: string, program: ProgramGrant): Grant => letIn(accountId, program),

    /** The program behind a session. Undefined for the user's own browsers and desktops. */
    findProgram(session: Session): Program | undefined {
      const row = selectOne.get(session.account_id, session.id);
      if (!row) return undefined;
      const scopes = row.scopes.split(" ");
      return {
        name: row.label ?? "A program without a name",
        clientId: row.client_id,
        scopes,
        // Compares whole words: a program let in with two rights may do those two, while a key
        // with the full scope may do everything asked here.
        may: (right) => scopes.includes(FULL_SCOPE) || scopes.includes(right),
      };
    },
    create: (accountId: string, wanted: NewKey) => create(accountId, wanted),

    revoke(accountId: string, id: string): void {
      // Finds only keys of this account, so neither a foreign key nor the id of an ordinary
      // browser session can be ended this way.
      if (!selectOne.get(accountId, id)) throw notFound("That key no longer exists.");
      sessions.end(accountId, id);
    },

    /** Whether the caller is a key whose advanced parameters are ignored. No key is more advanced than its account. */
    isSimple: (session: Session): boolean =>
      isApplicationKey(session) &&
      (selectOne.get(session.account_id, session.id)?.mode_scope === "simple" ||
        !isAdvanced(session.account_id)),
  };
}
