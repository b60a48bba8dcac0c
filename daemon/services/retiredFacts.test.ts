/** What a model is told of the facts that earlier messages of its chat state, and that hold no more. */
import { expect, test } from "vitest";
import { createRetiredFacts } from "./retiredFacts.ts";

test("a correction holds over what the chat had said before it, and not over what it tells since", async () => {
  // The moment of the correction, in milliseconds. The messages below are dated one millisecond to
  // either side of it.
  const until = Date.parse("2026-03-05T10:00:00Z");
  const steps: { run(pass: unknown): Promise<void> }[] = [];
  // The other dependencies are left out, as only `refresh` and `forget` use them and neither is
  // called here.
  const retired = createRetiredFacts({
    documents: { get: (_: string, fallback: unknown) => fallback, set: () => {} },
    accountSync: { addStep: (step: never) => void steps.push(step) },
    emptyLog: () => {},
  } as never);
  const fact = { wording: "I live in Lima", present: "I live in Cusco", said_in: [], until };
  // Runs the registered sync step by hand, which is how the fact gets into the list that `noteFor`
  // searches.
  await steps[0]?.run({ ask: async () => ({ revision: "1", facts: [fact], sensitive_chats: [] }) });
  const noteFor = (...said: [string, number?][]) =>
    retired.noteFor(
      said.map(([content, at]) => ({ role: "user", content, at })),
      true,
    );
  const [lima, later] = ["I live in Lima, what is on?", until + 1];
  // A message without a time can't count as newer, so the correction still holds over it.
  for (const at of [until - 1, undefined]) expect(noteFor([lima, at])).toContain("I live in Cusco (It was:");
  // A bare question states nothing anew, even when it is asked after the correction.
  expect(noteFor([lima, until - 1], ["Do I live in Lima?", later])).toContain("Cusco");
  for (const before of [[], [[lima, until - 1]]] as [string, number][][])
    expect(noteFor(...before, ["We moved back. I live in Lima again.", later])).toBe("");
});
