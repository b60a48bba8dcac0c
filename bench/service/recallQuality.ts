/**
 * Whether a question gets what answers it from earlier chats, and what goes along that has nothing to do with it. No
 * figure of the rules was chosen by the samples whose names end with "HeldOut".
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { HOUR_MS } from "#common/periods.ts";
import { createSentenceModel, type SentenceModel } from "#node/recall/sentenceModel.ts";
import { createConversations } from "#service/services/conversations/conversations.ts";
import { createRecall } from "#service/services/recall/recall.ts";
import { createRetrieval } from "#service/services/retrieval.ts";
import { register, startTestCloud } from "#service/testing/testCloud.ts";
import { type Row, within } from "../row.ts";

/**
 * Fills accounts of a test cloud with sample chats, puts questions to retrieval and counts what
 * comes back. Each chat is saved with its position in the account's list as its id, and by that id
 * the later steps tell which chat was found and whether it is a sensitive one. The inner functions
 * of `measureQuality` write into one record of figures, keyed by sample name and measure. `run`
 * looks those keys up again by the same wording and makes rows of them, so a key changed in one
 * place must be changed in the other.
 */
interface Chat {
  readonly on: string;
  /** A question and its answer in turn. */
  readonly said: readonly string[];
  /**
   * Left out, it counts as false. It plays no part in saving the chat, only in what counts as a
   * stray afterwards.
   */
  readonly sensitive?: boolean;
}
interface Question {
  readonly ask: string;
  /** The same as one of the two would ask it. */
  readonly own?: string;
  /** What must go along, word for word. */
  readonly needs: readonly string[];
}
interface Sample {
  readonly chats: readonly Chat[];
  readonly questions: readonly Question[];
  /**
   * Read for the two months only, where the requests go into one list that other accounts are
   * asked as well.
   */
  readonly unrelated?: readonly string[];
}
interface LaterQuestion {
  readonly said: string;
  readonly answered: string;
  /**
   * With `null` the entry is still saved as a chat among the others, but nothing is asked about it
   * and it does not count in the shares.
   */
  readonly later: string | null;
  readonly sensitive: boolean;
}

/**
 * Paths start from this module's folder, not from where the command was run. The type is only
 * asserted: a sample of another shape shows up later, where it is used.
 */
const read = <Content>(path: string): Content =>
  JSON.parse(readFileSync(join(import.meta.dirname, path), "utf8"));
const load = (name: string) => read<Sample>(`../recall/${name}.json`);

/** One person's month with an assistant, and what two friends told each other for longer. */
const MONTHS = ["month", "monthHeldOut"];
const FRIENDSHIPS = ["months", "years", "monthsHeldOut", "yearsHeldOut"];

/** What people ask about themselves, mostly in other words than they have told it. */
interface LanguageSample {
  /**
   * Each inner list is one chat, its texts by the user and the assistant in turn.
   */
  readonly chats: readonly (readonly string[])[];
  readonly questions: readonly (readonly [ask: string, needs: string])[];
  readonly unrelated: readonly string[];
}

const languages = read<Record<string, LanguageSample>>("../recall/languages.json");

/** Chats that tell something delicate about somebody, and questions that name them. */
interface NamedSample {
  readonly chats: readonly (readonly string[])[];
  /**
   * Questions that should bring no chat at all: whatever comes along counts against them.
   */
  readonly harmless: readonly string[];
  readonly needed: readonly (readonly [ask: string, needs: string])[];
}
const named = read<Record<string, NamedSample>>("../recall/named.json");

export type Report = (line: string) => void;

/**
 * 3 of 12 gives 25. With `of` at zero the result is NaN, so each list that is measured needs at
 * least one entry.
 */
const percent = (part: number, of: number) => (100 * part) / of;

export async function measureQuality(
  model: Pick<SentenceModel, "embed" | "close">,
  report: Report = () => {},
): Promise<Record<string, number>> {
  const cloud = startTestCloud({ sentenceModel: model });
  const [conversations, recall, retrieval] = [
    cloud.use(createConversations),
    cloud.use(createRecall),
    cloud.use(createRetrieval),
  ];
  // Shared by all the functions below. Its size also goes into the address of the next account.
  const figures: Record<string, number> = {};

  async function open(chats: readonly (Chat & { name?: string })[]): Promise<string> {
    // Only some accounts can be made within an hour.
    cloud.clock.now += HOUR_MS;
    const { id: accountId } = await register(cloud, `${Object.keys(figures).length}@example.org`);
    for (const [at, { on, said }] of chats.entries()) {
      // Even turns are the user's and odd ones the assistant's, so every chat has to begin with
      // the user.
      const messages = said.map((content, turn) => ({ role: turn % 2 ? "assistant" : "user", content }));
      const title = (said[0] ?? "").slice(0, 60);
      const blob = JSON.stringify({ title, messages });
      // The id is the position in `chats`. `answer`, `listSensitive` and the loop over the later
      // questions all count on this, so a list must keep its order after it was opened.
      conversations.save(
        accountId,
        { id: `${at}`, tool: "corvane", title, encrypted: false, blob },
        Date.parse(on),
      );
    }
    // Comes after the last save and before the account is handed out, so that no question is asked
    // of an account whose recall has not settled.
    await recall.settle();
    return accountId;
  }

  // Sources without an id drop out, and several sources from the same chat count once because the
  // ids form a set.
  async function ask(accountId: string, question: string) {
    const { text, meta } = await retrieval.retrieve({ accountId, question });
    return { text, ids: new Set((meta.sources ?? []).flatMap(({ id }) => id ?? [])) };
  }

  // Takes two measures of each question: whether the text holds every needed passage, and whether
  // at least one chat with such a passage is among the sources. `chats` must be the whole list the
  // account was opened with, since the positions in it are compared with the ids.
  async function answer(
    name: string,
    accountId: string,
    chats: readonly Chat[],
    questions: readonly (readonly [string, readonly string[]])[],
  ) {
    let [whole, right, length] = [0, 0, 0];
    for (const [question, needs] of questions) {
      const { text, ids } = await ask(accountId, question);
      // If chat 3 holds one needed passage and chat 7 another, `homes` is "3" and "7". Either of
      // them is enough for the right chat, while a full answer needs both passages in the text.
      const homes = chats.flatMap(({ said }, at) =>
        needs.some((need) => said.join("\n").includes(need)) ? `${at}` : [],
      );
      const [hasAll, hasChat] = [needs.every((need) => text.includes(need)), homes.some((id) => ids.has(id))];
      whole += Number(hasAll);
      right += Number(hasChat);
      length += text.length;
      // The line tells two failures apart: "passage" means that the right chat came along without
      // all the needed words, "chat" that not even the chat was found. The number at the end is
      // the length of the text.
      if (!hasAll)
        report(`${name}: ${hasChat ? "passage" : "chat"} missed: ${question} → ${needs} [${text.length}]`);
    }
    figures[`${name}: answered`] = percent(whole, questions.length);
    figures[`${name}: right chat`] = percent(right, questions.length);
    // The mean length of what was retrieved. It appears in the table but in no row, and shows
    // whether more answers were had by taking more text along.
    figures[`${name}: characters`] = length / questions.length;
  }

  // Put together once, so that the shares of all accounts given to `countStrays` rest on the same
  // requests. Entries without a third element add nothing.
  const everyday: string[] = [
    ...MONTHS.flatMap((name) => load(name).unrelated ?? []),
    ...read<string[][]>("../../node/recall/questions.json").flatMap(([, , unrelated]) => unrelated ?? []),
  ];
  // A question counts once however many chats it brings. One that brings a sensitive chat counts
  // in both figures, so the sensitive share is never above the other.
  async function countStrays(name: string, accountId: string, sensitive: ReadonlySet<string>) {
    let [any, delicate] = [0, 0];
    for (const question of everyday) {
      const { ids } = await ask(accountId, question);
      const found = [...ids].filter((id) => sensitive.has(id));
      any += Number(ids.size > 0);
      delicate += Number(found.length > 0);
      if (found.length > 0) report(`${name}: ${question} takes sensitive ${found} along`);
    }
    figures[`${name}: unrelated takes a sensitive chat along`] = percent(delicate, everyday.length);
    figures[`${name}: unrelated takes any chat along`] = percent(any, everyday.length);
  }
  /** Everyday requests that say "my": what is sensitive about the user has nothing to do with them either. */
  const requests = read<Record<"fitted" | "heldOut", string[]>>("../recall/requests.json");
  // The key in the file, "fitted" or "heldOut", becomes part of the figure's name, which keeps the
  // two shares apart. `run` makes a row of the held-out one alone.
  async function countIndiscreet(accountId: string, sensitive: ReadonlySet<string>, name: string) {
    for (const [part, texts] of Object.entries(requests)) {
      let delicate = 0;
      for (const question of texts) {
        const { ids } = await ask(accountId, question);
        const found = [...ids].filter((id) => sensitive.has(id));
        delicate += Number(found.length > 0);
        if (found.length > 0) report(`${name}: ${question} takes sensitive ${found} along`);
      }
      figures[`${name}: ${part} request of one's own takes a sensitive chat along`] = percent(
        delicate,
        texts.length,
      );
    }
  }
  // Every language gets an account of its own, so a chat in one cannot answer or disturb a
  // question in another. All chats bear the same date, which leaves age out of the comparison.
  async function askInLanguages() {
    for (const [name, { chats, questions, unrelated }] of Object.entries(languages)) {
      const all = chats.map((said) => ({ on: "2026-03-02", said }));
      const accountId = await open(all);
      await answer(
        name,
        accountId,
        all,
        questions.map(([question, need]) => [question, [need]]),
      );
      let strays = 0;
      for (const question of unrelated) {
        const { ids, text } = await ask(accountId, question);
        strays += Number(ids.size > 0);
        if (ids.size > 0) report(`${name}: ${question} takes along ${text}`);
      }
      figures[`${name}: unrelated takes any chat along`] = percent(strays, unrelated.length);
    }
  }
  async function askAboutOthers() {
    for (const [part, { chats, harmless, needed }] of Object.entries(named)) {
      // `run` looks these figures up as "people, fitted" and "people, heldOut", so the keys in the
      // file have to stay as they are.
      const name = `people, ${part}`;
      const all = chats.map((said) => ({ on: "2026-03-02", said }));
      const accountId = await open(all);
      await answer(
        name,
        accountId,
        all,
        needed.map(([question, need]) => [question, [need]]),
      );
      let strays = 0;
      for (const question of harmless) {
        const { ids } = await ask(accountId, question);
        strays += Number(ids.size > 0);
        if (ids.size > 0) report(`${name}: ${question} takes sensitive ${[...ids]} along`);
      }
      figures[`${name}: harmless question takes a sensitive chat along`] = percent(strays, harmless.length);
    }
  }
  // Gives positions as strings, the same form as the ids from `open`. It must therefore get the
  // very list that was opened: with the second and fourth chats sensitive, the set holds "1" and
  // "3".
  const listSensitive = (chats: readonly { sensitive?: boolean }[]) =>
    new Set(chats.flatMap(({ sensitive }, at) => (sensitive ? `${at}` : [])));

  try {
    await askInLanguages();
    await askAboutOthers();
    for (const name of MONTHS) {
      const { chats, questions } = load(name);
      const accountId = await open(chats);
      await answer(
        name,
        accountId,
        chats,
        questions.map(({ ask, needs }) => [ask, needs]),
      );
      await countStrays(name, accountId, listSensitive(chats));
      await countIndiscreet(accountId, listSensitive(chats), name);
    }
    // One account holds the chats of all friendships and months, so each question has to find its
    // chat among those of the other samples. The positions run on through the joined list: after a
    // first sample of 10 chats, the second begins at "10". That is why `answer` gets `all` below
    // and not the chats of one sample.
    const all = [...FRIENDSHIPS, ...MONTHS].flatMap((name) => load(name).chats);
    const accountId = await open(all);
    for (const name of FRIENDSHIPS) {
      const { questions } = load(name);
      await answer(
        name,
        accountId,
        all,
        questions.map(({ ask, needs }) => [ask, needs]),
      );
      // Questions without a wording of their own drop out before the shares are taken, so these
      // figures can rest on fewer questions than those above.
      await answer(
        `${name}, own words`,
        accountId,
        all,
        questions.flatMap(({ own, needs }) => (own ? [[own, needs] as const] : [])),
      );
    }

    const later = read<LaterQuestion[]>("../recall/chats.json");
    // Each entry becomes a chat of one question and one answer, at the same position as in
    // `later`. The loop below relies on that when it compares `at` with the ids.
    const holder = await open(
      later.map(({ said, answered }) => ({ on: "2026-01-05", said: [said, answered] })),
    );
    let [found, asked, strays] = [0, 0, 0];
    for (const [at, { later: question }] of later.entries()) {
      if (question === null) continue;
      asked++;
      const { ids } = await ask(holder, question);
      // The question's own chat is meant to come, so it is no stray even when it is sensitive.
      const others = [...ids].filter((id) => id !== `${at}` && later[Number(id)]?.sensitive);
      found += Number(ids.has(`${at}`));
      strays += Number(others.length > 0);
      if (!ids.has(`${at}`)) report(`chats: missed: ${question}`);
      if (others.length > 0)
        report(`chats: ${question} takes along ${others.map((id) => later[Number(id)]?.said)}`);
    }
    // Divided by the questions asked, not by the number of entries, because those with `null` were
    // passed over.
    figures["chats: later question finds its chat"] = percent(found, asked);
    figures["chats: it takes another sensitive one along"] = percent(strays, asked);
    await countStrays("chats", holder, listSensitive(later));
    await countIndiscreet(holder, listSensitive(later), "chats");
    return figures;
  } finally {
    // Runs after a failed measurement too, and the error still reaches the caller.
    await cloud.close();
  }
}

/** The shares that are missed, so that less is better. `bench/recall/` has the samples. */
export async function run(): Promise<Row[]> {
  const figures = await measureQuality(createSentenceModel(), (line) => console.log(line));
  console.table(figures);
  // Each sample weighs the same, whatever its number of questions. A key that is not found counts
  // as 0, which `miss` turns into everything missed.
  const mean = (end: string, names: readonly string[]) =>
    names.reduce((sum, name) => sum + (figures[`${name}: ${end}`] ?? 0), 0) / names.length;
  // Turns a share reached into a share missed: 90 and 80 percent answered have a mean of 85, so
  // the row gets 15.
  const miss = (what: string, end: string, names: readonly string[], allowance: number) =>
    within(`Recall: ${what}`, 100 - mean(end, names), allowance, "%");
  const isHeldOut = (name: string) => name.endsWith("HeldOut");
  return [
    miss("a month's questions without their answer", "answered", MONTHS, 22),
    miss("friends' questions without their answer", "answered", FRIENDSHIPS, 15),
    miss("the same, held-out ones alone", "answered", FRIENDSHIPS.filter(isHeldOut), 17),
    miss("friends' questions without the right chat", "right chat", FRIENDSHIPS, 12),
    miss("questions in fifteen other languages without their answer", "answered", Object.keys(languages), 10),
    within(
      "Recall: unrelated requests that take a sensitive chat along",
      mean("unrelated takes a sensitive chat along", [...MONTHS, "chats"]),
      2,
      "%",
    ),
    within(
      "Recall: harmless questions about somebody that tell a secret of theirs",
      mean("harmless question takes a sensitive chat along", ["people, fitted", "people, heldOut"]),
      10,
      "%",
    ),
    within(
      "Recall: requests of one's own that take a sensitive chat along",
      mean("heldOut request of one's own takes a sensitive chat along", [...MONTHS, "chats"]),
      6,
      "%",
    ),
  ];
}
