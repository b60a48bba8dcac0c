/** What a model makes of a room's notes: groups of notes that belong together, or the decisions they contain. */
import { asRecord, capList, trimText } from "../../common/normalise.ts";
import { refuse } from "../commands.ts";
import type { Assistant } from "../daemon/services/assistant.ts";
import { jsonIn } from "../models/jsonReply.ts";

/**
 * Puts notes into a prompt, asks the model once and reads its JSON reply as groups or as
 * decisions. `ask` does the exchange for both tasks, and `cluster` and `decisions` then pick out
 * what is usable, since a reply can have another shape than the one asked for. Notes are numbered
 * from 1 in the prompt and from 0 in the results.
 */
export interface NoteGroup {
  readonly title: string;
  /** Positions in the given list. */
  readonly notes: readonly number[];
}

const TASKS = {
  cluster: `Group the notes that belong together. Every note belongs to exactly one group. Reply with one JSON object and nothing else:
{"groups": [{"title": "a few words", "notes": [numbers of the notes]}]}`,
  decisions: `List the decisions that these notes contain: only what was decided, each as one sentence that can be understood on its own. Reply with one JSON object and nothing else:
{"decisions": ["…"]}`,
};

export function createRoomSynthesis(assistant: Assistant) {
  async function ask(task: keyof typeof TASKS, notes: readonly string[], signal: AbortSignal) {
    const listed = notes.map((note, at) => `<note number="${at + 1}">\n${note}\n</note>`).join("\n");
    const { content } = await assistant.askModel({
      prompt: `${TASKS[task]}\n\n${listed}`,
      mode: "single",
      signal,
    });
    return jsonIn(content);
  }

  return {
    async cluster(notes: readonly string[], signal: AbortSignal): Promise<NoteGroup[]> {
      const { groups } = await ask("cluster", notes, signal);
      // Shared by all groups of one reply, so that a note named twice stays in the group that
      // named it first.
      const taken = new Set<number>();
      const found = capList(groups, 50, (group) => {
        const { title, notes: numbers } = asRecord(group);
        const members = capList(numbers, notes.length, (number) => {
          // Of three notes, number 3 becomes position 2 and is kept; 0, 4, 1.5 and words are
          // passed over without failing the group.
          const at = Number(number) - 1;
          if (!Number.isInteger(at) || at < 0 || at >= notes.length || taken.has(at)) return undefined;
          taken.add(at);
          return at;
        });
        return members.length > 0 ? { title: trimText(title, 200) || "Notes", notes: members } : undefined;
      });
      // Checked before the rest is gathered; otherwise an unusable reply would come back as one
      // group, "Other notes".
      if (found.length === 0)
        throw refuse("NO_RESULT", "The model found no groups in these notes. Try again.");
      // Notes that the model left out are not lost: if its groups hold 1 and 3 of four notes,
      // positions 1 and 3 are left and form the last group.
      const rest = notes.map((_, at) => at).filter((at) => !taken.has(at));
      return rest.length > 0 ? [...found, { title: "Other notes", notes: rest }] : found;
    },

    async decisions(notes: readonly string[], signal: AbortSignal): Promise<string[]> {
      const { decisions } = await ask("decisions", notes, signal);
      // No decisions is a valid result here, so an empty list is returned where `cluster` would
      // refuse.
      return capList(decisions, 50, (decision) => trimText(decision, 2_000) || undefined);
    },
  };
}
