/** The roads of a turn over the real bridge contract: nothing that was typed is lost, whatever fails on the way. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../../dev/answers.ts";
import { type Answers, createFakeBridge, type FakeBridge } from "../../../dev/fakeBridge.ts";
import type { Project } from "../../lib/bridge/index.ts";
import { continueInChat, leaveChat, removeFromChat, writeChatDraft } from "../../lib/chatDraft.ts";
import { followTexts, isTextKept, leaveTexts, restoreKeptTexts } from "../../lib/keptTexts.ts";
import type { AnswerTrace } from "../../trace/answerTrace.ts";
import { composerDraft, createDraft, type Draft } from "./draft.ts";
import type { CostEstimate, SpendingApi, SpendLimits } from "./spending/api.ts";
import { createWorkbench } from "./workbench.ts";

/**
 * Shared by the whole file and replaced before each test. `open` lays a test's own handlers over
 * the sample ones with `fake.answer`, `fake.sent(channel)` lists what went out on a channel, and
 * `fake.emit` plays an event of the local service.
 */
let fake: FakeBridge;
/**
 * Both start as functions that do nothing, so `afterEach` can call them without asking whether the
 * test has opened a workbench or has answered a question.
 */
let stop = () => {};
let stopAnswering = () => {};
const onTrace = vi.fn<(trace: AnswerTrace | null) => void>();

// The bridge has to stand on the global object before `open` creates a workbench. `onTrace` is
// created once for the file, so its calls are cleared here, or a test would count the traces of
// the one before it.
beforeEach(() => {
  fake = createFakeBridge(sampleAnswers());
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  onTrace.mockClear();
});
// The workbench is ended while the bridge is still there, and the bridge goes last. Real timers
// come back here and not at the end of the test that fakes them, so a failed expectation in that
// test leaves no later one waiting on a clock that stands still.
afterEach(() => {
  stop();
  stopAnswering();
  vi.useRealTimers();
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

/**
 * Makes a handler that throws as soon as it is called. The fields of `more` are copied onto the
 * error itself, which is where `serviceFailed` looks for `code` and `details`.
 */
const failing =
  (message: string, more: object = {}) =>
  () => {
    throw Object.assign(new Error(message), more);
  };

/**
 * Opens a workbench the way a page does: the handlers and the stored mode come first, then it is
 * created, entered and started, and then its first reads get time to finish. `state` is the
 * store's `getState` and not a snapshot, so each `state()` in a test reads the present moment.
 */
async function open(
  answers: Answers = {},
  {
    spending,
    mode = "smart",
    draft = createDraft(),
  }: { spending?: SpendingApi; mode?: "smart" | "private" | "incognito"; draft?: Draft } = {},
) {
  fake.answer(answers);
  localStorage.setItem("corvane.controlStrip.v1", JSON.stringify({ mode, strategy: "single" }));
  const workbench = createWorkbench({
    onTrace,
    activeProject: () => ({ id: "p1", title: "Harbour Library" }) as Project,
    focusComposer: () => {},
    draft,
    ...(spending ? { spending } : {}),
  });
  // Both calls hand back the function that undoes them. Tests call `enter` again to play a return
  // to the page, which is also when a conversation handed over by `continueInChat` is taken into a
  // workbench that is already open.
  const [leave, end] = [workbench.enter(), workbench.start()];
  stop = () => {
    leave();
    end();
  };
  await settled();
  return { ...workbench, state: workbench.store.getState };
}
/**
 * Five milliseconds of the timer's clock let promises that are already resolved run through their
 * chains. It is too short for an estimate, so tests that need one wait 450 ms or poll for it, and
 * under fake timers it ends only when the clock is moved by hand.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

test("a cloud turn carries what the contract takes, and its answer goes to the trace", async () => {
  // The sample's shared settings would replace the stored strategy: the test of shared strategies
  // finds "council" after the same opening. With `commands.state` failing, the stored "single"
  // stays, and the payload below can name it.
  const { draft, sendChatTurn, state } = await open({ "commands.state": failing("none") });
  draft.set("  Do we strengthen the floor?  ");
  await sendChatTurn();
  // `toEqual` compares the whole payload, so a key too many fails as well. The road adds `model`,
  // `answeredHere`, `continuedFrom` and `confirmOverLimit` only when they apply, and a first plain
  // question has none of them. The prompt comes without its outer spaces because `sendTurn` trims
  // it.
  expect(fake.sent("chat.send")).toEqual([
    {
      sessionId: state().sessionId,
      prompt: "Do we strengthen the floor?",
      messages: [],
      mode: "single",
      contextEnabled: true,
      saveHistory: true,
      verifyLevel: "basic",
      turnId: expect.any(String),
    },
  ]);
  expect(state().thread.map(({ role }) => role)).toEqual(["user", "assistant"]);
  expect(draft.get()).toBe("");
  expect(onTrace).toHaveBeenCalledWith(expect.objectContaining({ vendor: "Mistral" }));
});

// Counts what is left of a long thread. 130 short messages and the long one make 131 that could go
// along, while the divider and the empty entry do not count. 100 are sent, so 31 stay behind, and
// the long text is still the last one.
test("a thread of any length goes on", async () => {
  const { sendChatTurn, store } = await open();
  const entry = (index: number, content: string) =>
    ({ id: String(index), role: index % 2 ? "assistant" : "user", content }) as const;
  store.setState({
    thread: [
      ...Array.from({ length: 130 }, (_, index) => entry(index, `message ${index}`)),
      { id: "d", role: "divider", content: "Switched to Smart" },
      entry(131, "x".repeat(200_000)),
      entry(133, ""),
    ],
  });
  await sendChatTurn("Go on");
  const [{ messages }] = fake.sent("chat.send") as [{ messages: { content: string }[] }];
  expect(messages).toHaveLength(100);
  // Who asks for the next chapter of a long text goes on about its end.
  expect(messages.at(-1)?.content).toHaveLength(200_000);
  expect(store.getState().error).toBe("");
});

// Three texts meet in one composer. Sending takes the first out, "and another" is typed, and the
// spoken one finds the chat busy and is put in front of it. When the turn fails, `takeBack` puts
// the first question in front of both, which gives the order expected below.
test("a failed turn gives its text back in front of what was typed meanwhile", async () => {
  let fail = (_: Error) => {};
  const { draft, sendChatTurn, state } = await open({
    "chat.send": () => new Promise((_, reject) => (fail = reject)),
  });
  draft.set("The long question");
  const turn = sendChatTurn();
  draft.set("and another");
  // Gives the request time to reach its handler. `fail` is a function without effect until that
  // handler has run, and calling it too early would leave the turn waiting forever.
  await settled();
  await sendChatTurn("spoken meanwhile");
  // The error has no code. Its message alone matches `ASKS_FOR_SIGN_IN`, and that is what turns
  // `missing` into "account".
  fail(new Error("Please sign in to Driftwell first"));
  await turn;
  expect(draft.get()).toBe("The long question\n\nspoken meanwhile\n\nand another");
  expect(state()).toMatchObject({
    thread: [],
    busy: false,
    missing: "account",
    error: "Please sign in to Driftwell first",
  });
});

test.each(["smart", "private"] as const)(
  "an answer in %s shows while it is written, and can be stopped",
  async (mode) => {
    // A promise that never settles. What the test sees can therefore come only from the written
    // pieces and from stopping or leaving, not from an answer or a failure. It is also why the
    // turns below are started with `void`: waiting for them would never end.
    const silent = () => new Promise<never>(() => {});
    const { draft, sendChatTurn, stopAnswer, newConversation, state } = await open(
      { "chat.send": silent, "primaryStage.dispatch": silent, "chat.stop": () => ({ stopped: true }) },
      { mode },
    );
    // Reads the id of the turn at the moment of writing, so each piece belongs to the turn that
    // runs then. Once no turn runs the id is empty.
    const write = (text: string) => fake.emit("chat.answerWritten", { turnId: state().turn?.id ?? "", text });

    void sendChatTurn("Which joists?");
    // Stopping on the very next line works because `ask` sets `busy` and `turn` before its first
    // wait. Nothing has been written yet, so the question leaves the thread and returns to the
    // composer, from where the next call without a text sends it again.
    stopAnswer();
    expect([state().thread, state().busy, draft.get()]).toEqual([[], false, "Which joists?"]);

    void sendChatTurn();
    const first = state().turn?.id ?? "";
    write("Those in the ");
    write("north");
    expect(state().written).toBe("Those in the north");
    // This time a part has been read. The question and that part stay in the thread, and the
    // composer gets nothing back.
    stopAnswer();
    expect(fake.sent("chat.stop").at(-1)).toEqual({ turnId: first });
    expect(state()).toMatchObject({ busy: false, written: "", error: "" });
    expect(state().thread.at(-1)).toMatchObject({
      content: "Those in the north",
      brokenOff: "You stopped this answer.",
    });

    void sendChatTurn("And the beams?");
    newConversation();
    // A late piece still carries the id of the stopped turn. It must not show up in the new
    // conversation, whose `written` stays empty.
    fake.emit("chat.answerWritten", { turnId: first, text: "too late" });
    expect(state()).toMatchObject({ thread: [], busy: false, written: "" });
    // Two stops came from `stopAnswer` and the third from `newConversation`, which ends the
    // running turn too.
    expect(fake.sent("chat.stop")).toHaveLength(3);
  },
);

// Follows a question that waits in `next`. Sending while busy leaves the text in the composer and
// only notes it with its mode. When the turn is over, `sendChatTurn` asks `isNext` whether the
// note still fits, and if so calls itself without a text, which sends what stands in the composer.
test("a question that is sent while the last answer is being saved goes out after it", async () => {
  let finish = () => {};
  const sample = sampleAnswers()["primaryStage.dispatch"];
  const answers: Answers = {
    "primaryStage.dispatch": async (turn) => {
      await new Promise<void>((resolve, reject) => {
        // Each dispatch puts its own `finish` here, so the variable belongs to the latest
        // question. The word "Broken" as the question chooses the failing end, which spares a
        // second set of handlers.
        finish = () => (turn.question === "Broken" ? reject(new Error("No connection")) : resolve());
      });
      return sample?.(turn) as never;
    },
    "chat.stop": () => ({ stopped: true }),
  };
  const { changeMode, draft, sendChatTurn, stopAnswer, state } = await open(answers, { mode: "private" });
  const asked = () =>
    fake.sent("primaryStage.dispatch").map((turn) => (turn as { question: string }).question);
  const finishAnswer = async () => {
    finish();
    await settled();
  };
  /** Sends the first question, and the second one before its answer is there. */
  const askBoth = async (first: string, second: string) => {
    void sendChatTurn(first);
    await settled();
    // With a piece already written, a failure or a stop leaves the first question in the thread.
    // Otherwise it would come back into the composer and mix with the second one that the test
    // compares.
    fake.emit("chat.answerWritten", { turnId: state().turn?.id ?? "", text: "Those in the north" });
    draft.set(second);
    await sendChatTurn();
    expect(draft.get()).toBe(second);
  };

  await askBoth("Which joists?", "And the beams?");
  await finishAnswer();
  expect(asked()).toEqual(["Which joists?", "And the beams?"]);
  // `toMatchObject` wants arrays of equal length, so the two empty objects say that exactly two
  // messages went along: the first question and its finished answer. Had the second question gone
  // out before that answer was in the thread, there would be fewer.
  expect(fake.sent("primaryStage.dispatch").at(-1)).toMatchObject({ messages: [{}, {}] });
  expect(draft.get()).toBe("");
  // The second question has its own held answer, which must be finished before the rounds below
  // can start with a chat that is not busy.
  await finishAnswer();
  expect(state().busy).toBe(false);

  // Four things that cancel a waiting question: another text in the composer, a stop, a failure
  // and another mode. "Elsewhere" has to be the last, because it leaves the chat in Smart, where a
  // further round would no longer reach `primaryStage.dispatch`.
  const changes: [string, () => unknown][] = [
    ["Changed", () => draft.set("Not yet")],
    ["Stopped", stopAnswer],
    ["Broken", () => {}],
    ["Elsewhere", () => changeMode("smart")],
  ];
  for (const [first, change] of changes) {
    await askBoth(first, "Later");
    change();
    await finishAnswer();
    expect(state().next).toBe(null);
    expect([asked().at(-1), state().busy, draft.get()]).toEqual([
      first,
      false,
      first === "Changed" ? "Not yet" : "Later",
    ]);
  }
  // Guards the round "Elsewhere" above all: a text that was sent off in Private must not go to the
  // service merely because the mode is Smart by the time the answer ends.
  expect(fake.sent("chat.send")).toEqual([]);
});

// The branch of `ask` for a failure after a part was written. The question stays, the part is
// added as an answer with `brokenOff`, and `error` stays empty because the reason already stands
// under that answer.
test("what was written of an answer stays when the local service dies over it", async () => {
  let fail = (_: Error) => {};
  const { draft, newConversation, sendChatTurn, state } = await open({
    "chat.send": () => new Promise((_, reject) => (fail = reject)),
  });
  const turn = sendChatTurn("Which joists?");
  await settled();
  fake.emit("chat.answerWritten", { turnId: state().turn?.id ?? "", text: "Those in the north" });
  fail(new Error("The local service is not running."));
  await turn;
  expect(state()).toMatchObject({ busy: false, written: "", error: "" });
  expect(state().thread).toMatchObject([
    { content: "Which joists?" },
    {
      content: "Those in the north",
      brokenOff: "This answer broke off. The local service is not running.",
    },
  ]);
  expect(draft.get()).toBe("");
  // The composer is empty and yet its text counts as kept: the broken answer carries
  // `unkeptQuestion`, the question that would otherwise be lost if the window closed now.
  expect(isTextKept("composer")).toBe(true);
  // The chat now holds something that no history has, so leaving it may ask first. This says yes
  // to whatever is asked, and `afterEach` takes the answering away again.
  stopAnswering = answerQuestions(() => true);
  await newConversation();
  expect(isTextKept("composer")).toBe(false);
});

test.each([
  ["private", true],
  ["incognito", false],
] as const)("a question in %s that waits for its answer outlasts a crash: %s", async (mode, isKept) => {
  const silent = () => new Promise<never>(() => {});
  const answers = { "chat.send": silent, "primaryStage.dispatch": silent };
  const { sendChatTurn, newConversation } = await open(answers, { mode });
  // The check on the next line runs without any wait between, so the question has to be kept in
  // the same step in which it is sent. A crash right after sending leaves no later moment to do
  // it.
  void sendChatTurn("Which joists?");
  expect(isTextKept("composer")).toBe(isKept);
  newConversation();
  expect(isTextKept("composer")).toBe(false);
});

// Leaving the page does not end the turn. The answer joins the thread while nobody looks, its
// trace is held back, and the next `enter` hands that trace over.
test("the conversation outlasts a look at another page, and its answer arrives meanwhile", async () => {
  let answer = () => {};
  const sample = sampleAnswers()["chat.send"];
  const { enter, sendChatTurn, state } = await open({
    "chat.send": async (turn) => {
      await new Promise<void>((resolve) => (answer = resolve));
      return sample?.(turn) as never;
    },
  });
  const leave = enter();
  const turn = sendChatTurn("Which joists?");
  await settled();
  leave();
  // Entering may already have reported a trace. Clearing here makes the next check speak only of
  // the time away from the page.
  onTrace.mockClear();
  answer();
  await turn;
  expect(state().thread).toHaveLength(2);
  expect(onTrace).not.toHaveBeenCalled();
  enter();
  expect(onTrace).toHaveBeenCalledWith(expect.objectContaining({ vendor: "Mistral" }));
});

test("while the local service is not running, nobody is asked to sign in", async () => {
  const message = "Corvane's local service is not running.";
  const { changeMode, draft, sendChatTurn, state } = await open({
    "account.getStatus": () => ({ state: "unavailable", persistence: "none", message }),
  });
  // Puts the turn on the service's road, the only one on which `sendTurn` looks at the account.
  // For the state "unavailable" it shows the account's own message and leaves `missing` at null,
  // so no sign-in is offered.
  changeMode("smart");
  await sendChatTurn("Which joists?");
  expect(state()).toMatchObject({ missing: null, error: message });
  expect(draft.get()).toBe("Which joists?");
});

test("a text that was never in the composer is kept there when the user has to sign in", async () => {
  const { changeMode, draft, sendChatTurn, signIn, state } = await open({
    "account.getStatus": () => ({ state: "signed-out", persistence: "none", message: "Signed out" }),
  });
  // Without an account the chat opens where it can answer.
  expect(state().contextPlane).toBe("private-device");
  changeMode("smart");
  draft.set("typed");
  // A text that is passed in was never in the composer. `sendTurn` therefore gives it back before
  // it stops, in front of what was typed, or it would be gone.
  await sendChatTurn("spoken");
  expect(state().error).toBe("Sign in to Corvane to send this message.");
  expect(draft.get()).toBe("spoken\n\ntyped");

  fake.answer({
    "account.getStatus": () => ({ state: "signed-in", persistence: "secure-store", message: "Signed in" }),
  });
  await signIn();
  expect(state()).toMatchObject({ error: "", missing: null });
  // Sends "spoken" and "typed" together as one question, since both stand in the composer by now.
  // The empty composer afterwards shows that the sign-in really opened the road.
  await sendChatTurn();
  expect(draft.get()).toBe("");
});

test("a turn without a provider offers to connect one for as long as none is there", async () => {
  // The code decides here, not the wording: `MISSING_BY_CODE` turns `PROVIDER_NOT_CHOSEN` into
  // "provider".
  const refused = failing("Choose which vendor answers first.", { code: "PROVIDER_NOT_CHOSEN" });
  const { sendChatTurn, state, store } = await open(
    { "primaryStage.dispatch": refused },
    { mode: "private" },
  );
  await sendChatTurn("Which joists?");
  fake.answer({
    "account.getStatus": () => ({ state: "signed-in", persistence: "ephemeral", message: "Again" }),
  });
  fake.emit("system.statusChanged", {});
  // Waits for the new message to reach the store. Without that proof the next check could pass
  // simply because the status had not been read yet.
  await vi.waitFor(() => expect(state().account?.message).toBe("Again"));
  expect(state().missing).toBe("provider");
  // A provider is there as soon as a model is active. The notice goes in the same step, so the
  // check needs no wait.
  store.setState({ activeModel: { vendor: "ollama", modelId: "llama" } as never });
  expect(state()).toMatchObject({ missing: null, error: "" });
});

test("a private turn needs no account and is shaped on this computer", async () => {
  const { changeMode, sendChatTurn, state } = await open(
    { "account.getStatus": () => ({ state: "signed-out", persistence: "none", message: "Signed out" }) },
    { mode: "private" },
  );
  await sendChatTurn("Which joists?");
  const { sessionId } = state();
  expect(fake.sent("primaryStage.dispatch")).toEqual([
    {
      question: "Which joists?",
      messages: [],
      projectId: "p1",
      contextEnabled: true,
      sessionId,
      turnId: expect.any(String),
    },
  ]);
  // Entry 0 is the question and entry 1 its answer. The context comes from `askPrivately`, which
  // builds it from the reply's `sourceCount` and takes `enabled` from the moment of sending.
  expect(state().thread[1]?.meta).toMatchObject({
    usage: { inputTokens: 640, costUsd: 0.0016 },
    context: { enabled: true, count: 2 },
  });
  // A command and its reply stand in the thread but are no part of the talk. The next question
  // takes along two messages, not four.
  await sendChatTurn("/ai use mistral");
  await sendChatTurn("And which beams?");
  expect(fake.sent("primaryStage.dispatch").at(-1)).toMatchObject({
    messages: [{ role: "user", content: "Which joists?" }, { role: "assistant" }],
  });
  changeMode("incognito");
  expect(state()).toMatchObject({ contextPlane: "session-only", saveHistory: false, contextEnabled: false });
  expect(state().thread.at(-1)?.content).toBe("Switched to Incognito");
});

// First a finished preview is dropped when the text changes. Then the text changes while the
// preview is still on its way, and the late result must not appear beside a text it was not made
// for.
test("the preview of what will be sent is gone once the text is another one", async () => {
  const { draft, previewOutgoing, state } = await open({}, { mode: "private" });
  draft.set("Which joists?");
  await previewOutgoing();
  expect(state().preview).not.toBeNull();
  draft.set("Which beams?");
  expect(state().preview).toBeNull();
  const preview = previewOutgoing();
  draft.set("Which beams does Mara pay for?");
  await preview;
  expect(state().preview).toBeNull();
});

// The divider is asked for in the middle of a turn but placed after the answer. Otherwise an
// answer given in Private would stand below the line that says Smart.
test("a mode that is changed while an answer is written stands below that answer", async () => {
  const { changeMode, sendChatTurn, state } = await open({}, { mode: "private" });
  const turn = sendChatTurn("Which joists?");
  changeMode("smart");
  await turn;
  expect(state().thread.map(({ role }) => role)).toEqual(["user", "assistant", "divider"]);
});

test("what was said in private or in incognito goes to no model with a later question", async () => {
  const { changeMode, sendChatTurn } = await open({}, { mode: "private" });
  // Asks a question and returns the earlier questions that were sent with it. `messages` never
  // holds the question itself, which travels as `prompt`.
  const carried = async (question: string) => {
    await sendChatTurn(question);
    const { messages } = fake.sent("chat.send").at(-1) as { messages: { role: string; content: string }[] };
    return messages.flatMap(({ role, content }) => (role === "user" ? content : []));
  };
  await sendChatTurn("My debts?");
  changeMode("smart");
  expect(await carried("Which joists?")).toEqual([]);
  changeMode("incognito");
  expect(await carried("My doctor?")).toEqual(["Which joists?"]);
  // Within incognito the talk goes on, so its own earlier question comes along with the Smart one.
  // One line further, back in Smart, "My doctor?" is left out again.
  expect(await carried("And the other one?")).toEqual(["Which joists?", "My doctor?"]);
  changeMode("smart");
  expect(await carried("Which beams?")).toEqual(["Which joists?"]);
});

/**
 * Turns texts into messages by their place: even places are the user's, odd ones the assistant's.
 * "Peas?", "Yes." is thus one question with its answer.
 */
const said = (...texts: string[]) =>
  texts.map((content, at) => ({ role: at % 2 ? "assistant" : "user", content }));
/**
 * A conversation as the history hands it over. The part of `id` before the colon says where the
 * chat lies and the part after it is its session, which is why the same session can appear below
 * under several places.
 */
const stored = (id: string, ...texts: string[]) => ({
  ...{ id, tool: "dw-web", title: "Garden", timestamp: 1, source: "cloud", scope: "private", tier: "draft" },
  ...{ excerpt: "", messageCount: texts.length, truncated: false, messages: said(...texts) },
});
/**
 * Gives messages their ids by position. An undefined or left-out id adds no `id` key at all, so a
 * conversation can mix messages that the open chat can recognise with others that it can't.
 */
const withIds = (conversation: ReturnType<typeof stored>, ...ids: (string | undefined)[]) => ({
  ...conversation,
  messages: conversation.messages.map((message, at) => ({ ...message, ...(ids[at] && { id: ids[at] }) })),
});
const SESSION = "2bdc4793-cb24-43df-b71f-dbb4a8506ca0";

test.each([
  ["account", "smart", "chat.send"],
  ["private", "private", "primaryStage.dispatch"],
] as const)("a conversation of the history goes on where it lies: %s", async (place, mode, method) => {
  continueInChat(stored(`${place}:${SESSION}`, "What in spring?", "Peas."));
  // Opens in the opposite mode on purpose. If the turn still goes out on the expected channel, the
  // place of the conversation has decided it and not the mode that was stored.
  const { sendChatTurn, state } = await open({}, { mode: mode === "smart" ? "private" : "smart" });
  await sendChatTurn("And in summer?");
  expect(fake.sent(method)).toMatchObject([
    { sessionId: SESSION, messages: said("What in spring?", "Peas.") },
  ]);
  expect(state().thread).toHaveLength(4);
});

test("a private chat that an export has brought here goes on in private, with what was said", async () => {
  const moved = stored(`corvane-desktop:${SESSION}`, "My debts?", "None.");
  // The place `corvane-desktop` does not say that a chat is private, since Smart chats lie there
  // too. The mark on each message does, and it has to win over the Smart mode in which this window
  // opens.
  continueInChat({ ...moved, messages: moved.messages.map((one) => ({ ...one, isPrivate: true })) });
  const { sendChatTurn } = await open();
  await sendChatTurn("And my wages?");
  expect(fake.sent("chat.send")).toEqual([]);
  expect(fake.sent("primaryStage.dispatch")).toMatchObject([
    { sessionId: SESSION, messages: said("My debts?", "None.") },
  ]);
});

// Opening an imported chat while in Private or incognito must not make its messages private. They
// were said elsewhere, so they still go along after the change to Smart.
test.each(["private", "incognito"] as const)(
  "a chat of another assistant that was opened in %s goes along with a Smart question",
  async (mode) => {
    continueInChat(stored("chatgpt:garden", "What in spring?", "Peas."));
    const { changeMode, sendChatTurn } = await open({}, { mode });
    changeMode("smart");
    await sendChatTurn("And in summer?");
    expect(fake.sent("chat.send")).toMatchObject([{ messages: said("What in spring?", "Peas.") }]);
  },
);

test.each([
  ["a saved answer", {}, {}, ""],
  ["an answer in incognito", { contextPlane: "session-only" }, {}, "1 answer in it is"],
  ["an answer without Save", { saveHistory: false }, {}, "1 answer in it is"],
  ["an answer that no history took", {}, { unsaved: "disk-full" }, "1 answer in it is"],
] as const)("leaving the chat with %s", async (_, choice, reply, loss) => {
  const sample = sampleAnswers()["chat.send"];
  const { enter, newConversation, sendChatTurn, state, store } = await open({
    "chat.send": async (turn) => ({ ...((await sample?.(turn)) as object), ...reply }) as never,
  });
  // Answers no to every question at first, so a chat with something to lose must stay as it is. It
  // also records the text of each question for the comparison below.
  const asked = vi.fn<(text: string) => boolean>(() => false);
  stopAnswering = answerQuestions(asked);
  store.setState(choice);
  await sendChatTurn("Which joists?");
  // The two ways out of a chat: an empty new one, and another one from the history. The second
  // only hands the conversation over, and the `enter` in the loop takes it in.
  const leave = [newConversation, () => continueInChat(stored(`account:${SESSION}`, "Peas?", "Yes."))];
  for (const go of leave) {
    asked.mockClear();
    await go();
    enter();
    await settled();
    // With a loss exactly one question is asked on each way out, and without one none at all. "1
    // answer in it is" is the part of the sentence that changes with the count.
    const texts = loss ? [[expect.stringContaining(`Leave this chat? ${loss} saved nowhere`)]] : [];
    expect(asked.mock.calls).toEqual(texts);
    if (loss) expect(state().thread[0]?.content).toBe("Which joists?");
  }
  asked.mockReturnValue(true);
  await newConversation();
  expect(state().thread).toEqual([]);
});

test("a question without an answer yet goes back to the composer when its chat is left", async () => {
  const { draft, newConversation, sendChatTurn, state } = await open({
    "chat.send": () => new Promise<never>(() => {}),
  });
  void sendChatTurn("Which joists?");
  await newConversation();
  expect([state().thread, draft.get()]).toEqual([[], "Which joists?"]);
});

test("the open chat keeps all it has when it is continued from the history", async () => {
  const { enter, sendChatTurn, state, store } = await open();
  await sendChatTurn("Which joists?");
  store.setState({ saveHistory: false });
  await sendChatTurn("And which beams?");
  const { thread, sessionId } = state();
  const texts = ["Which joists?", "Shortened.", "Which nails?", "Long ones."];
  // The history knows the first two messages by id, one in a shortened form, and two more that the
  // window has not seen. The unsaved second turn is known to the window alone.
  continueInChat(withIds(stored(`account:${sessionId}`, ...texts), thread[0]?.id, thread[1]?.id));
  enter();
  expect(state().sessionId).toBe(sessionId);
  // Neither side simply wins. For known ids the window keeps its own full text, the two new
  // messages are inserted after them at place 2, and the unsaved turn follows, so four entries
  // become six.
  expect(state().thread.map(({ content }) => content)).toEqual(
    thread.map(({ content }) => content).toSpliced(2, 0, "Which nails?", "Long ones."),
  );
});

// A text typed in Private is still in the composer when opening an account chat moves the window
// to the cloud. It must not be sent out for an estimate just because of that move.
test("what was typed for Private is not estimated by the account because a Smart chat is opened", async () => {
  const estimate = vi.fn(spendingWith(null).estimate);
  const { draft, enter, state } = await open(
    {},
    { mode: "private", spending: { ...spendingWith(null), estimate } },
  );
  draft.set("My debts");
  continueInChat(stored(`account:${SESSION}`, "What in spring?", "Peas."));
  enter();
  await settled();
  expect([state().contextPlane, state().estimateState.status]).toEqual(["cloud", "ready"]);
  draft.set("My peas");
  await vi.waitFor(() => expect(estimate).toHaveBeenCalled());
  // The outer array must match in length too, so there was exactly one call. An estimate of "My
  // debts" would stand here as an additional one.
  expect(estimate.mock.calls).toMatchObject([[{ prompt: "My peas" }]]);
});

test("what the web chat said in private goes along with no Smart question", async () => {
  const conversation = stored(`account:${SESSION}`, "My debts?", "None.", "What in spring?", "Peas.");
  // Marks the first question and its answer as private and leaves the later pair as it was. Only
  // that later pair may be sent below.
  const messages = conversation.messages.map((one, at) => (at < 2 ? { ...one, isPrivate: true } : one));
  continueInChat({ ...conversation, messages });
  const { sendChatTurn } = await open();
  await sendChatTurn("And in summer?");
  // There the local service sees who may have its text.
  const continuedFrom = `account:${SESSION}`;
  expect(fake.sent("chat.send")).toMatchObject([
    { messages: said("What in spring?", "Peas."), continuedFrom },
  ]);
});

test("a very long conversation goes on from its newest messages, below a line that counts the others", async () => {
  // 2,000 messages are counted and two are brought along, which gives the 1,998 in the line. That
  // line is a divider and so goes to no model.
  continueInChat({ ...stored(`account:${SESSION}`, "Peas?", "Yes."), messageCount: 2_000, truncated: true });
  const { sendChatTurn, state } = await open();
  await sendChatTurn("What did we say last?");
  expect(state().thread[0]).toMatchObject({
    role: "divider",
    content: "1,998 earlier messages stand in Memory",
  });
  expect(fake.sent("chat.send")).toMatchObject([{ messages: said("Peas?", "Yes.") }]);
});

test("what the phone adds to a very long conversation stands in it, below all that stood there", async () => {
  const all = ["Peas?", "Yes.", "Beans?", "Those too.", "Kale?", "In autumn."];
  // Cuts a window of messages out of a longer chat and uses each text as its own id. `read(0, 4)`
  // and `read(2, 6)` share "Beans?" and "Those too.", and by these two the later reading is joined
  // to the first.
  const read = (from: number, to: number) => {
    const texts = all.slice(from, to);
    const newest = withIds(stored(`account:${SESSION}`, ...texts), ...texts);
    return { ...newest, messageCount: 504, truncated: true };
  };
  continueInChat(read(0, 4));
  const { state } = await open({ "history.get": () => ({ conversation: read(0, 4) }) });
  fake.answer({ "history.get": () => ({ conversation: read(2, 6) }) });
  fake.emit("history.changed", {});
  await settled();
  // The first entry is the line that counts the earlier messages and is cut off here. "Peas?" and
  // "Yes." are missing from the second reading and must stand all the same.
  expect(
    state()
      .thread.slice(1)
      .map(({ content }) => content),
  ).toEqual(all);
});

test("what the web app adds to the open conversation stands in it, once and in order, also in the same words", async () => {
  const { sendChatTurn, state } = await open();
  await sendChatTurn("What in spring?");
  await sendChatTurn("Go on");
  const [question, answer, later, last] = state().thread;
  const texts = ["What in spring?", String(answer?.content), "Go on", "Beans.", "Go on"];
  fake.answer({
    "history.get": ({ id }) => {
      expect(id).toBe(`account:${state().sessionId}`);
      // Six ids for six messages. "Go on" appears twice under different ids, so both must stay,
      // while the last id is the window's own and keeps its full text instead of "Kale,
      // shortened.".
      const ids = [question?.id, answer?.id, "elsewhere", "elsewhere:answer", later?.id, last?.id];
      return { conversation: withIds(stored(id, ...texts, "Kale, shortened."), ...ids) };
    },
  });
  // The second round brings exactly the same reading again. Whatever was recognised by its words
  // or simply added would now stand twice.
  for (let times = 0; times < 2; times++) {
    fake.emit("history.changed", {});
    await settled();
    expect(state().thread.map(({ content }) => content)).toEqual([...texts, last?.content]);
  }

  // Asked again elsewhere, the answer is another one.
  fake.answer({
    "history.get": ({ id }) => ({
      conversation: withIds(stored(id, "Go on", "Peas."), "elsewhere", "elsewhere:again"),
    }),
  });
  fake.emit("history.changed", {});
  await settled();
  // The new reading holds the question "elsewhere" with another answer id. "Peas." takes the place
  // of "Beans.", and messages that this short reading does not mention stay where they are.
  expect(state().thread.map(({ content }) => content)).toEqual(
    expect.arrayContaining(["Peas.", last?.content]),
  );
  expect(state().thread.map(({ content }) => content)).not.toContain("Beans.");
});

test("what another device adds to a private chat, or to a Smart one that no account gets, goes along with the next question", async () => {
  for (const [place, texts] of Object.entries({
    private: ["My debts?", "None."],
    "corvane-desktop": ["Which joists?", "Long ones."],
  })) {
    const id = `${place}:${SESSION}`;
    continueInChat(stored(id, ...texts));
    const { state, newConversation } = await open({}, { mode: place === "private" ? "private" : "smart" });
    const all = [...texts, "On the laptop", "So."];
    fake.answer({
      "history.get": (asked) =>
        asked.id === id
          ? { conversation: stored(id, ...all) }
          : failing("It is no longer there.", { code: "CONVERSATION_UNKNOWN" })(),
    });
    fake.emit("history.changed", {});
    await settled();
    expect(state().thread.map(({ content }) => content)).toEqual(all);
    await newConversation();
  }
});

test("of a chat that was held with and without Local only, the part that was opened goes on", async () => {
  const parts = {
    "corvane-desktop": ["Which joists?", "Long ones."],
    account: ["Which nails?", "Short ones."],
  };
  // The same session lies in two places with different contents. The handler answers with the part
  // that was asked for, so reading the account's part by mistake would show "Which nails?" in the
  // thread.
  const answer = (place: keyof typeof parts) => stored(`${place}:${SESSION}`, ...parts[place]);
  continueInChat(answer("corvane-desktop"));
  const { state } = await open({
    "history.get": ({ id }) => ({ conversation: answer(id.split(":")[0] as keyof typeof parts) }),
  });
  fake.emit("history.changed", {});
  await settled();
  expect(state().thread.map(({ content }) => content)).toEqual(parts["corvane-desktop"]);
});

test("what another device adds while an answer is written stands in the chat after it", async () => {
  const id = `private:${SESSION}`;
  continueInChat(stored(id, "My debts?", "None."));
  const { sendChatTurn, state } = await open({}, { mode: "private" });
  const all = ["My debts?", "None."];
  const read = () => ({ conversation: stored(id, ...all) });
  const dispatch = sampleAnswers()["primaryStage.dispatch"];
  // Two orders of events. In the first round the news comes while the answer is being written. In
  // the second the history is already being read when the question goes out, and both are held
  // until the same moment.
  for (const isBeingRead of [false, true]) {
    let goOn = () => {};
    const held = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    fake.answer({
      "history.get": () => (isBeingRead ? held.then(read) : read()),
      "primaryStage.dispatch": (turn) => held.then(() => dispatch?.(turn) as never),
    });
    // `all` grows with each round and `read` looks at it when it is called, so the history always
    // contains the rounds before as well.
    all.push(isBeingRead ? "On the phone" : "On the laptop", "So.");
    if (isBeingRead) fake.emit("history.changed", {});
    const turn = sendChatTurn("And then?");
    if (!isBeingRead) fake.emit("history.changed", {});
    await settled();
    goOn();
    await turn;
    await settled();
    expect(state().thread.map(({ content }) => content)).toEqual(expect.arrayContaining(all));
  }
});

test.each(["comes back to the window", "begins to write"])(
  "what was said on the web a moment ago goes along with the question of whoever %s",
  async (how) => {
    const id = `account:${SESSION}`;
    const all = ["Which joists?", "Long ones.", "And which nails?", "Short ones."];
    // The next sync would bring the rest half a minute later.
    let known = 2;
    continueInChat(stored(id, ...all.slice(0, known)));
    const { draft, sendChatTurn } = await open({
      "history.get": ({ fresh }) => {
        if (fresh) known = all.length;
        return { conversation: stored(id, ...all.slice(0, known)) };
      },
    });
    // One word is enough to start the fresh reading. It gets its time before the whole question is
    // typed and sent, so the two newer messages are in the thread by then.
    if (how === "begins to write") draft.set("Are");
    else window.dispatchEvent(new Event("focus"));
    await settled();
    draft.set("Are they dear?");
    await sendChatTurn();
    expect(fake.sent("chat.send")).toMatchObject([{ messages: said(...all) }]);
  },
);

test("a private chat that was removed in Memory, alone or with all others, goes along with no question", async () => {
  for (const removed of [`private:${SESSION}`, undefined]) {
    continueInChat(stored(`private:${SESSION}`, "My debts?", "None."));
    const { enter, sendChatTurn, state } = await open({}, { mode: "private" });
    // Replacing the first "2" gives the id of another chat. Removing that one must leave the open
    // chat alone, which is checked before the real removal.
    await removeFromChat(`private:${SESSION.replace("2", "3")}`, async () => {});
    enter();
    expect(state().thread).toHaveLength(2);
    // `undefined` stands for removing all chats. In both rounds the open one is emptied, and the
    // next question carries nothing of it.
    await removeFromChat(removed, async () => {});
    enter();
    await sendChatTurn("And now?");
    expect(fake.sent("primaryStage.dispatch").at(-1)).toMatchObject({ messages: [] });
  }
});

// The order is the point. Stopping may still write the part of the answer into the history, so the
// removal has to wait for it. The other way round, the removed chat would be written again.
test("an answer ends with its chat that is removed in Memory, and brings it back in no history", async () => {
  continueInChat(stored(`account:${SESSION}`, "My debts?", "None."));
  const order: string[] = [];
  const { sendChatTurn, state } = await open({
    "chat.send": () => new Promise(() => {}),
    "chat.stop": async () => {
      await settled();
      order.push("kept");
      return { stopped: true };
    },
  });
  void sendChatTurn("And hers?");
  await settled();
  await removeFromChat(`account:${SESSION}`, async () => void order.push("removed"));
  expect(order).toEqual(["kept", "removed"]);
  expect(state().thread.map(({ role }) => role)).toEqual(["divider"]);
});

test("an open conversation leaves the chat when it was deleted, and not when its copy is only gone", async () => {
  const { sendChatTurn, state } = await open();
  await sendChatTurn("What do I owe?");
  // "Unknown" may only mean that a copy is gone, and the thread stays. "Deleted" empties it down
  // to one divider. The order of the rounds matters, because after the second one there is no
  // thread left to compare.
  for (const [code, shown] of [
    ["CONVERSATION_UNKNOWN", ["user", "assistant"]],
    ["CONVERSATION_DELETED", ["divider"]],
  ] as const) {
    fake.answer({ "history.get": failing("It is no longer there.", { code }) });
    fake.emit("history.changed", {});
    await settled();
    expect(state().thread.map(({ role }) => role)).toEqual(shown);
  }
});

const limits: SpendLimits = {
  ...{ per_message_usd: 0.5, per_day_usd: null, per_month_usd: null },
  on_limit: "ask",
};
/**
 * Spending answers in which only the limit check varies. The upper cost of 0.62 lies above the 0.5
 * allowed for one message, and null says that no limit was hit.
 */
const spendingWith = (check: CostEstimate["limit_check"]): SpendingApi => ({
  getLimits: async () => limits,
  putLimits: async () => limits,
  estimate: async () => ({
    ...{ input_tokens: 10, max_output_tokens: 10, cost_low_usd: 0.1, cost_high_usd: 0.62 },
    limit_check: check ?? null,
  }),
});

test("only a limit for one message can be passed", async () => {
  const over = await open({}, { spending: spendingWith({ ok: false, exceeded: "per_message" }) });
  over.draft.set("Expensive");
  // The gate looks at the estimate in the store, which arrives some time after the typing. Sent at
  // once, the question would meet no limit check yet.
  await new Promise((resolve) => setTimeout(resolve, 450));
  await over.sendChatTurn();
  expect(over.state().overLimit).toEqual({ text: "Expensive", exceeded: "per_message" });
  expect([over.draft.get(), fake.sent("chat.send")]).toEqual(["Expensive", []]);
  // The confirmed text is passed in, while the same text still stands in the composer. The empty
  // composer below shows that sending took it out there as well and that it can't be sent twice.
  await over.sendChatTurn("Expensive", { confirmOverLimit: true });
  expect(fake.sent("chat.send")).toMatchObject([{ prompt: "Expensive", confirmOverLimit: true }]);
  expect(over.draft.get()).toBe("");
  expect(over.state().thread.at(-1)?.meta?.expectedHigh).toBe(0.62);

  // Now the service itself refuses, without saying that the limit can be passed. That gives a
  // "block", which the confirmation does not get round. `error` stays empty because the notice
  // tells the reason.
  fake.answer({ "chat.send": failing("over", { code: "spend_limit_exceeded" }) });
  await over.sendChatTurn("Again", { confirmOverLimit: true });
  expect(over.state()).toMatchObject({ error: "", blockNotice: { action: "block" } });
  expect(over.draft.get()).toBe("Again");
});

test("a used-up limit stops no chat with which a model on this computer goes on", async () => {
  // The estimate reports a used-up month, and the question is sent without any confirmation. It
  // goes out all the same, addressed to the kept model.
  const { draft, sendChatTurn } = await open(
    {},
    { spending: spendingWith({ ok: false, exceeded: "per_month" }) },
  );
  draft.store.setState({ keptModel: "qwen3:8b" });
  draft.set("Which joists?");
  await new Promise((resolve) => setTimeout(resolve, 450));
  await sendChatTurn();
  expect(fake.sent("chat.send")).toMatchObject([{ model: { vendor: "ollama", modelId: "qwen3:8b" } }]);
});

test("a question that was refused as too dear can be sent anyway only as it was", async () => {
  const details = { overridable: true, exceeded: "per_message" };
  const { draft, sendChatTurn, state } = await open({
    "chat.send": failing("over", { code: "spend_limit_exceeded", details }),
  });
  await sendChatTurn("My password is mellon. Which joists?");
  // The offer to send anyway holds exactly the text that was refused. It is withdrawn as soon as
  // the composer says something else, or a confirmation would send the password that was just
  // deleted.
  expect(state().overLimit).toMatchObject({ text: draft.get() });
  draft.set("Which joists?");
  expect(state().overLimit).toBeNull();
});

test("a Smart question shows its expected cost also where the account can give none", async () => {
  // Hides the helper of the same name inside this test. The estimate here rejects, so the figures
  // below have to be worked out from the price of the active model.
  const failing = {
    ...spendingWith(null),
    estimate: () => Promise.reject(new Error("No key for that vendor.")),
  };
  const { draft, store, state } = await open({}, { spending: failing });
  const activeModel = {
    vendor: "xai",
    free: false,
    pricing: { inputPerMillion: 2, outputPerMillion: 6 },
  } as never;
  store.setState({ activeModel, strategy: "single", contextEnabled: false });
  draft.set("x".repeat(4_000));
  await vi.waitFor(() => expect(state().estimateState.status).toBe("ready"));
  const { estimate } = state().estimateState;
  // 4,000 characters count as 1,000 tokens, and at 2 dollars per million these cost 0.002. The
  // upper figure adds 0.006144 for the answer, which at 6 dollars per million is 1,024 tokens.
  expect(estimate).toMatchObject({ input_tokens: 1_000, cost_low_usd: 0.002 });
  expect(estimate?.cost_high_usd).toBeCloseTo(0.002 + 0.006144, 6);
});

test("a request in words becomes a change that waits for a yes, and never overwrites another device's", async () => {
  const { applyPendingChange, draft, sendChatTurn, state } = await open();
  draft.set("/AI use a debate everywhere");
  await sendChatTurn();
  expect(state().pendingChange).toEqual({ strategy: "debate" });
  // Until the yes, the change exists only in `pendingChange` and nothing has been executed.
  // `applyPendingChange` is the step that sends it and clears it.
  expect(fake.sent("commands.execute")).toEqual([]);
  await applyPendingChange();
  expect(state()).toMatchObject({ strategy: "debate", pendingChange: null });
  expect(state().thread.at(-1)?.content).toBe(
    "Applied. Shared settings are now mistral · automatic model · Debate.",
  );

  const elsewhere = { strategy: "single", revision: 9 };
  // The shared settings have moved on to revision 9 in the meantime. A conflict comes back as an
  // ordinary reply and not as an error, so the chat has to say in words that nothing was changed.
  fake.answer({
    "commands.execute": () => ({ status: "conflict", changed: false, replayed: false, state: elsewhere }),
  });
  await sendChatTurn("/ai use a debate everywhere");
  await applyPendingChange();
  expect(state().thread.at(-1)?.content).toContain(
    "so nothing was overwritten. Current settings: any vendor",
  );

  // Trimmed, this is a command with an empty request, which is not the same as no command. It goes
  // back into the composer with a hint and asks no model.
  await sendChatTurn("/ai ");
  expect([state().error, draft.get()]).toEqual(["Add a request after /ai.", "/ai"]);
});

test("a request in words says whether it was made in Private mode", async () => {
  const { applySharedSettings, changeMode } = await open();
  await applySharedSettings({ vendor: "mistral" });
  changeMode("private");
  await applySharedSettings({ vendor: "mistral" });
  const sent = fake.sent("commands.execute") as { isForPrivateMode?: boolean }[];
  // A missing field counts as false here, so the test accepts both ways of saying that a request
  // was not made in Private mode.
  expect(sent.map(({ isForPrivateMode = false }) => isForPrivateMode)).toEqual([false, true]);
});

test("in a chat with a model on this computer, that model goes on, and reads requests for a command too", async () => {
  const sample = sampleAnswers()["chat.send"];
  const { draft, newConversation, sendChatTurn, store } = await open({
    "chat.send": async (turn) =>
      ({ ...((await sample?.(turn)) as object), vendor: "ollama", model: "qwen3:8b" }) as never,
  });
  await sendChatTurn("What does Mara earn?");
  await sendChatTurn("And Kim?");
  // No model was picked. The name comes from the earlier answer in the thread, through
  // `findLocalModel`.
  expect(fake.sent("chat.send").at(-1)).toMatchObject({ answeredHere: "qwen3:8b" });
  await sendChatTurn("/ai compare Mara with Kim");
  expect(fake.sent("commands.resolve").at(-1)).toMatchObject({ model: "qwen3:8b" });
  // What is typed is for whoever was picked last.
  for (const [vendor, keptModel] of [
    ["ollama", "llama3:8b"],
    ["mistral", undefined],
  ]) {
    // Empties the composer together with its reader, so each round starts unbound. Typing then
    // binds the text to the active model if that one runs on this computer, and to nobody if it is
    // a vendor's.
    draft.store.setState({ text: "", keptModel: undefined });
    store.setState({ activeModel: { vendor, modelId: "llama3:8b" } as never });
    draft.set("And Sam?");
    expect(draft.store.getState().keptModel).toBe(keptModel);
  }
  store.setState({ activeModel: null });
  // Typed for it, and then taken along into a new chat.
  for (const [text, channel, model] of [
    ["/ai what does Ada earn?", "commands.resolve", "qwen3:8b"],
    ["What does Ada earn?", "chat.send", { vendor: "ollama", modelId: "qwen3:8b" }],
  ] as const) {
    // Typed while the chat of the local model is open, and sent from a new one. The text keeps its
    // reader on the way, for a command as well as for a question.
    draft.set(text);
    await newConversation();
    await sendChatTurn();
    expect(fake.sent(channel).at(-1)).toMatchObject({ model });
  }
});

test("what a model on this computer has answered stays with it when another device makes a vendor's the default", async () => {
  const sample = sampleAnswers()["chat.send"];
  const { draft, newConversation, sendChatTurn, store } = await open({
    "chat.send": async (turn) =>
      ({ ...((await sample?.(turn)) as object), vendor: "ollama", model: "qwen3:8b" }) as never,
  });
  const local = { vendor: "ollama", modelId: "qwen3:8b" };
  // Types and sends like a user and returns the model that the request named. Undefined means that
  // the request left the choice to the service.
  const ask = async (question: string) => {
    draft.set(question);
    await sendChatTurn();
    return (fake.sent("chat.send").at(-1) as { model?: object }).model;
  };
  store.setState({ activeModel: local as never });
  await ask("What does Mara earn?");
  // Plays a new default that arrives from another device. The open chat has already been answered
  // by the local model and must stay with it, while the new chat below follows the default.
  store.setState({ activeModel: { vendor: "mistral", modelId: "m" } as never });
  expect(await ask("And Kim?")).toEqual(local);
  // The next chat is for whoever is the default by now.
  await newConversation();
  expect(await ask("What do geese eat?")).toBe(undefined);
});

test("what was typed for Private mode's model on this computer goes to no vendor of another mode, until one is picked", async () => {
  const { changeMode, draft, newConversation, sendChatTurn, store } = await open();
  // Sends and returns the reader named in the last request. Without an argument it sends the
  // composer's text together with the reader bound to it, and that binding is what this test is
  // about.
  const readerOf = async (text?: string) => {
    await sendChatTurn(text);
    return (fake.sent("chat.send").at(-1) as { model?: object }).model;
  };
  const local = { vendor: "ollama", modelId: "qwen3:8b" };
  changeMode("private");
  store.setState({ activeModel: local as never });
  // Typing binds the text to the local model of this moment. The later change of mode and the
  // vendor picked there must not loosen that binding.
  draft.set("Kim takes 290,000 at the least.");
  changeMode("smart");
  store.setState({ activeModel: { vendor: "mistral", modelId: "m" } as never });
  expect(await readerOf()).toEqual(local);
  // What is typed here is for whoever is picked here, also after a look at the other mode.
  await newConversation();
  draft.set("What do geese eat?");
  changeMode("private");
  store.setState({ activeModel: local as never });
  changeMode("smart");
  expect(await readerOf()).toBe(undefined);
  // Private mode's model has got its question, and the next one is for whoever answers here.
  changeMode("private");
  store.setState({ activeModel: local as never });
  draft.set("What does Kim earn?");
  // The question reaches its model in Private mode, which uses the binding up. The next text in
  // Smart starts without one.
  await sendChatTurn();
  expect(fake.sent("primaryStage.dispatch").at(-1)).toMatchObject({ question: "What does Kim earn?" });
  changeMode("smart");
  store.setState({ activeModel: { vendor: "mistral", modelId: "m" } as never });
  draft.set("What do ducks eat?");
  expect(await readerOf()).toBe(undefined);
  // What was deleted needs no reader.
  changeMode("private");
  store.setState({ activeModel: local as never });
  draft.set("Kim takes less.");
  changeMode("smart");
  store.setState({ activeModel: { vendor: "mistral", modelId: "m" } as never });
  // Emptying the composer ends the binding to the local model. Had the text merely been replaced,
  // the next question could still carry the reader of the deleted one.
  draft.set("");
  draft.set("What do swans eat?");
  expect(await readerOf()).toBe(undefined);
});

test("nor does it in a chat that the account's service has answered", async () => {
  const sample = sampleAnswers()["chat.send"];
  const { changeMode, draft, sendChatTurn, store } = await open({
    "chat.send": async (turn) => ({ ...((await sample?.(turn)) as object), byService: true }) as never,
  });
  await sendChatTurn("What do geese eat?");
  const local = { vendor: "ollama", modelId: "qwen3:8b" };
  changeMode("private");
  store.setState({ activeModel: local as never });
  draft.set("Kim takes 290,000 at the least.");
  changeMode("smart");
  await sendChatTurn();
  // The service answered the first question, so `serviceTurn` could go on with the service's own
  // model. The text is bound to another one, however, so `isServices` is false and the kept model
  // is named.
  expect(fake.sent("chat.send")).toMatchObject([
    {},
    { prompt: "Kim takes 290,000 at the least.", model: local },
  ]);
});

test.each(["smart", "incognito"] as const)(
  "what the service's own model has answered in %s mode goes on with that one, and with no vendor",
  async (mode) => {
    const sample = sampleAnswers()["chat.send"];
    const local = { vendor: "ollama", model: "gemma3:4b", byService: true };
    const { sendChatTurn } = await open(
      { "chat.send": async (turn) => ({ ...((await sample?.(turn)) as object), ...local }) as never },
      { mode },
    );
    await sendChatTurn("What does Mara earn?");
    await sendChatTurn("And Kim?");
    // Nothing was typed for another model, so `isServices` holds: the request names the model that
    // answered and adds `byService`. In incognito this is the only hint, because no history could
    // tell the service.
    expect(fake.sent("chat.send").at(-1)).toMatchObject({ answeredHere: "gemma3:4b", byService: true });
  },
);

test("a Smart chat of a model on this computer stays with it when a text that was begun in Private mode is deleted there", async () => {
  const { changeMode, draft, enter, sendChatTurn, store } = await open();
  const local = { vendor: "ollama", modelId: "qwen3:8b" };
  changeMode("private");
  store.setState({ activeModel: local as never });
  draft.set("What did we say about");
  continueInChat({
    ...stored(`account:${SESSION}`, "What does Mara earn?", "Much."),
    localModel: local.modelId,
  });
  enter();
  await settled();
  // Two reasons for the same model meet here. The text was begun for it in Private mode, and the
  // opened chat was held with it. Deleting the text ends the first reason but not the second, so
  // the next question still goes there.
  draft.set("");
  store.setState({ activeModel: { vendor: "mistral", modelId: "m" } as never });
  draft.set("And Kim?");
  await sendChatTurn();
  expect(fake.sent("chat.send")).toMatchObject([{ prompt: "And Kim?", model: local }]);
});

test.each(["held here", "opened from the history"])(
  "what a model on this computer was told goes to no vendor of Private mode, in a chat that was %s",
  async (from) => {
    const sample = sampleAnswers()["chat.send"];
    const { sendChatTurn, changeMode, store, enter } = await open({
      "chat.send": async (turn) =>
        ({ ...((await sample?.(turn)) as object), vendor: "ollama", model: "qwen3:8b" }) as never,
    });
    if (from === "held here") await sendChatTurn("What does Mara earn?");
    else {
      continueInChat({
        ...stored(`corvane-desktop:${SESSION}`, "What does Mara earn?", "Much."),
        localModel: "qwen3:8b",
      });
      enter();
      await settled();
    }
    changeMode("private");
    // Asks the same question with a given vendor active and tells whether the earlier one about
    // Mara went along. The thread stays the same, so only the vendor can make the difference.
    const carried = async (vendor: string) => {
      store.setState({ activeModel: { vendor, modelId: "m" } as never });
      await sendChatTurn("And Kim?");
      const { messages } = fake.sent("primaryStage.dispatch").at(-1) as { messages: { content: string }[] };
      return messages.some(({ content }) => content === "What does Mara earn?");
    };
    // The three questions run one after the other. The last one shows that the turn with the local
    // model in between has not opened the older messages to the vendor.
    expect([await carried("mistral"), await carried("ollama"), await carried("mistral")]).toEqual([
      false,
      true,
      false,
    ]);
  },
);

test.each([
  ["private", `private:${SESSION}`],
  ["imported", `corvane-desktop:${SESSION}`],
  ["Smart", `account:${SESSION}`],
])("a %s chat of a model on this computer opens with it, whoever is picked for others", async (kind, id) => {
  const { changeMode, draft, sendChatTurn, enter, newConversation } = await open();
  if (kind !== "Smart") changeMode("private");
  continueInChat({ ...stored(id, "What does Mara earn?", "Much."), localModel: "qwen3:8b" });
  enter();
  await settled();
  const ask = async (question?: string) => {
    await sendChatTurn(question);
    const sent = fake.sent(kind === "Smart" ? "chat.send" : "primaryStage.dispatch").at(-1);
    const { localModel, model } = sent as { localModel?: string; model?: { modelId: string } };
    // The two channels name the model differently: the private one as `localModel`, the service's
    // as `model.modelId`. This makes one name of both.
    return localModel ?? model?.modelId;
  };
  expect(await ask("And Kim?")).toBe("qwen3:8b");
  // What was typed for that model goes to no other one in a new chat.
  draft.set("And Sam?");
  // The text goes along into the new chat and is still unsent, so its model goes with it. Once it
  // is sent, the next new chat has neither an old answer nor a bound text to go by.
  await newConversation();
  expect(await ask()).toBe("qwen3:8b");
  // Another new chat asks whoever is picked for all.
  await newConversation();
  expect(await ask("What do geese eat?")).toBe(undefined);
});

test("where another device goes on with a private chat on its own model, that model answers here too, until another is picked", async () => {
  const id = `private:${SESSION}`;
  const asked = stored(id, "What does Mara earn?", "Much.");
  continueInChat(asked);
  const { draft, state } = await open({ "history.get": () => ({ conversation: asked }) });
  const more = {
    ...stored(id, "What does Mara earn?", "Much.", "And Kim?", "Less."),
    localModel: "qwen3:8b",
  };
  fake.answer({ "history.get": () => ({ conversation: more }) });
  // The first reading brings new messages together with their model, and that model is taken over.
  // The second brings nothing new, so it must not undo the pick made in between.
  for (const keptModel of ["qwen3:8b", undefined]) {
    fake.emit("history.changed", {});
    await settled();
    expect(draft.store.getState().keptModel).toBe(keptModel);
    // Another one is picked.
    draft.store.setState({ keptModel: undefined });
  }
  expect(state().thread).toHaveLength(4);
});

test.each(["stopped", "broken off"])(
  "what a model on this computer was told goes to no vendor of Private mode, once its answer was %s",
  async (how) => {
    let fail = (_: Error) => {};
    const { sendChatTurn, changeMode, stopAnswer, store } = await open({
      "chat.send": () => new Promise((_, reject) => (fail = reject)),
      "chat.stop": () => ({ stopped: true }),
    });
    store.setState({ activeModel: { vendor: "ollama", modelId: "qwen3:8b" } as never });
    const turn = sendChatTurn("What does Mara earn?");
    await settled();
    // A written part is needed in both cases. Without it the question would go back to the
    // composer, and there would be nothing in the thread that could reach a vendor.
    fake.emit("chat.answerWritten", { turnId: store.getState().turn?.id ?? "", text: "Mu" });
    if (how === "stopped") stopAnswer();
    // After a stop this failure comes too late and is ignored by `ask`. Otherwise it breaks the
    // answer off. In neither case does a reply name the model, so the `localModel` noted when the
    // question was asked has to tell it.
    fail(new Error("The local service is not running."));
    await turn;
    changeMode("private");
    store.setState({ activeModel: { vendor: "mistral", modelId: "m" } as never });
    await sendChatTurn("And Kim?");
    expect(fake.sent("primaryStage.dispatch")).toMatchObject([{ question: "And Kim?", messages: [] }]);
  },
);

test("a shared strategy takes the picked one's place when it changes, and when it is asked for", async () => {
  vi.useFakeTimers();
  // Not awaited on purpose: `open` ends with a timer, and under the faked clock it would never
  // return. The promise is kept, the clock is moved by 10 ms, and then it can be awaited.
  const opening = open();
  await vi.advanceTimersByTimeAsync(10);
  const { store, applySharedSettings } = await opening;
  expect(store.getState().strategy).toBe("council");
  // The user's pick against an unchanged shared strategy. The next status brings "council" once
  // more, which is no change, so "compare" stays.
  store.setState({ strategy: "compare" });
  fake.emit("system.statusChanged", {});
  await vi.advanceTimersByTimeAsync(10);
  expect(store.getState().strategy).toBe("compare");
  fake.answer({ "commands.state": () => ({ state: { strategy: "debate", revision: 4 }, events: [] }) });
  fake.emit("system.statusChanged", {});
  await vi.advanceTimersByTimeAsync(10);
  expect(store.getState().strategy).toBe("debate");
  expect(JSON.parse(localStorage.getItem("corvane.controlStrip.v1") ?? "")).toEqual({
    mode: "smart",
    strategy: "debate",
  });

  // Selecting a model is a revision too.
  store.setState({ strategy: "single" });
  // The revision rises from 4 to 5 while the strategy stays "debate". Comparing revisions would
  // throw away the pick "single", so the strategies themselves have to be compared.
  fake.answer({ "commands.state": () => ({ state: { strategy: "debate", revision: 5 }, events: [] }) });
  store.setState({ activeModel: { vendor: "mistral", modelId: "large" } as never });
  await vi.advanceTimersByTimeAsync(10);
  expect(store.getState()).toMatchObject({ strategy: "single", shared: { revision: 5 } });

  const state = { strategy: "debate", revision: 5 };
  fake.answer({
    "commands.execute": () => ({ status: "completed", changed: false, replayed: false, state }),
  });
  // The reply says that nothing changed, and the shared strategy was "debate" before. Because it
  // was asked for by name, it still replaces the picked "single".
  await applySharedSettings({ strategy: "debate" });
  expect(store.getState().strategy).toBe("debate");
});

test("takes a handed text once, and outlives the screen with what is being sent", async () => {
  writeChatDraft("From the library");
  let fail = (_: Error) => {};
  const { draft, sendChatTurn } = await open({
    "chat.send": () => new Promise((_, reject) => (fail = reject)),
  });
  expect([draft.get(), sessionStorage.getItem("corvane.chatDraft")]).toEqual(["From the library", null]);
  const turn = sendChatTurn();
  await settled();
  // Ends the workbench while the request is still open. The draft was made outside of it, so the
  // failing turn can give its text back even though no screen is there any more.
  stop();
  fail(new Error("The local service went away"));
  await turn;
  expect(draft.get()).toBe("From the library");
});

test("a sign-out by hand clears the chat", async () => {
  await restoreKeptTexts();
  const { sendChatTurn, state } = await open({});
  await sendChatTurn("Sam's question");
  expect(await leaveChat()).toBe(true);
  expect(state().thread).toEqual([]);
});

test("a sign-out by hand waits until what was written of an answer is kept", async () => {
  const order: string[] = [];
  const { sendChatTurn } = await open({
    "chat.send": () => new Promise(() => {}),
    "chat.stop": async () => {
      await settled();
      order.push("kept");
      return { stopped: true };
    },
  });
  void sendChatTurn("What do geese eat?");
  await settled();
  await leaveChat().then(() => order.push("left"));
  expect(order).toEqual(["kept", "left"]);
});

/**
 * With an email the account is signed in, and without one it is signed out. The second argument
 * allows the moment in between: signed in, with the user not known yet.
 */
const statusOf = (
  email?: string,
  state: "signed-in" | "signed-out" = email ? "signed-in" : "signed-out",
): Answers => ({
  "account.getStatus": () => ({
    state,
    persistence: "secure-store",
    message: "Account",
    ...(email && { user: { email } }),
  }),
});

/**
 * Plays a change of account in two steps. The store has to know the new user first, and only then
 * do the kept texts follow, so that they are brought back for the right one.
 */
async function changeAccount(state: Awaited<ReturnType<typeof open>>["state"], email?: string) {
  fake.answer(statusOf(email));
  fake.emit("system.statusChanged", {});
  await vi.waitFor(() => expect(state().account?.user?.email).toBe(email));
  // The account menu sees to that.
  await followTexts(email);
}

test("what was typed before a sign-out by hand waits for its account, and no other one reads it", async () => {
  await restoreKeptTexts();
  // Uses the shared composer and not a fresh draft, because the functions of the kept texts work
  // on that one.
  const { draft, state } = await open(statusOf("ada@example.org"), { draft: composerDraft });
  await followTexts("ada@example.org");
  draft.set("Ada's secret");
  // Typed for the model of an earlier chat, it is for no other one later.
  draft.store.setState({ keptModel: "qwen3:8b" });
  // The sign-out has failed, and is tried again.
  for (let tries = 0; tries < 2; tries++)
    expect([await leaveChat(), draft.get()]).toEqual([true, "Ada's secret"]);
  await leaveTexts();
  expect(draft.get()).toBe("");
  await changeAccount(state);
  // Whose account it is becomes known a moment after the sign-in.
  fake.answer(statusOf(undefined, "signed-in"));
  fake.emit("system.statusChanged", {});
  await vi.waitFor(() => expect(state().account?.state).toBe("signed-in"));
  await changeAccount(state, "ben@example.org");
  await settled();
  // Compares the whole draft. Neither the text nor the name of its model may be left for the other
  // account.
  expect(draft.store.getState()).toEqual({ text: "" });
  await changeAccount(state);
  await changeAccount(state, "ada@example.org");
  const typed = { text: "Ada's secret", keptModel: "qwen3:8b" };
  await vi.waitFor(() => expect(draft.store.getState()).toEqual(typed));
});

test("what was typed for a vendor comes back for no other model, although the window is in Private mode then", async () => {
  await restoreKeptTexts();
  const { draft, state, store } = await open(statusOf("gus@example.org"), { draft: composerDraft });
  await followTexts("gus@example.org");
  draft.set("What do geese eat?");
  await leaveTexts();
  await changeAccount(state);
  // A local model is active when the text returns. Typing now would bind the text to it, but
  // bringing it back is not typing, so it must come back as unbound as it was.
  store.setState({ activeModel: { vendor: "ollama", modelId: "qwen3:8b" } as never });
  await changeAccount(state, "gus@example.org");
  await vi.waitFor(() => expect(draft.get()).toBe("What do geese eat?"));
  expect(draft.store.getState().keptModel).toBe(undefined);
});

test("what stood in the composer when a session ended by itself waits for its account too", async () => {
  await restoreKeptTexts();
  const { draft, state } = await open(statusOf("ada@example.org"), { draft: composerDraft });
  await followTexts("ada@example.org");
  draft.set("Ada's secret");
  // Here nobody calls `leaveTexts`. The text stays visible while no one is signed in, and is put
  // away for its owner only once another account appears.
  await changeAccount(state);
  expect(draft.get()).toBe("Ada's secret");
  await changeAccount(state, "ben@example.org");
  await vi.waitFor(() => expect(draft.get()).toBe(""));
  draft.set("Ben's own");
  await changeAccount(state);
  await changeAccount(state, "ada@example.org");
  await vi.waitFor(() => expect(draft.get()).toBe("Ada's secret"));
});

test("the open chat outlasts a new sign-in of its account, and never reaches another account", async () => {
  const { changeMode, sendChatTurn, state } = await open(statusOf("ada@example.org"));
  const changeTo = (email?: string) => changeAccount(state, email);
  await sendChatTurn("Ada's question");
  await changeTo();
  await changeTo("ada@example.org");
  // Entry 1 is the answer, which is not compared. The divider at place 2 shows that losing the
  // account moved the chat to Private, and the talk above it is still there after the same account
  // has returned.
  expect(state().thread.map(({ content }) => content)).toMatchObject({
    0: "Ada's question",
    2: "Switched to Private",
  });
  await changeTo();
  await changeTo("ben@example.org");
  changeMode("smart");
  await sendChatTurn("Ben's question");
  // The empty `messages` are the proof: the chat of the first account was left behind before the
  // second one could ask anything.
  expect(fake.sent("chat.send").at(-1)).toMatchObject({ prompt: "Ben's question", messages: [] });
});
