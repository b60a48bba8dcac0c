/** Sends the outbox to the account, the way the web chat saves: read the conversation, add to it, write it back. */
import { addToHistory } from "#common/chat/mergeMessages.ts";
import { RECORDING_TOOL } from "#common/desktopChats.ts";
import { cutText } from "#common/normalise.ts";
import { sendingTimeOf } from "#common/sendingTime.ts";
import { titleOf } from "#node/history/conversation.ts";
import { refusalStatus } from "../accountService.ts";
import type { SyncPass } from "../accountSync.ts";
import type { Copies } from "./copies.ts";
import type { Outbox } from "./outbox.ts";
import { parseRecord } from "./record.ts";

const PATIENCE_MS = 30_000;

function unlessMissing(failure: unknown): undefined {
  if (refusalStatus(failure) !== 404) throw failure;
}

export function createUpload(outbox: Outbox, copies: Copies) {
  return {
    /** What a team requires to be saved comes back. The window asks before it removes, but may have been offline. */
    async sendRemoval({ ask }: SyncPass, id: string): Promise<void> {
      const kept = await ask("DELETE /v1/threads/:id", { params: { id } }).then(
        () => undefined,
        (failure) => {
          if (refusalStatus(failure) !== 403) return unlessMissing(failure);
          return ask("GET /v1/sync/conversation/:id", { params: { id } }).catch(unlessMissing);
        },
      );
      if (kept) copies.put({ ...kept, id });
      outbox.dropRemoval(id);
    },

    /** Fails with status 409 when another device has saved the conversation in between. */
    async sendTurns({ ask }: SyncPass, id: string): Promise<void> {
      const stored = await ask("GET /v1/sync/conversation/:id", { params: { id } }).catch(unlessMissing);
      // Turns that follow a removal wait until the service has heard of it.
      if (outbox.listRemoved().includes(id)) return;
      if (stored?.encrypted === true) return copies.keepUnsentLocally(id);
      const record = parseRecord(stored?.blob);
      const unsent = copies.settleTurns(id, record.messages);
      const [first, last] = [unsent[0], unsent.at(-1)];
      if (!first || !last) return;

      let { messages, removed } = record;
      for (const { key, turn } of unsent) {
        const from = messages.length;
        outbox.markSent(key, from);
        ({ messages, removed } = addToHistory({ messages, removed }, { own: turn, from }));
      }
      const tool = cutText(stored?.tool, 64) || RECORDING_TOOL;
      const title = cutText(stored?.title, 500) || titleOf(first.turn[0].content);
      const updated_at = [cutText(stored?.updated_at, 64), last.turn[1].timestamp].sort().at(-1);
      const created = { tek_version: "0.1", tool, title, created_at: first.turn[0].timestamp };
      const blob = JSON.stringify({ ...created, ...record, updated_at, messages, removed });
      await ask("POST /v1/sync/upload", {
        signal: AbortSignal.timeout(PATIENCE_MS + sendingTimeOf(blob.length)),
        body: {
          conversationId: id,
          tool,
          title,
          storageMode: "standard",
          encrypted: false,
          blob,
          teskProjectId: last.projectId,
          revision: stored?.revision,
          isNew: !stored,
        },
      });
      outbox.dropTurns(unsent);
    },
  };
}
