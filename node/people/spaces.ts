/** Spaces: made, listed and described. */
import { randomUUID } from "node:crypto";
import { cutText, oneOf } from "#common/normalise.ts";
import { SPACE_TYPES, SPACE_VISIBILITIES } from "#common/vocabulary.ts";
import { type Args, isoDate, refuseCommand, requiredText } from "../commands.ts";
import type { Database } from "../database.ts";
import type { Members, Space } from "./members.ts";
import { type Commands, LISTED } from "./types.ts";

type SpaceFields = Pick<Space, "name" | "type" | "description" | "visibility" | "teamType">;

/** Of one person, whose pages list them all. */
const MAX_SPACES = 500;
const visibilityOf = (value: unknown) => oneOf(value, SPACE_VISIBILITIES, "private");
/**
 * Replies leave out `teamType` and `ownerId`; both stay available to code that gets the `Space`
 * itself.
 */
const shown = ({ teamType: _, ownerId: __, ...space }: Space) => space;

export type Spaces = ReturnType<typeof createSpaces>;

export function createSpaces(options: {
  db: Database;
  now: () => number;
  members: Members;
  addRoom(spaceId: string, name: string): void;
}) {
  const { db, now, members, addRoom } = options;
  // Names no columns, so the values have to stand in the order of the table's columns.
  const insert = db.prepare(
    "INSERT INTO spaces VALUES ($id, $name, $type, $description, $visibility, $teamType, $ownerId, $createdAt)",
  );
  const update = db.prepare(
    `UPDATE spaces SET name = $name, type = $type, description = $description, visibility = $visibility,
     team_type = $teamType WHERE id = $id`,
  );

  // The limit counts all spaces that the account is in, teams and those of other owners included.
  function add(ownerId: string, fields: Partial<SpaceFields> & { name: string }): Space {
    if (members.spacesOf(ownerId).length >= MAX_SPACES)
      throw refuseCommand("TOO_MANY_SPACES", `You can be in at most ${MAX_SPACES} spaces.`);
    // `fields` can replace the defaults above it, but not the owner, the time or the role, which
    // come after it.
    const space: Space = {
      id: randomUUID(),
      type: "team",
      description: "",
      visibility: "private",
      teamType: null,
      ...fields,
      ownerId,
      createdAt: isoDate(now()),
      role: "admin",
    };
    // All three or none, so that no space is left without its admin or its room. The space comes
    // first because the room's row refers to it.
    db.transaction(() => {
      insert.run(space);
      members.add(space.id, ownerId, space.role);
      // The window has no way to make a room, and a space without one has no use.
      addRoom(space.id, "General");
    })();
    return space;
  }
  // The statement always writes all five columns, and what `changes` leaves out is taken from
  // `space`. It should therefore be freshly read: an old copy would bring back old values.
  const change = (space: Space, changes: Partial<SpaceFields>) => void update.run({ ...space, ...changes });

  const commands = {
    LIST_SPACES: (_, { accountId }) => ({ spaces: members.spacesOf(accountId).slice(0, LISTED).map(shown) }),
    GET_SPACE(args: Args<"id">, { accountId }) {
      const space = members.admit(accountId, requiredText(args, "id", 64), "read");
      return { space: { ...shown(space), members: members.listFor(accountId, space.id) } };
    },
    CREATE_SPACE(args: Args<"name" | "spaceType" | "description" | "visibility">, { accountId }) {
      const space = add(accountId, {
        name: requiredText(args, "name", 200),
        type: oneOf(args.spaceType, SPACE_TYPES, "team"),
        description: cutText(args.description, 2_000),
        visibility: visibilityOf(args.visibility),
      });
      return { space: shown(space) };
    },
    UPDATE_SPACE(args: Args<"id" | "name" | "description" | "visibility">, { accountId }) {
      const space = members.admit(accountId, requiredText(args, "id", 64), "manage");
      // Spreading `false` adds nothing, so a field that was not sent keeps its value. An empty
      // description was sent, and clears the old one.
      change(space, {
        ...(args.name !== undefined && { name: requiredText(args, "name", 200) }),
        ...(args.description !== undefined && { description: cutText(args.description, 2_000) }),
        ...(args.visibility !== undefined && { visibility: visibilityOf(args.visibility) }),
      });
      return { id: space.id, updated: true };
    },
  } satisfies Commands;

  return { commands, add, change };
}
