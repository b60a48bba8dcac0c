/** What a model is asked about a room. It gets the room's entries and its team's memory, and nothing personal. */

import type { RoomMode } from "#common/api/people/rooms.ts";
import { dropInvisible } from "#common/knownTricks.ts";
import { createRoomSynthesis } from "#node/people/roomSynthesis.ts";
import type { Note, RoomRow } from "#node/people/rooms.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal, refuse } from "../../../errors.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { createLocalChoice } from "../../../services/assistant/localChoice.ts";
import { requireAnswer } from "../../../services/assistant/refusals.ts";
import type { TurnRequest } from "../../../services/assistant/types.ts";
import { createAccountPeople } from "../../../services/people.ts";

export type Asker = Pick<TurnRequest, "accountId" | "keys" | "privacyMode"> & {
  readonly signal: AbortSignal;
};

const MAX_ENTRIES = 200;
const MAX_CHARACTERS = 100_000;
const EXCERPT_LENGTH = 120;
/** The kinds that people wrote, as against those that a model made of them. */
const isWrittenNote = ({ kind }: Note) => !["synthesis", "summary", "aside", "memory"].includes(kind);

const MODE_INSTRUCTIONS = new Map(
  Object.entries({
    brainstorm: "The room is brainstorming: offer ideas, and build on those that stand there.",
    research: "The room is researching: be exact, and say what is uncertain.",
    planning: "The room is planning: think in goals, tasks and next steps.",
    reflection: "The room is looking back: review and summarise.",
  } satisfies Record<Exclude<RoomMode, "chat">, string>),
);
const SUMMARISE =
  "Summarise this room in a few sentences: what it is about, what is settled and what is open.";

const transcriptOf = (notes: readonly Note[]) =>
  notes.map(({ kind, content }) => `[${kind}] ${content}`).join("\n\n");
const excerptOf = (text = "") => {
  const line = text.replace(/\s+/g, " ");
  return line.length > EXCERPT_LENGTH ? `${line.slice(0, EXCERPT_LENGTH).toWellFormed()}…` : line;
};

/** Some models read no more than the newest notes. A question that is too long is refused before it costs anything. */
async function readNewest<Part, Result>(
  notes: readonly Part[],
  ask: (notes: readonly Part[]) => Promise<Result>,
): Promise<Result> {
  try {
    return await ask(notes);
  } catch (failure) {
    if (!(failure instanceof Refusal && failure.code === "too_long") || notes.length < 2) throw failure;
    return readNewest(notes.slice(Math.ceil(notes.length / 2)), ask);
  }
}

export function createRoomAssistant({ use }: ServiceContext) {
  const [assistant, { rooms, members }] = [use(createAssistant), use(createAccountPeople)];
  const findLocalPin = use(createLocalChoice);

  return function assistIn(room: RoomRow, asker: Asker) {
    const teamId = members.find(asker.accountId, room.spaceId)?.teamType ? room.spaceId : undefined;
    const pin = findLocalPin(asker.accountId);
    const asked = { ...asker, teamId, purpose: "room", pin, conversationId: undefined } as const;
    /** Others have written the notes, and what can't be seen nobody has read. */
    const ask = async ({
      prompt,
      material = "",
      ...request
    }: Pick<TurnRequest, "prompt"> & Partial<TurnRequest>) => {
      const visible = { prompt: dropInvisible(prompt), material: dropInvisible(material) };
      return requireAnswer(await assistant.ask({ ...asked, ...request, ...visible }));
    };
    const synthesis = createRoomSynthesis(async (prompt) => (await ask({ prompt })).text);

    /** The newest entries that fit, the oldest first. */
    function listRecent(): Note[] {
      const entries = rooms.listEntries(room.id, MAX_ENTRIES);
      let characters = 0;
      const tooOld = entries.findLastIndex(({ content }) => {
        characters += content.length;
        return characters > MAX_CHARACTERS;
      });
      return entries.slice(tooOld + 1);
    }

    function requireNotes(): Note[] {
      const notes = listRecent().filter(isWrittenNote);
      if (notes.length === 0) throw refuse(409, "room_empty", "This room has no notes yet.");
      return notes;
    }
    const requireTexts = () => requireNotes().map(({ content }) => content);

    async function answer(prompt: string, notes: readonly Note[] = listRecent()): Promise<string> {
      const instructions = `You assist in the shared room "${room.name}". Write plain text without markdown. ${MODE_INSTRUCTIONS.get(room.mode) ?? ""}`;
      return readNewest(notes, async (read) =>
        withCutNote(await ask({ prompt, instructions, material: transcriptOf(read), layers: ["team"] })),
      );
    }

    return {
      answer,
      summarise: () => answer(SUMMARISE, requireNotes()),

      /** The notes by theme, as one text. */
      cluster: () =>
        readNewest(requireTexts(), async (texts) => {
          const groups = await synthesis.cluster(texts, asker.signal);
          return groups
            .map(({ title, notes }) => [title, ...notes.map((at) => `• ${excerptOf(texts[at])}`)].join("\n"))
            .join("\n\n");
        }),

      /** Decisions and actions that the room doesn't hold as such yet. */
      async extractOutcomes(): Promise<Note[]> {
        const { decisions, actions } = await readNewest(requireTexts(), (texts) =>
          synthesis.outcomes(texts, asker.signal),
        );
        const known = listRecent();
        return [
          ...decisions.map((content) => ({ kind: "decision", content })),
          ...actions.map((content) => ({ kind: "action", content })),
        ].filter(
          (found) => !known.some(({ kind, content }) => kind === found.kind && content === found.content),
        );
      },
    };
  };
}
