/** Takes a notice to the channels that the account wants, holds it back in quiet hours, and rolls activity up. */

import { MAX_NOTIFICATIONS } from "#common/api/notifications.ts";
import { groupBy } from "#common/figures.ts";
import type { NotificationPrefs } from "#common/notifications.ts";
import { DAY_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccountExport } from "../accountExport.ts";
import { createAccounts } from "../accounts.ts";
import { createEncryption } from "../encryption.ts";
import { createMailbox } from "../mailbox.ts";
import { createScheduler } from "../scheduler.ts";
import { createNotificationRules, type Notice, tierOf } from "./notificationRules.ts";
import { createTelegram } from "./telegram.ts";

/** Why a notice waits; also the kind of the job that ends the wait. */
type Queue = "quiet-hours" | "activity-digest";

const LISTED_IN_DIGEST = 20;
/** In one of its lines. */
const NAMED_IN_DIGEST = 5;
/** What one other person causes: their script could else push out all that the service and everybody else say. */
const KEPT_OF_SENDER = 100;

/** Deletes the oldest of an account's notices, and of those by `$senderId`. */
export function writeTrims(table: string, which: string): string[] {
  const keep = (rows: string, most: number) => `DELETE FROM ${table} WHERE ${rows} AND key <= (
    SELECT key FROM ${table} WHERE ${rows} ORDER BY key DESC LIMIT 1 OFFSET ${most})`;
  return [keep(`${which} AND sender_id = $senderId`, KEPT_OF_SENDER), keep(which, MAX_NOTIFICATIONS)];
}

const digestPeriod = ({ tiers }: NotificationPrefs): number =>
  tiers.digest?.cadence === "weekly" ? 7 * DAY_MS : DAY_MS;

/** As in "A task is yours now: “Feed”, “Count”". All its notices have the same title. */
function writeDigestLine(notices: readonly [Notice, ...Notice[]]): string {
  const names = [...new Set(notices.flatMap(({ about }) => about ?? []))].slice(0, NAMED_IN_DIGEST);
  const line = [notices[0].title, names.join(", ")].filter(Boolean).join(": ");
  return notices.length === Math.max(names.length, 1) ? line : `${line} (${notices.length} times)`;
}

export function createNotificationDelivery(
  { db, now, log, use, config }: ServiceContext,
  showInApp: (accountId: string, notice: Notice) => void,
) {
  const [accounts, rules] = [use(createAccounts), use(createNotificationRules)];
  const [mailbox, scheduler] = [use(createMailbox), use(createScheduler)];
  const [encryption, telegram] = [use(createEncryption), use(createTelegram)];
  migrate(db, "waiting-notices", [
    `CREATE TABLE waiting_notices (
      key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, queue TEXT NOT NULL,
      notice TEXT NOT NULL
    ) STRICT;
    CREATE INDEX waiting_notices_by_account ON waiting_notices (account_id, queue)`,
    "ALTER TABLE waiting_notices ADD COLUMN sender_id TEXT REFERENCES accounts ON DELETE CASCADE",
    encryption.encryptColumn("waiting_notices", "notice"),
  ]);
  const insert = db.prepare(
    "INSERT INTO waiting_notices (account_id, queue, notice, sender_id) VALUES (?, ?, ?, ?)",
  );
  /** All of them are delivered together. The list in the app holds no more either, and the oldest make room there, too. */
  const trims = writeTrims("waiting_notices", "account_id = $accountId AND queue = $queue").map((sql) =>
    db.prepare(sql),
  );
  const takeAll = db.prepare<[string, Queue], { key: number; notice: string }>(
    "DELETE FROM waiting_notices WHERE account_id = ? AND queue = ? RETURNING key, notice",
  );

  const selectAll = db
    .prepare<[string], string>("SELECT notice FROM waiting_notices WHERE account_id = ?")
    .pluck();
  const open = (accountId: string, cell: string): Notice =>
    JSON.parse(encryption.decryptCell(accountId, cell));
  use(createAccountExport).add((accountId) => ({
    waiting_notifications: selectAll.all(accountId).map((cell) => open(accountId, cell)),
  }));

  function enqueue(accountId: string, queue: Queue, notice: Notice, dueAt: number): void {
    insert.run(
      accountId,
      queue,
      encryption.encryptCell(accountId, JSON.stringify(notice)),
      notice.senderId ?? null,
    );
    for (const trim of trims) trim.run({ accountId, queue, senderId: notice.senderId ?? null });
    const earliest = Math.min(dueAt, scheduler.findDueTime(queue, accountId) ?? dueAt);
    scheduler.schedule({ kind: queue, key: accountId, accountId, dueAt: earliest });
  }

  /** The projects' own service needs this one to start, through invitations. */
  const hasLeft = (accountId: string, { senderId, scope }: Notice): boolean =>
    senderId !== undefined &&
    scope?.kind === "project" &&
    !db
      .prepare(
        `SELECT 1 FROM projects WHERE id = $id AND (account_id = $accountId
           OR team_id IN (SELECT space_id FROM space_members WHERE account_id = $accountId))`,
      )
      .get({ id: scope.id, accountId });

  /** What others do in a project is nothing for whoever was removed from its team meanwhile. */
  const dequeue = (accountId: string, queue: Queue): Notice[] =>
    takeAll
      .all(accountId, queue)
      .sort((a, b) => a.key - b.key)
      .map(({ notice }) => open(accountId, notice))
      .filter((notice) => !hasLeft(accountId, notice));

  /** Answers whether it was sent. */
  function sendMail(accountId: string, { kind, title, body, path, senderId }: Notice): boolean {
    const mail = { subject: title, text: body, ...(path && { path }) };
    if (senderId !== undefined && senderId !== accountId)
      return mailbox.sendFor(senderId, { to: accounts.get(accountId).email, ...mail });
    return mailbox.sendToOwner(accountId, mail, tierOf(kind) === "safety" ? kind : undefined);
  }

  function deliver(accountId: string, notice: Notice): void {
    const tier = tierOf(notice.kind);
    const channels = notice.channels ?? rules.chooseChannels(accountId, notice.kind, notice.scope);
    if (channels.length === 0) return;
    const quietUntil = tier === "safety" ? undefined : rules.findEndOfQuietHours(accountId);
    if (quietUntil) {
      enqueue(accountId, "quiet-hours", notice, quietUntil);
      return;
    }
    const { kind, title, body, path, senderId, about, scope } = notice;
    /** For what goes out as the service's own words. */
    const clean = (text: string) => (senderId ? mailbox.cleanWords(senderId, text) : text);
    if (channels.includes("in_app")) showInApp(accountId, notice);
    const isInTelegram = channels.includes("telegram") && telegram.findLink(accountId) !== undefined;
    if (isInTelegram) {
      const address = path && new URL(path, config.webOrigin).href;
      // Telegram makes a link of any address, and the bot speaks for the service.
      const words = [title, body].map(clean);
      telegram
        .send(accountId, [...words, address].filter(Boolean).join("\n\n"))
        .catch(() => {
          // No notice is lost because a chat was blocked or Telegram is down.
          if (!channels.includes("in_app")) showInApp(accountId, notice);
        })
        // By then the account can be gone or the disk full, which must not end the service.
        .catch((failure) => log(`A notice was not stored: ${messageOf(failure)}`));
    }
    if (notice.isMailed) return;
    const mayMail = tier === "safety" || mailbox.mayWriteTo(accountId);
    const isWanted = channels.includes("email") && mayMail;
    const isMailed = isWanted && !notice.isWithoutMail && sendMail(accountId, notice);
    // What is not mailed, to an unconfirmed address or at the end of the day's mails, must not swallow an invitation.
    const isLost = !isMailed && !channels.includes("in_app") && !isInTelegram;
    if (isLost && (isWanted || (!mayMail && tier !== "digest"))) showInApp(accountId, notice);
    if (!isWanted && tier === "activity") {
      const dueAt = now() + digestPeriod(rules.get(accountId));
      const line = { kind, title: clean(title), body: "", about: about && clean(about), senderId, scope };
      enqueue(accountId, "activity-digest", line, dueAt);
    }
  }

  function moveQueue(accountId: string, kind: Queue, move: (dueAt: number) => number): void {
    const dueAt = scheduler.findDueTime(kind, accountId);
    if (dueAt !== undefined) scheduler.schedule({ kind, key: accountId, accountId, dueAt: move(dueAt) });
  }

  // New quiet hours and a new cadence hold for what waits already, too.
  rules.onChange((accountId, earlier) => {
    moveQueue(accountId, "quiet-hours", () => rules.findEndOfQuietHours(accountId) ?? now());
    const longer = digestPeriod(rules.get(accountId)) - digestPeriod(earlier);
    moveQueue(accountId, "activity-digest", (dueAt) => dueAt + longer);
  });

  scheduler.handle("quiet-hours", ({ key: accountId }) => {
    for (const notice of dequeue(accountId, "quiet-hours")) deliver(accountId, notice);
  });

  scheduler.handle("activity-digest", ({ key: accountId }) => {
    const notices = dequeue(accountId, "activity-digest");
    if (notices.length === 0) return;
    // Else an hourly agent would push the morning's failure out of the list.
    const lines = [...groupBy(notices, ({ title }) => title).values()].map(writeDigestLine);
    deliver(accountId, {
      kind: "activity_digest",
      title: `Your digest: ${notices.length} ${notices.length === 1 ? "update" : "updates"}`,
      body: lines.slice(-LISTED_IN_DIGEST).join("\n"),
    });
  });

  return deliver;
}
