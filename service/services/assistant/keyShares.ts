/**
 * Shares out a vendor's key that several people ask with. Vendors take so many questions a minute on each, and a program that
 * asks without a pause would leave none to the others. So once a vendor has refused more, whoever asks most waits before all
 * of that is used up.
 */
import { DAY_MS, MINUTE_MS } from "#common/periods.ts";
import type { ServiceContext } from "../../context.ts";
import type { VendorKey } from "./keys.ts";

type SharedKey = Pick<VendorKey, "vendor" | "source" | "teamId">;

/** In a minute. Whoever asks no more often is never slowed down. */
const USUAL = 10;
/** Of what the vendor takes. The rest is for those who ask now and then. */
const MOST = 0.7;
/** How long a refusal says what the vendor takes: its limit may be a higher one by then. */
const REMEMBERED_MS = 30 * MINUTE_MS;
/** Who has asked with a key so lately may want it again. Where nobody else does, nobody has to wait. */
const RECENT_MS = DAY_MS;

interface KeyUse {
  /** What the vendor took within the last minute, or has not answered yet. */
  asked: { readonly accountId: string; readonly at: number }[];
  /** When each account has asked last. */
  readonly people: Map<string, number>;
  /** How many questions were taken in the minute before the last refusal. */
  taken: number;
  refusedAt: number;
}

export function createKeyShares({ steadyNow: now }: ServiceContext) {
  const uses = new Map<string, KeyUse>();

  function read({ vendor, source, teamId = "" }: SharedKey): KeyUse {
    const name = `${vendor} ${source} ${teamId}`;
    const use = uses.get(name) ?? { asked: [], people: new Map(), taken: 0, refusedAt: -Infinity };
    uses.set(name, use);
    const first = use.asked.findIndex(({ at }) => at > now() - MINUTE_MS);
    use.asked.splice(0, first < 0 ? use.asked.length : first);
    for (const [id, at] of use.people) if (at <= now() - RECENT_MS) use.people.delete(id);
    return use;
  }

  return {
    mustWait(accountId: string, key: SharedKey): boolean {
      if (key.source === "own") return false;
      const { asked, people, taken, refusedAt } = read(key);
      const isShort = refusedAt > now() - REMEMBERED_MS && asked.length >= taken * MOST;
      if (!isShort || [...people.keys()].every((id) => id === accountId)) return false;
      const own = asked.filter((one) => one.accountId === accountId).length;
      const askers = new Set(asked.map((one) => one.accountId)).size;
      return own >= Math.max(USUAL, asked.length / askers);
    },
    count(accountId: string, key: SharedKey): void {
      if (key.source === "own") return;
      const { asked, people } = read(key);
      asked.push({ accountId, at: now() });
      people.set(accountId, now());
    },
    /** The vendor has refused a question because there were too many. */
    noteRefusal(accountId: string, key: SharedKey): void {
      if (key.source === "own") return;
      const use = read(key);
      const refused = use.asked.findLastIndex((one) => one.accountId === accountId);
      if (refused >= 0) use.asked.splice(refused, 1);
      // In a quiet minute the reason is another one, such as a single model that is busy.
      if (use.asked.length >= USUAL) Object.assign(use, { taken: use.asked.length, refusedAt: now() });
    },
  };
}
