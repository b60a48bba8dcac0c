/** Reads a backup folder back into the local history. Reading it twice changes nothing, nor does an older one. */
import { asRecord, cutText, parseJson } from "#common/normalise.ts";
import { type BackupConversation, readBackup } from "../backupFolder.ts";
import type { ConversationMessage, History } from "../history.ts";

function messagesOf({ blob }: BackupConversation): ConversationMessage[] {
  const { messages } = asRecord(parseJson(blob));
  return (Array.isArray(messages) ? messages : []).flatMap((message) => {
    const { role, content, timestamp, _privacy } = asRecord(message);
    if (typeof content !== "string") return [];
    return {
      role: cutText(role, 30) || "assistant",
      content,
      ...(typeof timestamp === "string" && { timestamp }),
      // As in the history of a signed-in computer: what was said in private is recalled for no question.
      ...(_privacy === "private" && { searchable: false }),
    };
  });
}

export async function readBackupFolder(
  history: Pick<History, "replace" | "findLastTime" | "indexNew">,
  folder: string,
  files: readonly string[],
  key: string,
): Promise<{ written: number; unreadable: number }> {
  let [written, unreadable] = [0, 0];
  for (const name of files) {
    const conversation = await readBackup(folder, name, key).catch(() => undefined);
    if (!conversation) {
      unreadable++;
      continue;
    }
    const { id, tool, title, updated_at } = conversation;
    const timestamp = Date.parse(updated_at) || 0;
    const head = {
      id: `backup:${id}`,
      tool,
      title: title.slice(0, 200),
      timestamp,
      source: "local",
    } as const;
    if (timestamp < (history.findLastTime(head.id) ?? 0)) continue;
    history.replace(head, messagesOf(conversation));
    written++;
  }
  await history.indexNew();
  return { written, unreadable };
}
