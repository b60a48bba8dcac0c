/**
 * What brings the content key of Private mode back when its passphrase is forgotten: the key, encrypted in the browser
 * under each recovery code. The service can open none of it, and hands each one out once, to who proves the code.
 */
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { createConversations } from "./conversations/conversations.ts";

export interface RecoveryKey {
  /** The SHA-256 of the proof that a browser makes from the code. */
  readonly hash: string;
  readonly wrappedKey: string;
}

export function createPassphraseRecovery({ db, use }: ServiceContext) {
  // An earlier passphrase is recovered as long as conversations are under it.
  use(createConversations);
  migrate(db, "passphrase-recovery", [
    `CREATE TABLE passphrase_recovery (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, salt TEXT NOT NULL, hash TEXT NOT NULL,
      wrapped_key TEXT NOT NULL, PRIMARY KEY (account_id, salt, hash)
    ) STRICT;
    UPDATE accounts SET recovery_code_hashes = NULL`,
  ]);
  const insert = db.prepare("INSERT INTO passphrase_recovery VALUES (?, ?, ?, ?)");
  const spend = db
    .prepare<[string, string, string], string>(
      "DELETE FROM passphrase_recovery WHERE account_id = ? AND salt = ? AND hash = ? RETURNING wrapped_key",
    )
    .pluck();
  const dropUnused = db.prepare(
    `DELETE FROM passphrase_recovery WHERE account_id = $id
       AND salt IS NOT (SELECT encryption_salt FROM accounts WHERE id = $id)
       AND salt NOT IN (SELECT earlier_salt FROM conversations WHERE account_id = $id AND earlier_salt NOT NULL)
       AND salt NOT IN (SELECT value FROM json_each($kept))`,
  );

  return {
    add(accountId: string, salt: string, keys: readonly RecoveryKey[]): void {
      for (const { hash, wrappedKey } of keys) insert.run(accountId, salt, hash, wrappedKey);
    },
    /** The key under a code, which is spent with it. */
    take: (accountId: string, salt: string, hash: string): string | undefined =>
      spend.get(accountId, salt, hash),
    /** Run it after each switch of the mode. `keptSalts` are in use besides those of the conversations. */
    dropUnused: (accountId: string, keptSalts: readonly string[]) =>
      void dropUnused.run({ id: accountId, kept: JSON.stringify(keptSalts) }),
  };
}
