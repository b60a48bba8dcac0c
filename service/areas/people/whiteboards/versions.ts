/**
 * Boards as they were before somebody else than their owner changed them, for a week. Whoever joins by a link may delete
 * everything, and only the pages that are open then still know what it was.
 */

import type { WhiteboardBlock } from "#common/people/whiteboards.ts";
import { DAY_MS, MINUTE_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { createExpiry } from "../../../services/gradualDeletion.ts";
import { createAccountPeople } from "../../../services/people.ts";

const KEPT_MS = 7 * DAY_MS;
const PAUSE_MS = 15 * MINUTE_MS;
/** After a larger version the pause is longer by as much, so that other people's changes can't fill the disk. */
const USUAL_BYTES = 100_000;
/** Of one board. Others can't reach it within a week: only restoring again and again makes the oldest go earlier. */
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
  const dropOldest = db.prepare<object>(
    `DELETE FROM whiteboard_versions WHERE key IN (
       SELECT key FROM (
         SELECT key, sum(bytes) OVER (ORDER BY key DESC) AS total FROM whiteboard_versions WHERE board_id = $boardId
       ) WHERE total > ${MOST_BYTES}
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
    /** From when on another one is kept before a change. */
    findDueTime(boardId: string): number {
      const latest = selectLatest.get(boardId);
      return latest ? latest.keptAt + PAUSE_MS * Math.max(1, latest.bytes / USUAL_BYTES) : 0;
    },
    keep(boardId: string, version: Version): void {
      insert.run({ boardId, ...version, bytes: Buffer.byteLength(version.json) });
      dropOldest.run({ boardId });
    },
    /** The newest first. */
    list: (boardId: string): Row[] => selectAll.all(boardId, oldest()),
    find(boardId: string, key: string): WhiteboardBlock[] | undefined {
      const json = selectOne.get(boardId, key);
      return json && JSON.parse(json);
    },
  };
}
