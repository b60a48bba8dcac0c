/**
 * What the calls to models have cost: the account's totals as last read, plus the calls that it has not been sent.
 * A call moves from the second to the first in one transaction, so it never counts twice.
 */
import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import type { AccountUsage, BlockingCap } from "#common/api/usage/desktop.ts";
import { sumBy } from "#common/figures.ts";
import { startOfBudgetPeriod, startOfMonth } from "#common/periods.ts";
import { MAX_REPORTED } from "#common/usage.ts";
import { refuseCommand } from "#node/commands.ts";
import type { Database } from "#node/database.ts";
import { noteUse } from "#node/errors.ts";
import type { AnsweredCall } from "#node/models/askModels.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { type AccountService, refusalStatus } from "./accountService.ts";
import type { AccountSync } from "./accountSync.ts";
import type { Documents } from "./documents.ts";
import type { Privacy } from "./privacy.ts";
import type { Session } from "./session.ts";
import { addSpending, type Limits, NO_LIMITS, requireWithinLimits } from "./spendingLimits.ts";
import { createUnsentCalls, type ReportedTurn } from "./unsentCalls.ts";

const COPY = "account-usage";
/** The service's figures, and when they came by this computer's clock. */
type Copy = AccountUsage & { readAt?: number };
/** After this long a question goes on with the last known figures. */
const PATIENCE_MS = 500;
/** After this long the page of the costs shows these. */
const PAGE_PATIENCE_MS = 5_000;

export type Usage = ReturnType<typeof createUsage>;

export function createUsage(options: {
  db: Database;
  documents: Documents;
  session: Pick<Session, "status">;
  privacy: Pick<Privacy, "settings">;
  accountService: Pick<AccountService, "ask">;
  accountSync: Pick<AccountSync, "addStep">;
  now: () => number;
}) {
  const { db, documents, session, privacy, accountService, accountSync, now } = options;
  const unsent = createUnsentCalls(db);
  const queue = createKeyedQueue();
  const readCopy = () => documents.get<Copy | null>(COPY, null);
  const isSignedIn = async () => (await session.status()).authenticated;
  let accountsLeft = 0;

  /** Waiting calls go with every reading: after a lost reply the totals would hold calls that still wait here. */
  const exchange = () =>
    queue.run(COPY, async () => {
      for (let isFull = true; isFull; ) {
        const calls = unsent.listWaiting();
        const read = () => accountService.ask("GET /v1/usage/desktop");
        let isTaken = true;
        const totals = await (calls.length > 0
          ? accountService.ask("POST /v1/usage/desktop", { body: { calls } }).catch((failure) => {
              // The service takes only so many calls a day. The limits hold all the same, and the calls wait.
              if (refusalStatus(failure) !== 429) throw failure;
              isTaken = false;
              return read();
            })
          : read());
        if (!Array.isArray(totals.caps)) throw refuseCommand("CLOUD_REFUSED", "The service sent no usage.");
        db.transaction(() => {
          if (isTaken) unsent.removeReported(calls);
          documents.set(COPY, { ...totals, readAt: now() } satisfies Copy);
        })();
        isFull = isTaken && calls.length === MAX_REPORTED.calls;
      }
    });

  async function reportWaiting(): Promise<void> {
    if (unsent.listWaiting().length > 0) await exchange();
  }

  /** Whether the copy is up to date now. */
  const refresh = (patienceMs = PATIENCE_MS): Promise<boolean> =>
    Promise.race([exchange().then(() => true), delay(patienceMs, false, { ref: false })]).catch(() => false);

  accountSync.addStep({
    name: "usage",
    run: reportWaiting,
    forget() {
      accountsLeft++;
      unsent.keepWaitingHere();
      if (readCopy()) documents.set(COPY, null);
    },
  });

  function addUnsent(cap: BlockingCap, readAt = cap.since): BlockingCap {
    // The copy may be from a period that has ended since. Where this clock is ahead, the service's is not over yet.
    const start = startOfBudgetPeriod(cap.period, now());
    const hasEnded = start > Math.max(cap.since, startOfBudgetPeriod(cap.period, readAt));
    const since = hasEnded ? start : cap.since;
    const here = sumBy(unsent.sumByVendor(since), (row) =>
      cap.metric === "tokens" ? row.tokens_in + row.tokens_out : row.cost_usd,
    );
    return { ...cap, since, used: here + (hasEnded ? 0 : cap.used) };
  }

  /** As last read. Without an account nobody has set limits. */
  function readLimits(): Limits {
    const { readAt, ...limits }: Limits & Pick<Copy, "readAt"> = readCopy() ?? NO_LIMITS;
    return { ...limits, caps: limits.caps.map((cap) => addUnsent(cap, readAt)) };
  }

  /** What the questions under way are expected to cost, and who waits for one of them to end. */
  const underWay = new Set<{ readonly usd: number }>();
  const waiting: (() => void)[] = [];
  function fitsBeside(limits: Limits, expectedUsd: number): boolean {
    const heldUsd = sumBy([...underWay], ({ usd }) => usd);
    try {
      requireWithinLimits(addSpending(limits, heldUsd), expectedUsd, true);
      return true;
    } catch {
      return false;
    }
  }

  const mayReport = async () => !privacy.settings().localPrivateMode && (await isSignedIn());

  return {
    /** For a turn that asks the account for other things too: all of it in the same moment. */
    async refreshLimits(): Promise<void> {
      if (await mayReport()) await refresh();
    },

    /**
     * Reads the limits anew, unless that was just done, and books the turn's calls. Those that may not leave this
     * computer are never reported.
     */
    async startTurn({
      incognito,
      localOnly,
      areLimitsFresh,
    }: {
      incognito?: boolean;
      localOnly?: boolean;
      areLimitsFresh?: boolean;
    }) {
      const leftBefore = accountsLeft;
      const { cloudMode } = privacy.settings();
      const isReported = !localOnly && (await mayReport());
      if (isReported && !areLimitsFresh) await refresh();
      const turn: ReportedTurn = { turn_id: randomUUID(), privacy_mode: incognito ? "incognito" : cloudMode };
      return {
        book: (call: AnsweredCall) =>
          noteUse(() =>
            unsent.add(call, now(), isReported && accountsLeft === leftBefore ? turn : undefined),
          ),
        // What fails here is sent by the next pass of the account's sync.
        end: () => void (isReported && reportWaiting().catch(() => {})),
      };
    },

    /** Private mode's calls are never reported. It hands a call in again when it has heard no reply. */
    bookPrivateCall(call: AnsweredCall, at: number): void {
      if (!unsent.has(call, at)) unsent.add(call, at);
    },

    readLimits,

    /**
     * Refuses a question for which the limits have no room. Near one it waits for those under way, as many at once would else
     * pass it together. Its own cost is held until `release`.
     */
    async admit(expectedUsd: number, isConfirmed: boolean, signal?: AbortSignal) {
      for (;;) {
        signal?.throwIfAborted();
        const limits = readLimits();
        requireWithinLimits(limits, expectedUsd, isConfirmed);
        if (underWay.size === 0 || fitsBeside(limits, expectedUsd)) {
          const held = { usd: expectedUsd };
          underWay.add(held);
          const release = () => {
            underWay.delete(held);
            for (const goOn of waiting.splice(0)) goOn();
          };
          return { limits, release };
        }
        await new Promise<void>((resolve) => {
          waiting.push(resolve);
          signal?.addEventListener("abort", () => resolve(), { once: true });
        });
      }
    },

    async readMonth() {
      const scope: "computer" | "account" | "account-last-known" = !(await isSignedIn())
        ? "computer"
        : (await refresh(PAGE_PATIENCE_MS))
          ? "account"
          : "account-last-known";
      const [copy, since] = [readCopy(), startOfMonth(now())];
      const ofAccount = copy && copy.month_start >= since ? copy : undefined;
      return {
        scope,
        spending: [...(ofAccount?.month ?? []), ...unsent.sumByVendor(since)],
        averageQuality: ofAccount?.avg_rating,
      };
    },
  };
}
