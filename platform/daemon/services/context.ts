/** What a question is given besides its own words: the project's instructions and what the history says about it. */
import type { Message } from "../../../core/shared/vendors/dialects.ts";
import { estimateTokens } from "../../models/estimate.ts";
import type { Services } from "../services.ts";

/**
 * Collects what may accompany a question: the text given with the turn, related passages from the
 * history and the active project's instructions and vendors. Passages that the conversation
 * already holds are dropped before the rest is joined into one text and its tokens are estimated.
 */
const RECALLED = 5;
const EXCERPT_MAX = 2_000;

export interface Context {
  readonly instructions: string;
  readonly preferredVendors: readonly string[];
  readonly text: string;
  readonly pieces: number;
  readonly tokens: number;
  readonly sources: readonly { id: string; title: string }[];
}

export function contextFor(
  { history, projects }: Pick<Services, "history" | "projects">,
  turn: { prompt: string; allowed: boolean; given: string; messages: readonly Message[] },
): Context {
  // Without permission even the given text and the project's instructions are withheld, not just
  // the history.
  if (!turn.allowed)
    return { instructions: "", preferredVendors: [], text: "", pieces: 0, tokens: 0, sources: [] };
  const project = projects.active();
  // What this conversation already holds needs no recalling.
  const said = new Set(turn.messages.map(({ content }) => content));
  // Compares whole passages, before they are cut to length. Dropped ones are not replaced, so
  // fewer than five may remain.
  const recalled = history.related(turn.prompt, RECALLED).filter(({ passage }) => !said.has(passage));
  const parts = [
    ...(turn.given ? [turn.given] : []),
    ...recalled.map(
      ({ title, passage }) => `From the earlier conversation “${title}”:\n${passage.slice(0, EXCERPT_MAX)}`,
    ),
  ];
  const text = parts.join("\n\n");
  // Given text counts as a piece but has no source: with two recalled passages that makes three
  // pieces and two sources.
  return {
    instructions: project?.systemPrompt ?? "",
    preferredVendors: project?.preferredVendors ?? [],
    text,
    pieces: parts.length,
    tokens: estimateTokens(text.length + (project?.systemPrompt.length ?? 0)),
    sources: recalled.map(({ id, title }) => ({ id, title })),
  };
}
