/**
 * Keeps a page's blocks in step with the service. The page shows the service's list with its own unconfirmed
 * changes laid over it, so all pages end equal once every change is confirmed.
 */
import { asRecord } from "#common/normalise.ts";
import { isEqual } from "#common/people/edits.ts";
import {
  applyChange,
  type BlockChange,
  type WhiteboardBlock,
  type WhiteboardSocketMessage,
  WRITTEN_FIELDS,
} from "#common/people/whiteboards.ts";

/** Both changes as one, if the second follows right after the first. */
function join(first: BlockChange, second: BlockChange): BlockChange | undefined {
  if (second.type === "object_delete" || first.type === "object_delete") return second;
  const { letters, ...seenFields } = second.base ?? {};
  const isNextOf = (seen: object, written: object) =>
    Object.entries(seen).every(([name, value]) => isEqual(value, asRecord(written)[name] ?? null));
  if (!isNextOf(seenFields, first.data) || !isNextOf(asRecord(letters), asRecord(first.data.letters)))
    return undefined;
  const { base: _, ...whole } = second;
  if (!first.base || !second.base) return whole;
  const seenLetters = { ...asRecord(letters), ...asRecord(first.base.letters) };
  return { ...whole, base: { ...second.base, ...first.base, letters: seenLetters } };
}

/** The fields in which a block differs from what it was. */
function listDifferences(before: WhiteboardBlock, after: WhiteboardBlock): Record<string, unknown> {
  const names = Object.keys(after).filter(
    (name) => JSON.stringify(before[name]) !== JSON.stringify(after[name]),
  );
  return Object.fromEntries(names.map((name) => [name, before[name] ?? null]));
}

/**
 * What somebody has written since, or a model has answered, outlasts a deletion that comes late. A block that is gone from
 * the service's list stands here again only by this page's own earlier changes, which are repeated.
 */
function isOvertaken(
  change: BlockChange,
  blocks: readonly WhiteboardBlock[],
  listed: readonly WhiteboardBlock[],
): boolean {
  const seen = change.type === "object_delete" && change.seen;
  const isChanged = ({ id }: WhiteboardBlock) => id === change.object_id;
  const now = seen && listed.some(isChanged) && blocks.find(isChanged);
  return Boolean(now && [...WRITTEN_FIELDS, "result"].some((name) => !isEqual(now[name], seen[name])));
}

export function createBlockSync(sendFrame: (change: BlockChange) => void) {
  let confirmed: readonly WhiteboardBlock[] = [];
  let unconfirmed: BlockChange[] = [];
  /** How many of them have been sent. The service may have taken those, so they stay as they are. */
  let sentCount = 0;
  /** The service's list with the unconfirmed changes over it, until one of them changes. */
  let shown: readonly WhiteboardBlock[] | undefined;
  /** What the service has on its disk for certain. */
  let saved: readonly WhiteboardBlock[] = [];
  /** Blocks that this page has changed, and that are not on the service's disk yet. */
  const unsavedIds = new Set<string>();
  let epoch: string | undefined;
  let hasSnapshot = false;
  /** From a connection's first snapshot until it closes. */
  let isLive = false;

  const send = (change: BlockChange) =>
    sendFrame(change.type === "object_delete" ? { type: change.type, object_id: change.object_id } : change);

  function listBlocks(): readonly WhiteboardBlock[] {
    shown ??= unconfirmed.reduce(applyChange, confirmed);
    return shown;
  }

  /** Answers with the latest deletion that no longer holds, since others have written in its block. */
  function takeSnapshot(blocks: readonly WhiteboardBlock[], snapshotEpoch = epoch): BlockChange | undefined {
    const lost = snapshotEpoch === epoch ? [] : [...unsavedIds].map(repeatChange);
    confirmed = blocks;
    hasSnapshot = true;
    if (isLive) return undefined;
    isLive = true;
    let overtaken: BlockChange | undefined;
    let expected = blocks;
    unconfirmed = [...lost, ...unconfirmed].filter((change) => {
      const isKept = !isOvertaken(change, expected, blocks);
      if (isKept) expected = applyChange(expected, change);
      else overtaken = change;
      return isKept;
    });
    sentCount = unconfirmed.length;
    if (snapshotEpoch !== epoch) {
      saved = blocks;
      unsavedIds.clear();
    }
    epoch = snapshotEpoch;
    for (const change of unconfirmed) send(change);
    return overtaken;
  }

  function repeatChange(id: string): BlockChange {
    const [before, data] = [saved, confirmed].map((blocks) => blocks.find((block) => block.id === id));
    if (!data) return { type: "object_delete", object_id: id, ...(before && { seen: before }) };
    return {
      type: "object_update",
      object_id: id,
      data,
      ...(before && { base: listDifferences(before, data) }),
    };
  }

  function takeOthersChange(change: BlockChange): void {
    confirmed = applyChange(confirmed, change);
  }

  function confirmOldest(): void {
    const change = dropOldest();
    if (!change) return;
    confirmed = applyChange(confirmed, change);
    unsavedIds.add(change.object_id);
  }

  function dropOldest(): BlockChange | undefined {
    sentCount = Math.max(0, sentCount - 1);
    return unconfirmed.shift();
  }

  function keepForLater(change: BlockChange): void {
    shown = undefined;
    const at = unconfirmed.findLastIndex(({ object_id }) => object_id === change.object_id);
    const earlier = at >= sentCount ? unconfirmed[at] : undefined;
    const joined = earlier && join(earlier, change);
    if (joined) unconfirmed[at] = joined;
    else unconfirmed.push(change);
  }

  /**
   * A deletion knows its block, and a block that is put back what it was, for the case that others have changed it. One
   * that is new here may stand on the board already, since its answer was lost or others have put it back: it is its own
   * base then, and takes away nothing that was written in it since.
   */
  function noteSeen(change: BlockChange): BlockChange {
    if (change.type === "object_delete") {
      const sent = unconfirmed.slice(0, sentCount).reduce(applyChange, confirmed);
      const seen = sent.find(({ id }) => id === change.object_id);
      return { ...(seen && { seen }), ...change };
    }
    const last = unconfirmed.findLast(({ object_id }) => object_id === change.object_id);
    const seen = last?.type === "object_delete" && last.seen;
    return change.base ? change : { ...change, base: seen || change.data };
  }

  function change(given: BlockChange): void {
    const next = noteSeen(given);
    if (isLive) {
      shown = applyChange(listBlocks(), next);
      unconfirmed.push(next);
      sentCount = unconfirmed.length;
      send(next);
    } else keepForLater(next);
  }

  return {
    listBlocks,
    hasUnconfirmed: () => unconfirmed.length > 0,
    listUnconfirmed: (): readonly BlockChange[] => unconfirmed,

    isLive: () => isLive,
    /** The change whose answer comes next, on a live line. */
    findAwaited: (): BlockChange | undefined => (isLive ? unconfirmed[0] : undefined),

    /** Hands them over. On a live line they are on their way as well. */
    takeUnconfirmed(): BlockChange[] {
      sentCount = 0;
      shown = undefined;
      return unconfirmed.splice(0);
    },

    /** The blocks of the REST reply, which count only until the first snapshot. */
    preload(blocks: readonly WhiteboardBlock[]): void {
      if (hasSnapshot) return;
      confirmed = blocks;
      shown = undefined;
    },

    change,

    /** What was handed over earlier. The service may have taken some of it, so each change stays as it is. */
    restore(changes: readonly BlockChange[]): void {
      if (isLive) changes.forEach(change);
      else {
        shown = undefined;
        unconfirmed.push(...changes);
        sentCount = unconfirmed.length;
      }
    },

    disconnect(): void {
      isLive = false;
    },

    /** Answers with the change that a refusal or a snapshot takes back. */
    receive(frame: WhiteboardSocketMessage): BlockChange | undefined {
      // A confirmed change is shown already.
      if (frame.type !== "ack" && frame.type !== "saved") shown = undefined;
      if (frame.type === "snapshot") return takeSnapshot(frame.objects ?? [], frame.epoch);
      if (frame.type === "blocks") takeSnapshot(frame.blocks ?? []);
      else if (frame.type === "object_update" || frame.type === "object_delete") takeOthersChange(frame);
      else if (frame.type === "ack") confirmOldest();
      else if (frame.type === "refused") return dropOldest();
      else if (frame.type === "saved") {
        saved = confirmed;
        unsavedIds.clear();
      }
      return undefined;
    },
  };
}
