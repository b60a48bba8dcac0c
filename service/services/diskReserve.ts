/**
 * Room on the disk for signing in: a file that gives way piece by piece. With a full disk people can go on reading, and
 * whoever comes then can begin to.
 */
import { randomBytes } from "node:crypto";
import { statSync, truncateSync } from "node:fs";
import { statfs, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { HOUR_MS } from "#common/periods.ts";
import { isDiskFull, messageOf } from "#node/errors.ts";
import type { ServiceContext } from "../context.ts";

const SIZE = 16 * 1_024 * 1_024;
/** For a session with its entries in the database's indexes and its log. */
const PIECE = 256 * 1_024;

export function createDiskReserve({ db, log, onClose }: ServiceContext) {
  const file = join(dirname(db.name), "reserve");
  const sizeOf = () => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

  async function fill(): Promise<void> {
    const { bavail, bsize } = await statfs(dirname(file));
    // Zeros would take no room on a disk that compresses.
    if (sizeOf() < SIZE && bavail * bsize > 4 * SIZE) await writeFile(file, randomBytes(SIZE));
  }

  const reserve = {
    /** Takes the room, and once more when some was used. */
    keep(): void {
      const tryToFill = () =>
        void fill().catch((failure) => log(`No room is kept for signing in: ${messageOf(failure)}`));
      tryToFill();
      const timer = setInterval(tryToFill, HOUR_MS).unref();
      onClose(() => clearInterval(timer));
    },

    /** Gives back a piece. False when none is left. */
    release(): boolean {
      const size = sizeOf();
      if (size === 0) return false;
      truncateSync(file, Math.max(size - PIECE, 0));
      return true;
    },

    /** Runs what must not fail on a full disk, if need be with a piece of the reserve. */
    spend<Result>(write: () => Result): Result {
      try {
        return write();
      } catch (failure) {
        if (!isDiskFull(failure) || !reserve.release()) throw failure;
        return write();
      }
    },
  };
  return reserve;
}
