/** One message as several requests: cutting it, and joining what a peer sends within fixed limits. */
import { randomBytes } from "node:crypto";
import { isRecord } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import { LARGEST_MESSAGE } from "../sync/types.ts";

const FRAGMENT_BYTES = 24 * 1024;
const MAX_FRAGMENTS = LARGEST_MESSAGE / FRAGMENT_BYTES;
const MAX_PENDING_PER_PEER = 8;
/** Identities cost nothing, so what counts is the memory that all peers take together. */
const MAX_PENDING_BYTES = 128 * 1024 * 1024;
/** Of that, for all peers that hold no vault. A pairing grant comes from such a peer, and must fit. */
const MAX_STRANGER_BYTES = 24 * 1024 * 1024;
/** Counted from the latest piece: over a bad network the largest message takes longer than this as a whole. */
const PENDING_TTL_MS = 60_000;
/** What keeping a piece costs beside its bytes. */
const PIECE_OVERHEAD = 128;
const MAX_ID = 64;
const MAX_DATA = 32_768;

export interface SyncFragment {
  readonly id: string;
  readonly i: number;
  readonly n: number;
  /** Base64. */
  readonly d: string;
}

export function* cutMessage(message: unknown): Generator<SyncFragment> {
  const bytes = Buffer.from(JSON.stringify(message));
  const n = Math.max(1, Math.ceil(bytes.length / FRAGMENT_BYTES));
  if (n > MAX_FRAGMENTS) throw new CodedError("MESSAGE_TOO_LARGE", "That message is too large to send.");
  const id = randomBytes(12).toString("hex");
  for (let i = 0; i < n; i++) {
    const piece = bytes.subarray(i * FRAGMENT_BYTES, (i + 1) * FRAGMENT_BYTES);
    yield { id, i, n, d: piece.toString("base64") };
  }
}

function isFragment(value: unknown): value is SyncFragment {
  if (!isRecord(value)) return false;
  const { id, i, n, d } = value;
  return (
    typeof id === "string" &&
    id.length <= MAX_ID &&
    typeof d === "string" &&
    d.length <= MAX_DATA &&
    Number.isInteger(n) &&
    Number.isInteger(i) &&
    (n as number) >= 1 &&
    (n as number) <= MAX_FRAGMENTS &&
    (i as number) >= 0 &&
    (i as number) < (n as number)
  );
}

interface Partial {
  readonly peerId: string;
  readonly isStranger: boolean;
  lastAt: number;
  bytes: number;
  readonly n: number;
  readonly pieces: Map<number, Buffer>;
}

/** Gives the message once its last piece is there, and undefined before. */
export function createMessageJoiner(now: () => number) {
  const partials = new Map<string, Partial>();

  const costOf = (piece: Buffer | undefined) => (piece ? piece.length + PIECE_OVERHEAD : 0);
  const bytesOf = (some: Iterable<Partial>) => [...some].reduce((sum, { bytes }) => sum + bytes, 0);

  /** The oldest messages of other strangers give way: kept alive, they would keep a new device from pairing. */
  function makeRoomForStranger(peerId: string, growth: number): boolean {
    const strangers = [...partials].filter(([, { isStranger }]) => isStranger);
    let excess = bytesOf(strangers.map(([, partial]) => partial)) + growth - MAX_STRANGER_BYTES;
    for (const [key, partial] of strangers) {
      if (excess <= 0 || partial.peerId === peerId) continue;
      partials.delete(key);
      excess -= partial.bytes;
    }
    return excess <= 0;
  }

  return (
    peerId: string,
    fragment: unknown,
    { holdsVault = false } = {},
  ): { message: unknown } | undefined => {
    if (!isFragment(fragment)) throw new Error("E_BAD_FRAGMENT");
    const { id, i, n, d } = fragment;
    for (const [key, partial] of partials) if (now() - partial.lastAt > PENDING_TTL_MS) partials.delete(key);

    const key = `${peerId}:${id}`;
    let partial = partials.get(key);
    if (!partial) {
      const ofPeer = [...partials.values()].filter((other) => other.peerId === peerId).length;
      if (ofPeer >= MAX_PENDING_PER_PEER) throw new Error("E_TOO_MANY_PENDING");
      partial = { peerId, isStranger: !holdsVault, lastAt: now(), bytes: 0, n, pieces: new Map() };
    }
    if (partial.n !== n) throw new Error("E_BAD_FRAGMENT");

    const piece = Buffer.from(d, "base64");
    const growth = costOf(piece) - costOf(partial.pieces.get(i));
    const hasRoom = !partial.isStranger || makeRoomForStranger(peerId, growth);
    if (!hasRoom || bytesOf(partials.values()) + growth > MAX_PENDING_BYTES)
      throw new Error("E_TOO_MANY_PENDING");
    partials.set(key, partial);
    partial.pieces.set(i, piece);
    partial.lastAt = now();
    partial.bytes += growth;
    if (partial.pieces.size < n) return undefined;

    partials.delete(key);
    const inOrder = Array.from({ length: n }, (_, at) => partial.pieces.get(at) ?? Buffer.alloc(0));
    try {
      return { message: JSON.parse(Buffer.concat(inOrder).toString("utf8")) };
    } catch {
      throw new Error("E_BAD_MESSAGE");
    }
  };
}
