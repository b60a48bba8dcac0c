import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type CutReason, writeCutLine } from "#common/chat/cutNotes.ts";
import { openDatabase } from "../database.ts";
import { MOST_PASSAGES } from "../recall/passages.ts";
import { createFactFinder, type SaidTurn } from "../recall/retiredFacts.ts";
import { DIMENSIONS } from "../recall/vectors.ts";
import { createHistory } from "./history.ts";
import { createHistoryRecall } from "./historyRecall.ts";

/** With the folder of another one, it is that of a developer tool beside the daemon. */
async function openRecall(shared = "", isRetired: (turn: SaidTurn) => boolean = () => false) {
  const folder = shared || mkdtempSync(join(tmpdir(), "recall-"));
  const db = openDatabase(folder);
  const history = createHistory(db);
  // To this model, all texts are alike.
  const model = { embed: async () => new Int8Array(DIMENSIONS).fill(5), close() {} };
  const recall = createHistoryRecall({
    db,
    history,
    model,
    // Failures of the background indexing are swallowed here too, so a test that finds nothing may
    // hide one; print the line to see it.
    log: () => {},
    leavesIndexing: shared !== "",
    isRetired,
  });
  // The recall closes before the database it reads, and only the call that made the folder removes
  // it, since a second recall may share it.
  onTestFinished(() => {
    recall.close();
    db.close();
    if (!shared) rmSync(folder, { recursive: true });
  });
  return { folder, history, recall };
}

test("a developer tool finds what the daemon has entered since its last search", async () => {
  const { folder, history, recall } = await openRecall();
  const tool = await openRecall(folder);
  const say = async (id: string, content: string) => {
    const head = { id, tool: "claude-code", title: id, timestamp: 1, source: "capture" } as const;
    history.append(head, [{ role: "user", content }]);
    // The daemon's side has to finish first: the tool's recall leaves the indexing to it and can
    // only find what is already entered.
    await recall.settle();
  };
  const find = async (query: string) => (await tool.recall.search(query, 5)).map(({ id }) => id);
  await say("herons", "Why does the heron dashboard flicker?");
  expect(await find("heron dashboard")).toEqual(["herons"]);
  await say("zebras", "The zebra exporter writes no totals.");
  // Beside a daemon, this drops the index that the first search loaded, and the next search loads
  // it anew, with the zebras in it.
  tool.recall.followHistory();
  expect(await find("zebra exporter")).toEqual(["zebras"]);
});

test("what stays with a model on this computer reaches no vendor once its chat has gone on, and a passage goes along once", async () => {
  const { history, recall } = await openRecall();
  const question = "What does Mara Lindqvist earn in Husum?";
  // Gives one number for each finding: how often the name stands in its passage. So [1] means one
  // passage that says it once, [2] would be a repeated passage, and [] means that nothing goes
  // along.
  const choose = async (staysHere: boolean) =>
    (await recall.choose({ question, staysHere })).map(({ passage }) => passage.match(/Lindqvist/g)?.length);
  const head = { id: "a", tool: "corvane-desktop", title: "Pay", timestamp: 1, source: "capture" } as const;
  // Asked again after each message, because every append enters the conversation's text anew, and
  // neither the ban nor the single passage may get lost by that.
  for (const said of ["Mara Lindqvist earns 4,000 euros in Husum.", "Is that much?", "And for a year?"]) {
    history.append(head, [{ role: "user", content: said }]);
    history.keepHere(head.id, "qwen3:8b");
    await recall.settle();
    expect([await choose(true), await choose(false)], said).toEqual([[1], []]);
  }
});

test("a chat that went on later is also one of its earlier days", async () => {
  const { history, recall } = await openRecall();
  const head = { tool: "corvane-desktop", title: "", source: "capture" } as const;
  // The paint chat has no message in April. It counts because its last one, of 2 May, is not
  // before April begins, and its first, of 30 March, is before April ends. For June it drops out,
  // as it ended in May.
  for (const [id, day] of [
    ["paint", "2026-03-30"],
    ["paint", "2026-05-02"],
    ["soup", "2026-06-01"],
  ] as const)
    history.append({ ...head, id, timestamp: Date.parse(day) }, [
      { role: "user", content: `We spoke of ${id}.`, timestamp: `${day}T10:00:00.000Z` },
    ]);
  await recall.settle();
  for (const [month, id] of [
    ["April", "paint"],
    ["June", "soup"],
  ]) {
    const [first] = await recall.choose({ question: `What did I tell you in ${month} 2026?` });
    expect([month, first?.id]).toEqual([month, id]);
  }
});

test("a title that was cut within an account number goes along without what is left of it", async () => {
  const { history, recall } = await openRecall();
  const content = "Write to the parents about the school fair. Donations go to DE89 3704 0044 0532 0130 00.";
  // The first 60 characters end with "go to ", so 75 take in 15 of the account number: "DE89 3704
  // 0044 ". Such a piece no longer looks like a whole number, and only the first user message
  // shows what it belongs to.
  const head = { id: "a", tool: "dw-web", title: content.slice(0, 75) } as const;
  history.append({ ...head, timestamp: 1, source: "cloud" }, [{ role: "user", content }]);
  await recall.settle();
  const [found] = await recall.choose({ question: "What did I write to the parents about the school fair?" });
  expect(found?.title).toBe("Write to the parents about the school fair. Donations go to ");
});

test("a search for others hides a password that only an earlier message names", async () => {
  const { history, recall } = await openRecall();
  history.append({ id: "agent:1", tool: "agent", title: "Gates", timestamp: 1, source: "local" }, [
    { role: "user", content: "The password of the gate is x7Qq81zz.", timestamp: "" },
    { role: "assistant", content: "Use x7Qq81zz, and the herons stay outside.", timestamp: "" },
  ]);
  // Nothing waits for the index here, as `search` enters outstanding words itself before it looks.
  const find = async (staysHere: boolean) =>
    (await recall.search("herons outside", 5, { staysHere }))[0]?.passage;
  expect(await find(true)).toContain("Use x7Qq81zz,");
  // The answer alone never calls the string a password. It is hidden because the passage is
  // checked against the text of the whole conversation.
  expect(await find(false)).toContain("Use [REDACTED:password], and the herons");
});

test("a search for others leaves out what is sensitive, unless it is asked for", async () => {
  const { history, recall } = await openRecall();
  for (const [id, content] of Object.entries({
    sleep: "I had a miscarriage in August and can't sleep. Is that normal?",
    script: "The build script has a sleep command. Is that normal?",
  }))
    history.append({ id, tool: "claude", title: id, timestamp: 1, source: "local" }, [
      { role: "user", content, timestamp: "" },
    ]);
  await recall.settle();
  const find = async (query: string, staysHere: boolean) =>
    (await recall.search(query, 2, { staysHere })).map(({ id }) => id);
  // With room for two, the search also lists the less fitting chat, so its absence in the next
  // line comes from the rule and not from the ranking.
  expect(await find("sleep command of the build script", true)).toEqual(["script", "sleep"]);
  expect(await find("sleep command of the build script", false)).toEqual(["script"]);
  expect(await find("How did I sleep after my miscarriage in August?", false)).toContain("sleep");
});

test("a search for others brings an allergy and a medicine, however often they were asked about since", async () => {
  const { history, recall } = await openRecall();
  const say = (id: string, content: string) =>
    history.append({ id, tool: "claude", title: id, timestamp: 1, source: "local" }, [
      { role: "user", content, timestamp: "" },
    ]);
  say("school", "Theo is allergic to cashews. What do I tell his school?");
  say("juice", "I take sertraline 50 mg in the morning. Can I have grapefruit juice with it?");
  // Four later chats name the allergy and compete for a limit of two. The one that told of it is
  // added beyond that limit, so a result can be longer than asked for.
  for (const food of ["cake", "jam", "bread", "soup"]) say(food, `Is ${food} bad for Theo's allergy?`);
  await recall.settle();
  const find = async (query: string) =>
    (await recall.search(query, 2, { staysHere: false })).map(({ id }) => id);
  expect(await find("Theo's allergy")).toContain("school");
  // The message never says "medication"; it names only a drug and a dose.
  expect(await find("the user's medication")).toContain("juice");
});

test.each<[CutReason, number]>([
  ["length", 1],
  ["filtered", 0],
])("of an answer that was cut off (%s), later questions get %i", async (cut, count) => {
  const { history, recall } = await openRecall();
  history.append({ id: "a", tool: "corvane-desktop", title: "Pay", timestamp: 1, source: "capture" }, [
    { role: "user", content: "Mara Lindqvist earns 4,000 euros in Husum. Is that much?" },
    { role: "assistant", content: `It depends.\n\n${writeCutLine(cut)}` },
  ]);
  await recall.settle();
  // With a filtered answer the user's own sentence stays out as well, though it holds the fact:
  // question and answer are judged as one turn.
  expect(await recall.choose({ question: "What does Mara Lindqvist earn in Husum?" })).toHaveLength(count);
});

test("of a chat that has gone on for months, what was said last is found", async () => {
  const { history, recall } = await openRecall();
  const head = { id: "a", tool: "corvane-desktop", title: "Diary", timestamp: 1, source: "capture" } as const;
  // One message more than the limit on passages, with the wanted one last: keeping the first ones
  // instead of the latest would lose it.
  const said = [
    ...Array<string>(MOST_PASSAGES).fill("Good night."),
    "Our lighthouse is called Morning Star.",
  ];
  history.append(
    head,
    said.map((content) => ({ role: "user", content })),
  );
  await recall.settle();
  const [found] = await recall.search("What is our lighthouse called?", 1);
  expect(found?.passage).toContain("Morning Star");
});

test("a chat that began after a correction keeps a title that says the former fact", async () => {
  const corrected = "2026-03-05T10:00:00.000Z";
  const fact = { wording: "I live in Lima", present: "I live in Cusco", said_in: [] };
  const findStated = createFactFinder([{ ...fact, until: Date.parse(corrected) }]);
  // A turn counts as retired as soon as it states at least one former fact. The recall puts titles
  // to the same test, as a question without an answer.
  const { history, recall } = await openRecall("", (turn) => findStated(turn).length > 0);
  for (const [id, month] of Object.entries({ earlier: "02", later: "04" })) {
    // Replaces only the first "03", which is the month, so the chats begin on 5 February and 5
    // April, a month to either side of the correction.
    const timestamp = corrected.replace("03", month);
    const head = { id, tool: "claude", title: "I live in Lima", source: "local" } as const;
    // The message needs its own time: a title is judged by when the first message was written, not
    // by the conversation's timestamp.
    history.append({ ...head, timestamp: Date.parse(timestamp) }, [
      { role: "user", content: "Which market opens on Sundays?", timestamp },
    ]);
  }
  await recall.settle();
  const found = await recall.search("market on Sundays", 5);
  expect(Object.fromEntries(found.map(({ id, title }) => [id, title]))).toEqual({
    earlier: "Untitled",
    later: "I live in Lima",
  });
});
