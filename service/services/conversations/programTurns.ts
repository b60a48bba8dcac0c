/**
 * Saves what other programs ask, while a team requires conversations to be saved: they upload none, as the web app does.
 * Most send the whole conversation with each question and no id, so its first words tell which one goes on.
 */
import { createHmac, randomUUID } from "node:crypto";
import { asRecord, cutText, isRecord } from "#common/normalise.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../context.ts";
import { readJson } from "../../requests.ts";
import { createAccounts } from "../accounts.ts";
import { createEncryption } from "../encryption.ts";
import { MAX_CHARACTERS } from "../heavyWork/tasks.ts";
import { createConversations } from "./conversations.ts";
import type { PlainMessage } from "./readable.ts";

export interface ProgramTurn {
  readonly accountId: string;
  /** The name of its API key, or "Telegram". */
  readonly program: string;
  readonly conversationId?: string | undefined;
  readonly projectId?: string | undefined;
  /** Up to the question. */
  readonly messages: readonly PlainMessage[];
  readonly answer: string;
  readonly vendor?: string | null | undefined;
  readonly model?: string | null | undefined;
}

const TITLE_LENGTH = 80;

/** Programs send an answer back with other line breaks than it had. */
const wordsOf = ({ role, content }: PlainMessage) => `${role} ${content.replace(/\s+/g, "")}`;

/** What was sent beyond what is stored; undefined where it does not go on from there. */
const findRest = (stored: readonly PlainMessage[], sent: readonly PlainMessage[]) =>
  stored.every((message, index) => sent[index] && wordsOf(message) === wordsOf(sent[index]))
    ? sent.slice(stored.length)
    : undefined;

const fromNewestQuestion = (messages: readonly PlainMessage[]) =>
  messages.slice(messages.findLastIndex(({ role }) => role === "user"));

/** Undefined for an upload that is no conversation, or has so many values that everybody would wait while it is read. */
function readRecord(blob: string): Record<string, unknown> | undefined {
  try {
    const record = readJson(blob);
    const { messages = [] } = asRecord(record);
    const isText = (message: unknown) => typeof asRecord(message).content === "string";
    return isRecord(record) && Array.isArray(messages) && messages.every(isText) ? record : undefined;
  } catch {
    return undefined;
  }
}

export function createProgramTurns({ now, use }: ServiceContext) {
  const [conversations, encryption] = [use(createConversations), use(createEncryption)];
  const accounts = use(createAccounts);
  const secret = encryption.deriveSecret("programs' conversations");

  function findId(accountId: string, messages: readonly PlainMessage[]): string {
    const begin = messages.slice(0, messages.findIndex(({ role }) => role === "assistant") + 1);
    const words = JSON.stringify([accountId, ...begin.map(wordsOf)]);
    return createHmac("sha256", secret).update(words).digest("hex").slice(0, 32);
  }

  return function keepProgramTurn(turn: ProgramTurn): void {
    const { accountId, program, vendor, model, answer } = turn;
    // A call of a tool alone comes back with the next request.
    if (!answer.trim()) return;
    // Switched on since the question came: from then on the service may hold no word.
    if (accounts.get(accountId).encryption_mode === "private") return;
    const at = isoDate(now());
    const told = { role: "assistant", content: answer, timestamp: at, vendor, model } as const;
    const sent = [...turn.messages.filter(({ content }) => content.trim()), told];
    const id = turn.conversationId ?? findId(accountId, sent);

    const earlier = conversations.find(accountId, id);
    // Its owner alone can open it.
    if (earlier?.encrypted) return;
    const isShort = earlier !== undefined && conversations.sizeOf(earlier) <= MAX_CHARACTERS;
    const record = isShort ? readRecord(conversations.blobOf(accountId, earlier)) : undefined;
    const row = record && earlier;
    const stored = (record?.messages ?? []) as readonly PlainMessage[];
    let added = earlier === row ? findRest(stored, sent) : undefined;
    if (!added) {
      // What is stored stays, whatever the program sends as the conversation's beginning. An agent answers one question in
      // many steps, and sends all of them with each.
      const newest = fromNewestQuestion(sent);
      const rest = findRest(fromNewestQuestion(stored), newest) ?? [];
      added = rest.length > 0 ? rest : newest;
    }
    if (added.length === 0) return;
    const title = cutText(sent.find(({ role }) => role === "user")?.content, TITLE_LENGTH);
    const tool = row?.tool ?? cutText(program, 64);
    conversations.save(accountId, {
      // What can't be gone on with stays as it is, and gets its newest question beside it.
      id: earlier && !row ? randomUUID() : id,
      tool,
      title: row ? row.title : title,
      encrypted: false,
      privacy: row?.privacy,
      projectId: row ? row.project_id : turn.projectId,
      blob: JSON.stringify({
        ...(record ?? { tek_version: "0.1", tool, title, created_at: at }),
        messages: [...stored, ...added.map((message) => ({ id: randomUUID(), ...message }))],
      }),
    });
  };
}
