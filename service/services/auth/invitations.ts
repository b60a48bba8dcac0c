/** Who may register: the first visitor, who runs the service, and after that whoever was invited, to the service or into a space. */
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createAccounts } from "../accounts.ts";
import { createMailbox } from "../mailbox.ts";
import { createAccountPeople } from "../people.ts";
import { createBoardInvitations } from "./boardInvitations.ts";
import { createOneTimeTokens, hashToken } from "./tokens.ts";

const LINK_MINUTES = 30 * 24 * 60;
const ifValid = <Data>(data: Data | "expired" | undefined) => (data === "expired" ? undefined : data);

export function createInvitations({ db, now, use }: ServiceContext) {
  const tokens = use(createOneTimeTokens);
  const [accounts, mailbox, people] = [use(createAccounts), use(createMailbox), use(createAccountPeople)];
  const boardInvitations = use(createBoardInvitations);
  migrate(db, "invitations", [
    `CREATE TABLE IF NOT EXISTS invitations (email TEXT PRIMARY KEY, invited_at INTEGER NOT NULL) STRICT;
    CREATE TABLE IF NOT EXISTS parental_consents (email TEXT PRIMARY KEY, given_at INTEGER NOT NULL) STRICT`,
    `CREATE TRIGGER invitations_of_account AFTER DELETE ON accounts BEGIN
      DELETE FROM invitations WHERE email = old.email;
      DELETE FROM parental_consents WHERE email = old.email;
    END`,
  ]);
  const invited = db.prepare("SELECT 1 FROM invitations WHERE email = ?");
  const consented = db.prepare("SELECT 1 FROM parental_consents WHERE email = ?");

  /** The link in the mail shows that whoever registers is the one who gets the address's mails. */
  const linkFor = (email: string): string =>
    `/register?invitation=${tokens.issue("registration", { address: hashToken(email) }, { minutes: LINK_MINUTES })}`;

  const isLetIn = (email: string) => invited.get(email) !== undefined;
  const findInvitingMember = (email: string): string | undefined =>
    [...people.invitations.pendingFor(email), ...boardInvitations.listFor(email)][0]?.inviterId;

  /** The invitation to a space or a whiteboard whose link this is. */
  function findByLink(email: string, token: string | undefined): { inviterId: string } | undefined {
    const inSpace = ifValid(tokens.read<{ id: string }>("space-invite", token));
    if (inSpace) {
      const invitation = people.invitations.find(inSpace.id);
      return invitation?.email === email ? invitation : undefined;
    }
    const onBoard = ifValid(boardInvitations.find(token));
    return onBoard?.guest?.email === email ? onBoard : undefined;
  }

  const isInvited = (email: string) => isLetIn(email) || findInvitingMember(email) !== undefined;

  /** Lasts, whatever becomes of others' invitations. */
  const letRegister = (email: string) =>
    void db.prepare("INSERT OR IGNORE INTO invitations VALUES (?, ?)").run(email, now());

  function sendLink(email: string): void {
    mailbox.send({
      to: email,
      subject: "Your invitation to Corvane",
      text: `You can create your account now, with the address ${email} and no other.`,
      path: linkFor(email),
    });
  }

  return {
    areNeeded: () => !accounts.isEmpty(),

    letRegister,
    invite(email: string): void {
      letRegister(email);
      sendLink(email);
    },
    /** To somebody who is invited, and has lost the mail. */
    sendLink,

    isInvited,
    /** The member who lets somebody in by an invitation to a space or a whiteboard. No guest comes before the operator's yes. */
    findInviter: (email: string, token?: string) =>
      // Of several, the one whose link was opened: the others may only want to share their allowance with many.
      isLetIn(email) ? undefined : (findByLink(email, token)?.inviterId ?? findInvitingMember(email)),
    linkFor,

    /** Whether the token stands in a mail that has invited this address, to the service, a space or a whiteboard. */
    isProvenBy(email: string, token: string | undefined): boolean {
      const registration = ifValid(tokens.read<{ address: string }>("registration", token));
      // Nobody's address stays in the token of an account that was deleted, or never made.
      if (registration) return registration.address === hashToken(email);
      return findByLink(email, token) !== undefined;
    },

    check(email: string): void {
      if (!accounts.isEmpty() && !isInvited(email))
        throw refuse(403, "invite_required", "This email address has not been invited.");
    },

    hasParentalConsent: (email: string): boolean => consented.get(email) !== undefined,
    giveParentalConsent: (email: string) =>
      void db.prepare("INSERT OR IGNORE INTO parental_consents VALUES (?, ?)").run(email, now()),
  };
}
