/** What the next message is expected to cost: asked of the service, or worked out here. */
import { countCalls } from "#common/chat/modeCalls.ts";
import type { CatalogModel } from "../models/catalog.ts";
import type { ChatStrategy } from "../preferences.ts";
import type { CostEstimate, EstimateInput, SpendingApi } from "./api.ts";

export interface EstimateState {
  /** Idle: nothing is typed. */
  status: "idle" | "loading" | "ready" | "unavailable";
  estimate: CostEstimate | null;
  /** A local model costs nothing, so only its tokens are told. */
  tokensOnly?: boolean;
}

export const NO_ESTIMATE: EstimateState = { status: "idle", estimate: null };

interface EstimateRequesterOptions {
  api: Pick<SpendingApi, "estimate">;
  /** Stands in while the account gives no estimate, as for a model that has its key on this computer alone. */
  estimateHere?: () => CostEstimate;
  onState(state: EstimateState): void;
  /** Milliseconds of quiet before the service is asked. */
  delay?: number;
  setTimer?: (run: () => void, delay: number) => unknown;
  clearTimer?: (timer: unknown) => void;
}

/** Only the newest request is answered; a burst of keys makes one. */
export function createEstimateRequester({
  api,
  estimateHere,
  onState,
  delay = 400,
  setTimer = (run, wait) => setTimeout(run, wait),
  clearTimer = (timer) => clearTimeout(timer as number),
}: EstimateRequesterOptions) {
  let newest = 0;
  let timer: unknown;

  function cancel() {
    newest += 1;
    clearTimer(timer);
  }

  return {
    cancel,
    request(input: EstimateInput): void {
      cancel();
      const mine = newest;
      if (!input.prompt?.trim()) {
        onState(NO_ESTIMATE);
        return;
      }
      const report = (state: EstimateState) => {
        if (mine === newest) onState(state);
      };
      onState({ status: "loading", estimate: null });
      timer = setTimer(() => {
        api.estimate(input).then(
          (estimate) => report({ status: "ready", estimate }),
          () =>
            report(
              estimateHere
                ? { status: "ready", estimate: estimateHere() }
                : { status: "unavailable", estimate: null },
            ),
        );
      }, delay);
    },
  };
}

const CHARACTERS_PER_TOKEN = 4;
/** As much as files and earlier conversations usually bring along. */
const CONTEXT_CHARACTERS = 8_000;

export function localCostEstimate({
  prompt = "",
  earlier = [],
  contextEnabled = false,
  strategy = "single",
  model,
}: {
  prompt?: string;
  /** The messages that go along. */
  earlier?: readonly { content: string }[];
  contextEnabled?: boolean;
  strategy?: ChatStrategy;
  model: CatalogModel | null;
}): CostEstimate {
  const answers = countCalls(strategy);
  const maxOutputTokens = 1_024 * answers;
  const characters = earlier.reduce((sum, { content }) => sum + content.length, prompt.length);
  // Of a longer chat, the model gets as much as it can read.
  const readTokens = Math.min(
    Math.ceil(characters / CHARACTERS_PER_TOKEN),
    model?.contextWindow ?? Number.POSITIVE_INFINITY,
  );
  const inputTokens = readTokens * answers;
  const contextTokens = contextEnabled ? (CONTEXT_CHARACTERS / CHARACTERS_PER_TOKEN) * answers : 0;
  const { inputPerMillion = Number.NaN, outputPerMillion = Number.NaN } =
    (!model?.free && model?.pricing) || {};
  const priced = Number.isFinite(inputPerMillion) && Number.isFinite(outputPerMillion);
  const low = inputTokens * inputPerMillion;
  return {
    input_tokens: inputTokens,
    max_output_tokens: maxOutputTokens,
    cost_low_usd: priced ? low / 1_000_000 : null,
    cost_high_usd: priced
      ? (low + contextTokens * inputPerMillion + maxOutputTokens * outputPerMillion) / 1_000_000
      : null,
    limit_check: null,
  };
}
