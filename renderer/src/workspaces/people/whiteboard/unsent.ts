/**
 * The changes of a shared document that the service has not taken yet. Every key press leaves a whole block, so a
 * slow line or a long time without a connection would leave a mountain: what was written over since is let go, and
 * what remains goes out together, in pieces that one bridge call can carry.
 */
import * as Y from "yjs";

const SQUEEZE_BYTES = 400_000;

export type Unsent = ReturnType<typeof createUnsent>;

export function createUnsent(document: Y.Doc, earlier: readonly Uint8Array[] = []) {
  const ownClock = () => Y.getState(document.store, document.clientID);
  let sealed = [...earlier];
  let loose: Uint8Array[] = [];
  let looseBytes = 0;
  /** Where in this document's own changes the loose ones begin. */
  let looseFrom = ownClock();

  function squeeze(): void {
    const known = Y.decodeStateVector(Y.encodeStateVector(document));
    known.set(document.clientID, looseFrom);
    // Others' changes that still wait would be written too, and could make the piece one that the service refuses.
    const { pendingStructs, pendingDs } = document.store;
    Object.assign(document.store, { pendingStructs: null, pendingDs: null });
    const piece = Y.encodeStateAsUpdate(document, Y.encodeStateVector(known));
    Object.assign(document.store, { pendingStructs, pendingDs });
    loose = [piece];
    looseBytes = piece.length;
  }

  /** What is written from here on goes into the next piece. */
  function seal(): void {
    if (loose.length > 1) {
      const merged = Y.mergeUpdates(loose);
      squeeze();
      // A squeezed piece lists all that was ever deleted on the board, which is much on an old one.
      if (merged.length < looseBytes) loose = [merged];
    }
    sealed.push(...loose);
    loose = [];
    looseBytes = 0;
    looseFrom = ownClock();
  }

  return {
    add(update: Uint8Array): void {
      loose.push(update);
      looseBytes += update.length;
      if (looseBytes <= SQUEEZE_BYTES) return;
      squeeze();
      if (looseBytes >= SQUEEZE_BYTES / 2) seal();
    },
    next(): Uint8Array | undefined {
      if (sealed.length === 0) seal();
      return sealed[0];
    },
    /** Takes out what has arrived. */
    sent(update: Uint8Array): void {
      sealed = sealed.filter((one) => one !== update);
    },
    all(): readonly Uint8Array[] {
      seal();
      return sealed;
    },
  };
}
