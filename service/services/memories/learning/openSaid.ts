/** Opens a stored conversation for what its user says in it, without holding up the others. */
import type { ServiceContext } from "../../../context.ts";
import { Refusal } from "../../../errors.ts";
import { createLoopTurns } from "../../../loopTurns.ts";
import { type ConversationRow, createConversations } from "../../conversations/conversations.ts";
import { createEncryption } from "../../encryption.ts";
import { createHeavyWork } from "../../heavyWork/heavyWork.ts";
import type { SaidMessage } from "./factEngine.ts";
import { type ReadableTurn, readSaid, type Said } from "./said.ts";

export function createSaidReader({ use }: ServiceContext) {
  const [conversations, encryption] = [use(createConversations), use(createEncryption)];
  const [heavyWork, loopTurns] = [use(createHeavyWork), use(createLoopTurns)];

  async function readInThread(accountId: string, row: ConversationRow, turns?: readonly ReadableTurn[]) {
    const body = await conversations.readSealed(row);
    if (!body) return undefined;
    try {
      return await heavyWork.run(accountId, "readSaid", body.sealed, encryption.keyOf(accountId), turns);
    } catch (failure) {
      // One that takes too long to read says nothing, and must not keep the others out.
      if (failure instanceof Refusal) return [];
      throw failure;
    }
  }

  /** All of it, or only the questions at the given places. Undefined when the conversation was changed or removed meanwhile. */
  return async function openSaid(
    accountId: string,
    conversationId: string,
    turns?: readonly ReadableTurn[],
  ): Promise<(SaidMessage & Pick<Said, "vendor">)[] | undefined> {
    await loopTurns.take(accountId);
    const row = conversations.find(accountId, conversationId);
    if (!row || row.encrypted) return undefined;
    const { tool, project_id: projectId, updated_at } = row;
    const said = conversations.isLarge(row)
      ? await readInThread(accountId, row, turns)
      : loopTurns.count(accountId, () => readSaid(conversations.blobOf(accountId, row), turns));
    return said?.map(({ at = updated_at, ...one }) => ({ ...one, conversationId, tool, projectId, at }));
  };
}
