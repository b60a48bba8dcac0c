/**
 * Who fills the disk that all share. While there is room, nobody is asked. When little is left, whoever has added more than
 * that since the start saves nothing more, so that everybody else can go on.
 */
import { dirname } from "node:path";
import { readFreeBytes } from "#node/diskRoom.ts";
import type { ServiceContext } from "../context.ts";
import { isPublicOrigin } from "../deployment.ts";
import { createAccounts } from "./accounts.ts";
import { createRareLog } from "./rareLog.ts";

const MB = 1_024 * 1_024;
const LITTLE = 2_048 * MB;
/** After so much, or so long, it is settled whose the database's growth is. Short, so that few have sent meanwhile. */
const SPAN_BYTES = MB;
const SPAN_MS = 10_000;

export function createDiskShares({ db, config, use }: ServiceContext) {
  const [accounts, logRarely] = [use(createAccounts), use(createRareLog)];
  const read = (name: string) => Number(db.pragma(name, { simple: true }));
  const pageSize = read("page_size");
  const isShared = isPublicOrigin(config.webOrigin);

  /** In bytes, by account, since the start. */
  const added = new Map<string, number>();
  const sent = new Map<string, number>();
  let [sentByAll, settledAt] = [0, performance.now()];
  const measureUsed = () => (read("page_count") - read("freelist_count")) * pageSize;
  let used = measureUsed();

  /** What is sent is no measure by itself: a chat sends its conversation anew with each turn, in the place of the old one. */
  function settle(): void {
    const before = used;
    used = measureUsed();
    const growth = Math.max(used - before, 0);
    for (const [accountId, bytes] of sent)
      added.set(accountId, (added.get(accountId) ?? 0) + growth * (bytes / sentByAll));
    sent.clear();
    [sentByAll, settledAt] = [0, performance.now()];
  }

  return {
    /** Each body and frame that an account sends is counted here. */
    count(accountId: string, bytes: number): void {
      if (!isShared || !(bytes > 0)) return;
      // What has come now is not stored yet: the growth so far is of those before.
      if (sentByAll >= SPAN_BYTES || performance.now() - settledAt >= SPAN_MS) settle();
      sent.set(accountId, (sent.get(accountId) ?? 0) + bytes);
      sentByAll += bytes;
    },

    isSpent(accountId: string): boolean {
      const own = added.get(accountId) ?? 0;
      // Most accounts have added next to nothing.
      if (own < MB) return false;
      const left = readFreeBytes(dirname(db.name)) + read("freelist_count") * pageSize;
      if (left >= LITTLE || own <= left) return false;
      logRarely(
        `Little room is left on the disk that holds ${db.name}. ${accounts.get(accountId).email} has added more than that since the start, and can save nothing until there is more room.`,
      );
      return true;
    },
  };
}
