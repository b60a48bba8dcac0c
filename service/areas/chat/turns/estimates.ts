/** What a prompt will be given and what it will cost, worked out without asking a model. */
import type { DraftEstimate, EstimateBody } from "#common/api/chat.ts";
import type { InjectionEstimate } from "#common/chat/wire.ts";
import { oneOf } from "#common/normalise.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { estimateCost, OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { costOf, estimateTokens } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../../context.ts";
import { parsePin } from "../../../services/assistant/models.ts";
import { createTurnResolver } from "../../../services/assistant/resolveTurn.ts";
import { createInstructions } from "../../../services/assistant/steps/instructions.ts";
import { createRetrieve } from "../../../services/assistant/steps/retrieve.ts";
import type { Instruction } from "../../../services/assistant/types.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { type Caller, readContextOptions } from "./turnRequest.ts";

const countTokens = (entries: readonly { text: string }[]) =>
  entries.reduce((sum, { text }) => sum + estimateTokens(text.length), 0);

/** What the service's own choice of a model costs at the least, while nothing more is known of it. */
const SOMETHING_USD = 0.000_001;

const readModel = ({ model }: EstimateBody) =>
  parsePin(typeof model === "string" ? model : `${model?.vendor}:${model?.modelId}`);

/** US dollars for the question alone, and with a full answer; null for what costs nothing. */
function priceRangeOf(body: EstimateBody, characters: number) {
  const { strategy, mode } = body;
  const { vendor, modelId } = readModel(body) ?? {};
  if (!vendor || !modelId || costOf({ vendor, modelId }, 1, 1) === 0) return { low: null, high: null };
  const candidates = [{ connection: { vendor, credential: "" }, modelId }];
  // A model that is named answers "auto" by itself.
  const wanted = oneOf(strategy ?? mode, CHAT_MODES, "single" as const);
  const inputTokens = estimateTokens(characters);
  return {
    low: costOf({ vendor, modelId }, inputTokens, 0),
    high: estimateCost({ mode: wanted === "auto" ? "single" : wanted, candidates, inputTokens }),
  };
}

export function createEstimates({ use }: ServiceContext) {
  const [resolveTurn, instructions, retrieve, budgets] = [
    use(createTurnResolver),
    use(createInstructions),
    use(createRetrieve),
    use(createBudgets),
  ];

  return {
    async ofInjection(body: EstimateBody, caller: Caller): Promise<InjectionEstimate> {
      const turn = resolveTurn({
        ...caller,
        ...readContextOptions(body),
        purpose: "estimate",
        prompt: body.input,
      });
      const given = instructions.list(turn);
      const memoryTokens = countTokens([await retrieve.findKnowledge(turn, { countUse: false })]);
      const tokensOf = (wanted: Instruction["kind"]) =>
        countTokens(given.filter(({ kind }) => kind === wanted));
      return {
        total_tokens: countTokens(given) + memoryTokens,
        memory_tokens: memoryTokens,
        persona_tokens: tokensOf("persona"),
        goals_tokens: tokensOf("goals"),
        family_tokens: tokensOf("family"),
        primitives_tokens: tokensOf("primitives"),
        other_tokens: tokensOf("other"),
      };
    },

    ofDraft(body: EstimateBody, { accountId }: Caller): DraftEstimate {
      const { length } = body.prompt ?? body.input;
      const { low, high } = priceRangeOf(body, length);
      const expectedUsd = high ?? (readModel(body)?.modelId ? 0 : SOMETHING_USD);
      const found = budgets.check({ accountId, expectedUsd });
      // While only answers under way stand in the way, the question waits for them.
      const breach = found?.isForNow ? undefined : found;
      return {
        input_tokens: estimateTokens(length),
        max_output_tokens: OUTPUT_TOKENS,
        cost_low_usd: low,
        cost_high_usd: high,
        limit_check: { ok: !breach, ...(breach && { exceeded: breach.limit }) },
      };
    },
  };
}
