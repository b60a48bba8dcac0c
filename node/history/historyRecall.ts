/**
 * Chooses what a computer's own history says about a question, for its chats and agents. The index follows the history's
 * tables by itself, also when the command-line tool writes them.
 */
import { cutBeforeSecret, recutTitle } from "#common/redaction/cutBeforeSecret.ts";
import { hideNamedElsewhere } from "#common/redaction/namedElsewhere.ts";
import { isoDate } from "../commands.ts";
import { type Database, emptyLog, mergeSearchIndex, migrate } from "../database.ts";
import { createBackgroundIndexing } from "../recall/backgroundIndexing.ts";
import type { Passage } from "../recall/choosePassages.ts";
import { renewWordsByNewRules } from "../recall/entryRules.ts";
import { readProgramQuestion } from "../recall/factKinds.ts";
import { createPassageIndex } from "../recall/passageIndex.ts";
import { joinPassages, leaveOutKnown, splitPassages, takeLatest, withTitle } from "../recall/passages.ts";
import {
  DELETE_BY_ROW,
  EMPTY_PASSAGES,
  passageTables,
  RENEW_LONGEST,
  RENEW_VECTORS,
  RENEW_WORDS,
} from "../recall/passageTables.ts";
import { listTurns, quoteInForce, type SaidTurn, wasFiltered } from "../recall/retiredFacts.ts";
import { SENSITIVE } from "../recall/sensitiveMatters.ts";
import type { SentenceModel } from "../recall/sentenceModel.ts";
import { createYielder } from "../yielder.ts";
import { type Conversation, type ConversationSummary, UNTITLED } from "./conversation.ts";
import type { History } from "./history.ts";
import { SELECT_OTHERS } from "./owners.ts";
import { IS_LISTED } from "./repeatedImports.ts";

export interface HistoryQuestion {
  readonly question: string;
  /** The open chat has been about a meal before. */
  readonly goesOnAboutFood?: boolean | undefined;
  /** Conversations of other projects stay out. */
  readonly projectId?: string | undefined;
  /** What the model gets anyway, such as the open conversation. */
  readonly known?: readonly string[];
  readonly except?: readonly string[];
  /** Only those whose ids begin so. */
  readonly prefix?: string;
  readonly characters?: number;
  /** A model on this computer gets it. To all others, nothing goes of what such a model has answered. */
  readonly staysHere?: boolean;
}

export interface Finding extends ConversationSummary {
  /** What it says about the question. */
  readonly passage: string;
  /** When its first message was written, where that is known: what it calls "tomorrow" may count from there. */
  readonly begunAt: number | undefined;
}

const GROUP = "history";
const USUAL_CHARACTERS = 6_000;
/** Of one conversation in a list for the user. */
const LISTED_CHARACTERS = 1_200;
/** So many times more are searched where some may not leave. */
const SPARE = 5;
/** A question's end says what is asked when a long text stands before it. */
const QUESTION_LENGTH = 4_000;
/** The window gives up on the daemon after a few seconds. */
const SEARCH_PATIENCE_MS = 1_000;

const ANNOUNCE = `INSERT INTO passage_texts (text_group, id, owner, time)
  SELECT '${GROUP}', id, '', timestamp FROM conversations`;

/** A removed conversation's passages leave the disk behind the answers, as its messages do. */
const TRIGGERS = `
  CREATE TRIGGER messages_recalled AFTER INSERT ON messages BEGIN
    DELETE FROM passage_texts WHERE text_group = '${GROUP}' AND id = new.conversation;
    ${ANNOUNCE} WHERE id = new.conversation;
  END;
  CREATE TRIGGER conversations_recalled AFTER DELETE ON conversations BEGIN
    UPDATE passage_texts SET waits_for = 'words' WHERE text_group = '${GROUP}' AND id = old.id;
  END`;

export function createHistoryRecall({
  db,
  history,
  model,
  log,
  leavesIndexing = false,
  isRetired = () => false,
  isSensitive = () => false,
  isNever = () => false,
}: {
  db: Database;
  history: Pick<History, "getRecallable">;
  model: Pick<SentenceModel, "embed" | "close">;
  log: (line: string) => void;
  /** True beside a daemon, which gives the texts their vectors. */
  leavesIndexing?: boolean;
  /** Whether a turn states what the user has withdrawn, corrected or deleted. */
  isRetired?: (turn: SaidTurn) => boolean;
  /** Whether a conversation is known as one that goes along only with a question that is clearly about it. */
  isSensitive?: (id: string) => boolean;
  /** Whether a text is about what is never to be remembered. */
  isNever?: (text: string) => boolean;
}) {
  migrate(db, "history-recall", [
    `${passageTables()}; ${TRIGGERS}`,
    ANNOUNCE,
    `${EMPTY_PASSAGES}; ${ANNOUNCE}`,
    RENEW_VECTORS,
    RENEW_VECTORS,
    RENEW_VECTORS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    RENEW_WORDS,
    DELETE_BY_ROW,
    RENEW_WORDS,
    RENEW_LONGEST,
  ]);
  // This history is not encrypted, so neither are its vectors.
  const plain = (_: string, bytes: Buffer) => bytes;
  const index = createPassageIndex({ db, model, secret: "", encrypt: plain, decrypt: plain });
  const indexing = createBackgroundIndexing({
    index,
    log,
    isOpen: () => db.open && !leavesIndexing,
    read({ id }) {
      const found = history.getRecallable(id);
      if (!found) return undefined;
      const { messages, summary } = found;
      const passages = splitPassages(takeLatest(messages).map(({ content }) => content));
      return { time: summary.timestamp, passages: withTitle(summary.title, passages) };
    },
    async onDropped() {
      await mergeSearchIndex(db, "passage_terms", createYielder());
      emptyLog(db);
    },
  });
  indexing.start();
  if (!leavesIndexing)
    renewWordsByNewRules(db).then(indexing.start, (failure) =>
      log(`Some texts are still found by earlier rules: ${failure}`),
    );

  const elsewhere = db
    .prepare<[string | null, string], string>(
      "SELECT id FROM conversations WHERE (project_id NOT NULL AND project_id IS NOT ?) OR instr(id, ?) <> 1",
    )
    .pluck();
  /** Chats that go on for days bear the time of their last message. */
  const writtenIn = db
    .prepare<[number, string], string>(
      `SELECT id FROM conversations WHERE timestamp >= ?
       AND (SELECT timestamp FROM messages WHERE conversation = conversations.id ORDER BY key LIMIT 1) < ?`,
    )
    .pluck();
  const selectLocal = db.prepare<[], string>("SELECT id FROM local_conversations").pluck();
  const selectRepeated = db
    .prepare<[], string>(`SELECT id FROM conversations WHERE NOT ${IS_LISTED}`)
    .pluck();
  const selectOthers = db.prepare<[], string>(SELECT_OTHERS).pluck();
  const listHeldBack = (staysHere: boolean) => [
    ...selectRepeated.all(),
    ...selectOthers.all(),
    ...(staysHere ? [] : selectLocal.all()),
  ];

  const originOf = (found: Conversation | undefined) => ({
    conversationId: found?.summary.id ?? "",
    begunAt: Date.parse(found?.messages[0]?.timestamp ?? "") || null,
    projectId: found?.summary.projectId,
  });

  /** For a conversation's turns. */
  const createRetiredTest = (found: Conversation | undefined) => {
    const origin = originOf(found);
    return ({ question, answer }: SaidTurn) => isRetired({ question, answer, ...origin });
  };

  const isTitleRetired = ({ id, title, projectId, begunAt }: Omit<Finding, "passage">) =>
    isRetired({ question: title, answer: "", conversationId: id, projectId, begunAt });

  function quote(passages: readonly Passage[], characters: number, known: readonly string[] = []): Finding[] {
    const summaries = new Map<string, Omit<Finding, "passage">>();
    const read = (id: string) => {
      const found = history.getRecallable(id);
      if (found) summaries.set(id, { ...found.summary, begunAt: originOf(found).begunAt ?? undefined });
      const inForce = quoteInForce(listTurns(takeLatest(found?.messages ?? [])), createRetiredTest(found));
      return leaveOutKnown(inForce, known);
    };
    return joinPassages(passages, read, characters).flatMap(({ id, text }) => {
      const summary = summaries.get(id);
      if (!summary || isNever(`${summary.title}\n${text}`)) return [];
      const { title } = summary;
      const isHidden =
        passages.some((passage) => passage.id === id && passage.hidesTitle) || isTitleRetired(summary);
      return { ...summary, title: isHidden ? UNTITLED : title, passage: text };
    });
  }

  const tellTitle = (title: string, messages: Conversation["messages"]) =>
    recutTitle(title, messages.find(({ role }) => role === "user")?.content) || UNTITLED;

  /** For what leaves: without the secrets that only another message of the conversation gives away. */
  function hideNamed(finding: Finding): Finding {
    const messages = history.getRecallable(finding.id)?.messages ?? [];
    const whole = messages.map(({ content }) => content).join("\n");
    const title = tellTitle(finding.title, messages);
    return { ...finding, title, passage: hideNamedElsewhere(finding.passage, whole) };
  }

  const findBearing = (question: string, except: ReadonlySet<string>, goesOnAboutFood = false) =>
    index.choose({
      groups: [GROUP],
      text: question.slice(-QUESTION_LENGTH),
      goesOnAboutFood,
      now: Date.now(),
      listWrittenIn: ({ from, to }) => new Set(writtenIn.all(from, isoDate(to))),
      originOf: ({ id }) => (isSensitive(id) ? "sensitive" : "said"),
      except,
    });

  return {
    /** What may go to a model with the question: nothing where nothing bears on it. */
    async choose(asked: HistoryQuestion): Promise<Finding[]> {
      await indexing.enterWords();
      const { question, projectId = null, prefix = "", except = [], staysHere = false } = asked;
      const passages = await findBearing(
        question,
        new Set([...except, ...elsewhere.all(projectId, prefix), ...listHeldBack(staysHere)]),
        asked.goesOnAboutFood,
      );
      return quote(passages, asked.characters ?? USUAL_CHARACTERS, asked.known).map(hideNamed);
    },
    /**
     * For a search: the closest conversations, however far they are. What is sensitive leaves only where the query is clearly
     * about it, and allergies and medicines always do there.
     */
    async search(
      query: string,
      limit: number,
      { staysHere = true }: Pick<HistoryQuestion, "staysHere"> = {},
    ): Promise<Finding[]> {
      await indexing.enterWords();
      const except = new Set(listHeldBack(staysHere));
      const bearing = staysHere ? [] : await findBearing(readProgramQuestion(query), except);
      const found = await index.find({
        ...{ groups: [GROUP], text: query, except, patienceMs: SEARCH_PATIENCE_MS },
        limit: staysHere ? limit : SPARE * limit,
      });
      const findTellable = (passage: Passage): Passage | undefined => {
        if (staysHere || (passage.sensitivity < SENSITIVE && !isSensitive(passage.id))) return passage;
        const clear = bearing.filter(({ id }) => id === passage.id);
        return clear.find(({ at }) => at === passage.at) ?? clear[0];
      };
      const tellable = found.flatMap((passage) => findTellable(passage) ?? []).slice(0, limit);
      const isListed = (id: string) => tellable.some((passage) => passage.id === id);
      // Many a later question about an allergy is more like this one than the chat that told of it.
      const missed = bearing.filter(({ id, hasOwnRoom }) => hasOwnRoom && !isListed(id));
      const findings = [
        ...tellable.flatMap((passage) => quote([passage], LISTED_CHARACTERS)),
        ...quote(missed, USUAL_CHARACTERS),
      ];
      return staysHere ? findings : findings.map(hideNamed);
    },
    /** The beginning of a conversation that its user has picked, without what no longer holds. */
    readInForce(
      found: Conversation,
      characters: number,
    ): Pick<Finding, "title" | "begunAt"> & { text: string } {
      const isGone = createRetiredTest(found);
      let text = "";
      for (const turn of listTurns(found.messages)) {
        const { question, answer } = turn;
        if (text.length > characters) break;
        if (wasFiltered(turn) || isGone(turn) || isNever(`${question}\n${answer}`)) continue;
        if (question) text += `user: ${question}\n`;
        if (answer) text += `assistant: ${answer}`;
      }
      const { title } = found.summary;
      const begunAt = originOf(found).begunAt ?? undefined;
      const isHidden = isTitleRetired({ ...found.summary, begunAt }) || isNever(title);
      return {
        title: isHidden ? UNTITLED : tellTitle(title, found.messages),
        text: cutBeforeSecret(text.trimEnd(), characters),
        begunAt,
      };
    },
    /** After messages came in from elsewhere, or another program has entered them. */
    followHistory(): void {
      // What was loaded here knows nothing of what the daemon has entered since. The next question loads it anew.
      if (leavesIndexing) index.close();
      else indexing.start();
    },
    settle: indexing.settle,
    prepare: () => index.prepare([GROUP]),
    close() {
      indexing.close();
      index.close();
      model.close();
    },
  };
}
export type HistoryRecall = ReturnType<typeof createHistoryRecall>;
