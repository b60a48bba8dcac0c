/**
 * When each vault last took in a change from another device, when this device learned that it had been removed
 * from one, and when each device was last heard from.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { asRecord } from "#common/normalise.ts";
import type { VaultFs } from "./files.ts";

const PARTS = ["vaults", "removals", "peers"] as const;
type Part = (typeof PARTS)[number];

/** Ids come from outside, so they are kept as a map's entries, never as an object's properties. */
const timesOf = (value: unknown) =>
  new Map(
    Object.entries(asRecord(value)).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string",
    ),
  );

export function createSyncState({ dir, fs, clock }: { dir: string; fs: VaultFs; clock: () => number }) {
  const path = join(dir, "sync-state.json");

  function load(): Record<Part, Map<string, string>> {
    let stored: unknown;
    try {
      stored = JSON.parse(fs.readFileSync(path, "utf8"));
    } catch {
      // These times are only shown; without them the state starts anew.
    }
    const { vaults, removals, peers } = asRecord(stored);
    return { vaults: timesOf(vaults), removals: timesOf(removals), peers: timesOf(peers) };
  }

  /**
   * Read and written without a wait in between, so that two records can't overlap. Every message of another
   * device leads here, so the disk is not waited for: after a crash these times may start anew.
   */
  function record(part: Part, id: string, at: number = clock()): void {
    const state = load();
    // Of a removal and a change taken in, the later one counts, also after the clock was set back.
    if (part === "vaults") state.removals.delete(id);
    const synced = part === "removals" ? Date.parse(state.vaults.get(id) ?? "") || 0 : 0;
    state[part].set(id, new Date(Math.max(at, synced)).toISOString());
    const times = Object.fromEntries(PARTS.map((name) => [name, Object.fromEntries(state[name])]));
    try {
      mkdirSync(dir, { recursive: true, mode: 0o700 });
      writeFileSync(path, JSON.stringify(times), { mode: 0o600 });
    } catch {
      // On a full disk the other devices must still get what is only here.
    }
  }

  return {
    record,
    last: (part: Part, id: string): string | undefined => load()[part].get(id),
  };
}
