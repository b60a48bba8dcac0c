/**
 * Which accounts were removed, in a file beside the database: a backup that is older than a removal has the account with all
 * its ways in. The file holds the fingerprints of their ids, which lead to nobody who isn't in a backup.
 */
import { appendFileSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { messageOf } from "#node/errors.ts";
import { isMissing } from "#node/ownerFiles.ts";
import type { ServiceContext } from "../context.ts";
import { hashToken } from "./auth/tokens.ts";
import { createDiskReserve } from "./diskReserve.ts";

export const REMOVED_FILE = "removed";

export function createRemovedAccounts({ db, log, use }: ServiceContext) {
  const reserve = use(createDiskReserve);
  const file = join(dirname(db.name), REMOVED_FILE);

  return {
    add(accountId: string): void {
      try {
        reserve.spend(() => appendFileSync(file, `${hashToken(accountId)}\n`, { mode: 0o600 }));
      } catch (failure) {
        log(`A removal is not noted in ${file}, for the case of a restored backup: ${messageOf(failure)}`);
      }
    },
    /** Those of the given accounts that were removed. */
    find(accountIds: readonly string[]): string[] {
      try {
        const removed = new Set(readFileSync(file, "utf8").split("\n"));
        return accountIds.filter((id) => removed.has(hashToken(id)));
      } catch (failure) {
        if (isMissing(failure)) return [];
        throw failure;
      }
    },
  };
}
