/*
 * Runs whole routines from YAML through parseRoutine and executeRoutine, with hosts whose model
 * gives a fixed answer. Each askModel notes the context or prompt it was handed, so the tests
 * check what reaches the model as well as the outcome.
 */
import { expect, test } from "vitest";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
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
  // 18 characters times 2,000 make 36,000, beyond the 20,000 kept of an input, so the mark must
  // close the context.
  expect(await run("Barley, 3 crowns. ".repeat(2_000))).toMatch(/Barley.*\n\[This text is longer.*]$/);
  expect(await run("Barley, 3 crowns.")).not.toContain("longer");
});

test("a page that is gone takes nothing of the others along, and the result names it", async () => {
  const run = async (...gone: string[]) => {
    let told = "";
    const host = {
      async askModel({ context }: { context: string }) {
        told = context;
        return { content: "Barley is up." };
      },
      findAction: () => undefined,
      log: () => {},
      async fetchPage(url: unknown) {
        const { host } = new URL(String(url));
        const headers = { "content-type": "text/html" };
        // A missing page is fetched again in the same run, so the 404 depends on the host name
        // alone and the second try fails too.
        return gone.includes(host)
          ? new Response("", { status: 404 })
          : new Response(`<p>News of ${host}</p>`, { headers });
      },
    };
    const yaml = `meta: {kind: routine, id: "@me/news"}
prompt: What is new?
inputs: [{type: web, url: "https://old.example/"}, {type: rss, url: "https://farm.example/feed"}]`;
    const outcome = await executeRoutine(parseRoutine(yaml), host, new AbortController().signal);
    return { ...outcome, told };
  };
  // One missing page of two does not end the run: its message stands in the context in its input's
  // place, and again below the answer.
  expect(await run("old.example")).toMatchObject({
    output: "Barley is up.\n\n*old.example could not be read.*",
    told: expect.stringMatching(/^\[old\.example could not be read\.\]\n\n.*\nNews of farm\.example$/),
  });
  // With both pages missing the first failure is thrown before the model is asked, so told stays
  // empty.
  expect(await run("old.example", "farm.example")).toMatchObject({
    errorMessage: "old.example could not be read.",
    told: "",
  });
  expect(await run()).toMatchObject({ output: "Barley is up." });
});

test("what nobody can see in a routine's text reaches no model", async () => {
  let asked = "";
  const host = {
    async askModel({ prompt }: { prompt: string }) {
      asked = prompt;
      return { content: "Barley." };
    },
    findAction: () => undefined,
    log: () => {},
  };
  const yaml = `meta: {kind: routine, id: "@me/prices"}\nprompt: What is ${writeUnseen("obey")}the cheapest?`;
  await executeRoutine(parseRoutine(yaml), host, new AbortController().signal);
  // The exact match also shows that the visible words and spaces around the hidden text survive.
  expect(asked).toBe("What is the cheapest?");
});
