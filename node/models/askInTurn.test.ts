/*
 * Keeps the first question open by holding on to its resolver, lines up two more behind it and
 * aborts one of these, then lets the first finish so that the last can run.
 */
import { expect, test } from "vitest";
import { askInTurn } from "./askInTurn.ts";

test("each question begins when the one before it has its answer, and one that waits can be stopped at once", async () => {
  const asked: string[] = [];
  let answerFirst = (_: string) => {};
  const first = askInTurn(() => {
    asked.push("first");
    return new Promise<string>((resolve) => {
      answerFirst = resolve;
    });
  }, undefined);
  const stop = new AbortController();
  const ask = (name: string, signal?: AbortSignal) => askInTurn(async () => void asked.push(name), signal);
  const stopped = ask("stopped", stop.signal);
  const last = ask("last");
  stop.abort(new Error("Enough"));
  // This rejection comes while the first question is still open, so whoever stops a waiting one is
  // released without its turn having come.
  await expect(stopped).rejects.toThrow("Enough");
  expect(asked).toEqual(["first"]);
  answerFirst("Twelve.");
  expect(await first).toBe("Twelve.");
  await last;
  expect(asked).toEqual(["first", "last"]);
});
