/** A Smart answer on its way from the vendor through the daemon and the core to the window. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createLiveAnswers } from "#core/runtime/models/liveAnswers.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";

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
afterEach(async () => {
  await daemon.stop();
  expect(daemon.logged).toEqual([]);
});

const ask = (prompt: string) =>
  chat.send({
    ...{ sessionId: "s", turnId: "t1", prompt, messages: [], mode: "single" },
    ...{ contextEnabled: false, saveHistory: false },
  });

test("the window reads along, with its own details in the place of what the vendor saw", async () => {
  let end = () => {};
  const holdUntil = new Promise<void>((resolve) => (end = resolve));
  daemon.answerWith(({ turns }) => {
    const [token] = /\[[A-Z0-9_]+\]/.exec(turns.at(-1)?.content ?? "") ?? [""];
    return { text: ["I write to ", token.slice(0, 4), `${token.slice(4)} now.`], holdUntil };
  });
  const answer = ask("Write to ada@example.org");
  await vi.waitFor(() => expect(written.join("")).toBe("I write to ada@example.org now."));
  end();
  expect((await answer).content).toBe("I write to ada@example.org now.");
});

test("a stopped answer ends at the vendor too, and what was written of it is paid for", async () => {
  daemon.answerWith(() => ({ text: "Once upon a time", ending: "stall" }));
  const answer = ask("Tell me a story");
  const refused = expect(answer).rejects.toMatchObject({ code: "ANSWER_STOPPED" });
  await vi.waitFor(() => expect(written.join("")).toContain("Once"));
  expect(chat.stop({ turnId: "t1" })).toEqual({ stopped: true });
  await refused;
  expect(await daemon.questions.at(-1)?.outcome).toBe("aborted");
  await vi.waitFor(async () =>
    expect((await daemon.client.request("GET_USAGE_DASHBOARD")).vendorSpend ?? []).not.toEqual([]),
  );
  expect(chat.stop({ turnId: "t1" })).toEqual({ stopped: false });
});
