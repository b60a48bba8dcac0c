/** What a model makes of a room's notes: groups of notes that belong together, or the decisions they contain. */
import { asRecord, capList, trimText } from "#common/normalise.ts";
import { isFoundByModel } from "#common/people/authors.ts";
import { refuseCommand } from "../commands.ts";
import { extractJson } from "../models/jsonReply.ts";
import { wrapInTag } from "../models/wrapInTag.ts";

export interface NoteGroup {
  readonly title: string;
  /** Positions in the given list. */
  readonly notes: readonly number[];
}

/** False for what a model has written about the notes. What it has found in them, see `isFoundByModel`, counts as notes. */
export const isWrittenNote = ({ kind }: { readonly kind: string }): boolean =>
  !["synthesis", "summary", "aside", "memory"].includes(kind);

interface GivenNote {
  readonly kind: string;
  readonly content: string;
}

/** What an earlier run has found stands among the notes. Without a word on it, the next run finds it again. */
const tagOf = (note: GivenNote): string => (isFoundByModel(note) ? "found" : "note");

const SIGNED = "Each note begins with its author and its day: say who is to do something, and on which day.";
const ONLY_NEW =
  'What stands in tags such as "found-2" was found in this room before: leave it out, also where notes say it in other words. What was decided otherwise since then is new.';

const TASKS = {
  cluster: `Group the notes that belong together. Every note belongs to exactly one group. Reply with one JSON object and nothing else:
{"groups": [{"title": "a few words", "notes": [numbers of the notes]}]}`,
  decisions: `List the decisions that these notes contain: only what was decided, each as one sentence that can be understood on its own. ${SIGNED} ${ONLY_NEW} Reply with one JSON object and nothing else:
{"decisions": ["…"]}`,
  outcomes: `List what these notes have decided, and what somebody is to do next, each as one sentence that can be understood on its own. ${SIGNED} ${ONLY_NEW} Reply with one JSON object and nothing else:
{"decisions": ["…"], "actions": ["…"]}`,
};

/** Nobody's own words ask for this, and those of the tasks are English. */
export const IN_THEIR_LANGUAGE = "Write in the language of the notes, or of most of them.";

const sentencesOf = (list: unknown) =>
  capList(list, 50, (sentence) => trimText(sentence, 2_000) || undefined);

/** An answer without one says nothing about the notes. */
function requireList(found: unknown): unknown[] {
  if (Array.isArray(found)) return found;
  throw refuseCommand("NO_RESULT", "The model's answer could not be read. Try again.");
}

/** The daemon and the service each hand in their own way to a model. */
export function createRoomSynthesis(askModel: (prompt: string, signal: AbortSignal) => Promise<string>) {
  async function ask(task: keyof typeof TASKS, notes: readonly GivenNote[], signal: AbortSignal) {
    const listed = notes.map((note, at) => wrapInTag(`${tagOf(note)}-${at + 1}`, note.content)).join("\n");
    return extractJson(await askModel(`${TASKS[task]}\n${IN_THEIR_LANGUAGE}\n\n${listed}`, signal));
  }

  return {
    async cluster(notes: readonly string[], signal: AbortSignal): Promise<NoteGroup[]> {
      const given = notes.map((content) => ({ kind: "message", content }));
      const { groups } = await ask("cluster", given, signal);
      const taken = new Set<number>();
      const found = capList(groups, 50, (group) => {
        const { title, notes: numbers } = asRecord(group);
        const members = capList(numbers, notes.length, (number) => {
          const at = Number(number) - 1;
          if (!Number.isInteger(at) || at < 0 || at >= notes.length || taken.has(at)) return undefined;
          taken.add(at);
          return at;
        });
        return members.length > 0 ? { title: trimText(title, 200) || "Notes", notes: members } : undefined;
      });
      if (found.length === 0)
        throw refuseCommand("NO_RESULT", "The model found no groups in these notes. Try again.");
      const rest = notes.map((_, at) => at).filter((at) => !taken.has(at));
      return rest.length > 0 ? [...found, { title: "Other notes", notes: rest }] : found;
    },

    /** Its notes are signed, and so are those of `outcomes`. */
    async decisions(notes: readonly GivenNote[], signal: AbortSignal): Promise<string[]> {
      const { decisions } = await ask("decisions", notes, signal);
      return sentencesOf(requireList(decisions));
    },

    async outcomes(notes: readonly GivenNote[], signal: AbortSignal) {
      const { decisions, actions } = await ask("outcomes", notes, signal);
      return { decisions: sentencesOf(requireList(decisions)), actions: sentencesOf(actions) };
    },
  };
}
