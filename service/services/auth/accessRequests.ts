/** The people who asked for access and wait for an operator's yes. */
import type { AccessRequest } from "#common/api/admin/access.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { notFound, refuse } from "../../errors.ts";
import { createAccounts } from "../accounts.ts";
import { createQueueNotices } from "../notifications/queueNotices.ts";
import { createInvitations } from "./invitations.ts";

/** The oldest make room for new ones: a flood of made-up requests closes the door to nobody. */
const KEPT = 1_000;

export function createAccessRequests(context: ServiceContext) {
  const { db, now, use } = context;
  const [accounts, invitations] = [use(createAccounts), use(createInvitations)];
  const notices = createQueueNotices(context, {
    kind: "access_request",
    title: "Somebody asks for access",
    body: "Nobody gets an account before you say yes.",
    path: "/app/admin/access",
  });
  migrate(db, "access-requests", [
    `CREATE TABLE access_requests (email TEXT PRIMARY KEY, name TEXT NOT NULL, asked_at INTEGER NOT NULL) STRICT;
    CREATE TRIGGER access_request_of_account AFTER INSERT ON accounts BEGIN
      DELETE FROM access_requests WHERE email = new.email;
    END`,
  ]);
  const insert = db.prepare("INSERT OR IGNORE INTO access_requests VALUES (?, ?, ?)");
  const remove = db.prepare("DELETE FROM access_requests WHERE email = ?");
  const removeUntil = db.prepare("DELETE FROM access_requests WHERE asked_at <= ?");
  const trim = db.prepare(
    `DELETE FROM access_requests WHERE rowid IN (SELECT rowid FROM access_requests ORDER BY asked_at DESC, rowid DESC LIMIT -1 OFFSET ${KEPT})`,
  );
  const select = db.prepare<[], { email: string; name: string; asked_at: number }>(
    "SELECT * FROM access_requests ORDER BY asked_at",
  );
  const take = (email: string) => {
    if (remove.run(email).changes === 0) throw notFound("This request has been decided already.");
  };

  const approve = db.transaction((email: string): void => {
    // What came with the request goes with it, unless it has led to an invitation.
    invitations.letRegister(email);
    take(email);
    invitations.invite(email);
  });

  return {
    ask(email: string, name: string): void {
      if (accounts.isEmpty())
        throw refuse(409, "not_set_up", "Whoever runs this service has not set it up yet. Ask again later.");
      if (insert.run(email, name, now()).changes === 0) return;
      trim.run();
      notices.tell(accounts.listOperators());
    },
    list(): AccessRequest[] {
      notices.noteLook();
      return select
        .all()
        .map(({ asked_at, ...request }) => ({ ...request, asked_at: new Date(asked_at).toISOString() }));
    },
    approve: (email: string): void => approve(email),
    decline: take,
    /** Those that had come by then, and not what an operator has not seen yet. */
    declineUntil: (askedAt: string): void => void removeUntil.run(Date.parse(askedAt)),
  };
}
