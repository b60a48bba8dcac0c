/**
 * Runs heavy work in threads, so that nobody waits for somebody else's large upload or document. Without `heavyThread` in
 * the configuration, as in tests, it runs where it is called.
 */
import { once } from "node:events";
import type { Worker } from "node:worker_threads";
import { sumBy } from "#common/figures.ts";
import { isRecord } from "#common/normalise.ts";
import type { DetectDetails, PseudonymMode } from "#common/redaction/pseudonyms.ts";
import { createFairQueue } from "#node/fairQueue.ts";
import { startThread } from "#node/startThread.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createLoopTurns, STRETCH_MS } from "../../loopTurns.ts";
import { rememberYaml } from "../artifacts/yaml.ts";
import { createDetailSearch, type ScreenJob, type ScreenOutcome } from "../assistant/screening/screenTask.ts";
import { createRateLimits } from "../rateLimits.ts";
import { attemptSearches, LongSearch, nameOfSearch, rememberPatterns } from "../userPatterns.ts";
import { createFindsMemory } from "./finds.ts";
import { type HeavyTasks, heavyTasks, MAX_CHARACTERS } from "./tasks.ts";
import type { ThreadAnswer, ThreadTask } from "./thread.ts";

const THREADS = 2;
const LIMIT_MS = 15_000;
/** A thread that has nothing to do ends, which frees its 40 MB. */
const IDLE_MS = 60_000;
/**
 * Reading a body and storing a conversation take no longer than sending them, and an import of ten years sends many: no
 * account's allowance is used up by that. Nor by a search, which reads all long conversations of ten years.
 */
const FREE_TASKS: readonly (keyof HeavyTasks)[] = [
  "readJson",
  "readWithFile",
  "readQuestion",
  "readUpload",
  "nameSearched",
  "sealConversation",
  "openPassages",
  "findInConversation",
  "readTurns",
  "readSaid",
  "hideNamedElsewhere",
  "hideNamedInConversation",
  "writeReply",
];
/**
 * Several agents side by side send their whole conversations every few seconds, which are mostly known, and a script sends
 * one long document after the other. No pattern keeps a thread busy for longer unless it is slow: a laptop that has other
 * work too searches some 120 new characters in a millisecond.
 */
const USUAL_SCREENING_MS = 500;
const SEARCHED_IN_A_MS = 120;
/** Shorter texts are read faster than they are sent. */
const LONG_TEXT = 4_000;

/** Long texts, and documents of any length: a pattern in a short one can take seconds to compile. */
function* listDocuments(value: unknown, name = ""): Generator<string> {
  if (typeof value === "string" && (value.length >= LONG_TEXT || name.includes("yaml"))) yield value;
  if (Array.isArray(value) || isRecord(value))
    for (const [key, part] of Object.entries(value)) yield* listDocuments(part, key);
}

/** How much text a task searches; undefined for one that does something else. */
function measureSearched({ name, args }: ThreadTask): number | undefined {
  // On a busy computer a text of a few pages already takes too long where it was asked for, and comes here.
  if (name === "findSpans") return (args as Parameters<HeavyTasks["findSpans"]>)[1].length;
  if (name !== "runScreenJob") return undefined;
  const [{ task }] = args as Parameters<HeavyTasks["runScreenJob"]>;
  return "request" in task ? task.request.length : sumBy(task.texts, ({ text }) => text.length);
}

/** How long a task may take without using up its account's allowance. Pictures in a request are long, and hardly searched. */
function findUsualMs(task: ThreadTask): number {
  const length = measureSearched(task);
  return length === undefined ? 0 : USUAL_SCREENING_MS + Math.min(length, MAX_CHARACTERS) / SEARCHED_IN_A_MS;
}

export function createHeavyWork({ config: { heavyThread }, onClose, use }: ServiceContext) {
  const [limits, turns] = [use(createRateLimits), use(createLoopTurns)];
  const queue = createFairQueue(THREADS);
  const memory = createFindsMemory();
  const idle: { thread: Worker; timer: NodeJS.Timeout }[] = [];

  /** The answer, or undefined when the thread hangs and can't be used again. */
  async function ask(thread: Worker, task: ThreadTask, limitMs: number): Promise<ThreadAnswer | undefined> {
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(), limitMs);
    try {
      const answered = once(thread, "message", { signal: limit.signal });
      // Large bodies move to the thread and are not copied.
      const moved = task.args.flatMap((part) => (part instanceof ArrayBuffer ? part : []));
      thread.postMessage(task, moved);
      const [answer]: ThreadAnswer[] = await answered;
      return answer;
    } catch (failure) {
      if (limit.signal.aborted) return undefined;
      throw failure;
    } finally {
      clearTimeout(timer);
    }
  }

  async function runInThread(module: URL, accountId: string, task: ThreadTask): Promise<unknown> {
    // Strangers share no allowance: one of them would use up everybody's.
    const isFree = accountId === "" || FREE_TASKS.includes(task.name);
    const usualMs = findUsualMs(task);
    const countTime = isFree ? undefined : limits.openTime(accountId, usualMs);
    const rested = idle.pop();
    clearTimeout(rested?.timer);
    const thread = rested?.thread ?? startThread(module);
    // A failure between two tasks ends this thread, not the service.
    if (!rested) thread.on("error", () => endIdle(thread)).unref();
    let answer: ThreadAnswer | undefined;
    try {
      answer = await ask(thread, task, LIMIT_MS + usualMs);
    } finally {
      countTime?.();
      if (answer) idle.push({ thread, timer: setTimeout(() => endIdle(thread), IDLE_MS).unref() });
      else void thread.terminate();
    }
    if (!answer) throw refuse(422, "too_slow", "That took too long to read.");
    if ("failure" in answer) throw new Error(answer.failure);
    if ("refusal" in answer) throw refuse(answer.refusal.status, answer.refusal.code, answer.refusal.message);
    return answer.value;
  }

  function endIdle(thread: Worker): void {
    const at = idle.findIndex((one) => one.thread === thread);
    if (at >= 0) idle.splice(at, 1);
    void thread.terminate();
  }
  onClose(() => {
    for (const { timer } of idle) clearTimeout(timer);
    return Promise.all(idle.splice(0).map(({ thread }) => thread.terminate()));
  });

  async function run<Name extends keyof HeavyTasks>(
    accountId: string,
    name: Name,
    ...args: Parameters<HeavyTasks[Name]>
  ): Promise<Awaited<ReturnType<HeavyTasks[Name]>>> {
    if (!heavyThread) return (heavyTasks[name] as (...args: unknown[]) => never)(...args);
    return queue.run(accountId, () => runInThread(heavyThread, accountId, { name, args })) as Promise<
      Awaited<ReturnType<HeavyTasks[Name]>>
    >;
  }

  return {
    /** Without any, nothing is won by searching a text ahead of its use. */
    hasThreads: heavyThread !== undefined,
    run,
    /** Reads a request's documents and patterns, so that whoever handles it finds them known. */
    async readAhead(accountId: string, body: unknown): Promise<void> {
      if (!heavyThread || !isRecord(body)) return;
      const { documents, patterns } = await run(
        accountId,
        "readAhead",
        [...new Set(listDocuments(body))],
        body,
      );
      for (const [text, reading] of documents) rememberYaml(text, reading);
      rememberPatterns(patterns);
    },

    /** Screens texts that would hold up everybody else. What an earlier turn has found in them is not searched for again. */
    async screen(accountId: string, job: Omit<ScreenJob, "accountId" | "known">): Promise<ScreenOutcome> {
      const names = await run(accountId, "nameSearched", accountId, job.plan, job.task);
      const known = new Map(
        names.flatMap((name) => {
          const finds = memory.get(name);
          return finds ? [[name, finds] as const] : [];
        }),
      );
      const outcome = await run(accountId, "runScreenJob", { ...job, accountId, known });
      if (accountId) for (const [name, finds] of outcome.finds) memory.keep(name, finds);
      return outcome;
    },

    /** For `createPseudonyms`, which then finds known what a mode hides in these texts. */
    async searchDetails(
      accountId: string,
      mode: PseudonymMode,
      texts: readonly string[],
    ): Promise<DetectDetails> {
      const long = texts.filter(({ length }) => length >= LONG_TEXT);
      const isAhead = heavyThread !== undefined && long.length > 0;
      const found = isAhead ? await run(accountId, "findDetails", accountId, mode, long) : [];
      for (const [name, finds] of found) memory.keep(name, finds);
      return createDetailSearch(memory.open(accountId));
    },

    /**
     * Runs a function that searches texts for patterns of users. What takes long is searched for in a thread, and then the
     * function begins again: it must do nothing that can't be done twice. What was found in texts that won't come again
     * need not be remembered.
     */
    async runSearches<Result>(accountId: string, work: () => Result, isRemembered = true): Promise<Result> {
      if (!heavyThread) return work();
      const finds = memory.open(isRemembered ? accountId : "");
      for (;;) {
        const started = performance.now();
        try {
          const result = attemptSearches(finds, work);
          // The next one may follow at once, as the sentences of an answer do.
          if (performance.now() - started >= STRETCH_MS) await turns.take(accountId);
          return result;
        } catch (failure) {
          if (!(failure instanceof LongSearch)) throw failure;
          const { wanted, text, limitMs, spend } = failure;
          const { ms, ends } = await run(accountId, "findSpans", wanted, text, limitMs);
          spend(ms);
          finds.add(nameOfSearch(wanted), text, ends);
        }
      }
    },
  };
}
