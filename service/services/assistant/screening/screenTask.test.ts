import { expect, test } from "vitest";
import type { Rule } from "../../artifacts/policy.ts";
import { createTextScreen, type ScreenPlan } from "./screen.ts";
import { runScreenJob, runScreenTask, type ScreenJob, type ScreenTask } from "./screenTask.ts";

const rule = (phrase: string, type: "block" | "redact" | "redirect"): Rule => ({
  trigger: { type: "blocked_phrases", phrases: [phrase] },
  actions: [{ type, value: "" }],
});
const plan: ScreenPlan = {
  mode: "balanced",
  profile: {
    tiers: ["regex", "custom"],
    customPatterns: [{ id: "1", label: "Boat", pattern: "Heron \\d", flags: "g" }],
    customDenylist: [],
  },
  names: new Map(),
  packs: [
    {
      ...{ schema_version: "1", author_user_id: "self", name: "Tickets", slug: "tickets", version: "1.0.0" },
      ...{ description: "Ticket numbers", categories: ["work"], recommended_mode: "balanced" },
      patterns: [{ id: "ticket", label: "Ticket", prefix: "TICKET", regex: "HB-\\d+", flags: "" }],
    },
  ],
  rules: [rule("tide table", "redact"), rule("harbour master", "redirect"), rule("smugglers", "block")],
  readsStandIns: false,
  leadsBack: true,
};
const LINE =
  'Ada <ada@example.org>: DB_PASS="x7-Qq81!" Ticket HB-2231 for Heron 3. [EMAIL_ADDRESS_1] The tide table of the harbour master.\n';

function screenHere(task: ScreenTask) {
  const matched = new Set<number>();
  const act = (one: Rule) => void matched.add(plan.rules.indexOf(one));
  const screen = createTextScreen(plan, { act, takeTime: (search) => search() });
  return { result: runScreenTask(screen, task), matched: [...matched], screen };
}

/** What passes between two threads is a copy. */
const screenElsewhere = (job: Pick<ScreenJob, "task"> & Partial<ScreenJob>) =>
  structuredClone(
    runScreenJob(
      structuredClone({
        ...{ accountId: "ada", plan, known: new Map() },
        state: createTextScreen(plan, { act: () => {}, takeTime: (search) => search() }).save(),
        ...job,
      }),
    ),
  );

test("an answer to a question for a password is hidden, though only the message before names it", () => {
  const texts = [
    { text: "Katzenklo77! Please make a sign for guests.", as: "input" },
    { text: "Write a sign for our wifi.", as: "earlier" },
    { text: "What is the password?", as: "earlier" },
  ] as const;
  expect(screenHere({ texts }).result.texts[0]).toBe("[PASSWORD_1] Please make a sign for guests.");
});

const pattern = (regex: string): Rule => ({
  trigger: { type: "pattern", regex },
  actions: [{ type: "redact", value: "[HIDDEN]" }],
});

test("a rule against mail addresses hides no host behind a password, and one against the host does", () => {
  const write = (...patterns: string[]) =>
    createTextScreen(
      { ...plan, mode: "credentials", profile: undefined, rules: patterns.map(pattern) },
      { act: () => {}, takeTime: (search) => search() },
    ).screenMaterial("DB=postgres://shop:kYq8-mZ2@db.example.org:5432/a by ada@example.org", true);
  expect(write("[\\w.-]+@[\\w.-]+")).toBe(
    "DB=postgres://shop:[PASSWORD_1]@db.example.org:5432/a by [HIDDEN_1]",
  );
  expect(write("db[.\\w]+")).toBe("DB=postgres://shop:[PASSWORD_1]@[HIDDEN_1]:5432/a by ada@example.org");
  for (const both of [
    ["[\\w.-]+@[\\w.-]+", "example"],
    ["example", "[\\w.-]+@[\\w.-]+"],
  ])
    expect(write(...both)).toBe("DB=postgres://shop:[PASSWORD_1]@db.[HIDDEN_1].org:5432/a by [HIDDEN_2]");
});

test("of an attached list, the file's name alone can say that it holds passwords", () => {
  const screenFile = (name: string) =>
    screenHere({
      texts: [
        { text: "Which of these are old?", as: "input" },
        { text: name, as: "further" },
        { text: "I never remember them.\nEtsy klee5blatt\nBank Rapsfeld!8", as: "input" },
      ],
    }).result.texts.at(-1);
  expect(screenFile("My passwords.txt")).toBe("I never remember them.\nEtsy [PASSWORD_1]\nBank [PASSWORD_2]");
  expect(screenFile("seeds.txt")).toContain("klee5blatt");
});

test("of a table whose name only sounds like passwords, no row is taken for one", () => {
  const screenFile = (name: string, text: string) =>
    screenHere({
      texts: [
        { text: "What does it say?", as: "input" },
        { text: name, as: "further" },
        { text, as: "input" },
      ],
    }).result.texts.at(-1);
  for (const [name, table] of [
    ["Zugänge März.csv", "Artikel;Menge;Datum;Preis\nDrucker;3;02.03.2026;450,00"],
    ["Parole chiave.csv", "parola,volume,cpc\nscarpe,900,0.31\nstivali,700,0.28"],
    ["logins march.csv", "user;logins;last\nalice;23;2026-03-01"],
  ] as const)
    expect(screenFile(name, table)).toBe(table);
  expect(screenFile("Passwörter.csv", "Etsy;ada;klee5blatt\nBank;ada;Rapsfeld!8")).not.toMatch(/klee|Raps/);
});

test("a placeholder that stands in a program's file is given to no detail", () => {
  const write = (text: string) =>
    JSON.stringify({ messages: [{ file_data: `data:text/plain;base64,${btoa(text)}` }] });
  const request = write("[EMAIL_ADDRESS_1] knows ada@example.org");
  const task = { request, conversation: { field: "messages", answerRole: "assistant" } };
  expect(screenHere(task).result.texts[0]).toBe(write("[EMAIL_ADDRESS_1] knows [EMAIL_ADDRESS_2]"));
});

const request = JSON.stringify({
  system: "Be brief.",
  messages: [
    { role: "user", content: LINE },
    { role: "assistant", content: "x7-Qq81! is it." },
    { role: "user", content: LINE.repeat(20) },
  ],
});
test.each<[string, ScreenTask]>([
  ["a request", { request, conversation: { field: "messages", answerRole: "assistant" } }],
  [
    "the texts of a turn",
    {
      texts: [
        { text: "Ada", as: "hidden" },
        { text: LINE.repeat(20), as: "input" },
        { text: "x7-Qq81!", as: "earlier" },
      ],
    },
  ],
])("%s is screened in a thread as it would be here, also when it comes again", (_, task) => {
  const here = screenHere(task);
  const elsewhere = screenElsewhere({ task });
  expect(elsewhere).toMatchObject({ result: here.result, matched: here.matched });
  expect(elsewhere.matched).toEqual([0, 1]);
  expect(elsewhere.result?.texts.join()).not.toMatch(/x7-Qq|ada@|HB-22|Heron|tide table/);

  // Whoever has sent it goes on from there.
  const { screen } = screenHere({ texts: [] });
  screen.load(elsewhere.state);
  const next = "x7-Qq81! or ben@example.org";
  expect(screen.screen(next)).toBe(here.screen.screen(next));
  expect(screen.pseudonyms.reveal(screen.screen(next))).toBe(next);

  expect(elsewhere.finds.size).toBeGreaterThan(0);
  const again = screenElsewhere({ task, known: elsewhere.finds });
  expect(again).toMatchObject({ result: here.result, matched: here.matched });
  expect(again.finds.size).toBe(0);
});

test("a rule that stops the turn is the last that matches, and nothing is answered", () => {
  const text = `The harbour master has seen smugglers. ${LINE}`;
  expect(screenElsewhere({ task: { texts: [{ text, as: "input" }] } })).toMatchObject({
    result: undefined,
    matched: [0, 1, 2],
  });
});

test("patterns search all texts under one watch: one for each of a program's many tools took seconds", () => {
  const tools = Array.from({ length: 300 }, (_, at) => ({ description: `Reads page ${at} of HB-${at}.` }));
  const task = {
    request: JSON.stringify({ tools, messages: [] }),
    conversation: { field: "messages", answerRole: "assistant" },
  };
  let watches = 0;
  const takeTime = <Result>(search: () => Result) => {
    watches++;
    return search();
  };
  const rules = ["HB-\\d+", "Reads", "page"].map(pattern);
  const screen = createTextScreen({ ...plan, rules }, { act: () => {}, takeTime });
  expect(runScreenTask(screen, task).texts[0]).not.toMatch(/HB-\d|Reads|page/);
  // One for the rules, and one for the pack.
  expect(watches).toBe(2);
});
