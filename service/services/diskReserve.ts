/**
 * Room on the disk for signing in: a file that gives way piece by piece. With a full disk people can go on reading, and
 * whoever comes then can begin to.
 */
import { randomBytes } from "node:crypto";
import { statSync, truncateSync } from "node:fs";
import { statfs, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { HOUR_MS } from "#common/periods.ts";
import { readFreeBytes } from "#node/diskRoom.ts";
import { isDiskFull, messageOf } from "#node/errors.ts";
import type { ServiceContext } from "../context.ts";

const SIZE = 16 * 1_024 * 1_024;
/** For a session with its entries in the database's indexes and its log. */
const PIECE = 256 * 1_024;
/** What else must be written may take the other half. */
export const KEPT_FOR_SIGNING_IN = SIZE / 2;

/** Opening the database takes some room, and a computer whose disk is full may be started anew. */
const ROOM_TO_START = 1_024 * 1_024;

const fileIn = (folder: string) => join(folder, "reserve");
const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

/** Before the database is opened. The rest is left for those who sign in. */
export function makeRoomToStart(folder: string, readFree = readFreeBytes): void {
  const [file, missing] = [fileIn(folder), ROOM_TO_START - readFree(folder)];
  if (missing > 0 && sizeOf(file) > 0) truncateSync(file, Math.max(sizeOf(file) - missing, 0));
}

export function createDiskReserve({ db, log, onClose }: ServiceContext) {
  const file = fileIn(dirname(db.name));

  async function fill(): Promise<void> {
    const { bavail, bsize } = await statfs(dirname(file));
    // Zeros would take no room on a disk that compresses.
    if (sizeOf(file) < SIZE && bavail * bsize > 4 * SIZE) await writeFile(file, randomBytes(SIZE));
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

    /** Gives back a piece. False when no more than `kept` bytes are left. */
    release(kept = 0): boolean {
      const size = sizeOf(file);
      if (size <= kept) return false;
      truncateSync(file, Math.max(size - PIECE, 0));
      return true;
    },

    /** Runs what must not fail on a full disk, if need be with a piece of the reserve. */
    spend<Result>(write: () => Result, kept = 0): Result {
      try {
        return write();
      } catch (failure) {
        if (!isDiskFull(failure) || !reserve.release(kept)) throw failure;
        return write();
      }
    },
  };
  return reserve;
}
