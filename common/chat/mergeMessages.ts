/**
 * Brings two copies of a conversation together, whoever wrote them: the web app's tabs, the window, the daemon. A message
 * is known by its id. Earlier versions stored none, and drop those of others: such a message is known by its words,
 * together with its question or its answer.
 */

import { textList } from "../normalise.ts";

export interface Said {
  readonly id?: string | undefined;
  readonly role: string;
  readonly content: string;
}

export interface Copies<Own extends Said, Stored extends Said> {
  /** The copy of this device, or some turns of it. */
  readonly own: readonly Own[];
  /** The copy of the history, whose order holds. */
  readonly stored: readonly Stored[];
  /** How many stored messages stood before some turns. No earlier one passes for theirs by its words. */
  readonly from?: number;
  /** What this device has taken out of the conversation. */
  readonly removed?: readonly Said[];
  /** The ids of what any device has taken out. The history keeps them with the conversation. */
  readonly removedIds?: readonly string[] | undefined;
}

export type Merged<Own, Stored> =
  { readonly own: Own; readonly stored?: Stored } | { readonly own?: undefined; readonly stored: Stored };

const ON_THIS_DEVICE = "unstored:";
const LONGEST_ID = 128;
const MOST_REMOVED = 10_000;

/** Names a message on this device that is stored without an id. It is never stored either: each device makes its own. */
export const nameUnstored = (id: string): string => ON_THIS_DEVICE + id;

/** The id by which every device knows the message. Any program may have written it. */
export const storedIdOf = ({ id }: { id?: unknown }): string | undefined =>
  typeof id === "string" && id && id.length <= LONGEST_ID && !id.startsWith(ON_THIS_DEVICE) ? id : undefined;

/** The ids that a stored conversation names as taken out. */
export const readRemovedIds = ({ removed }: { removed?: unknown }): string[] =>
  textList(removed, MOST_REMOVED, LONGEST_ID);

/** For a question that is answered once. */
export const answerIdOf = (questionId: string): string => `${questionId}:answer`;

const isQuestion = ({ role }: Said) => role === "user";

/** A turn is a question with what follows it. */
export function turnsOf<Message extends Said>(messages: readonly Message[]): Message[][] {
  const turns: Message[][] = [];
  for (const message of messages) {
    const turn = turns.at(-1);
    if (turn && !isQuestion(message)) turn.push(message);
    else turns.push([message]);
  }
  return turns;
}

export interface TimedTurn {
  /** ISO 8601, of the device that asked. It is later than that of the turn that the device had seen last. */
  readonly time: string;
  readonly id: string;
}

/** Sorts turns alike on all devices, also those that two devices have added without knowing of each other. */
export const compareTurns = (one: TimedTurn, other: TimedTurn): number => {
  const [a, b] = one.time === other.time ? [one.id, other.id] : [one.time, other.time];
  return a === b ? 0 : a < b ? -1 : 1;
};

/** For a device whose clock is behind that of another one: what it says next still follows what it has seen. */
export const timeAfter = (last: number | undefined, now: number): number =>
  last === undefined ? now : Math.max(now, last + 1);

/** Messages that came one by one from several devices, in the order of `compareTurns`. */
export function orderMessages<Message extends Said & { readonly timestamp?: string | undefined }>(
  messages: readonly Message[],
): Message[] {
  const byId = new Map(messages.map((message) => [message.id, message]));
  const answerOf = ({ id }: Message) => (id ? byId.get(answerIdOf(id)) : undefined);
  const answers = new Set(messages.map(answerOf));
  let time = "";
  return turnsOf(messages.filter((message) => !answers.has(message)))
    .map((turn) => {
      const [question] = turn;
      time = question?.timestamp ?? time;
      return { turn, time, id: question?.id ?? "" };
    })
    .sort(compareTurns)
    .flatMap(({ turn }) => turn)
    .flatMap((message) => {
      const answer = answerOf(message);
      return answer ? [message, answer] : [message];
    });
}

/** Which own message is which stored one. */
export function pairMessages<Own extends Said, Stored extends Said>({
  own,
  stored,
  from = 0,
}: Copies<Own, Stored>): Map<Own, Stored> {
  const pairs = new Map<Own, Stored>();
  const free = new Set(stored);
  const pair = (one: Own, other: Stored) => {
    pairs.set(one, other);
    free.delete(other);
  };

  const byId = new Map<string, Stored[]>();
  for (const message of stored) {
    const id = storedIdOf(message);
    if (id) byId.set(id, [...(byId.get(id) ?? []), message]);
  }
  for (const message of own) {
    const same = byId.get(storedIdOf(message) ?? "")?.shift();
    if (same) pair(message, same);
  }

  const haveIds = (one: Own, other: Stored) => Boolean(storedIdOf(one) && storedIdOf(other));
  const isSame = (one: Own, other: Stored) =>
    pairs.has(one)
      ? pairs.get(one) === other
      : free.has(other) && !haveIds(one, other) && one.role === other.role && one.content === other.content;
  /** Two answers with ids of their own may stand under one question. */
  const isSameTurn = (turn: readonly Own[], other: readonly Stored[]) =>
    other.every((message, at) => {
      const one = turn[at];
      return !one || isSame(one, message) || (at > 0 && haveIds(one, message));
    });
  // By their first words, so that a long conversation is not compared with itself.
  const byWords = new Map<string, Stored[][]>();
  for (const turn of turnsOf(stored.slice(from > stored.length ? 0 : from))) {
    const words = turn[0]?.content ?? "";
    byWords.set(words, [...(byWords.get(words) ?? []), turn]);
  }
  for (const turn of turnsOf(own)) {
    if (turn.every((message) => pairs.has(message))) continue;
    const same = byWords.get(turn[0]?.content ?? "")?.find((other) => isSameTurn(turn, other)) ?? [];
    for (const [at, one] of turn.entries())
      if (same[at] && !pairs.has(one) && isSame(one, same[at])) pair(one, same[at]);
  }
  return pairs;
}

const messageOf = <Own extends Said, Stored extends Said>({ own, stored }: Merged<Own, Stored>) =>
  (own ?? stored) as Own | Stored;

/** A question that was taken out stays while it has an answer that was not, such as another device's. */
function leaveOut<Entry extends Merged<Said, Said>>(
  entries: readonly Entry[],
  isRemoved: (entry: Entry) => boolean,
): Entry[] {
  let hasAnswer = false;
  const isKept = (entry: Entry) => {
    const message = messageOf(entry);
    const stays = !isRemoved(entry) || (isQuestion(message) && hasAnswer);
    hasAnswer = !isQuestion(message) && (hasAnswer || (stays && message.role === "assistant"));
    return stays;
  };
  return entries.toReversed().filter(isKept).toReversed();
}

/**
 * Each message of either copy, once. An answer stands with its question, and what is new here behind all that the history
 * has.
 */
export function mergeMessages<Own extends Said, Stored extends Said>(
  copies: Copies<Own, Stored>,
): Merged<Own, Stored>[] {
  const { own, stored, removed = [], removedIds = [] } = copies;
  const pairs = pairMessages(copies);
  const ownOf = new Map(Array.from(pairs, ([one, other]) => [other, one]));

  const lastKnown = own.findLastIndex((message) => pairs.has(message));
  /** New messages, by the stored one that they stand behind. */
  const behind = new Map<Stored | undefined, Merged<Own, Stored>[]>();
  const last: Merged<Own, Stored>[] = [];
  let known: Stored | undefined;
  for (const [at, message] of own.entries()) {
    if (pairs.has(message)) known = pairs.get(message);
    else if (at > lastKnown && (last.length > 0 || message.role !== "assistant")) last.push({ own: message });
    else behind.set(known, [...(behind.get(known) ?? []), { own: message }]);
  }

  const merged = [...(behind.get(undefined) ?? [])];
  const waiting: Merged<Own, Stored>[] = [];
  for (const message of stored) {
    if (isQuestion(message)) merged.push(...waiting.splice(0));
    const one = ownOf.get(message);
    merged.push(one ? { own: one, stored: message } : { stored: message });
    waiting.push(...(behind.get(message) ?? []));
  }
  merged.push(...waiting, ...last);

  const unknown = stored.filter((message) => !ownOf.has(message));
  const gone = new Set<Said | undefined>(pairMessages({ own: removed, stored: unknown }).values());
  const goneIds = new Set<string | undefined>([
    ...removedIds,
    ...removed.flatMap((one) => storedIdOf(one) ?? []),
  ]);
  return leaveOut(merged, (entry) => gone.has(entry.stored) || goneIds.has(storedIdOf(messageOf(entry))));
}

/** Whether this device has learnt more of a message since it was stored, such as what its check has cost. */
const hasNews = <Message extends Said>({ own, stored }: Merged<Message, Message>): boolean =>
  own !== undefined &&
  stored !== undefined &&
  Object.entries(own).some(
    ([field, value]) =>
      field !== "id" && JSON.stringify(value) !== JSON.stringify(stored[field as keyof Message]),
  );

/** The stored conversation with what this device has added and taken out. Fields that only others know stay. */
export function addToHistory<Message extends Said>(
  copy: { readonly messages: readonly Message[]; readonly removed?: readonly string[] | undefined },
  { own, removed = [], from }: Omit<Copies<Message, Message>, "stored" | "removedIds">,
) {
  const merged = mergeMessages({ own, stored: copy.messages, removed, removedIds: copy.removed, from });
  const messages = merged.map((entry): Message => ({ ...entry.stored, ...messageOf(entry) }));
  const stored = new Set(copy.messages.map(storedIdOf));
  const taken = removed.flatMap((message) => storedIdOf(message) ?? []).filter((id) => stored.has(id));
  return {
    messages,
    removed: [...new Set([...(copy.removed ?? []), ...taken])],
    isChanged:
      messages.length !== copy.messages.length || merged.some((entry) => !entry.stored || hasNews(entry)),
  };
}
