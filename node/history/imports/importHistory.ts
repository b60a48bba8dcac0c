/** Takes other assistants' exports into the local history, without the credentials that people paste into chats. */
import { createHash } from "node:crypto";
import { basename } from "node:path";
import { isFromHere } from "#common/chat/lastAsked.ts";
import { withRewrite } from "#common/chat/messageText.ts";
import { ACCOUNT_COPY_PREFIX } from "#common/desktopChats.ts";
import {
  type ExportSource,
  type ImportedConversation,
  isoTime,
  OPENING_LENGTH,
  timeOf,
} from "#common/imports/conversation.ts";
import { isAccountExport, listEncrypted } from "#common/imports/corvane.ts";
import { HTML_ACTIVITY } from "#common/imports/entries.ts";
import { readMarkdown } from "#common/imports/markdown.ts";
import { readExport } from "#common/imports/readExport.ts";
import { asRecord } from "#common/normalise.ts";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { sha256Hex } from "../../sha256Hex.ts";
import { createYielder } from "../../yielder.ts";
import type { History } from "../history.ts";
import { documentsAt, type LeftOut } from "./files.ts";

const TITLE_LENGTH = 80;

export interface ImportReport {
  readonly vendor: string;
  /** Conversations that were new, or had new messages. */
  readonly written: number;
  readonly indexed: number;
  readonly stats: { readonly conversations: number; readonly totalMessages: number };
  /** Files that were left out because they are larger than a text can be. */
  readonly tooLarge: readonly string[];
  /** Files that are damaged, or protected by a password. */
  readonly unreadable: readonly string[];
  /** Exports of the window's vaults, which “Import file” alone reads. */
  readonly vaults: readonly string[];
  /** Conversations that were left out because they are encrypted end to end. */
  readonly encrypted: number;
  /** Conversations that were left out because the user has removed them here. */
  readonly keptOut: number;
  /** It is an account's own export, whose memories and projects were left out. */
  readonly fromAccount: boolean;
  readonly findings: readonly { readonly label: string; readonly count: number }[];
}

/** Without an id of the export's own, title and time name a conversation, also when it has grown; else its words do. */
function identityOf({ id, title, created, messages }: ImportedConversation): string {
  const known = created ? [title, created] : messages.map(({ role, content }) => [role, content]);
  return id || sha256Hex(JSON.stringify(known)).slice(0, 32);
}

export const importedIdOf = (conversation: ImportedConversation): string =>
  `${conversation.tool}:${identityOf(conversation)}`.slice(0, 256);

/** What an earlier import brought of a conversation that is known by its words, and that has gone on since. */
function listShorter(
  { tool, id, title, created, messages }: ImportedConversation,
  history: Pick<History, "get">,
): string[] {
  if (id || created) return [];
  const hash = createHash("sha256").update("[");
  const ids = messages.slice(0, -1).map(({ role, content }, at) => {
    hash.update(`${at > 0 ? "," : ""}${JSON.stringify([role, content])}`);
    return `${tool}:${hash.copy().update("]").digest("hex").slice(0, 32)}`;
  });
  return ids.filter((shorter, at) => {
    const stored = history.get(shorter);
    // Another one may begin with the same greeting, and one that went on here has more than this.
    return stored?.summary.title === title && stored.messages.length === at + 1;
  });
}

export async function importHistory({
  path,
  vendor: wanted,
  history,
  present = new Set(),
  now = Date.now,
}: {
  path: string;
  vendor?: ExportSource | undefined;
  history: Pick<History, "get" | "importConversation" | "indexNew" | "isKeptOut" | "removeEach">;
  /** The ids of conversations that this computer has in the window's vault, which lies elsewhere. */
  present?: ReadonlySet<unknown>;
  now?: () => number;
}): Promise<ImportReport> {
  const secrets = createPseudonyms("secrets");
  const yieldIfDue = createYielder();
  let vendor: string | undefined;
  let conversations = 0;
  let written = 0;
  let totalMessages = 0;
  const leftOut: LeftOut = { tooLarge: [], unreadable: [], html: [] };
  const vaults: string[] = [];
  let encrypted = 0;
  let keptOut = 0;
  let fromAccount = false;

  function take(conversation: ImportedConversation): void {
    const { tool, title, created, updated } = conversation;
    if (conversation.messages.length === 0) return;
    // One's own export holds the conversations of several.
    vendor = vendor === undefined || vendor === tool ? tool : "AI";
    conversations++;
    const id = importedIdOf(conversation);
    const { historyId } = conversation;
    const places = historyId ? [historyId, ACCOUNT_COPY_PREFIX + historyId] : [];
    // It lies here under another name, since it was exported from this computer or its account. One with end-to-end encryption
    // lies here empty.
    const isHere = (place: string) =>
      present.has(place) || (place !== id && Boolean(history.get(place)?.messages.length));
    if (places.some(isHere)) return;
    // Each export holds everything anew.
    if ([id, ...places].some(history.isKeptOut)) {
      keptOut++;
      return;
    }
    const messages = conversation.messages.map(({ id, role, content, timestamp, _privacy, _rewritten }) => ({
      id,
      role,
      content: secrets.hide(withRewrite(content, _rewritten)),
      timestamp: isoTime(timestamp),
      // What was said in private is recalled for no question.
      ...(_privacy && { searchable: false }),
    }));
    // A title that is the cut beginning of a question can hold half a secret, which nothing would recognise.
    const isCut =
      title && title.length >= OPENING_LENGTH && conversation.messages[0]?.content.startsWith(title);
    const named = title && !isCut ? secrets.hide(title) : messages[0]?.content.slice(0, TITLE_LENGTH);
    const added = history.importConversation(
      {
        id,
        tool,
        title: (named || "Untitled conversation").slice(0, 200),
        timestamp: timeOf(updated) ?? timeOf(created) ?? now(),
        source: "local",
        localModel: conversation.messages.findLast(isFromHere)?.model,
      },
      messages,
    );
    history.removeEach(listShorter(conversation, history));
    if (added === 0) return;
    written++;
    totalMessages += added;
  }

  for await (const { name, value, markdown } of documentsAt(path, leftOut)) {
    if (markdown) {
      if (!wanted || wanted === "markdown") take(readMarkdown(String(value), name));
      continue;
    }
    encrypted += listEncrypted(value).length;
    fromAccount ||= isAccountExport(value);
    const { vaultId, bundles } = asRecord(value);
    if (vaultId && Array.isArray(bundles)) vaults.push(`${name}.json`);
    for (const conversation of readExport(value, { vendor: wanted, branches: "last" })?.conversations ?? []) {
      take(conversation);
      // The daemon imports too, and answers others meanwhile.
      await yieldIfDue();
    }
  }
  const { tooLarge, html } = leftOut;
  if (!vendor && html.length > 0) throw new Error(HTML_ACTIVITY);
  const unreadable = [...leftOut.unreadable, ...new Set(html)];
  if (!vendor && tooLarge.length > 0)
    throw new Error(`${tooLarge[0]} is too large: a file of this kind can have up to 500 MB.`);
  if (!vendor && encrypted > 0)
    throw new Error(
      "The conversations in this export are end-to-end encrypted. The web app's page Import history opens them with their passphrase.",
    );
  if (!vendor && vaults.length > 0)
    throw new Error(
      `${vaults[0]} holds a vault of Corvane Desktop. “Import file” on its Memory page reads it.`,
    );
  if (!vendor && unreadable.length > 0)
    throw new Error(`${unreadable[0]} can't be read: it is damaged, or protected by a password.`);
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
    tooLarge,
    unreadable,
    vaults,
    encrypted,
    keptOut,
    fromAccount,
    findings: labels.map((label) => ({
      label,
      count: secrets.found.filter((finding) => finding.label === label).length,
    })),
  };
}
