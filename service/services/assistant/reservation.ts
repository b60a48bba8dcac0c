/** Holds what a turn is expected to cost in its budgets while it runs, or refuses the turn. */
import { setTimeout as delay } from "node:timers/promises";
import { sumBy } from "#common/figures.ts";
import { noteUse } from "#node/errors.ts";
import { describeCandidate, modelOf } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { MAX_OUTPUT_TOKENS } from "#node/models/fitToCost.ts";
import { contextWindowOf, costOf } from "#node/vendors/catalogue.ts";
import { countFileTokens } from "#node/vendors/readableMessages.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createLoopTurns } from "../../loopTurns.ts";
import { createAudit } from "../audit.ts";
import { createBudgets, type Expense } from "../budgets/budgets.ts";
import { createByteRoom, tooMuchAtOnce } from "../byteRoom.ts";
import { createKeyShares } from "./keyShares.ts";
import { createKeys, findPayingTeam } from "./keys.ts";
import { findAffordable, type KeyedCandidate, leaveOutBlocked, listReachable } from "./models.ts";
import { explainBreach } from "./refusals.ts";
import { findUnreadable, isPrivateEnough } from "./routing/fittingModels.ts";
import type { TurnPolicies } from "./rules/policies.ts";
import { CHAT_PURPOSES } from "./steps/policyPre.ts";
import type { Route } from "./steps/route.ts";
import type { Turn } from "./types.ts";

interface PlannedTurn {
  readonly turn: Turn;
  readonly screened: { readonly policies: TurnPolicies };
  readonly route: Pick<Route, "candidates" | "rounds" | "expectedUsd" | "expectedTokens" | "held">;
}

/** What the turn is expected to cost, apart for each whose key it uses. */
function splitExpense({ turn, route }: Pick<PlannedTurn, "turn" | "route">): Expense[] {
  const { accountId, projectId } = turn;
  const { candidates, rounds, expectedUsd, expectedTokens } = route;
  const callCount = sumBy(rounds, (count) => count);
  const inputTokens = Math.max(expectedTokens / callCount - OUTPUT_TOKENS, 0);
  const calls = candidates.map((candidate, at) => {
    const count = rounds[at] ?? 0;
    const usd = count * costOf(modelOf(candidate), inputTokens, OUTPUT_TOKENS);
    const { source: keySource } = candidate.connection;
    return { payer: { teamId: findPayingTeam(turn, candidate.connection), keySource }, count, usd };
  });
  const totalUsd = sumBy(calls, ({ usd }) => usd);
  const asked = calls.filter(({ count }) => count > 0);
  const nameOf = ({ payer }: (typeof calls)[number]) => `${payer.keySource} ${payer.teamId}`;
  return [...new Map(asked.map((call) => [nameOf(call), call.payer]))].map(([name, payer]) => {
    const ofPayer = calls.filter((call) => nameOf(call) === name);
    const share = sumBy(ofPayer, ({ count }) => count) / callCount;
    return {
      ...{ accountId, projectId, ...payer },
      // Free models can cost a search.
      expectedUsd: expectedUsd * (totalUsd > 0 ? sumBy(ofPayer, ({ usd }) => usd) / totalUsd : share),
      expectedTokens: expectedTokens * share,
    };
  });
}

/** What is held while the turn runs. */
function splitHeld({ turn, route }: Pick<PlannedTurn, "turn" | "route">): Expense[] {
  if (route.held) return splitExpense({ turn, route: { ...route, ...route.held } });
  const { candidates, rounds, expectedTokens } = route;
  const inputTokens = Math.max(expectedTokens / sumBy(rounds, (count) => count) - OUTPUT_TOKENS, 0);
  const priceLongest = (source: Expense["keySource"]) =>
    sumBy(
      candidates.map((candidate, at) =>
        candidate.connection.source === source
          ? (rounds[at] ?? 0) * costOf(modelOf(candidate), inputTokens, MAX_OUTPUT_TOKENS)
          : 0,
      ),
      (usd) => usd,
    );
  return splitExpense({ turn, route }).map((expense) => ({
    ...expense,
    longestUsd: priceLongest(expense.keySource),
  }));
}

/** Of those who ask at the gateway, the window alone can: it has no program's name. */
const canAskUser = ({ purpose, program }: Turn): boolean =>
  CHAT_PURPOSES.includes(purpose) || (purpose === "gateway" && program === "");

/** Until a key that others ask with too is looked at again. */
const PAUSE_MS = 1_000;

/** What a turn takes of the memory while it waits. */
const weigh = ({ requestLength = 0, prompt, messages = [], textFiles = [], mediaFiles = [] }: Turn): number =>
  requestLength +
  prompt.length +
  sumBy(messages, ({ content }) => content.length) +
  sumBy(textFiles, ({ text }) => text.length) +
  sumBy(mediaFiles, ({ base64 }) => base64.length);

export function createReservation({ use }: ServiceContext) {
  const [budgets, audit, keys] = [use(createBudgets), use(createAudit), use(createKeys)];
  const [turns, byteRoom, shares] = [use(createLoopTurns), use(createByteRoom), use(createKeyShares)];

  /** Only in the chat can the user pick another model for the question at once. With nothing left, one that costs nothing. */
  function findCheaper(turn: Turn, expectedTokens: number, leftUsd: number | null): string | undefined {
    if (turn.purpose !== "chat" || leftUsd === null) return undefined;
    const inputTokens = Math.max(expectedTokens - OUTPUT_TOKENS, 0);
    const open = leaveOutBlocked(turn, keys.resolve(turn));
    // Earlier messages can stay out, files can't.
    const fileTokens = countFileTokens([...(turn.mediaFiles ?? []), ...(turn.textFiles ?? [])]);
    const hasRoom = (candidate: KeyedCandidate) =>
      fileTokens < (contextWindowOf(modelOf(candidate)) ?? Number.POSITIVE_INFINITY);
    const able = listReachable(open).filter((one) => !findUnreadable(turn, one) && hasRoom(one));
    const found =
      findAffordable(able, inputTokens, leftUsd) ??
      able.find((one) => costOf(modelOf(one), 1, 1) === 0 && isPrivateEnough(turn, modelOf(one)));
    return found && describeCandidate(found);
  }

  const check = (planned: PlannedTurn) => {
    const { accountId } = planned.turn;
    const { expectedUsd, expectedTokens } = planned.route;
    return budgets.check({ accountId, expectedUsd, expectedTokens }, splitExpense(planned));
  };

  const listAsked = ({ candidates, rounds }: PlannedTurn["route"]) =>
    candidates.flatMap(({ connection }, at) => (rounds[at] ? connection : []));
  /** What the turn waits for, where it has to: other calls that a budget counts, or others who ask with the same key. */
  function findHindrance(planned: PlannedTurn): "budget" | "key" | undefined {
    const { turn, route } = planned;
    const breach = check(planned);
    if (breach?.isForNow) return "budget";
    if (breach && !(breach.canConfirm && turn.isCostConfirmed)) return undefined;
    return listAsked(route).some((key) => shares.mustWait(turn.accountId, key)) ? "key" : undefined;
  }

  function hold(planned: PlannedTurn): () => void {
    const { turn, screened } = planned;
    const { expectedUsd, expectedTokens } = planned.route;
    if (turn.maxCostUsd !== undefined && expectedUsd > turn.maxCostUsd)
      throw refuse(402, "cost_cap_exceeded", "This would cost more than its limit allows.");
    const { accountId, privacyMode } = turn;
    screened.policies.checkCost(expectedUsd, () => budgets.readLimits(accountId).spent_today_usd);
    const breach = check(planned);
    // Not in the ledger, whose blocks count as those of rules. A question to the user is no block yet.
    if (breach && !breach.canConfirm)
      noteUse(() => audit.append({ accountId, privacyMode, kind: "model_call", status: "policy-blocked" }));
    if (breach && !(breach.canConfirm && turn.isCostConfirmed))
      throw explainBreach(
        breach,
        expectedUsd,
        findCheaper(turn, expectedTokens, breach.leftUsd),
        canAskUser(turn),
      );
    for (const key of listAsked(planned.route)) shares.count(accountId, key);
    return budgets.reserve(splitHeld(planned));
  }

  async function holdInTurn(planned: PlannedTurn): Promise<() => void> {
    const { accountId, signal } = planned.turn;
    const [stop, cut] = [signal ?? new AbortController().signal, new AbortController()];
    // Else somebody could fill the memory with long questions that wait for nothing but each other.
    const leave = await byteRoom.enter(accountId, weigh(planned.turn), { cut: () => cut.abort() });
    try {
      for (let reason = findHindrance(planned); reason; reason = findHindrance(planned)) {
        if (stop.aborted) throw refuse(408, "cancelled", "The request was stopped.");
        if (cut.signal.aborted) throw tooMuchAtOnce();
        const signal = AbortSignal.any([stop, cut.signal]);
        if (reason === "budget") await budgets.waitForRelease(signal);
        else await delay(PAUSE_MS, undefined, { signal }).catch(() => {});
        // The end of one call wakes all that wait.
        await turns.take(accountId);
      }
      return hold(planned);
    } finally {
      leave();
    }
  }

  /**
   * The cost is held until the returned function is called. While a budget is short only because of other calls, most of
   * which cost less than is held for them, the turn waits. A budget that is used up refuses it at once.
   */
  return (planned: PlannedTurn): (() => void) | Promise<() => void> =>
    findHindrance(planned) ? holdInTurn(planned) : hold(planned);
}
