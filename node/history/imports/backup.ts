/** Reads a backup folder back into the local history. Reading it twice changes nothing, nor does an older one. */
import { isFromHere } from "#common/chat/lastAsked.ts";
import { ACCOUNT_COPY_PREFIX } from "#common/desktopChats.ts";
import { asRecord, cutText, parseJson } from "#common/normalise.ts";
import { toLocalMessage } from "../accountMessages.ts";
import { type BackupConversation, readBackup } from "../backupFolder.ts";
import type { History } from "../history.ts";

/**
 * A blob without a `messages` array yields an empty list.
 */
function readMessages({ blob }: BackupConversation): Record<string, unknown>[] {
  const { messages } = asRecord(parseJson(blob));
  return (Array.isArray(messages) ? messages : []).map(asRecord);
}

/**
 * Conversations that are skipped on purpose appear in neither count.
 */
export async function readBackupFolder(
  history: Pick<History, "get" | "replace" | "keepHere" | "findLastTime" | "isKeptOut" | "indexNew">,
  folder: string,
  files: readonly string[],
  key: string,
): Promise<{ written: number; unreadable: number }> {
  let [written, unreadable] = [0, 0];
  for (const name of files) {
    // A failed read becomes undefined, so one bad file is counted and the loop goes on to the
    // next.
    const conversation = await readBackup(folder, name, key).catch(() => undefined);
    if (!conversation) {
      unreadable++;
      continue;
    }
    const { id, tool, title, updated_at } = conversation;
    // An unparsable date gives NaN, which becomes 0: such a backup loses to any stored copy with a
    // later time.
    const timestamp = Date.parse(updated_at) || 0;
    const head = {
      id: `backup:${id}`,
      tool,
      title: title.slice(0, 200),
      timestamp,
      source: "local",
    } as const;
    // Only a strictly older backup is skipped: with 2000 stored, 1000 is passed over, while 2000
    // replaces the entry under the same id.
    if (timestamp < (history.findLastTime(head.id) ?? 0) || history.isKeptOut(head.id)) continue;
    // This computer is signed in to the account.
    if (history.get(ACCOUNT_COPY_PREFIX + id)?.messages.length) continue;
    const messages = readMessages(conversation);
    const said = messages.filter(({ content }) => typeof content === "string");
    history.replace(head, said.map(toLocalMessage));
    // This searches the unfiltered list, so a message dropped above for its non-string content can
    // still count here.
    const local = messages.findLast(isFromHere);
    if (local) history.keepHere(head.id, cutText(local.model, 256));
    written++;
  }
  // Runs once after the loop, even if nothing was written.
  await history.indexNew();
  return { written, unreadable };
}
