/** How many answers each way to answer asks of its models: the service reckons with it, and the pages say so before. */
import type { ChatMode } from "../vocabulary.ts";

type RunMode = Exclude<ChatMode, "auto">;

/** How many models take part unless the account wants another number. */
export const USUAL_PARTICIPANTS = 3;

/** For each model in its order. */
const CALLS: Record<RunMode, (models: number) => number[]> = {
  single: () => [1],
  compare: (models) => Array<number>(models).fill(1),
  council: (models) => [2, ...Array<number>(models - 1).fill(1)],
  ensemble: (models) => [2, ...Array<number>(models - 1).fill(1)],
  debate: (models) => (models > 2 ? [2, 1, 1] : models > 1 ? [3, 1] : [4]),
  drift: (models) => (models > 1 ? [2, 1] : [3]),
  pipeline: (models) => (models > 2 ? [1, 1, 1] : models > 1 ? [2, 1] : [3]),
};

export const listCalls = (mode: RunMode, models: number): number[] => CALLS[mode](models);

export const countCalls = (mode: RunMode, models = USUAL_PARTICIPANTS): number =>
  listCalls(mode, models).reduce((sum, calls) => sum + calls, 0);
