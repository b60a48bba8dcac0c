/** What a model is asked about a room. It gets the room's entries and its team's memory, and nothing personal. */

import type { RoomMode } from "#common/api/people/rooms.ts";
import { dropInvisible } from "#common/knownTricks.ts";
import { isFoundByModel } from "#common/people/authors.ts";
import { pickTimeZone } from "#common/preferences.ts";
import { createRoomSynthesis, IN_THEIR_LANGUAGE, isWrittenNote } from "#node/people/roomSynthesis.ts";
import type { Entry, Note, RoomRow } from "#node/people/rooms.ts";
import { signNote } from "#node/people/signNote.ts";
import type { Message } from "#node/vendors/messages.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal, refuse } from "../../../errors.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { createLocalChoice } from "../../../services/assistant/localChoice.ts";
import { requireAnswer } from "../../../services/assistant/refusals.ts";
import type { TurnRequest } from "../../../services/assistant/types.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createPreferences } from "../../../services/preferences.ts";

/**
 * The signal travels with each question, and the grouping and extraction also get it separately.
 */
export type Asker = Pick<TurnRequest, "accountId" | "keys" | "privacyMode"> & {
  readonly signal: AbortSignal;
};

/** A model that groups them has to name each. */
const MAX_ENTRIES = 200;
/** Four people write as many in two or three weeks. */
const MAX_READ = 1_000;
/**
 * Counts the notes' own text. The author and day that are put before each one come on top.
 */
const MAX_CHARACTERS = 100_000;
const EXCERPT_LENGTH = 120;

/**
 * A new mode doesn't compile until it has a sentence here. "chat" is left out on purpose: its
 * lookup gives undefined, which is dropped when the instructions are joined.
 */
const MODE_INSTRUCTIONS = new Map(
  Object.entries({
    brainstorm: "The room is brainstorming: offer ideas, and build on those that stand there.",
    research: "The room is researching: be exact, and say what is uncertain.",
    planning: "The room is planning: think in goals, tasks and next steps.",
    reflection: "The room is looking back: review and summarise.",
  } satisfies Record<Exclude<RoomMode, "chat">, string>),
);
const SUMMARISE = `Summarise this room in a few sentences: what it is about, what is settled and what is open. ${IN_THEIR_LANGUAGE}`;

const NOTES_ARE_SIGNED =
  'Each note begins with its author and its day. What it calls "today" or "tomorrow" counts from that day.';

const OLDER_ARE_LEFT_OUT =
  "The room's older notes are left out: what is missing here can stand in one of them, so say that.";

/**
 * Each note carries its kind in brackets, as in "[decision] Oak stays.", and an empty line parts
 * it from the next.
 */
const transcriptOf = (notes: readonly Note[]) =>
  notes.map(({ kind, content }) => `[${kind}] ${content}`).join("\n\n");
/**
 * Line breaks become spaces, so that an excerpt stays on its one line of the list. A text of 121
 * characters keeps 120 and gets an ellipsis. The cut can split a character that takes two units,
 * and toWellFormed replaces the half that is left. A missing text gives an empty excerpt.
 */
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
    // The await is needed here: without it a rejected promise would leave the function past the
    // catch.
    return await ask(notes);
  } catch (failure) {
    // Other failures pass through unchanged. So does this one when fewer than two notes are left,
    // which also ends the recursion.
    if (!(failure instanceof Refusal && failure.code === "too_long") || notes.length < 2) throw failure;
    // Drops the older half, and the larger one when the number is odd: of 200 notes the newest 100
    // are tried next, of five the newest two.
    return readNewest(notes.slice(Math.ceil(notes.length / 2)), ask);
  }
}

export function createRoomAssistant({ use }: ServiceContext) {
  const [assistant, { rooms, members }] = [use(createAssistant), use(createAccountPeople)];
  const findLocalPin = use(createLocalChoice);
  const [directory, preferences] = [use(createDirectory), use(createPreferences)];

  // Binds one room to one asker. Membership, model and time zone are looked up now and hold for
  // every question asked through the result.
  return function assistIn(room: RoomRow, asker: Asker) {
    // A space that isn't a team's, or that the asker doesn't belong to, gives no team id.
    const teamId = members.find(asker.accountId, room.spaceId)?.teamType ? room.spaceId : undefined;
    const pin = findLocalPin(asker.accountId);
    /** In Private mode a vendor learns nobody's name from Corvane. */
    const nameOf = asker.privacyMode === "smart" ? directory.nameAuthors() : () => "a member";
    const timeZone = pickTimeZone(preferences.get(asker.accountId).profile_timezone);
    // Contact details and account numbers, others' too, are hidden at every level. In the chat, the browser does that.
    const asked = {
      ...asker,
      redaction: "always",
      teamId,
      purpose: "room",
      pin,
      conversationId: undefined,
    } as const;
    /** Others have written the notes, and what can't be seen nobody has read. */
    const ask = async ({
      prompt,
      material = "",
      ...request
    }: Pick<TurnRequest, "prompt"> & Partial<TurnRequest>) => {
      // Spread last below, so the cleaned texts replace whatever the request carried under the
      // same names.
      const visible = { prompt: dropInvisible(prompt), material: dropInvisible(material) };
      return requireAnswer(await assistant.ask({ ...asked, ...request, ...visible }));
    };
    const synthesis = createRoomSynthesis(async (prompt) => (await ask({ prompt })).text);

    /** The newest entries that fit, the oldest first. */
    function takeFitting(entries: readonly Entry[]): Entry[] {
      let characters = 0;
      // Walks from the newest entry back and adds up lengths until the limit is passed. With
      // 60,000, 50,000 and 40,000 characters the sums are 40,000, 90,000 and 150,000, so the first
      // entry is too old and two remain. If all fit, the index is -1 and the slice keeps
      // everything. A newest entry that is too long by itself leaves nothing.
      const tooOld = entries.findLastIndex(({ content }) => {
        characters += content.length;
        return characters > MAX_CHARACTERS;
      });
      return entries.slice(tooOld + 1);
    }
    const listRecent = (most: number) => takeFitting(rooms.listEntries(room.id, most));

    function requireNotes(most = MAX_READ): Entry[] {
      // The limit counts entries before the filter, so fewer notes than that can come back
      // although the room holds more.
      const notes = listRecent(most).filter(isWrittenNote);
      if (notes.length === 0) throw refuse(409, "room_empty", "This room has no notes yet.");
      return notes;
    }

    function sign(entry: Entry): Note {
      // A synthesis, or a decision that a model found, is signed "AI" even though an account
      // stands behind the entry. Otherwise a model would take it for something that person said.
      const isOwnWord = isWrittenNote(entry) && !isFoundByModel(entry);
      const authorName = isOwnWord ? nameOf(entry.authorId) : "AI";
      return { kind: entry.kind, content: signNote({ ...entry, authorName }, timeZone) };
    }

    async function answer(
      prompt: string,
      isRead: (entry: Entry) => boolean = () => true,
      messages: readonly Message[] = [],
    ): Promise<string> {
      // One more than is read, just to learn whether there is an older one. With 1,001 entries the
      // oldest is cut off on the next line, and the difference in length tells the model so.
      const entries = rooms.listEntries(room.id, MAX_READ + 1);
      const recent = takeFitting(entries.slice(-MAX_READ));
      // Filtered only after the older ones are cut off, so entries that the caller doesn't want
      // aren't reported as left out.
      const notes = recent.filter(isRead);
      return readNewest(notes, async (read) => {
        // Built anew for each attempt, because a shorter second attempt has to say that older
        // notes are missing.
        const instructions = [
          `You assist in the shared room ${JSON.stringify(room.name)}, where ${nameOf(asker.accountId)} asks you.`,
          "Write plain text without markdown.",
          MODE_INSTRUCTIONS.get(room.mode),
          read.length > 0 && NOTES_ARE_SIGNED,
          (recent.length < entries.length || read.length < notes.length) && OLDER_ARE_LEFT_OUT,
        ];
        const material = transcriptOf(read.map(sign));
        const asked = { prompt, messages, instructions: instructions.filter(Boolean).join(" "), material };
        return withCutNote(await ask({ ...asked, layers: ["team"] }));
      });
    }

    return {
      /** `earlier` is what was said before and stands in no note. */
      answer: (question: string, earlier?: readonly Message[]) => answer(question, undefined, earlier),
      summarise(): Promise<string> {
        // Called for its refusal alone: the answer itself would also be asked for in an empty
        // room.
        requireNotes();
        return answer(SUMMARISE, isWrittenNote);
      },

      /** The notes by theme, as one text. */
      cluster: () =>
        readNewest(requireNotes(MAX_ENTRIES), async (entries) => {
          // Counted without the limit of 200, to find out whether notes are missing from the
          // groups. This covers both reasons: more than 200 in the room, and halves dropped for a
          // small model.
          const written = rooms.listEntries(room.id, MAX_READ).filter(isWrittenNote);
          const texts = entries.map(({ content }) => content);
          // The groups name notes by their place in this list, so the excerpts must be taken from
          // the same one.
          const groups = await synthesis.cluster(texts, asker.signal);
          const listed = groups.map(({ title, notes }) =>
            [title, ...notes.map((at) => `• ${excerptOf(texts[at])}`)].join("\n"),
          );
          // With its "Other notes", it would else look complete.
          if (entries.length < written.length)
            listed.push(`Only the newest ${entries.length} notes were read.`);
          return listed.join("\n\n");
        }),

      /** Decisions and actions that the room doesn't hold as such yet. */
      async extractOutcomes(): Promise<Note[]> {
        // Signed before the halving, so a retry only drops notes and doesn't have to sign them
        // again.
        const { decisions, actions } = await readNewest(requireNotes().map(sign), (notes) =>
          synthesis.outcomes(notes, asker.signal),
        );
        // Read after the model has answered, so that entries written in the meantime count too.
        // Only the same kind with exactly the same text is a repetition: a decision in other words
        // is kept.
        const known = listRecent(MAX_READ);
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
