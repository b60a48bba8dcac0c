/*
 * Runs the keyword classifier on short prompts and compares its answers with tables. The first
 * table holds the task class alone, with options where attachments or context size decide it. The
 * second leaves the options out and looks at size, stakes, confidence and suggested mode together,
 * since they follow from one another.
 */
import { expect, test } from "vitest";
import { type ClassifyOptions, classifyPrompt } from "./classifyPrompt.ts";

// `%j` prints the prompt as JSON, so leading spaces and line breaks show in the test's name. Rows
// without a third entry pass undefined, and the default options apply.
test.each<[string, string, ClassifyOptions?]>([
  ["  hi", "analysis.general"],
  ["ok, what is the capital of France?", "factual.quick"],
  ["don't share this photo", "private.sensitive"],
  ["don’t share this", "analysis.general"],
  ["Look at this", "multimodal.vision", { attachments: [{ type: "image/png" }] }],
  ["translate to French", "translation"],
  ["translate to", "analysis.general"],
  ["∫ x dx", "analysis.general"],
  ["solve x", "math.reasoning"],
  ["Has the authentication a flaw", "security.analysis"],
  ["The authentication\nhas a flaw", "analysis.general"],
  ["Start profiling it", "code.optimize"],
  ["Fix this function", "code.debug"],
  ["review\n```py\nx = 1\n```", "code.review"],
  ["Explain this function", "code.explain"],
  ["Class", "analysis.general"],
  ["Break the move into steps", "planning.breakdown"],
  ["Go on", "summarize.short", { contextSizeTokens: 60_000 }],
  ["Go on", "summarize.long_document", { contextSizeTokens: 250_000 }],
])("%j is of the class %s", (prompt, taskClass, options) => {
  expect(classifyPrompt(prompt, options).task_class).toBe(taskClass);
});

// `%#` names a row by its index, which keeps the 1,500 characters of the last prompt out of the
// report.
test.each([
  ["hi!", "quick", "low", 0.65, "single"],
  ["Check the syntax", "quick", "low", 0.5, "single"],
  ["A diagnosis, please", "complex", "high", 0.65, "single"],
  ["This is urgent", "quick", "medium-high", 0.65, "single"],
  ["Compare Postgres vs MySQL for production", "complex", "high", 0.65, "compare"],
  ["Should I sign this contract?", "complex", "high", 0.8, "council"],
  ["Research tides and write it up", "quick", "low", 0.65, "pipeline"],
  ["x".repeat(1_500), "complex", "medium", 0.5, "single"],
])("weighs prompt %#", (prompt, complexity, stakes, confidence, recommended_graph) => {
  expect(classifyPrompt(prompt)).toMatchObject({ complexity, stakes, confidence, recommended_graph });
});
