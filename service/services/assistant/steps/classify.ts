/** The step "classify": what kind of task the prompt is. The ledger, policies and routing go by it. */
import { classifyPrompt, type PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { estimateTokens } from "#node/vendors/catalogue.ts";
import type { StepResult, Turn } from "../types.ts";

/** What is asked stands at the beginning or the end. All of a long text would hold up everybody else. */
const READ_AT_EACH_END = 50_000;
const cutMiddle = (text: string) =>
  text.length <= 2 * READ_AT_EACH_END
    ? text
    : `${text.slice(0, READ_AT_EACH_END)}\n${text.slice(-READ_AT_EACH_END)}`;

export interface Classified extends StepResult {
  readonly classification: PromptClassification;
}

export function classify({
  prompt,
  messages = [],
  textFiles = [],
  mediaFiles = [],
  routing,
}: Turn): Classified {
  const context = [...messages.map(({ content }) => content), ...textFiles.map(({ text }) => text)];
  const classification = classifyPrompt(cutMiddle(prompt), {
    attachments: mediaFiles
      .filter(({ isEarlier }) => !isEarlier)
      .map(({ mediaType }) => ({ type: mediaType })),
    userFlag: routing?.quality,
    contextSizeTokens: estimateTokens(context.reduce((sum, text) => sum + text.length, 0)),
  });
  const { task_class, complexity, stakes } = classification;
  return { classification, trace: { detail: `${task_class} · ${complexity} · ${stakes} stakes` } };
}
