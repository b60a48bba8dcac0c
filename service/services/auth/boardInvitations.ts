/**
 * Who is invited to a block whiteboard: whoever has a link, as an editor, or the one to whom it was mailed, as a guest.
 * An invitation ends when it is used or too old, when its sender may no longer invite, and for somebody who has left.
 */
import { BOARD_RIGHTS } from "#node/people/boards.ts";
import type { ServiceContext } from "../../context.ts";
import { createAccounts } from "../accounts.ts";
import { createAccountPeople } from "../people.ts";
import { createOneTimeTokens } from "./tokens.ts";

export interface BoardInvitation {
  readonly boardId: string;
  readonly inviterId: string;
  readonly guest?: { readonly email: string; readonly spendCapUsd: number };
}

const KIND = "whiteboard-invite";

export function createBoardInvitations({ use }: ServiceContext) {
  const [accounts, tokens] = [use(createAccounts), use(createOneTimeTokens)];
  const { blockBoards, boardParticipants } = use(createAccountPeople);

  function isBackedBySender({ inviterId, boardId }: BoardInvitation): boolean {
    const board = blockBoards.find(inviterId, boardId);
    return board?.status === "active" && BOARD_RIGHTS[board.role].includes("manage");
  }

  // Nobody knows who has a link without a name. One that was opened while taking part is still unused.
  boardParticipants.onLeave((boardId, accountId) => {
    const email = accounts.findById(accountId)?.email;
    tokens.revokeWith<BoardInvitation>(
      KIND,
      "$.boardId",
      boardId,
      ({ guest }) => !guest || guest.email === email,
    );
  });

  return {
    issue: (invitation: BoardInvitation, hours: number): string =>
      tokens.issue(KIND, invitation, { minutes: hours * 60, accountId: invitation.inviterId }),

    find(token: string | undefined): BoardInvitation | "expired" | undefined {
      const invitation = tokens.read<BoardInvitation>(KIND, token);
      return invitation && (invitation === "expired" || isBackedBySender(invitation))
        ? invitation
        : undefined;
    },

    revokeMailed: (boardId: string, email: string): void =>
      tokens.revokeWith<BoardInvitation>(KIND, "$.boardId", boardId, ({ guest }) => guest?.email === email),

    /** Those that were mailed to an address. */
    listFor: (email: string): BoardInvitation[] =>
      tokens.listWith<BoardInvitation>(KIND, "$.guest.email", email).filter(isBackedBySender),
  };
}
