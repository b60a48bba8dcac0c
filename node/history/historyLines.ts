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
  history: Pick<History, "everything" | "findOwner">,
  except: ReadonlySet<unknown>,
): Generator<string> {
  for (const { summary, messages, localModel } of history.everything({ withUnlisted: true })) {
    const { id, tool, title, timestamp, source, projectId } = summary;
    if (isAccountCopy(id) || except.has(id)) continue;
    const whose = { localModel, owner: history.findOwner(id) };
    yield `${JSON.stringify({ id, tool, title, timestamp, source, projectId, ...whose, messages })}\n`;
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

export async function readLines(history: History, pieces: AsyncIterable<Buffer>): Promise<LinesReport> {
  const report = { written: 0, messages: 0, keptOut: 0, damaged: 0 };
  const accounts = new Set<string | undefined>();
  /** Whose the new conversations were. */
  const owners = new Map<string, string>();
  const take = (text: string) => {
    const line = parseLine(text);
    if (line === "blank") return;
    const conversation = line && readLine(line);
    if (!conversation) report.damaged++;
    else if (history.isKeptOut(conversation[0].id)) report.keptOut++;
    else {
      const [{ id }] = conversation;
      const isNew = history.findLastTime(id) === undefined;
      const [ownerHere, ownerThere] = [history.findOwner(id), asText(asRecord(line).owner)];
      const added = history.importConversation(...conversation);
      report.messages += added;
      if (added > 0) report.written++;
      accounts.add(ownerThere);
      // An export has what every account has said on its computer. What is here as another one's stays theirs.
      if (ownerHere) history.giveTo(id, ownerHere);
      else if (isNew && added > 0 && ownerThere) owners.set(id, ownerThere);
    }
  };
  const reader = createLineReader();
  for await (const piece of pieces) for (const line of reader.push(piece) ?? []) take(line);
  // Also what has lost its end.
  for (const line of reader.push(Buffer.from("\n")) ?? []) take(line);
  // As in the vault: an account that the export knows finds its own, and the successor of a lost one finds all.
  if (accounts.has(history.findAccount())) for (const [id, owner] of owners) history.giveTo(id, owner);
  await history.indexNew();
  return report;
}
