/** Tells an account what happened: `notify` stores a notice and sends it to the account's open tabs. */

import { randomUUID } from "node:crypto";
import { MAX_NOTIFICATIONS, type Notification } from "#common/api/notifications.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createEncryption } from "../encryption.ts";
import { createEvents } from "../events.ts";
import { createNotificationDelivery, writeTrims } from "./notificationDelivery.ts";
import type { Notice } from "./notificationRules.ts";

type Row = Omit<Notification, "read"> & { read: 0 | 1 };

export const notificationTopic = (accountId: string) => `notifications ${accountId}`;

export function createNotifications(context: ServiceContext) {
  const { db, now, use } = context;
  // A notice can quote the result of a routine or an agent, which is encrypted too.
  const encryption = use(createEncryption);
  migrate(db, "notifications", [
    `CREATE TABLE notifications (
      key INTEGER PRIMARY KEY, id TEXT NOT NULL, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      kind TEXT NOT NULL, title TEXT NOT NULL, body TEXT NOT NULL, path TEXT, created_at TEXT NOT NULL,
      read INTEGER NOT NULL DEFAULT 0
    ) STRICT;
    CREATE INDEX notifications_by_account ON notifications (account_id, key);
    CREATE TABLE notification_once_keys (
      account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, once_key TEXT NOT NULL,
      PRIMARY KEY (account_id, once_key)
    ) STRICT, WITHOUT ROWID`,
    `ALTER TABLE notifications ADD COLUMN sender_id TEXT REFERENCES accounts ON DELETE CASCADE;
    CREATE INDEX notifications_by_sender ON notifications (sender_id) WHERE sender_id NOT NULL`,
    encryption.encryptColumn("notifications", "title"),
    encryption.encryptColumn("notifications", "body"),
    // A key can name its sender, as that of a connection request does.
    `CREATE TRIGGER once_keys_naming_account AFTER DELETE ON accounts BEGIN
      DELETE FROM notification_once_keys WHERE instr(once_key, old.id);
    END`,
  ]);
  const events = use(createEvents);
  const claimOnceKey = db.prepare("INSERT OR IGNORE INTO notification_once_keys VALUES (?, ?)");
  const insert = db.prepare(
    `INSERT INTO notifications (id, account_id, kind, title, body, path, created_at, sender_id)
     VALUES ($id, $accountId, $kind, $title, $body, $path, $created_at, $senderId)`,
  );
  const trims = writeTrims("notifications", "account_id = $accountId").map((sql) => db.prepare(sql));
  const selectLatest = db.prepare<[string, string | null, number], Row>(
    `SELECT id, kind, title, body, path, created_at, read FROM notifications
     WHERE account_id = ? AND kind = coalesce(?, kind) ORDER BY key DESC LIMIT ?`,
  );
  const selectUnread = db
    .prepare<[string], number>("SELECT count(*) FROM notifications WHERE account_id = ? AND read = 0")
    .pluck();
  const updateRead = db.prepare(
    `UPDATE notifications SET read = 1
     WHERE account_id = $accountId AND ($ids IS NULL OR id IN (SELECT value FROM json_each($ids)))`,
  );

  const list = (accountId: string, limit: number, kind?: string): Notification[] =>
    selectLatest.all(accountId, kind ?? null, limit).map((row) => ({
      ...row,
      title: encryption.decryptCell(accountId, row.title),
      body: encryption.decryptCell(accountId, row.body),
      read: row.read === 1,
    }));
  use(createAccountExport).add((accountId) => ({ notifications: list(accountId, MAX_NOTIFICATIONS) }));

  function showInApp(accountId: string, { kind, title, body, path, senderId }: Notice): void {
    const created_at = new Date(now()).toISOString();
    const notification: Notification = {
      id: randomUUID(),
      kind,
      title,
      body,
      path: path ?? null,
      created_at,
      read: false,
    };
    insert.run({
      ...notification,
      title: encryption.encryptCell(accountId, title),
      body: encryption.encryptCell(accountId, body),
      accountId,
      senderId: senderId ?? null,
    });
    for (const trim of trims) trim.run({ accountId, senderId: senderId ?? null });
    events.publish(notificationTopic(accountId), notification);
  }
  const deliver = createNotificationDelivery(context, showInApp);

  return {
    /** Reaches the account in the app and by mail, as its notification settings say. */
    notify(accountId: string, { onceKey, ...notice }: Notice): void {
      if (onceKey !== undefined && claimOnceKey.run(accountId, onceKey).changes === 0) return;
      deliver(accountId, notice);
    },

    /** The newest first. */
    list,
    countUnread: (accountId: string): number => selectUnread.get(accountId) ?? 0,
    markRead: (accountId: string, ids: readonly string[] | "all"): void =>
      void updateRead.run({ accountId, ids: ids === "all" ? null : JSON.stringify(ids) }),
  };
}
