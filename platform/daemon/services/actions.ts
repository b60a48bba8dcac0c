/**
 * Actions that the daemon itself carries out, for the window and for agents. What changes something runs only
 * with the user's word.
 */
import { join } from "node:path";
import { cutText, trimText } from "../../../common/normalise.ts";
import { SIDE_EFFECTS_REQUIRING_CONFIRMATION } from "../../../common/vocabulary.ts";
import { writeOwnerFile } from "../../../core/shared/ownerFiles.ts";
import { isoDate, refuse } from "../../commands.ts";
import type { History } from "../../history/history.ts";
import type { Assistant } from "./assistant.ts";

/**
 * The descriptive fields tell a model or a person what the action does; run does it. The input
 * reaches run unchecked, so each action has to test its own fields.
 */
export interface Action {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly description: string;
  readonly vendor: string;
  /**
   * Compared letter by letter with SIDE_EFFECTS_REQUIRING_CONFIRMATION, so an effect must be
   * spelled as it is there to count.
   */
  readonly sideEffects: readonly string[];
  /** The fields of its input, for models that are to use it. */
  readonly input: string;
  run(input: Record<string, unknown>, signal: AbortSignal): Promise<unknown>;
}

/**
 * Together with EXCERPT_MAX this bounds what a lookup returns: five passages of 2,000 characters,
 * 10,000 at most.
 */
const FOUND = 5;
const EXCERPT_MAX = 2_000;
const NOTE_MAX = 100_000;

/**
 * One listed effect is enough; an empty list gives false. No action calls this itself, so whoever
 * runs one has to ask first.
 */
export const needsConfirmation = ({ sideEffects }: Pick<Action, "sideEffects">): boolean =>
  SIDE_EFFECTS_REQUIRING_CONFIRMATION.some((effect) => sideEffects.includes(effect));

export type Actions = ReturnType<typeof createActions>;

export function createActions(options: {
  assistant: Assistant;
  history: History;
  /** Where notes are written as files. */
  notesFolder: string;
  now: () => number;
}) {
  const { assistant, history, notesFolder, now } = options;

  const all: readonly Action[] = [
    {
      id: "driftwell.search-web",
      name: "search_web",
      version: "1.0.0",
      description: "Search the web and return the best sources with their links.",
      vendor: "perplexity",
      sideEffects: ["network"],
      input: '{"query": "what to look for"}',
      async run(input, signal) {
        const query = trimText(input.query, 500);
        // Refused before the model is asked, so an empty query costs no call.
        if (query === "") throw refuse("INPUT_MISSING", 'Say in "query" what to look for.');
        // The one vendor here whose models search before they answer; not connected, it says so itself.
        const { content } = await assistant.askModel({
          prompt: `Search the web for: ${query}\n\nAnswer briefly and list the best sources, each with its title and full link.`,
          mode: "single",
          model: { vendor: "perplexity", modelId: "sonar" },
          signal,
        });
        return { query, answer: content };
      },
    },
    {
      id: "driftwell.read-context-memory",
      name: "read_context_memory",
      version: "1.0.0",
      description: "Look up what the earlier conversations on this computer say about a subject.",
      vendor: "driftwell",
      sideEffects: ["database_read"],
      input: '{"query": "the subject"}',
      async run(input) {
        const query = trimText(input.query, 500);
        // Without a query there is nothing to match, so the first conversations of the list stand
        // in. Their excerpt is copied to passage, which gives both branches the shape that is read
        // below.
        const found = query
          ? history.related(query, FOUND)
          : history
              .list({ limit: FOUND })
              .conversations.map((summary) => ({ ...summary, passage: summary.excerpt }));
        return {
          query,
          memories: found.map(({ id, title, timestamp, passage }) => ({
            id,
            title,
            date: isoDate(timestamp),
            text: passage.slice(0, EXCERPT_MAX),
          })),
        };
      },
    },
    {
      id: "driftwell.write-workspace-note",
      name: "write_workspace_note",
      version: "1.0.0",
      description: "Keep a text as a note: as a Markdown file and among the memories on this computer.",
      vendor: "driftwell",
      sideEffects: ["file_write", "database_write"],
      input: '{"title": "a short title", "content": "the text in Markdown"}',
      async run(input) {
        const content = cutText(input.content, NOTE_MAX);
        // The trimming serves the test alone; the note keeps its own spacing.
        if (content.trim() === "") throw refuse("INPUT_MISSING", 'A note needs its text in "content".');
        const title = trimText(input.title, 80) || "Note";
        // Read once, so that file name, memory and message carry the same time.
        const at = now();
        // "Q3: Plan & budget!" becomes "q3-plan-budget-" and then "q3-plan-budget". Letters of all
        // scripts stay, while slashes and dots turn into hyphens, so a title cannot lead out of
        // the folder.
        const slug = title
          .toLowerCase()
          .replace(/[^\p{L}\p{N}]+/gu, "-")
          .replace(/^-|-$/g, "");
        // Colons are not allowed in file names on Windows: a time of 09:30:15.250Z is written
        // 09-30-15-250Z. A title made of signs alone leaves an empty slug, hence "note".
        const file = `${isoDate(at).replace(/[:.]/g, "-")}-${slug || "note"}.md`;
        // The file comes first: if writing fails, no memory points to a note that does not exist.
        await writeOwnerFile(join(notesFolder, file), `# ${title}\n\n${content}\n`);
        history.append({ id: `note:${file}`, tool: "notes", title, timestamp: at, source: "local" }, [
          { role: "assistant", content, timestamp: isoDate(at) },
        ]);
        return { ok: true, file };
      },
    },
  ];

  return {
    all,
    find: (name: string) => all.find((action) => action.name === name || action.id === name),
  };
}
