/** The comments and the attached links of a task. */
import { randomUUID } from "node:crypto";
import type { WorkAttachment, WorkComment } from "#common/api/work/tasks.ts";
import { foldForSearch } from "#common/foldText.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import { createPoliteYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../../context.ts";
import { forbidden, notFound } from "../../../errors.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createWorkItems, type Item } from "./items.ts";

/**
 * Both ids can be null: an attempt's comment has no author_id, and an account's comment loses its
 * author_id when that account is deleted.
 */
export type MayDelete = (comment: Pick<WorkComment, "attempt_id"> & { author_id: string | null }) => boolean;

export function createItemNotes({ db, now, use }: ServiceContext) {
  // The work items come first, since the migration below refers to their table and also changes
  // its rows.
  const [items, directory] = [use(createWorkItems), use(createDirectory)];
  migrate(db, "work-item-notes", [
    `CREATE TABLE work_comments (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL, item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      body TEXT NOT NULL, attempt_id TEXT, created_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX work_comments_by_item ON work_comments (item_id);
    CREATE TABLE work_attachments (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL, item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE,
      name TEXT NOT NULL, url TEXT NOT NULL
    ) STRICT;
    CREATE INDEX work_attachments_by_item ON work_attachments (item_id)`,
    "ALTER TABLE work_comments ADD COLUMN author_id TEXT REFERENCES accounts ON DELETE SET NULL",
    // Earlier versions kept the words of deleted tasks.
    `DELETE FROM work_comments WHERE item_id IN (SELECT id FROM work_items WHERE is_archived);
    DELETE FROM work_attachments WHERE item_id IN (SELECT id FROM work_items WHERE is_archived);
    DELETE FROM work_items WHERE is_archived AND source IS NULL;
    UPDATE work_items SET title = '', description = NULL, acceptance_criteria = NULL, labels = '[]',
  assignment = '{"kind":"unassigned"}' WHERE is_archived`,
  ]);
  // Newest first, so that a cut by length leaves out the oldest comments. The order goes by key,
  // as several comments can share one created_at.
  const selectComments = db.prepare<[string], Omit<WorkComment, "author"> & { author_id: string | null }>(
    "SELECT id, body, attempt_id, created_at, author_id FROM work_comments WHERE item_id = ? ORDER BY key DESC",
  );
  // Keys alone, so that a search holds one body at a time in memory, however many comments a task
  // has.
  const selectKeys = db
    .prepare<[string], number>("SELECT key FROM work_comments WHERE item_id = ? ORDER BY key")
    .pluck();
  const selectBody = db.prepare<[number], string>("SELECT body FROM work_comments WHERE key = ?").pluck();
  const insertComment = db.prepare(
    "INSERT INTO work_comments (id, item_id, body, attempt_id, author_id, created_at) VALUES (?, ?, ?, ?, ?, ?)",
  );
  const selectAttachments = db.prepare<[string], WorkAttachment>(
    "SELECT id, name, url FROM work_attachments WHERE item_id = ? ORDER BY key",
  );
  const insertAttachment = db.prepare(
    "INSERT INTO work_attachments (id, item_id, name, url) VALUES (?, ?, ?, ?)",
  );
  const removeAttachment = db.prepare("DELETE FROM work_attachments WHERE item_id = ? AND id = ?");

  // The item_id is part of the condition, so an id from another task removes nothing.
  const removeComment = db.prepare("DELETE FROM work_comments WHERE item_id = ? AND id = ?");
  // Reads from the newest back until the length is used up, then turns the list round, so that
  // callers get the oldest of the kept ones first.
  const readComments = (item: Item) =>
    takeWithinLength(selectComments.iterate(item.id), ({ body }) => body.length).reverse();

  return {
    /** Given `mayDelete`, also with what the reader may delete of them. */
    listComments(item: Item, mayDelete?: MayDelete): WorkComment[] {
      // One naming function serves the whole list. The raw author_id goes to mayDelete but not
      // into the result, where author takes its place and stays null if there is no author_id.
      const nameOf = directory.nameAuthors();
      return readComments(item).map(({ author_id, ...comment }) => ({
        ...comment,
        author: author_id && nameOf(author_id),
        ...(mayDelete && { may_delete: mayDelete({ ...comment, author_id }) }),
      }));
    },
    removeComment(item: Item, id: string, mayDelete: MayDelete): void {
      // Looks among the same comments that listComments gives, so one that was cut off there
      // counts as not found here. An unknown id is reported before the right to delete is asked.
      const comment = readComments(item).find((known) => known.id === id);
      if (!comment) throw notFound();
      if (!mayDelete(comment)) throw forbidden("Somebody else has written this comment.");
      removeComment.run(item.id, id);
      items.announce(item);
    },
    /** The tasks whose comments hold the words. Some of these may stand in the task itself. */
    async findItems(projectId: string, text: string): Promise<string[]> {
      // Words and texts are folded alike, or the comparisons with includes below would miss
      // matches.
      const words = text.split(/\s+/).map(foldForSearch);
      const found: string[] = [];
      const yieldIfDue = createPoliteYielder();
      for (const id of items.listIds(projectId)) {
        // Shrinks from comment to comment, so the words may be spread over several. For "red
        // door", one comment with "red" leaves "door", and a later one with "door" leaves nothing.
        let missing = words;
        for (const key of selectKeys.all(id)) {
          // The keys were read before the pauses, so a comment may be gone by now. It then counts
          // as empty.
          const body = foldForSearch(selectBody.get(key) ?? "");
          missing = missing.filter((word) => !body.includes(word));
          await yieldIfDue();
        }
        // At least one word must have stood in a comment. A task that matches by its title or
        // description alone is left out. The task is read only now, and find gives nothing if it
        // was deleted during a pause.
        const item = missing.length < words.length && items.find(id);
        if (item) {
          const texts = [item.title, item.description ?? ""].map(foldForSearch);
          // Each word that no comment held must stand in the title or the description, not all of
          // them in the same one.
          if (missing.every((word) => texts.some((one) => one.includes(word)))) found.push(id);
        }
        // Tasks without comments never reach the pause in the inner loop, so a long row of them
        // needs this one.
        await yieldIfDue();
      }
      return found;
    },
    /** Written by an account or by an attempt. */
    addComment(item: Item, body: string, by: { authorId: string } | { attemptId: string }): void {
      // Exactly one of the two is set, the other is stored as null.
      const [attemptId, authorId] = "authorId" in by ? [null, by.authorId] : [by.attemptId, null];
      insertComment.run(randomUUID(), item.id, body, attemptId, authorId, isoDate(now()));
      // Announced after the write, so that whoever reloads on the event finds the comment. Notes
      // leave the task's revision as it is, so they cause no conflict for somebody who is editing
      // the task.
      items.announce(item);
    },
    // Oldest first, unlike the comments, so a cut by length leaves out the newest links.
    listAttachments: (item: Item) =>
      takeWithinLength(selectAttachments.iterate(item.id), ({ name, url }) => name.length + url.length),
    addAttachment(item: Item, { name, url }: Omit<WorkAttachment, "id">): WorkAttachment {
      const id = randomUUID();
      insertAttachment.run(id, item.id, name, url);
      items.announce(item);
      return { id, name, url };
    },
    removeAttachment(item: Item, id: string): void {
      // No row changes for an unknown id or for a link of another task. Nothing is announced then.
      if (removeAttachment.run(item.id, id).changes === 0) throw notFound();
      items.announce(item);
    },
  };
}
