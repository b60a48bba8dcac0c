/** Who takes part in a block whiteboard. The caller has checked the right to the board. */
import type { WhiteboardRole } from "#common/people/whiteboards.ts";
import { isoDate, refuseCommand } from "../commands.ts";
import type { Database } from "../database.ts";
import { noteUse } from "../errors.ts";
import { FORMER_COLLEAGUES } from "./members.ts";

export interface Participant {
  readonly boardId: string;
  readonly accountId: string;
  readonly role: WhiteboardRole;
  readonly mutedCursor: number;
  readonly joinedAt: string;
  readonly lastActiveAt: string;
  /** Who invited a guest, and pays for the guest's questions up to the cap. */
  readonly sponsorId: string | null;
  readonly spendCapUsd: number;
  readonly spentUsd: number;
}

/**
 * Whoever is added without a sponsor or a cap gets null and 0 for them, also when an earlier entry
 * had other values.
 */
type Terms = Pick<Participant, "role"> & Partial<Pick<Participant, "sponsorId" | "spendCapUsd">>;

const MAX_PARTICIPANTS = 200;

export function createBoardParticipants(db: Database, now: () => number) {
  // The aliases turn the columns into the fields of Participant. The text ends in its WHERE
  // clause, so that a further condition or an order can be appended.
  const OF_BOARD = `SELECT board_id AS boardId, account_id AS accountId, role, muted_cursor AS mutedCursor,
    joined_at AS joinedAt, last_active_at AS lastActiveAt, sponsor_id AS sponsorId, spend_cap_usd AS spendCapUsd,
    spent_usd AS spentUsd FROM whiteboard_participants WHERE board_id = ?`;
  // Named parameters let a whole Participant be passed to the statements below: they take the two
  // ids from it and ignore fields that they don't name.
  const ONE = "board_id = $boardId AND account_id = $accountId";
  const selectAll = db.prepare<[string], Participant>(`${OF_BOARD} ORDER BY key`);
  const selectOne = db.prepare<[string, string], Participant>(`${OF_BOARD} AND account_id = ?`);
  // On a conflict the muted cursor and both dates stay as well. The spending starts again from 0:
  // a guest who has spent 3 of 5 dollars and is added with a cap of 10 has the full 10 ahead.
  const upsert = db.prepare(
    `INSERT INTO whiteboard_participants (board_id, account_id, role, joined_at, last_active_at, sponsor_id, spend_cap_usd)
     VALUES ($boardId, $accountId, $role, $at, $at, $sponsorId, $spendCapUsd)
     ON CONFLICT DO UPDATE SET sponsor_id = $sponsorId, spend_cap_usd = $spendCapUsd, spent_usd = 0`,
  );
  // Writes the role and the muted cursor only. Spending and activity have statements of their own,
  // so saving a participant that was read earlier does not set them back.
  const update = db.prepare(
    `UPDATE whiteboard_participants SET role = $role, muted_cursor = $mutedCursor WHERE ${ONE}`,
  );
  const touch = db.prepare(`UPDATE whiteboard_participants SET last_active_at = $at WHERE ${ONE}`);
  // The sum is made in the database, not from the spentUsd of the object passed in, which may be
  // out of date by then.
  const spend = db.prepare(`UPDATE whiteboard_participants SET spent_usd = spent_usd + $usd WHERE ${ONE}`);
  const remove = db.prepare(`DELETE FROM whiteboard_participants WHERE ${ONE}`);
  // Takes the owner's id as its one positional parameter, which therefore comes first in both
  // statements that embed it.
  const OF_OWNER = "board_id IN (SELECT id FROM whiteboards WHERE account_id = ?)";
  // Leaves out the owner's own entry and boards that are not active. The removal below has no such
  // limit on the status: it takes somebody off the owner's other boards too.
  const selectGuests = db.prepare<[string, string], { accountId: string; title: string }>(
    `SELECT p.account_id AS accountId, title FROM whiteboard_participants p JOIN whiteboards ON id = board_id
     WHERE ${OF_OWNER} AND p.account_id != ? AND status = 'active' ORDER BY title`,
  );
  // The deleted rows hand back their board ids, as bare strings through pluck, because a farewell
  // is due for each board.
  const removeFromOwner = db
    .prepare<[string, string], string>(
      `DELETE FROM whiteboard_participants WHERE ${OF_OWNER} AND account_id = ? RETURNING board_id`,
    )
    .pluck();
  // The actor's own boards are excepted here; removeFromBoardsOf can clear those.
  const removeFromColleagues = db
    .prepare<[object], string>(
      `DELETE FROM whiteboard_participants WHERE account_id = $accountId AND board_id IN (
         SELECT id FROM whiteboards WHERE account_id != $actorId AND account_id IN (${FORMER_COLLEAGUES})
       ) RETURNING board_id`,
    )
    .pluck();
  // Listeners live as long as this object and are called one after the other, in the order in
  // which they were added.
  const farewells: ((boardId: string, accountId: string) => void)[] = [];
  const sayFarewell = (boardId: string, accountId: string) => {
    for (const listener of farewells) listener(boardId, accountId);
  };

  return {
    /** The one of longest standing first. */
    list: (boardId: string): Participant[] => selectAll.all(boardId),
    find: (boardId: string, accountId: string) => selectOne.get(boardId, accountId),

    /** Somebody who takes part already keeps the role, and starts on the new spending cap. */
    add(boardId: string, accountId: string, terms: Terms): void {
      if (selectAll.all(boardId).length >= MAX_PARTICIPANTS)
        throw refuseCommand(
          "TOO_MANY_MEMBERS",
          `At most ${MAX_PARTICIPANTS} people can take part in a whiteboard.`,
        );
      // The defaults stand before the terms, so that given terms replace them, and the time stands
      // last. It serves as both the joining and the last active date of a new entry.
      upsert.run({ boardId, accountId, sponsorId: null, spendCapUsd: 0, ...terms, at: isoDate(now()) });
    },
    save: (participant: Participant): void => void update.run(participant),
    /** For what still lets somebody in who no longer takes part: an open page, an invitation. */
    onLeave: (listener: (typeof farewells)[number]): void => void farewells.push(listener),
    // The entry is deleted before the farewell, so a listener that looks the person up finds
    // nobody. The farewell is said even if the entry was already gone.
    remove(participant: Participant): void {
      remove.run(participant);
      sayFarewell(participant.boardId, participant.accountId);
    },
    /** Tells the titles of one person's boards in which somebody takes part. */
    listBoardsWith(ownerId: string): (accountId: string) => string[] {
      // One query serves any number of people asked about afterwards. The returned function
      // therefore answers from the state at this moment and does not see later changes.
      const guests = selectGuests.all(ownerId, ownerId);
      return (accountId) => guests.flatMap((guest) => (guest.accountId === accountId ? guest.title : []));
    },
    // The deletion is complete and all ids are collected before the first farewell, so listeners
    // meet a database in which the person is already off all these boards.
    removeFromBoardsOf(ownerId: string, accountId: string): void {
      for (const boardId of removeFromOwner.all(ownerId, accountId)) sayFarewell(boardId, accountId);
    },
    /** Of a team's other members than the actor, for somebody who has left it. */
    removeFromColleaguesBoards(actorId: string, spaceId: string, accountId: string): void {
      for (const boardId of removeFromColleagues.all({ actorId, spaceId, accountId }))
        sayFarewell(boardId, accountId);
    },
    markActive: (boardId: string, accountId: string): void =>
      void noteUse(() => touch.run({ boardId, accountId, at: isoDate(now()) })),
    // The amount is added without a look at the cap; keeping within spendCapUsd is up to the
    // caller.
    addSpending: (participant: Participant, usd: number): void => void spend.run({ ...participant, usd }),
  };
}
