/** What a turn will cost at the most, known before any model is asked. */
import type { ChatMode } from "../../common/vocabulary.ts";
import { findModel } from "./catalogue.ts";
import { type Member, PANEL_SIZE } from "./questions.ts";

/** What an answer is reckoned at. */
export const OUTPUT_TOKENS = 1_024;

/** Close enough for a figure that is shown as an estimate. */
export const estimateTokens = (characters: number): number => Math.ceil(characters / 4);

/** How many answers each mode asks of its members, in their order. */
const ROUNDS: Record<ChatMode, (members: number) => number[]> = {
  auto: () => [1],
  single: () => [1],
  compare: (members) => Array<number>(members).fill(1),
  council: (members) => [2, ...Array<number>(members - 1).fill(1)],
  ensemble: (members) => [2, ...Array<number>(members - 1).fill(1)],
  debate: (members) => (members > 2 ? [2, 1, 1] : members > 1 ? [3, 1] : [4]),
  drift: (members) => (members > 1 ? [2, 1] : [3]),
  pipeline: (members) => (members > 2 ? [1, 1, 1] : members > 1 ? [2, 1] : [3]),
};

/** US dollars. Models without a known price count nothing. */
export function estimateCost(turn: {
  readonly mode: ChatMode;
  readonly members: readonly Member[];
  /** Of everything that is sent along with each question. */
  readonly characters: number;
}): number {
  const panel = turn.members.slice(0, PANEL_SIZE);
  const inputTokens = estimateTokens(turn.characters);
  return ROUNDS[turn.mode](panel.length).reduce((total, rounds, at) => {
    const member = panel[at];
    const pricing = member && findModel(member.connection.vendor, member.modelId)?.pricing;
    if (!pricing) return total;
    const once = inputTokens * pricing.inputPerMillion + OUTPUT_TOKENS * pricing.outputPerMillion;
    return total + (rounds * once) / 1_000_000;
  }, 0);
}
