/**
 * Questions to models on this computer that nobody waits for, one after another. Ollama would line them up itself, but the
 * time that each has for its answer would run meanwhile.
 */
import { createKeyedQueue } from "../queue.ts";

const questions = createKeyedQueue();

export async function askInTurn<T>(ask: () => Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  signal?.throwIfAborted();
  const answer = questions.run("", () => {
    signal?.throwIfAborted();
    return ask();
  });
  // Whoever stops one in the line is not to wait for those before it.
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal?.reason);
    signal?.addEventListener("abort", stop, { once: true });
    answer.then(resolve, reject).finally(() => signal?.removeEventListener("abort", stop));
  });
}
