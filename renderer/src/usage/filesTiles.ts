/** The tiles of the Files screen: the local index, transfers and where things live. */

import { pluralize } from "#common/text.ts";
import { bytesInWords, figure, type UsagePresets, type UsageRegistry, type UsageTileDef } from "./tiles.ts";

/**
 * What the Files screen knows at the moment. The tiles give absent counts a default of zero, so
 * most of them show even with an empty context.
 */
export interface FilesUsageContext {
  transferSpeedBytesPerSecond?: number;
  /** A running operation of the local index; empty when there is none. */
  operation?: string;
  bytesSent?: number;
  bytesReceived?: number;
  indexedBytes?: number;
  activeTransfers?: number;
  pairedDevices?: number;
  entries?: readonly { fileCount: number; symbolCount: number }[];
  /**
   * Its chunkCount takes precedence over the symbol counts added up from the entries.
   */
  indexStatus?: { chunkCount: number } | null | undefined;
  storageUsedBytes?: number | null | undefined;
  planeMode?: string;
  loading?: boolean;
}

/**
 * Used to estimate the storage when no measured size is given: 3 passages make 1536 bytes, shown
 * as 1.5 kilobytes.
 */
const BYTES_PER_PASSAGE = 512;

/**
 * Each tile here offers the single scope "session", so its manyScopes is false and the settings
 * panel draws no scope choice for it.
 */
const tile = (
  label: string,
  compute: UsageTileDef<FilesUsageContext>["compute"],
): UsageTileDef<FilesUsageContext> => ({ label, scopes: ["session"], defaultScope: "session", compute });

/**
 * The order of these keys is also the order of the tiles in the balanced and detailed presets,
 * which are built from them. The planeMode tile returns no amount, so a threshold for it would
 * have no effect.
 */
export const FILES_USAGE_TILES: UsageRegistry<FilesUsageContext> = {
  transferSpeed: tile(
    "Transfer speed",
    ({ operation, activeTransfers, transferSpeedBytesPerSecond: speed = 0 }) => {
      // Asked before the speed is checked, so a running operation shows even when no usable speed
      // is known.
      if (operation) return { value: "Indexing now", detail: "local context scan", amount: speed };
      // A running transfer whose speed nobody measures is not idle.
      if (!Number.isFinite(speed) || speed < 0 || (speed === 0 && activeTransfers)) return undefined;
      return {
        value: `${bytesInWords(speed)} per second`,
        detail: speed > 0 ? "active throughput" : "idle",
        amount: speed,
      };
    },
  ),
  bytesTransferred: tile(
    "Bytes sent and received",
    ({ bytesSent = 0, bytesReceived = 0, indexedBytes = 0 }) => {
      const total = bytesSent + bytesReceived + indexedBytes;
      return {
        value: bytesInWords(total),
        detail: `${bytesInWords(bytesSent)} sent, ${bytesInWords(bytesReceived)} received`,
        amount: total,
      };
    },
  ),
  activeTransfers: tile("Active transfers", ({ activeTransfers = 0, operation }) => {
    // A running index operation counts as one job beside the transfers: no transfers and an
    // operation "add" make 1.
    const jobs = activeTransfers + (operation ? 1 : 0);
    return { value: String(jobs), detail: pluralize(jobs, "active job"), amount: jobs };
  }),
  peersConnected: tile("Paired devices", ({ pairedDevices: peers = 0 }) => ({
    value: String(peers),
    detail: peers === 0 ? "this device only" : `${peers} paired`,
    amount: peers,
  })),
  storageUsed: tile("Storage used", ({ entries = [], indexStatus, storageUsedBytes }) => {
    const files = entries.reduce((sum, entry) => sum + entry.fileCount, 0);
    // With ?? a chunkCount of 0 is kept; the sum over the entries is used when the index status or
    // its count is missing.
    const passages = indexStatus?.chunkCount ?? entries.reduce((sum, entry) => sum + entry.symbolCount, 0);
    // A measured size wins, including 0. Null and undefined both lead to the estimate.
    const bytes = storageUsedBytes ?? passages * BYTES_PER_PASSAGE;
    return {
      value: bytesInWords(bytes),
      detail: `${figure(files)} files, ${figure(passages)} symbols`,
      amount: bytes,
    };
  }),
  planeMode: tile("Private or cloud mode", ({ planeMode = "private", pairedDevices }) =>
    planeMode.toLowerCase() === "cloud"
      ? { value: "Cloud mode", detail: "cloud relay enabled" }
      : { value: "Private mode", detail: pairedDevices ? "your own devices only" : "on-device only" },
  ),
};

/**
 * Gives every id the one scope these tiles offer.
 */
const inSession = (...ids: string[]) => ids.map((id) => ({ id, scope: "session" as const }));

/**
 * Balanced and detailed choose the same tiles and differ in density. None of these presets has
 * thresholds, so applying one keeps what the user set.
 */
export const FILES_USAGE_PRESETS: UsagePresets = {
  minimal: { label: "Minimal", density: "line", tiles: inSession("storageUsed", "planeMode") },
  balanced: {
    label: "Balanced",
    density: "comfortable",
    tiles: inSession(...Object.keys(FILES_USAGE_TILES)),
  },
  detailed: {
    label: "Detailed",
    density: "detailed",
    tiles: inSession(...Object.keys(FILES_USAGE_TILES)),
  },
};
