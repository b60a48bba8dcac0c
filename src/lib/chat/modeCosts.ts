/** What a turn costs before it is asked. */
import { countCalls } from "#common/chat/modeCalls.ts";
import { PICTURE_TOKENS } from "#common/usage.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { isBinaryAttachment } from "./attachments.ts";

/** What a run of the research pages costs against a single model call. */
export const RESEARCH_COSTS = { compare: 5, debate: 10, pipeline: 4 } as const;

const USD_PER_MILLION = { input: 2, output: 8 };

/** How many calls a chat mode makes, and so how many times as much it costs as one model's answer. */
export function costMultiplier(given: string, participants?: number): number {
  // The service drafts, criticises and refines for both.
  const mode = CHAT_MODES.find((known) => known === (given === "ensemble" ? "drift" : given));
  return mode && mode !== "auto" ? countCalls(mode, participants) : 1;
}

export function modeCostLabel(mode: string): string {
  const cost = costMultiplier(mode);
  return cost > 1 ? `~${cost}× cost` : "";
}

/** Four characters stand for one token. */
export const estimateTokens = (length: number): number => Math.ceil(length / 4);

interface FileToCount {
  readonly type: string;
  readonly size: number;
  readonly dataUrl?: string | undefined;
}

/** Estimates are drawn anew with each letter that is typed. */
const knownPages = new WeakMap<FileToCount, number>();

/** Of a PDF, as far as they show without unpacking it. A picture counts as one. */
function countPages(file: FileToCount): number {
  const known = knownPages.get(file);
  if (known) return known;
  const [, data = ""] = /pdf$/i.test(file.type) ? (file.dataUrl?.split(";base64,") ?? []) : [];
  const content = atob(data);
  const listed = content.match(/\/Type\s*\/Page(?![a-z])/gi)?.length;
  const pages = listed || Number(/\/Linearized\b[^>]*\/N\s+(\d+)/.exec(content)?.[1]) || 1;
  knownPages.set(file, pages);
  return pages;
}

export const estimateFileTokens = (files: readonly FileToCount[]): number =>
  files.reduce(
    (sum, file) =>
      sum + (isBinaryAttachment(file) ? countPages(file) * PICTURE_TOKENS : estimateTokens(file.size)),
    0,
  );

/** US dollars, at the answering model's price for a million tokens where that is known, else at a typical one. */
export function estimateTurnCost(
  text: string,
  mode: string,
  maxOutputTokens?: number,
  extraInputTokens = 0,
  price = USD_PER_MILLION,
): number {
  const input = estimateTokens(text.length) + extraInputTokens;
  const output = maxOutputTokens || 500;
  const base = (input * price.input + output * price.output) / 1_000_000;
  return base * costMultiplier(mode);
}
