/**
 * The ids of removed accounts, in a file beside the database: a backup that is older than a removal has the account with
 * all its ways in. An id says nothing about the person.
 */
import { appendFileSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { messageOf } from "#node/errors.ts";
import { isMissing } from "#node/ownerFiles.ts";
import type { ServiceContext } from "../context.ts";

export const REMOVED_FILE = "removed";

export function createRemovedAccounts({ db, log }: ServiceContext) {
  const file = join(dirname(db.name), REMOVED_FILE);

  return {
    add(accountId: string): void {
      try {
        appendFileSync(file, `${accountId}\n`, { mode: 0o600 });
      } catch (failure) {
        log(`A removal is not noted in ${file}, for the case of a restored backup: ${messageOf(failure)}`);
      }
    },
    list(): string[] {
      try {
        return readFileSync(file, "utf8").split("\n").filter(Boolean);
      } catch (failure) {
        if (isMissing(failure)) return [];
        throw failure;
      }
    },
  };
}
