/**
 * The road of a request that is already in a vendor's own form, with tools and whatever else that vendor knows. The
 * caller walks over its texts and speaks to the vendor; keys, rules, redaction, budgets and booking hold as for `ask`.
 * Saved context is not added, and nothing is saved unless a team requires it.
 */
import type { TokenUsage } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../context.ts";
import { createLedger } from "./ledger.ts";
import type { KeyedCandidate } from "./models.ts";
import { createReservation } from "./reservation.ts";
import { createTurnResolver } from "./resolveTurn.ts";
import { createRelayRoute } from "./routing/relayRoute.ts";
import { classify } from "./steps/classify.ts";
import { createPolicyPre, type Screen } from "./steps/policyPre.ts";
import type { TurnRequest } from "./types.ts";

export interface Relay {
  readonly candidate: KeyedCandidate;
  readonly screen: Screen;
  /** The most tokens that the account's teams let an answer have. */
  readonly maxTokens: number | undefined;
  /** A team requires the conversation to be saved. */
  readonly mustBeSaved: boolean;
  /** Aborted when the caller's own signal is, and when the service ends. */
  readonly signal: AbortSignal;
  /** By the process's own clock, in milliseconds. */
  readonly startedAt: number;
  /** Books the call; without one, only frees the budget that was held for it. What comes after the first time is ignored. */
  finish(call?: TokenUsage & { readonly errorCode?: string | undefined }): void;
}

export function createRelay({ use, onClose }: ServiceContext) {
  const [resolveTurn, policyPre, routeRelay] = [
    use(createTurnResolver),
    use(createPolicyPre),
    use(createRelayRoute),
  ];
  const [ledgers, reserve] = [use(createLedger), use(createReservation)];
  const closing = new AbortController();
  /** Each call with what stops it. */
  const running = new Map<Promise<void>, () => void>();
  // Calls that are cut off by the service's end are still booked, so the database must wait for them.
  onClose(() => {
    closing.abort();
    for (const stop of running.values()) stop();
    return Promise.all(running.keys());
  });

  return {
    /** `screenTexts` makes every text fit to leave, in the order in which they stand, and answers their length. Without a pin, the model is one of those that `canServe` the request. */
    async open(
      request: TurnRequest,
      screenTexts: (screen: Screen) => Promise<number>,
      canServe?: (candidate: KeyedCandidate) => boolean,
    ): Promise<Relay> {
      const turn = resolveTurn(request);
      const { classification } = classify(turn);
      const screen = policyPre.open(turn);
      const characters = await screenTexts(screen);
      const chosen = routeRelay(screen.policies.restrictVendors(), characters, classification, canServe);
      const { connection, modelId } = chosen.candidate;
      const ending = turn.signal ? AbortSignal.any([turn.signal, closing.signal]) : closing.signal;
      const route = { ...chosen, candidates: [chosen.candidate], rounds: [1] } as const;
      const release = turn.isOnlyCounted
        ? () => {}
        : await reserve({ turn: { ...turn, signal: ending }, screened: screen, route });
      const ledger = ledgers.open(turn, {
        taskClass: classification.task_class,
        countRedactions: screen.countRedactions,
        compactedTokens: 0,
        repeatedTokens: 0,
      });
      const startedAt = performance.now();
      let settle = () => {};
      const finished = new Promise<void>((resolve) => {
        settle = resolve;
      });
      // A plain signal: what listens to one that is joined with a lasting one is kept for ever, and the whole request with it.
      const stopping = new AbortController();
      const stop = () => stopping.abort();
      turn.signal?.addEventListener("abort", stop, { once: true });
      if (ending.aborted) stop();
      running.set(finished, stop);
      let isFinished = false;
      return {
        candidate: chosen.candidate,
        screen,
        maxTokens: turn.settings?.maxTokens,
        mustBeSaved: turn.mustBeSaved,
        signal: stopping.signal,
        startedAt,
        finish(call) {
          if (isFinished) return;
          isFinished = true;
          try {
            if (call)
              ledger.book({
                ...call,
                vendor: connection.vendor,
                modelId,
                role: "answer",
                keySource: connection.source,
                keyTeamId: connection.teamId,
                latencyMs: Math.round(performance.now() - startedAt),
              });
          } finally {
            // Should the booking fail, the call has ended all the same.
            release();
            running.delete(finished);
            settle();
          }
        },
      };
    },
  };
}
