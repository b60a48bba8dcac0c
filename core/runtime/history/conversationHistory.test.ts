import { expect, test } from "vitest";
import { createProjectWorkspaceProvider } from "../projectWorkspace.ts";
import { createTestClient } from "../testing/testClient.ts";
import { createConversationHistoryProvider } from "./conversationHistory.ts";
import { conversationsOf, createSearch } from "./privateConversations.ts";

const many = (count: number, item: object = {}) => Array.from({ length: count }, () => item);

test("a page of history is bounded, and its total is the daemon's", async () => {
  // The title is a number and so gives way to the default, while -1 is a finite timestamp and is
  // kept as it is.
  const { client } = createTestClient({
    LIST_CONVERSATIONS: { conversations: many(150, { title: 5, timestamp: -1 }), stats: { total: 150 } },
    SEARCH_CONVERSATIONS: { conversations: many(150) },
  });
  const history = createConversationHistoryProvider(client);
  const { conversations, total } = await history.list({});
  expect([conversations.length, total]).toEqual([100, 150]);
  expect(conversations[0]).toEqual({
    id: "",
    tool: "unknown",
    title: "Untitled conversation",
    timestamp: -1,
    source: "local",
    scope: "private",
    tier: "draft",
    excerpt: "",
    messageCount: 0,
  });
  // This reply has no stats, so the total falls back to the length of the page after its cut from
  // 150 to 100. The entries have no timestamp either and get the present time, which is why the
  // next check allows five seconds.
  const found = await history.search({ query: "x" });
  expect(found.total).toBe(100);
  expect(Math.abs(Date.now() - (found.conversations[0]?.timestamp ?? 0))).toBeLessThan(5_000);
});

// Exactly 500 messages are still whole. The mark has to come from the reply's own length, because
// after the cut both cases hold 500.
test.each([
  [500, false],
  [600, true],
])("of %i messages at most 500 come, and a cut is told", async (count, truncated) => {
  const { client } = createTestClient({
    GET_CONVERSATION: { conversation: { messages: many(count, { content: "x" }) } },
  });
  const { conversation } = await createConversationHistoryProvider(client).get({ id: "a" });
  expect(conversation.messages).toHaveLength(500);
  expect(conversation.messages[0]).toEqual({ role: "unknown", content: "x" });
  expect(conversation.truncated).toBe(truncated);
});

test("projects and previews get their defaults, lists are cut before empty entries go", async () => {
  // 31 entries with the empty one in front. The cut leaves that one and 19 names, and then the
  // empty one goes, so 19 remain; with the steps swapped there would be 20.
  const vendors = ["", ...many(30).map((_, at) => `v${at}`)];
  const { client } = createTestClient({
    LIST_PROJECTS: { projects: many(120, { preferredVendors: vendors }), source: "local", stale: "true" },
    PREVIEW_PROJECT_CONTEXT: { items: [{ timestamp: -5 }], source: "cache", stale: true },
    CREATE_PROJECT: { id: 7, synced: 1 },
  });
  const workspace = createProjectWorkspaceProvider(client);
  const { projects, source, stale } = await workspace.list();
  // The expected values differ from the reply on purpose: "local" gives way to "cloud" here, and
  // the text "true" does not count as the boolean.
  expect([projects.length, source, stale]).toEqual([100, "cloud", false]);
  expect(projects[0]).toMatchObject({ title: "Untitled project", active: false });
  expect(projects[0]?.preferredVendors).toHaveLength(19);
  expect(await workspace.preview({ id: "a" })).toMatchObject({
    project: { id: "", title: "Untitled project" },
    items: [{ title: "Untitled conversation", tool: "unknown", timestamp: 0, included: false }],
    source: "cache",
    stale: true,
  });
  // A numeric id and a 1 for synced are not converted: the id becomes empty and synced becomes
  // false.
  expect(await workspace.create({ title: "x" })).toEqual({ id: "", synced: false });
});

test("a private conversation says so when one of its messages is cut", async () => {
  // One single message, so the mark can only come from its length and not from the number of
  // messages.
  const messages = [{ role: "assistant", content: "x".repeat(1_500_000) }];
  const history = createConversationHistoryProvider(createTestClient({}).client, {
    checkRemovable: async () => undefined,
    remove: async () => 0,
    privateConversations: async () => [{ id: "private:s", messages }] as never,
    listShared: async () => new Set(),
  });
  expect((await history.get({ id: "private:s" })).conversation.truncated).toBe(true);
});

test.each([
  [["mistral", "ollama"], "m1"],
  [["ollama", "mistral"], undefined],
])(
  "a private conversation that %j have answered names the last one if it is on this computer",
  async (providers, localModel) => {
    // Each provider answers one turn, a day after the one before, with its position in the model's
    // id. In the first case ollama answers last, as m1; in the second it answered first, and
    // mistral's later answer leaves no local model to name.
    const turns = providers.map((provider, at) => ({
      created_at: `2027-01-0${at + 1}T10:00:00.000Z`,
      messages: [
        { role: "user", content: "What does Mara earn?" },
        { role: "assistant", content: "Much.", model: { id: `m${at}`, provider } },
      ],
    }));
    const history = createConversationHistoryProvider(createTestClient({}).client, {
      checkRemovable: async () => undefined,
      remove: async () => 0,
      privateConversations: async () => conversationsOf(turns as never, () => "private:s"),
      listShared: async () => new Set(),
    });
    expect((await history.get({ id: "private:s" })).conversation.localModel).toBe(localModel);
  },
);

// The matcher is called directly, without a provider, on conversations that have only a title and
// one message.
test("a search for C++ finds no private conversation that only has a C within its words", () => {
  const find = (query: string) =>
    ["How do I sort in C++?", "Can carrots be cooked?"].filter((content) =>
      createSearch(query)({ title: "", messages: [{ role: "user", content }] } as never),
    );
  expect(find("C++")).toEqual(["How do I sort in C++?"]);
  // A query of plain letters does match a part of a word, here the beginning of "Can" and
  // "carrots", so the strictness above is due to the signs in the query.
  expect(find("ca")).toEqual(["Can carrots be cooked?"]);
});

test("an imported conversation of the window's own kind is not taken for one that devices share", async () => {
  const [said, imported] = ["corvane-desktop:said", "corvane-desktop:imported"];
  // Both have the same tool and the same prefix in their id, so nothing but the list of shared ids
  // can tell them apart.
  const conversations = [said, imported].map((id) => ({ id, tool: "corvane-desktop", messages: [] }));
  const { client } = createTestClient({
    LIST_CONVERSATIONS: { conversations },
    GET_CONVERSATION: { conversation: conversations[1] },
  });
  const history = createConversationHistoryProvider(client, {
    checkRemovable: async () => undefined,
    remove: async () => 0,
    privateConversations: async () => [],
    listShared: async () => new Set([said]),
  });
  const sharedIds = (await history.list({})).conversations.filter(({ shared }) => shared).map(({ id }) => id);
  expect(sharedIds).toEqual([said]);
  // A conversation that is not shared lacks the field altogether; it is not set to false.
  expect((await history.get({ id: imported })).conversation.shared).toBeUndefined();
});
