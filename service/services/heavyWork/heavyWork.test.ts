/*
 * Drives heavy work mostly through a test cloud, either over HTTP as a registered user or by
 * calling what `createHeavyWork` returns. With `heavyThread` set, tasks run in real worker
 * threads; without it, or through `heavyTasks` and `readQuestion` directly, they run in the test's
 * own thread, where spies and a mocked clock reach them. Tests of the allowance move `cloud.clock`
 * by hand while a task is under way, so its counted time doesn't depend on the computer. Every
 * cloud is closed when its test ends, which also ends its idle threads.
 */
import { RE2JS } from "re2js";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { createTurnResolver } from "../assistant/resolveTurn.ts";
import { createTextScreen } from "../assistant/screening/screen.ts";
import { createPolicyPre } from "../assistant/steps/policyPre.ts";
import { compilePattern, createTimeLimit } from "../userPatterns.ts";
import { createHeavyWork } from "./heavyWork.ts";
import { heavyTasks, readQuestion } from "./tasks.ts";

test("threads read large uploads and documents, and refuse as the service itself does", async () => {
  const cloud = startTestCloud({ heavyThread: new URL("thread.ts", import.meta.url) });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  // Each duck takes two UTF-16 units but four bytes in UTF-8, so the content has some 5 million
  // characters and 10 MB. A cut at a wrong place would show as a broken duck when the blob is
  // compared.
  const messages = [{ role: "user", content: `Die Tür klemmt. ${"🦆".repeat(2_500_001)}` }];
  const upload = { conversationId: "large", tool: "claude", blob: JSON.stringify({ messages }) };
  // The length must be counted in bytes: `length` of the string would give only about half of it.
  const send = (body: object) =>
    user.send("POST", "/v1/sync/upload", body, {
      "content-length": String(Buffer.byteLength(JSON.stringify(body))),
    });
  expect((await send(upload)).status).toBe(200);
  const read = async () => (await user.get("/v1/sync/conversation/large")).body.blob;
  const countPieces = () => cloud.db.prepare("SELECT count(*) FROM conversation_pieces").pluck().get();
  expect(await read()).toBe(upload.blob);
  expect(countPieces()).toBe(19);
  const found = () => user.get("/v1/sync/semantic-search?q=klemmt");
  await expect.poll(async () => (await found()).body.hits).toMatchObject([{ id: "large" }]);

  // Of what is replaced or deleted, nothing stays.
  const other = { ...upload, blob: upload.blob.replace("klemmt", "steht offen") };
  expect((await send(other)).status).toBe(200);
  expect(await read()).toBe(other.blob);
  // The new blob is only five letters longer and needs 19 pieces too, so any piece left of the old
  // one would raise the count. Polling lets the old ones go after the answer; the deletion below
  // must have removed all by the time it is answered.
  await expect.poll(countPieces).toBe(19);
  await user.delete("/v1/threads/large");
  expect(countPieces()).toBe(0);

  // The numbers add only some 400 kB to a body of 10 MB. A refusal leaves the thread as plain
  // data, so status and code are both compared.
  const many = await send({ ...upload, more: Array(200_000).fill(1) });
  expect([many.status, many.body.error]).toEqual([413, "too_large"]);

  const validate = async (yaml: string) => (await user.post("/v1/dwp/validate", { yaml })).body.errors;
  // The comments put 7,000 characters between the two keys. The errors must read the same although
  // the document was read in a thread.
  expect(await validate(`kind: policy\n${"# long\n".repeat(1_000)}kind: policy`)).toEqual([
    'The key "kind" stands twice.',
  ]);
  expect(await validate(`kind: none\n${"# long\n".repeat(1_000)}`)).toContain(
    '"kind" must be one of: policy, guideline, playbook, strategy.',
  );
});

test("a pattern that only came after slow ones is never reported as one that can't run", () => {
  let time = 0;
  // Each look at the clock costs two seconds, so the time is used up without any slow pattern. The
  // task is called directly, as a mock here wouldn't reach into a thread.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (time += 2_000));
  onTestFinished(() => clock.mockRestore());
  const readAhead = () => heavyTasks.readAhead([], { patterns: ["slow", "RECORD-\\d+"] });
  expect(readAhead).toThrow('The patterns took too long to check, up to "RECORD-\\d+".');
});

test("patterns are compiled in a thread, also those of a short document", async () => {
  const cloud = startTestCloud({ heavyThread: new URL("thread.ts", import.meta.url) });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  // Each request brings a different pattern, so none is known from the one before.
  const policy = (regex: string) =>
    JSON.stringify({
      meta: { tesk: "0.3.0", kind: "policy", id: `@me/${regex.toLowerCase()}`, version: "1.0.0" },
      rules: [{ type: "pattern", params: { regex } }],
    });
  const converted = { kind: "policy", content_yaml: policy("Geese"), suggested_name: "" };
  const pattern = { kind: "redaction-pattern", slug: "p", body: { pattern: " ducks ", flags: ["i"] } };
  // The spy sees this thread alone, since a worker loads its own copy of the library. No calls
  // therefore means that each pattern came back from the thread already compiled.
  const compile = vi.spyOn(RE2JS, "compile");
  onTestFinished(() => compile.mockRestore());
  for (const [path, body] of [
    ["/v1/dwp/import", { yaml: policy("Swans") }],
    ["/v1/dwp/save-batch", { artifacts: [converted] }],
    ["/v1/artifacts", pattern],
  ] as const)
    expect((await user.post(path, body)).status, path).toBe(200);
  expect(compile.mock.calls).toEqual([]);
});

test("while a slow pattern searches in a thread, others are answered, and a text that takes too long is refused", async () => {
  const cloud = startTestCloud({ heavyThread: new URL("thread.ts", import.meta.url) });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  const { runSearches } = cloud.use(createHeavyWork);
  // Each match looks as far as the text's end, so the time grows with the square of its length.
  const search = (length: number, limitMs: number) => {
    const withinLimit = createTimeLimit(limitMs, () => new Error("Too slow."));
    const find = compilePattern("a(?:.*b)?");
    // Holds this thread for 60 ms before the text is there. It runs again whenever `runSearches`
    // begins the function anew.
    const prepareSlowly = () => {
      for (const started = performance.now(); performance.now() < started + 60; );
      return "a".repeat(length);
    };
    // Without any "b", every "a" looks to the end in vain and then matches alone, so 5,000 letters
    // give 5,000 matches.
    return runSearches("", () => withinLimit(() => [...find(prepareSlowly())]).length);
  };
  // The order is what counts: the other request must be answered while the search still runs.
  const ended: string[] = [];
  const searched = search(1_000_000, 3_000).catch(({ message }) => ended.push(message));
  await user.get("/v1/auth/me").then(() => ended.push("answered"));
  await searched;
  expect(ended).toEqual(["answered", "Too slow."]);
  expect(await search(5_000, 60_000)).toBe(5_000);
});

test("what a thread checks for an account counts towards its allowance; bodies, searches and strangers' texts do not", async () => {
  const cloud = startTestCloud({ heavyThread: new URL("thread.ts", import.meta.url) });
  onTestFinished(() => cloud.close());
  const { run } = cloud.use(createHeavyWork);
  const check = (accountId: string) => run(accountId, "readAhead", [], {});
  const read = (accountId: string) => run(accountId, "readJson", new TextEncoder().encode("{}").buffer);
  const first = check("ada");
  // The clock moves while the first check is under way, so that one counts as five seconds long.
  // `readAhead` has no usual time that would be taken off.
  cloud.clock.now += 5_000;
  // Ada's second one waits for her first, and finds nothing left.
  await expect(Promise.all([first, check("ada")])).rejects.toMatchObject({ status: 429 });
  // Reading a body is a free task, the empty account has no allowance, and Ben's is his own.
  await expect(Promise.all([read("ada"), check(""), check("ben")])).resolves.toHaveLength(3);
  const key = new Uint8Array(32);
  const { sealed } = await run("ada", "sealConversation", '{"messages":[{"content":"Geese"}]}', key);
  await expect(run("ada", "findInConversation", sealed, key, "geese", "contains")).resolves.toBe(true);
  cloud.clock.now += 60_000;
  await expect(check("ada")).resolves.toHaveProperty("patterns");
});

test("long texts may be searched one after the other, as each takes its time", async () => {
  const cloud = startTestCloud({ heavyThread: new URL("thread.ts", import.meta.url) });
  onTestFinished(() => cloud.close());
  const { run } = cloud.use(createHeavyWork);
  const none = { profile: undefined, names: new Map(), packs: [], rules: [] };
  const plan = { ...none, mode: "secrets", readsStandIns: false, leadsBack: true } as const;
  const state = createTextScreen(plan, { takeTime: (search) => search(), act: () => {} }).save();
  async function searchTwice(accountId: string, text: string) {
    const task = { texts: [{ text, as: "further" }] } as const;
    // 770,000 characters have a usual time of 500 + 770,000 / 120, some 6,900 ms, if
    // `MAX_CHARACTERS` allows as many, which covers the six seconds. Ben's ten characters have
    // barely more than 500 ms, so his second search is refused.
    const search = () => run(accountId, "runScreenJob", { accountId, plan, state, task, known: new Map() });
    const first = search();
    cloud.clock.now += 6_000;
    await Promise.all([first, search()]);
  }
  await searchTwice("ada", "Geese fly. ".repeat(70_000));
  await expect(searchTwice("ben", "Geese fly.")).rejects.toMatchObject({ status: 429 });
});

test("a script with rules may send letters of a few pages one after the other on a busy computer", async () => {
  const cloud = startTestCloud({ heavyThread: new URL("thread.ts", import.meta.url) });
  onTestFinished(() => cloud.close());
  const { run } = cloud.use(createHeavyWork);
  // 22,000 characters have a usual time of 500 + 22,000 / 120, some 683 ms. Thirty searches of 400
  // ms stay below it one by one, though they add up to 12 seconds; the one of nine seconds goes
  // far beyond, and the next is refused.
  const search = async (ms: number) => {
    const searched = run(
      "ada",
      "findSpans",
      { source: "goose", flags: "" },
      "Geese fly. ".repeat(2_000),
      9_000,
    );
    cloud.clock.now += ms;
    await searched;
  };
  for (let letter = 0; letter < 30; letter++) await search(400);
  await search(9_000);
  await expect(search(0)).rejects.toMatchObject({ status: 429 });
});

test("a script with an installed pattern may ask hundreds of short questions a minute on a busy computer", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  expect((await user.post("/v1/templates/redaction-us-ssn/install", {})).status).toBe(200);
  const asked = { accountId: user.id, purpose: "gateway", prompt: "", privacyMode: "smart" } as const;
  const turn = cloud.use(createTurnResolver)({ ...asked, conversationId: undefined });
  const { open } = cloud.use(createPolicyPre);
  // Taken before the spy replaces it, or the mock would call itself without end.
  const { matcher } = RE2JS.prototype;
  const search = vi.spyOn(RE2JS.prototype, "matcher").mockImplementation(function (this: RE2JS, text) {
    cloud.clock.now += 18;
    return matcher.call(this, text);
  });
  onTestFinished(() => search.mockRestore());
  // The number makes every text a new one, so finds from an earlier question can't spare the
  // search. At 18 ms for each matcher, 300 questions take at least 5.4 seconds.
  const hide = (at: number) => open(turn).hide(`Ticket ${at}, 078-05-1120`);
  for (let at = 0; at < 300; at++) expect(await hide(at)).toMatch(/^Ticket \d+, \[SSN_REDACTED_1\]$/);
});

test("more text than any model can read is refused before it is searched; pictures are no text, but what a tool read is", () => {
  const [text, picture] = ["word ".repeat(1_000_000), "QUJD".repeat(1_500_000)];
  const ask =
    (...messages: object[]) =>
    () =>
      readQuestion(JSON.stringify({ messages }));
  // The long text is in an earlier message, so the whole conversation must count and not just the
  // last question.
  expect(ask({ role: "user", content: text }, { role: "user", content: "And?" })).toThrow("more text than");
  expect(ask({ content: [{ source: { type: "base64", data: picture } }] })).not.toThrow();
  // The URL-safe alphabet has "-" and "_", and padding may follow; such data must still pass as a
  // picture.
  const urlSafe = `_9j-${picture}==`;
  expect(ask({ parts: [{ inlineData: { mimeType: "image/jpeg", data: urlSafe } }] })).not.toThrow();
  // The same letters under the same key count as text here, because they are a tool's input.
  expect(ask({ content: [{ type: "tool_use", input: { data: picture } }] })).toThrow("more text than");
});

test("a question that hundreds of rules search goes to a thread, though it is short", async () => {
  const vendors = await startTestVendors();
  onTestFinished(() => vendors.stop());
  const cloud = startTestCloud({
    heavyThread: new URL("thread.ts", import.meta.url),
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
  });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  // `use` gives the service the same object, so the spy sees the calls that requests cause.
  const screen = vi.spyOn(cloud.use(createHeavyWork), "screen");
  const ask = () => user.post("/v1/orchestrate", { prompt: "geese ".repeat(5_000), mode: "single" });
  expect((await ask()).status).toBe(200);
  // The same 30,000 characters are asked before and after the import, so only the 190 rules can
  // make the difference.
  expect(screen).not.toHaveBeenCalled();
  const rules = Array(190).fill("- {type: blocked_phrases, params: {phrases: [duck]}}");
  const yaml = ["kind: policy", "id: ducks", "version: 1.0.0", "name: Ducks", "rules:", ...rules].join("\n");
  expect((await user.post("/v1/dwp/import", { yaml })).status).toBe(200);
  expect((await ask()).status).toBe(200);
  expect(screen).toHaveBeenCalled();
});
