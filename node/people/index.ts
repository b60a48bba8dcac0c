/**
 * Where people work together: teams, spaces, their rooms, and whiteboards. The account service keeps them for
 * everybody who is signed in; the daemon keeps those of a user without an account in just the same way.
 *
 * Everything hangs from a space and is reached by its members alone. A team is a space that can invite people from
 * the window. The database brings a table `accounts (id, email, name)`; with an account goes all that is its own.
 */
import { createBoardParticipants } from "./boardParticipants.ts";
import { createBoards } from "./boards.ts";
import { createSpaceInvitations, type SendInvitation } from "./invitations.ts";
import { createMembers } from "./members.ts";
import { createRooms, type RoomOptions } from "./rooms.ts";
import { createSpaces } from "./spaces.ts";
import { createTeams } from "./teams.ts";
import type { RemoveMember } from "./types.ts";
import { type CompactApart, createWhiteboards } from "./whiteboards.ts";

interface PeopleOptions extends Pick<RoomOptions, "db" | "now" | "nameAuthors"> {
  readonly sendInvitation: SendInvitation;
  readonly compactApart?: CompactApart;
}

export function createPeople(options: PeopleOptions) {
  const { db, now, nameAuthors, compactApart } = options;
  const members = createMembers(db, now);
  const invitations = createSpaceInvitations({ ...options, members });
  const rooms = createRooms({ db, now, members, nameAuthors });
  const boards = createBoards({ db, now, members });
  const whiteboards = createWhiteboards({ db, members, boards, compactApart });
  const spaces = createSpaces({ db, now, members, addRoom: rooms.add });
  const boardParticipants = createBoardParticipants(db, now);
  const departures: ((spaceId: string, accountId: string) => void)[] = [];
  /**
   * Whoever removes a member no longer wants them on their own whiteboards either, unless they say so. What a team's other
   * members have shared with them was for a colleague.
   */
  const removeMember: RemoveMember = db.transaction(
    (actorId, spaceId, accountId, { mayRemoveOwner = false, keepsBoards = false } = {}) => {
      const isTeam = Boolean(members.find(actorId, spaceId)?.teamType);
      const isRemoved = members.remove(actorId, spaceId, accountId, mayRemoveOwner);
      if (isRemoved && actorId !== accountId && !keepsBoards)
        boardParticipants.removeFromBoardsOf(actorId, accountId);
      if (isRemoved && isTeam) {
        boardParticipants.removeFromColleaguesBoards(actorId, spaceId, accountId);
        for (const listener of departures) listener(spaceId, accountId);
      }
      return isRemoved;
    },
  );
  const teams = createTeams({ members, spaces, invitations, removeMember });
  const anyWithId = db.prepare(
    `SELECT 1 FROM spaces WHERE id = $id UNION ALL SELECT 1 FROM rooms WHERE id = $id
     UNION ALL SELECT 1 FROM whiteboards WHERE id = $id`,
  );

  const commands = {
    ...teams.commands,
    ...spaces.commands,
    ...rooms.commands,
    ...whiteboards.commands,
  };
  const subscriptions = { ...rooms.subscriptions, ...whiteboards.subscriptions };
  return {
    commands,
    subscriptions,
    members,
    spaces,
    invitations,
    teams,
    rooms,
    blockBoards: boards.ofFormat("blocks"),
    boardParticipants,
    removeMember,
    /** For what else members share with each other. Called when somebody has left a team. */
    onDeparture: (listener: (typeof departures)[number]): void => void departures.push(listener),
    prepareWhiteboard: whiteboards.prepare,
    /** Whether a team, space, room or whiteboard of this id is kept here. */
    holds: (id: string): boolean => anyWithId.get({ id }) !== undefined,
    exportOf: (accountId: string) => ({
      spaces: members.spacesOf(accountId),
      room_entries: rooms.writtenBy(accountId),
      whiteboards: whiteboards.exportOf(accountId),
    }),
  };
}
