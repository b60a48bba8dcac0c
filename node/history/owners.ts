/**
 * Whose conversations a history holds. Two people may use one computer with an account each: what came here while one of
 * them was signed in goes along with no question of the other's, and is neither listed nor cleared with theirs. All else
 * belongs to the computer.
 */
import { type Database, migrate } from "../database.ts";

/**
 * Triggers, as the command-line tool and the hooks of coding tools write conversations too. The account's own copies leave
 * the computer with it.
 */
const TABLES = `
  CREATE TABLE signed_in_account (owner TEXT NOT NULL) STRICT;
  CREATE TABLE conversation_owners (id TEXT PRIMARY KEY, owner TEXT NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TRIGGER conversations_owned AFTER INSERT ON conversations WHEN new.source <> 'cloud' BEGIN
    INSERT INTO conversation_owners SELECT new.id, owner FROM signed_in_account;
  END;
  CREATE TRIGGER conversations_disowned AFTER DELETE ON conversations BEGIN
    DELETE FROM conversation_owners WHERE id = old.id;
  END`;

/** None while nobody is signed in. */
export const SELECT_OTHERS =
  "SELECT id FROM conversation_owners WHERE owner <> (SELECT owner FROM signed_in_account)";

export function createOwners(db: Database) {
  migrate(db, "history-owners", [TABLES]);
  const signedIn = db.prepare<[], string>("SELECT owner FROM signed_in_account").pluck();
  const change = db.transaction((owner: string | undefined) => {
    db.prepare("DELETE FROM signed_in_account").run();
    if (owner) db.prepare("INSERT INTO signed_in_account VALUES (?)").run(owner);
  }).immediate as (owner: string | undefined) => void;
  const findOwner = db
    .prepare<[string], string>("SELECT owner FROM conversation_owners WHERE id = ?")
    .pluck();
  const disown = db.prepare("DELETE FROM conversation_owners WHERE id = ?");
  const give = (id: string, owner: string): void =>
    void db.prepare("INSERT OR REPLACE INTO conversation_owners VALUES (?, ?)").run(id, owner);
  return {
    give,
    find: (id: string): string | undefined => findOwner.get(id),
    /** The id of the account that is signed in, if any. */
    follow(owner: string | undefined): void {
      if (owner !== signedIn.get()) change(owner);
    },
    findPresent: (): string | undefined => signedIn.get(),
    /** A chat that goes on is whose it would be if it began now. */
    claim: (id: string): void =>
      void db
        .prepare("INSERT OR REPLACE INTO conversation_owners SELECT ?, owner FROM signed_in_account")
        .run(id),
    /** Whoever imports another one's conversation has it as well. */
    share: (id: string): void =>
      void db.prepare(`DELETE FROM conversation_owners WHERE id = ? AND id IN (${SELECT_OTHERS})`).run(id),
    /** A conversation that is removed and written anew stays whose it was, whoever is signed in now. */
    keepThrough(id: string, rewrite: () => void): void {
      const owner = findOwner.get(id);
      rewrite();
      if (owner) give(id, owner);
      else disown.run(id);
    },
  };
}
