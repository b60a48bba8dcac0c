/**
 * What the latest streamed turns and checks have used. A page that stops an answer hangs up, and so never gets the last event
 * with its figures: it asks for them here. So does one whose connection was lost.
 */
import { setImmediate as nextTurnOfLoop } from "node:timers/promises";
import type { Usage } from "#common/chat/wire.ts";
import { sumUp, type TurnLedger } from "../../../services/assistant/ledger.ts";

const MAX_KEPT = 2_000;

interface Run {
  readonly usage: Promise<Usage>;
  readonly booked: TurnLedger["booked"];
  /** Of one that is under way: what has listened to its signal is kept with it, and the turn's texts and files with that. */
  stop?: AbortController | undefined;
}

export function createTurnCosts() {
  /** Only figures stay once a turn has ended. The oldest first. */
  const known = new Map<string, Run>();
  const nameOf = (accountId: string, turnId: string) => `${accountId} ${turnId}`;

  async function countOnceEnded(running: Promise<unknown>, booked: TurnLedger["booked"]): Promise<Usage> {
    await running.catch(() => {});
    // Of several models that are stopped together, the first one ends the turn, and the others are booked right after it.
    await nextTurnOfLoop();
    return sumUp(booked);
  }

  return {
    /** Nobody will ask for a turn without an id. */
    watch(
      accountId: string,
      turnId: string | undefined,
      running: Promise<unknown>,
      booked: TurnLedger["booked"],
      stop?: AbortController,
    ): void {
      if (turnId === undefined) return;
      const run: Run = { usage: countOnceEnded(running, booked), booked, stop };
      void run.usage.then(() => delete run.stop);
      known.set(nameOf(accountId, turnId), run);
      const [oldest] = known.keys();
      if (known.size > MAX_KEPT && oldest !== undefined) known.delete(oldest);
    },
    /** Waits for the turn's end. */
    find: (accountId: string, turnId: string): Promise<Usage> | undefined =>
      known.get(nameOf(accountId, turnId))?.usage,

    /** For a request that came again: ends its first run, whose page no longer listens, and gives the calls of it. */
    async endLost(accountId: string, turnId = ""): Promise<TurnLedger["booked"] | undefined> {
      const lost = known.get(nameOf(accountId, turnId));
      lost?.stop?.abort();
      await lost?.usage;
      return lost?.booked;
    },
  };
}
