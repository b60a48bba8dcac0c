/** What the daemon adds to private mode's prompt: a project's brief and pinned memories, and the chats of its history. */

import type { RetiredFact } from "#common/memory.ts";
import { asRecord, capList, clampNumber, cutText } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import { readRetiredFacts } from "#node/recall/retiredFacts.ts";
import type { Passage, ProjectContext } from "../primary-stage/shapePrompt.ts";
import type { ReplyOf, UnreadItem } from "../runtime/daemonCommands.ts";
import type { IpcClient } from "../runtime/driftwellIpcClient.ts";

const parsePassages = (list: unknown): Passage[] =>
  capList(list, 100, (entry) => {
    const { id, title, text, saidOn }: UnreadItem<ReplyOf<"RECALL_CHATS">["excerpts"]> = asRecord(entry);
    return {
      ...{ id: cutText(id, 256), title: cutText(title, 240), text: cutText(text, 100_000) },
      saidOn: cutText(saidOn, 64) || undefined,
    };
  });

export async function readProjectContext(
  client: Pick<IpcClient, "request">,
  id: string,
  staysHere = false,
): Promise<ProjectContext> {
  const asked = { id, stays_here: staysHere };
  const { brief, pinned } = await client.request("GET_PROJECT_CONTEXT", asked).catch((cause) => {
    throw new CodedError(
      "PROJECT_UNAVAILABLE",
      "The local service could not give the project's instructions. Try again, or switch context off to ask without them.",
      { cause },
    );
  });
  return { brief: cutText(brief, 32_000), pinned: parsePassages(pinned) };
}

/** For a second and a half, the daemon waits for a model that has to start first. Then it goes by the words alone. */
const RECALL_TIMEOUT_MS = 5_000;

/** Private mode answers without the daemon too, and then without these. */
export const recallChats = (
  client: Pick<IpcClient, "request">,
  question: string,
  staysHere = false,
  goesOnAboutFood = false,
): Promise<Passage[]> => {
  const asked = { question, stays_here: staysHere, goes_on_about_food: goesOnAboutFood };
  return client.request("RECALL_CHATS", asked, RECALL_TIMEOUT_MS).then(
    ({ excerpts }) => parsePassages(excerpts),
    () => [],
  );
};

/**
 * A stopped daemon is no reason to repeat what it has said before to be outdated. Before it has said anything, as on a computer
 * that was just switched on, nobody knows what that is, and the reader fails.
 */
export function createRetiredFactsReader(client: Pick<IpcClient, "request">): () => Promise<RetiredFact[]> {
  let last: { readonly facts: RetiredFact[]; readonly mark: string } | undefined;
  return async () => {
    const facts: RetiredFact[] = [];
    let mark = "";
    try {
      for (;;) {
        const asked = { from: facts.length, known: last?.mark ?? "" };
        const reply = await client.request("LIST_RETIRED_FACTS", asked);
        if (last?.mark && reply.mark === last.mark) return last.facts;
        const more = readRetiredFacts(reply.facts);
        facts.push(...more);
        mark ||= cutText(reply.mark, 64);
        if (more.length > 0 && facts.length < clampNumber(reply.total)) continue;
        last = { facts, mark };
        return facts;
      }
    } catch (failure) {
      if (!last) throw failure;
      return last.facts;
    }
  };
}
