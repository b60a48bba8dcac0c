/** Who may register: the first visitor, who runs the service, and after that whoever was invited. */
import type { Database } from "../database.ts";
import type { Accounts } from "./accounts.ts";
import { refuse } from "./family.ts";
import type { Mailbox } from "./mailbox.ts";

/**
 * Keeps two tables of email addresses, one of invitations and one of parental consents, and
 * answers from them. A missing invitation makes check throw and so stops its caller, whereas
 * hasParentalConsent only reports. Addresses are matched exactly as written, capitals included, so
 * callers must use one spelling for storing and for asking.
 */
export type Invitations = ReturnType<typeof createInvitations>;

export function createInvitations(options: {
  db: Database;
  now: () => number;
  accounts: Accounts;
  mailbox: Mailbox;
}) {
  const { db, now, accounts, mailbox } = options;
  // The tables must exist before the statements below are prepared, because SQLite resolves table
  // names at that point.
  db.exec(`CREATE TABLE IF NOT EXISTS invitations (email TEXT PRIMARY KEY, invited_at INTEGER NOT NULL) STRICT;
    CREATE TABLE IF NOT EXISTS parental_consents (email TEXT PRIMARY KEY, given_at INTEGER NOT NULL) STRICT`);
  const invited = db.prepare("SELECT 1 FROM invitations WHERE email = ?");
  const consented = db.prepare("SELECT 1 FROM parental_consents WHERE email = ?");

  return {
    areNeeded: () => !accounts.isEmpty(),

    invite(email: string): void {
      // A repeated invitation keeps the first invited_at, yet the mail below is sent again.
      db.prepare("INSERT OR IGNORE INTO invitations VALUES (?, ?)").run(email, now());
      mailbox.send({
        to: email,
        subject: "Your invitation to Corvane",
        text: "You can create your account now, with exactly this email address.",
        path: "/register",
      });
    },

    // Lets any address pass while there are no accounts. Passing does not use up the invitation.
    check(email: string): void {
      if (!accounts.isEmpty() && !invited.get(email))
        throw refuse(403, "invite_required", "This email address has not been invited.");
    },

    hasParentalConsent: (email: string): boolean => consented.get(email) !== undefined,
    giveParentalConsent: (email: string) =>
      void db.prepare("INSERT OR IGNORE INTO parental_consents VALUES (?, ?)").run(email, now()),
  };
}
