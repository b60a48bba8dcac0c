/*
 * Runs the account's history against real databases in throwaway folders, with the account service
 * and the sync loop replaced by stubs. Most tests let `startHistory` catch the step that
 * `createAccountHistory` registers, then call its `run` and `forget` by hand in place of the loop.
 * What came of it is read back from the same database: the copies, the stored pull state and the
 * model noted for a chat. The test of a local model's takeover goes to `createCopies` directly, as
 * no sync is needed there.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { ACCOUNT_COPY_PREFIX } from "#common/desktopChats.ts";
import { type Database, openDatabase } from "#node/database.ts";
import { createHistory, type History } from "#node/history/history.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import type { SyncStep } from "../accountSync.ts";
import { createDocuments } from "../documents.ts";
import { createAccountHistory } from "./accountHistory.ts";
import { createCopies } from "./copies.ts";
import { createOutbox } from "./outbox.ts";
import { readPullState } from "./pullState.ts";

/**
 * Vitest calls these hooks in reverse order, so a database whose closing is registered later is
 * shut before its folder goes.
 */
function openFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "account-history-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** The history with the step that it adds to the account's sync. */
function startHistory(db: Database, history: History) {
  // `addStep` is called while `createAccountHistory` runs, so the step is set by the time of the
  // return. The compiler cannot see that assignment, hence the cast there.
  let step: SyncStep | undefined;
  // Starts no pass, so the tests alone decide when the step runs, and can count how often another
  // pass was asked for.
  const runNow = vi.fn(async () => {});
  // The same object is handed out at each call of `settings()`, so a test switches "Local only" by
  // changing the field.
  const settings = { localPrivateMode: false };
  const accountHistory = createAccountHistory({
    ...{ db, history, documents: createDocuments(db) },
    privacy: { settings: () => settings, onChange: () => {} },
    projects: { isOwn: () => false },
    choicesSync: { sync: async () => {} },
    accountSync: { addStep: (added: SyncStep) => (step = added), runNow, isReachable: () => true },
  } as unknown as Parameters<typeof createAccountHistory>[0]);
  return { accountHistory, runNow, settings, step: step as unknown as SyncStep };
}

test("a sign-out removes the account's conversations although a hook writes at that moment", () => {
  const folder = openFolder();
  const [db, hook] = [openDatabase(folder), openDatabase(folder)];
  onTestFinished(() => {
    for (const each of [hook, db]) each.close();
  });
  // Without a timeout the second connection fails at once on a locked database. Waiting would
  // block this very thread, which holds the lock.
  hook.exec("PRAGMA busy_timeout = 0; CREATE TABLE captured (text TEXT)");
  const history = createHistory(db);
  const head = {
    id: `${ACCOUNT_COPY_PREFIX}a`,
    tool: "web",
    title: "",
    timestamp: 1,
    source: "cloud",
  } as const;
  history.append(head, [{ role: "user", content: "Twelve geese" }]);
  // `forget` returns early when there is neither a pull state nor anything pending, so the copy
  // needs this state to be found.
  createDocuments(db).set("account-history", { cursor: 1, isEndToEnd: false, isManualOnly: false });

  const { step } = startHistory(db, {
    ...history,
    // `forget` calls this inside its immediate transaction, between reading the ids and removing
    // them. The write lock is already taken there, so the insert throws and the removal goes
    // through.
    listIds(prefix: string) {
      const ids = history.listIds(prefix);
      try {
        hook.exec("INSERT INTO captured VALUES ('A prompt')");
      } catch {
        // The hook's program waits until the database is free.
      }
      return ids;
    },
  });
  step.forget();
  expect(history.get(head.id)).toBeUndefined();
});

test("while a long history comes, others have their turn: a sign-out leaves none of it, and a removed chat stays away", async () => {
  const db = openDatabase(openFolder());
  onTestFinished(() => void db.close());
  const history = createHistory(db);
  const { accountHistory, step } = startHistory(db, history);
  // About 34,000 characters for each conversation, so that writing 50 of them takes long enough
  // for the pull to give way in between.
  const messages = Array.from({ length: 20 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: `Goose ${at} `.repeat(200),
  }));
  const conversations = Array.from({ length: 50 }, (_, at) => ({
    ...{ id: `c${at}`, tool: "dw-web", title: "Geese" },
    blob: JSON.stringify({ messages }),
  }));
  const hasMore = () => readPullState(createDocuments(db))?.hasMore;
  const countCopies = () => history.listIds(ACCOUNT_COPY_PREFIX).length;
  /** Answers in the middle of the account's first page. */
  async function beginPull(signal: AbortSignal) {
    const ask = async (path: string) =>
      path === "GET /v1/sync/delta" ? { conversations, removed: [], cursor: 50 } : {};
    const pulled = step.run({ ask, signal, isManualOnly: false } as unknown as Parameters<
      typeof step.run
    >[0]);
    // Lets the pull go on until its first batch of five is written.
    while (countCopies() === 0) await setImmediate();
    expect(countCopies()).toBeLessThan(50);
    // The state is stored before the first copy, with `hasMore` still true, so that a sign-out at
    // this point knows there is something to drop.
    expect(hasMore()).toBe(true);
    // Wrapped in an object, since an async function that returned the promise itself would wait
    // for the whole pull.
    return { pulled };
  }

  const session = new AbortController();
  const { pulled } = await beginPull(session.signal);
  session.abort();
  step.forget();
  // The pull checks the signal after each batch, before it writes the next. Otherwise it would put
  // copies back after the sign-out.
  await expect(pulled).rejects.toThrow();
  expect(countCopies()).toBe(0);

  const next = await beginPull(new AbortController().signal);
  // c49 lies in the last batch, 45 to 49, which is not written yet. Each batch reads the outbox's
  // removals anew, so it is skipped and 49 copies remain.
  accountHistory.removeFromAccount(`${ACCOUNT_COPY_PREFIX}c49`);
  await next.pulled;
  expect(countCopies()).toBe(49);
  expect(hasMore()).toBe(false);
});

test("a history that takes minutes comes in turns, between which chats of this computer go to the account", async () => {
  const db = openDatabase(openFolder());
  // Fakes the date alone: real timers and promises keep working.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => {
    vi.useRealTimers();
    db.close();
  });
  const { accountHistory, step, runNow, settings } = startHistory(db, createHistory(db));
  const ask = async (_: string, { query }: { query: { since?: number } }) => {
    // One answer takes a minute, longer than the ten seconds of a turn, so each run stores one
    // page and leaves the next to another pass.
    vi.setSystemTime(Date.now() + 60_000);
    const cursor = (query.since ?? 0) + 1;
    return { conversations: [], removed: [], cursor, has_more: cursor < 3 };
  };
  const pass = { ask, signal: new AbortController().signal } as unknown as Parameters<typeof step.run>[0];
  for (const cursor of [1, 2, 3]) {
    await step.run(pass);
    expect(readPullState(createDocuments(db))).toMatchObject({ cursor, hasMore: cursor < 3 });
    expect(accountHistory.status().isFetching).toBe(cursor < 3);
    // The stored state still says that more is to come, but nothing is fetched under "Local only".
    settings.localPrivateMode = true;
    expect(accountHistory.status().isFetching).toBe(false);
    settings.localPrivateMode = false;
  }
  // Asked for after cursors 1 and 2. The third page is the last and needs no further pass.
  expect(runNow).toHaveBeenCalledTimes(2);
});

test.each([
  ["before this computer knew of that", { repeats: "q" }, "qwen3:8b"],
  ["of a vendor on purpose", {}, undefined],
])("a chat that a local model has taken over elsewhere, and a question asked %s", (_, asked, stays) => {
  const db = openDatabase(openFolder());
  onTestFinished(() => void db.close());
  const history = createHistory(db);
  const copies = createCopies(history, createOutbox(db), () => false);
  const answered = { role: "assistant", content: "Twelve.", timestamp: "2026-01-01T00:00:00Z" } as const;
  const messages = [
    { role: "user", content: "Geese?" },
    { ...answered, vendor: "ollama", model: "qwen3:8b" },
  ];
  // Comes before the turn, as `addTurn` looks up the local model that is noted by then.
  copies.put({ id: "c", tool: "dw-web", blob: JSON.stringify({ messages }) });
  const question = { id: "q", role: "user", content: "Ducks?", ...asked } as const;
  copies.addTurn("c", [question, { ...answered, vendor: "openai", model: GPT }], undefined);
  expect(history.findLocalModel(`${ACCOUNT_COPY_PREFIX}c`)).toBe(stays);
});

test("chats of a local model that an earlier version has fetched stay here too, and what was cleared stays away", async () => {
  const db = openDatabase(openFolder());
  onTestFinished(() => void db.close());
  const history = createHistory(db);
  const { step } = startHistory(db, history);
  const copyOf = (id: string) => `${ACCOUNT_COPY_PREFIX}${id}`;
  const head = { tool: "dw-web", title: "", timestamp: 1, source: "cloud" } as const;
  for (const id of ["local", "vendors"])
    history.append({ ...head, id: copyOf(id) }, [{ role: "user", content: "Twelve geese" }]);
  // Lacks `knowsLocal`, which makes the first pass read the heads from the start before it asks
  // for changes since cursor 3.
  createDocuments(db).set("account-history", { cursor: 3, isEndToEnd: false, isManualOnly: false });
  const heads = [
    { id: "local", vendor: "ollama", model: "ollama:qwen3:8b" },
    { id: "cleared", vendor: "ollama", model: "ollama:qwen3:8b" },
    { id: "vendors", vendor: "openai", model: GPT },
  ];
  const ask = vi.fn(async (_: string, { query }: { query: { since?: number } }) => ({
    ...{ conversations: query.since === 3 ? [] : heads, removed: [], cursor: 3 },
  }));
  const pass = { ask, signal: new AbortController().signal } as unknown as Parameters<typeof step.run>[0];
  await step.run(pass);
  // "cleared" has no copy here, so its head is passed over and creates none. "vendors" has one,
  // but its answer came from a vendor.
  expect(heads.map(({ id }) => history.findLocalModel(copyOf(id)))).toEqual([
    "qwen3:8b",
    undefined,
    undefined,
  ]);
  expect(history.listIds(ACCOUNT_COPY_PREFIX)).toHaveLength(2);

  // The list is read once.
  ask.mockClear();
  // The first pass stored `knowsLocal`, so what remains is the one request for changes.
  await step.run(pass);
  expect(ask).toHaveBeenCalledTimes(1);
});
