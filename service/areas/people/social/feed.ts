/** The feed. What happens in a group is shown to its members alone, everything else to the actor's connections. */

import { randomUUID } from "node:crypto";
import type { FeedEvent } from "#common/api/people/social.ts";
import { isoDate } from "#node/commands.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { HANDLE } from "../../../services/directory.ts";
import { createSocialConnections } from "./connections.ts";
import { createGroups } from "./groups.ts";

/**
 * Records what people do as rows keyed by their time, and reads them back newest first, one page
 * at a time. Who may see an event isn't stored with it but worked out on each read, from today's
 * group members and accepted connections. Each new event also trims the actor's older ones, so the
 * table stays bounded for each person.
 */
type Action = "connected" | "added_member" | "created_thread";
type Row = { id: string; action: Action; handle: string; title: string | null; at: number };

/** Of one person. */
const KEPT = 1_000;

export function createFeed({ db, now, use }: ServiceContext) {
  // Called for their tables alone. The statements below name `social_connections` and
  // `social_group_members`, and couldn't be prepared before those exist.
  use(createSocialConnections);
  use(createGroups);
  migrate(db, "social-feed", [
    `CREATE TABLE social_events (
      at INTEGER PRIMARY KEY, id TEXT NOT NULL, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      action TEXT NOT NULL, group_id TEXT REFERENCES social_groups ON DELETE CASCADE, title TEXT
    ) STRICT`,
    "CREATE INDEX social_events_by_account ON social_events (account_id, at)",
  ]);
  const insert = db.prepare(
    "INSERT OR IGNORE INTO social_events VALUES ($at, $id, $accountId, $action, $groupId, $title)",
  );
  const remove = db.prepare(
    "DELETE FROM social_events WHERE account_id = ? AND action = ? AND group_id = ? AND title = ?",
  );
  /** Whoever reads the feed passes by all that others have done. */
  const trim = db.prepare(
    `DELETE FROM social_events WHERE account_id = $accountId AND at <= (
       SELECT at FROM social_events WHERE account_id = $accountId ORDER BY at DESC LIMIT 1 OFFSET ${KEPT}
     )`,
  );
  // An event with a group is shown to whoever is a member now: joining reveals earlier events,
  // leaving hides them. An event without one goes to accepted connections, so actors don't see
  // their own.
  const select = db.prepare<[object], Row>(
    `SELECT e.id, action, ${HANDLE} AS handle, title, at FROM social_events e JOIN accounts ON accounts.id = account_id
     WHERE at < $before AND iif(group_id NOT NULL,
       group_id IN (SELECT group_id FROM social_group_members WHERE account_id = $accountId),
       account_id IN (SELECT iif(sender_id = $accountId, recipient_id, sender_id) FROM social_connections
         WHERE status = 'accepted' AND (sender_id = $accountId OR recipient_id = $accountId)))
     ORDER BY at DESC LIMIT $limit`,
  );
  const selectOwn = db.prepare("SELECT at, action, group_id, title FROM social_events WHERE account_id = ?");
  use(createAccountExport).add((accountId) => ({ feed_events: selectOwn.all(accountId) }));

  return {
    record(accountId: string, action: Action, inGroup?: { groupId: string; title: string }): void {
      // The nulls are defaults, which `inGroup` overwrites when given. If time 5000 is taken, the
      // insert below changes nothing and 5001 is tried.
      const event = { id: randomUUID(), accountId, action, groupId: null, title: null, ...inGroup };
      // The time is the paging cursor, so no two events may share one.
      for (let at = now(); insert.run({ ...event, at }).changes === 0; at++);
      // With 1,001 events, the offset of 1,000 lands on the oldest, which is deleted. With 1,000
      // or fewer the subquery gives NULL, and nothing is.
      trim.run({ accountId });
    },

    /** For what has been taken back. */
    forget: (
      accountId: string,
      action: Action,
      { groupId, title }: { groupId: string; title: string },
    ): void => void remove.run(accountId, action, groupId, title),

    // `before` is exclusive: passing the time of the last item seen gives the next page. The
    // default lies beyond all times, so it gives the first page. Events without a title carry no
    // `metadata` at all.
    list: (accountId: string, limit: number, before = Number.MAX_SAFE_INTEGER): FeedEvent[] =>
      select.all({ accountId, limit, before }).map(({ id, action, handle, title, at }) => ({
        id,
        action,
        actor: { handle },
        ...(title !== null && { metadata: { title } }),
        createdAt: isoDate(at),
      })),
  };
}
