/**
 * Finds what the vault's conversations say about a question, by the same rule as the account's recall. The index lies on
 * the disk, so that each conversation is read once and not after every start: keyed hashes of its words, and encrypted
 * vectors. Its conversations stand there under hashes and without their days.
 */
import { createHmac } from "node:crypto";
import { rmSync } from "node:fs";
import type { RetiredFact } from "#common/memory.ts";
import { cutText } from "#common/normalise.ts";
import { LONGEST_SECRET } from "#common/redaction/cutBeforeSecret.ts";
import { type Database, migrate, openOrReplaceDatabase } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import { UNTITLED } from "#node/history/conversation.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { createBackgroundIndexing } from "#node/recall/backgroundIndexing.ts";
import type { Passage } from "#node/recall/choosePassages.ts";
import { renewWordsByNewRules } from "#node/recall/entryRules.ts";
import { createPassageIndex } from "#node/recall/passageIndex.ts";
import {
  describeDays,
  leaveOutKnown,
  pickPassages,
  splitPassages,
  takeLatest,
  withTitle,
} from "#node/recall/passages.ts";
import { DELETE_BY_ROW, passageTables, RENEW_LONGEST, RENEW_WORDS } from "#node/recall/passageTables.ts";
import { createFactFinder, listTurns, quoteInForce, type SaidTurn } from "#node/recall/retiredFacts.ts";
import type { SentenceModel } from "#node/recall/sentenceModel.ts";
import { createNeverTest } from "#node/recall/topics.ts";
import { BOX_NONCE_BYTES, deriveKey, fromHex, randomBytes, seal, toHex, unseal } from "#node/sodium.ts";
import { createYielder } from "#node/yielder.ts";
import { compareBundles, lastModelOf, lastProjectOf } from "../runtime/history/privateConversations.ts";
import { conversationOf, listIdsOf, ownerOf, sessionOf } from "../runtime/history/sharedHistory.ts";
import { CONVERSATION_RECALL_CONTEXT } from "../shared/labels.ts";
import type { TeskConversation } from "../vault/tesk.ts";
import { CONVERSATION_SOURCE_PREFIX, type RetrievalMatch } from "./types.ts";

const GROUP = "vault";
const CHARACTERS = 6_000;
/** A question's end says what is asked when a long text stands before it. */
const QUESTION_LENGTH = 4_000;
/** The longest that the window takes. */
const MAX_TITLE = 240;
const NOTHING = Buffer.alloc(0);

export interface ConversationRecallOptions {
  /** The index's own. */
  readonly folder: string;
  /** Asked only once there is a conversation. */
  readonly deriveSecret: (context: string) => Promise<string>;
  readonly model: Pick<SentenceModel, "embed" | "close">;
  /** What the user has corrected, withdrawn or deleted in the account. */
  readonly listRetired?: () => Promise<readonly RetiredFact[]>;
  readonly log: (line: string) => void;
  /** Whose account is signed in. */
  readonly findOwner?: () => string | undefined;
  /** The address of that account. */
  readonly findAddress?: () => string | undefined;
}

/** The turns of one conversation in their order. Their texts are read when they are needed. */
type Turns = readonly TeskConversation[];

const textOf = (content: unknown): string =>
  (typeof content === "string" ? content : JSON.stringify(content)).toWellFormed();
/** Those that the index has. */
const readMessages = (turns: Turns) =>
  takeLatest(
    turns.flatMap(({ messages }) =>
      messages.map(({ role, content }) => ({ role: `${role}`, content: textOf(content) })),
    ),
  );
const timeOf = (turn: TeskConversation | undefined) => Date.parse(turn?.created_at ?? "") || 0;

function groupTurns(bundles: readonly TeskConversation[]): Turns[] {
  const conversations = new Map<string, TeskConversation[]>();
  for (const bundle of bundles) {
    const id = sessionOf(bundle) ? conversationOf(bundle) : `bundle ${bundle.id}`;
    const turns = conversations.get(id);
    if (turns) turns.push(bundle);
    else conversations.set(id, [bundle]);
  }
  for (const turns of conversations.values()) turns.sort(compareBundles);
  return [...conversations.values()].sort(([one], [other]) => timeOf(one) - timeOf(other));
}

/** Whether its latest answer is that of a model on this computer. */
const isAnsweredHere = (turns: Turns) => lastModelOf(turns).provider === "ollama";

/** Tells one state of a conversation from every other without reading its texts. */
const describeState = (turns: Turns): string =>
  JSON.stringify(
    turns.map(({ id, title, created_at, messages }) => [
      ...[id, title, created_at],
      ...messages.map((message) => [message.id, message.timestamp]),
    ]),
  );

/** The conversation as one text, and where each of its passages stands in it. A message's first one begins with who speaks. */
function layOut(messages: ReturnType<typeof readMessages>) {
  const places: { start: number; end: number }[] = [];
  let text = "";
  for (const { role, content } of messages) {
    let start = text === "" ? 0 : text.length + 1;
    text += `${text && "\n"}${role}: `;
    let from = text.length;
    text += content;
    for (const passage of splitPassages([content])) {
      from = Math.max(from, text.indexOf(passage, from));
      places.push({ start: Math.min(start, from), end: from + passage.length });
      from += passage.length;
      start = from;
    }
  }
  return { text, places };
}

const readRetired = (facts: readonly RetiredFact[]) => ({
  facts,
  findStated: createFactFinder(facts),
  isNever: createNeverTest(facts),
});

export function createConversationRecall({
  folder,
  deriveSecret,
  model,
  listRetired = async () => [],
  log,
  findOwner = () => undefined,
  findAddress = () => undefined,
}: ConversationRecallOptions) {
  /** By the ids under which the index knows them. */
  let conversations = new Map<string, Turns>();
  /** Made anew only for another list: an account of years has thousands of them. */
  let retired = readRetired([]);
  /** On the disk stands which conversation is newer, and not when it was. */
  let order = new Map<string, number>();
  const orderOf = (id: string) => order.get(id) ?? 0;
  let opened: ReturnType<typeof open> | undefined;
  const changes = createKeyedQueue();

  function open(secret: string) {
    const db: Database = openOrReplaceDatabase(folder, log);
    migrate(db, "conversation-recall", [
      passageTables(),
      RENEW_WORDS,
      RENEW_WORDS,
      DELETE_BY_ROW,
      RENEW_WORDS,
      RENEW_LONGEST,
    ]);
    const seed = fromHex(secret);
    const [key, hidden] = [1, 2].map((id) => deriveKey(seed, id, CONVERSATION_RECALL_CONTEXT)) as [
      Buffer,
      Buffer,
    ];
    const index = createPassageIndex({
      db,
      model,
      secret: toHex(hidden),
      encrypt(_, plain) {
        const nonce = randomBytes(BOX_NONCE_BYTES);
        return Buffer.concat([nonce, seal(plain, NOTHING, nonce, key)]);
      },
      decrypt: (_, sealed) =>
        unseal(sealed.subarray(BOX_NONCE_BYTES), NOTHING, sealed.subarray(0, BOX_NONCE_BYTES), key),
    });
    const indexing = createBackgroundIndexing({
      index,
      log,
      // Before the chats have been read, each text would pass for a deleted one.
      isOpen: () => db.open && conversations.size > 0,
      read({ id }) {
        const turns = conversations.get(id);
        if (!turns) return undefined;
        const passages = splitPassages(readMessages(turns).map(({ content }) => content));
        return { time: orderOf(id), passages: withTitle(turns[0]?.title ?? "", passages) };
      },
    });
    renewWordsByNewRules(db).then(indexing.start, (failure) =>
      log(`Some chats are still found by earlier rules: ${failure}`),
    );
    const listIds = db.prepare("SELECT id FROM passage_texts").pluck();
    return { db, index, indexing, listIds, hidden };
  }

  function close(): void {
    opened?.indexing.close();
    opened?.index.close();
    opened?.db.close();
    opened = undefined;
  }

  async function follow(bundles: readonly TeskConversation[]): Promise<void> {
    if (bundles.length === 0) {
      conversations.clear();
      close();
      rmSync(folder, { recursive: true, force: true });
      return;
    }
    opened ??= open(await deriveSecret(CONVERSATION_RECALL_CONTEXT));
    const { index, indexing, listIds, hidden } = opened;
    const yieldIfDue = createYielder();
    const next = new Map<string, Turns>();
    for (const turns of groupTurns(bundles)) {
      next.set(createHmac("sha256", hidden).update(describeState(turns)).digest("hex"), turns);
      await yieldIfDue();
    }
    conversations = next;
    order = new Map([...next.keys()].map((id, at) => [id, at]));
    const known = new Set(listIds.all() as string[]);
    // Those of another key, as on a copied computer, go too.
    for (const id of known) {
      if (!next.has(id)) await index.remove({ group: GROUP, id });
      await yieldIfDue();
    }
    for (const id of next.keys()) {
      if (!known.has(id)) await index.announce({ group: GROUP, id, owner: "", time: orderOf(id) });
      await yieldIfDue();
    }
    indexing.start();
  }

  async function createTests(staysHere: boolean) {
    // To a vendor goes no earlier chat before it is known what must not be told again.
    const facts = await listRetired().catch((failure) => {
      if (!staysHere) throw failure;
      return retired.facts;
    });
    if (facts !== retired.facts) retired = readRetired(facts);
    const { findStated, isNever } = retired;
    return {
      isNever,
      isRetired: (turn: SaidTurn) => findStated(turn).length > 0,
    };
  }

  /** What stands side by side is one excerpt, with the text around it: a secret may reach over its ends. */
  function quote(
    found: readonly Passage[],
    { isRetired, isNever }: Awaited<ReturnType<typeof createTests>>,
    known: readonly string[],
  ): RetrievalMatch[] {
    const read = (id: string) => {
      const turns = conversations.get(id) ?? [];
      const origin = { begunAt: timeOf(turns[0]), projectId: lastProjectOf(turns) };
      const inForce = quoteInForce(listTurns(readMessages(turns)), ({ question, answer }) =>
        isRetired({ question, answer, ...origin }),
      );
      return leaveOutKnown(inForce, known);
    };
    return pickPassages(found, read, CHARACTERS).flatMap(({ id, chosen }) => {
      const turns = conversations.get(id) ?? [];
      const { text, places } = layOut(readMessages(turns));
      const [first] = turns;
      const [begunAt, saidAt] = [timeOf(first), timeOf(turns.at(-1))];
      const runs = chosen.filter((at, index) => chosen[index - 1] !== at - 1);
      const isUntitled = found.some((one) => one.id === id && one.hidesTitle);
      return runs.flatMap((at, index): RetrievalMatch[] => {
        const last = chosen.filter((one) => one < (runs[index + 1] ?? Number.POSITIVE_INFINITY)).at(-1) ?? at;
        const [start, end] = [places[at]?.start, places[last]?.end];
        if (!first || start === undefined || end === undefined) return [];
        if (isNever(`${first.title ?? ""}\n${text.slice(start, end)}`)) return [];
        return [
          {
            sourceId: `${CONVERSATION_SOURCE_PREFIX}${first.id}`,
            sourceTitle: isUntitled ? UNTITLED : cutText(first.title ?? first.id, MAX_TITLE),
            chunkIndex: at,
            text: text.slice(start, end),
            score: found.find((one) => one.id === id)?.fit ?? 0,
            before: text.slice(Math.max(0, start - LONGEST_SECRET), start),
            after: text.slice(end, end + LONGEST_SECRET),
            saidOn: saidAt > 0 ? describeDays(saidAt, begunAt) : cutText(first.created_at, 10) || undefined,
          },
        ];
      });
    });
  }

  /**
   * What was said in other projects or with another account, and what a model on this computer has answered: that goes to no
   * vendor unasked.
   */
  function listLeftOut(projectId: string | null | undefined, staysHere: boolean): Set<string> {
    const ids = new Set<string>();
    const present = findOwner();
    const own = listIdsOf(findAddress(), [...conversations.values()].flat());
    for (const [id, turns] of conversations) {
      const owner = turns.map(ownerOf).findLast(Boolean);
      const isOthers = present && owner && owner !== present && !own.has(owner);
      const project = lastProjectOf(turns);
      const isElsewhere = projectId !== undefined && project && project !== projectId;
      if (isOthers || isElsewhere || (!staysHere && isAnsweredHere(turns))) ids.add(id);
    }
    return ids;
  }

  async function choose(
    question: string,
    known: readonly string[],
    projectId: string | null | undefined,
    staysHere: boolean,
    goesOnAboutFood: boolean,
  ): Promise<RetrievalMatch[]> {
    if (!opened) return [];
    const { index, indexing } = opened;
    await indexing.enterWords();
    const [found, tests] = await Promise.all([
      index.choose({
        groups: [GROUP],
        text: question.slice(-QUESTION_LENGTH),
        goesOnAboutFood,
        now: Date.now(),
        listWrittenIn: ({ from, to }) => {
          const isOfDays = (turn: TeskConversation) => timeOf(turn) >= from && timeOf(turn) < to;
          return new Set([...conversations].flatMap(([id, turns]) => (turns.some(isOfDays) ? id : [])));
        },
        originOf: () => "said",
        except: listLeftOut(projectId, staysHere),
      }),
      createTests(staysHere),
    ]);
    return quote(found, tests, known);
  }

  return {
    /** Takes over what the vault holds now. The texts are read behind the answers, the newest first. */
    follow: (bundles: readonly TeskConversation[]): Promise<void> =>
      changes.run("follow", () => follow(bundles)),

    /**
     * What may go to a model with the question. `known` is what goes along anyway, such as the open chat. With a project, or
     * null for none, what was said in another one stays out. A damaged index is no reason to leave a question without its
     * answer.
     */
    choose: (
      question: string,
      known: readonly string[] = [],
      projectId?: string | null,
      staysHere = false,
      goesOnAboutFood = false,
    ): Promise<RetrievalMatch[]> =>
      choose(question, known, projectId, staysHere, goesOnAboutFood).catch((failure) => {
        log(`Earlier chats could not be searched: ${messageOf(failure)}`);
        return [];
      }),

    /** Loads what the first question needs. */
    prepare: async (): Promise<void> => opened?.index.prepare([GROUP]),
    /** Resolves when everything is indexed. */
    settle: async (): Promise<void> => opened?.indexing.settle(),
    close() {
      close();
      model.close();
    },
  };
}
export type ConversationRecall = ReturnType<typeof createConversationRecall>;
