/** A Smart answer on its way from the vendor through the daemon and the core to the window. */
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createLiveAnswers } from "#core/runtime/models/liveAnswers.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";

/**
 * Starts anew with every test. The written array holds the pieces of text in the order in which
 * the window receives them, so joining them gives what a reader sees at that moment, and chat is
 * the core's side of the same daemon.
 */
let daemon: TestDaemon;
let written: string[];
let chat: ReturnType<typeof createChatRuntimeProvider>;
beforeEach(async () => {
  daemon = await startTestDaemon();
  await daemon.signIn();
  await daemon.connect();
  written = [];
  const live = createLiveAnswers((_, payload) => void written.push((payload as { text: string }).text));
  chat = createChatRuntimeProvider(daemon.client, undefined, undefined, undefined, live);
});
// The log is compared after the stop, so that a complaint made while stopping counts too. A test
// in which the daemon logs anything fails here, even if its own expectations held.
afterEach(async () => {
  await daemon.stop();
  expect(daemon.logged).toEqual([]);
});

/**
 * The options are spread last and so win over the defaults. The turn is "t1" for every question,
 * which is the name that the stopping tests hand to chat.stop.
 */
const ask = (prompt: string, options: { mode?: "single" | "compare"; saveHistory?: boolean } = {}) =>
  chat.send({
    ...{ sessionId: "s", turnId: "t1", prompt, messages: [], mode: "single" },
    ...{ contextEnabled: false, saveHistory: false, ...options },
  });

test("the window reads along, with its own details in the place of what the vendor saw", async () => {
  // The function given to a Promise runs at once, so end is already the resolver when the vendor
  // is asked. Until it is called, the vendor's answer stays open.
  let end = () => {};
  const holdUntil = new Promise<void>((resolve) => (end = resolve));
  daemon.answerWith(({ turns }) => {
    // Picks the placeholder out of the last turn, since the vendor gets that in the place of the
    // address.
    const [token] = /\[[A-Z0-9_]+\]/.exec(turns.at(-1)?.content ?? "") ?? [""];
    // The placeholder is cut after four characters, so it arrives in two pieces: [EMAIL_ADDRESS_1]
    // would come as "[EMA" and "IL_ADDRESS_1] now.". Replacing within single pieces would miss it.
    return { text: ["I write to ", token.slice(0, 4), `${token.slice(4)} now.`], holdUntil };
  });
  const answer = ask("Write to ada@example.org");
  // The vendor is still held here, so this passes only if the text shows before the answer has
  // ended.
  await vi.waitFor(() => expect(written.join("")).toBe("I write to ada@example.org now."));
  end();
  expect((await answer).content).toBe("I write to ada@example.org now.");
});

test("of several models side by side, the first one's answer shows while the others still write", async () => {
  await daemon.connect("anthropic");
  let end = () => {};
  const holdUntil = new Promise<void>((resolve) => (end = resolve));
  daemon.answerWith(({ protocol }) =>
    protocol === "anthropic" ? { text: "South.", holdUntil } : { text: "North." },
  );
  const answer = ask("Where do geese go?", { mode: "compare" });
  await vi.waitFor(() => expect(written.join("")).toContain("> North."));
  // The second answer is open until end() is called, and its text must not show before that.
  expect(written.join("")).not.toContain("South");
  end();
  const { content } = await answer;
  expect(content).toContain("> South.");
  // The last piece may wait for others when the whole answer arrives.
  expect(content.slice(0, written.join("").length)).toBe(written.join(""));
});

test.each(["SQLITE_FULL", "SQLITE_READONLY"])(
  "an answer that is paid for comes whole with %s",
  async (code) => {
    await daemon.connect("anthropic");
    // All statements of better-sqlite3 share one prototype, and a throwaway database is enough to
    // reach it. Replacing run there makes the daemon's own writes fail, while get and all go on
    // reading.
    const statement = Object.getPrototypeOf(new Database(":memory:").prepare("SELECT 1"));
    const writes = vi.spyOn(statement, "run").mockImplementation(() => {
      throw Object.assign(new Error("nothing can be written"), { code });
    });
    // The prototype outlives this test, so without the restore every later test would be unable to
    // write.
    onTestFinished(() => writes.mockRestore());
    expect((await ask("Hello")).content).toBe("Heard: Hello");
    expect((await ask("Hello", { mode: "compare" })).content.match(/Heard: Hello/g)).toHaveLength(2);
  },
);

test.each([
  ["single", /"Once upon a time\\n.*You stopped it/],
  ["compare", /"\*\*[^"]*> Once upon a time\\n\\n\*This answer is cut off\. You stopped it/],
] as const)(
  "what was written of a stopped answer (%s) is in the history, and says that it is not whole",
  async (mode, kept) => {
    await daemon.connect("anthropic");
    // Of two, only the first one gets to its end.
    const ending = mode === "single" ? "stall" : undefined;
    // With one model, that model itself must stall, or there would be nothing to stop. In a
    // comparison ending is undefined, the spread adds no field, and the first answer completes
    // while the other stalls without a word.
    daemon.answerWith(({ protocol }) =>
      protocol === "anthropic"
        ? { text: "", ending: "stall" }
        : { text: "Once upon a time", ...(ending && { ending }) },
    );
    // The expectation is attached before the stop, so that the rejection finds a handler whenever
    // it comes.
    const refused = expect(ask("Tell me a story", { mode, saveHistory: true })).rejects.toThrow("stopped");
    // Stopping sooner could leave nothing written, and then nothing to keep.
    await vi.waitFor(() => expect(written.join("")).toContain("Once"));
    await chat.stop({ turnId: "t1" });
    await refused;
    const { conversations } = await daemon.client.request("SEARCH_CONVERSATIONS", { query: "Once upon" });
    expect(conversations).toHaveLength(1);
    const [{ id }] = conversations as [{ id: string }];
    const { conversation } = await daemon.client.request("GET_CONVERSATION", { id });
    // JSON writes a line break as a backslash and an n, which is what the doubled backslashes in
    // the patterns match.
    expect(JSON.stringify(conversation?.messages)).toMatch(kept);
  },
);

test("of an answer that breaks off, what was read already stays and is paid for", async () => {
  daemon.answerWith(() => ({ text: "Once upon a time", ending: "break" }));
  const { content, usage } = await ask("Tell me a story");
  expect(content).toMatch(/^Once upon a time\n\n.*The vendor broke it off/);
  // A break does not reject as a stop does: the text comes back with a remark below it, and its
  // tokens are counted.
  expect(usage.outputTokens).toBeGreaterThan(0);
});

test.each(["compare", "debate", "council"] as const)(
  "of several models (%s), one that breaks off has its part in the price",
  async (mode) => {
    await daemon.connect("anthropic");
    daemon.answerWith(({ protocol }) =>
      protocol === "anthropic" ? { text: "South or ".repeat(9), ending: "break" } : { text: "North." },
    );
    const { client } = daemon;
    const { result } = await client.request("ORCHESTRATE_CHAT", { prompt: "Geese?", mode });
    const { usage, vendorSpend } = await client.request("GET_USAGE_DASHBOARD");
    // One entry for each of the two vendors, so the one that broke off is charged as well. The
    // total in the result must then equal the dashboard's, which in a fresh daemon holds nothing
    // but this question.
    expect(vendorSpend).toHaveLength(2);
    expect(result?.usage?.output_tokens).toBe(usage?.outputTokens);
  },
);

test("a stopped comparison costs what its whole answers have cost too", async () => {
  await daemon.connect("anthropic");
  daemon.answerWith(({ protocol }) =>
    protocol === "anthropic" ? { text: "South", ending: "stall" } : { text: "North." },
  );
  const { client } = daemon;
  const heard = vi.fn();
  // Taken before the question, so that the difference at the end is the cost of this comparison
  // alone.
  const before = (await client.request("GET_USAGE_DASHBOARD")).usage;
  // Following starts before the question is sent, or the first piece could pass unheard.
  const followed = await client.subscribe("FOLLOW_ANSWER", { turn_id: "t1" }, heard);
  const reply = client.request("ORCHESTRATE_CHAT", { turn_id: "t1", prompt: "Geese?", mode: "compare" });
  await vi.waitFor(() => expect(heard).toHaveBeenCalled());
  // Nobody calls stop here. Closing the only follower while the second vendor stalls ends the
  // comparison, and the reply still resolves with its usage.
  followed.close();
  const usage = (await reply).result?.usage;
  const after = (await client.request("GET_USAGE_DASHBOARD")).usage;
  expect(usage?.output_tokens).toBe(Number(after?.outputTokens) - Number(before?.outputTokens));
});

test("a stopped answer ends at the vendor too, and what was written of it is paid for", async () => {
  daemon.answerWith(() => ({ text: "Once upon a time", ending: "stall" }));
  const answer = ask("Tell me a story");
  const refused = expect(answer).rejects.toMatchObject({ code: "ANSWER_STOPPED" });
  await vi.waitFor(() => expect(written.join("")).toContain("Once"));
  expect(await chat.stop({ turnId: "t1" })).toEqual({ stopped: true });
  await refused;
  expect(await daemon.questions.at(-1)?.outcome).toBe("aborted");
  // The spend may be entered after the refusal has reached the window, hence the waiting. A
  // missing list counts as an empty one.
  await vi.waitFor(async () =>
    expect((await daemon.client.request("GET_USAGE_DASHBOARD")).vendorSpend ?? []).not.toEqual([]),
  );
  // The turn is over, so a second stop finds nothing to end and says so without failing.
  expect(await chat.stop({ turnId: "t1" })).toEqual({ stopped: false });
});
