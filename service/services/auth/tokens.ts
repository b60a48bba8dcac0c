/** Secrets that the service hands out and recognises later without keeping them. */
import { randomBytes } from "node:crypto";
import { DAY_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ServiceContext } from "../../context.ts";
import { createDiskReserve } from "../diskReserve.ts";

export const newToken = (): string => randomBytes(32).toString("base64url");
export const hashToken = (token: string): string => sha256Hex(token);

/** Of one account. The oldest make room for new ones. */
const MOST_OF_KIND = 2_000;

export type TokenKind =
  | "verify-email"
  | "registration"
  | "password-reset"
  | "magic-login"
  | "parental-consent"
  | "space-invite"
  | "whiteboard-invite"
  | "sso-request"
  | "sso-answer"
  | "expense"
  | "oauth-state"
  | "oauth-second-factor"
  | "program-code"
  | "telegram-link";

export function createOneTimeTokens({ db, now, use }: ServiceContext) {
  // Most of them let somebody in.
  const reserve = use(createDiskReserve);
  migrate(db, "one-time-tokens", [
    `CREATE TABLE IF NOT EXISTS one_time_tokens (
    hash TEXT PRIMARY KEY, kind TEXT NOT NULL, data TEXT NOT NULL, expires_at INTEGER NOT NULL,
    account_id TEXT REFERENCES accounts ON DELETE CASCADE
  ) STRICT`,
    "CREATE INDEX one_time_tokens_by_end ON one_time_tokens (expires_at)",
    "CREATE INDEX one_time_tokens_by_account ON one_time_tokens (account_id, kind)",
  ]);
  const insert = db.prepare("INSERT INTO one_time_tokens VALUES (?, ?, ?, ?, ?)");
  const find = db.prepare<[string, string], { data: string; expires_at: number }>(
    "SELECT data, expires_at FROM one_time_tokens WHERE hash = ? AND kind = ?",
  );
  const drop = db.prepare("DELETE FROM one_time_tokens WHERE hash = ?");
  const selectWith = db.prepare<[string, string, string, number], { hash: string; data: string }>(
    "SELECT hash, data FROM one_time_tokens WHERE kind = ? AND data ->> ? = ? AND expires_at > ?",
  );
  // Kept for a while after their end, so that an expired link can be told from one that never was. That is nothing to
  // those of a sign-in elsewhere, which anybody can begin again and again.
  const clean = db.prepare<[{ now: number; longAgo: number }]>(
    `DELETE FROM one_time_tokens
     WHERE expires_at < $now AND (expires_at < $longAgo OR kind IN ('oauth-state', 'sso-request'))`,
  );

  /** Anybody can have links made without end, and whoever registers is looked for among them. */
  const trim = db.prepare<[{ accountId: string | null; kind: TokenKind }]>(
    `DELETE FROM one_time_tokens WHERE account_id = $accountId AND kind = $kind AND rowid <= (
       SELECT rowid FROM one_time_tokens WHERE account_id = $accountId AND kind = $kind
       ORDER BY rowid DESC LIMIT 1 OFFSET ${MOST_OF_KIND}
     )`,
  );

  return {
    issue(
      kind: TokenKind,
      data: object,
      {
        minutes,
        accountId = null,
        token = newToken(),
      }: {
        minutes: number;
        /** The token ends with this account. */
        accountId?: string | null;
        token?: string;
      },
    ): string {
      reserve.spend(() => {
        clean.run({ now: now(), longAgo: now() - 30 * DAY_MS });
        insert.run(hashToken(token), kind, JSON.stringify(data), now() + minutes * 60_000, accountId);
        trim.run({ accountId, kind });
      });
      return token;
    },

    /** What the token was issued for; "expired" for one that came too late. */
    read<T>(kind: TokenKind, token: unknown): T | "expired" | undefined {
      const row = typeof token === "string" ? find.get(hashToken(token), kind) : undefined;
      return row && (row.expires_at > now() ? (JSON.parse(row.data) as T) : "expired");
    },

    /** What the valid ones were issued for whose data has this value under a JSON path such as "$.guest.email". */
    listWith: <T>(kind: TokenKind, path: string, value: string): T[] =>
      selectWith.all(kind, path, value, now()).map(({ data }) => JSON.parse(data) as T),

    /** Ends those of them that are meant. */
    revokeWith<T>(kind: TokenKind, path: string, value: string, isMeant: (data: T) => boolean): void {
      for (const { hash, data } of selectWith.all(kind, path, value, now()))
        if (isMeant(JSON.parse(data))) drop.run(hash);
    },

    spend: (token: string) => void reserve.spend(() => drop.run(hashToken(token))),

    hasValid: (kind: TokenKind, accountId: string): boolean =>
      db
        .prepare("SELECT 1 FROM one_time_tokens WHERE kind = ? AND account_id = ? AND expires_at > ?")
        .get(kind, accountId, now()) !== undefined,

    revokeAll: (accountId: string): void =>
      void db.prepare("DELETE FROM one_time_tokens WHERE account_id = ?").run(accountId),

    revoke: (kind: TokenKind, accountId: string) =>
      void db.prepare("DELETE FROM one_time_tokens WHERE kind = ? AND account_id = ?").run(kind, accountId),
  };
}
