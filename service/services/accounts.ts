/** Who has an account. A password never arrives here, only a key that was made from it in the browser. */

import { createHash, randomBytes, randomUUID, timingSafeEqual } from "node:crypto";
import type { User } from "#common/api/account.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { refuse } from "../errors.ts";

export interface Account {
  readonly id: string;
  readonly email: string;
  readonly name: string | null;
  /** Null while the account is only entered through another provider. */
  readonly auth_key_hash: Buffer | null;
  readonly argon2_salt: string;
  readonly provider: string | null;
  /** The provider's own name for whoever opened the account there. */
  readonly provider_subject: string | null;
  readonly encryption_mode: "shared" | "private";
  readonly encryption_salt: string | null;
  /** A fixed text under the content key of Private mode, by which a browser proves a passphrase. */
  readonly key_check: string | null;
  readonly is_admin: 0 | 1;
  readonly is_operator: 0 | 1;
  readonly is_child: 0 | 1;
  readonly date_of_birth: string | null;
  readonly created_at: number;
  readonly email_verified_at: number | null;
  /** The member whose invitation has let this person in. */
  readonly invited_by: string | null;
}

export interface PasswordProof {
  readonly authKeyHex: string;
  readonly argon2Salt: string;
}

export interface OwnEncryption {
  readonly salt: string;
  readonly keyCheck?: string | undefined;
}

/** Whether a setting's list of addresses names the account. An address counts only once it is confirmed. */
export const isListed = (account: Pick<Account, "email" | "email_verified_at">, addresses: string): boolean =>
  account.email_verified_at !== null &&
  addresses
    .toLowerCase()
    .split(/[\s,]+/)
    .includes(account.email);

/** The key already has all the strength that the password got from Argon2id, so one quick hash will do. */
const hashOf = (authKeyHex: string) => createHash("sha256").update(Buffer.from(authKeyHex, "hex")).digest();

const SALT_BYTES = 16;

export function createAccounts({ db, now, config: { env } }: ServiceContext) {
  migrate(db, "accounts", [
    `CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE, name TEXT, auth_key_hash BLOB, argon2_salt TEXT NOT NULL,
    provider TEXT, encryption_mode TEXT NOT NULL DEFAULT 'shared', encryption_salt TEXT, recovery_code_hashes TEXT,
    is_admin INTEGER NOT NULL, is_child INTEGER NOT NULL, date_of_birth TEXT, created_at INTEGER NOT NULL,
    email_verified_at INTEGER
  ) STRICT`,
    // Without an administrator nobody could ever open the admin pages again.
    `CREATE TRIGGER accounts_keep_an_admin AFTER DELETE ON accounts
   WHEN NOT EXISTS (SELECT 1 FROM accounts WHERE is_admin = 1) BEGIN
     UPDATE accounts SET is_admin = 1 WHERE rowid = (SELECT rowid FROM accounts ORDER BY created_at, rowid LIMIT 1);
   END;
   UPDATE accounts SET is_admin = 1 WHERE NOT EXISTS (SELECT 1 FROM accounts WHERE is_admin = 1)
     AND rowid = (SELECT rowid FROM accounts ORDER BY created_at, rowid LIMIT 1)`,
    "ALTER TABLE accounts ADD COLUMN key_check TEXT",
    // While what it had is being removed, the account is there for that alone.
    "ALTER TABLE accounts ADD COLUMN is_shut_out INTEGER NOT NULL DEFAULT 0",
    // For the operator who removes somebody, and wonders whom that person has let in.
    `ALTER TABLE accounts ADD COLUMN invited_by TEXT REFERENCES accounts ON DELETE SET NULL;
    CREATE INDEX accounts_by_inviter ON accounts (invited_by) WHERE invited_by NOT NULL`,
    "ALTER TABLE accounts ADD COLUMN provider_subject TEXT",
  ]);
  const byEmail = db.prepare<[string], Account>("SELECT * FROM accounts WHERE email = ? AND is_shut_out = 0");
  const byId = db.prepare<[string], Account>("SELECT * FROM accounts WHERE id = ?");
  const count = db.prepare<[], number>("SELECT count(*) FROM accounts").pluck();

  /** The operator names further roles by address. An address counts once it is verified: anybody can type one in. */
  function withRoles(row: Account | undefined): Account | undefined {
    if (!row) return undefined;
    const roleFrom = (addresses = "") => (isListed(row, addresses) ? 1 : row.is_admin);
    return { ...row, is_admin: roleFrom(env.CORVANE_ADMINS), is_operator: roleFrom(env.CORVANE_OPERATORS) };
  }
  const get = (id: string) => withRoles(byId.get(id)) as Account;
  /** Those that may have a role: by their own row, or since the setting names their address. */
  const listWithRole = (addresses = "") =>
    db
      .prepare<[string], Account>(
        "SELECT * FROM accounts WHERE is_shut_out = 0 AND (is_admin = 1 OR instr(?, email)) ORDER BY created_at",
      )
      .all(addresses.toLowerCase())
      .flatMap((row) => withRoles(row) ?? []);

  return {
    find: (email: string) => withRoles(byEmail.get(email.trim().toLowerCase())),
    /** Whoever has another address at their provider by now is still known by the provider's own name for them. */
    findBySubject: (provider: string, subject = "") =>
      withRoles(
        db
          .prepare<[string, string], Account>(
            "SELECT * FROM accounts WHERE provider = ? AND provider_subject = ? AND is_shut_out = 0",
          )
          .get(provider, subject),
      ),
    keepSubject: (id: string, subject: string | undefined) =>
      db
        .prepare("UPDATE accounts SET provider_subject = coalesce(provider_subject, ?) WHERE id = ?")
        .run(subject ?? null, id),
    get,
    /** For an id that may be a deleted account's. */
    findById: (id: string): Account | undefined => withRoles(byId.get(id)),
    listOperators: (): Account[] =>
      listWithRole(env.CORVANE_OPERATORS).filter((account) => account.is_operator === 1),
    listAdministrators: (): Account[] =>
      listWithRole(env.CORVANE_ADMINS).filter((account) => account.is_admin === 1),
    isEmpty: () => count.get() === 0,
    isAdmin: (account: Account) => account.is_admin === 1,
    isOperator: (account: Account) => account.is_operator === 1,

    /** The first account belongs to whoever runs the service. */
    create(fields: {
      email: string;
      name?: string | undefined;
      password?: PasswordProof | undefined;
      provider?: string;
      dateOfBirth?: string | undefined;
      isChild?: boolean;
      /** The member whose invitation has let this person in. */
      invitedBy?: string | undefined;
    }): Account {
      const { email, name = null, password, provider = null, dateOfBirth = null, isChild = false } = fields;
      if (this.findShutOut(email))
        throw refuse(
          409,
          "being_deleted",
          "The account that this address had is still being deleted. Try again in a few minutes.",
        );
      const id = randomUUID();
      db.prepare(
        `INSERT INTO accounts (id, email, name, auth_key_hash, argon2_salt, provider, is_admin, is_child,
           date_of_birth, created_at, email_verified_at, invited_by)
         VALUES (?, ?, ?, ?, ?, ?, (SELECT count(*) = 0 FROM accounts), ?, ?, ?, ?, ?)`,
      ).run(
        id,
        email,
        name,
        password ? hashOf(password.authKeyHex) : null,
        password?.argon2Salt ?? randomBytes(SALT_BYTES).toString("base64"),
        provider,
        isChild ? 1 : 0,
        dateOfBirth,
        now(),
        provider ? now() : null,
        fields.invitedBy ?? null,
      );
      return get(id);
    },

    proves({ auth_key_hash }: Account, authKeyHex: unknown): boolean {
      if (typeof authKeyHex !== "string" || !/^[0-9a-f]{64}$/.test(authKeyHex) || !auth_key_hash)
        return false;
      return timingSafeEqual(hashOf(authKeyHex), auth_key_hash);
    },

    setPassword: (id: string, { authKeyHex, argon2Salt }: PasswordProof) =>
      db
        .prepare("UPDATE accounts SET auth_key_hash = ?, argon2_salt = ? WHERE id = ?")
        .run(hashOf(authKeyHex), argon2Salt, id),

    setVerified: (id: string) =>
      db
        .prepare("UPDATE accounts SET email_verified_at = coalesce(email_verified_at, ?) WHERE id = ?")
        .run(now(), id),

    setEncryption: (id: string, own?: OwnEncryption) =>
      db
        .prepare("UPDATE accounts SET encryption_mode = ?, encryption_salt = ?, key_check = ? WHERE id = ?")
        .run(own ? "private" : "shared", own?.salt ?? null, own?.keyCheck ?? null, id),

    /** The account's check value; one that has none yet takes the offered one. */
    ensureKeyCheck: (id: string, offer: string) =>
      db
        .prepare("UPDATE accounts SET key_check = coalesce(key_check, ?) WHERE id = ? RETURNING key_check")
        .pluck()
        .get(offer, id) as string,

    /**
     * Refuses a write by a client that has missed a switch of Private mode: it would be readable, or lie under a key
     * that is gone. `knownSalt` is undefined when the client does not say.
     */
    requireCurrentEncryption(
      id: string,
      { knownSalt, isReadable = false }: { knownSalt: string | null | undefined; isReadable?: boolean },
    ): void {
      const salt = get(id).encryption_salt;
      if ((isReadable && salt !== null) || (knownSalt !== undefined && knownSalt !== salt))
        throw refuse(
          409,
          "encryption_mode_changed",
          "This account's encryption mode has changed. Reload the page.",
        );
    },

    setName: (id: string, name: string | null) =>
      db.prepare("UPDATE accounts SET name = ? WHERE id = ?").run(name, id),

    /** This person, who let them in, and so on up to somebody whom the operator has let in. */
    listInviters(id: string): string[] {
      const inviter = withRoles(byId.get(byId.get(id)?.invited_by ?? ""));
      return [id, ...(inviter && !inviter.is_operator ? this.listInviters(inviter.id) : [])];
    },
    /** The addresses of those whom a member has let in. */
    listInvitedBy: (id: string): string[] =>
      db
        .prepare<[string], string>("SELECT email FROM accounts WHERE invited_by = ? AND is_shut_out = 0")
        .pluck()
        .all(id),

    /** Whoever is being removed, and has no account for anybody else. */
    findShutOut: (email: string): Account | undefined =>
      db.prepare<[string], Account>("SELECT * FROM accounts WHERE email = ? AND is_shut_out = 1").get(email),
    listShutOut: () => db.prepare<[], string>("SELECT id FROM accounts WHERE is_shut_out = 1").pluck().all(),
    markShutOut: (id: string) => db.prepare("UPDATE accounts SET is_shut_out = 1 WHERE id = ?").run(id),
    /** Everything that refers to the account goes with it. */
    remove: (id: string) => db.prepare("DELETE FROM accounts WHERE id = ?").run(id),
  };
}

/** The account as the clients know it. */
export const userOf = (account: Account): User => ({
  id: account.id,
  email: account.email,
  name: account.name,
  display_name: account.name,
  handle: account.email.replace(/@.*/, ""),
  isAdmin: account.is_admin === 1,
  is_operator: account.is_operator === 1,
  role: account.is_admin ? "admin" : "user",
  account_type: account.is_child ? "child" : "standard",
  encryption_mode: account.encryption_mode,
  // Tells a browser that content is under a passphrase of its own, and with what its key is made.
  ...(account.encryption_salt && { encryption_salt: account.encryption_salt }),
  // Tells a browser whether its content key is older than the password.
  key_salt: account.argon2_salt,
  has_password: account.auth_key_hash !== null,
  email_verified: account.email_verified_at !== null,
  created_at: new Date(account.created_at).toISOString(),
});
