/** What a turn will cost at the most, known before any model is asked. */
import type { ChatMode } from "#common/vocabulary.ts";
import { costOf, estimateTokens } from "../vendors/catalogue.ts";
import { type Member, modelOf, PANEL_SIZE } from "./askModels.ts";

/** What an answer is reckoned at. */
export const OUTPUT_TOKENS = 1_024;

export { estimateTokens };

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

interface PlannedTurn {
  readonly mode: ChatMode;
  readonly members: readonly Member[];
}

const roundsOf = ({ mode, members }: PlannedTurn) => ROUNDS[mode](Math.min(members.length, PANEL_SIZE) || 1);

export const countCalls = (turn: PlannedTurn): number =>
  roundsOf(turn).reduce((sum, calls) => sum + calls, 0);

/** US dollars. Models without a known price count nothing. */
export function estimateCost(
  turn: PlannedTurn & {
    /** Of everything that is sent along with each question. */
    readonly characters: number;
    readonly maxTokens?: number | undefined;
  },
): number {
  const inputTokens = estimateTokens(turn.characters);
  const outputTokens = Math.min(turn.maxTokens ?? OUTPUT_TOKENS, OUTPUT_TOKENS);
  return roundsOf(turn).reduce((total, rounds, at) => {
    const member = turn.members[at];
    return member ? total + rounds * costOf(modelOf(member), inputTokens, outputTokens) : total;
  }, 0);
}
