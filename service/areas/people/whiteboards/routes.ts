/** Block whiteboards and their participants. */
import {
  type WhiteboardParticipant,
  type WhiteboardSummary,
  whiteboardsApi,
} from "#common/api/people/whiteboards.ts";
import { isoDate } from "#node/commands.ts";
import type { Participant } from "#node/people/boardParticipants.ts";
import { BOARD_RIGHTS, type Board, type BoardRight } from "#node/people/boards.ts";
import { forbidden, notFound } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createInviting } from "./invitations.ts";
import { createLiveBoards } from "./liveBoards.ts";
import { createVersions } from "./versions.ts";

/** An open page sends a heartbeat every 20 s. */
const ACTIVE_MS = 45_000;
/**
 * Up to this long without a sign of life counts as idle, and anything beyond as away.
 */
const IDLE_MS = 5 * 60_000;

/**
 * What the page is told that a role may do. The routes themselves check the rights on the left,
 * not these words.
 */
const PERMISSIONS: Record<BoardRight, readonly string[]> = {
  read: ["view"],
  write: ["edit_blocks", "ask_ai"],
  manage: ["manage_people"],
  own: ["archive"],
};

/**
 * Each handler first has the account admitted to the board with the right it needs, then works
 * with the board it gets back. Blocks are read and restored through the live boards, so that
 * changes not yet on disk are included.
 */
export default defineRoutes(whiteboardsApi, ({ db, now, use }) => {
  const { blockBoards: boards, boardParticipants: participants } = use(createAccountPeople);
  const [directory, versions] = [use(createDirectory), use(createVersions)];
  const [accounts, live, inviting] = [use(createAccounts), use(createLiveBoards), use(createInviting)];

  // A generator, so each board's blocks are read only when the export asks for the next entry.
  function* exportBoards(accountId: string) {
    for (const { id, title, status, role } of boards.list(accountId))
      yield { id, title, status, role, blocks: live.listBlocks(id) };
  }
  // Only for boards the account owns, as the routes for versions ask for the same right.
  function* exportVersions(accountId: string) {
    for (const { id, role } of boards.list(accountId))
      for (const { key, keptAt } of role === "owner" ? versions.list(id) : []) {
        // The list is taken first and each version's blocks are loaded one by one, so a version
        // can disappear in between.
        const blocks = versions.find(id, String(key));
        // It may be gone by now.
        if (blocks) yield { whiteboard_id: id, kept_at: isoDate(keptAt), blocks };
      }
  }
  use(createAccountExport).add((accountId) => ({
    block_whiteboards: exportBoards(accountId),
    block_whiteboard_versions: exportVersions(accountId),
  }));

  // The board has to be the one admitted or listed for this same account, because its role is
  // passed on as the reader's own.
  function summarise({ id, title, status, role }: Board, accountId: string): WhiteboardSummary {
    const guest = role === "guest" ? participants.find(id, accountId) : undefined;
    // Concerns only guests with a sponsor. With a cap of 5, it is false at 4.99 spent and true at
    // 5; a cap of 0 pauses from the start.
    const pause_ai = Boolean(guest?.sponsorId && guest.spentUsd >= guest.spendCapUsd);
    return { id, title, status, pause_ai, my_role: role };
  }

  function describe(
    participant: Participant,
    nameOf: (id: string) => string,
    showsEmail: boolean,
  ): WhiteboardParticipant {
    const { id, handle } = directory.require(participant.accountId);
    // Silence of 30 s is active, of 60 s idle and of 6 minutes away. Both limits are exclusive:
    // exactly 45 s is already idle.
    const silentMs = now() - Date.parse(participant.lastActiveAt);
    return {
      user_id: id,
      display_name: nameOf(id),
      handle,
      ...(showsEmail && { email: accounts.get(id).email }),
      email_visible: showsEmail,
      role: participant.role,
      presence: silentMs < ACTIVE_MS ? "active" : silentMs < IDLE_MS ? "idle" : "away",
      muted_cursor: participant.mutedCursor === 1,
      permissions: BOARD_RIGHTS[participant.role].flatMap((right) => PERMISSIONS[right]),
      joined_at: participant.joinedAt,
      last_active_at: participant.lastActiveAt,
    };
  }

  // Finds the participant whom the account wants to change or remove. The account's right to the
  // board is checked first, so someone without it learns nothing about who takes part. After that
  // the target's role decides: an owner is refused to everybody, an editor to all but the owner
  // and that editor.
  function requireManaged(
    accountId: string,
    { id, userId }: { id: string; userId: string },
    right: BoardRight = "manage",
  ): Participant {
    const board = boards.admit(accountId, id, right);
    const participant = participants.find(board.id, userId);
    if (!participant) throw notFound("This person does not take part.");
    // Holds for owners themselves too, so they can't leave their own board by the route for
    // participants.
    if (participant.role === "owner") throw forbidden("The owner cannot be changed or removed.");
    // Whoever has a link becomes an editor, and could send all others away.
    if (participant.role === "editor" && board.role !== "owner" && userId !== accountId)
      throw forbidden("Only the owner can change or remove an editor.");
    return participant;
  }

  // Looks the version up by board and id together, so the id of another board's version finds
  // nothing. Call it with the id of a board that was admitted.
  function requireVersion(boardId: string, id: string) {
    const blocks = versions.find(boardId, id);
    if (!blocks) throw notFound("This version is no longer kept.");
    return blocks;
  }

  // One transaction, so that no board is left without its owner if a later step fails. The owner
  // is added before the board is admitted, which gives it back with the role that summarise needs.
  const addBoard = db.transaction((accountId: string, title: string): Board => {
    const id = boards.add({ accountId }, title);
    participants.add(id, accountId, { role: "owner" });
    return boards.admit(accountId, id, "own");
  });

  return {
    "GET /v1/whiteboards": ({ account }) => ({
      whiteboards: boards.list(account.id).map((board) => summarise(board, account.id)),
    }),
    "POST /v1/whiteboards": ({ account, body }) => summarise(addBoard(account.id, body.title), account.id),
    "GET /v1/whiteboards/:id": ({ account, params }) => {
      // Opening a board also counts as a sign of life, but only after the account was admitted.
      const board = boards.admit(account.id, params.id, "read");
      participants.markActive(board.id, account.id);
      return { ...summarise(board, account.id), blocks: live.listBlocks(board.id) };
    },
    "PATCH /v1/whiteboards/:id": ({ account, params, body: { status, title } }) => {
      // Changing the status takes the owner's right, a title only that to write. The status goes
      // first, so that the check for an active board on the next line already sees the new one.
      if (status) boards.change(boards.admit(account.id, params.id, "own"), { status });
      const board = boards.admitToActive(account.id, params.id, "write");
      if (title) boards.change(board, { title });
      return {};
    },
    "DELETE /v1/whiteboards/:id": ({ account, params }) => {
      // Nothing is erased: only the status changes, and the blocks stay where they are.
      boards.change(boards.admit(account.id, params.id, "own"), { status: "archived" });
      return {};
    },

    "GET /v1/whiteboards/:id/versions": ({ account, params }) => ({
      versions: versions
        .list(boards.admit(account.id, params.id, "own").id)
        .map(({ key, keptAt, count }) => ({
          id: String(key),
          kept_at: isoDate(keptAt),
          block_count: count,
        })),
    }),
    "GET /v1/whiteboards/:id/versions/:versionId": ({ account, params }) => ({
      blocks: requireVersion(boards.admit(account.id, params.id, "own").id, params.versionId),
    }),
    "POST /v1/whiteboards/:id/versions/:versionId/restore": ({ account, params }) => {
      // The version is looked up before the restore begins, so a missing one leaves the board
      // untouched. The list that is replaced becomes a version itself, so a restore can be undone
      // by another.
      const { id } = boards.admitToActive(account.id, params.id, "own");
      live.restoreBlocks(id, requireVersion(id, params.versionId));
      return {};
    },

    "POST /v1/whiteboards/:id/invite": ({ account, params, body }) => {
      const board = boards.admitToActive(account.id, params.id, "manage");
      // The token of a link is handed to the caller, who passes it on. That of a mailed invitation
      // appears only in the mail, and the answer is empty.
      if (!body.email) return { token: inviting.createLink(board, account, body.expiresInHours) };
      inviting.inviteGuest(board, account, { email: body.email, spendCapUsd: body.spend_cap_usd });
      return {};
    },
    "POST /v1/whiteboards/join": ({ account, body }) => ({ id: inviting.accept(body.token, account) }),

    "GET /v1/whiteboards/:id/participants": ({ account, params }) => {
      const { id, role } = boards.admit(account.id, params.id, "read");
      // The page asks for this list and the board at once, and must not find its own user away.
      participants.markActive(id, account.id);
      // Made once and used for the whole list. Owners see everybody's address, others only their
      // own.
      const nameOf = directory.nameAuthors();
      return {
        participants: participants
          .list(id)
          .map((one) => describe(one, nameOf, role === "owner" || one.accountId === account.id)),
      };
    },
    "POST /v1/whiteboards/:id/participants/heartbeat": ({ account, params }) => {
      participants.markActive(boards.admit(account.id, params.id, "read").id, account.id);
      return {};
    },
    "PATCH /v1/whiteboards/:id/participants/:userId": ({ account, params, body }) => {
      const participant = requireManaged(account.id, params);
      // A field that is missing keeps its value. The muted cursor arrives as a boolean and is
      // stored as 0 or 1.
      const { role = participant.role, muted_cursor = participant.mutedCursor } = body;
      participants.save({ ...participant, role, mutedCursor: Number(muted_cursor) });
      // Has to follow the save, because it reads the participant again to see whether the cursor
      // is muted.
      live.refreshParticipant(params.id, params.userId);
      return {};
    },
    "DELETE /v1/whiteboards/:id/participants/:userId": ({ account, params }) => {
      // Whoever takes part may leave.
      const right = params.userId === account.id ? "read" : "manage";
      // The live board needs no call here: it has registered with onLeave. Leaving takes only the
      // right to read, yet the owner is still refused by requireManaged.
      participants.remove(requireManaged(account.id, params, right));
      return {};
    },
  };
});
