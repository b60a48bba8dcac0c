/**
 * Keeps an encrypted copy of every conversation in its account's bucket. A table says what each object still needs,
 * so a save never waits for a bucket, and what an outage or a restart interrupts is done later.
 */
import type { BucketCopies, ByokMigration } from "#common/api/settings/storage.ts";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest } from "../../errors.ts";
import { hashToken } from "../auth/tokens.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createEncryption } from "../encryption.ts";
import { createScheduler } from "../scheduler.ts";
import { type BucketOwner, createBuckets } from "./buckets.ts";
import { deleteObject, putObject } from "./s3.ts";

const JOB = "bucket-copies";
const RETRY_MS = 5 * 60_000;
/** How long the removal of an account waits for its own bucket, whose server may be as slow as it likes. */
const FAREWELL_MS = 5 * 60_000;
/** One after another, the copies of years of conversations would take longer than that at any distant bucket. */
const DELETED_IN_A_ROW = 100;
const MOST_AT_ONCE = 20;

interface Copy {
  readonly bucket_id: number;
  readonly account_id: string;
  readonly conversation_id: string;
  /** Counts the changes that wait; one that arrives during a request is not lost. */
  readonly changes: number;
}

/** A client chooses a conversation's id, so only a harmless one becomes part of a path. */
const objectNameOf = ({ account_id, conversation_id: id }: Copy) =>
  `corvane/${account_id}/${/^[\w-]+$/.test(id) ? id : hashToken(id)}.enc`;

export function createBucketCopies({ db, now, use, onClose }: ServiceContext) {
  const [buckets, conversations] = [use(createBuckets), use(createConversations)];
  const [encryption, scheduler] = [use(createEncryption), use(createScheduler)];
  migrate(db, "bucket-copies", [
    `CREATE TABLE bucket_copies (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, conversation_id TEXT NOT NULL,
      bucket_id INTEGER NOT NULL REFERENCES buckets ON DELETE CASCADE, changes INTEGER NOT NULL DEFAULT 1,
      migration TEXT CHECK (migration IN ('waiting', 'copied')), PRIMARY KEY (account_id, conversation_id, bucket_id)
    ) STRICT;
    CREATE INDEX bucket_copies_by_bucket ON bucket_copies (bucket_id);
    CREATE INDEX bucket_copies_waiting ON bucket_copies (account_id) WHERE changes > 0;
    CREATE TABLE bucket_migrations (bucket_id INTEGER PRIMARY KEY REFERENCES buckets ON DELETE CASCADE, error TEXT) STRICT`,
  ]);
  const THE_COPY =
    "account_id = $account_id AND conversation_id = $conversation_id AND bucket_id = $bucket_id";
  const addChange = db.prepare(
    `INSERT INTO bucket_copies (account_id, conversation_id, bucket_id, migration) VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET changes = changes + 1, migration = coalesce(excluded.migration, migration)`,
  );
  const touchCopies = db.prepare(
    "UPDATE bucket_copies SET changes = changes + 1 WHERE account_id = ? AND conversation_id = ?",
  );
  // In another order each time: a copy that its bucket never takes must not keep all others waiting.
  const selectWaiting = db.prepare<[string], Copy>(
    "SELECT * FROM bucket_copies WHERE account_id = ? AND changes > 0 ORDER BY random()",
  );
  const selectAll = db.prepare<[string], Copy>("SELECT * FROM bucket_copies WHERE account_id = ?");
  const countAll = db
    .prepare<[string], number>("SELECT count(*) FROM bucket_copies WHERE account_id = ?")
    .pluck();
  const markWritten = db.prepare(
    `UPDATE bucket_copies SET changes = changes - $changes, migration = iif(migration IS NULL, NULL, 'copied') WHERE ${THE_COPY}`,
  );
  const markDeleted = db.prepare(`DELETE FROM bucket_copies WHERE ${THE_COPY} AND changes = $changes`);
  const beginMigration = db.prepare("INSERT OR REPLACE INTO bucket_migrations VALUES (?, NULL)");
  const setMigrationError = db.prepare("UPDATE bucket_migrations SET error = ? WHERE bucket_id = ?");
  const countWaiting = db
    .prepare<[number], number>("SELECT count(*) FROM bucket_copies WHERE bucket_id = ? AND changes > 0")
    .pluck();
  const selectWaitingAccounts = db
    .prepare<[number], string>(
      "SELECT DISTINCT account_id FROM bucket_copies WHERE bucket_id = ? AND changes > 0",
    )
    .pluck();
  function setError(bucketId: number, error: string | null): void {
    setMigrationError.run(error, bucketId);
    buckets.setError(bucketId, error);
  }
  const selectMigration = db.prepare<[number], { error: string | null; total: number; copied: number }>(
    `SELECT error, count(migration) AS total, total(migration = 'copied') AS copied
     FROM bucket_migrations LEFT JOIN bucket_copies USING (bucket_id) WHERE bucket_id = ? GROUP BY bucket_id`,
  );

  const schedule = (accountId: string, dueAt = now()) =>
    scheduler.schedule({ kind: JOB, key: accountId, accountId, dueAt });

  /** An account's requests run one after another, so that a write never overtakes a deletion. */
  const queues = new Map<string, Promise<unknown>>();
  function inTurn<T>(accountId: string, work: () => Promise<T>): Promise<T> {
    const turn = (queues.get(accountId) ?? Promise.resolve()).then(work, work).finally(() => {
      if (queues.get(accountId) === turn) queues.delete(accountId);
    });
    queues.set(accountId, turn);
    return turn;
  }
  let isClosing = false;
  onClose(() => {
    isClosing = true;
    return Promise.allSettled(queues.values());
  });

  /** Makes the object what the conversation is now. An end-to-end blob goes as it is: its passphrase opens it. */
  async function update(copy: Copy): Promise<void> {
    const bucket = buckets.findById(copy.bucket_id);
    if (!bucket) return;
    const conversation = conversations.find(copy.account_id, copy.conversation_id);
    if (conversation) {
      const blob = conversations.blobOf(copy.account_id, conversation);
      const body = conversation.encrypted ? Buffer.from(blob) : encryption.encrypt(copy.account_id, blob);
      await putObject(buckets.unlock(bucket), objectNameOf(copy), body);
    } else await deleteObject(buckets.unlock(bucket), objectNameOf(copy));
    (conversation ? markWritten : markDeleted).run(copy);
    setError(copy.bucket_id, null);
  }

  /** Does the work for each copy, and leaves a bucket alone after its first failure. Answers how many are not done. */
  async function forEachCopy(
    copies: readonly Copy[],
    work: (copy: Copy) => Promise<void>,
    atOnce = 1,
  ): Promise<number> {
    const failing = new Set<number>();
    let left = copies.length;
    const waiting = copies.values();
    async function workOff(): Promise<void> {
      for (const copy of waiting) {
        if (isClosing || failing.has(copy.bucket_id)) continue;
        try {
          await work(copy);
          left -= 1;
        } catch (failure) {
          failing.add(copy.bucket_id);
          setError(copy.bucket_id, messageOf(failure));
        }
      }
    }
    await Promise.all(Array.from({ length: atOnce }, workOff));
    return left;
  }

  scheduler.handle(JOB, ({ key: accountId }) => {
    // Stands from the start, so that a service that is killed meanwhile goes on by itself.
    schedule(accountId, now() + RETRY_MS);
    return inTurn(accountId, async () => {
      await forEachCopy(selectWaiting.all(accountId), update);
      if (!selectWaiting.get(accountId)) scheduler.cancel(JOB, accountId);
    });
  });

  conversations.onSaved((accountId, conversationId) => {
    const bucket = buckets.find(accountId) ?? buckets.find(null);
    if (!bucket) return;
    addChange.run(accountId, conversationId, bucket.id, null);
    schedule(accountId);
  });
  conversations.onRemoved((accountId, conversationId) => {
    if (touchCopies.run(accountId, conversationId).changes > 0) schedule(accountId);
  });

  const startMigration = db.transaction((accountId: string): number => {
    const bucket = buckets.find(accountId);
    if (!bucket) throw badRequest("Save your bucket first.");
    const all = conversations.listAll(accountId);
    beginMigration.run(bucket.id);
    for (const { id } of all) addChange.run(accountId, id, bucket.id, "waiting");
    schedule(accountId);
    return all.length;
  });

  return {
    /** Copies all of the account's conversations into its own bucket. Answers how many they are. */
    startMigration: (accountId: string): number => startMigration(accountId),

    /** How the copying into the owner's bucket goes; null without one. */
    describe(owner: BucketOwner): BucketCopies | null {
      const bucket = buckets.find(owner);
      return bucket ? { waiting: countWaiting.get(bucket.id) ?? 0, error: bucket.error } : null;
    },

    /** For a bucket that was mended: what waits goes at once. */
    retry(owner: BucketOwner): void {
      const bucket = buckets.find(owner);
      if (bucket) for (const accountId of selectWaitingAccounts.all(bucket.id)) schedule(accountId);
    },

    findMigration(accountId: string): ByokMigration | null {
      const found = selectMigration.get(buckets.find(accountId)?.id ?? 0);
      if (!found) return null;
      const counts = { total_count: found.total, migrated_count: found.copied };
      if (found.copied === found.total) return { status: "done", ...counts };
      if (found.error) return { status: "error", error_message: found.error, ...counts };
      return { status: found.copied > 0 ? "running" : "pending", ...counts };
    },

    count: (accountId: string): number => countAll.get(accountId) ?? 0,

    /** Deletes the account's objects in all buckets, and then runs `finish` with the number of those that remain. */
    removeAll: <T>(accountId: string, finish: (remaining: number) => T | Promise<T>): Promise<T> =>
      inTurn(accountId, async () => {
        const endsAt = now() + FAREWELL_MS;
        const deleteCopy = async (copy: Copy) => {
          const bucket = buckets.findById(copy.bucket_id);
          if (bucket?.owner && now() > endsAt) throw new Error("The bucket was too slow.");
          if (bucket) await deleteObject(buckets.unlock(bucket), objectNameOf(copy));
        };
        const copies = selectAll.all(accountId);
        const atOnce = Math.min(Math.ceil(copies.length / DELETED_IN_A_ROW), MOST_AT_ONCE);
        // Of thousands of requests a bucket refuses one or another.
        const remaining = await forEachCopy(
          copies,
          (copy) => deleteCopy(copy).catch(() => deleteCopy(copy)),
          atOnce,
        );
        return finish(remaining);
      }),
  };
}
