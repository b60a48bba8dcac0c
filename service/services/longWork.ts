/**
 * Work that leaves the thread to others between its pieces. An account does one such work at a time: the pieces of many at
 * once would keep everybody else waiting for seconds.
 */
import { createFairQueue } from "#node/fairQueue.ts";

export const createLongWork = () => createFairQueue(Number.POSITIVE_INFINITY);
