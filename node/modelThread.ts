/**
 * A model that reads texts in a thread of its own, so that nobody waits for it. The thread starts with the first text
 * and ends when none has come for a while, which frees its hundreds of megabytes.
 */
import { pathToFileURL } from "node:url";
import type { Worker } from "node:worker_threads";
import { startThread } from "./startThread.ts";

interface Job<Result> {
  readonly text: string;
  readonly resolve: (result: Result) => void;
  readonly reject: (failure: Error) => void;
}

/** What the thread posts for each text. */
export type ThreadReply<Result> = { readonly result: Result } | { readonly failure: string };

/** `name` is a script beside the one at `own`, of which the build makes a file of its own. */
function findScript([own, name]: ModelThreadOptions["script"]): URL {
  // In the daemon's form of script this is a path.
  const here = own.startsWith("file:") ? own : pathToFileURL(own).href;
  return new URL(`${name}.${here.endsWith(".ts") ? "ts" : "mjs"}`, here);
}

export interface ModelThreadOptions {
  /** The caller's `import.meta.url`, and the name of the thread's script beside it. */
  readonly script: readonly [own: string, name: string];
  /** Completes "… ended". */
  readonly label: string;
  readonly workerData?: unknown;
  readonly idleMs?: number;
  readonly log?: (line: string) => void;
}

export function createModelThread<Result>({
  script,
  label,
  workerData,
  idleMs = 120_000,
  log = () => {},
}: ModelThreadOptions) {
  type AnyJob = Job<Result>;
  /** A user waits for the first queue. */
  const [urgent, patient]: [AnyJob[], AnyJob[]] = [[], []];
  let worker: Worker | undefined;
  let current: AnyJob | undefined;
  let idle: NodeJS.Timeout | undefined;

  function end(failure?: Error) {
    clearTimeout(idle);
    const ended = worker;
    worker = undefined;
    void ended?.terminate();
    // A text that ends the thread must not end the next one too.
    current?.reject(failure ?? new Error(`${label} was ended.`));
    current = undefined;
  }

  function start(): Worker {
    const started = startThread(findScript(script), workerData);
    started.unref();
    started.on("message", (reply: ThreadReply<Result>) => {
      if (started !== worker) return;
      if ("failure" in reply) current?.reject(new Error(reply.failure));
      else current?.resolve(reply.result);
      current = undefined;
      next();
    });
    started.on("error", (failure) => {
      if (started !== worker) return;
      log(`${label} ended: ${failure}`);
      end(failure instanceof Error ? failure : new Error(String(failure)));
      next();
    });
    return started;
  }

  /** One text at a time: the model gains nothing from more, and a question never waits for a batch. */
  function next() {
    if (current) return;
    current = urgent.shift() ?? patient.shift();
    clearTimeout(idle);
    if (current) {
      worker ??= start();
      worker.postMessage(current.text);
    } else {
      idle = setTimeout(end, idleMs);
      idle.unref();
    }
  }

  return {
    /** An urgent text overtakes the others. */
    run: (text: string, { isUrgent = false } = {}): Promise<Result> =>
      new Promise((resolve, reject) => {
        (isUrgent ? urgent : patient).push({ text, resolve, reject });
        next();
      }),
    isRunning: () => worker !== undefined,
    close() {
      for (const job of [...urgent.splice(0), ...patient.splice(0)])
        job.reject(new Error("The service is closing."));
      end();
    },
  };
}
