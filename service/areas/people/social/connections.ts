/** Connections between two accounts: asked for by one, accepted by the other, ended by either. */
import { randomUUID } from "node:crypto";
import type { SocialConnection } from "#common/api/people/social.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest, forbidden, notFound, refuse } from "../../../errors.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { HANDLE, NAME } from "../../../services/directory.ts";

/**
 * Keeps one row for each pair of accounts, whoever asked first. A row starts as pending and either
 * becomes accepted or is deleted, so a refusal leaves nothing behind and the pair can try again.
 * Reads and changes by id go through `requireOwn`, which finds only rows where the account is one
 * of the two sides. The table is created before the statements are prepared, since SQLite checks
 * table names when preparing.
 */
interface Connection {
  readonly id: string;
  readonly senderId: string;
  readonly recipientId: string;
  readonly status: SocialConnection["status"];
}

export function createSocialConnections({ db, use }: ServiceContext) {
  // The unique index sorts the two ids. A request from a to b and one from b to a both give the
  // pair (a, b), so the second can't be inserted.
  migrate(db, "social-connections", [
    `CREATE TABLE social_connections (
      id TEXT PRIMARY KEY, sender_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
      recipient_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, status TEXT NOT NULL
    ) STRICT;
    CREATE UNIQUE INDEX social_connections_by_pair
      ON social_connections (min(sender_id, recipient_id), max(sender_id, recipient_id));
    CREATE INDEX social_connections_by_sender ON social_connections (sender_id);
    CREATE INDEX social_connections_by_recipient ON social_connections (recipient_id)`,
  ]);
  // Needs `$accountId` bound in each statement that includes it.
  const OWN = "(sender_id = $accountId OR recipient_id = $accountId)";
  // Both uses of `iif` look from the reader's side. If a asked b, then b reads "received" with the
  // handle of a, and a reads "sent" with the handle of b.
  const selectAll = db.prepare<[object], SocialConnection>(
    `SELECT c.id, status, iif(sender_id = $accountId, 'sent', 'received') AS direction, ${HANDLE} AS handle,
       ${NAME} AS display_name
     FROM social_connections c JOIN accounts ON accounts.id = iif(sender_id = $accountId, recipient_id, sender_id)
     WHERE ${OWN} ORDER BY c.rowid DESC`,
  );
  const selectOne = db.prepare<[object], Connection>(
    `SELECT id, sender_id AS senderId, recipient_id AS recipientId, status FROM social_connections
     WHERE id = $id AND ${OWN}`,
  );
  // OR IGNORE turns a clash with the pair index into zero changes, which `request` reads as a
  // refusal.
  const insert = db.prepare("INSERT OR IGNORE INTO social_connections VALUES (?, ?, ?, 'pending')");
  const accept = db.prepare("UPDATE social_connections SET status = 'accepted' WHERE id = ?");
  const remove = db.prepare("DELETE FROM social_connections WHERE id = ?");

  const list = (accountId: string): SocialConnection[] => selectAll.all({ accountId });
  use(createAccountExport).add((accountId) => ({ connections: list(accountId) }));

  // Somebody else's connection gets the same 404 as a missing one, so ids can't be probed.
  function requireOwn(accountId: string, id: string): Connection {
    const connection = selectOne.get({ accountId, id });
    if (!connection) throw notFound("This connection no longer exists.");
    return connection;
  }

  return {
    list,
    request(senderId: string, recipientId: string): void {
      // The pair index wouldn't stop this, as (a, a) is unique the first time.
      if (senderId === recipientId) throw badRequest("You cannot connect with yourself.");
      if (insert.run(randomUUID(), senderId, recipientId).changes === 0)
        throw refuse(409, "already_connected", "You are connected already, or a request is pending.");
    },
    /** Checks that the account has received the request. */
    answer(accountId: string, id: string, action: "accept" | "reject"): Connection {
      const connection = requireOwn(accountId, id);
      if (connection.recipientId !== accountId) throw forbidden("Only the receiver can answer a request.");
      if (connection.status !== "pending")
        throw refuse(409, "answered", "This request has been answered already.");
      // Rejecting deletes the row. The connection returned below was read before this, so its
      // status still says pending; the caller needs its `senderId`.
      (action === "accept" ? accept : remove).run(id);
      return connection;
    },
    // Open to both sides and in either status: it withdraws or declines a request as well as
    // ending a connection.
    remove: (accountId: string, id: string): void => void remove.run(requireOwn(accountId, id).id),
  };
}
