/**
 * The conversations that lie on one computer alone, each as a JSON text on a line of its own. So they go into an
 * encrypted export, and come back from it: once, however often it is read.
 */
import { isAccountCopy } from "#common/desktopChats.ts";
import { asRecord, asText } from "#common/normalise.ts";
import { createLineReader, parseLine } from "../jsonLines.ts";
import type { ConversationMessage, ExportedHead } from "./conversation.ts";
import type { History } from "./history.ts";

export interface LinesReport {
  /** Conversations that were new, or had new messages. */
  readonly written: number;
  readonly messages: number;
  /** Conversations that the user has removed here. */
  readonly keptOut: number;
  readonly damaged: number;
}

/** All but the account's, and those that are named. */
export function* writeLines(
  history: Pick<History, "everything">,
  except: ReadonlySet<unknown>,
): Generator<string> {
  for (const { summary, messages, localModel } of history.everything({ withUnlisted: true })) {
    const { id, tool, title, timestamp, source, projectId } = summary;
    if (isAccountCopy(id) || except.has(id)) continue;
    yield `${JSON.stringify({ id, tool, title, timestamp, source, projectId, localModel, messages })}\n`;
  }
}

function readLine(line: Record<string, unknown>): [ExportedHead, ConversationMessage[]] | undefined {
  const { id, tool, title, timestamp, source, projectId, localModel, messages } = line;
  if (!asText(id) || !Number.isFinite(timestamp) || !Array.isArray(messages)) return undefined;
  const head = {
    id: asText(id),
    tool: asText(tool),
    title: asText(title),
    timestamp: Number(timestamp),
    source: source === "capture" ? source : "local",
    ...(asText(projectId) && { projectId: asText(projectId) }),
    ...(asText(localModel) && { localModel: asText(localModel) }),
  } as const;
  const said = messages.map(asRecord).map((message) => ({
    role: asText(message.role),
    content: asText(message.content),
    ...(asText(message.id) && { id: asText(message.id) }),
    ...(asText(message.timestamp) && { timestamp: asText(message.timestamp) }),
    ...(message.searchable === false && { searchable: false }),
  }));
  return [head, said];
}

export async function readLines(
  history: Pick<History, "importConversation" | "isKeptOut" | "indexNew">,
  pieces: AsyncIterable<Buffer>,
): Promise<LinesReport> {
  const report = { written: 0, messages: 0, keptOut: 0, damaged: 0 };
  const take = (text: string) => {
    const line = parseLine(text);
    if (line === "blank") return;
    const conversation = line && readLine(line);
    if (!conversation) report.damaged++;
    else if (history.isKeptOut(conversation[0].id)) report.keptOut++;
    else {
      const added = history.importConversation(...conversation);
      report.messages += added;
      if (added > 0) report.written++;
    }
  };
  const reader = createLineReader();
  for await (const piece of pieces) for (const line of reader.push(piece) ?? []) take(line);
  // Also what has lost its end.
  for (const line of reader.push(Buffer.from("\n")) ?? []) take(line);
  await history.indexNew();
  return report;
}
