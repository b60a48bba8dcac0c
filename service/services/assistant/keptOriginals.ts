/**
 * The originals of a conversation's files, where their user wants them kept: pictures, PDFs and long texts, which later
 * questions then take along. Encrypted, and gone after 30 days or with the conversation.
 */

import { ATTACHMENT_LIMITS, MIB } from "#common/chat/attachmentLimits.ts";
import { sumBy } from "#common/figures.ts";
import { DAY_MS } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { MediaFile } from "#node/vendors/messages.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createEncryption } from "../encryption.ts";
import { createExpiry } from "../gradualDeletion.ts";
import type { TextFile } from "./types.ts";

export const KEPT_DAYS = 30;
/** Of one conversation: as much as goes along with one question. The newest files are kept. */
const MAX_BYTES = ATTACHMENT_LIMITS.maxTotalMib * MIB;

export type Original = TextFile | MediaFile;

export const isMedia = (file: Original): file is MediaFile => "base64" in file;
/**
 * Counts the content before sealing: decoded bytes for media, UTF-8 bytes for text. So "aGk=" as
 * base64 counts 2, and the text "é" counts 2 as well.
 */
const sizeOf = (file: Original) =>
  isMedia(file) ? Buffer.byteLength(file.base64, "base64") : Buffer.byteLength(file.text);

export function createKeptOriginals({ db, now, use }: ServiceContext) {
  const [encryption, conversations] = [use(createEncryption), use(createConversations)];
  // Name and file are sealed apart, so that listing names never has to decrypt a whole file. The
  // conversation has no foreign key here, so its rows go through `dropOf` instead of a cascade.
  migrate(db, "kept-originals", [
    `CREATE TABLE kept_originals (
      key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      conversation_id TEXT NOT NULL, kept_at INTEGER NOT NULL, bytes INTEGER NOT NULL,
      name BLOB NOT NULL, file BLOB NOT NULL
    ) STRICT;
    CREATE INDEX kept_originals_by_conversation ON kept_originals (account_id, conversation_id)`,
  ]);
  interface Row {
    readonly key: number;
    readonly bytes: number;
    readonly name: Buffer;
  }
  type NamedRow = Omit<Row, "name"> & { readonly name: string };
  // Newest first, which both `keep` and `choose` rely on when they fill up the space. Rows past
  // their time are hidden here even before the expiry has deleted them.
  const select = db.prepare<[string, string, number], Row>(
    `SELECT key, bytes, name FROM kept_originals
     WHERE account_id = ? AND conversation_id = ? AND kept_at > ? ORDER BY key DESC`,
  );
  const selectAll = db.prepare<[string], { key: number; conversation_id: string; kept_at: number }>(
    "SELECT key, conversation_id, kept_at FROM kept_originals WHERE account_id = ? ORDER BY key",
  );
  const selectFile = db.prepare<[number], Buffer>("SELECT file FROM kept_originals WHERE key = ?").pluck();
  const insert = db.prepare("INSERT INTO kept_originals VALUES (NULL, ?, ?, ?, ?, ?, ?)");
  const drop = db.prepare("DELETE FROM kept_originals WHERE key = ?");
  const dropOf = db.prepare("DELETE FROM kept_originals WHERE account_id = ? AND conversation_id = ?");
  // The limit stands in a subquery because a plain SQLite DELETE takes none unless it is built
  // with that option.
  const dropOld = db.prepare(
    "DELETE FROM kept_originals WHERE key IN (SELECT key FROM kept_originals WHERE kept_at <= ? LIMIT ?)",
  );

  // Worked out anew on each call. A row exactly 30 days old is already hidden by `select` (>) and
  // may be deleted by `dropOld` (<=), so no row falls between the two.
  const oldest = () => now() - KEPT_DAYS * DAY_MS;
  use(createExpiry)("Old files of chats", (rows) => dropOld.run(oldest(), rows).changes);
  conversations.onUnreadable((accountId, id) => void dropOf.run(accountId, id));

  const list = (accountId: string, conversationId: string) =>
    select.all(accountId, conversationId, oldest()).map(({ name, ...row }) => ({
      ...row,
      name: encryption.decryptJson<string>(accountId, name),
    }));
  // The cast holds only for a key that has just been read from the table; for a deleted one there
  // would be nothing to decrypt.
  const open = (accountId: string, key: number) =>
    encryption.decryptJson<Original>(accountId, selectFile.get(key) as Buffer);
  /**
   * A text takes the place of an earlier file of its name. Phones call every photograph "image.jpg", so only the same one
   * does. To open all of them would hold everybody up.
   */
  function isReplaced(
    accountId: string,
    { key, name, bytes }: NamedRow,
    newer: readonly Original[],
  ): boolean {
    // Without a namesake, `every` is true of the empty list, no file is opened and the result is
    // false. One text among the namesakes is enough to replace the row, even if the row is a
    // picture.
    const namesakes = newer.filter((file) => file.name === name);
    if (!namesakes.every(isMedia)) return true;
    // The stored size sorts out most different pictures cheaply. Only a row with a namesake of
    // exactly the same size is decrypted and compared in full.
    const alike = namesakes.filter((file) => sizeOf(file) === bytes);
    const older = alike.length > 0 ? open(accountId, key) : undefined;
    return older !== undefined && isMedia(older) && alike.some(({ base64 }) => base64 === older.base64);
  }

  // A generator, so that the files are decrypted one at a time as the export is read, and not all
  // held at once.
  function* exportOf(accountId: string) {
    for (const { key, conversation_id, kept_at } of selectAll.all(accountId))
      yield { conversation_id, kept_since: isoDate(kept_at), file: open(accountId, key) };
  }
  use(createAccountExport).add((accountId) => ({ kept_originals: exportOf(accountId) }));

  // One transaction: if sealing or inserting fails, the replaced files are still there.
  const keep = db.transaction((accountId: string, conversationId: string, files: readonly Original[]) => {
    const seal = (value: unknown) => encryption.encryptJson(accountId, value);
    // Must come before the inserts: afterwards the new files would be in the list too, match
    // themselves and be dropped.
    for (const row of list(accountId, conversationId))
      if (isReplaced(accountId, row, files)) drop.run(row.key);
    for (const file of files)
      insert.run(accountId, conversationId, now(), sizeOf(file), seal(file.name), seal(file));
    let bytes = 0;
    // Lists again, now with the new files at the front. Dropped rows still count in the sum, so
    // everything older than the first that does not fit goes too. With a limit of 10 and sizes 6,
    // 5, 1 from the newest, the sums are 6, 11, 12 and only the first stays.
    for (const row of list(accountId, conversationId)) {
      bytes += row.bytes;
      if (bytes > MAX_BYTES) drop.run(row.key);
    }
  });

  return {
    listNames: (accountId: string, conversationId: string): string[] =>
      list(accountId, conversationId).map(({ name }) => name),

    /** The newest that fit beside the question's own files, in the order in which they came. */
    choose(
      accountId: string,
      conversationId: string,
      own: readonly Original[],
      isWanted: (name: string) => boolean,
    ): Original[] {
      // The question's own files take their share of count and size first; earlier ones get what
      // is left.
      let [count, bytes] = [own.length, sumBy(own, sizeOf)];
      const chosen = list(accountId, conversationId).flatMap((row) => {
        // Unlike in `keep`, a skipped file adds nothing, so a smaller, older one may still fit:
        // with a limit of 10 and sizes 6, 5, 1, the 6 and the 1 are taken.
        const fits = count < ATTACHMENT_LIMITS.maxFiles && bytes + row.bytes <= MAX_BYTES;
        // `isReplaced` comes last because it may have to decrypt the file.
        if (!fits || !isWanted(row.name) || isReplaced(accountId, row, own)) return [];
        count += 1;
        bytes += row.bytes;
        return { ...open(accountId, row.key), isEarlier: true };
      });
      // Chosen from the newest back, so turned round to give the order of arrival.
      return chosen.reverse();
    },

    keep: (accountId: string, conversationId: string, files: readonly Original[]): void =>
      keep(accountId, conversationId, files),
  };
}
