/**
 * Actions that the daemon itself carries out, for the window and for agents. What changes something runs only
 * with the user's word.
 */

import { join } from "node:path";
import { SIDE_EFFECTS_REQUIRING_CONFIRMATION } from "#common/vocabulary.ts";
import {
  type Action,
  type Asker,
  readMemoryAction,
  SEARCH_MODEL,
  searchWebAction,
  WITHOUT_CONTEXT,
  writeNoteAction,
} from "#node/agents/actions.ts";
import { isoDate } from "#node/commands.ts";
import type { History } from "#node/history/history.ts";
import type { HistoryRecall } from "#node/history/historyRecall.ts";
import { writeOwnerFile } from "#node/ownerFiles.ts";
import { describeDays } from "#node/recall/passages.ts";
import type { Assistant } from "./assistant.ts";
import type { Choices } from "./choices.ts";
import type { Projects } from "./projects.ts";

/**
 * One shared effect is enough. An action without side effects needs no confirmation.
 */
export const needsConfirmation = ({ sideEffects }: Pick<Action, "sideEffects">): boolean =>
  SIDE_EFFECTS_REQUIRING_CONFIRMATION.some((effect) => sideEffects.includes(effect));

export type Actions = ReturnType<typeof createActions>;

export function createActions(options: {
  assistant: Assistant;
  choices: Pick<Choices, "drawsOnHistory">;
  history: History;
  recall: Pick<HistoryRecall, "choose">;
  projects: Pick<Projects, "active">;
  /** Where notes are written as files. */
  notesFolder: string;
  now: () => number;
}) {
  const { assistant, choices, history, recall, projects, notesFolder, now } = options;

  // An asker's project counts even when it is undefined: the active project stands in only where
  // there is no asker at all. The assistant is asked whether the question stays here only if the
  // asker leaves that open.
  async function findMemories(query: string, asker?: Asker) {
    // Whoever keeps earlier chats out of every question means those of agents and routines, too.
    if (!choices.drawsOnHistory()) return WITHOUT_CONTEXT;
    const found = await recall.choose({
      question: query,
      projectId: asker ? asker.projectId : projects.active()?.id,
      staysHere: asker?.staysHere ?? (await assistant.staysHere({})),
    });
    // Whole, as a chat gets it: of a long conversation, the end holds.
    return found.map(({ id, title, timestamp, begunAt, passage }) => ({
      id,
      title,
      date: describeDays(timestamp, begunAt),
      text: passage,
    }));
  }

  // The file comes first: if writing it fails, the error goes to the caller and no memory points
  // to a missing note.
  async function saveNote(
    { title, content }: { title: string; content: string },
    { author, projectId }: Partial<Asker> = {},
  ) {
    const at = now();
    // "Q3: Café & Bar!" becomes "q3-café-bar". Each run of other characters turns into a single
    // dash, so taking one off either end is enough.
    const slug = title
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, "-")
      .replace(/^-|-$/g, "");
    // Colons are not allowed in file names on Windows. A title of nothing but punctuation leaves
    // an empty slug, and "note" takes its place.
    const file = `${isoDate(at).replace(/[:.]/g, "-")}-${slug || "note"}.md`;
    await writeOwnerFile(join(notesFolder, file), `# ${title}\n\n${content}\n`);
    // Built from the file name, so the memory leads back to its file. `append` and `noteAnswer`
    // must get the same id, or the model would be noted for another conversation.
    const id = `note:${file}`;
    const head = { id, tool: "notes", title, timestamp: at, source: "local" } as const;
    history.append({ ...head, ...(projectId && { projectId }) }, [
      { role: "assistant", content, timestamp: isoDate(at) },
    ]);
    // Without an author, no model is recorded for the note.
    if (author) history.noteAnswer(id, author.vendor, author.modelId);
    return { ok: true, file };
  }

  const all: readonly Action[] = [
    searchWebAction(async (prompt, signal) => {
      // The search model is named outright, so the user's selected model plays no part in this
      // call. Only the text of the answer goes back to the action.
      const whom = { model: SEARCH_MODEL, isForModelAlone: true } as const;
      return (await assistant.askModel({ prompt, mode: "single", ...whom, signal })).content;
    }),
    readMemoryAction(
      "Look up what the earlier conversations on this computer say about a subject.",
      findMemories,
    ),
    writeNoteAction(
      {
        description: "Keep a text as a note: as a Markdown file and among the memories on this computer.",
        sideEffects: ["file_write", "database_write"],
      },
      saveNote,
    ),
  ];

  return {
    all,
    // Takes a name or an id, and gives undefined when neither fits. Were two actions to match, the
    // earlier in `all` would win.
    find: (name: string) => all.find((action) => action.name === name || action.id === name),
  };
}
