/** What an account may spend on models. `check` is the one place that says whether a call is within it. */
import type { BudgetState, Envelope, SpendLimits } from "#common/api/budgets.ts";
import { roundUsd, sumBy } from "#common/figures.ts";
import {
  DAY_MS,
  endOfBudgetPeriod,
  HOUR_MS,
  startOfBudgetPeriod,
  startOfDay,
  startOfMonth,
} from "#common/periods.ts";
import type { ServiceContext } from "../../context.ts";
import { createCallReports } from "../ledger/callReports.ts";
import { createCalls, type NewCall } from "../ledger/calls.ts";
import { plainWords } from "../plainWords.ts";
import { createRecords } from "../records.ts";
import { createBudgetAlerts } from "./budgetAlerts.ts";
import {
  type Cap,
  capOfEnvelope,
  capsOfLimits,
  capsOfRule,
  describeUse,
  formatAmount,
} from "./budgetCaps.ts";
import { createBudgetRules, createEnvelopes } from "./budgetRules.ts";
import { createOperatorsKeys } from "./operatorsKeys.ts";
import { createTeamGuests } from "./teamGuests.ts";

interface Payer {
  readonly accountId: string;
  readonly teamId?: string | undefined;
  readonly projectId?: string | undefined;
  /** Whose key the vendor is asked with. */
  readonly keySource?: NewCall["keySource"] | undefined;
}

export interface Expense extends Payer {
  readonly expectedUsd: number;
  /**
   * Of what is under way: the price of long answers. On the operator's and a team's keys it counts for administrators'
   * budgets, as many answers to one person at once would else pass them with each.
   */
  readonly longestUsd?: number;
  readonly expectedTokens?: number | undefined;
}

export interface Breach {
  readonly limit: "per_message" | Cap["limit"];
  /** Whether the owner may send the message all the same, after a confirmation. */
  readonly canConfirm: boolean;
  /** For the user. */
  readonly message: string;
  /** What a question may still cost. Null where a cheaper model would not help. */
  readonly leftUsd: number | null;
  /** Only what is held for calls under way stands against it, and most of them cost less. */
  readonly isForNow?: boolean;
  /** Of a limit for a period. */
  readonly period?: {
    /** When it starts anew. */
    readonly endsAt: number;
    readonly isAdministrators: boolean;
    /** What alone counts towards it, if not all that the account asks. */
    readonly place?: "team" | "project" | "operators-keys" | undefined;
  };
}

const NO_LIMITS: SpendLimits = {
  per_message_usd: null,
  per_day_usd: null,
  per_month_usd: null,
  on_limit: "ask",
};

/** Shares of the monthly hard limit. A rule's own warning level takes the place of the first. */
const CONSTRAINED_FROM = 0.8;
const CRITICAL_FROM = 0.95;

const NEARLY_ALL = 0.9;

const isMonthly = ({ period }: Cap) => period === "monthly" || period === "cycle";
const lowestOf = (amounts: readonly (number | null)[]) =>
  amounts.reduce(
    (lowest, amount) => (lowest === null || (amount !== null && amount < lowest) ? amount : lowest),
    null,
  );

export function createBudgets({ now, use }: ServiceContext) {
  const [calls, reports, records] = [use(createCalls), use(createCallReports), use(createRecords)];
  const [rules, envelopes, alerts] = [use(createBudgetRules), use(createEnvelopes), use(createBudgetAlerts)];
  const [operatorsKeys, capTeamGuest] = [use(createOperatorsKeys), use(createTeamGuests)];
  /** Calls that are on their way and not booked yet. Without them, requests that come at once would all pass. */
  const reservations = new Set<Expense>();
  const releaseListeners: (() => void)[] = [];

  const findLimits = (accountId: string) => records.find<SpendLimits>(accountId, "spend-limits") ?? NO_LIMITS;
  const spentSince = (accountId: string, since: number) => calls.sumSince(accountId, since).costUsd;

  const listCaps = (payer: Payer): Cap[] => [
    ...capsOfLimits(payer.accountId, findLimits(payer.accountId)),
    ...rules.list(payer.accountId).flatMap((rule) => capsOfRule(payer.accountId, rule)),
    ...envelopes.listFor(payer).map((envelope) => capOfEnvelope(envelope)),
    ...(payer.keySource === "shared" ? operatorsKeys.capsOf(payer.accountId) : []),
    ...(payer.keySource === "team" && payer.teamId ? capTeamGuest(payer.accountId, payer.teamId) : []),
  ];

  /** A call on somebody's own key counts for them alone, also in a project: what it costs may be their word only. */
  function sumUsed({ owner: { party, ...owner }, period, metric }: Cap, payerId?: string): number {
    const since = startOfBudgetPeriod(period, now());
    return party
      ? operatorsKeys.sumOfParty(party, since)
      : reports.sum({ ...owner, payerId, since }, [metric])[metric];
  }

  /** Each sum reads all calls of its period, and many rules can ask for the same one. */
  function createSums(payerId: string | undefined): (cap: Cap) => number {
    const sums = new Map<string, number>();
    return (cap) => {
      const key = JSON.stringify([cap.owner, cap.period, cap.metric]);
      const used = sums.get(key) ?? sumUsed(cap, payerId);
      sums.set(key, used);
      return used;
    };
  }
  function listUsed(caps: readonly Cap[], payerId: string): { cap: Cap; used: number }[] {
    const sum = createSums(payerId);
    return caps.map((cap) => ({ cap, used: sum(cap) }));
  }

  const listSharedCaps = (accountId: string, write = (name: string) => name): Cap[] =>
    envelopes
      .listShared(accountId)
      .map(({ title, ...envelope }) => capOfEnvelope(envelope, `the ${envelope.scope} “${write(title)}”`));

  /** With the name of its team or project: somebody can be in several, and read of it anywhere, also in a mail. */
  const nameFor = (accountId: string, cap: Cap): Cap =>
    (cap.limit === "envelope" && listSharedCaps(accountId, plainWords).find(({ id }) => id === cap.id)) ||
    cap;

  /** Who can act on an administrator's budget hears of it too, under the name of whom it binds. */
  function alert(accountId: string, cap: Cap, level: "warning" | "limit", used: number): void {
    const envelope = cap.limit === "envelope" && envelopes.list().find(({ id }) => id === cap.id);
    // In a team's project, what one member asks on their own key closes the budget to that member alone.
    const line = (level === "limit" ? cap.blockAt : cap.warnAt) ?? used;
    const isForAll = cap.owner.accountId !== undefined || sumUsed(cap, "") >= NEARLY_ALL * line;
    if (envelope && isForAll) {
      const { scope, name } = envelope;
      // It can be mailed, and a team's or a project's name is its members' choice.
      const named = capOfEnvelope(envelope, scope === "user" ? name : `the ${scope} “${plainWords(name)}”`);
      for (const overseer of envelopes.listOverseers(cap.id))
        if (overseer !== cap.owner.accountId) alerts.raise(overseer, named, level, used);
    }
    alerts.raise(accountId, nameFor(accountId, cap), level, used);
  }

  function sumExpected(
    { limit, owner: { party, only, ...owner }, metric }: Cap,
    expenses: Iterable<Expense>,
    askerId: string | undefined,
  ): number {
    const fields = Object.keys(owner) as (keyof typeof owner)[];
    const byAccount = new Map<string, number>();
    for (const expense of expenses) {
      const { accountId, keySource = "own", expectedTokens = 0, expectedUsd } = expense;
      // Of others in the team, whose long answers would make everybody wait, the usual price counts.
      const isWhole = party !== undefined || accountId === askerId;
      if (keySource === "own" && !isWhole) continue;
      const usd = limit === "envelope" && keySource !== "own" && isWhole ? expense.longestUsd : undefined;
      if (fields.some((field) => expense[field] !== owner[field])) continue;
      if (party && !operatorsKeys.isOfParty(party, accountId)) continue;
      // Who else of the team may only read is not known here. Their calls count once they are booked.
      if (only && accountId !== askerId) continue;
      const amount = metric === "tokens" ? expectedTokens : (usd ?? expectedUsd);
      byAccount.set(accountId, (byAccount.get(accountId) ?? 0) + amount);
    }
    // Of what several share, nobody holds more than they may spend: the others would wait for one's long answers.
    const most = (party && operatorsKeys.monthlyUsd) ?? Number.POSITIVE_INFINITY;
    return sumBy([...byAccount.values()], (amount) => Math.min(amount, most));
  }

  /** What a cap has used, also with what is held, where the expenses do not fit into it any more. */
  function findExcess(cap: Cap, expenses: readonly Expense[], sum: (cap: Cap) => number) {
    if (cap.blockAt === null) return undefined;
    // What costs nothing, such as a model on one's own computer, answers whatever was spent.
    if (cap.metric === "cost_usd" && expenses.every(({ expectedUsd }) => expectedUsd === 0)) return undefined;
    const askerId = expenses[0]?.accountId;
    const used = sum(cap);
    const committed = used + sumExpected(cap, reservations, askerId);
    const expected = cap.letsLastCallPass ? 0 : sumExpected(cap, expenses, askerId);
    // A limit of $0 that lets the last call pass lets one pass.
    const isReached = cap.blockAt > 0 && committed >= cap.blockAt;
    if (!isReached && committed + expected <= cap.blockAt) return undefined;
    // Requests that merely wait for each other are no reason for an alert, or to ask somebody else.
    const isUsedUp = used >= cap.blockAt || used + expected > cap.blockAt;
    return { blockAt: cap.blockAt, used, committed, expected, isUsedUp };
  }

  const placeOf = ({ owner }: Cap) =>
    owner.keySource === "shared"
      ? "operators-keys"
      : owner.teamId
        ? "team"
        : owner.projectId
          ? "project"
          : undefined;

  function checkCap(
    cap: Cap,
    expenses: readonly Expense[],
    accountId: string,
    sum: (cap: Cap) => number,
  ): Breach | undefined {
    const excess = findExcess(cap, expenses, sum);
    if (!excess) return undefined;
    const { blockAt, used, committed, expected, isUsedUp } = excess;
    if (isUsedUp) alert(accountId, cap, "limit", used);
    const limit = `its limit of ${formatAmount(cap, blockAt)}`;
    const message =
      used >= blockAt
        ? `has reached ${limit}`
        : `would go over ${limit} with this request: ${formatAmount(cap, committed)} is used, and it may take ${formatAmount(cap, expected)}`;
    return {
      limit: cap.limit,
      canConfirm: false,
      message: `${nameFor(accountId, cap).name} ${message}.`,
      leftUsd: cap.metric === "cost_usd" ? blockAt - committed : null,
      isForNow: !isUsedUp,
      period: {
        endsAt: endOfBudgetPeriod(cap.period, now()),
        isAdministrators: cap.limit === "envelope",
        place: placeOf(cap),
      },
    };
  }

  calls.onBooked((call) => {
    for (const { cap, used } of listUsed(listCaps(call), call.accountId)) {
      if (cap.blockAt !== null && used >= cap.blockAt) alert(call.accountId, cap, "limit", used);
      else if (cap.warnAt !== null && used >= cap.warnAt) alert(call.accountId, cap, "warning", used);
    }
  });

  function readState(accountId: string): BudgetState {
    const caps = listCaps({ accountId }).filter((cap) => isMonthly(cap) && cap.metric === "cost_usd");
    const [hard, soft] = [lowestOf(caps.map((cap) => cap.blockAt)), lowestOf(caps.map((cap) => cap.warnAt))];
    const spent = spentSince(accountId, startOfMonth(now()));
    const perHour = spentSince(accountId, now() - DAY_MS) / 24;
    const ratio = hard ? spent / hard : 0;
    const isConstrained = soft === null ? ratio >= CONSTRAINED_FROM : spent >= soft;
    const runsOutAt =
      hard && perHour > 0 && spent < hard ? now() + ((hard - spent) / perHour) * HOUR_MS : Infinity;
    return {
      mode: ratio >= CRITICAL_FROM ? "critical" : isConstrained ? "constrained" : "normal",
      spend_ratio: { monthly: roundUsd(ratio) },
      current_spend: {
        this_month: roundUsd(spent),
        today: roundUsd(spentSince(accountId, startOfDay(now()))),
      },
      hard_limit: hard === null ? null : { monthly: roundUsd(hard) },
      soft_limit: soft === null ? null : { monthly: roundUsd(soft) },
      burn_rate_per_hour: roundUsd(perHour),
      projected_exhaustion_at: runsOutAt < startOfMonth(now(), 1) ? new Date(runsOutAt).toISOString() : null,
    };
  }

  return {
    /** The limits, beside what was spent this day and this month. */
    readLimits: (accountId: string) => ({
      ...findLimits(accountId),
      spent_today_usd: spentSince(accountId, startOfDay(now())),
      spent_month_usd: spentSince(accountId, startOfMonth(now())),
    }),
    /**
     * What one answer may cost whose user is not asked again: the limit for a message, or less where a budget has less left.
     * Null without any. The budgets of somebody else's keys are `hasOthersRoom`'s.
     */
    findAnswerLimit({ accountId, projectId }: Payer): number | null {
      const sum = createSums(accountId);
      const left = listCaps({ accountId, projectId }).map((cap) => {
        const { metric, blockAt, letsLastCallPass } = cap;
        if (metric !== "cost_usd" || blockAt === null) return null;
        const leftUsd = Math.max(blockAt - sum(cap), 0);
        return letsLastCallPass && leftUsd > 0 ? null : leftUsd;
      });
      return lowestOf([findLimits(accountId).per_message_usd, ...left]);
    },
    setLimits: (accountId: string, limits: SpendLimits) => records.put(accountId, "spend-limits", limits),
    readState,
    sumEnvelope: (envelope: Envelope) =>
      sumUsed(capOfEnvelope(envelope), envelope.scope === "user" ? envelope.scope_id : ""),

    /** The account's own caps, each with what it has used in its present period. */
    listStandings: (accountId: string) => listUsed(listCaps({ accountId }), accountId),

    /** The administrators' caps on the account's projects and teams, and on what it may ask at the operator's cost. */
    listSharedStandings: (accountId: string) =>
      [...operatorsKeys.capsOf(accountId).slice(0, 1), ...listSharedCaps(accountId)].map((cap) => ({
        cap,
        used: sumUsed(cap, accountId),
      })),

    /** The lowest of the account's monthly token quotas. */
    findTokenQuota: (accountId: string): number | null =>
      lowestOf(
        listCaps({ accountId }).map((cap) => (isMonthly(cap) && cap.metric === "tokens" ? cap.quota : null)),
      ),

    /** The sentence for the banner under an answer, while a budget stands above its warning level. */
    findWarning(payer: Payer): string | undefined {
      const sum = createSums(payer.accountId);
      for (const cap of listCaps(payer)) {
        if (cap.warnAt === null || cap.channels?.includes("in_app") === false) continue;
        const used = sum(cap);
        if (used >= cap.warnAt) return describeUse(nameFor(payer.accountId, cap), used);
      }
      return undefined;
    },

    /** The vendors that have cost as much today as the account allows each of them. */
    listSpentVendors(accountId: string, dailyUsd: Readonly<Record<string, number>> = {}): string[] {
      if (Object.keys(dailyUsd).length === 0) return [];
      const groups = reports.group({ accountId, since: startOfDay(now()) }, ["vendor"], ["cost_usd"]);
      const spent = new Map(groups.map(({ vendor, cost_usd }) => [vendor, cost_usd]));
      return Object.keys(dailyUsd).filter((vendor) => (spent.get(vendor) ?? 0) >= (dailyUsd[vendor] ?? 0));
    },

    /** Whether the caps on the team's and the operator's keys have room for the expense. */
    hasOthersRoom(expense: Expense): boolean {
      const sum = createSums(expense.accountId);
      return listCaps(expense)
        .filter((cap) => placeOf(cap) === "team" || placeOf(cap) === "operators-keys")
        .every((cap) => !findExcess(cap, [expense], sum)?.isUsedUp);
    },

    /** The limit that the expense would go over, if any. `parts` says which team pays for what of it. */
    check(expense: Expense, parts: readonly Expense[] = [expense]): Breach | undefined {
      const { accountId, expectedUsd } = expense;
      const caps = new Map(parts.flatMap(listCaps).map((cap) => [cap.id, cap]));
      const sum = createSums(parts[0]?.accountId);
      for (const cap of caps.values()) {
        const breach = checkCap(cap, parts, accountId, sum);
        if (breach) return breach;
      }
      const { per_message_usd, on_limit } = findLimits(accountId);
      if (per_message_usd === null || expectedUsd <= per_message_usd) return undefined;
      const format = (amount: number) => formatAmount({ metric: "cost_usd" }, amount);
      return {
        limit: "per_message",
        canConfirm: on_limit === "ask",
        message: `This message may cost ${format(expectedUsd)}, more than your limit of ${format(per_message_usd)} for one message.`,
        leftUsd: per_message_usd,
      };
    },

    /** Counts the expenses until the returned function is called. No `await` may stand between `check` and this. */
    reserve(expenses: readonly Expense[]): () => void {
      const held = expenses.map((expense) => ({ ...expense }));
      for (const expense of held) reservations.add(expense);
      return () => {
        for (const expense of held) reservations.delete(expense);
        for (const listener of releaseListeners.splice(0)) listener();
      };
    },
    /** Resolves when the next call under way has ended, or when the caller gives up. */
    waitForRelease: (signal?: AbortSignal): Promise<void> =>
      new Promise((resolve) => {
        // Else the signal would stay in the memory with who listens to it.
        function end(): void {
          signal?.removeEventListener("abort", end);
          resolve();
        }
        releaseListeners.push(end);
        signal?.addEventListener("abort", end);
      }),
  };
}
