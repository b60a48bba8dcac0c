/**
 * Keeps a page's blocks in step with the service. The page shows the service's list with its own unconfirmed
 * changes laid over it, so all pages end equal once every change is confirmed.
 */
import {
  applyChange,
  type BlockChange,
  type WhiteboardBlock,
  type WhiteboardSocketMessage,
} from "#common/people/whiteboards.ts";

/** The last change of each block, in the order in which the blocks were first changed. */
const coalesce = (changes: readonly BlockChange[]) => [
  ...new Map(changes.map((one) => [one.object_id, one])).values(),
];

export function createBlockSync(send: (change: BlockChange) => void) {
  let confirmed: readonly WhiteboardBlock[] = [];
  let unconfirmed: BlockChange[] = [];
  /** Confirmed, but not on the service's disk yet: a restart would lose them. */
  const unsaved = new Map<string, BlockChange>();
  let epoch: string | undefined;
  let hasSnapshot = false;
  /** From a connection's first snapshot until it closes. */
  let isLive = false;

  function takeSnapshot(blocks: readonly WhiteboardBlock[], snapshotEpoch = epoch): void {
    confirmed = blocks;
    hasSnapshot = true;
    if (isLive) return;
    isLive = true;
    unconfirmed = coalesce([...(snapshotEpoch === epoch ? [] : unsaved.values()), ...unconfirmed]);
    unsaved.clear();
    epoch = snapshotEpoch;
    for (const change of unconfirmed) send(change);
  }

  function takeOthersChange(change: BlockChange): void {
    confirmed = applyChange(confirmed, change);
    unsaved.delete(change.object_id);
  }

  function confirmOldest(): void {
    const change = unconfirmed.shift();
    if (!change) return;
    confirmed = applyChange(confirmed, change);
    unsaved.set(change.object_id, change);
  }

  return {
    listBlocks: () => unconfirmed.reduce(applyChange, confirmed),
    hasUnconfirmed: () => unconfirmed.length > 0,

    /** Without a line, hands the waiting changes over. Those on a live line are on their way, and must not be sent twice. */
    takeOffline: (): BlockChange[] => (isLive ? [] : unconfirmed.splice(0)),

    /** The blocks of the REST reply, which count only until the first snapshot. */
    preload(blocks: readonly WhiteboardBlock[]): void {
      if (!hasSnapshot) confirmed = blocks;
    },

    change(change: BlockChange): void {
      unconfirmed.push(change);
      if (isLive) send(change);
      else unconfirmed = coalesce(unconfirmed);
    },

    disconnect(): void {
      isLive = false;
    },

    receive(frame: WhiteboardSocketMessage): void {
      if (frame.type === "snapshot") takeSnapshot(frame.objects ?? [], frame.epoch);
      else if (frame.type === "blocks") takeSnapshot(frame.blocks ?? []);
      else if (frame.type === "object_update" || frame.type === "object_delete") takeOthersChange(frame);
      else if (frame.type === "ack") confirmOldest();
      else if (frame.type === "refused") unconfirmed.shift();
      else if (frame.type === "saved") unsaved.clear();
    },
  };
}
