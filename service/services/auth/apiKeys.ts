/**
 * Keys with which programs act as an account. Each is a session of its own kind, so it is stored as a hash, ends at
 * its time, and goes when a password reset ends all sessions.
 */
import type { ApplicationApiKey, ModeScope } from "#common/api/settings/apiKeys.ts";
import { DAY_MS } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { forbidden, notFound } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createPreferences } from "../preferences.ts";
import { APPLICATION_KEY_PREFIX, createSessions, isApplicationKey, type Session } from "./sessions.ts";
import { newToken } from "./tokens.ts";

interface Row {
  readonly id: string;
  readonly label: string | null;
  readonly mode_scope: ModeScope;
  readonly created_at: number;
  readonly expires_at: number | null;
}

interface NewKey {
  readonly label?: string | undefined;
  readonly mode_scope: ModeScope;
  readonly expires_in_days?: number | undefined;
}

const toKey = ({ id, label, mode_scope, created_at, expires_at }: Row): ApplicationApiKey => ({
  id,
  label,
  mode_scope,
  created_at: isoDate(created_at),
  expires_at: expires_at === null ? null : isoDate(expires_at),
  scopes: ["api"],
});

export function createApiKeys({ db, now, use }: ServiceContext) {
  const [sessions, preferences] = [use(createSessions), use(createPreferences)];
  migrate(db, "application-keys", [
    `CREATE TABLE application_keys (
      id TEXT PRIMARY KEY REFERENCES sessions ON DELETE CASCADE,
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, label TEXT, mode_scope TEXT NOT NULL,
      created_at INTEGER NOT NULL, expires_at INTEGER
    ) STRICT;
    CREATE INDEX application_keys_by_account ON application_keys (account_id)`,
  ]);
  const insert = db.prepare(
    "INSERT INTO application_keys VALUES ($id, $accountId, $label, $mode_scope, $created_at, $expires_at)",
  );
  const selectAll = db.prepare<[string], Row>(
    "SELECT * FROM application_keys WHERE account_id = ? ORDER BY rowid DESC",
  );
  const selectOne = db.prepare<[string, string], Row>(
    "SELECT * FROM application_keys WHERE account_id = ? AND id = ?",
  );

  const list = (accountId: string) => selectAll.all(accountId).map(toKey);
  const isAdvanced = (accountId: string) => preferences.getAppPrefs(accountId).user_mode === "advanced";
  use(createAccountExport).add((accountId) => ({ application_keys: list(accountId) }));

  const create = db.transaction((accountId: string, { label, mode_scope, expires_in_days: days }: NewKey) => {
    if (mode_scope === "advanced" && !isAdvanced(accountId))
      throw forbidden("Turn on Advanced mode in your profile to make an advanced key.");
    const key = `${APPLICATION_KEY_PREFIX}${newToken()}`;
    const expires_at = days === undefined ? null : now() + days * DAY_MS;
    const id = sessions.startForKey(accountId, key, expires_at);
    const row = { id, label: label || null, mode_scope, created_at: now(), expires_at };
    insert.run({ ...row, accountId });
    return { ...toKey(row), key };
  });

  return {
    list,
    create: (accountId: string, wanted: NewKey) => create(accountId, wanted),

    revoke(accountId: string, id: string): void {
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
