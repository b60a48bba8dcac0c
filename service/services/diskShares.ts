/**
 * Who fills the disk that all share. While there is room, nobody is asked. When little is left, whoever has added more than
 * that since the start saves nothing more, so that everybody else can go on.
 */
import { dirname } from "node:path";
import { readFreeBytes } from "#node/diskRoom.ts";
import { messageOf } from "#node/errors.ts";
import type { ServiceContext } from "../context.ts";
import { isPublicOrigin } from "../deployment.ts";
import { createAccounts } from "./accounts.ts";
import { createHeavyWork } from "./heavyWork/heavyWork.ts";
import { createRareLog } from "./rareLog.ts";

const MB = 1_024 * 1_024;
const LITTLE = 2_048 * MB;
/**
 * With less, nobody can go on, whoever is stopped: the disk is full, often of something else, and whoever has written a line
 * since the start would be told to delete it.
 */
const NEXT_TO_NOTHING = 8 * MB;
/** A thread counts anew so long after it has counted. Meanwhile one account adds no more than some 100 MB. */
const COUNTED_MS = 10_000;
/** Each frame on a whiteboard asks. */
const LEFT_MS = 1_000;

type StoredBytes = ReadonlyMap<string, number>;

export function createDiskShares({ db, config, steadyNow: now, use }: ServiceContext) {
  const [accounts, heavyWork, logRarely] = [use(createAccounts), use(createHeavyWork), use(createRareLog)];
  const isShared = isPublicOrigin(config.webOrigin);
  const readFree = config.readFreeBytes ?? readFreeBytes;
  const read = (name: string) => Number(db.pragma(name, { simple: true }));
  const pageSize = read("page_size");
  let left = { bytes: 0, until: Number.NEGATIVE_INFINITY };
  function readLeft(): number {
    if (now() >= left.until) {
      const bytes = readFree(dirname(db.name)) + read("freelist_count") * pageSize;
      left = { bytes, until: now() + LEFT_MS };
    }
    return left.bytes;
  }

  let atStart: StoredBytes | undefined;
  let stored: StoredBytes = new Map();
  let countedAt = Number.NEGATIVE_INFINITY;
  let isCounting = false;

  /** What is stored counts, not what was sent: a chat sends its conversation anew with each turn, in the place of the old one. */
  async function count(): Promise<void> {
    if (isCounting) return;
    isCounting = true;
    try {
      stored = await heavyWork.run("", "countStoredBytes", db.name);
      atStart ??= stored;
    } catch (failure) {
      logRarely(`Whose data fills the disk was not counted: ${messageOf(failure)}`);
    }
    countedAt = now();
    isCounting = false;
  }
  if (isShared) void count();

  return {
    isSpent(accountId: string): boolean {
      if (!isShared) return false;
      const free = readLeft();
      if (free >= LITTLE || free < NEXT_TO_NOTHING) return false;
      if (now() - countedAt >= COUNTED_MS) void count();
      if ((stored.get(accountId) ?? 0) - (atStart?.get(accountId) ?? 0) <= free) return false;
      logRarely(
        `Little room is left on the disk that holds ${db.name}. ${accounts.get(accountId).email} has added more than that since the start, and can save nothing until there is more room.`,
      );
      return true;
    },
  };
}
