/** Classifies a prompt by keywords, without a model: its task, its size, its stakes and the mode that suits it. */
import { CLASSIFIER_PATTERNS as PATTERNS } from "./patterns.ts";

export type Complexity = "quick" | "normal" | "complex";
export type RecommendedGraph = "compare" | "debate" | "pipeline" | "drift" | "council" | "single";

export interface PromptClassification {
  complexity: Complexity;
  task_class: string;
  stakes: "high" | "medium-high" | "medium" | "low";
  confidence: number;
  /**
   * Besides the two fixed flags it holds at most one more key, the signal of the chosen task
   * class. `analysis.general` adds none.
   */
  signals: { highStakes: boolean; userFlagged: boolean; [signal: string]: boolean };
  metrics: { length: number; words: number; contextSizeTokens: number; attachmentCount: number };
  recommended_graph: RecommendedGraph;
  graph_rationale: string;
  graph_confidence: number;
}

export interface ClassifyOptions {
  attachments?: readonly { type?: string | undefined }[] | undefined;
  userFlag?: "cheap" | "careful" | undefined;
  contextSizeTokens?: number | undefined;
}

/** By the number of signals that fired. */
const CONFIDENCE = [0.5, 0.65, 0.8, 0.95];

/** A list of a long text's words would take longer than all that is looked for in it. */
function countWords(text: string): number {
  // The `g` flag makes `test` go on from `lastIndex`, so each round finds the next word and the
  // loop ends at the last one. The expression must be created anew in each call, or a shared
  // position could leak into the next text.
  const word = /\S+/g;
  let count = 0;
  while (word.test(text)) count++;
  return count;
}

export function classifyPrompt(
  prompt: string | null | undefined,
  { attachments = [], userFlag, contextSizeTokens = 0 }: ClassifyOptions = {},
): PromptClassification {
  const text = prompt ?? "";
  const metrics = {
    length: text.length,
    words: countWords(text),
    contextSizeTokens,
    attachmentCount: attachments.length,
  };
  const highStakes = PATTERNS.highStakes.test(text);
  const userFlagged = userFlag === "careful" || PATTERNS.careful.test(text);
  // The class has to be known before the size is settled, because casual chat counts as quick
  // whatever its length.
  const [taskClass, signal] = chooseTaskClass(text, attachments, contextSizeTokens);
  const signals = { highStakes, userFlagged, ...(signal ? { [signal]: true } : {}) };

  let complexity = complexityBySize(text, metrics);
  // "cheap" wins over high stakes here, but only for the size: such a prompt is quick and its
  // stakes are still high. Casual chat likewise stays quick under "careful", while its stakes rise
  // to medium-high.
  if (userFlag === "cheap" || taskClass === "chat.casual") complexity = "quick";
  else if (userFlag === "careful" || highStakes) complexity = "complex";

  let stakes: PromptClassification["stakes"] = complexity === "quick" ? "low" : "medium";
  if (highStakes || taskClass === "security.analysis") stakes = "high";
  else if (userFlagged) stakes = "medium-high";

  const { graph, rationale, confidence } = recommendGraph(text, taskClass, complexity);
  return {
    complexity,
    task_class: taskClass,
    stakes,
    confidence: CONFIDENCE[Object.values(signals).filter(Boolean).length] ?? 0.95,
    signals,
    metrics,
    recommended_graph: graph,
    graph_rationale: rationale,
    graph_confidence: confidence,
  };
}

/** The first rule that holds gives the class and its signal. */
function chooseTaskClass(
  text: string,
  attachments: NonNullable<ClassifyOptions["attachments"]>,
  contextTokens: number,
): [taskClass: string, signal?: string] {
  // The patterns are shared by all calls, so none may carry a `g` or `y` flag: `test` would then
  // start where the last match ended.
  const has = (family: keyof typeof PATTERNS) => PATTERNS[family].test(text);
  const attached = (prefix: string) => attachments.some(({ type }) => type?.startsWith(prefix));

  // The length limit lets a long message that merely opens with a greeting go on to the rules for
  // its real subject.
  if (text.length < 80 && has("greeting")) return ["chat.casual", "casual"];
  if (has("sensitive")) return ["private.sensitive", "private"];
  if (has("vision") || attached("image")) return ["multimodal.vision", "vision"];
  if (has("audio") || attached("audio/")) return ["multimodal.audio", "audio"];
  if (has("translation")) return ["translation", "translate"];
  if (has("math")) return ["math.reasoning", "math"];
  if (has("security")) return ["security.analysis", "security"];
  if (has("tests")) return ["code.test", "code"];
  if (has("optimization")) return ["code.optimize", "code"];
  // Debugging, review and explaining count only once a fence or a code word has shown that the
  // prompt is about code. Tests and optimization above need no such proof: "Start profiling it" is
  // `code.optimize` by itself.
  if (has("codeFence") || has("codeWords")) {
    if (has("debugging")) return ["code.debug", "code"];
    if (has("review")) return ["code.review", "code"];
    return [has("explain") ? "code.explain" : "code.generate", "code"];
  }
  if (has("data")) return ["data.analysis", "data"];
  if (has("document")) return ["document.drafting", "document"];
  if (has("brainstorm")) return ["creative.brainstorm", "creative"];
  if (has("creative")) return ["creative.writing", "creative"];
  if (has("decision")) return ["decision.support", "decision"];
  if (has("planning")) return ["planning.breakdown", "planning"];
  if (has("learning")) return ["learning.explain", "learning"];
  // The larger limit must come first, or 250,000 tokens would already satisfy the one below.
  // Context size speaks only when no earlier rule has matched, so a maths question stays one
  // however long its conversation.
  if (contextTokens > 200_000) return ["summarize.long_document", "summarize"];
  if (contextTokens > 50_000 || has("summary")) return ["summarize.short", "summarize"];
  if (has("tools")) return ["agentic.tools", "tools"];
  if (has("research")) return ["factual.research", "research"];
  if (text.length < 200 && text.trim().endsWith("?")) return ["factual.quick", "quickFactual"];
  return ["analysis.general"];
}

function complexityBySize(
  text: string,
  { length, words, contextSizeTokens }: PromptClassification["metrics"],
): Complexity {
  // All four conditions must hold, so a code fence makes even a tiny prompt at least normal.
  if (length < 200 && words < 30 && contextSizeTokens < 10_000 && !PATTERNS.codeFence.test(text))
    return "quick";
  // One measure over its limit is enough: 1,500 letters without a space are a single word, yet
  // complex.
  return length < 1_500 && words < 250 && contextSizeTokens < 50_000 ? "normal" : "complex";
}

const COUNCIL_CLASSES = new Set([
  "math.reasoning",
  "factual.research",
  "security.analysis",
  "decision.support",
  "code.debug",
]);

export function recommendGraph(
  prompt: string,
  taskClass: string,
  complexity: Complexity,
): { graph: RecommendedGraph; rationale: string; confidence: number } {
  // The order decides between prompts that fit several modes: an explicit comparison wins over a
  // debate, and both win over the task class. The confidence values are fixed for each mode and
  // independent of the classification's own `confidence`.
  if (PATTERNS.compareGraph.test(prompt)) {
    return { graph: "compare", rationale: "Explicit comparison request detected", confidence: 0.85 };
  }
  if (PATTERNS.debateGraph.test(prompt)) {
    return { graph: "debate", rationale: "Adversarial/debate intent detected", confidence: 0.85 };
  }
  if (PATTERNS.pipelineGraph.test(prompt)) {
    return { graph: "pipeline", rationale: "Multi-step research/writing task detected", confidence: 0.8 };
  }
  if (taskClass === "code.review" || PATTERNS.codeReviewGraph.test(prompt)) {
    return {
      graph: "drift",
      rationale: "Code review — critique-refine loop improves quality",
      confidence: 0.8,
    };
  }
  // Within `classifyPrompt` high stakes already make these classes complex, except under "cheap".
  // Testing the pattern again keeps the council for a high-stakes question that this flag has made
  // quick.
  if (COUNCIL_CLASSES.has(taskClass) && (complexity === "complex" || PATTERNS.highStakes.test(prompt))) {
    const rationale = "High-stakes / complex task — multi-model consensus increases accuracy";
    return { graph: "council", rationale, confidence: 0.75 };
  }
  return { graph: "single", rationale: "Straightforward task — single model is sufficient", confidence: 0.9 };
}
