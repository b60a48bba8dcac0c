/** What a question is given besides its own words: the project's brief and pinned memories, and related history. */
import { dropInvisible } from "#common/knownTricks.ts";
import { asksToForget, HOW_TO_FORGET_IN_WINDOW, NOT_ALL_TOLD, OF_OTHERS_TEXTS } from "#common/memory.ts";
import { estimateTokens } from "#node/models/estimate.ts";
import { wrapInTag } from "#node/models/wrapInTag.ts";
import { asksForSelf } from "#node/recall/asksForSelf.ts";
import { isMealChat } from "#node/recall/factKinds.ts";
import { describeDays } from "#node/recall/passages.ts";
import type { Services } from "../services.ts";
import type { Remembered } from "./accountMemories.ts";
import type { Project } from "./ownProjects.ts";
import type { DatedMessage } from "./retiredFacts.ts";

/** Characters of all pinned memories together, and of one. */
const PINNED_MAX = 60_000;
const PINNED_EACH_MAX = 8_000;

export interface Context {
  readonly instructions: string;
  /** What is remembered of the user and bears on the question. */
  readonly remembered: string;
  readonly preferredVendors: readonly string[];
  readonly text: string;
  readonly tokens: number;
  /** The account's memories in `remembered`, and the conversations that stand in `text`. */
  readonly sources: readonly { id: string; title: string }[];
}

/**
 * Every pinned conversation that still exists, with as much of its beginning as its share of the room holds. Nothing may
 * be left of one, when all that it says was corrected or deleted.
 */
export function readPinnedMemories(
  { history, recall }: Pick<Services, "history" | "recall">,
  { memoryScopeIds }: Project,
  staysHere: boolean,
) {
  // Pinned or not, what a model on this computer has answered goes to no vendor.
  const mayGo = (id: string) => staysHere || !history.findLocalModel(id);
  const conversations = memoryScopeIds.filter(mayGo).flatMap((id) => history.getRecallable(id) ?? []);
  const room = Math.min(PINNED_EACH_MAX, Math.floor(PINNED_MAX / conversations.length));
  return conversations.map((conversation) => {
    const { begunAt, ...told } = recall.readInForce(conversation, room);
    const { summary } = conversation;
    return { ...summary, ...told, saidOn: describeDays(summary.timestamp, begunAt) };
  });
}

export async function contextFor(
  {
    choices,
    history,
    recall,
    retiredFacts,
  }: Pick<Services, "choices" | "history" | "recall" | "retiredFacts">,
  turn: {
    prompt: string;
    project: Project | undefined;
    allowed: boolean;
    given: string;
    messages: readonly DatedMessage[];
    remembered: Remembered;
    staysHere: boolean;
  },
): Promise<Context> {
  if (!turn.allowed)
    return { instructions: "", remembered: "", preferredVendors: [], text: "", tokens: 0, sources: [] };
  const { project } = turn;
  const pinned = project
    ? readPinnedMemories({ history, recall }, project, turn.staysHere).filter(({ text }) => text)
    : [];
  const recalled = choices.drawsOnHistory()
    ? await recall.choose({
        question: turn.prompt,
        projectId: project?.id,
        known: turn.messages.map(({ content }) => content),
        goesOnAboutFood: isMealChat(turn.messages),
        except: pinned.map(({ id }) => id),
        staysHere: turn.staysHere,
      })
    : [];
  const found = [
    ...(turn.given ? [turn.given] : []),
    ...pinned.map(
      (memory) => `From the pinned conversation “${memory.title}” of ${memory.saidOn}:\n${memory.text}`,
    ),
    ...recalled
      .toSorted((a, b) => b.timestamp - a.timestamp)
      .map(
        ({ title, passage, timestamp, begunAt }) =>
          `From the earlier conversation “${title}” of ${describeDays(timestamp, begunAt)}:\n${passage}`,
      ),
  ];
  const text = [
    ...[retiredFacts.noteFor(turn.messages, turn.staysHere)].filter(Boolean),
    // Each by itself: a file must not go on with what looks like a conversation of the user's.
    ...found.map((one) => wrapInTag("saved_text", one)),
  ].join("\n\n");
  const { memories } = turn.remembered;
  // A project's may be a colleague's, and what can't be seen nobody has read.
  const instructions = dropInvisible(
    [turn.remembered.instructions, project?.systemPrompt].filter(Boolean).join("\n\n"),
  );
  const remembered = [
    ...(memories.length > 0 ? ["What is remembered about the user:"] : []),
    ...memories.map((memory) => `- ${memory.text}`),
    ...(memories.length > 0 || asksToForget(turn.prompt) ? [HOW_TO_FORGET_IN_WINDOW] : []),
    ...(memories.length > 0 && asksForSelf(turn.prompt) ? [NOT_ALL_TOLD] : []),
    // Of added files it would be wrong: whose diary lies there is mostly the user.
    ...(pinned.length + recalled.length > 0 ? [OF_OTHERS_TEXTS] : []),
  ].join("\n");
  return {
    ...{ instructions, remembered },
    preferredVendors: project?.preferredVendors ?? [],
    text,
    tokens: estimateTokens(text.length + instructions.length + remembered.length),
    sources: [...memories, ...pinned, ...recalled].map(({ id, title }) => ({ id, title })),
  };
}
