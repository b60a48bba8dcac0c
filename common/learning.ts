/** What routing has learned from an account's ratings: one beta distribution for each task class and model. */

export interface BanditState {
  task_class: string;
  /** A model pin: vendor, colon, model. */
  arm_id: string;
  /** One more than the answers rated good. */
  alpha?: number;
  /** One more than the answers rated bad. */
  beta?: number;
}

export type ConvergenceStage = "exploring" | "converging" | "locked";

export interface BanditSummary {
  task_class: string;
  n: number;
  state: ConvergenceStage;
  preferred_arm: string;
}

const SAMPLES_TO_CONVERGE = 20;
export const SAMPLES_TO_LOCK = 50;

export const convergenceStage = (samples: number): ConvergenceStage =>
  samples < SAMPLES_TO_CONVERGE ? "exploring" : samples < SAMPLES_TO_LOCK ? "converging" : "locked";

/** In the order in which the task classes first occur; among equally good arms the earlier one is preferred. */
export function summarizeBanditStates(states: readonly BanditState[]): BanditSummary[] {
  const classes = new Map<string, { n: number; best: BanditState }>();
  for (const state of states) {
    const { alpha = 1, beta = 1 } = state;
    const { n, best } = classes.get(state.task_class) ?? { n: 0, best: state };
    classes.set(state.task_class, {
      n: n + Math.max(0, alpha + beta - 2),
      best: alpha > (best.alpha ?? 1) ? state : best,
    });
  }
  return [...classes].map(([task_class, { n, best }]) => ({
    task_class,
    n,
    state: convergenceStage(n),
    preferred_arm: best.arm_id,
  }));
}
