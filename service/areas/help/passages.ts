/**
 * The help articles cut into passages of plain text, and the ones that answer a question. Words and meaning both count;
 * until the sentence model has read the articles, the words decide alone.
 */
import { setImmediate, setTimeout as wait } from "node:timers/promises";
import { HELP_ARTICLES, type HelpArticle } from "#common/help/articles.ts";
import { formatHelpInline, type HelpBlock, parseHelpMarkdown } from "#common/help/markdown.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import { migrate } from "#node/database.ts";
import { compareVectors } from "#node/recall/vectors.ts";
import { indexTermsOf, isCommonWord, questionTermsOf } from "#node/recall/words.ts";
import type { ServiceContext } from "../../context.ts";
import { createSentences } from "../../services/recall/sentences.ts";
import { createSpelling } from "./spelling.ts";
import { isAction, isStopWord, SYNONYMS, toSubject } from "./subjects.ts";

export interface Passage {
  readonly article: HelpArticle;
  readonly heading: string;
  readonly text: string;
  /** How users ask for what it says. */
  readonly asked: readonly string[];
}

/**
 * What the three ways to fit a question count: to be asked alike, to hold its words, and to mean the same. People
 * rarely use the words of the articles, so the meaning tells most.
 */
const [PHRASE_WEIGHT, TEXT_WEIGHT, MEANING_WEIGHT] = [1, 0.6, 3];
/** What stands in a title is the subject of the whole article, and only partly the passage's. */
const IN_TITLE = 0.6;
/** Of the words that say nothing of the subject: "who" and "how" tell two questions about one thing apart. */
const SMALL_WORDS = 0.1;
const ACTION_WORDS = 0.4;
/** A passage with less in common shares a word by chance. */
const LEAST_FIT = 0.35;
const JUST_SO = 0.8;
/** A question that is this much alike needs no word in common. */
const MUCH_ALIKE = 0.5;
/** The rarity of a word that no passage has: much of the question is then about something else. */
const UNKNOWN_WORD = 4;
/** The model starts within a second. */
const PATIENCE_MS = 1_500;

const plain = (line: string) =>
  formatHelpInline(line)
    .map(({ text }) => text)
    .join("");

/** Of two columns the second explains the first; further ones need their heads. */
function linesOfTable([heads = [], ...rows]: readonly string[][]): string[] {
  const named = (cell: string, at: number) =>
    heads.length > 2
      ? `${heads[at + 1]}${heads[at + 1]?.endsWith("?") ? "" : ":"} ${plain(cell)}`
      : plain(cell);
  return rows.map(([first = "", ...rest]) => `- ${plain(first)}: ${rest.map(named).join("; ")}`);
}

function linesOf(block: Exclude<HelpBlock, { kind: "rule" }>): string[] {
  if (block.kind === "list")
    return block.items.map((item, index) => `${block.numbered ? `${index + 1}.` : "-"} ${plain(item)}`);
  if (block.kind === "table") return linesOfTable(block.rows);
  return [block.kind === "code" ? block.text : plain(block.text)];
}

/** A passage begins at a heading or at a bold question. The closing line of links after the last rule is none. */
export function passagesOf(article: HelpArticle): Passage[] {
  const blocks = parseHelpMarkdown(article.source);
  if (blocks.at(-2)?.kind === "rule") blocks.pop();
  const sections: { heading: string; asked: string[]; texts: string[] }[] = [];
  for (const block of blocks) {
    const isQuestion = block.kind === "paragraph" && /^\*\*[^*]+\?\*\*$/.test(block.text);
    if (block.kind === "heading" || isQuestion)
      sections.push({ heading: plain(block.text), asked: [], texts: [] });
    else if (block.kind === "paragraph" && block.text.startsWith("? "))
      sections.at(-1)?.asked.push(...block.text.slice(2).split(" / "));
    else if (block.kind !== "rule") sections.at(-1)?.texts.push(linesOf(block).join("\n"));
  }
  return sections
    .filter(({ texts }) => texts.length > 0)
    .map(({ texts, ...section }) => ({ article, ...section, text: texts.join("\n\n") }));
}

type Subjects = ReadonlySet<string>;
type Words = ReadonlyMap<string, number>;

const VENDOR_NAMES = new RegExp(`\\b(?:${VENDOR_IDS.join("|")})\\b`, "gi");
/**
 * "Log out" and "turn off" are one word each, "settings" are no form of "set", and "Windows" none of "window".
 * Whoever speaks of one vendor means what holds for any.
 */
const join = (text: string) =>
  text
    .replace(VENDOR_NAMES, "$& vendor")
    .replace(/\bwindows\b/gi, "macos")
    .replace(/\b(log|sign)(?:ged|ging|ned|ning)? (in|out)\b/gi, "$1$2")
    .replace(/\bsettings\b/gi, "preferences")
    .replace(/\b(turn|switch)(?:ed|ing)? (?:it |this |that )?off\b/gi, "disable")
    .replace(/\b(turn|switch)(?:ed|ing)? (?:it |this |that )?on\b/gi, "enable");
const subjectsOf = (text: string): Subjects => new Set(indexTermsOf(join(text)).map(toSubject));
/** Each with how much it tells in general. */
const wordsOf = (text: string): Words => {
  const words = new Map<string, number>();
  for (const [term, telling] of questionTermsOf(join(text))) {
    const subject = toSubject(term);
    const counts = isStopWord(term) ? SMALL_WORDS : isAction(subject) ? ACTION_WORDS : 0.4 + telling;
    words.set(subject, Math.max(words.get(subject) ?? 0, counts));
  }
  return words;
};

const hasSubject = (words: Words) => [...words.values()].some((telling) => telling > SMALL_WORDS);

/** "And on my phone?" and "How do I do that?" mean what was asked before. */
export const goesOn = (question: string): boolean =>
  /^(and|but|what about|how about)\b/i.test(question.trim()) || !hasSubject(wordsOf(question));

interface IndexedPassage {
  readonly passage: Passage;
  readonly phrases: readonly Words[];
  readonly title: Subjects;
  readonly text: Subjects;
  readonly vectors: Int8Array[];
}

function indexPassage(passage: Passage): IndexedPassage {
  const { article, heading, text, asked } = passage;
  return {
    passage,
    phrases: [heading, ...asked].map(wordsOf),
    title: subjectsOf(article.title),
    text: subjectsOf([heading, ...asked, text].join(" ")),
    vectors: [],
  };
}

const MOST_RARITIES = 10_000;

export function createPassageSearch({ db, use, log }: ServiceContext) {
  const sentences = use(createSentences);
  const indexed: IndexedPassage[] = [];
  let indexing: Promise<void> | undefined;

  /** With the first question, an article at a time, so that nobody else has to wait. */
  async function index(): Promise<void> {
    for (const article of HELP_ARTICLES.values()) {
      indexed.push(...passagesOf(article).map(indexPassage));
      await setImmediate();
    }
  }

  migrate(db, "help-vectors", [
    "CREATE TABLE help_vectors (text TEXT PRIMARY KEY, vector BLOB NOT NULL) STRICT, WITHOUT ROWID",
  ]);
  const find = db.prepare<[string], Buffer>("SELECT vector FROM help_vectors WHERE text = ?").pluck();
  const keep = db.prepare("INSERT OR REPLACE INTO help_vectors VALUES (?, ?)");

  /** Until then meaning counts for nobody: what the model has read already would win over what fits. */
  let hasLearnedAll = false;
  /** The vectors of the headings and questions. The first time takes some seconds, in a thread of its own. */
  async function learn(): Promise<void> {
    for (const { passage, vectors } of indexed)
      for (const question of [passage.heading, ...passage.asked]) {
        const known = db.open ? find.get(question) : undefined;
        const vector = known ? new Int8Array(known) : await sentences.embed(question);
        if (!db.open) return;
        if (!vector) continue;
        if (!known) keep.run(question, Buffer.from(vector.buffer));
        vectors.push(vector);
      }
    hasLearnedAll = true;
  }
  let isLearning = false;

  async function embedQuestion(question: string): Promise<Int8Array | undefined> {
    const vector = sentences.embed(question, { isUrgent: true }).catch(() => undefined);
    if (!isLearning) {
      isLearning = true;
      learn().catch((failure) => {
        isLearning = false;
        log(`The help articles are searched by words alone: ${failure}`);
      });
    }
    return Promise.race([vector, wait(PATIENCE_MS, undefined, { ref: false })]);
  }

  const rarities = new Map<string, number>();
  /**
   * A word that is asked for in many places, such as "delete", tells little of one: "project" does.
   */
  function rarityOf(subject: string): number {
    const known = rarities.get(subject);
    if (known !== undefined) return known;
    const holders =
      indexed.filter(({ phrases }) => phrases.some((phrase) => phrase.has(subject))).length ||
      indexed.filter(({ text }) => text.has(subject)).length;
    const rarity = holders === 0 ? UNKNOWN_WORD : Math.log(2 + indexed.length / holders);
    // Strangers ask, too, and may make up words without end.
    if (rarities.size >= MOST_RARITIES) rarities.clear();
    rarities.set(subject, rarity);
    return rarity;
  }
  const sum = (words: Words, counts: (subject: string) => number = () => 1) =>
    [...words].reduce(
      (total, [subject, telling]) => total + counts(subject) * telling * rarityOf(subject),
      0,
    );

  let correctSpelling: ReturnType<typeof createSpelling> | undefined;

  return async (typed: string, limit: number): Promise<Passage[]> => {
    indexing ??= index();
    await indexing;
    correctSpelling ??= createSpelling(
      [
        SYNONYMS,
        ...indexed.map(({ passage }) => [passage.heading, ...passage.asked, passage.text].join(" ")),
      ],
      isCommonWord,
    );
    const question = correctSpelling(typed);
    const embedded = await embedQuestion(question);
    const vector = hasLearnedAll ? embedded : undefined;
    const words = wordsOf(question);
    const all = sum(words);
    const subjects = [...words].flatMap(([word, telling]) => (telling > ACTION_WORDS ? word : []));
    // "What does it know about me?" has small words alone, and must be asked just so.
    const leastAsked = hasSubject(words) ? LEAST_FIT : JUST_SO;
    return indexed
      .map(({ passage, phrases, title, text, vectors }) => {
        const asked = Math.max(
          ...phrases.map(
            (phrase) => (2 * sum(words, (word) => (phrase.has(word) ? 1 : 0))) / (all + sum(phrase)),
          ),
        );
        const held = sum(words, (word) => (text.has(word) ? 1 : title.has(word) ? IN_TITLE : 0)) / all;
        const alike = vector ? Math.max(0, ...vectors.map((other) => compareVectors(vector, 0, other))) : 0;
        return {
          passage,
          isFound:
            alike >= MUCH_ALIKE ||
            ((subjects.length === 0 || subjects.some((word) => text.has(word) || title.has(word))) &&
              (asked >= leastAsked || held >= 2 * leastAsked)),
          score: PHRASE_WEIGHT * asked + TEXT_WEIGHT * held + MEANING_WEIGHT * alike,
        };
      })
      .filter(({ isFound }) => isFound)
      .sort((one, other) => other.score - one.score)
      .slice(0, limit)
      .map(({ passage }) => passage);
  };
}
