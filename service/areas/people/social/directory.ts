/** Accounts as other people see them: a handle and a name, never the address. */
import type { SocialUser } from "#common/api/people/social.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound } from "../../../errors.ts";

/** Of a row of `accounts`. */
export const HANDLE = "substr(email, 1, instr(email, '@') - 1)";
/**
 * Like HANDLE, this only works in a query that has `accounts` among its tables.
 */
export const NAME = "coalesce(accounts.name, '')";

export function createDirectory({ db }: ServiceContext) {
  const USERS = `SELECT id, ${HANDLE} AS handle, ${NAME} AS display_name FROM accounts`;
  const selectOne = db.prepare<[string], SocialUser>(`${USERS} WHERE id = ?`);
  // `instr` takes % and _ literally, which LIKE would not. The searcher is left out.
  const selectMatches = db.prepare<[object], SocialUser>(
    `${USERS} WHERE id != $searcherId AND (instr(handle, lower($text)) OR instr(lower(display_name), lower($text)))
     ORDER BY handle LIMIT 20`,
  );
  return {
    search: (searcherId: string, text: string): SocialUser[] =>
      selectMatches.all({ searcherId, text: text.replace(/^@(?=.)/, "") }),
    // Callers also use it to make sure an account exists before they write a row about it.
    require(id: string): SocialUser {
      const user = selectOne.get(id);
      if (!user) throw notFound("This person has no account here.");
      return user;
    },
  };
}
