/** A block whiteboard and the frames of its live channel, for the page and the service. */

export type WhiteboardRole = "owner" | "editor" | "viewer" | "guest";
export const ASSIGNABLE_BOARD_ROLES = ["editor", "viewer", "guest"] as const;

/** Blocks come from other people's browsers: only `id` and `type` are checked, and unknown fields are kept. */
export interface WhiteboardBlock {
  readonly id: string;
  readonly type: string;
  readonly [field: string]: unknown;
}

/** In characters of a block's JSON. */
export const MAX_BLOCK_LENGTH = 200_000;
export const BLOCK_TOO_LARGE = "This block is too large to save. Split it into smaller ones.";

export type BlockChange =
  | { readonly type: "object_update"; readonly object_id: string; readonly data: WhiteboardBlock }
  | { readonly type: "object_delete"; readonly object_id: string };

export type ClientFrame =
  | { readonly type: "get_snapshot" }
  | (BlockChange & { readonly clock?: number })
  | { readonly type: "cursor"; readonly x: number; readonly y: number };

export interface Cursor {
  readonly user_id: string;
  readonly x: number;
  readonly y: number;
  readonly name?: string;
  readonly color?: string;
}

/**
 * Each change is answered with `ack` or `refused`, in the order of arrival. `saved` follows once all acknowledged
 * changes are on disk; a snapshot of another `epoch` says that the service has restarted and may have lost the rest.
 */
export type WhiteboardSocketMessage =
  | { readonly type: "snapshot"; readonly objects?: readonly WhiteboardBlock[]; readonly epoch?: string }
  | { readonly type: "blocks"; readonly blocks?: readonly WhiteboardBlock[] }
  | BlockChange
  | { readonly type: "ack"; readonly object_id: string }
  | { readonly type: "refused"; readonly message: string }
  | { readonly type: "saved" }
  | ({ readonly type: "cursor" } & Cursor)
  | { readonly type: "presence_leave"; readonly user_id: string }
  | { readonly type: "removed" };

/** A changed block keeps its place, a new one goes to the end. */
export function applyChange(
  blocks: readonly WhiteboardBlock[],
  change: BlockChange,
): readonly WhiteboardBlock[] {
  if (change.type === "object_delete") return blocks.filter(({ id }) => id !== change.object_id);
  const at = blocks.findIndex(({ id }) => id === change.object_id);
  return at < 0 ? [...blocks, change.data] : blocks.with(at, change.data);
}
