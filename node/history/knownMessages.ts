/** Compares what an import brings of a conversation with what the history has of it: the same words may come by several roads. */
import { pairMessages, turnsOf } from "#common/chat/mergeMessages.ts";
import { toComparable } from "#common/imports/comparable.ts";
import type { ConversationMessage } from "./conversation.ts";

const sayingOf = ({ role, content }: ReturnType<typeof toComparable>) => `${role} ${content.trim()}`;

/**
 * A coding tool's hook hands over a turn's question and last answer; the tool's own file also has what was said in between.
 * Takes both out of what is left of the stored ones. False where one is not there.
 */
function takeEnds(turn: readonly string[], left: string[]): boolean {
  const question = left.indexOf(turn[0] ?? "");
  const answer = left.indexOf(turn.at(-1) ?? "", question + 1);
  if (turn.length < 2 || question === -1 || answer === -1) return false;
  left.splice(answer, 1);
  left.splice(question, 1);
  return true;
}

export function leaveOutKnown(
  messages: readonly ConversationMessage[],
  known: readonly ConversationMessage[],
): ConversationMessage[] {
  const [own, stored] = [messages.map(toComparable), known.map(toComparable)];
  const pairs = pairMessages({ own, stored });
  const paired = new Set(pairs.values());
  // Some exports write the hour without its time zone, which is another one after a journey.
  const untimed = <Message extends object>(message: Message) => ({ ...message, id: undefined });
  const rest = own.filter((one) => !pairs.has(one)).map(untimed);
  const sameWords = pairMessages({
    own: rest,
    stored: stored.filter((one) => !paired.has(one)).map(untimed),
  });
  const used = new Set([...pairs.values(), ...sameWords.values()].map(({ message }) => message));
  const left = stored.filter(({ message }) => !used.has(message)).map(sayingOf);
  return turnsOf(rest.filter((one) => !sameWords.has(one)))
    .filter((turn) => !takeEnds(turn.map(sayingOf), left))
    .flatMap((turn) => turn.map(({ message }) => message));
}
