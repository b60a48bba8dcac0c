/** The actions that daemon and service both offer. Each host hands in how it searches, remembers and saves. */
import { cutText, trimText } from "#common/normalise.ts";
import { SEARCH_VENDOR } from "#common/vendors.ts";
import type { SideEffect } from "#common/vocabulary.ts";
import { refuseCommand } from "../commands.ts";

/** The model that has asked for an action. */
export interface Author {
  readonly vendor: string;
  readonly modelId: string;
}

/** The agent's run that has asked for an action. */
export interface Asker {
  readonly author: Author | undefined;
  /** In which it was started, whatever is active by now. */
  readonly projectId: string | undefined;
  /** A model on this computer does all of its work. */
  readonly staysHere: boolean;
}

export interface Action {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly description: string;
  readonly vendor: string;
  readonly sideEffects: readonly SideEffect[];
  /** The fields of its input, for models that are to use it. */
  readonly input: string;
  /** Without an asker it is the user who wants it. */
  run(input: Record<string, unknown>, signal: AbortSignal, asker?: Asker): Promise<unknown>;
}

/** The one model here that searches before it answers. */
export const SEARCH_MODEL = { vendor: SEARCH_VENDOR, modelId: "sonar" } as const;

const QUERY_MAX = 500;
const NOTE_MAX = 100_000;

/** `ask` puts the prompt to `SEARCH_MODEL`. */
export const searchWebAction = (ask: (prompt: string, signal: AbortSignal) => Promise<string>): Action => ({
  id: "driftwell.search-web",
  name: "search_web",
  version: "1.0.0",
  description: "Search the web and return the best sources with their links.",
  vendor: SEARCH_MODEL.vendor,
  sideEffects: ["network"],
  input: '{"query": "what to look for"}',
  async run(input, signal) {
    const query = trimText(input.query, QUERY_MAX);
    if (query === "") throw refuseCommand("INPUT_MISSING", 'Say in "query" what to look for.');
    const prompt = `Search the web for: ${query}\n\nAnswer briefly and list the best sources, each with its title and full link.`;
    return { query, answer: await ask(prompt, signal) };
  },
});

/** In place of what was looked up. A model that is not told says that there is nothing. */
export const WITHOUT_CONTEXT =
  "The user's settings keep saved context out, so nothing was looked up. Say so where it may hold the answer.";

export const readMemoryAction = (
  description: string,
  find: (query: string, asker?: Asker) => unknown,
): Action => ({
  id: "driftwell.read-context-memory",
  name: "read_context_memory",
  version: "1.0.0",
  description,
  vendor: "driftwell",
  sideEffects: ["database_read"],
  input: '{"query": "the subject"}',
  async run(input, _, asker) {
    const query = trimText(input.query, QUERY_MAX);
    // Some models write "question". An empty answer would tell them that nothing is known.
    if (query === "") throw refuseCommand("INPUT_MISSING", 'Say in "query" what to look for.');
    return { query, memories: await find(query, asker) };
  },
});

export const writeNoteAction = (
  about: Pick<Action, "description" | "sideEffects">,
  save: (note: { title: string; content: string }, asker?: Asker) => unknown,
): Action => ({
  id: "driftwell.write-workspace-note",
  name: "write_workspace_note",
  version: "1.0.0",
  ...about,
  vendor: "driftwell",
  input: '{"title": "a short title", "content": "the text in Markdown"}',
  async run(input, _, asker) {
    const content = cutText(input.content, NOTE_MAX);
    if (content.trim() === "") throw refuseCommand("INPUT_MISSING", 'A note needs its text in "content".');
    return save({ title: trimText(input.title, 80) || "Note", content }, asker);
  },
});
