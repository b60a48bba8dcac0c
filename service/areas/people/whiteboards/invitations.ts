/** Invitations to a block board: a link for one editor, or a mail to one guest. Each works once. */
import { BOARD_RIGHTS, type Board } from "#node/people/boards.ts";
import { INVITATION_DAYS } from "#node/people/invitations.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound, refuse, sentToOther } from "../../../errors.ts";
import { type Account, createAccounts } from "../../../services/accounts.ts";
import { createInvitations } from "../../../services/auth/invitations.ts";
import { createOneTimeTokens } from "../../../services/auth/tokens.ts";
import { createVerification } from "../../../services/auth/verification.ts";
import { createInvitationMail } from "../../../services/invitationMail.ts";
import { createAccountPeople } from "../../../services/people.ts";

interface BoardInvitation {
  readonly boardId: string;
  readonly inviterId: string;
  readonly guest?: { readonly email: string; readonly spendCapUsd: number };
}

export function createBoardInvitations({ use }: ServiceContext) {
  const [accounts, tokens, deliver] = [
    use(createAccounts),
    use(createOneTimeTokens),
    use(createInvitationMail),
  ];
  const [registration, { blockBoards, boardParticipants }] = [
    use(createInvitations),
    use(createAccountPeople),
  ];
  const verification = use(createVerification);

  const issue = (invitation: BoardInvitation, hours: number) =>
    tokens.issue("whiteboard-invite", invitation, { minutes: hours * 60, accountId: invitation.inviterId });

  /** An invitation ends with its sender's right to invite. */
  function requireInvitation(token: string): BoardInvitation {
    const invitation = tokens.read<BoardInvitation>("whiteboard-invite", token);
    if (invitation === "expired") throw refuse(410, "invite_expired", "This invite has expired.");
    const board = invitation && blockBoards.find(invitation.inviterId, invitation.boardId);
    if (!invitation || board?.status !== "active" || !BOARD_RIGHTS[board.role].includes("manage"))
      throw notFound("This invite is no longer valid.");
    return invitation;
  }

  return {
    createLink: (board: Board, inviter: Account, hours: number): string =>
      issue({ boardId: board.id, inviterId: inviter.id }, hours),

    inviteGuest(board: Board, inviter: Account, guest: NonNullable<BoardInvitation["guest"]>): void {
      const token = issue({ boardId: board.id, inviterId: inviter.id, guest }, INVITATION_DAYS * 24);
      deliver(
        inviter.id,
        {
          to: guest.email,
          subject: `Join the whiteboard ${board.title} on Corvane`,
          text: `${inviter.name ?? inviter.email} invites you as a guest.`,
          path: `/join/${token}`,
        },
        { kind: "whiteboard", id: board.id },
      );
      if (!accounts.find(guest.email)) registration.letRegister(guest.email);
    },

    /** Returns the board's id. */
    accept(token: string, account: Account): string {
      const { boardId, inviterId, guest } = requireInvitation(token);
      const role = blockBoards.find(account.id, boardId)?.role;
      // A participant who only follows the link must not use it up. A guest's new invitation renews the cap.
      if (role && !(role === "guest" && guest?.email === account.email)) return boardId;
      if (guest && guest.email !== account.email) throw sentToOther();
      boardParticipants.add(
        boardId,
        account.id,
        guest ? { role: "guest", sponsorId: inviterId, spendCapUsd: guest.spendCapUsd } : { role: "editor" },
      );
      tokens.spend(token);
      if (guest) verification.confirmByInvitation(account.id);
      return boardId;
    },
  };
}
