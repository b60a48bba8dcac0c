/** What the next message is expected to cost: asked of the service, or worked out here. */
import type { CatalogModel } from "../models/catalog.ts";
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
  onState(state: EstimateState): void;
  /** Milliseconds of quiet before the service is asked. */
  delay?: number;
  setTimer?: (run: () => void, delay: number) => unknown;
  clearTimer?: (timer: unknown) => void;
}

/** Only the newest request is answered; a burst of keys makes one. */
export function createEstimateRequester({
  api,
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
          () => report({ status: "unavailable", estimate: null }),
        );
      }, delay);
    },
  };
}

const CHARACTERS_PER_TOKEN = 4;

export function localCostEstimate({
  prompt = "",
  model,
  maxOutputTokens = 1024,
}: {
  prompt?: string;
  model: CatalogModel | null;
  maxOutputTokens?: number;
}): CostEstimate {
  const inputTokens = Math.ceil(prompt.length / CHARACTERS_PER_TOKEN);
  const { inputPerMillion = Number.NaN, outputPerMillion = Number.NaN } =
    (!model?.free && model?.pricing) || {};
  const priced = Number.isFinite(inputPerMillion) && Number.isFinite(outputPerMillion);
  const low = inputTokens * inputPerMillion;
  return {
    input_tokens: inputTokens,
    max_output_tokens: maxOutputTokens,
    cost_low_usd: priced ? low / 1_000_000 : null,
    cost_high_usd: priced ? (low + maxOutputTokens * outputPerMillion) / 1_000_000 : null,
    limit_check: null,
  };
}
