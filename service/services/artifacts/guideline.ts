/** What a guideline document says: a `shape` under a `meta` block, or the artifact editor's `body`. */
import type { Report } from "./report.ts";

export interface Guideline {
  /** As the model gets it. */
  readonly instruction: string;
  /** The finished answer is rewritten to follow the instruction, in one more call. */
  readonly rewrites: boolean;
}

export const GUIDELINE_KEYS = ["shape", "body", "custom_instructions", "post_rewrite"];
const SHAPE_KEYS = ["tone", "persona", "instructions", "custom_instructions", "forbidden_phrases"];

export function readGuideline(document: Record<string, unknown>, report: Report): Guideline {
  const shape = report.mapping(document.shape, "shape", SHAPE_KEYS);
  const [persona, tone] = [report.text(shape.persona, "persona"), report.text(shape.tone, "tone")];
  const forbidden = report.texts(shape.forbidden_phrases, "forbidden_phrases");
  const instruction = [
    persona && `Persona: ${persona}`,
    tone && `Tone: ${tone}`,
    report.text(shape.instructions, "instructions"),
    report.text(shape.custom_instructions, "custom_instructions"),
    report.text(document.custom_instructions, "custom_instructions"),
    report.text(document.body, "body"),
    forbidden.length > 0
      ? `Never use these phrases: ${forbidden.map((phrase) => `"${phrase}"`).join(", ")}`
      : "",
  ]
    .map((part) => part.trim())
    .filter(Boolean)
    .join("\n");
  if (instruction === "") report.warn("This guideline holds no instructions.");
  if (typeof (document.post_rewrite ?? false) !== "boolean")
    report.error('"post_rewrite" must be true or false.');
  return { instruction, rewrites: document.post_rewrite === true && instruction !== "" };
}
