/**
 * Boards as they were before somebody else than their owner changed them, for a week. Whoever joins by a link may delete
 * everything, and only the pages that are open then still know what it was.
 */

import type { WhiteboardBlock } from "#common/people/whiteboards.ts";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { createExpiry } from "../../../services/gradualDeletion.ts";
import { createAccountPeople } from "../../../services/people.ts";

const KEPT_MS = 7 * DAY_MS;
const PAUSE_MS = 15 * MINUTE_MS;
/** Before a deletion, or most of a board that was just written together could be gone. */
const PAUSE_BEFORE_DELETION_MS = MINUTE_MS;
/** After a larger version the pause is longer by as much, so that other people's changes can't fill the disk. */
const USUAL_BYTES = 100_000;
/** Else whoever has filled a board could delete what others write on it in the rest of the day, and no version would have it. */
const LONGEST_PAUSE_MS = HOUR_MS;
/** Of one board. Large versions reach it within a day. */
const MOST_BYTES = 100_000_000;

export interface Version {
  readonly keptAt: number;
  readonly count: number;
  readonly json: string;
}

interface Row extends Pick<Version, "keptAt" | "count"> {
  readonly key: number;
}

export function createVersions({ db, now, use }: ServiceContext) {
  use(createAccountPeople);
  migrate(db, "whiteboard-versions", [
    `CREATE TABLE whiteboard_versions (
      key INTEGER PRIMARY KEY, board_id TEXT NOT NULL REFERENCES whiteboards ON DELETE CASCADE,
      kept_at INTEGER NOT NULL, count INTEGER NOT NULL, bytes INTEGER NOT NULL, json TEXT NOT NULL
    ) STRICT;
    CREATE INDEX whiteboard_versions_by_board ON whiteboard_versions (board_id, key)`,
  ]);
  const insert = db.prepare(
    "INSERT INTO whiteboard_versions VALUES (NULL, $boardId, $keptAt, $count, $bytes, $json)",
  );
  const sumBytes = db
    .prepare<[string], number>("SELECT total(bytes) FROM whiteboard_versions WHERE board_id = ?")
    .pluck();
  // Versions after which blocks were deleted go last, and of the others first the one that is missed least: its neighbours are
  // near for its age. If the oldest went, whoever has filled a board could push out within a day what they had deleted.
  const thinOut = db.prepare<object>(
    `DELETE FROM whiteboard_versions WHERE key = (
       SELECT key FROM (
         SELECT key, kept_at, lead(kept_at) OVER times - lag(kept_at) OVER times AS gap,
           lead(count) OVER times < count AS precedes_loss
         FROM whiteboard_versions WHERE board_id = $boardId WINDOW times AS (ORDER BY key)
       ) WHERE gap NOT NULL ORDER BY precedes_loss, gap / ($keptAt - kept_at + 1.0) LIMIT 1
     )`,
  );
  const selectLatest = db.prepare<[string], { keptAt: number; bytes: number }>(
    "SELECT kept_at AS keptAt, bytes FROM whiteboard_versions WHERE board_id = ? ORDER BY key DESC LIMIT 1",
  );
  const selectAll = db.prepare<[string, number], Row>(
    `SELECT key, kept_at AS keptAt, count FROM whiteboard_versions
     WHERE board_id = ? AND kept_at > ? ORDER BY key DESC`,
  );
  const selectOne = db
    .prepare<[string, string], string>("SELECT json FROM whiteboard_versions WHERE board_id = ? AND key = ?")
    .pluck();
  const dropOld = db.prepare(
    "DELETE FROM whiteboard_versions WHERE key IN (SELECT key FROM whiteboard_versions WHERE kept_at <= ? LIMIT ?)",
  );
  const oldest = () => now() - KEPT_MS;
  use(createExpiry)("Old versions of whiteboards", (rows) => dropOld.run(oldest(), rows).changes);

  return {
    /** From when on another one is kept before a change, and before a deletion. */
    findDueTimes(boardId: string): { change: number; deletion: number } {
      const { keptAt, bytes } = selectLatest.get(boardId) ?? { keptAt: 0, bytes: 0 };
      const endOf = (pause: number) =>
        keptAt + Math.min(pause * Math.max(1, bytes / USUAL_BYTES), LONGEST_PAUSE_MS);
      return { change: endOf(PAUSE_MS), deletion: endOf(PAUSE_BEFORE_DELETION_MS) };
    },
    keep(boardId: string, version: Version): void {
      insert.run({ boardId, ...version, bytes: Buffer.byteLength(version.json) });
      while ((sumBytes.get(boardId) ?? 0) > MOST_BYTES)
        if (thinOut.run({ boardId, keptAt: version.keptAt }).changes === 0) break;
    },
    /** The newest first. */
    list: (boardId: string): Row[] => selectAll.all(boardId, oldest()),
    find(boardId: string, key: string): WhiteboardBlock[] | undefined {
      const json = selectOne.get(boardId, key);
      return json && JSON.parse(json);
    },
  };
}
