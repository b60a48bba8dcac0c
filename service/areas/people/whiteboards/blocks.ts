/** The blocks of boards. An open board is changed in memory and written in batches: a key press is a change. */
import {
  BLOCK_TOO_LARGE,
  type BlockChange,
  MAX_BLOCK_LENGTH,
  mergeChange,
  type WhiteboardBlock,
  type WhiteboardRole,
} from "#common/people/whiteboards.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createVersions, type Version } from "./versions.ts";

const MAX_BLOCKS = 2_000;
const MAX_BOARD_LENGTH = 8_000_000;

const isTooLarge = (block: object) => JSON.stringify(block).length > MAX_BLOCK_LENGTH;

interface StoredBlock {
  readonly id: string;
  readonly position: number;
  readonly json: string;
}

export type OpenBlocks = ReturnType<ReturnType<typeof createBlocks>["open"]>;

export function createBlocks({ db, now, use }: ServiceContext) {
  const [people, versions] = [use(createAccountPeople), use(createVersions)];
  migrate(db, "whiteboard-blocks", [
    `CREATE TABLE whiteboard_blocks (
      board_id TEXT NOT NULL REFERENCES whiteboards ON DELETE CASCADE, id TEXT NOT NULL, position INTEGER NOT NULL,
      json TEXT NOT NULL, PRIMARY KEY (board_id, id)
    ) STRICT`,
  ]);
  const select = db.prepare<[string], StoredBlock>(
    "SELECT id, position, json FROM whiteboard_blocks WHERE board_id = ? ORDER BY position",
  );
  const upsert = db.prepare(
    "INSERT OR REPLACE INTO whiteboard_blocks VALUES ($boardId, $id, $position, $json)",
  );
  const remove = db.prepare("DELETE FROM whiteboard_blocks WHERE board_id = ? AND id = ?");

  return {
    open(boardId: string) {
      const stored = select.all(boardId);
      const blocks = new Map(stored.map((block) => [block.id, block]));
      const unsavedIds = new Set<string>();
      let length = stored.reduce((sum, { json }) => sum + json.length, 0);
      let lastPosition = stored.at(-1)?.position ?? 0;
      /** As the board was before its unsaved changes, where that is to be kept with them. */
      let version: Version | undefined;
      let versionDueAt = versions.findDueTimes(boardId);

      const toJson = () => `[${[...blocks.values()].map(({ json }) => json).join()}]`;
      function noteVersion(): void {
        if (blocks.size > 0) version = { keptAt: now(), count: blocks.size, json: toJson() };
      }

      function save(): void {
        // The board goes with the account of its last participant.
        if (!people.holds(boardId)) unsavedIds.clear();
        if (unsavedIds.size === 0) return;
        db.transaction(() => {
          if (version) versions.keep(boardId, version);
          for (const id of unsavedIds) {
            const block = blocks.get(id);
            if (block) upsert.run({ ...block, boardId });
            else remove.run(boardId, id);
          }
        })();
        unsavedIds.clear();
        if (version) versionDueAt = versions.findDueTimes(boardId);
        version = undefined;
      }

      return {
        /** The whole list. */
        toJson,
        hasUnsaved: () => unsavedIds.size > 0,

        /**
         * Answers with the change as everybody has to show it. Refuses what makes the block or the board too large. The
         * role is that of who makes the change.
         */
        apply(change: BlockChange, role: WhiteboardRole = "owner"): BlockChange {
          const { object_id: id } = change;
          const before = blocks.get(id);
          // Before they are merged, which takes longer the longer they are.
          if (change.type === "object_update" && [change.data, change.base ?? {}].some(isTooLarge))
            throw refuse(413, "too_large", BLOCK_TOO_LARGE);
          const data =
            change.type === "object_update" &&
            mergeChange(before && change.base && JSON.parse(before.json), change);
          const json = data ? JSON.stringify(data) : "";
          const nextLength = length + json.length - (before?.json.length ?? 0);
          if (json.length > MAX_BLOCK_LENGTH) throw refuse(413, "too_large", BLOCK_TOO_LARGE);
          if (json && (nextLength > MAX_BOARD_LENGTH || (!before && blocks.size >= MAX_BLOCKS)))
            throw refuse(
              413,
              "too_large",
              "This whiteboard is full. Delete some blocks, or start a new one.",
            );
          const dueAt = json ? versionDueAt.change : versionDueAt.deletion;
          if (role !== "owner" && !version && now() >= dueAt) noteVersion();
          if (json) blocks.set(id, { id, json, position: before?.position ?? ++lastPosition });
          else blocks.delete(id);
          length = nextLength;
          unsavedIds.add(id);
          return data
            ? { type: "object_update", object_id: id, data }
            : { type: "object_delete", object_id: id };
        },

        /** Puts an earlier list in the place of this one, which is kept as a version too. */
        replace(earlier: readonly WhiteboardBlock[]): void {
          save();
          noteVersion();
          for (const id of blocks.keys()) unsavedIds.add(id);
          blocks.clear();
          for (const [position, block] of earlier.entries()) {
            blocks.set(block.id, { id: block.id, json: JSON.stringify(block), position });
            unsavedIds.add(block.id);
          }
          length = [...blocks.values()].reduce((sum, { json }) => sum + json.length, 0);
          lastPosition = earlier.length;
        },

        save,
      };
    },
  };
}
