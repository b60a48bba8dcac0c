/** Accounts as other people see them: a handle of their own and a name, never the address. */

import type { SocialUser } from "#common/api/people/social.ts";
import { foldForSearch } from "#common/foldText.ts";
import { AUTHOR_WHO_LEFT } from "#common/people/authors.ts";
import { migrate } from "#node/database.ts";
import { noteUse } from "#node/errors.ts";
import type { ServiceContext } from "../context.ts";
import { notFound } from "../errors.ts";
import { createAccountExport } from "./accountExport.ts";

const ADDRESS_NAME = "substr(email, 1, instr(email, '@') - 1)";

/** Of a row of `accounts`. */
export const HANDLE = `coalesce((SELECT handle FROM social_handles WHERE account_id = accounts.id), ${ADDRESS_NAME})`;
export const NAME = "coalesce(accounts.name, '')";

/** Also without letters that fonts leave empty, and without a long gap before the rest. */
const withoutUnseen = (name: string) =>
  name
    .replace(/[\p{Cf}\p{DI}\u2800]+/gu, "")
    .replace(/\s+/g, " ")
    .trim();
/** Names that look alike are the same here, whatever unseen signs they have: also "Iena" with a capital "i", and "lena". */
const foldName = (name: string) =>
  withoutUnseen(name.normalize("NFKC"))
    .toLowerCase()
    .replace(/[i1|]/g, "l")
    .replaceAll("0", "o")
    .replaceAll("rn", "m");
/** As in a name whose first "a" is Cyrillic. */
const mixesAlphabets = (name: string) =>
  /\p{Script=Latin}/u.test(name) && /[\p{Script=Cyrillic}\p{Script=Greek}]/u.test(name);

export function createDirectory({ db, use }: ServiceContext) {
  migrate(db, "social-handles", [
    `CREATE TABLE social_handles (
      account_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, handle TEXT NOT NULL UNIQUE
    ) STRICT`,
  ]);
  db.function("fold_text", { deterministic: true }, (text) => foldForSearch(String(text ?? "")));
  db.function("fold_name", { deterministic: true }, (text) => foldName(String(text ?? "")));
  const USERS = `SELECT id, ${HANDLE} AS handle, ${NAME} AS display_name FROM accounts`;
  const selectOne = db.prepare<[string], SocialUser>(`${USERS} WHERE id = ?`);
  const hasHandle = db.prepare("SELECT 1 FROM social_handles WHERE account_id = ?");
  const selectNamesake = db.prepare<[object], number>(
    `SELECT 1 FROM accounts WHERE id != $id AND fold_name(coalesce(nullif(name, ''), ${HANDLE})) = $name LIMIT 1`,
  );
  const selectSharedNames = db
    .prepare<[], string>(
      `SELECT fold_name(coalesce(nullif(name, ''), ${HANDLE})) FROM accounts GROUP BY 1 HAVING count(*) > 1`,
    )
    .pluck();
  const selectMatches = db.prepare<[object], SocialUser>(
    `${USERS} WHERE id != $searcherId AND (instr(fold_text(handle), $text) OR instr(fold_text(display_name), $text))
     ORDER BY handle LIMIT 20`,
  );
  const selectNameless = db.prepare<[], { id: string; wanted: string }>(
    `SELECT id, ${ADDRESS_NAME} AS wanted FROM accounts
     WHERE id NOT IN (SELECT account_id FROM social_handles) ORDER BY created_at, rowid`,
  );
  const insertHandle = db.prepare("INSERT OR IGNORE INTO social_handles VALUES (?, ?)");

  /** The name before the "@" of the address. Whoever comes later with the same one gets a number. */
  const giveHandles = db.transaction(() => {
    for (const { id, wanted } of selectNameless.all())
      for (let number = 1; ; number++)
        if (insertHandle.run(id, number === 1 ? wanted : `${wanted}${number}`).changes > 0) break;
  });
  noteUse(giveHandles);
  use(createAccountExport).add((accountId) => ({ handle: selectOne.get(accountId)?.handle }));

  function require(id: string): SocialUser {
    // Until then the name before the "@" serves.
    if (!hasHandle.get(id)) noteUse(giveHandles);
    const user = selectOne.get(id);
    if (!user) throw notFound("This person has no account here.");
    return user;
  }

  const hasNamesake = (id: string, name: string) => selectNamesake.get({ id, name }) !== undefined;

  /** What to call someone where a name stands alone: one that somebody else bears too has the handle beside it. */
  function callName(id: string, isShared: typeof hasNamesake = hasNamesake): string {
    const { handle, display_name } = require(id);
    const name = withoutUnseen(display_name);
    if (!name) return handle;
    // An address can be another person's, and so can a handle.
    const isDoubtful =
      name.normalize("NFKC").includes("@") || mixesAlphabets(name) || isShared(id, foldName(name));
    return isDoubtful ? `${name} (@${handle})` : name;
  }

  return {
    require,
    callName: (id: string): string => callName(id),
    /** `callName` for one list. All accounts are read once for it, and each person is looked up once. */
    nameAuthors(): (id: string) => string {
      // The id of an author whose account was deleted is empty.
      const names = new Map([["", AUTHOR_WHO_LEFT]]);
      let shared: ReadonlySet<string> | undefined;
      const isShared = (_: string, name: string) => {
        shared ??= new Set(selectSharedNames.all());
        return shared.has(name);
      };
      return (id) => {
        const name = names.get(id) ?? callName(id, isShared);
        names.set(id, name);
        return name;
      };
    },
    search(searcherId: string, text: string): SocialUser[] {
      noteUse(giveHandles);
      return selectMatches.all({ searcherId, text: foldForSearch(text.replace(/^@(?=.)/, "")) });
    },
  };
}
