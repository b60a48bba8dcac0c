/**
 * What was said in private mode. It lies in the encrypted vault alone, so the daemon does not know it; the
 * history shows it among the daemon's conversations.
 */

import { compareTurns } from "#common/chat/mergeMessages.ts";
import { RECORDING_TOOL } from "#common/desktopChats.ts";
import { foldText } from "#common/foldText.ts";
import { asRecord } from "#common/normalise.ts";
import { readQuery } from "#node/history/searchTerms.ts";
import type { Result } from "../../bridge/contract.ts";
import type { TeskConversation } from "../../vault/tesk.ts";

type Detail = Result<"history.get">["conversation"];
export type PrivateConversation = Omit<Detail, "truncated"> & {
  /** It was held with another account than the one that is signed in now. */
  readonly isOthers?: boolean;
};

const textOf = (content: unknown): string =>
  typeof content === "string" ? content : JSON.stringify(content);

const placeOf = ({ created_at = "", messages }: TeskConversation) => ({
  time: created_at,
  id: messages[0]?.id ?? "",
});

export const compareBundles = (one: TeskConversation, other: TeskConversation): number =>
  compareTurns(placeOf(one), placeOf(other));

/** Who answered last in these turns, which stand in their order. */
export const lastModelOf = (turns: readonly TeskConversation[]): { id?: unknown; provider?: unknown } =>
  turns
    .flatMap(({ messages }) => messages.map(({ model }) => asRecord(model)))
    .findLast(({ provider }) => Boolean(provider)) ?? {};

export const PROJECT = "example.corvane.project";
/** The project that was active. Empty for none, and where nobody knew it. */
export const projectOf = ({ metadata }: TeskConversation): string => String(metadata?.[PROJECT] ?? "");
/** To which these turns of one conversation belong, in their order. Who goes on in none has left the earlier one. */
export function lastProjectOf(turns: readonly TeskConversation[]): string | undefined {
  const last = turns.findLast(({ metadata }) => metadata?.[PROJECT] !== undefined);
  return last && (projectOf(last) || undefined);
}

/** Each turn is a bundle of its own; `idOf` names the conversation that it belongs to. */
export function conversationsOf(
  turns: readonly TeskConversation[],
  idOf: (turn: TeskConversation) => string,
): PrivateConversation[] {
  const inOrder = [...turns].sort(compareBundles);
  const found = new Map<string, TeskConversation[]>();
  for (const turn of inOrder) found.set(idOf(turn), [...(found.get(idOf(turn)) ?? []), turn]);
  return [...found].map(([id, parts]) => {
    const messages = parts
      .flatMap((part) => part.messages)
      .map((message) => ({
        ...(message.id && { id: message.id }),
        role: message.role,
        // Read when it is needed: those of many years together are more than a process may hold.
        get content() {
          return textOf(message.content);
        },
        ...(message.timestamp && { timestamp: message.timestamp }),
      }));
    const { id: model, provider } = lastModelOf(parts);
    const projectId = lastProjectOf(parts);
    return {
      id,
      tool: RECORDING_TOOL,
      title: parts[0]?.title ?? "",
      timestamp: Date.parse(parts.at(-1)?.created_at ?? ""),
      source: "local",
      scope: "private",
      tier: "draft",
      excerpt:
        (messages.find(({ role }) => role === "assistant") ?? messages[0])?.content.slice(0, 280) ?? "",
      messageCount: messages.length,
      messages,
      ...(projectId && { projectId }),
      ...(provider === "ollama" && typeof model === "string" && { localModel: model }),
    };
  });
}

/** Every word has to occur, as in the daemon's own search. */
export function createSearch(query: string): (conversation: PrivateConversation) => boolean {
  const tests = readQuery(query).map(({ word, standsAlone }) => {
    const alone = standsAlone && new RegExp(`(?<![\\p{L}\\p{N}])${word}(?![\\p{L}\\p{N}])`, "u");
    return (text: string) => (alone ? alone.test(text) : text.includes(word));
  });
  return ({ title, messages }) => {
    const text = foldText([title, ...messages.map(({ content }) => content)].join("\n"));
    return tests.length > 0 && tests.every((isIn) => isIn(text));
  };
}
