/**
 * The table of all whiteboards, and the one check of rights to them. A board's format is fixed when it is made: the
 * desktop shows shared documents, the web app lists of blocks, and neither reaches the other's.
 */
import { randomUUID } from "node:crypto";
import type { WhiteboardRole } from "#common/people/whiteboards.ts";
import type { WHITEBOARD_STATUSES } from "#common/vocabulary.ts";
import { isoDate, refuseCommand } from "../commands.ts";
import { type Database, migrate } from "../database.ts";
import { type Members, type Right, refuseAsGone } from "./members.ts";

/**
 * Stored on each row and part of the WHERE clause of each lookup, so asking for a board under the
 * other format finds nothing and reads as gone.
 */
export type BoardFormat = "document" | "blocks";
/**
 * Spaces know no "own", so `admit` has to translate it before it asks `members`.
 */
export type BoardRight = Right | "own";

/**
 * Either `spaceId` is set or the board belongs to an account; the table's CHECK refuses both and
 * neither.
 */
export interface Board {
  readonly id: string;
  readonly spaceId: string | null;
  readonly title: string;
  readonly status: (typeof WHITEBOARD_STATUSES)[number];
  readonly pauseAi: number;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** Of whoever asks. On a space's board the role in the space counts instead. */
  readonly role: WhiteboardRole;
}

/**
 * Each list is complete in itself, because `admit` looks a right up with `includes` and derives
 * none from another. It decides only for boards outside a space.
 */
export const BOARD_RIGHTS: Record<WhiteboardRole, readonly BoardRight[]> = {
  owner: ["read", "write", "manage", "own"],
  editor: ["read", "write", "manage"],
  guest: ["read", "write"],
  viewer: ["read"],
};

/**
 * "read" needs no text: each role in `BOARD_RIGHTS` includes it, so that refusal can't come up.
 */
const NOT_ALLOWED: Partial<Record<BoardRight, string>> = {
  write: "You can view this whiteboard, but not change it.",
  manage: "Only the owner and editors can do this.",
  own: "Only the owner can do this.",
};

/** Of one person or space. Every list of whiteboards passes by all of them. */
const MAX_BOARDS = 1_000;

/**
 * The order matters: the third step drops the trigger that the second one made. That trigger runs
 * before the account is deleted, or the cascade would take its boards first. It promotes one
 * participant for each board, then points `account_id` at them; with nobody else there, `coalesce`
 * keeps the old id and the board goes with its account. With a viewer of key 3, a guest of key 5
 * and an editor of key 9, the second step's trigger picks 3, the third's picks 9.
 */
const STEPS = [
  `CREATE TABLE IF NOT EXISTS whiteboards (
    id TEXT PRIMARY KEY, space_id TEXT REFERENCES spaces ON DELETE CASCADE,
    account_id TEXT REFERENCES accounts ON DELETE CASCADE, title TEXT NOT NULL, status TEXT NOT NULL,
    pause_ai INTEGER NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
    CHECK ((space_id IS NULL) <> (account_id IS NULL))
  ) STRICT;
  CREATE TABLE IF NOT EXISTS whiteboard_updates (
    key INTEGER PRIMARY KEY, board_id TEXT NOT NULL REFERENCES whiteboards ON DELETE CASCADE, data BLOB NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS whiteboard_updates_by_board ON whiteboard_updates (board_id, key)`,
  // When the owner's account is deleted, the participant of longest standing takes the board over.
  `ALTER TABLE whiteboards ADD COLUMN format TEXT NOT NULL DEFAULT 'document';
  CREATE TABLE whiteboard_participants (
    key INTEGER PRIMARY KEY, board_id TEXT NOT NULL REFERENCES whiteboards ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, role TEXT NOT NULL,
    muted_cursor INTEGER NOT NULL DEFAULT 0, joined_at TEXT NOT NULL, last_active_at TEXT NOT NULL,
    sponsor_id TEXT REFERENCES accounts ON DELETE SET NULL, spend_cap_usd REAL NOT NULL DEFAULT 0,
    spent_usd REAL NOT NULL DEFAULT 0, UNIQUE (board_id, account_id)
  ) STRICT;
  CREATE INDEX whiteboard_participants_by_account ON whiteboard_participants (account_id);
  CREATE TRIGGER whiteboards_keep_an_owner BEFORE DELETE ON accounts BEGIN
    UPDATE whiteboard_participants SET role = 'owner' WHERE key IN (
      SELECT min(key) FROM whiteboard_participants WHERE account_id != old.id
        AND board_id IN (SELECT id FROM whiteboards WHERE account_id = old.id) GROUP BY board_id);
    UPDATE whiteboards SET account_id = coalesce((SELECT account_id FROM whiteboard_participants
      WHERE board_id = whiteboards.id AND role = 'owner' AND account_id != old.id), old.id) WHERE account_id = old.id;
  END`,
  // An editor comes before a guest, and a guest before a viewer.
  `DROP TRIGGER whiteboards_keep_an_owner;
  CREATE TRIGGER whiteboards_keep_an_owner BEFORE DELETE ON accounts BEGIN
    UPDATE whiteboard_participants SET role = 'owner' WHERE key IN (
      SELECT key FROM (
        SELECT key, row_number() OVER (PARTITION BY board_id
          ORDER BY CASE role WHEN 'editor' THEN 1 WHEN 'guest' THEN 2 ELSE 3 END, key) AS place
        FROM whiteboard_participants WHERE account_id != old.id
          AND board_id IN (SELECT id FROM whiteboards WHERE account_id = old.id)
      ) WHERE place = 1);
    UPDATE whiteboards SET account_id = coalesce((SELECT account_id FROM whiteboard_participants
      WHERE board_id = whiteboards.id AND role = 'owner' AND account_id != old.id), old.id) WHERE account_id = old.id;
  END`,
];

export type Boards = ReturnType<typeof createBoards>;

/**
 * `members` has to exist first, since the statements prepared here read `space_members`, and
 * preparing fails on a missing table. For the same reason `migrate` comes before them.
 */
export function createBoards({ db, now, members }: { db: Database; now: () => number; members: Members }) {
  migrate(db, "people-whiteboards", STEPS);
  // The join adds at most one row, that of the asking account. Without one the role reads "owner",
  // which is right for somebody's own board but says nothing on a space's board. The parentheses
  // around the ORs matter: `selectOne` appends another AND, which would otherwise bind to the last
  // branch alone.
  const VISIBLE = `SELECT id, space_id AS spaceId, title, status, pause_ai AS pauseAi, created_at AS createdAt,
      updated_at AS updatedAt, coalesce(role, 'owner') AS role
    FROM whiteboards LEFT JOIN whiteboard_participants p ON board_id = id AND p.account_id = $accountId
    WHERE format = $format AND (whiteboards.account_id = $accountId OR role NOT NULL
      OR space_id IN (SELECT space_id FROM space_members WHERE account_id = $accountId))`;
  const selectAll = db.prepare<[object], Board>(`${VISIBLE} ORDER BY whiteboards.rowid DESC`);
  const selectOne = db.prepare<[object], Board>(`${VISIBLE} AND id = $id`);
  // Values go in by position, with `format` last because it was added by ALTER TABLE. Another
  // column in the table needs another value here.
  const insert = db.prepare(
    "INSERT INTO whiteboards VALUES ($id, $spaceId, $accountId, $title, 'active', 0, $at, $at, $format)",
  );
  // One of the two is always null, and `=` never matches a null, hence IS. Both formats count
  // together: 600 documents and 400 lists of blocks fill a place.
  const countOfHome = db
    .prepare<[object], number>(
      "SELECT count(*) FROM whiteboards WHERE account_id IS $accountId AND space_id IS $spaceId",
    )
    .pluck();
  // A board's home, format and time of creation are not among the columns set, so they stay as
  // inserted.
  const update = db.prepare(
    "UPDATE whiteboards SET title = $title, status = $status, pause_ai = $pauseAi, updated_at = $updatedAt WHERE id = $id",
  );

  return {
    ofFormat(format: BoardFormat) {
      // Undefined for an unknown id, a board of the other format and one the account can't see
      // alike. It checks no particular right.
      const find = (accountId: string, id: string) => selectOne.get({ accountId, id, format });

      /** To a stranger a board looks like one that is gone. */
      function admit(accountId: string, id: string, right: BoardRight): Board {
        const board = find(accountId, id);
        if (!board) throw refuseAsGone("whiteboard");
        // On a space's board `board.role` is ignored. A plain member without a participant row
        // reads as "owner" there, yet has only "write" in the space, so "manage" and "own" are
        // both refused.
        if (board.spaceId) members.admit(accountId, board.spaceId, right === "own" ? "manage" : right);
        else if (!BOARD_RIGHTS[board.role].includes(right))
          throw refuseCommand("FORBIDDEN", NOT_ALLOWED[right] ?? "");
        return board;
      }

      return {
        find,
        admit,
        /** Like `admit`, and refuses an archived board. */
        admitToActive(accountId: string, id: string, right: BoardRight): Board {
          // Rights come first, so a stranger hears that the board is gone and not that it is
          // archived. Even "read" is refused on an archived board here.
          const board = admit(accountId, id, right);
          if (board.status !== "active")
            throw refuseCommand("FORBIDDEN", "This whiteboard is archived and read-only.");
          return board;
        },
        /** The newest first. */
        list: (accountId: string): Board[] => selectAll.all({ accountId, format }),
        // Asks for no right in the space or account; the caller has to have settled that.
        add(home: { accountId: string } | { spaceId: string }, title: string): string {
          // Spreading `home` over two nulls leaves exactly one of them set, as the CHECK demands:
          // a space "s1" gives `spaceId` "s1" and `accountId` null.
          const [id, owner] = [randomUUID(), { spaceId: null, accountId: null, ...home }];
          if ((countOfHome.get(owner) ?? 0) >= MAX_BOARDS)
            throw refuseCommand(
              "TOO_MANY_WHITEBOARDS",
              `There can be at most ${MAX_BOARDS} whiteboards in one place.`,
            );
          insert.run({ id, title, format, ...owner, at: isoDate(now()) });
          return id;
        },
        // Writes title, status and pause back from `board` wherever `changes` is silent, so a
        // board read long ago would undo newer changes. It asks for no right either.
        change: (board: Board, changes: Partial<Pick<Board, "title" | "status" | "pauseAi">>): void =>
          void update.run({ ...board, ...changes, updatedAt: isoDate(now()) }),
      };
    },
  };
}
