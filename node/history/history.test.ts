/*
 * Runs the history against real databases: one from `openTestHistory`, or two connections to one
 * folder where a second program matters. The cases go from another program's writes over the
 * search to what a model may recall and what each account sees. They write through `append`,
 * `replace` or `importConversation` and compare what the reading methods give back. In the last
 * group the account followed at the moment decides the result, so the order of the `followAccount`
 * calls is part of each case.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { openDatabase } from "../database.ts";
import { noteUse } from "../errors.ts";
import { createHistory } from "./history.ts";
import { SELECT_OTHERS } from "./owners.ts";
import { openTestHistory } from "./testing/testHistory.ts";

test("tells what another program has captured, and nothing of its own", () => {
  // Comes before `followOthers`, whose interval would else run on the real clock.
  vi.useFakeTimers();
  const folder = mkdtempSync(join(tmpdir(), "history-"));
  // Two connections stand for two programs: SQLite's `data_version` changes for a connection when
  // another one has committed, and not for its own writes.
  const [own, others] = [openDatabase(folder), openDatabase(folder)];
  onTestFinished(() => {
    vi.useRealTimers();
    for (const db of [own, others]) db.close();
    rmSync(folder, { recursive: true });
  });
  const [history, captured] = [createHistory(own), createHistory(others)];
  const say = (to: typeof history) =>
    to.append({ id: "a", tool: "chat", title: "", timestamp: 1, source: "capture" }, [
      { role: "user", content: "quokka" },
    ]);
  const onWritten = vi.fn();
  const stop = history.followOthers(onWritten);
  say(history);
  vi.advanceTimersByTime(10_000);
  expect(onWritten).not.toHaveBeenCalled();
  say(captured);
  vi.advanceTimersByTime(10_000);
  // Ten seconds are five looks at the version. The first finds it changed and keeps the new one,
  // so the next four tell nothing.
  expect(onWritten).toHaveBeenCalledOnce();
  stop();
  say(captured);
  vi.advanceTimersByTime(10_000);
  expect(onWritten).toHaveBeenCalledOnce();
});

test("two programs that write at the same moment fail neither what is replaced nor what is noted", () => {
  const folder = mkdtempSync(join(tmpdir(), "history-"));
  const [own, others] = [openDatabase(folder), openDatabase(folder)];
  onTestFinished(() => {
    for (const db of [own, others]) db.close();
    rmSync(folder, { recursive: true });
  });
  const [history, captured] = [createHistory(own), createHistory(others)];
  // Both connections share one thread. Waiting for the lock would block the very code that has to
  // release it, so the write has to fail at once.
  others.pragma("busy_timeout = 0");
  const head = { id: "a", tool: "chat", title: "", timestamp: 1, source: "local" } as const;
  const question = { role: "user", content: "Which geese?" };
  history.append(head, [question]);
  // `replace` reads this content while it compares the given messages with the stored ones, so the
  // other program's write falls between its reading and its writing. `noteUse` has to keep the
  // failure to itself, or it would come out of the getter and end `replace`.
  const read = vi.fn(() => {
    noteUse(() => captured.append({ ...head, id: "b" }, [question]));
    return question.content;
  });
  history.replace(head, [Object.defineProperty({ ...question }, "content", { get: read }), question]);
  expect(read).toHaveBeenCalled();
  // The first message equals the stored one, so the conversation counts as grown and just the
  // second is added.
  expect(history.get("a")?.messages).toEqual([question, question]);
});

test("words are found however they are typed, and vowel signs belong to theirs, in an index of earlier versions too", async () => {
  const { db, history } = openTestHistory();
  // Split at its signs, दिल्ली would leave the letters द and ल, which the text on lentils has too.
  // Zürich is written here with a separate combining mark.
  const texts = {
    delhi: "दिल्ली में क्या देखें?",
    lentils: "दाल कैसे पकाएँ, और दिन में कितनी लें?",
    istanbul: "İstanbul'da üç gün",
    street: "Welche Straße führt nach Zu\u0308rich?",
    best: "ما هي أفضل طريقة؟",
  };
  for (const [id, content] of Object.entries(texts))
    history.append({ id, tool: "chat", title: id, timestamp: 1, source: "local" }, [
      { role: "user", content },
    ]);
  const find = (query: string) => history.search({ query, limit: 10 }).conversations.map(({ id }) => id);
  const expectAll = () =>
    expect(["दिल्ली", "दाल", "istanbul", "strasse", "Zürich", "افضل"].map((query) => find(query))).toEqual([
      ["delhi"],
      ["lentils"],
      ["istanbul"],
      ["street"],
      ["street"],
      ["best"],
    ]);
  expectAll();

  // Puts the bare text of the messages into the index, as a stand for what an earlier version left
  // there.
  db.exec(
    "DELETE FROM message_index; INSERT INTO message_index (rowid, content) SELECT key, content FROM messages",
  );
  // Shows that the index is really the older kind; without this, the last check could pass though
  // `renewIndex` did nothing.
  expect(find("strasse")).toEqual([]);
  await history.renewIndex();
  expectAll();
});

// The signs of a query don't tell C++ from C#, and its lone letter does not reach "Can", though
// `ca` does. With two words, both have to be met: `list c++` leaves out the question on C#.
test.each([
  ["C++", ["How do I sort a list in C++?", "Is C# like Java?"]],
  ["list c++", ["How do I sort a list in C++?"]],
  ["ca", ["Can carrots be cooked?"]],
  ["carrot cook", ["Can carrots be cooked?"]],
  ["서울 여행", ["서울에서 여행하기"]],
])("%s finds what has the words or begins with them", (query, found) => {
  const { history } = openTestHistory();
  for (const content of [
    "How do I sort a list in C++?",
    "Is C# like Java?",
    "Can carrots be cooked?",
    "서울에서 여행하기",
  ])
    history.append({ id: content, tool: "chat", title: "", timestamp: 1, source: "local" }, [
      { role: "user", content },
    ]);
  expect(history.search({ query, limit: 10 }).conversations.map(({ id }) => id)).toEqual(found);
});

test("words that no message has together are found in a question and its answer", () => {
  const { history } = openTestHistory();
  // The length of the id serves as the time: 5 for `fence` and `foxes`, 15 for `a net for foxes`,
  // which is thus the newest.
  const say = (id: string, ...said: string[]) =>
    history.append(
      { id, tool: "chat", title: "", timestamp: id.length, source: "local" },
      said.map((content) => ({ role: "user", content })),
    );
  say("fence", "What keeps foxes out?", "An electric net of 1.2 metres.");
  say("foxes", "Do foxes swim?", "Yes.");
  const find = (query: string, more: object = {}) => {
    const { conversations, total } = history.search({ query, limit: 1, ...more });
    return [conversations.map(({ id }) => id), total];
  };
  expect(find("foxes net")).toEqual([["fence"], 1]);
  expect(find("foxes net", { tool: "another" })).toEqual([[], 0]);
  say("a net for foxes", "Is there a net against foxes?");
  // Now one message has both words, and `fence`, which has them in two, is no longer counted.
  expect(find("foxes net")).toEqual([["a net for foxes"], 1]);
  // Asks for what follows the one hit. The page stays empty instead of falling back to `fence`,
  // although that is older and has both words.
  expect(find("foxes net", { after: { id: "a net for foxes", timestamp: 15 } })).toEqual([[], 0]);
});

test("an answer behind a private question may name what was hidden there, and no model gets it", () => {
  const { history } = openTestHistory();
  history.append({ id: "account:a", tool: "dw-web", title: "Walrus", timestamp: 1, source: "cloud" }, [
    { role: "user", content: "My walrus is called Ermintrude.", searchable: false },
    { role: "assistant", content: "Good to know.", searchable: false },
    { role: "user", content: "Walrus food?" },
    { role: "assistant", content: "Your walrus Ermintrude eats clams." },
  ]);
  // Two of the four messages are marked. The last one is not, yet it is left out as well, while
  // the question before it stays.
  expect(history.getRecallable("account:a")?.messages).toEqual([{ role: "user", content: "Walrus food?" }]);
  expect(history.get("account:a")?.messages).toHaveLength(4);
});

describe("of two people who use one computer", () => {
  const head = { id: "chat:1", tool: "chat", title: "", timestamp: 1, source: "capture" } as const;
  // Even minutes are the user's and odd ones the answers, so `whole` is two questions, each
  // followed by its answer.
  const say = (minute: number, content: string) => ({
    ...{ role: minute % 2 ? "assistant" : "user", content },
    timestamp: `2026-05-01T10:0${minute}:00.000Z`,
  });
  const whole = [say(0, "Which geese?"), say(1, "Greylags."), say(2, "Where?"), say(3, "At the weir.")];

  function start() {
    const { db, history } = openTestHistory();
    // Leaves the account switched: whatever a test does afterwards, it does as this owner. The ids
    // are those that `remove({})` would spare.
    const listHiddenFrom = (owner: string) => {
      history.followAccount(owner);
      return db.prepare(SELECT_OTHERS).pluck().all();
    };
    return { history, listHiddenFrom };
  }

  test("both have what one has captured and the other imports, also where that puts it in order", () => {
    const { history, listHiddenFrom } = start();
    history.followAccount("ines");
    history.append(head, whole.slice(2));
    history.followAccount("rui");
    // The two messages that are new here stand before the two captured ones, but are stored behind
    // them. So `putInOrder` removes the conversation and appends it again, and `append` claims it
    // for the account present, `rui`. `keepThrough` has to carry the sharing over that, or `ines`
    // would lose the chat.
    history.importConversation(head, whole);
    expect(history.get(head.id)?.messages[0]?.content).toBe("Which geese?");
    expect([listHiddenFrom("ines"), listHiddenFrom("rui")]).toEqual([[], []]);
  });

  test("neither finds or clears the other one's chats, unless all are asked for or nobody is signed in", () => {
    const { history } = start();
    const titles = (withOthers?: boolean) => [
      history.list({ limit: 9, withOthers }).conversations.map(({ title }) => title),
      history.search({ query: "geese", limit: 9, withOthers }).conversations.map(({ title }) => title),
      [...history.everything({ withUnlisted: withOthers === true })].map(({ summary }) => summary.title),
    ];
    const add = (title: string) => history.append({ ...head, id: title, title }, whole);
    add("Nobody's");
    for (const name of ["ines", "rui"]) {
      history.followAccount(name);
      add(name);
    }
    // `rui` was followed last, so the chat of `ines` is the one left out. The three ways of
    // reading need not agree on an order, hence the sorting.
    for (const found of titles()) expect(found.sort()).toEqual(["Nobody's", "rui"]);
    for (const found of titles(true)) expect(found).toHaveLength(3);
    expect(history.countOthers()).toBe(1);
    // Takes the chat without an owner and that of `rui`; the one of `ines` has to outlast it.
    expect(history.remove({})).toBe(2);
    history.followAccount(undefined);
    // With nobody signed in, no chat counts as another's, so the remaining one shows.
    for (const found of titles()) expect(found).toEqual(["ines"]);
  });

  test("a chat that began before its user signed in is theirs once it goes on", () => {
    const { history, listHiddenFrom } = start();
    history.append(head, whole.slice(0, 2));
    history.followAccount("ines");
    // `append` claims the conversation at each call, not just when it makes it. This second call
    // is what gives `ines` the chat that had no owner.
    history.append(head, whole.slice(2));
    expect([listHiddenFrom("ines"), listHiddenFrom("rui")]).toEqual([[], [head.id]]);
  });
});
