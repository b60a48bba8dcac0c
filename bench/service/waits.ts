/**
 * Asks several services in turn, from a thread of its own, and notes how long each answer took. The time in which a busy
 * machine gave the service or this thread no processor is left out: it is no wait for the others' requests.
 */
import { Worker } from "node:worker_threads";

/** One question at a time: what a person's browser waits for. */
const THREAD = `
const { readFileSync } = require("node:fs");
const { Agent, get } = require("node:http");
const { parentPort, workerData } = require("node:worker_threads");
const agent = new Agent({ keepAlive: true });
const waits = workerData.map(() => []);
let isDone = false;
parentPort.on("message", () => { isDone = true; });

const countUnservedMs = (pid) => {
  const files = ["/proc/thread-self/schedstat", "/proc/" + pid + "/task/" + pid + "/schedstat"];
  return files.reduce((sum, file) => sum + Number(readFileSync(file, "latin1").split(" ")[1]) / 1e6, 0);
};

const ask = ({ url, cookie, pid }) => new Promise((resolve, reject) => {
  const started = performance.now() - countUnservedMs(pid);
  get(url, { agent, headers: { cookie } }, (reply) => {
    if (reply.statusCode !== 200) reject(new Error("The service refused: " + reply.statusCode));
    reply.resume().on("end", () =>
      resolve(Math.max(0, performance.now() - countUnservedMs(pid) - started)),
    );
  }).on("error", reject);
});

(async () => {
  // An open browser has its connection already.
  for (const question of workerData) await ask(question);
  while (!isDone) {
    for (const [at, question] of workerData.entries()) waits[at].push(await ask(question));
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  parentPort.postMessage(waits);
})();
`;

export interface Question {
  readonly url: string;
  readonly cookie: string;
  /** The service's. */
  readonly pid: number;
}

/** Returns the function that ends it, and gives the times of each question in milliseconds. */
export function watchWaits(questions: readonly Question[]): () => Promise<number[][]> {
  const thread = new Worker(THREAD, { eval: true, workerData: questions });
  const done = new Promise<number[][]>((resolve, reject) =>
    thread.once("message", resolve).once("error", reject),
  );
  return async () => {
    thread.postMessage("end");
    const waits = await done;
    await thread.terminate();
    return waits;
  };
}
