/**
 * Writes the account's conversations into the folder that the account names for it, and removes those that were
 * deleted. A conversation with end-to-end encryption is left out, as this computer can't read it.
 */
import type { HistoryDelta } from "#common/api/history.ts";
import { asRecord, clampNumber, cutText, textList } from "#common/normalise.ts";
import { DISK_FULL_TEXT, isDiskFull, messageOf } from "#node/errors.ts";
import {
  listBackupFiles,
  prepareBackupFolder,
  removeBackup,
  writeBackup,
} from "#node/history/backupFolder.ts";
import type { AccountSync, SyncPass } from "./accountSync.ts";
import type { Documents } from "./documents.ts";
import { waitAtMost } from "./waitAtMost.ts";

interface BackupState {
  readonly folder: string;
  /** Up to here the folder has the account's changes. */
  readonly cursor: number;
  /** How many conversations it held after the last turn that could write there. */
  readonly held?: number;
  /** What the account was told last. */
  readonly reported?: string;
}

const STATE = "account-backup";
const PAGE = 50;
/** Years of conversations take minutes to write. In between, all else that waits for the account has its turn. */
const TURN_MS = 10_000;

export function createAccountBackup({
  documents,
  accountSync,
  patienceMs = 30_000,
}: {
  documents: Documents;
  accountSync: Pick<AccountSync, "addStep" | "runNow">;
  /** All else that waits for the account waits no longer for the folder. */
  patienceMs?: number;
}): void {
  let key: string | undefined;
  let underWay: Promise<void> | undefined;

  /** Answers whether the folder has all changes. */
  async function write(folder: string, { ask }: SyncPass): Promise<boolean> {
    const endsAt = Date.now() + TURN_MS;
    await prepareBackupFolder(folder);
    const before = documents.get<BackupState | null>(STATE, null);
    // It was emptied, or another disk lies in its place: with later changes alone it would be no backup.
    if (before && (await listBackupFiles(folder)).length < (before.held ?? 0))
      documents.set(STATE, { ...before, cursor: 0, held: 0 });
    for (let hasMore = true; hasMore; ) {
      const state = documents.get<BackupState | null>(STATE, null);
      const since = state?.folder === folder ? state.cursor : 0;
      const delta = (await ask("GET /v1/sync/delta", { query: { since, limit: PAGE } })) as HistoryDelta;
      for (const id of textList(delta.removed, PAGE, 256)) await removeBackup(folder, id);
      for (const changed of Array.isArray(delta.conversations) ? delta.conversations : []) {
        const { id, tool, title, updated_at, blob } = asRecord(changed);
        const head = { id: cutText(id, 256), tool: cutText(tool, 64), title: cutText(title, 500) };
        if (typeof blob !== "string") await removeBackup(folder, head.id);
        else {
          key ??= cutText((await ask("GET /v1/sync/backup")).key, 64);
          await writeBackup(folder, key, { ...head, updated_at: cutText(updated_at, 64), blob });
        }
      }
      const cursor = clampNumber(delta.cursor);
      if (cursor !== since || state?.folder !== folder) documents.set(STATE, { ...state, folder, cursor });
      hasMore = delta.has_more === true && cursor > since;
      if (hasMore && Date.now() > endsAt) {
        // With what was deleted by now, the next turn would take the folder for an emptied one, and begin anew.
        const held = (await listBackupFiles(folder)).length;
        documents.set(STATE, { ...state, folder, cursor, held });
        return false;
      }
    }
    return true;
  }

  async function run(pass: SyncPass): Promise<void> {
    const { backupFolder: folder } = pass;
    if (!folder) {
      if (documents.get<BackupState | null>(STATE, null)) documents.set(STATE, null);
      return;
    }
    let error: string | null = null;
    try {
      if (!(await write(folder, pass))) return void accountSync.runNow();
    } catch (failure) {
      error = isDiskFull(failure) ? DISK_FULL_TEXT : messageOf(failure).slice(0, 500);
    }
    const conversations = (await listBackupFiles(folder).catch(() => [])).length;
    const body = { folder, conversations, error };
    const state = documents.get<BackupState | null>(STATE, null);
    const isNoted = error !== null || state?.held === conversations;
    if (isNoted && state?.reported === JSON.stringify(body)) return;
    await pass.ask("POST /v1/sync/backup", { body });
    const place = state?.folder === folder ? state : { folder, cursor: 0 };
    const held = error === null ? { held: conversations } : {};
    documents.set(STATE, { ...place, ...held, reported: JSON.stringify(body) });
  }

  accountSync.addStep({
    name: "the backup folder",
    /** A network disk that is away often answers nothing until it is back. A second look would wait there, too. */
    async run(pass) {
      if (underWay !== undefined) return;
      underWay = run(pass).finally(() => {
        underWay = undefined;
      });
      await waitAtMost(patienceMs, underWay);
    },
    forget() {
      key = undefined;
      if (documents.get<BackupState | null>(STATE, null)) documents.set(STATE, null);
    },
  });
}
