/** What the pipeline's stages are called on screen. */

export const TRACE_STAGE_LABELS: Readonly<Record<string, string>> = {
  classify: "Classify prompt",
  policy_pre: "Apply policy",
  retrieve: "Retrieve memory",
  fast_path: "Fast path",
  route: "Route to model",
  generate: "Generate response",
  policy_post: "Redact response",
  save: "Save history",
  plan: "Build execution plan",
  auto_upgrade: "Check auto-upgrade",
  injection_scan: "Hold back known tricks",
  redact: "Redact prompt",
  policy_block: "Block by policy",
  cache_hit: "Use cached response",
  execute: "Call model",
  execute_error: "Model call failed",
  evaluate: "Evaluate response",
  accept: "Accept response",
  policy_response_block: "Block response by policy",
  escalate: "Escalate model",
  give_up: "Stop execution",
  context_inject: "Inject context",
  context_retrieve: "Retrieve context",
  prompt_engineer: "Prompt engineering",
  prompt_rephrase: "Rephrase prompt",
  prompt_expand: "Expand prompt",
  "draft_(nolvar)": "Draft (Nolvar)",
  "critique_(grisp)": "Critique (Grisp)",
  "synthesize_(quellen)": "Synthesize (Quellen)",
  "validate_(zorrin)": "Validate (Zorrin)",
  refine: "Refine",
  draft: "Draft (Nolvar)",
  critique: "Critique (Grisp)",
  quellen: "Quellen (synthesis)",
  zorrin: "Zorrin (validation)",
  nolvar: "Nolvar (draft)",
  grisp: "Grisp (critique)",
  planner: "Planner",
  executor: "Executor",
  verifier: "Verifier",
  synthesizer: "Synthesizer",
};

/**
 * Null means that neither the patterns nor the table know the id, which leaves the fallback to the
 * caller. Debate rounds carry a number with no upper limit, so they are matched by pattern instead
 * of being listed: "debate_round_2" becomes "Debate critique round 2".
 */
export function traceStageLabel(id: string): string | null {
  const round = /^debate_round_(\d+)$/.exec(id)?.[1];
  // The captured digits are text, so "0" is truthy and passes this check; only a failed match
  // leaves undefined.
  if (round) return round === "0" ? "Debate initial answers" : `Debate critique round ${round}`;
  if (id === "debate_synthesis") return "Debate synthesis";
  // The own-property check matters because a plain object inherits names such as "toString", and a
  // bare lookup of those would return a function where a label is expected.
  return (Object.hasOwn(TRACE_STAGE_LABELS, id) && TRACE_STAGE_LABELS[id]) || null;
}
