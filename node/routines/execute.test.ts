import { expect, test } from "vitest";
import { parseRoutine } from "./document.ts";
import { executeRoutine } from "./execute.ts";

test("the model is told that it gets only the beginning of a long text", async () => {
  const run = async (memory: string) => {
    let told = "";
    const host = {
      async askModel({ context }: { context: string }) {
        told = context;
        return { content: "Barley." };
      },
      findAction: () => ({ run: async () => memory }) as never,
      log: () => {},
    };
    const yaml =
      'meta: {kind: routine, id: "@me/prices"}\nprompt: What is the cheapest?\ninputs: [{type: memory, query: prices}]';
    await executeRoutine(parseRoutine(yaml), host, new AbortController().signal);
    return told;
  };
  expect(await run("Barley, 3 crowns. ".repeat(2_000))).toMatch(/Barley.*\n\[This text is longer.*]$/);
  expect(await run("Barley, 3 crowns.")).not.toContain("longer");
});
