/** Takes other assistants' exports into the local history, without the credentials that people paste into chats. */
import { basename } from "node:path";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { createYielder } from "../../yielder.ts";
import type { History } from "../history.ts";
import { type ImportedConversation, identityOf } from "./conversation.ts";
import { documentsAt } from "./files.ts";
import { type ExportSource, readExport, readMarkdown } from "./formats.ts";

export interface ImportReport {
  readonly vendor: string;
  /** Conversations that were new, or had new messages. */
  readonly written: number;
  readonly indexed: number;
  readonly stats: { readonly conversations: number; readonly totalMessages: number };
  readonly findings: readonly { readonly label: string; readonly count: number }[];
}

export async function importHistory({
  path,
  vendor: wanted,
  history,
  now = Date.now,
}: {
  path: string;
  vendor?: ExportSource | undefined;
  history: Pick<History, "importConversation" | "indexNew">;
  now?: () => number;
}): Promise<ImportReport> {
  const secrets = createPseudonyms("secrets");
  const yieldIfDue = createYielder();
  let vendor: ExportSource | undefined;
  let conversations = 0;
  let written = 0;
  let totalMessages = 0;

  function take(from: ExportSource, conversation: ImportedConversation): void {
    if (conversation.messages.length === 0) return;
    vendor ??= from;
    conversations++;
    const messages = conversation.messages.map((message) => ({
      ...message,
      content: secrets.hide(message.content),
    }));
    const title = conversation.title || messages[0]?.content.slice(0, 80) || "Untitled conversation";
    const added = history.importConversation(
      {
        id: `${from}:${identityOf(conversation)}`.slice(0, 256),
        tool: from,
        title: secrets.hide(title).slice(0, 200),
        timestamp: conversation.timestamp ?? now(),
        source: "local",
      },
      messages,
    );
    if (added === 0) return;
    written++;
    totalMessages += added;
  }

  for await (const { name, value, markdown } of documentsAt(path)) {
    if (markdown) {
      if (!wanted || wanted === "markdown") take("markdown", readMarkdown(String(value), name));
      continue;
    }
    const found = readExport(value, wanted);
    for (const conversation of found?.conversations ?? []) {
      if (found) take(found.vendor, conversation);
      // The daemon imports too, and answers others meanwhile.
      await yieldIfDue();
    }
  }
  if (!vendor)
    throw new Error(
      wanted
        ? `No ${wanted} conversations were found in ${basename(path)}.`
        : `No conversations in a known format were found in ${basename(path)}.`,
    );
  const labels = [...new Set(secrets.found.map(({ label }) => label))];
  return {
    vendor,
    written,
    indexed: await history.indexNew(),
    stats: { conversations, totalMessages },
    findings: labels.map((label) => ({
      label,
      count: secrets.found.filter((finding) => finding.label === label).length,
    })),
  };
}
