/** A thread for heavy work. `heavyWork.ts` starts it, sends one task at a time and ends it. */
import { parentPort } from "node:worker_threads";
import { asRecord } from "#common/normalise.ts";
import { Refusal } from "../../errors.ts";
import { heavyTasks } from "./tasks.ts";

export interface ThreadTask {
  readonly name: keyof typeof heavyTasks;
  readonly args: readonly unknown[];
}
export type ThreadAnswer =
  | { readonly value: unknown }
  | { readonly refusal: Pick<Refusal, "status" | "code" | "message"> }
  | { readonly failure: string };

async function work({ name, args }: ThreadTask): Promise<ThreadAnswer> {
  try {
    return { value: await (heavyTasks[name] as (...args: readonly unknown[]) => unknown)(...args) };
  } catch (failure) {
    if (!(failure instanceof Refusal)) return { failure: String((failure as Error).stack) };
    const { status, code, message } = failure;
    return { refusal: { status, code, message } };
  }
}

parentPort?.on("message", async (task: ThreadTask) => {
  const answer = await work(task);
  const value = "value" in answer && answer.value;
  // Large bytes move back and are not copied.
  const moved = [value, ...Object.values(asRecord(value))]
    .flat()
    .filter((part) => part instanceof ArrayBuffer);
  parentPort?.postMessage(answer, moved);
});
