/** Starts a module as a thread. From its sources it needs `tsx`, which serves the main thread only. */
import { Worker } from "node:worker_threads";

export function startThread(module: URL, workerData?: unknown): Worker {
  if (!module.pathname.endsWith(".ts")) return new Worker(module, { workerData });
  const url = JSON.stringify(module.href);
  return new Worker(`import("tsx/esm/api").then(({ register }) => (register(), import(${url})))`, {
    eval: true,
    workerData,
  });
}
