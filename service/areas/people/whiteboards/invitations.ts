/** Invites to a block board: by a link for one editor, or a mail to one guest. Each works once. */
import type { Board } from "#node/people/boards.ts";
import { INVITATION_DAYS } from "#node/people/invitations.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound, refuse, sentToOther } from "../../../errors.ts";
import type { Account } from "../../../services/accounts.ts";
import { type BoardInvitation, createBoardInvitations } from "../../../services/auth/boardInvitations.ts";
import { createOneTimeTokens } from "../../../services/auth/tokens.ts";
import { createVerification } from "../../../services/auth/verification.ts";
import { createInvitationMail } from "../../../services/invitationMail.ts";
import { createAccountPeople } from "../../../services/people.ts";

export function createInviting({ use }: ServiceContext) {
  const [invitations, tokens] = [use(createBoardInvitations), use(createOneTimeTokens)];
  const [deliver, verification] = [use(createInvitationMail), use(createVerification)];
  const { blockBoards, boardParticipants } = use(createAccountPeople);

  function requireInvitation(token: string): BoardInvitation {
    const invitation = invitations.find(token);
    if (invitation === "expired") throw refuse(410, "invite_expired", "This invite has expired.");
    if (!invitation) throw notFound("This invite is no longer valid.");
    return invitation;
  }

  return {
    createLink: (board: Board, inviter: Account, hours: number): string =>
      invitations.issue({ boardId: board.id, inviterId: inviter.id }, hours),

    inviteGuest(board: Board, inviter: Account, guest: NonNullable<BoardInvitation["guest"]>): void {
      const token = invitations.issue(
        { boardId: board.id, inviterId: inviter.id, guest },
        INVITATION_DAYS * 24,
      );
      deliver(
        inviter.id,
        {
          to: guest.email,
          // The inviter's own words come after their address: a name is its bearer's choice, and could be the operator's.
          subject: `${inviter.email} invites you to the whiteboard ${board.title} on Corvane`,
          text: "You would be a guest there.",
          path: `/join/${token}`,
        },
        { kind: "whiteboard", id: board.id },
      );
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
      if (guest) {
        // Somebody who was invited twice before joining must not get the cap twice.
        invitations.revokeMailed(boardId, guest.email);
        verification.confirmByInvitation(account.id);
      }
      return boardId;
    },
  };
}
