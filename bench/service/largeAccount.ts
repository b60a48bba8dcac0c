/** The history and memory of a large account: 10,000 conversations and 5,000 memories beside 100 of each. */
import { createConversations } from "#service/services/conversations/conversations.ts";
import { createCalls } from "#service/services/ledger/calls.ts";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { createRetrieval } from "#service/services/retrieval.ts";
import { register, startTestCloud, type TestAccount } from "#service/testing/testCloud.ts";
import { compare, type Row, within } from "../row.ts";

/**
 * The comparisons below take this many rounds, except the search through all messages, where one
 * pass over 10,000 ids is already at least 50 requests.
 */
const ROUNDS = 41;

/** A few words are in most texts and most words in few, as in a language. */
const wordsOf = (seed: number, count: number) =>
  Array.from(
    { length: count },
    (_, at) => `word${Math.floor(20_000 ** Math.abs(Math.sin(seed * 977 + at * at)))}`,
  ).join(" ");

/**
 * Seeds are the loop's own indexes, so the small account holds the same texts as the first 100
 * conversations and 100 memories of the large one. Each call starts a cloud of its own, which the
 * caller has to close.
 */
async function fillAccount(conversationCount: number, memoryCount: number) {
  const cloud = startTestCloud();
  const account = await register(cloud, "ada@example.org");
  const [conversations, assertions] = [cloud.use(createConversations), cloud.use(createAssertions)];
  // All rows go into one transaction instead of a commit for each. `transaction` only wraps the
  // function; the call at the end runs it.
  cloud.db.transaction(() => {
    for (let at = 0; at < conversationCount; at++) {
      const blob = JSON.stringify({ messages: [{ role: "user", content: wordsOf(at, 300) }] });
      // Exactly one title says Timber, as long as there are more than seven conversations. With
      // fewer, the search for it would find nothing and `get` would throw.
      const title = `${at === 7 ? "Timber" : "Notes"} on ${wordsOf(at, 4)}`;
      conversations.save(account.id, { tool: "claude", title, encrypted: false, blob }, at);
    }
    for (let at = 0; at < memoryCount; at++) assertions.remember(account.id, { content: wordsOf(at, 12) });
  })();

  async function get(path: string) {
    const { status, text } = await account.get(path);
    // An empty answer is quick and would pass for a good time, so it has to fail here.
    if (status !== 200 || !text.includes('"id"')) throw new Error(`${path} found nothing: ${text}`);
  }
  return { cloud, account, get };
}

/** All messages, as the history page asks for them: in groups, and again for what was not done in time. */
async function askInGroups(account: TestAccount, path: string, ids: readonly string[], more: object) {
  // `splice` empties the list it works on, hence the copy: the same `ids` serve every round. Ids
  // in `rest` go to the back of the queue, and the loop ends once none are left.
  for (let waiting = [...ids]; waiting.length > 0; ) {
    const { status, body } = await account.post(path, { ids: waiting.splice(0, 200), ...more });
    if (status !== 200) throw new Error(`${path} answered ${status}.`);
    waiting.push(...body.rest);
  }
}

/** A tool that asks for its user books as many calls in half a year. */
function bookCalls({ cloud, account }: Awaited<ReturnType<typeof fillAccount>>, count: number): void {
  const calls = cloud.use(createCalls);
  const usage = { inputTokens: 5, outputTokens: 7, costUsd: 0.01, latencyMs: 900 } as const;
  const asked = { purpose: "program", vendor: "openai", modelId: "gpt", keySource: "own" } as const;
  cloud.db.transaction(() => {
    for (let at = 0; at < count; at++) calls.book({ accountId: account.id, ...asked, ...usage, at });
  })();
}

export async function run(): Promise<Row[]> {
  const [large, small] = [await fillAccount(10_000, 5_000), await fillAccount(100, 100)];
  const { cloud, account } = large;
  // Both sides ask for the same path, so the amount of stored data is what differs.
  const bySize = (what: string, path: string) =>
    compare(
      `${what}, large account / 100`,
      3,
      () => large.get(path),
      () => small.get(path),
      ROUNDS,
    );
  // A word depends on its seed and position alone. These ten are therefore the first ten of
  // conversation 3 and of memory 3, and the question has something to find.
  const question = `word1 word2 ${wordsOf(3, 10)}`;
  try {
    // The other side does nothing. Only `ours` is read from this result, and the rows below hold
    // it against 50.
    const retrieval = await compare(
      "Memory: choose what a turn draws on, large account / 50 ms",
      1,
      () => cloud.use(createRetrieval).retrieve({ accountId: account.id, question }),
      () => {},
      ROUNDS,
    );
    const ids = cloud
      .use(createConversations)
      .listAll(account.id)
      .map(({ id }) => id);
    const searched = await compare(
      "History: a word in all messages, searched by the service / all messages sent",
      1,
      () =>
        askInGroups(account, "/v1/sync/conversations/find", ids, { text: "word19999", match: "contains" }),
      () => askInGroups(account, "/v1/sync/conversations/read", ids, {}),
      3,
    );
    // Each `await` ends before the next begins, so no measurement slows another.
    const rows = [
      await bySize("History: a page", "/v1/sync/search?limit=50"),
      await bySize("History: a rare word in titles", "/v1/sync/search?q=timber"),
      await bySize("History: a common word in titles", "/v1/sync/search?q=notes"),
      await bySize("Memory: a page", "/v1/tesk/memory?status=active&expiry=active"),
      await bySize("Memory: a search", "/v1/tesk/memory?status=active&q=word"),
      within(retrieval.what, retrieval.ours, 50),
      searched,
    ];
    // Booked only now, so that the measurements above run without these calls while the deletion
    // has to deal with them. The deletion comes last because nothing can be asked of the account
    // afterwards.
    bookCalls(large, 100_000);
    const started = performance.now();
    await account.delete("/v1/auth/me", { confirm: "DELETE" });
    const answered = performance.now() - started;
    return [...rows, within("Account: the deletion of a large one is confirmed / 6 s", answered, 6_000)];
  } finally {
    await Promise.all([large.cloud.close(), small.cloud.close()]);
  }
}
