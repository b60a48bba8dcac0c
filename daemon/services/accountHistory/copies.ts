/**
 * The account's conversations in this computer's history. A copy always reads: the messages that the service
 * has, then the turns that wait in the outbox.
 */
import type { HistoryListItem } from "#common/api/history.ts";
import { findLastAsked, isFromHere } from "#common/chat/lastAsked.ts";
import { ACCOUNT_COPY_PREFIX, RECORDING_TOOL } from "#common/desktopChats.ts";
import { readExport } from "#common/imports/readExport.ts";
import { asRecord, cutText } from "#common/normalise.ts";
import { toLocalMessage } from "#node/history/accountMessages.ts";
import { type ConversationHead, titleOf } from "#node/history/conversation.ts";
import type { History } from "#node/history/history.ts";
import { importedIdOf } from "#node/history/imports/importHistory.ts";
import type { Outbox, UnsentTurn } from "./outbox.ts";
import { holdsTurn, parseRecord, type StoredMessage, type StoredTurn } from "./record.ts";

export const copyIdOf = (id: string): string => `${ACCOUNT_COPY_PREFIX}${id}`;

const headOf = (id: string, [question, answer]: StoredTurn, projectId?: string | null): ConversationHead => ({
  id,
  tool: RECORDING_TOOL,
  title: titleOf(question.content),
  timestamp: Date.parse(answer.timestamp ?? ""),
  source: "capture",
  ...(projectId && { projectId }),
});

/** What the same conversation is called here if it came from another assistant's export, the account's own, or a backup of it. */
function listImportedIds(changed: Record<string, unknown>, { id, tool }: { id: string; tool: string }) {
  const [exported] =
    readExport([{ ...changed, encrypted: false }], { vendor: "corvane" })?.conversations ?? [];
  return [...(exported ? [importedIdOf(exported)] : []), `${tool}:${id}`, `backup:${id}`];
}

export function createCopies(history: History, outbox: Outbox, isOwnProject: (id: string) => boolean) {
  function noteAnswer(localId: string, messages: readonly StoredMessage[]): void {
    const last = findLastAsked(messages);
    if (last) history.noteAnswer(localId, last.vendor, cutText(last.model, 256));
  }

  /** One that was asked before this computer knew of a local model's answer leaves the conversation to that model. */
  function noteTurns(localId: string, turns: readonly StoredTurn[]): void {
    const model = history.findLocalModel(localId);
    const known = model ? [{ role: "assistant" as const, content: "", vendor: "ollama", model }] : [];
    noteAnswer(localId, [...known, ...turns.flat()]);
  }

  /** Earlier versions of the service dropped a project that lies on this computer alone. */
  function findOwnProject(localId: string): string | undefined {
    const projectId = history.get(localId)?.summary.projectId;
    return projectId && isOwnProject(projectId) ? projectId : undefined;
  }

  function appendTurns(localId: string, turns: readonly UnsentTurn[]): void {
    for (const { turn, projectId } of turns) history.append(headOf(localId, turn, projectId), turn);
    noteTurns(
      localId,
      turns.map(({ turn }) => turn),
    );
  }

  /** Takes the turns that the service turns out to have out of the outbox, and answers the others. */
  function settleTurns(id: string, stored: readonly StoredMessage[]): UnsentTurn[] {
    const turns = outbox.listTurns(id);
    const arrived = turns.filter(({ turn, sentAt }) => sentAt !== null && holdsTurn(stored, turn, sentAt));
    outbox.dropTurns(arrived);
    return turns.filter((turn) => !arrived.includes(turn));
  }

  /**
   * The account can have had a conversation that waits here as a whole from this computer alone, although the upload's
   * answer was lost, or the computer was set back to an earlier state of its disk. Then its beginning was deleted with it.
   */
  function dropDeletedTurns(id: string): void {
    const turns = outbox.listTurns(id);
    if (turns.length === 0) return;
    const isWhole = history.get(copyIdOf(id))?.messages.length === turns.flatMap(({ turn }) => turn).length;
    if (isWhole) outbox.dropTurns(turns.filter(({ sentAt }, at) => at === 0 || sentAt !== null));
  }

  return {
    settleTurns,

    addTurn(id: string, turn: StoredTurn, projectId: string | undefined): void {
      outbox.addTurn(id, turn, projectId);
      const head = headOf(copyIdOf(id), turn, projectId);
      history.append(head, turn);
      history.setSource(head.id, head.source);
      noteTurns(head.id, [turn]);
    },

    /** Takes over a conversation of the delta. One that is encrypted end to end comes without its blob. */
    put(changed: unknown): void {
      const { id: given, tool, title, updated_at, project_id, blob } = asRecord(changed);
      const id = cutText(given, 256);
      const { messages } = parseRecord(blob);
      const unsent = settleTurns(id, messages);
      const projectId = project_id ?? findOwnProject(copyIdOf(id));
      const head: ConversationHead = {
        id: copyIdOf(id),
        tool: cutText(tool, 64),
        title: cutText(title, 200),
        timestamp: Date.parse(cutText(updated_at, 64)) || 0,
        source: unsent.length > 0 ? "capture" : "cloud",
        ...(typeof projectId === "string" && { projectId }),
      };
      history.replace(head, messages.map(toLocalMessage));
      noteAnswer(head.id, messages);
      appendTurns(head.id, unsent);
      history.nameImports(head.id, listImportedIds(asRecord(changed), { id, tool: head.tool }));
    },

    /** For a conversation that lies here already. What waits for its upload is newer, and has been noted. */
    noteHead({ id, vendor, model }: Pick<HistoryListItem, "id" | "vendor" | "model">): void {
      const localId = copyIdOf(id);
      const isHere = history.findLastTime(localId) !== undefined && outbox.listTurns(id).length === 0;
      if (isHere && isFromHere({ vendor, model })) history.keepHere(localId, cutText(model, 256));
    },

    /**
     * What was imported here of the same conversation and is not listed beside it goes too: else it would come up again. A
     * turn that the account never had was not deleted there, and begins the conversation anew.
     */
    remove(ids: readonly string[]): void {
      ids.forEach(dropDeletedTurns);
      history.removeWithImports(ids.map(copyIdOf));
      for (const id of ids) appendTurns(copyIdOf(id), outbox.listTurns(id));
    },

    /** Makes the waiting turns a conversation of this computer, which no account ever gets. */
    keepUnsentLocally(id: string): void {
      const turns = outbox.listTurns(id);
      const copy = history.get(copyIdOf(id));
      const stored = copy?.messages.slice(0, -turns.flatMap(({ turn }) => turn).length) ?? [];
      if (copy && stored.length > 0) history.replace({ ...copy.summary, source: "cloud" }, stored);
      else history.removeEach([copyIdOf(id)]);
      appendTurns(`${RECORDING_TOOL}:${id}`, turns);
      outbox.dropTurns(turns);
    },
  };
}

export type Copies = ReturnType<typeof createCopies>;
