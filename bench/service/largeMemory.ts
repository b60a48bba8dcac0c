/** What a turn draws on, and the search by meaning, with 10,000 conversations and 5,000 memories. */
import { monitorEventLoopDelay } from "node:perf_hooks";
import { createSentenceModel } from "#node/recall/sentenceModel.ts";
import { createConversations } from "#service/services/conversations/conversations.ts";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { createRecall } from "#service/services/recall/recall.ts";
import { createRetrieval } from "#service/services/retrieval.ts";
import { register, startTestCloud } from "#service/testing/testCloud.ts";
import { type Row, within } from "../row.ts";
import { madeUpVector, prose } from "./prose.ts";

/**
 * These make 80,000 messages. At 27 ms for each message and memory, real vectors would take about
 * 38 minutes.
 */
const [CONVERSATIONS, MESSAGES, MEMORIES] = [10_000, 8, 5_000];
const QUESTIONS = 60;

/** Real vectors for the questions; those of the texts, 27 ms each, are made up. */
function createModel() {
  // `isUrgent` alone decides: a call without it gets a made-up vector and never reaches the model.
  const model = createSentenceModel();
  return {
    embed: async (text: string, options?: { isUrgent?: boolean }) =>
      options?.isUrgent ? model.embed(text, options) : madeUpVector(),
    close: model.close,
  };
}

/**
 * Of 60 times it takes index 57, the third longest, so two outliers don't count. An empty list
 * gives NaN.
 */
const ninetyFifth = (times: readonly number[]) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)] ?? Number.NaN;

export async function run(): Promise<Row[]> {
  const cloud = startTestCloud({ sentenceModel: createModel() });
  const { id: accountId } = await register(cloud, "ada@example.org");
  const [conversations, assertions] = [cloud.use(createConversations), cloud.use(createAssertions)];
  const [recall, retrieval] = [cloud.use(createRecall), cloud.use(createRetrieval)];
  // It records nothing until it is enabled.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  // Questions go one after the other, so none waits for another, and each is written before its
  // clock starts.
  async function measure(ask: (question: string) => Promise<unknown>): Promise<number[]> {
    const times: number[] = [];
    for (let at = 0; at < QUESTIONS; at++) {
      const question = prose(12);
      const started = performance.now();
      await ask(question);
      times.push(performance.now() - started);
    }
    return times;
  }
  try {
    for (let at = 0; at < CONVERSATIONS; at++) {
      const messages = Array.from({ length: MESSAGES }, (_, turn) => ({
        role: turn % 2 ? "assistant" : "user",
        content: prose(25),
      }));
      const blob = JSON.stringify({ messages });
      conversations.save(accountId, { tool: "claude", title: prose(4), encrypted: false, blob }, at);
    }
    for (let at = 0; at < MEMORIES; at++) assertions.remember(accountId, { content: prose(12) });
    // As after an update: every text waits for its words.
    cloud.db.exec("INSERT INTO passage_terms (passage_terms) VALUES ('delete-all')");
    // The insert above stores no row: it is the FTS5 command that empties the index. This update
    // has no condition and marks every text, since emptying alone would leave them out of the
    // index without a sign that they are due.
    cloud.db.exec("UPDATE passage_texts SET waits_for = 'words'");
    // Enabled around `settle` alone, so that neither filling the account nor answering questions
    // counts as a pause.
    delay.enable();
    await recall.settle();
    delay.disable();

    // Timed by itself and only printed, so it adds no row and stays out of the questions' times.
    const started = performance.now();
    await recall.prepare(accountId);
    console.log(`recall: prepared in ${Math.round(performance.now() - started)} ms`);
    // The times of this first pass are dropped, which keeps what only early calls cost out of
    // `turns`.
    await measure((question) => retrieval.retrieve({ accountId, question }));
    const turns = await measure((question) => retrieval.retrieve({ accountId, question }));
    const searches = await measure((query) =>
      recall.search({ accountId, query, kinds: ["conversation"], limit: 30 }),
    );
    // The histogram counts in nanoseconds, so a `max` of 12,000,000 becomes 12 ms.
    return [
      within("Recall: choose what a turn draws on, 95 %", ninetyFifth(turns), 50),
      within("Recall: search by meaning, 95 %", ninetyFifth(searches), 100),
      within("Recall: longest pause while texts are indexed", delay.max / 1e6, 50),
    ];
  } finally {
    await cloud.close();
  }
}
