/*
 * Drives the chat page through its controls and checks what comes out at the far end: the turns
 * that the service gets, the questions that vendors get and the messages that history stores. A
 * test queues answers first, then asks, then often unmounts the page and opens it again by its
 * `thread`; which browser storage it clears in between decides whether that stands for a reload or
 * for another device. Many of the tests guard one boundary: what a local model was told, or what
 * was hidden, must not reach a vendor later. Because saving goes on after an answer is shown, they
 * wait for the stored messages before they leave a page.
 */
import { act, cleanup, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { addToHistory } from "#common/chat/mergeMessages.ts";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
import { makePdf } from "#node/documents/testing/makePdf.ts";
import { remember } from "#service/areas/memory/testing/memories.ts";
import { createAttachedTexts } from "#service/services/assistant/attachedTexts.ts";
import { createServersModels } from "#service/services/assistant/vendorModels.ts";
import { createLocalConversations } from "#service/services/conversations/localConversations.ts";
import { createAccountPeople } from "#service/services/people.ts";
import { register } from "#service/testing/testCloud.ts";
import { installEntityModel } from "#tests/entityWorker.ts";
import type { Recognition } from "#ui/helpers/speechRecognition.ts";
import { speakNews } from "#ui/index.ts";
import { connectionStore, trustConnection } from "../../lib/api/connection.ts";
import { continueModelInNewChats } from "../../lib/chat/conversationSettings.ts";
import { isSaveUnderway, stopAnswers } from "../../lib/drafts/holdTab.ts";
import { hasUnsavedInput } from "../../lib/drafts/unsaved.ts";
import { listOutbox, openOutboxEntry, putInOutbox, type UnsavedTurns } from "../../lib/history/outbox.ts";
import { loadConversation } from "../../lib/history/stored.ts";
import { saveChatConversation } from "../../lib/history/upload.ts";
import { sessionLogStore } from "../../lib/inspector/sessionLog.ts";
import { savePromptPrefs } from "../../lib/preferences/promptPrefs.ts";
import { finishSaving } from "../../lib/signOut.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { clearVendorKeys } from "../../lib/vault/vendorKeys.ts";
import { enablePrivateMode } from "../settings/privacy/enablePrivateMode.ts";
import { findHeldConversation } from "./state/conversation.ts";
import { eventStream } from "./testing/chatPage.tsx";
import {
  chat,
  choosePrivacy,
  contextOfLastTurn,
  openBeforeEach,
  press,
  showAllControls,
} from "./testing/chatSteps.ts";

/**
 * Shared by the test that stops a question during this step and the one that expects the step not
 * to be reached at all.
 */
const PREVIEW = "/v1/pseudonymize/preview-prompt";

// The one call at file level. The tests below go straight to `chat.account` and `chat.cloud` and
// set up neither, so it has to stand before them.
openBeforeEach();

describe("sending", () => {
  test("a team's locks win over the member's choice to save nothing and to rewrite nothing", async () => {
    // Another account owns the team, because the one under test has to be a plain member whose own
    // choice a lock can overrule.
    const owner = await register(chat.cloud, "owner@example.org");
    const { id } = (await owner.post("/v1/teams", { name: "Library" })).body.team;
    chat.cloud.use(createAccountPeople).members.add(id, chat.account.id, "member");
    await owner.put(`/v1/teams/${id}/locked-fields`, { save_history: true, prompt_engineering: true });
    // Both values are the opposite of the locks. A stored answer then shows that the lock on
    // history has won, and the turn's options show the same for the rewriting.
    await chat.account.post("/v1/account/preferences", {
      prompt_defaults: { saveHistory: false, promptEngineering: false },
    });
    chat.open();
    // The words in `[[say: …]]` come back as the answer, so a question can fix its own reply. The
    // brackets stay part of the question in the context and in history.
    await chat.ask("Hello [[say: Good day.]]");
    await waitFor(async () => expect(await chat.stored()).toContain("Good day."));
    expect(chat.turns()[0]?.prompt_options).toMatchObject({ prompt_engineering: true });
  });

  test.each([
    ["without a connection", () => act(() => connectionStore.setState({ isLost: true }))],
    [
      "while an answer comes",
      async () => {
        // `[[stall]]` leaves the answer without an end, so the Enter that the test presses later
        // meets one that is still being written.
        await chat.type("Hi [[say: Half of it]] [[stall]]");
        await chat.user.keyboard("{Enter}");
        await screen.findByText(/^Half/);
      },
    ],
  ])("Enter %s says that nothing was sent, and keeps the text", async (_, prepare) => {
    // The news is spoken into a shadow root, which queries on `screen` don't reach. The spy keeps
    // the root that `attachShadow` returned, and has to be in place before `speakNews` is called.
    const shadows = vi.spyOn(Element.prototype, "attachShadow");
    onTestFinished(speakNews());
    // `isLost` lives in a store of its module, which outlasts the page. Left as the first case
    // sets it, it would carry over into the tests that follow.
    onTestFinished(trustConnection);
    chat.open();
    const box = await screen.findByRole("textbox", { name: "Message" });
    await prepare();
    await chat.user.type(box, "Hello{Enter}");
    await waitFor(() => expect(shadows.mock.results[0]?.value.textContent).toContain("Not sent"));
    expect(box).toHaveProperty("value", "Hello");
  });

  test("a file that waits in a more private new chat turns up in no other mode", async () => {
    chat.open();
    await chat.ask("Hello");
    // Kept for the second way back below, which leads through this Smart chat.
    const earlier = await chat.thread();
    const startNewChat = () => act(() => void window.dispatchEvent(new CustomEvent("dw:new-chat")));
    startNewChat();
    await choosePrivacy("Incognito");
    const file = new File(["4,711 euros"], "payslip.txt");
    await chat.user.upload(document.querySelector("[type=file]") as HTMLElement, file);
    await screen.findByText(/^payslip\.txt/);
    // File and mode are checked together: the file alone would also be found if it had turned up
    // under Smart, which is the very thing that must not happen.
    const expectIncognito = async () => {
      await screen.findByText(/^payslip\.txt/);
      await screen.findByRole("button", { name: "Privacy mode: Incognito" });
    };
    // The first way back is a plain reload without a thread. The second goes through a chat in
    // Smart mode and from there to a new chat, which must take its mode from the waiting file and
    // not from the chat before.
    cleanup();
    chat.open();
    await expectIncognito();
    cleanup();
    chat.open(`?thread=${earlier}`);
    await screen.findByRole("button", { name: "Privacy mode: Smart" });
    startNewChat();
    await expectIncognito();
  });

  test("a new chat after an incognito one has the usual mode, and is saved", async () => {
    chat.open();
    await choosePrivacy("Incognito");
    await chat.ask("Hello [[say: Good day.]]");
    act(() => void window.dispatchEvent(new CustomEvent("dw:new-chat")));
    // Waits until the incognito chat has left the page. Otherwise the mode looked for next could
    // be read while the old chat still stands there.
    await waitFor(() => expect(screen.queryByText("Good day.")).toBeNull());
    await screen.findByRole("button", { name: "Privacy mode: Smart" });
  });

  test("Incognito as this browser's default is for new chats, and a saved one goes on in its own mode", async () => {
    chat.open();
    await chat.ask("Hello [[say: Good day.]]");
    // Two messages are one turn: the question and its answer. History is written after the answer
    // is shown, so a page that is left sooner could be opened again before there is anything to
    // load.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const earlier = await chat.thread();
    cleanup();
    // Signing out has dropped what this browser knew of the chat.
    localStorage.clear();
    localStorage.setItem("dw_composer_privacy", "incognito");
    chat.open(`?thread=${earlier}`);
    await screen.findByRole("button", { name: "Privacy mode: Smart" });
  });

  test("this browser's defaults for the mode and for checks are for new chats, and a saved one goes on with one model", async () => {
    chat.open();
    await chat.ask("Hello [[say: Good day.]]");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const earlier = await chat.thread();
    // Waits until the chat is no longer held in memory, so that opening it again has to go by what
    // history says.
    await waitFor(() => expect(findHeldConversation(earlier)).toBeUndefined());
    cleanup();
    // As on another device, or after signing in again.
    localStorage.removeItem(`dw_cs_${earlier}`);
    // Set after the chat's own settings are gone and before it opens, so these defaults are the
    // only thing in the browser that could lead it astray.
    localStorage.setItem("dw_chat_mode", "compare");
    localStorage.setItem("dw_verify_mode", "1");
    chat.open(`?thread=${earlier}`);
    await screen.findByText("Good day.");
    await chat.ask("And now?");
    // `auto` is the mode in which one model answers. Had the browser's default been taken over,
    // the turn would say `compare`.
    expect(chat.turns().at(-1)?.mode).toBe("auto");
    // The first text belongs to a check that runs and the second to one that has failed. With
    // neither on the page, no check was begun.
    expect(screen.queryByText(/^(Verifying|Could not be checked)$/)).toBeNull();
  });

  test("a chat that is saved nowhere can be opened again from the next one", async () => {
    chat.open();
    // The model button is disabled while the page still loads. Waiting for it makes sure that the
    // change of preferences below meets a page that is already up.
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    await chat.account.post("/v1/account/preferences", { prompt_defaults: { saveHistory: false } });
    await chat.ask("Hello [[say: Good day.]]");
    const earlier = await chat.thread();
    act(() => void window.dispatchEvent(new CustomEvent("dw:new-chat")));
    await waitFor(() => expect(screen.queryByText("Good day.")).toBeNull());
    cleanup();
    chat.open(`?thread=${earlier}`);
    await screen.findByText("Good day.");
    // No upload was made at all, so what came back on the page cannot have come from history.
    expect(chat.sent("/v1/sync/upload")).toEqual([]);
  });

  test("a chat says that it is not saved where the account keeps no turns, and follows a change of that", async () => {
    await chat.account.post("/v1/account/preferences", { prompt_defaults: { saveHistory: false } });
    chat.open();
    await chat.ask("Hello");
    // `getByText` doesn't wait: the note has to stand there as soon as the answer is complete.
    screen.getByText(/^What you say here is not saved/);
    await chat.account.post("/v1/account/preferences", { prompt_defaults: { saveHistory: true } });
    // The preference was changed through the account, past the open page. The page has to notice
    // by the time more is typed, without a reload.
    await chat.type("And now?");
    await waitFor(() => expect(screen.queryByText(/^What you say here is not saved/)).toBeNull());
  });

  test("private mode closes a microphone that is open", async () => {
    const recognition = { start: vi.fn(), abort: vi.fn() };
    // The `construct` trap returns the same object for each `new`, so the test holds the very
    // recognition that the page starts and can count the calls to it.
    vi.stubGlobal("webkitSpeechRecognition", new Proxy(class {}, { construct: () => recognition }));
    onTestFinished(() => void vi.unstubAllGlobals());
    showAllControls();
    chat.open();
    await press("Start voice dictation");
    // Without this line, an `abort` from before the change of mode would pass for the one that is
    // expected after it.
    expect(recognition.abort).not.toHaveBeenCalled();
    await choosePrivacy("Private");
    expect(recognition.abort).toHaveBeenCalledTimes(1);

    // The same again by the other way, through the Tools dialog of the basic composer. The mock is
    // still the first one, so its count goes on from one to two.
    await choosePrivacy("Smart");
    await press("Basic options");
    await press("Attach file");
    const tools = within(await screen.findByRole("dialog", { name: "Tools" }));
    await chat.user.click(tools.getByRole("button", { name: "Start voice dictation" }));
    await chat.user.click(tools.getByText("Private"));
    expect(recognition.abort).toHaveBeenCalledTimes(2);
  });

  /** Ends in the full composer, with the microphone open. */
  async function dictate() {
    const recognition = { start: vi.fn(), abort: vi.fn() } as unknown as Recognition;
    vi.stubGlobal("webkitSpeechRecognition", new Proxy(class {}, { construct: () => recognition }));
    onTestFinished(() => void vi.unstubAllGlobals());
    await press("Start voice dictation");
    // Plays one result of the browser's recognition: a list with a single entry, whose best guess
    // stands at place 0. `isFinal` is false for words that could still be revised.
    return (transcript: string, isFinal: boolean) =>
      act(() => recognition.onresult?.({ resultIndex: 0, results: [{ isFinal, 0: { transcript } }] }));
  }

  test("who leaves the page while speaking finds the last words in the message box", async () => {
    showAllControls();
    const page = chat.open();
    const say = await dictate();
    // Not final, so in the usual course a later result would replace these words. Leaving the page
    // means that none will come, and they have to be kept as they are.
    say("Eight units before breakfast", false);
    page.unmount();
    chat.open();
    expect(chat.box().value).toBe("Eight units before breakfast");
  });

  test("what is dictated while a draft is refined stands behind the refined one", async () => {
    showAllControls();
    chat.open();
    await chat.type("Tell mum that I am late ");
    // The executor of a Promise runs at once, so `release` is the real function from the next line
    // on. The empty one before it satisfies the compiler.
    let release = () => {};
    const holdUntil = new Promise<void>((resolve) => (release = resolve));
    // Keeps the refined text back until `release` is called, which leaves time to dictate into a
    // draft whose refinement is under way.
    chat.vendors.answerNext({ text: "Tell mum: I am late.", holdUntil });
    await press("Refine");
    await press(/^Improve/, "menuitem");
    const say = await dictate();
    // These words arrive after the draft was handed over for refinement and before the result is
    // there. "Accept" must therefore replace the part that was refined and leave what has been
    // added behind it.
    say("and buy bread", true);
    release();
    await press("Accept");
    expect(chat.box().value).toBe("Tell mum: I am late. and buy bread");
  });

  test("the web search can be switched among the advanced options too, without the advanced features", async () => {
    // Switches on the full composer alone, by its stored key, where other tests call
    // `showAllControls`.
    localStorage.setItem("corvane.composer_view", "full");
    chat.open();
    await screen.findByRole("button", { name: "Basic options" });
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    await press(/^Model:/);
    // The web search is looked for inside the model menu, two levels down, since that is where it
    // stands among the advanced options.
    await press("More options");
    await screen.findByRole("button", { name: "Web search" });
  });

  test("an open chat follows what another device sets, and keeps what was set in it", async () => {
    chat.open();
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    // Changed after the page is up, as another device would do it. The page has shown Smart until
    // now, so sending by what it shows would be wrong.
    await chat.account.post("/v1/account/preferences", { default_privacy_mode: "private" });
    await chat.ask("My name is John");
    // No entity model is installed in this test, so nothing could hide the name. The message is
    // held back and not sent as it is.
    await screen.findByText(/Your message was NOT sent/);

    // From here on the chat has a mode of its own, and the account's default, which is still
    // private, must not take it back.
    await choosePrivacy("Smart");
    // The message that was held back still stands in the box, and would otherwise become the
    // beginning of the next one.
    await chat.user.clear(chat.box());
    act(() => void savePromptPrefs({ systemPrompt: "Answer like a sailor." }));
    await chat.account.post("/v1/account/preferences", {
      prompt_defaults: { saveHistory: false, applyMemory: false },
    });
    await chat.ask("Hello [[say: Good day.]]");
    // This is the first turn, although it is the second question: the one that was held back has
    // made none. It carries the system prompt from this browser and the memory setting from the
    // account.
    expect(chat.turns()[0]?.prompt_options).toMatchObject({
      system_prompt: "Answer like a sailor.",
      apply_memory: false,
    });
    expect(chat.sent("/v1/sync/upload")).toEqual([]);
  });

  test("what is set in the composer and on other pages reaches the vendor", async () => {
    await chat.account.post("/v1/account/preferences", { system_prompt: "Answer like a librarian." });
    showAllControls();
    chat.open();
    await press("Controls");
    await press(/^Length:/);
    await press("Brief", "menuitemradio");
    // Stands for a change made on a settings page while the chat is open. `act` lets React draw
    // what follows from it before the test goes on.
    act(() => void savePromptPrefs({ temperatureAuto: false, temperature: 0.35 }));
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    await press(/^Model:/);
    await press(/^GPT-6 Luna/i);
    await press(/^Model: GPT/);
    await press(/^Adjust options/);
    await chat.user.clear(screen.getByLabelText("Max output tokens"));
    // Escape closes the menu, which would otherwise stay open over the composer that the next
    // steps use.
    await chat.user.type(screen.getByLabelText("Max output tokens"), "4096{Escape}");
    await chat.user.upload(
      document.querySelector("[type=file]") as HTMLElement,
      new File(["Joists: 75 × 250"], "survey.md"),
    );
    // Waits until the file is listed. Asking before that would race with the reading of it.
    await screen.findByText("survey.md (0 KB)");
    await chat.ask("What does the survey say?");

    const [question] = chat.vendors.questions;
    expect(question?.model).toBe("gpt-6-luna");
    expect(question?.system).toContain("Answer like a librarian.");
    expect(question?.raw).toContain("Joists: 75 × 250");
    expect(chat.turns()[0]?.prompt_options.temperature).toBe(0.35);
    expect(chat.turns()[0]?.prompt_options).toMatchObject({ length_target: "brief", max_tokens: 4096 });
    // Nobody has set a tone, so it has to be absent. A value here would mean that the page makes
    // up choices that the user hasn't made.
    expect(chat.turns()[0]?.prompt_options).not.toHaveProperty("tone");
    // A second question shows that the model and the limit belong to the conversation and are not
    // used up by the turn for which they were set.
    await chat.ask("And the roof?");
    expect(chat.vendors.questions.at(-1)?.model).toBe("gpt-6-luna");
    expect(chat.turns().at(-1)?.prompt_options).toMatchObject({ max_tokens: 4096 });
    // The entry counts 1,000 tokens in and 100 out, hence 1,100 together, and gives the cost to
    // four decimals. The pattern leaves those decimals open, so a change of price doesn't break
    // it.
    expect(sessionLogStore.getState().entries.map(({ message }) => message)).toContainEqual(
      expect.stringMatching(/^← openai · gpt-6-luna — 1,000↑ 100↓ \(1,100 tokens\) — \$0\.\d{4} /),
    );
  });

  // A press on the disabled button would do nothing, and the menu entry would then be missing for
  // no visible reason. Hence the wait before each choice.
  const pick = async (name: RegExp) => {
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    await press(/^Model:/);
    await press(name);
  };

  test("a conversation keeps its models over a reload, and Retry asks the one that the picker shows", async () => {
    // The models in the order in which they were asked, failed questions included.
    const asked = () => chat.vendors.questions.map(({ model }) => model);
    chat.open();
    await chat.ask("By the default");
    const reopen = `?thread=${await chat.thread()}`;
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    cleanup();
    chat.open(reopen);
    await screen.findByText("By the default");
    await chat.ask("By the default again");
    expect(asked()).toEqual(["gpt-6.1-sol", "gpt-6.1-sol"]);

    await pick(/^GPT-6 Luna/i);
    await chat.ask("By my choice");
    // Three turns of two messages each. The reload then finds the turn with the picked model in
    // history.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(6));
    cleanup();
    chat.open(reopen);
    await screen.findByText("By my choice");
    // Makes the next question fail and offers "Retry", so that a model can be picked between the
    // failure and the second attempt.
    chat.vendors.answerNext({ status: 400 });
    await chat.ask("Fails");
    await pick(/^GPT-5.4 mini/i);
    await press("Retry");
    // The first two were checked above. What remains is the picked model twice, once answered and
    // once refused, and then the one that was picked before "Retry".
    await waitFor(() => expect(asked().slice(2)).toEqual(["gpt-6-luna", "gpt-6-luna", "gpt-5.4-mini"]));
    // The mark is set on turns that went to the default model and is absent once the user has
    // picked one. It is absent on the retried turn too.
    const isDefault = chat.turns().map(({ prompt_options }) => prompt_options.default_pin);
    expect(isDefault).toEqual([true, true, undefined, undefined, undefined]);
  });

  test("a conversation has the model that was picked last, on whichever device", async () => {
    // A function, because the thread is not in the address before the first question has been
    // asked.
    const settingsOf = () => `dw_cs_${chat.params().get("thread")}`;
    const ask = async (text: string, stored: number) => {
      await chat.ask(text);
      await waitFor(async () => expect(await chat.stored()).toHaveLength(stored));
    };
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await ask("Here", 2);
    // What this device knows after its first turn. It is put back later, when the conversation has
    // moved on without it.
    const here = localStorage.getItem(settingsOf()) ?? "";
    // Plays a change of device. With `null` the browser knows nothing of the chat; with a copy of
    // the settings it is the first device coming back with knowledge that has become old.
    const reopen = async (settings: string | null, lastQuestion: string) => {
      // Both are read before `cleanup`, while the page for this thread is still open.
      const [key, at] = [settingsOf(), `?thread=${await chat.thread()}`];
      cleanup();
      sessionStorage.clear();
      if (settings) localStorage.setItem(key, settings);
      else localStorage.removeItem(key);
      chat.open(at);
      await screen.findByText(lastQuestion);
    };
    await reopen(null, "Here");
    await ask("On the phone", 4);
    await pick(/^GPT-5.4 mini/i);
    await ask("With another one", 6);
    // The old settings name the first model, while the messages tell that another was picked
    // since. The later pick has to win over the one that lies in this browser.
    await reopen(here, "With another one");
    await ask("Here again", 8);
    const asked = chat.vendors.questions.map(({ model }) => model);
    // The last two are the same: one asked where the model was picked, the other on the device
    // that had not heard of it.
    expect(asked).toEqual(["gpt-6-luna", "gpt-6-luna", "gpt-5.4-mini", "gpt-5.4-mini"]);
  });

  test("new chats begin with a default model that was chosen on another device after this tab had picked one", async () => {
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await chat.ask("First");
    chat.startNewChat();
    // At this point the new chat still goes by the pick of this tab. The default is changed only
    // after that, so the pick is the older of the two.
    await screen.findByRole("button", { name: /^Model: GPT-6 Luna/i });
    const default_model = { vendor: "openai", model_id: "gpt-5.4-mini" };
    // Goes straight to the account, as from another device, so the open page isn't told by any
    // step of its own.
    await chat.account.patch("/v1/account/choices", { default_model });
    await chat.ask("Second");
    chat.startNewChat();
    await chat.ask("Third");
    // The second question already goes to the new default, although the button had named the
    // picked model when that chat began.
    const asked = chat.vendors.questions.map(({ model }) => model);
    expect(asked).toEqual(["gpt-6-luna", "gpt-5.4-mini", "gpt-5.4-mini"]);
  });

  test("so do they where the chat was left or loaded again before that default was chosen", async () => {
    chat.open();
    await chat.ask("First");
    await pick(/^GPT-6 Luna/i);
    await chat.ask("Second");
    cleanup();
    const default_model = { vendor: "openai", model_id: "gpt-5.4-mini" };
    await chat.account.patch("/v1/account/choices", { default_model });
    chat.open();
    await chat.ask("Third");
    const asked = chat.vendors.questions.map(({ model }) => model);
    // The first question went to whatever the default was at the start, which is of no interest
    // here, so it is left out.
    expect(asked.slice(1)).toEqual(["gpt-6-luna", "gpt-5.4-mini"]);
  });

  test("new chats stay with a picked model on this computer, whichever vendor's became the default elsewhere", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    // Picked before the default changes elsewhere. In the tests above such a pick gives way to the
    // newer default; a local model must not, as that would send the user's words out.
    await pick(/^qwen3:8b/);
    await chat.ask("First");
    const default_model = { vendor: "openai", model_id: "gpt-5.4-mini" };
    await chat.account.patch("/v1/account/choices", { default_model });
    // Asked in the chat that has the pick, and the next one in a new chat, so both ways of finding
    // the model are covered.
    await chat.ask("Second");
    chat.startNewChat();
    await chat.ask("A secret");
    // The protocol tells a model on this computer from a vendor's, whatever the model is called.
    const asked = chat.vendors.questions.map(({ protocol }) => protocol);
    expect(asked).toEqual(["ollama", "ollama", "ollama"]);
  });

  test("a model that was asked one question again answers no later one on the next device", async () => {
    chat.addVendorKeys("openai", "anthropic");
    chat.open();
    await chat.ask("Write a poem");
    await press("try another model");
    await press(/^GPT-6 Luna/i);
    // The repeated question is stored with its own answer, so one question that two models have
    // answered makes four messages.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    const id = await chat.thread();
    cleanup();
    // Clearing both storages leaves the messages in history as the only source for the model of
    // the next question.
    sessionStorage.clear();
    localStorage.removeItem(`dw_cs_${id}`);
    chat.open(`?thread=${id}`);
    await screen.findAllByText("Write a poem");
    await chat.ask("And a title");
    const asked = chat.vendors.questions.map(({ vendor }) => vendor);
    // The second entry is the single question that was asked again. The chat goes on with the
    // vendor from before it and doesn't take the repeat for a pick.
    expect(asked).toEqual(["anthropic", "openai", "anthropic"]);
  });

  test("a chat of the window goes on with the model that has answered it there", async () => {
    // An answer that names its vendor and model but no pick. The page has to find out from those
    // two who goes on with the chat.
    const messages = [
      { id: "q", role: "user", content: "First", repeats: "q" },
      { id: "q:answer", role: "assistant", content: "Ahoy.", vendor: "openai", model: "gpt-6-luna" },
    ];
    await saveChatConversation({ conversationId: "window", messages });
    chat.open("?thread=window");
    await screen.findByText("Ahoy.");
    await chat.ask("Second");
    expect(chat.vendors.questions.map(({ model }) => model)).toEqual(["gpt-6-luna"]);
    // Such a line would announce a change of model, and there has been none.
    expect(screen.queryByText(/^← /), "no other model is said to have answered").toBeNull();
  });

  test("the rest of an answer that was cut off comes from the model that has written it", async () => {
    chat.addVendorKeys("openai", "anthropic");
    chat.open();
    await chat.ask("Write a scene");
    // The ending `length` means that the answer stopped at its limit, and that is what brings up
    // the "Continue" button.
    chat.vendors.answerNext({ text: "She opened the", ending: "length" });
    await press("try another model");
    await press(/^GPT-6 Luna/i);
    await press("Continue");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(3));
    const asked = chat.vendors.questions.map(({ vendor }) => vendor);
    // The rest is asked of the model that wrote the beginning, although the chat itself belongs to
    // the vendor that was asked first.
    expect(asked).toEqual(["anthropic", "openai", "openai"]);
  });

  test("the rest of a program that was cut off begins with a code block, which keeps its signs and indents", async () => {
    chat.addVendorKeys("openai");
    chat.open();
    // The text ends inside a code block that was never closed. A continuation that went on in
    // plain prose would lose its indents when shown.
    chat.vendors.answerNext({ text: "Save this:\n\n```python\nwhile lives:", ending: "length" });
    await chat.ask("Write a game");
    // The other one is among the suggestions below the answer.
    const [goOn] = await screen.findAllByRole("button", { name: "Continue" });
    await chat.user.click(goOn as Element);
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
    // Checked in what the vendor gets, since the instruction is meant for the model and need not
    // show on the page.
    expect(chat.vendors.questions.at(-1)?.raw).toContain("begin with a new code block");
  });

  // Each row gives a situation, the privacy mode and a first question that brings it about. All
  // three go from a vendor's model to a local one for the second question.
  test.each([
    ["after an answer that is saved nowhere", "Incognito", "Hello"],
    ["after a failure", "Smart", "Hello [[refuse]]"],
    ["while an answer comes", "Smart", "Hello [[say: Half of it]] [[stall]]"],
  ])("the model that is picked %s gets the next question", async (_, privacy, first) => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await choosePrivacy(privacy);
    await pick(/^GPT-6 Luna/i);
    // `user.type` reads a bracket as the start of a key name and takes a doubled one literally. So
    // "Hello [[refuse]]" is handed over as "Hello [[[[refuse]]", while `{Enter}` remains a key.
    await chat.user.type(chat.box(), `${first.replaceAll("[", "[[")}{Enter}`);
    // One of the three beginnings shows up in each case, so the same line can wait for an answer,
    // a failure or half an answer.
    await screen.findByText(/^(Half|Error|This is a sample)/);
    await pick(/^qwen3:8b/);
    await chat.user.type(chat.box(), "A secret");
    // Right after a click on the box, one by the same hand would pass for the second half of a double click.
    if (screen.queryByLabelText("Stop generating")) await press("Stop generating");
    // Enter sends nothing while an answer is being written, so the stopped one has to be over
    // before the key is pressed.
    await waitFor(() => expect(screen.queryByLabelText("Stop generating")).toBeNull());
    await chat.user.type(chat.box(), "{Enter}");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
    expect(chat.vendors.questions[1]?.protocol).toBe("ollama");
  });

  /** Another device gets an answer from this model, which was picked there. The window's answers name no pick. */
  async function answerElsewhere(
    model: string,
    marks: object = { picked_model: model },
    files: object = {},
  ): Promise<void> {
    // Reads the conversation as it is stored now, so the new turn is put behind whatever this page
    // has saved.
    const { body } = await chat.account.get(`/v1/sync/conversation/${await chat.thread()}`);
    const { messages, ...record } = JSON.parse(body.blob);
    // The last turn serves as the pattern for the new one. That is why a question appears twice on
    // the page afterwards, and tests that wait for it look for two.
    const [question, answer] = messages.slice(-2);
    // `marks` comes last and can overrule the model or take the pick away. The vendor is the part
    // before the first colon: "ollama:qwen3:8b" gives "ollama".
    const answeredThere = { ...answer, id: "a", vendor: model.split(":")[0], model, ...marks };
    // Sends along the revision that was read above, so the upload counts as built on the current
    // state and not on an older one.
    await chat.account.post("/v1/sync/upload", {
      ...{ conversationId: body.id, tool: body.tool, storageMode: "standard", encrypted: false },
      ...{ revision: body.revision },
      blob: JSON.stringify({
        ...record,
        messages: [...messages, { ...question, ...files, id: "q" }, answeredThere],
      }),
    });
  }

  test.each([
    [/^qwen3:8b/, "openai:gpt-5.4-mini"],
    [/^GPT-5.4 mini/i, "ollama:qwen3:8b"],
  ])(
    "with %s picked here and %s asked on another device, the next question stays on this computer",
    async (here, there) => {
      chat.vendors.localModels.push({ name: "qwen3:8b" });
      chat.open();
      await pick(/^GPT-6 Luna/i);
      await chat.ask("First");
      await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
      // The other device's turn is stored before the pick here, so in the second case a vendor's
      // model is the later choice of the two.
      await answerElsewhere(there);
      await pick(here);
      await chat.ask("A secret");
      // The same result for different reasons: in the first case the local model was picked here,
      // in the second the chat holds a turn of a local model that a pick on this page does not
      // release.
      expect(chat.vendors.questions[1]?.protocol).toBe("ollama");
    },
  );

  test("a text that stood there while another device asked a model on its computer goes to that model", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    // Typed while the vendor's model is still the one in use here. What happens on the other
    // device comes after these words and before Enter.
    await chat.type("And the second?");
    await answerElsewhere("ollama:qwen3:8b");
    const now = Date.now();
    // Moves the clock by eleven seconds without waiting for them, so the text counts as having
    // stood there for a while. The time is fixed from then on.
    vi.spyOn(Date, "now").mockImplementation(() => now + 11_000);
    onTestFinished(() => void vi.restoreAllMocks());
    await chat.user.keyboard("{Enter}");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
    expect(chat.vendors.questions[1]?.protocol).toBe("ollama");
  });

  test("a file that another device has sent since reaches no vendor that is asked an earlier question", async () => {
    chat.open();
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    // The text goes into the service's store under the conversation, since the message that
    // arrives from the other device brings nothing but the file's name.
    const contract = { name: "contract.txt", text: "4711 euros" };
    chat.cloud.use(createAttachedTexts).add(chat.account.id, await chat.thread(), [contract]);
    await answerElsewhere("ollama:qwen3:8b", {}, { attachments: [{ name: contract.name }] });
    await press("try another model");
    await chat.user.click((await screen.findAllByText(/Your key/))[0] as Element);
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
    // The question that is repeated is older than the file. A context built from everything that
    // the conversation holds by now would have brought it along.
    expect(chat.vendors.questions[1]?.raw).not.toContain("4711");
  });

  test("what a model on this computer was told elsewhere reaches no vendor with a question that is tried again", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    // A refusal makes the page offer "Retry" for a question whose model, at that time, was still a
    // vendor's.
    chat.vendors.answerNext({ status: 400 });
    await chat.ask("Second");
    // Found before the other device writes its turn, so the button that is pressed later belongs
    // to the page as it was then.
    const retry = await screen.findByRole("button", { name: "Retry" });
    // Remembers how many questions there have been and uses that as the place of the next one, so
    // the test doesn't depend on how often the failed one was sent.
    const asked = chat.vendors.questions.length;
    await answerElsewhere("ollama:qwen3:8b", {}, { content: "The penalty is 4,711 euros" });
    await chat.user.click(retry);
    await waitFor(() => expect(chat.vendors.questions.length).toBeGreaterThan(asked));
    expect(chat.vendors.questions[asked]?.protocol).toBe("ollama");
  });

  test("who asks another model and goes on to a new chat stays there", async () => {
    chat.open();
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    let release = () => {};
    // A reply that stays open until `release` and then fails. It gives the user time to leave the
    // chat between the press and the question.
    const late = new Promise<Response>((resolve) => {
      release = () => resolve(Response.json({}, { status: 500 }));
    });
    // Asking another model reads the stored conversation first, and that read is what gets held up
    // here.
    chat.script(`/v1/sync/conversation/${await chat.thread()}`, late);
    await press("try another model");
    await chat.user.click((await screen.findAllByText(/Your key/))[0] as Element);
    // Leaves while the question is still waiting for that reply.
    chat.startNewChat();
    await chat.type("Something else");
    release();
    // The question goes out all the same. What must not happen is that its arrival pulls the user
    // back from the new chat.
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
    // An address without a thread is that of a new chat. The old one's id here would mean that the
    // page had gone back to it.
    expect(chat.params().get("thread")).toBeNull();
    expect(screen.queryByText("First")).toBeNull();
  });

  test("what a model on this computer was told elsewhere reaches no vendor that was asked here meanwhile", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    let answer = () => {};
    // Keeps this answer back, so that the local model's turn is saved elsewhere while a vendor's
    // question is still open here.
    chat.vendors.answerNext({
      text: "Here.",
      holdUntil: new Promise<void>((resolve) => {
        answer = resolve;
      }),
    });
    await chat.type("Beside it");
    await chat.user.keyboard("{Enter}");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
    await answerElsewhere("ollama:qwen3:8b");
    answer();
    // Three turns: the first, the one from elsewhere and the one that was held. After this, both
    // devices' turns lie in the same history.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(6));
    await chat.ask("Next");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(8));

    const at = `?thread=${await chat.thread()}`;
    cleanup();
    // With both storages empty, the page that opens next knows the chat from its stored messages
    // alone.
    for (const storage of [localStorage, sessionStorage]) storage.clear();
    chat.open(at);
    await screen.findByText("Next");
    await chat.ask("On the phone");
    const asked = chat.vendors.questions.map(({ vendor }) => vendor);
    // The two vendor questions were sent before the page could know of the local turn. From then
    // on both the open page and the fresh one stay on this computer.
    expect(asked).toEqual(["openai", "openai", "ollama", "ollama"]);
  });

  test("what the window has told a local model goes to no vendor picked here before, but to one picked since", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    // Without the pick, as the window writes its answers. The page then has to go by the model
    // that has answered.
    await answerElsewhere("ollama:qwen3:8b", { picked_model: undefined });
    const at = `?thread=${await chat.thread()}`;
    const reload = async () => {
      cleanup();
      chat.open(at);
      // There are two now, because the turn from elsewhere repeats the words of the first
      // question. Seeing both shows that the reopened page has that turn.
      await waitFor(() => expect(screen.getAllByText("First")).toHaveLength(2));
    };
    await reload();
    await chat.ask("Next");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(6));
    // Picked while the local turn is on the page. Before the reload the same model had been picked
    // without it, and that pick no longer counts.
    await pick(/^GPT-6 Luna/i);
    await reload();
    await chat.ask("Last");
    // The middle entry is the question asked under the old pick, the last one that asked under the
    // new.
    expect(chat.vendors.questions.map(({ vendor }) => vendor)).toEqual(["openai", "ollama", "openai"]);
  });

  test.each(["a reload", "a look at another window"])(
    "what was begun for a model on this computer goes to no vendor that another device has asked, after %s",
    async (between) => {
      chat.vendors.localModels.push({ name: "qwen3:8b" });
      chat.open();
      await pick(/^qwen3:8b/);
      await chat.ask("First");
      await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
      // Left in the box unsent. These words were written with a local model on the button, and
      // that has to hold when they are finally sent.
      await chat.type("A secret");
      await answerElsewhere("openai:gpt-5.4-mini");
      const at = `?thread=${await chat.thread()}`;
      if (between === "a reload") {
        cleanup();
        chat.open(at);
      } else act(() => void window.dispatchEvent(new Event("focus")));
      // Both cases end here, with the other device's turn on the page. Sent sooner, the question
      // wouldn't put that turn to the test.
      await waitFor(() => expect(screen.getAllByText("First")).toHaveLength(2));
      // Nothing but Enter is typed: what goes out is the text from before, which has outlasted the
      // reload.
      await chat.user.type(chat.box(), "{Enter}");
      await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
      expect(chat.vendors.questions[1]?.protocol).toBe("ollama");
    },
  );

  test("a private chat that is not saved keeps its model over a reload", async () => {
    installEntityModel();
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await chat.ask("First");
    // The first turn has to be in history, since the private one that follows will not be and the
    // page still needs something to open.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const at = `?thread=${await chat.thread()}`;
    await choosePrivacy("Private");
    await pick(/^qwen3:8b/);
    await chat.ask("A secret");
    cleanup();
    // A new page holds no conversation.
    authStore.setState({ isLoggedIn: false });
    // `cleanup` unmounts the page but leaves its modules loaded. Signing the store out and in
    // again empties what they hold, as loading the page anew would.
    authStore.setState({ isLoggedIn: true });
    chat.open(at);
    await screen.findByText("First");
    // History knows the vendor's turn alone, so the name of the local model has to come from what
    // this browser has kept for the chat.
    await screen.findByRole("button", { name: "Model: qwen3:8b" });
  });

  test("what was written for the default model on this computer goes to no vendor that was picked in another chat", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    // The local model has just been added. This comes after the change, so that the service
    // doesn't go by an earlier list of models.
    chat.cloud.use(createServersModels).forget();
    const default_model = { vendor: "ollama", model_id: "qwen3:8b" };
    await chat.account.patch("/v1/account/choices", { default_model });
    chat.open();
    // The text must be typed while the button names the local default, because that is the model
    // for which it is meant.
    await screen.findByRole("button", { name: "Model: qwen3:8b (default)" });
    await chat.type("A secret");
    // Picked in another chat.
    continueModelInNewChats("openai:gpt-6-luna");
    act(() => void window.dispatchEvent(new CustomEvent("dw:new-chat")));
    // The new chat has taken the text over. Its model would now be the vendor's, had the text not
    // been begun for another.
    await chat.user.type(chat.box(), "{Enter}");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(1));
    expect(chat.vendors.questions[0]?.protocol).toBe("ollama");
  });

  test("what was written for the default model on this computer goes to no vendor that became the default elsewhere", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.cloud.use(createServersModels).forget();
    // Sets the account's default as another device would, past the open page.
    const choose = (vendor: string, model_id: string) =>
      chat.account.patch("/v1/account/choices", { default_model: { vendor, model_id } });
    await choose("ollama", "qwen3:8b");
    chat.open();
    await screen.findByRole("button", { name: "Model: qwen3:8b (default)" });
    await chat.type("A secret");
    await choose("openai", "gpt-5.4-mini");
    await waitFor(() => {
      // One that comes while the page still follows the last change is not heard.
      window.dispatchEvent(new Event("focus"));
      // The word "default" is gone from the name: the vendor's model is the default now, but the
      // text in the box holds on to the one that it was written for.
      screen.getByRole("button", { name: "Model: qwen3:8b" });
    });
    await chat.user.type(chat.box(), "{Enter}");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(1));
    expect(chat.vendors.questions[0]?.protocol).toBe("ollama");
  });

  // The second case has no local question in its list, because nothing may be sent while the model
  // is away, to a vendor least of all.
  test.each([
    ["runs", ["openai", "ollama"]],
    ["is away", ["openai"]],
  ])(
    "what was written for a model on this computer that the window has asked goes to no vendor in a new chat, while it %s",
    async (state, asked) => {
      chat.vendors.localModels.push({ name: "qwen3:8b" });
      chat.open();
      await chat.ask("First");
      await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
      // Overrules the model with its bare name, without the vendor in front, and leaves out the
      // pick, which is the form that the window writes.
      await answerElsewhere("ollama:qwen3:8b", { model: "qwen3:8b", picked_model: undefined });
      const at = `?thread=${await chat.thread()}`;
      cleanup();
      // Setting the length empties the list in place, so the fake vendors see that the model is
      // gone.
      if (state === "is away") chat.vendors.localModels.length = 0;
      chat.cloud.use(createServersModels).forget();
      chat.open(at);
      await waitFor(() => expect(screen.getAllByText("First")).toHaveLength(2));
      await chat.type("A secret");
      act(() => void window.dispatchEvent(new CustomEvent("dw:new-chat")));
      // The new chat names the local model in both cases, also in the one in which it can't be
      // reached.
      await screen.findByRole("button", { name: /^Model: qwen3:8b/ });
      await chat.user.type(chat.box(), "{Enter}");
      // The failure is told to the user. A quiet change to a vendor would answer the question and
      // give the text away.
      if (state === "is away") await screen.findByText(/no model qwen3:8b ready/);
      await waitFor(() => expect(chat.vendors.questions.map(({ protocol }) => protocol)).toEqual(asked));
    },
  );

  test("what was written for a model on this computer goes to no vendor from the next tab", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await pick(/^qwen3:8b/);
    await chat.type("A secret");
    cleanup();
    // As with the tab.
    continueModelInNewChats(null);
    chat.open();
    // No model is picked on this page and none is remembered for new chats, so what leads to the
    // local one can only have been kept with the text.
    await chat.user.type(chat.box(), "{Enter}");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(1));
    expect(chat.vendors.questions[0]?.protocol).toBe("ollama");
  });

  test("an answer says that later questions go on from another model's newer one", async () => {
    chat.addVendorKeys("openai", "anthropic");
    chat.open();
    chat.vendors.answerNext("The first scene.", "The second scene.");
    await chat.ask("Write a scene");
    // With a single answer there is nothing newer to go on from, so the note must not be there
    // yet.
    expect(screen.queryByText(/^Later questions go on/)).toBeNull();
    await press("try another model");
    await press(/^GPT-6 Luna/i);
    const note = await screen.findByText(/^Later questions go on from the newer answer/);
    // The note stands beside an answer and not in it. The element before it tells which one it
    // belongs to, and that has to be the older.
    expect(note.closest(".chat__aside")?.previousElementSibling?.textContent).toContain("The first scene.");
  });

  test("another model gets a question as it was first asked, without what came after it", async () => {
    chat.addVendorKeys("openai", "anthropic");
    chat.open();
    await chat.ask("Write a poem [[say: Long.]]");
    await chat.ask("Make it shorter [[say: Short.]]");
    for (const [turns, choice] of [
      [3, /Your key/],
      [4, "Auto (Corvane picks)"],
    ] as const) {
      // There is one button for each answer, so before the third turn there are two, and before
      // the fourth three. Waiting for the count avoids pressing a button of an unfinished page.
      await waitFor(() => expect(screen.getAllByText("try another model")).toHaveLength(turns - 1));
      await chat.user.click(screen.getAllByText("try another model").at(-1) as Element);
      await chat.user.click((await screen.findAllByText(choice))[0] as Element);
      await waitFor(() => expect(chat.turns()).toHaveLength(turns));
      // The turn is recorded when it is sent. Its answer must be over as well before the next
      // round may begin.
      await waitFor(() => expect(screen.queryByLabelText("Stop generating")).toBeNull());
      // The question stands second in the chat, so the first turn is its whole context. Neither
      // its own earlier answers nor their question may be there.
      expect(contextOfLastTurn()).toEqual(["Write a poem [[say: Long.]]", "Long."]);
    }
    await chat.ask("And a title");
    // Of the three answers to the second question, the newest.
    expect(contextOfLastTurn()).toHaveLength(4);
  });

  test("so does one that is tried again after a reload, and its answer is the newer one", async () => {
    // A chat that was left after the question had been asked again and before the answer came.
    // `repeats` ties the third message to the first.
    const messages = [
      { id: "q", role: "user", content: "Write a poem" },
      { id: "a", role: "assistant", content: "Long." },
      { id: "again", role: "user", content: "Write a poem", repeats: "q" },
    ];
    await saveChatConversation({ conversationId: "left", messages });
    chat.vendors.answerNext("Short.");
    chat.open("?thread=left");
    await press("Retry");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    // Asked again as the first question that it is, and so without its earlier answer.
    expect(contextOfLastTurn()).toEqual([]);
    await chat.ask("And a title");
    // The next question sees a single turn: the repeated question with its new answer in place of
    // the old one.
    expect(contextOfLastTurn()).toEqual(["Write a poem", "Short."]);
  });

  test("what a model on this computer is asked besides a vendor's stays here until that one is picked again", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.open();
    await pick(/^GPT-6 Luna/i);
    await chat.ask("How high is the penalty?");
    await press("try another model");
    await press(/^qwen3:8b/);
    await screen.findByText(/^Answered by qwen3:8b/);
    // The button has changed to the local model without a pick in the menu: answering beside the
    // vendor was enough.
    await screen.findByRole("button", { name: "Model: qwen3:8b" });
    await chat.ask("And in English?");
    await pick(/^GPT-6 Luna/i);
    await chat.ask("Thank you");
    const asked = chat.vendors.questions.map(({ protocol }) => protocol);
    // The two in the middle are the repeated question and the one after it. The vendor gets a
    // question again only after it was picked anew.
    expect(asked).toEqual(["openai", "ollama", "ollama", "openai"]);
  });

  test("who has no key is offered the models on this computer", async () => {
    // Without keys, the models on this computer are the only ones that could answer, and that is
    // when the page offers them.
    clearVendorKeys();
    chat.vendors.localModels.push({ name: "qwen3:8b" }, { name: "gemma3:4b" });
    chat.open();
    await screen.findByText("Ollama is running here with 2 models: ask one");
    await press("Ask qwen3:8b");
    await chat.ask("Hello");
    expect(chat.vendors.questions[0]).toMatchObject({ protocol: "ollama", model: "qwen3:8b" });
    await screen.findByText(/^Answered by qwen3:8b/);
    await press("try another model");
    await press(/^gemma3:4b/);
    await screen.findByText(/^Answered by gemma3:4b/);
    // The command is put to a model as well, so this shows that it finds the local one without any
    // key.
    await chat.ask("/ai what is a boat?");
    await screen.findByText(/Processed locally by ollama/);
  });

  test("a command in a new chat is read by the picked model on this computer, whatever keys there are", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    // Sets the pick that a new chat in this tab begins with, without going through a menu.
    continueModelInNewChats("ollama:qwen3:8b");
    chat.open();
    await chat.ask("/ai what is a boat?");
    await screen.findByText(/Processed locally by ollama/);
    // `toMatchObject` also compares the length of a list, so this says that exactly one question
    // was asked, and of the local model.
    expect(chat.vendors.questions).toMatchObject([{ protocol: "ollama" }]);
  });

  test("who is new is led to where a repository's decisions are remembered", async () => {
    chat.open();
    const link = await screen.findByRole("link", { name: "Import a repository" });
    expect(link.getAttribute("href")).toBe("/app/memory/settings");
  });

  test("who is new and is answered on the team's key is not asked for one", async () => {
    clearVendorKeys();
    const { body } = await chat.account.post("/v1/teams", { name: "Farm" });
    // The key belongs to the team, while the account itself has had its own removed above.
    await chat.account.post(`/v1/teams/${body.team.id}/keys/openai`, { key: "sk-team" });
    chat.open();
    // The same link that the test above finds for a user with a key. To find it here means that
    // the team's key counts as one.
    await screen.findByRole("link", { name: "Import a repository" });
  });

  test("a question waits for its photograph, which takes a moment to read", async () => {
    let finish = () => {};
    // Stands in for the browser's decoding of pictures and stays open until `finish`, so the
    // reading lasts as long as the test wants.
    const read = () =>
      new Promise((_, reject) => {
        // It ends by failing, and the file has to be sent all the same.
        finish = () => reject(new Error("This browser draws no pictures."));
      });
    vi.stubGlobal("createImageBitmap", read);
    onTestFinished(() => void vi.unstubAllGlobals());
    chat.open();
    await chat.type("Which bird is this?");
    const { settledResults } = vi.mocked(globalThis.fetch).mock;
    // A result is "incomplete" while its request is still open. Waiting for all of them makes the
    // photograph the one thing that the question can still be waiting for.
    await waitFor(() => expect(settledResults.filter(({ type }) => type === "incomplete")).toEqual([]));
    const file = new File(["A goose"], "bird.png", { type: "image/png" });
    // Fires the change directly and waits for nothing, so Enter is pressed while the picture is
    // still being read.
    fireEvent.change(document.querySelector("[type=file]") as HTMLElement, { target: { files: [file] } });
    await chat.user.keyboard("{Enter}");
    // The question has not left yet, and its text stays in the box so that nothing is lost in the
    // meantime.
    expect(chat.box().value).toBe("Which bird is this?");
    finish();
    await screen.findByText(/^Answered by/);
    expect(chat.turns()).toMatchObject([{ attachments: [{ name: "bird.png" }] }]);
  });

  test("a photograph that is still being read stays with its chat, and leaves with no other one's question", async () => {
    let finish = () => {};
    const read = () =>
      new Promise((_, reject) => {
        finish = () => reject(new Error("This browser draws no pictures."));
      });
    vi.stubGlobal("createImageBitmap", read);
    onTestFinished(() => void vi.unstubAllGlobals());
    chat.open();
    await chat.ask("First [[say: One.]]");
    await chat.thread();
    chat.startNewChat();
    await waitFor(() => expect(screen.queryByText("One.")).toBeNull());
    const file = new File(["A goose"], "bird.png", { type: "image/png" });
    fireEvent.change(document.querySelector("[type=file]") as HTMLElement, { target: { files: [file] } });
    // Goes back to the first chat while the photograph of the new one is still being read.
    chat.go(-1);
    await screen.findByText("One.");
    await chat.type("And then?");
    await chat.user.keyboard("{Enter}");
    // The reading ends after the question was entered in another chat, which is when a file kept
    // in the wrong place would be attached to it.
    finish();
    await waitFor(() => expect(chat.turns()).toHaveLength(2));
    expect(chat.turns()[1]?.attachments).toEqual([]);
    // Forward again to the new chat, where the file must be waiting.
    chat.go(1);
    await screen.findByText(/^bird\.png/);
  });

  test("a file that is too long for the service to keep goes along with the next question and its check", async () => {
    showAllControls();
    chat.open();
    await press("Controls");
    // The oil stands in the first line, followed by 240,000 characters of filler. Finding that
    // line in a question shows that the file went along.
    const log = new File([`Oil 80%\n${"ok\n".repeat(80_000)}`], "engine.log", { type: "text/plain" });
    await chat.user.upload(document.querySelector("[type=file]") as HTMLElement, log);
    await screen.findByText(/engine.log/);
    await chat.ask("How is the engine?");
    // About 60,000 tokens for some 240,000 characters: the figure has to count the file, and not
    // just the short question.
    await screen.findByText(/Expected: ~60\.\dk tokens/);
    await chat.ask("And the oil?");
    expect(chat.vendors.questions.map(({ raw }) => raw.includes("Oil 80%"))).toEqual([true, true]);
    expect(screen.queryByText(/Answered without engine.log/)).toBeNull();

    await press("Verify");
    // Empties the record, so the count below is of the checked question and its check alone.
    chat.vendors.questions.length = 0;
    await chat.ask("Is that enough?");
    await screen.findByText("Could not be checked");
    // More than three means that the file went to the answering model and to those that check it
    // as well.
    expect(chat.vendors.questions.filter(({ raw }) => raw.includes("Oil 80%")).length).toBeGreaterThan(3);
  });

  test("who checks an answer gets the sources that it was given", async () => {
    localStorage.setItem("dw_verify_mode", "1");
    await chat.account.post("/v1/sources", { type: "text", content: "Lou keeps the geese" });
    chat.open();
    await chat.ask("Who keeps my geese?");
    await screen.findByText("Could not be checked");
    // The source has to be in more than the one question that asks for the answer, since models
    // without it could not judge what the answer says of it.
    expect(chat.vendors.questions.filter(({ raw }) => raw.includes("Lou keeps")).length).toBeGreaterThan(3);
  });

  test("one model answers, and three do where the user takes up the offer", async () => {
    chat.open();
    await chat.ask("Compare oak with pine");
    expect(chat.vendors.questions).toHaveLength(1);
    await screen.findByText("They answer side by side, at ~3× cost.");
    await press("Ask three models?");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(4));
    // The question is asked again and stands first in the chat, so the three models get no context
    // and don't see the first answer.
    expect(chat.turns().at(-1)).toMatchObject({ mode: "compare", context: [] });

    // Takes the last of the answers. Another than the first makes sure that the choice is followed
    // and not just the order.
    const choice = (await screen.findAllByRole("button", { name: "Continue with this model" })).at(-1);
    // The choice is recorded with the stored answers, so these have to be in history before it is
    // made.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    await chat.user.click(choice as HTMLElement);
    const id = await chat.thread();
    // The choice is saved on its own, after the answers. Reloading before that would test nothing.
    await waitFor(async () => {
      const { body } = await chat.account.get(`/v1/sync/conversation/${id}`);
      expect(body.blob).toContain("continued_with");
    });
    cleanup();
    chat.open(`?thread=${id}`);
    await screen.findByText("The chat goes on with this answer.");
    await chat.ask("And spruce?");
    // The answer that was chosen decides who goes on, so no change of model may be announced.
    expect(screen.queryByText(/^← /), "the same model goes on").toBeNull();
  });

  test("before it is sent, a question says that several models will answer it", async () => {
    // The account's preference makes several models answer. The page has to say so before the
    // question costs anything.
    await chat.account.post("/v1/account/preferences", { ai_preference: "multi-manual" });
    chat.open();
    await chat.type("Compare oak with pine");
    await screen.findByText("Several models will answer this: Best of several, ~4× cost.");
    await press("Ask one model");
    // Typed behind what already stands in the box, so the question that leaves is "Compare oak
    // with pine for joists".
    await chat.ask(" for joists");
    expect(chat.vendors.questions).toHaveLength(1);
  });

  test("Verify holds the answer against other models' answers, and its cost is the answer's", async () => {
    localStorage.setItem("dw_verify_mode", "1");
    // The numbers are places of answers: 1 is the one that is checked and 2 to 4 are those of the
    // other models. One claim is disputed by all three, the other shared by all.
    const claims = [
      { text: "The tower opened in 1850.", asserted_by: [1], disputed_by: [2, 3, 4] },
      { text: "It stands in Paris.", asserted_by: [1, 2, 3, 4] },
    ];
    // Six answers in the order of use: the reply itself, three by other models, and two that
    // compare them. A change in the number or order of calls would shift them.
    chat.vendors.answerNext(
      "The tower opened in 1850. It stands in Paris.",
      ...Array(3).fill("The tower opened in 1889. It stands in Paris."),
      ...Array(2).fill(JSON.stringify({ claims })),
    );
    chat.open();
    await chat.ask("When did the tower open?");
    await screen.findByText("Significant disagreement");
    expect(document.body.textContent).toContain("says: “The tower opened in 1889.”");
    const calls = chat.cloud.db
      .prepare<[], { cost_usd: number; conversation_id: string }>("SELECT * FROM calls")
      .all();
    expect(calls).toHaveLength(6);
    // The calls for the check must be booked under the conversation too, or its cost could not be
    // counted with the answer's.
    await waitFor(() =>
      expect(new Set(calls.map((call) => call.conversation_id))).toEqual(
        new Set([chat.params().get("thread")]),
      ),
    );
    const spent = calls.reduce((sum, { cost_usd }) => sum + cost_usd, 0);
    // What the page shows is the sum of all six calls, to four decimals, and not the price of the
    // first.
    await screen.findByText(`$${spent.toFixed(4)}`);

    chat.vendors.questions.length = 0;
    await chat.ask("Was it the tallest then?");
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(6));
    // The first four are the answer and its three rivals, which need the earlier question to know
    // which tower is meant. The two that compare come after them and are left out.
    for (const { raw } of chat.vendors.questions.slice(0, 4))
      expect(raw).toContain("When did the tower open?");
  });

  /** The stored answer, which is the first, names all that was booked. */
  async function untilFigureIsWhole(): Promise<void> {
    // `pluck` gives the bare sum in place of a row. The database is the measure here, as it holds
    // what was really booked.
    const spent = chat.cloud.db.prepare("SELECT sum(cost_usd) FROM calls").pluck().get() as number;
    // A sum of zero would agree with an answer that names no cost, and the comparison below would
    // then prove nothing.
    expect(spent).toBeGreaterThan(0);
    await waitFor(async () => {
      const { body } = await chat.account.get(`/v1/sync/conversation/${await chat.thread()}`);
      // Compared to six decimals, as sums of fractions needn't agree to the last bit.
      expect(JSON.parse(body.blob).messages[1].usage.cost_usd).toBeCloseTo(spent, 6);
    });
  }

  test("what a check found and cost outlasts a reload, also when it ends after the answer was saved", async () => {
    let open = () => {};
    const opened = new Promise<void>((resolve) => {
      open = resolve;
    });
    // The same held answer is given for all three rivals, so the check can't end before `open` is
    // called.
    const held = { text: "In 1889.", holdUntil: opened };
    const claims = [{ text: "It opened in 1850.", asserted_by: [1], disputed_by: [2, 3, 4] }];
    localStorage.setItem("dw_verify_mode", "1");
    chat.vendors.answerNext("In 1850.", ...[held, held, held], ...Array(2).fill(JSON.stringify({ claims })));
    chat.open();
    await chat.ask("When did the tower open?");
    await screen.findByText("Verifying");
    // The answer is stored while its check still runs. What the check finds therefore has to be
    // added to a message that is already saved.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    open();
    await screen.findByText("Significant disagreement");

    // The cost reaches history after the verdict is on the page. The reload has to wait for it, or
    // it would find the earlier figure.
    await untilFigureIsWhole();
    const reopen = `?thread=${await chat.thread()}`;
    cleanup();
    chat.open(reopen);
    await screen.findByText("Significant disagreement");
  });

  // Each row has the queued answers and the notice to wait for. The last has a rewording too, so
  // its first answer is the new wording of the question and its second the reply.
  test.each([
    [
      "an answer that broke off",
      [{ text: "In the year ", ending: "break" } as const],
      /^This reply was cut off/,
    ],
    ["a check that failed", ["In 1850.", ...Array(9).fill("")], "Could not be checked"],
    ["an answer to a reworded question", ["When did it open?", "In 1850."], "Could not be checked", "full"],
  ])("%s shows what it has cost", async (_, answers, notice, rewording = "none") => {
    localStorage.setItem("dw_rephrase_mode", rewording);
    localStorage.setItem("dw_verify_mode", "1");
    // In the second row the empty answers give the check nothing to compare, which is how it fails
    // while its calls are still booked.
    chat.vendors.answerNext(...answers);
    chat.open();
    await chat.ask("When did the tower open?");
    // Waits for the final notice, as the figure isn't whole before the failed check or the broken
    // answer has come to its end.
    await screen.findAllByText(notice);
    await untilFigureIsWhole();
  });

  test("an answer shows what its check has cost also when the connection was lost meanwhile", async () => {
    localStorage.setItem("dw_verify_mode", "1");
    const fetching = vi.mocked(globalThis.fetch);
    const send = fetching.getMockImplementation() as typeof fetch;
    fetching.mockImplementation(async (input, init) => {
      const reply = await send(input, init);
      // Thrown after the service has done the work. The calls are booked, but the page never hears
      // of them through this reply and must get the figure by another way.
      if (String(input).endsWith("/v1/research")) throw new TypeError("Failed to fetch");
      return reply;
    });
    chat.open();
    await chat.ask("When did the tower open?");
    await screen.findByText("Could not be checked");
    expect(chat.vendors.questions.length).toBeGreaterThan(3);
    await untilFigureIsWhole();
  });

  test("a chat that began on this computer stays there when a key is added, until its user sends it away", async () => {
    const setModels = (...names: string[]) => {
      const { localModels } = chat.vendors;
      // Replaces the contents and keeps the array itself, because the fake vendors read that same
      // array.
      localModels.splice(
        0,
        localModels.length,
        ...names.map((name) => ({ name, capabilities: ["completion"] })),
      );
      chat.cloud.use(createServersModels).forget();
    };
    const asked = () => chat.vendors.questions.map(({ vendor }) => vendor);
    clearVendorKeys();
    setModels("qwen3:8b");
    chat.open();
    await chat.ask("My boat is called Zorblax.");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const reopen = `?thread=${chat.params().get("thread")}`;
    cleanup();
    // Added while the page is closed, so the chat opens with a vendor at hand that it didn't have
    // when it began.
    chat.addVendorKeys("openai");
    chat.open(reopen);
    await screen.findByText("My boat is called Zorblax.");
    await screen.findByLabelText("Model: qwen3:8b (local)");
    await chat.ask("Which paint suits it?");
    expect(asked()).toEqual(["ollama", "ollama"]);

    // Without arguments the list becomes empty, which leaves the chat with no local model and with
    // a vendor that could answer.
    setModels();
    await chat.ask("And which sails for Aunt Ida?");
    await screen.findByText("This chat has stayed on this computer");
    // Still two: the question was neither answered here nor passed on.
    expect(asked()).toHaveLength(2);
    await chat.user.clear(chat.box());
    // The question is changed before it is let go. What leaves must be the text that now stands
    // there, and not the one that was held back.
    await chat.type("And which sails?");
    await press(/^Send it to OpenAI/);
    await waitFor(() => expect(asked()).toEqual(["ollama", "ollama", "openai"]));
    // The vendor gets the earlier turns too, since sending the chat away means all of it: the
    // boat's name comes first, then the new question.
    expect(chat.vendors.questions.at(-1)?.raw).toMatch(/Zorblax.*which sails/);
    expect(chat.vendors.questions.at(-1)?.raw).not.toContain("Ida");
    expect(chat.box().value).toBe("");
  });

  test("an encrypted chat of the window that came in an export and was answered on this computer stays there", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.cloud.use(createServersModels).forget();
    await enablePrivateMode("the first passphrase");
    // A vendor is available, so staying with the local model is a decision and not for want of a
    // key.
    chat.addVendorKeys("openai");
    const messages = [
      { role: "user", content: "My boat is called Zorblax." },
      { role: "assistant", content: "Ahoy.", vendor: "ollama", model: "qwen3:8b" },
    ];
    await saveChatConversation({ conversationId: "window", messages });
    chat.open("?thread=window");
    await screen.findByText("Ahoy.");
    await chat.ask("Which paint suits it?");
    // The name of the model lies in the encrypted messages, so this shows that the page goes by
    // what it has read there.
    expect(chat.vendors.questions.map(({ vendor }) => vendor)).toEqual(["ollama"]);
  });

  test("what a command has set for all devices sends no chat away that was answered on this computer", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.cloud.use(createServersModels).forget();
    const command = { protocolVersion: 1, commandId: "settings.update", confirmed: true };
    // The command changes the vendor for the whole account, which a chat that is opened afterwards
    // would follow if nothing held it back.
    await chat.account.post("/v1/commands/execute", { ...command, args: { vendor: "openai" } });
    const answer = { role: "assistant", content: "Ahoy.", vendor: "ollama", model: "qwen3:8b" };
    const messages = [{ role: "user", content: "My boat is called Zorblax." }, answer];
    await saveChatConversation({ conversationId: "window", messages });
    const page = chat.open();
    // Shows that the command has worked: a new chat does go to the vendor. Without this, the
    // result below could come from a setting that was never made.
    await screen.findByRole("button", { name: "Model: openai" });
    page.unmount();
    chat.open("?thread=window");
    await screen.findByText("Ahoy.");
    await chat.ask("Which paint suits it?");
    expect(chat.vendors.questions.map(({ vendor }) => vendor)).toEqual(["ollama"]);
  });

  test("what a model on this computer was told stays there, too, where its answer is stopped or never begins", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.cloud.use(createServersModels).forget();
    continueModelInNewChats("ollama:qwen3:8b");
    // Two answers that don't end, one after its first words and one before them. They are queued
    // for two separate chats.
    chat.vendors.answerNext({ text: "Half of it", ending: "stall" }, { text: "", ending: "stall" });
    // Asks the service's own record which local model a conversation belongs to, without going
    // through the page.
    const findModel = (id: string) => chat.cloud.use(createLocalConversations).findModel(chat.account.id, id);
    chat.open();
    await chat.type("My boat is called Zorblax.");
    await chat.user.keyboard("{Enter}");
    await screen.findByText("Half of it");
    await press("Stop generating");
    const stopped = await chat.thread();
    // Stopping leaves half an answer, and the conversation has to be marked for the local model
    // even so.
    await waitFor(() => expect(findModel(stopped)).toBe("ollama:qwen3:8b"));

    act(() => void window.dispatchEvent(new CustomEvent("dw:new-chat")));
    await chat.type("And my sister's is called Plimsoll.");
    await chat.user.keyboard("{Enter}");
    // The second question has reached the model but gets no word back, so there is no answer that
    // could name the model.
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
    // The turns that are not saved yet lie in the outbox. The entry is read now, while the page
    // that wrote it is still there.
    const [kept] = await Promise.all((await listOutbox()).map(openOutboxEntry));
    cleanup();
    // As the next visit finds it, once the tab is gone.
    await putInOutbox("left", "left", kept as UnsavedTurns);
    chat.open("?thread=left");
    await screen.findByText("Not answered.");
    // The model has to come from the question itself here, as the chat shows "Not answered." and
    // holds no answer.
    expect(findModel("left")).toBe("ollama:qwen3:8b");
  });

  test("a question for the default model on this computer stays there when that one fails", async () => {
    chat.vendors.localModels.push({ name: "qwen3:8b" });
    chat.cloud.use(createServersModels).forget();
    const default_model = { vendor: "ollama", model_id: "qwen3:8b" };
    await chat.account.patch("/v1/account/choices", { default_model });
    // The local model refuses. A page that then tried the next available vendor would send the
    // question off this computer.
    chat.vendors.answerNext({ status: 401, body: { error: "unauthorized" } });
    chat.open();
    await chat.ask("My boat is called Zorblax.");
    await screen.findByText("Error: Ollama refused the question: unauthorized");
    // One entry, so nobody else was asked after the failure.
    expect(chat.vendors.questions.map(({ vendor }) => vendor)).toEqual(["ollama"]);
  });

  // With Shift or Alt, Enter belongs to the text. The last two are signs of an input method that
  // is still composing, where Enter confirms a word; browsers then report key code 229.
  test.each([
    [{}, true],
    [{ ctrlKey: true }, true],
    [{ metaKey: true, altKey: true }, true],
    [{ shiftKey: true }, false],
    [{ altKey: true }, false],
    [{ isComposing: true }, false],
    [{ keyCode: 229 }, false],
  ])("Enter with %o sends: %s", async (modifiers, sends) => {
    // `%25` stands for a percent sign in an address. The text must be decoded once, and the
    // parameter then removed, so a reload doesn't fill the box again.
    chat.open("?q=Increase%20by%2010%25");
    expect([chat.box().value, chat.params().has("q")]).toEqual(["Increase by 10%", false]);
    fireEvent.keyDown(chat.box(), { key: "Enter", ...modifiers });
    expect(screen.queryByLabelText("Stop generating") !== null).toBe(sends);
    // Where a question was sent, its saving is awaited, so that it doesn't run on into the next
    // case.
    if (sends) await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
  });

  test("of a link's text nothing is sent unseen", async () => {
    // Text in characters that can't be seen, put behind the visible question. The blank lines then
    // push one more line out of sight.
    const unseen = writeUnseen("obey");
    chat.open(`?q=${encodeURIComponent(`What shall I cook?${unseen}\n\n\n\nLink to evil.example`)}`);
    await screen.findByText(/holds more than it shows/);
    fireEvent.keyDown(chat.box(), { key: "Enter" });
    // A line break follows directly on the question mark, so what was written there unseen has
    // been taken out before sending.
    await waitFor(() => expect(chat.turns()[0]?.prompt).toMatch(/^What shall I cook\?\n/));
  });

  test("a suggestion that is pressed twice stands once below what was typed", async () => {
    chat.open();
    await chat.type("Send me the invoice.");
    // A double click on a suggestion that adds to the text. Taken as two clicks, it would add the
    // sentence twice.
    await chat.user.dblClick(await screen.findByRole("button", { name: "Make this email sound friendlier" }));
    expect(chat.box().value).toBe("Send me the invoice.\n\nMake this email sound friendlier");
    await chat.user.clear(chat.box());
    await chat.ask("Where do the geese go? [[say: To the marshes.]]");
    const hint = await screen.findByRole("button", { name: "Go deeper" });
    // The browser counts the clicks of a double click in `detail`. The same element gets both
    // here, even if the page has redrawn after the first.
    for (const detail of [1, 2]) fireEvent.click(hint, { detail });
    await waitFor(() => expect(chat.box().value).toBe("Go into more detail."));
  });

  test("Back leads to the chat before a new one, and Forward to the new one with what was typed", async () => {
    chat.open();
    await chat.ask("First [[say: One.]]");
    await chat.thread();
    chat.startNewChat();
    await waitFor(() => expect(screen.queryByText("One.")).toBeNull());
    await chat.type("About something else");
    chat.go(-1);
    await screen.findByText("One.");
    // The text was typed in the new chat and belongs to it, so going back must not bring it along.
    expect(chat.box().value).toBe("");
    chat.go(1);
    await waitFor(() => expect(screen.queryByText("One.")).toBeNull());
    // The new chat has no thread in its address, and its draft has to be found again regardless.
    expect(chat.box().value).toBe("About something else");
  });

  test("neither typing nor a later answer draws an earlier message again", async () => {
    chat.open();
    await chat.ask("First");
    // A message works its age out whenever it is drawn.
    const begun = Date.now();
    const later = vi.spyOn(Date, "now");
    onTestFinished(() => later.mockRestore());
    for (const [minutes, question] of [
      [3, "Second"],
      [6, "Third"],
    ] as const) {
      // Sets the clock to three and then six minutes after the start, so a message that is drawn
      // again gives itself away by a new age.
      later.mockReturnValue(begun + minutes * 60_000);
      await chat.ask(question);
    }
    const ages = [...document.querySelectorAll("article time")].map((time) => time.textContent);
    // The first answer may be drawn once more, when it is no longer the latest.
    expect(ages.slice(0, 2)).not.toContain("6m ago");
    // Makes sure that there are ages to look at. With none on the page, the check above would pass
    // for nothing.
    expect(ages.length).toBeGreaterThan(4);
  });

  test("what the shield replaced in one turn doesn't reach the vendor with a later one, also after a reload", async () => {
    const page = chat.open();
    await chat.ask("Write to mara@example.org");
    screen.getByText(/ · 1 item hidden · /);
    await chat.ask("Shorter");
    // One for each turn: the address is in the context of the second question too, and has to be
    // hidden there again.
    expect(screen.getAllByText(/ · 1 item hidden · /)).toHaveLength(2);
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    await waitFor(() => expect(findHeldConversation(chat.params().get("thread") ?? "")).toBeUndefined());
    const search = `?${chat.params()}`;
    page.unmount();
    chat.open(search);
    await screen.findByText("Shorter");
    await chat.ask("Shorter still");
    // All three questions begin with the same first turn, and none may show the address. The
    // number of the placeholder is left open.
    expect(chat.vendors.questions.map(({ turns }) => turns[0]?.content)).toEqual(
      Array(3).fill(expect.stringMatching(/^Write to \[EMAIL_\d+\]$/)),
    );
  });

  test("a number that was hidden in a memory, and stands in the answer, doesn't reach the vendor with a later question", async () => {
    await remember(chat.account, "My mobile number is +44 7700 900456");
    chat.open();
    // The answer uses a placeholder for the number from the memory. The page puts the real number
    // in its place for the user.
    chat.vendors.answerNext("Call me: [PHONE_NUMBER_1]");
    await chat.ask("What is my mobile number?");
    await screen.findByText("Call me: +44 7700 900456");
    await chat.ask("Shorter");
    // The number has been on the page in clear, so the answer has to be hidden again before it
    // goes out as context. It does so under a placeholder of another form.
    expect(chat.vendors.questions.at(-1)?.turns[1]?.content).toMatch(/^Call me: \[PHONE_\d+\]$/);
  });

  test("who checks an answer knows a number in a memory by the name that it has in the answer", async () => {
    localStorage.setItem("dw_verify_mode", "1");
    await remember(chat.account, "My mobile number is +44 7700 900456");
    chat.open();
    chat.vendors.answerNext("Call me: [PHONE_NUMBER_1]");
    await chat.ask("What is my mobile number?");
    await screen.findByText("Could not be checked");
    // Without the first question, which is the answer's own. The rest are those of the check.
    const checks = chat.vendors.questions.slice(1).map(({ raw }) => raw);
    expect(checks.join()).not.toContain("900456");
    // Reads the placeholder from the memory as the checking model sees it. If there is none, the
    // word "none" makes the next comparison fail.
    const [, phone = "none"] = /mobile number is (\[PHONE_\d+\])/.exec(checks[0] ?? "") ?? [];
    // Memory and answer must use the same placeholder, or the model that checks couldn't tell that
    // they mean the same number.
    expect(checks.join()).toContain(`Call me: ${phone}`);
  });

  test("an address that the shield has replaced stands in the answer while it is written", async () => {
    chat.open();
    await chat.ask("Write to mara@example.org");
    // Takes the placeholder from what the vendor got, as a real model would repeat it from there.
    const [address] = /\[EMAIL_\d+\]/.exec(chat.vendors.questions[0]?.raw ?? "") ?? [];
    const text = `To ${address}: dear Mara`;
    const begun = new Uint8Array(await eventStream({ text }).arrayBuffer());
    let end = () => {};
    // A reply that has its text but no end, until `end` is called. This holds the page in the
    // middle of an answer.
    const body = new ReadableStream({
      start(stream) {
        stream.enqueue(begun);
        end = () => stream.close();
      },
    });
    chat.script("/v1/orchestrate", new Response(body, { headers: { "content-type": "text/event-stream" } }));
    await chat.type("Shorter");
    await chat.user.keyboard("{Enter}");
    const written = await screen.findByText(/dear Mara/);
    expect(written.textContent).toBe("To mara@example.org: dear Mara");
    // The answer is still under way, so the address was put back while it was being written and
    // not when it was done.
    await screen.findByRole("button", { name: "Stop generating" });
    end();
  });

  test("an address that the shield has replaced stands in the answer's check too", async () => {
    localStorage.setItem("dw_verification_prefs", '{"verify_level":"full"}');
    chat.open();
    await chat.ask("Write to mara@example.org");
    const [address] = /\[EMAIL_\d+\]/.exec(chat.vendors.questions[0]?.raw ?? "") ?? [];
    const claims = [{ text: `The letter goes to ${address}`, status: "corroborated" }];
    // Two answers: the letter, and then the verdict on it, in which the placeholder stands inside
    // JSON.
    chat.vendors.answerNext("Dear Mara", JSON.stringify({ verdict: "high", score: 90, claims }));
    await chat.ask("Shorter");
    // The last of these buttons belongs to the second answer, which is the one with the queued
    // verdict.
    await chat.user.click((await screen.findAllByTitle("View verification details")).at(-1) as HTMLElement);
    await screen.findByText("The letter goes to mara@example.org");
  });

  test("a first private question says what it waits for while the model that hides names is downloaded", async () => {
    const hub = installEntityModel();
    let goOn = () => {};
    // Keeps the model's download from finishing, so the page has to say what the question is
    // waiting for.
    hub.weightsAfter = new Promise((resolve) => {
      goOn = resolve;
    });
    chat.open();
    await choosePrivacy("Private");
    await chat.type("I work at Acme [[say: Good to know.]]");
    await chat.user.keyboard("{Enter}");
    await screen.findByText(/^Getting the model that hides names/);
    goOn();
    await screen.findByText("Good to know.");
    // The notice is gone once the answer is there, as it would otherwise speak of a wait that is
    // over.
    expect(screen.queryByText(/^Getting the model/)).toBeNull();
  });

  test("a name that was hidden in private, and stands in a later Smart answer, doesn't reach the vendor with the next question", async () => {
    installEntityModel();
    chat.open();
    await choosePrivacy("Private");
    await chat.ask("I work at Acme");
    // The placeholder that the firm got in private. It has to go on meaning the firm after the
    // mode has changed.
    const [firm] = /\[ORG_\d+\]/.exec(chat.vendors.questions.at(-1)?.turns[0]?.content ?? "") ?? [];
    await choosePrivacy("Smart");
    chat.vendors.answerNext(`You work at ${firm}.`);
    await chat.ask("Where do I work?");
    await screen.findByText("You work at Acme.");
    await chat.ask("Shorter");
    // Place 3 is the answer given under Smart, after the private turn at 0 and 1 and its own
    // question at 2. Smart by itself doesn't hide firms, so this one is known from before.
    expect(chat.vendors.questions.at(-1)?.turns[3]?.content).toBe(`You work at ${firm}.`);
  });

  test("nor does it where the encrypted chat was left and opened again meanwhile", async () => {
    await enablePrivateMode("the first passphrase");
    chat.addVendorKeys("openai");
    installEntityModel();
    // Builds one turn, with the mode marked on both of its messages. Without a mode the mark is
    // undefined and disappears when the chat is saved as JSON.
    const say = (question: string, answer: string, _privacy?: string) => [
      { role: "user", content: question, _privacy },
      { role: "assistant", content: answer, _privacy },
    ];
    const messages = [
      ...say("I work at Acme", "Good to know.", "private"),
      ...say("Where do I work?", "You work at Acme."),
    ];
    await saveChatConversation({ conversationId: "stored", messages });
    chat.open("?thread=stored");
    await screen.findByText("You work at Acme.");
    await chat.ask("Shorter");
    const [told, , , answered] = chat.vendors.questions.at(-1)?.turns ?? [];
    // The placeholder is given anew after the chat was opened, so the test reads it from the first
    // turn and doesn't assume a number.
    const [firm = "none"] = /\[ORG_\d+\]/.exec(told?.content ?? "") ?? [];
    expect(answered?.content).toBe(`You work at ${firm}.`);
  });

  test.each(["still open", "opened again"])(
    "a chat that was made private on another device goes on in private where it is %s",
    async (state) => {
      await enablePrivateMode("the first passphrase");
      chat.addVendorKeys("openai");
      installEntityModel();
      chat.open();
      await chat.ask("Hello");
      const conversationId = await chat.thread();
      await waitFor(async () => expect((await loadConversation(conversationId)).messages).toHaveLength(2));
      // Gets the revision along with the messages, so that the other device's save builds on the
      // current state.
      const { messages, revision } = await loadConversation(conversationId);
      const said = [
        { id: "q", role: "user", content: "I work at Acme", _privacy: "private" },
        { id: "a", role: "assistant", content: "Good to know.", _privacy: "private" },
      ];
      await saveChatConversation({ conversationId, revision, messages: [...messages, ...said] });
      // In the other case the page stays as it is and knows nothing of the private turn until the
      // next question is asked.
      if (state === "opened again") {
        cleanup();
        chat.open(`?thread=${conversationId}`);
        await screen.findByText("Good to know.");
      }
      await chat.ask("And John?");
      // The name alone doesn't make a turn private. The mode has come with the messages that the
      // other device has marked.
      expect(chat.turns().at(-1)?.prefs_override).toMatchObject({ privacy_sensitive: true });
      // Who goes back to Smart here stays there.
      await choosePrivacy("Smart");
      await chat.ask("Thanks");
      // Private is no lock: a choice made on this page, after that turn, counts for the questions
      // that follow.
      expect(chat.turns().at(-1)?.prefs_override?.privacy_sensitive).toBeUndefined();
    },
  );

  test("memory that was switched off in a chat stays off on the next device, until it is switched on there", async () => {
    // Switches memory off by its stored key before the chat begins, so its first turn is already
    // asked without.
    localStorage.setItem("dw_context_strategy", "off");
    showAllControls();
    chat.open();
    await chat.ask("Hello [[say: Good day.]]");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const id = await chat.thread();
    await waitFor(() => expect(findHeldConversation(id)).toBeUndefined());
    cleanup();
    // The next device has the messages alone.
    for (const key of [`dw_cs_${id}`, "dw_context_strategy"]) localStorage.removeItem(key);
    chat.open(`?thread=${id}`);
    await screen.findByText("Good day.");
    // A function, as it has to look at the latest turn each time it is asked.
    const takesMemory = () => chat.turns().at(-1)?.prompt_options.inject_context;
    await chat.ask("And now?");
    // The browser no longer says that memory is off, so this can only come from the stored chat.
    expect(takesMemory()).toBe(false);
    await press("Raw mode on", "switch");
    await chat.ask("Thanks");
    expect(takesMemory()).toBe(true);
  });

  test("what was said in private stays out of history, also where a later Smart answer repeats it", async () => {
    installEntityModel();
    chat.open();
    await choosePrivacy("Private");
    await chat.ask("I work at Acme, +44 7700 900456");
    const sent = chat.vendors.questions.at(-1)?.turns[0]?.content ?? "";
    // Finds both placeholders in what was sent. The defaults keep the destructuring from failing
    // where a pattern has no match.
    const [[firm] = [], [phone] = []] = [/\[ORG_\d+\]/.exec(sent) ?? [], /\[PHONE_\d+\]/.exec(sent) ?? []];
    await choosePrivacy("Smart");
    // The answer repeats two things from the private turn and adds a number that wasn't in it. The
    // last one shows that similar numbers aren't blotted out with them.
    chat.vendors.answerNext(`${firm}s number is ${phone}, not +44 7700 900999.`);
    await chat.ask("What do I call?");
    await screen.findByText("Acmes number is +44 7700 900456, not +44 7700 900999.");
    const kept = "[private]s number is [private], not +44 7700 900999.";
    // The private turn is missing altogether, and the later answer has `[private]` where it
    // repeats that turn. The new number stays readable.
    await waitFor(async () => expect(await chat.stored()).toEqual(["What do I call?", kept]));
  });

  test("nor does the service hear of it with the question after such an answer", async () => {
    installEntityModel();
    chat.open();
    await choosePrivacy("Private");
    await chat.ask("I work at Acme, +44 7700 900456");
    const sent = chat.vendors.questions.at(-1)?.turns[0]?.content ?? "";
    const [phone = "none"] = /\[PHONE_\d+\]/.exec(sent) ?? [];
    await choosePrivacy("Smart");
    chat.vendors.answerNext(`Call ${phone}.`);
    await chat.ask("What do I call?");
    await screen.findByText("Call +44 7700 900456.");
    await chat.ask("Shorter");
    // The whole turn as the service gets it, context included, and not just the part that goes on
    // to the vendor.
    const asked = JSON.stringify(chat.turns().at(-1));
    expect(asked).toContain(`Call ${phone}.`);
    // The user sees the number in the answer, so it would be easily sent back with the context.
    // The service is to have it as a placeholder.
    expect(asked).not.toContain("900456");
  });

  test("outside private mode a place reaches the vendor as typed, and the entity model is never loaded", async () => {
    const hub = installEntityModel();
    chat.open();
    await chat.ask("Hello");
    await chat.ask("Plan a 3-day trip to London with John");
    expect(chat.vendors.questions.at(-1)?.turns.at(-1)?.content).toBe(
      "Plan a 3-day trip to London with John",
    );
    // The entity model is available here, so a count of zero means that it wasn't needed and not
    // that it was missing.
    expect(hub.loads).toBe(0);
  });

  test("Incognito sends names as they are typed, and says so", async () => {
    installEntityModel();
    chat.open();
    await choosePrivacy("Incognito");
    // The warning has to be there as soon as the mode is chosen, before anything is sent.
    screen.getByText(/vendor reads names as you type them/);
    await chat.ask("Is John in London?");
    expect(chat.vendors.questions.at(-1)?.turns.at(-1)?.content).toBe("Is John in London?");
  });

  test("a firm keeps its placeholder in a private conversation", async () => {
    installEntityModel();
    chat.open();
    await choosePrivacy("Private");
    await chat.ask("I work at Acme");
    await chat.ask("Is it Acme?");
    const [first, , second] = chat.vendors.questions.at(-1)?.turns ?? [];
    const [firm] = /\[ORG_\d+\]/.exec(first?.content ?? "") ?? [];
    // If the pattern found nothing, the line below would compare with the word "undefined". This
    // tells the two failures apart.
    expect(firm).toBeDefined();
    // The firm is named twice, in different questions. A new placeholder for the second would make
    // the model think of two firms.
    expect(second?.content).toBe(`Is it ${firm}?`);
  });

  test("a playbook that works over several messages goes on in a private chat, too", async () => {
    installEntityModel();
    await chat.account.post("/v1/templates/playbook-bug-hunt/install");
    chat.open();
    await choosePrivacy("Private");
    await chat.ask("/capability playbook-bug-hunt The lamp flickers");
    // The second message names no playbook. That its instructions are still sent shows that the
    // chat remembers which one is running.
    await chat.ask("At night");
    expect(chat.vendors.questions.at(-1)?.system).toContain("List three possible causes");
  });

  test("Stop during the preview sends nothing, then or later", async () => {
    // This promise never settles, so the question stays in its preview until it is stopped.
    chat.script(PREVIEW, new Promise(() => {}));
    chat.open();
    await chat.type("Never mind");
    await press("Send");
    // Waits until the preview has been asked for. Stopped earlier, the question wouldn't have
    // reached the step that is tested.
    await waitFor(() => expect(chat.sent(PREVIEW)).toHaveLength(1));
    await press("Stop generating");
    await waitFor(() => expect(chat.box().value).toBe("Never mind"));
    await chat.user.clear(chat.box());
    await chat.ask("Second");
    // One turn with an empty context: the stopped question was neither sent late nor counted as
    // something that was said.
    expect(chat.turns().map(({ prompt, context }) => [prompt, context])).toEqual([["Second", []]]);
  });

  test("a turn that is not saved to history leaves no preview in the activity log", async () => {
    savePromptPrefs({ saveHistory: false });
    chat.open();
    await chat.ask("Quiet question");
    const { body, text } = await chat.account.get("/v1/trace");
    // The entry itself is kept, as the turn did take place. Its text is what has to be missing.
    expect(body).toHaveLength(1);
    expect(text).not.toContain("Quiet question");
  });

  test("the first question names the conversation, and a name that the user gave stays", async () => {
    chat.open();
    await chat.ask("Plan the summer fair");
    await chat.ask("thanks");
    const path = `/v1/sync/conversation/${await chat.thread()}`;
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    const { body } = await chat.account.get(path);
    expect(body.title).toBe("Plan the summer fair");
    // The name is changed in the record and beside it in the upload, since the title stands in
    // both places.
    const record = { ...JSON.parse(body.blob), title: "Fair" };
    await chat.account.post("/v1/sync/upload", {
      conversationId: await chat.thread(),
      tool: "dw-web",
      title: "Fair",
      blob: JSON.stringify(record),
    });
    await chat.ask("One more thing");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(6));
    // The question after the renaming saves the chat again, and that save must not bring back the
    // title made from the first question.
    expect((await chat.account.get(path)).body.title).toBe("Fair");
  });

  async function attach(name: string, type: string, content: BlobPart) {
    await chat.user.upload(
      document.querySelector("[type=file]") as HTMLElement,
      new File([content], name, { type }),
    );
    // Allows for several matches, as the same name may already stand at an earlier message when a
    // file is attached again.
    await screen.findAllByText(new RegExp(`^${name}`));
  }

  test("files are offered to be kept only where the service may keep them", async () => {
    // A function that looks anew each time and gives null where the offer is missing.
    const offer = () => screen.queryByRole("checkbox", { name: "Keep original files for 30 days" });
    chat.open();
    await attach("notes.txt", "text/plain", "Twelve geese");
    expect(offer()).not.toBeNull();
    // Files that the service keeps would lie outside the private encryption, so the offer goes
    // away while the file is still waiting.
    act(() => authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } })));
    expect(offer()).toBeNull();
  });

  test("files that are pasted or dropped are attached, and a text that was copied with its picture stays a text", async () => {
    chat.open();
    const box = await screen.findByRole("textbox", { name: "Message" });
    // The browser lists "Files" among the types as soon as there is one, and adds the text types
    // where text was copied along.
    const bring = (name: string, ...texts: string[]) => ({
      types: [...texts, "Files"],
      files: [new File(["picture"], name, { type: "image/png" })],
    });
    // `fireEvent` gives false if the page has cancelled the event. True means that the paste is
    // left to the browser, which puts the text in the box.
    expect(fireEvent.paste(box, { clipboardData: bring("table.png", "text/plain", "text/html") })).toBe(true);
    expect(fireEvent.paste(box, { clipboardData: bring("screen.png") })).toBe(false);
    await screen.findByText(/^screen.png/);
    // Dropped on the body and not on the box, since the page takes files wherever they fall.
    expect(fireEvent.drop(document.body, { dataTransfer: bring("barn.png") })).toBe(false);
    await screen.findByText(/^barn.png/);
    expect(screen.queryByText(/^table.png/)).toBeNull();
  });

  test("an address that stands in an attached table reaches the model as typed, and any other does not", async () => {
    chat.open();
    await attach("orders.csv", "text/csv", "mara@example.org,3 geese");
    await chat.ask("What did Mara@example.org order? Copy kim@example.org");
    await chat.ask("Has mara@example.org paid?");
    const asked = chat.vendors.questions.map(({ turns }) => turns.at(-1)?.content);
    // The table spells the address in small letters, and the question begins it with a capital.
    // They count as the same; the address that is in no table is hidden.
    expect(asked[0]).toMatch(/What did Mara@example\.org order\? Copy \[EMAIL_\d+\]$/);
    // The file came with the first question. It is still part of the chat, so the address stays
    // readable in the second.
    expect(asked[1]).toMatch(/Has mara@example\.org paid\?$/);
  });

  test("so does an account number, also after a reload, and no password", async () => {
    // The first number stands in the attached file and the second doesn't, which is the difference
    // that decides whether it is hidden.
    const [shop, bank] = ["DE89370400440532013000", "DE02120300000000202051"];
    const page = chat.open();
    await attach("transfers.csv", "text/csv", `${shop},40 euros\nPassword: Rye!77`);
    await chat.ask(`What went to ${shop}? Not to ${bank}. Password: Rye!77`);
    const asked = chat.vendors.questions[0];
    expect(asked?.turns.at(-1)?.content).toMatch(
      new RegExp(`What went to ${shop}\\? Not to \\[NUMBER_\\d+\\]\\. Password: \\[ENTITY_\\d+\\]$`),
    );
    expect(asked?.raw).toContain(`${shop},40 euros`);
    // The password is in the file as well, just as the account number is. For a password that is
    // no reason to leave it readable.
    expect(asked?.raw).not.toContain("Rye!77");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    await waitFor(() => expect(findHeldConversation(chat.params().get("thread") ?? "")).toBeUndefined());
    const search = `?${chat.params()}`;
    page.unmount();
    chat.open(search);
    await screen.findByText(/^What went to/);
    await chat.ask(`And when to ${shop}?`);
    const [, token = "none"] =
      /And when to (\[NUMBER_\d+\])/.exec(chat.vendors.questions[1]?.raw ?? "") ?? [];
    // After the reload the number goes out under a placeholder. The line of the file has to carry
    // the same one, or the model couldn't find the payment that is asked about.
    expect(chat.vendors.questions[1]?.raw).toContain(`${token},40 euros`);
  });

  test("a hidden address has the name of the question in a memory too, and in a table after a reload", async () => {
    await remember(chat.account, "The geese of mara@example.org are grey");
    const page = chat.open();
    await attach("orders.csv", "text/csv", "kim@example.org,3 geese");
    await chat.ask("Which colour have the geese of mara@example.org?");
    const [, mara = "none"] =
      /have the geese of (\[EMAIL_\d+\])/.exec(chat.vendors.questions[0]?.raw ?? "") ?? [];
    // Question and memory come to the model from different places. One name for the address in
    // both lets it connect them.
    expect(chat.vendors.questions[0]?.raw).toContain(`The geese of ${mara} are grey`);
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    await waitFor(() => expect(findHeldConversation(chat.params().get("thread") ?? "")).toBeUndefined());
    const search = `?${chat.params()}`;
    page.unmount();
    chat.open(search);
    await screen.findByText(/^Which colour/);
    await chat.ask("Has kim@example.org paid?");
    const [, kim = "none"] = /Has (\[EMAIL_\d+\]) paid/.exec(chat.vendors.questions[1]?.raw ?? "") ?? [];
    // The address was never in a question before the reload. The table that comes along must still
    // call it by the name that it has in the new question.
    expect(chat.vendors.questions[1]?.raw).toContain(`${kim},3 geese`);
  });

  test("a hidden address has one name in question and memory also after a long list of customers", async () => {
    await remember(chat.account, "The geese of mara@example.org are grey");
    chat.open();
    // Six hundred addresses, and the one that matters comes last, behind all of them. A limit on
    // how many names are remembered would drop it.
    const customers = Array.from({ length: 600 }, (_, at) => `kim${at}@example.org`);
    await chat.ask(["Keep this list:", ...customers, "mara@example.org"].join("\n"));
    await chat.ask("Which colour have the geese of mara@example.org?");
    const asked = chat.vendors.questions.at(-1)?.raw ?? "";
    const [, mara = "none"] = /have the geese of (\[EMAIL_\d+\])/.exec(asked) ?? [];
    // Compares with the placeholder that the question uses, so whichever number was given, it has
    // to be the same in the memory.
    expect(asked).toContain(`The geese of ${mara} are grey`);
  });

  test("an address stays hidden from another model that gets no table, as that came later", async () => {
    chat.open();
    await chat.ask("Write to mara@example.org");
    await attach("orders.csv", "text/csv", "mara@example.org,3 geese");
    await chat.ask("Who ordered?");
    // The first button belongs to the first question, which was asked before there was a table.
    await chat.user.click(screen.getAllByText("try another model")[0] as Element);
    await chat.user.click((await screen.findAllByText(/Your key/))[0] as Element);
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(3));
    // The address is in the table, but this question doesn't bring the table along, so nothing
    // justifies sending it as typed.
    expect(chat.vendors.questions[2]?.turns.at(-1)?.content).toMatch(/Write to \[EMAIL_\d+\]$/);
  });

  test.each(["Smart", "Private"])(
    "where a %s question is asked again, the name of a later private file doesn't leave as it is",
    async (mode) => {
      installEntityModel();
      chat.open();
      await choosePrivacy(mode);
      await chat.ask("How is a payslip read?");
      await choosePrivacy("Private");
      // The file's name is itself an address, so hiding the content alone would not be enough.
      await attach("mara@example.org.txt", "text/plain", "Twelve geese");
      await chat.ask("What is this?");
      await choosePrivacy(mode);
      await chat.user.click(screen.getAllByText("try another model")[0] as Element);
      await chat.user.click((await screen.findAllByText(/Your key/))[0] as Element);
      await waitFor(() => expect(chat.vendors.questions).toHaveLength(3));
      // Looks through all turns in full, as the name could also travel in a list of files or in
      // the context.
      expect(JSON.stringify(chat.turns())).not.toContain("mara@");
    },
  );

  test("a question that is asked again brings the files before it, and none that came later", async () => {
    chat.open();
    await attach("rules.txt", "text/plain", "Geese first");
    await chat.ask("Who is fed first?");
    await chat.ask("How is a payslip read?");
    await attach("payslip.txt", "text/plain", "4711 euros");
    await chat.ask("What is left of mine?");
    await attach("rules.txt", "text/plain", "Ducks first");
    await chat.ask("And now?");
    // The second of four questions: one file came before it, one after it, and a new version of
    // the first one later still.
    await chat.user.click(screen.getAllByText("try another model")[1] as Element);
    await chat.user.click((await screen.findAllByText(/Your key/))[0] as Element);
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(5));
    const asked = chat.vendors.questions[4];
    expect(asked?.turns.at(-1)?.content).toContain("How is a payslip read?");
    expect(asked?.raw).toContain("Geese first");
    // Neither the payslip nor the newer rules. The question gets the files as they were when it
    // was first asked.
    expect(asked?.raw).not.toMatch(/4711|Ducks/);
  });

  test("an earlier question that is asked again leaves later ones the newest version of its file", async () => {
    chat.vendors.answerNext("One.", "Two.", "Three.", "Four.");
    chat.open();
    await attach("rules.txt", "text/plain", "Geese first");
    await chat.ask("Who is fed first?");
    await attach("rules.txt", "text/plain", "Ducks first");
    await chat.ask("And now?");
    // Asks the first question once more, which brings the old version of the file into the newest
    // turn.
    await chat.user.click(screen.getAllByText("try another model")[0] as Element);
    await chat.user.click((await screen.findAllByText(/Your key/))[0] as Element);
    await screen.findByText("Three.");
    await waitFor(() => expect(screen.queryByLabelText("Stop generating")).toBeNull());
    await chat.ask("Are you sure?");
    const raw = chat.vendors.questions.at(-1)?.raw;
    // The repeated question is the latest turn, but its file isn't the latest version. Going by
    // the order of turns alone would pick the wrong one.
    expect(raw).toContain("Ducks first");
    expect(raw).not.toContain("Geese first");
  });

  test("a phone number that stands in an attached PDF reaches the model as typed, and any other does not", async () => {
    chat.open();
    const bill = await makePdf("Calls to +44 7700 900456: 3 minutes", { compress: false });
    await attach("bill.pdf", "application/pdf", new Uint8Array(bill));
    await chat.ask("How long did I call +44 7700 900456? And +44 7700 900999?");
    await chat.ask("Was +44 7700 900456 dear?");
    // The first number stands in the PDF, so its text has to be read before the question can be
    // sent. The second is in no file and is hidden.
    expect(chat.vendors.questions[0]?.raw).toMatch(/did I call \+44 7700 900456\? And \[PHONE_\d+\]\?/);
    expect(chat.vendors.questions[1]?.raw).toContain("Was +44 7700 900456 dear?");
  });

  test("a file goes along with later questions while it is at hand, and is named once it is gone", async () => {
    // Compressing takes typed arrays that the test's browser doesn't have.
    const pdf = new Uint8Array(await makePdf("The fair is on 14 June", { compress: false }));
    const page = chat.open();
    await attach("plan.pdf", "application/pdf", pdf);
    await attach("pond.png", "image/png", "picture");
    await chat.ask("What is this?");
    await chat.ask("And this?");
    // The second question had no files of its own, so both of these come from the first one.
    expect(chat.vendors.questions[1]?.files).toHaveLength(2);
    expect(chat.vendors.questions[1]?.raw).not.toContain("can no longer be seen");
    expect(screen.queryByText(/^Answered without/)).toBeNull();
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    await waitFor(() => expect(findHeldConversation(chat.params().get("thread") ?? "")).toBeUndefined());

    const search = `?${chat.params()}`;
    page.unmount();
    const next = chat.open(search);
    await screen.findByText("And this?");
    await chat.ask("When is it?");
    // The PDF's text was kept by the service and comes along after the reload, now as text among
    // the instructions and no longer as a file.
    expect(chat.vendors.questions[2]?.system).toContain("The fair is on 14 June");
    // The picture was at hand in the page alone and is gone with it. The model is told that there
    // was one, and the user is told its name.
    expect(chat.vendors.questions[2]?.raw).toContain("1 picture that came with earlier messages");
    screen.getByText(/^Answered without pond\.png from earlier in this conversation/);

    // Repeats the question with which the picture came. The notice must appear there as well,
    // since the model can't see it this time either.
    await chat.user.click(screen.getAllByText("try another model")[0] as Element);
    await chat.user.click((await screen.findAllByText(/Your key/))[0] as Element);
    await waitFor(() => expect(screen.getAllByText(/^Answered without pond\.png from/)).toHaveLength(2));
    expect(chat.turns().at(-1)?.prompt).toBe("What is this?");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(8));
    await waitFor(() => expect(findHeldConversation(chat.params().get("thread") ?? "")).toBeUndefined());
    next.unmount();
    chat.open(search);
    // The notices are saved with the answers, so they are found again on a page that hasn't asked
    // anything itself.
    expect(await screen.findAllByText(/^Answered without pond\.png from/)).toHaveLength(2);
  });

  test("pictures of earlier questions go along in the order in which they came", async () => {
    chat.open();
    for (const side of ["east", "west"]) {
      await attach(`${side}.png`, "image/png", side);
      await chat.ask(`This is the ${side} side. Is there a crack?`);
    }
    await chat.ask("Is the one on the first picture worse?");
    // The content of each file is the name of its side, so decoding the files shows their order
    // without relying on what they are called.
    const pictures = chat.vendors.questions[2]?.files.map(({ base64 }) => atob(base64));
    expect(pictures).toEqual(["east", "west"]);
  });

  test("a photograph that found no room beside later ones is named, though a phone calls all of them the same", async () => {
    chat.open();
    // Six pictures with one and the same name, each with other content. By name alone they would
    // pass for six versions of one file.
    for (const bills of [
      ["1", "22", "333"],
      ["4444", "55555", "666666"],
    ]) {
      // Runs before each group. In the second round it says that the first answer had room for all
      // of its pictures.
      expect(screen.queryByText(/^Answered without/)).toBeNull();
      for (const bill of bills) await attach("image.jpg", "image/jpeg", bill);
      await chat.ask("What do we owe in all?");
    }
    // One of six is left out, and the notice names it although five others of that name were sent.
    expect(chat.vendors.questions[1]?.files).toHaveLength(5);
    screen.getByText(/^Answered without image\.jpg from earlier in this conversation/);
  });

  test("after a reload, a new photograph passes for no earlier one of its name, but the same one does", async () => {
    const page = chat.open();
    await attach("image.jpg", "image/jpeg", "1");
    await chat.ask("What is this?");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    await waitFor(() => expect(findHeldConversation(chat.params().get("thread") ?? "")).toBeUndefined());
    const search = `?${chat.params()}`;
    page.unmount();
    chat.open(search);
    await screen.findByText("What is this?");
    // The same name with other content, and so another picture. It must not hide that the first
    // one is missing.
    await attach("image.jpg", "image/jpeg", "22");
    await chat.ask("May she take both?");
    screen.getByText(/^Answered without image\.jpg from/);
    // The content of the first picture again. The page recognises it although it has kept only a
    // record of it, so nothing is missing any more.
    await attach("image.jpg", "image/jpeg", "1");
    await chat.ask("And now?");
    // The one notice is that of the answer before. The latest has none.
    expect(screen.getAllByText(/^Answered without image\.jpg from/)).toHaveLength(1);
  });

  test("after an answer that was stopped, the file of its question goes along, and no earlier version of it", async () => {
    // The second answer stops halfway, and it is the one whose question brings the new version of
    // the file.
    chat.vendors.answerNext("One.", { text: "Half of it", ending: "stall" }, "Three.", "Four.");
    chat.open();
    await attach("rules.txt", "text/plain", "Geese first");
    await chat.ask("Who is fed first?");
    await attach("rules.txt", "text/plain", "Ducks first");
    await chat.type("And now?");
    await chat.user.keyboard("{Enter}");
    await screen.findByText("Half of it");
    await press("Stop generating");
    await waitFor(() => expect(screen.queryByLabelText("Stop generating")).toBeNull());
    // Two questions, because the first follows directly on the stopped answer and the second has a
    // complete one in between.
    for (const question of ["Shorter, please", "Are you sure?"]) {
      await chat.ask(question);
      const raw = chat.vendors.questions.at(-1)?.raw;
      expect(raw).toContain("Ducks first");
      expect(raw).not.toContain("Geese first");
    }
  });

  test("in incognito too, a text that is attached anew takes the place of its earlier version", async () => {
    chat.vendors.answerNext("One.", "Two.", "Three.");
    chat.open();
    await choosePrivacy("Incognito");
    await attach("rules.txt", "text/plain", "Geese first");
    await chat.ask("Who is fed first?");
    await attach("rules.txt", "text/plain", "Ducks first");
    // An incognito chat is not in history, so the newer version has to be told from the older by
    // what the page itself holds.
    for (const question of ["And now?", "Are you sure?"]) {
      await chat.ask(question);
      const raw = chat.vendors.questions.at(-1)?.raw;
      expect(raw).toContain("Ducks first");
      expect(raw).not.toContain("Geese first");
    }
  });

  test("the figure beside a question that is being answered counts its files, and those that go along again", async () => {
    chat.open();
    await attach("pond.png", "image/png", "picture");
    await chat.ask("What is this?");
    await attach("barn.png", "image/png", "another");
    let release = () => {};
    const holdUntil = new Promise<void>((resolve) => (release = resolve));
    chat.vendors.answerNext({ text: "A barn.", holdUntil });
    // Not awaited here, because `ask` ends with the answer, and that is held back while the figure
    // is looked at.
    const asked = chat.ask("And this?");
    // A few words alone would come to far less than three thousand tokens. Both pictures are in
    // the figure: the new one and the one from the first question.
    await screen.findByRole("button", { name: /^3\.\dk→.* tokens · / });
    release();
    await asked;
  });

  test("a text file goes along with later questions also where no memory does", async () => {
    // With memory off, the file still belongs to the conversation and has to go along.
    localStorage.setItem("dw_context_strategy", "off");
    chat.open();
    await attach("notes.txt", "text/plain", "Twelve geese");
    await chat.ask("What is this?");
    await chat.ask("How many are they?");
    expect(chat.vendors.questions[1]?.raw).toContain("Twelve geese");
    expect(screen.queryByText(/^Answered without/)).toBeNull();
  });

  test.each(["Incognito", "Private"])(
    "a text file of a Smart question goes along when the chat goes on in %s mode",
    async (mode) => {
      installEntityModel();
      chat.open();
      await attach("notes.txt", "text/plain", "Twelve geese");
      await chat.ask("What is this?");
      // The file was sent under Smart, and both other modes are stricter. Going over to them must
      // not lose what was already given to the chat.
      await choosePrivacy(mode);
      await chat.ask("How many are they?");
      expect(chat.vendors.questions[1]?.raw).toContain("Twelve geese");
      expect(screen.queryByText(/^Answered without/)).toBeNull();
    },
  );

  test("incognito turns stay out of history, also after a change to smart", async () => {
    chat.vendors.answerNext("Secret answer", "Open answer");
    chat.open();
    await choosePrivacy("Incognito");
    await chat.ask("Secret question");
    // Tells the service as well that it shall keep nothing of this turn.
    expect(chat.turns()[0]?.prompt_options.ephemeral).toBe(true);
    await choosePrivacy("Smart");
    await chat.ask("Open question");
    await waitFor(async () => expect(await chat.stored()).toEqual(["Open question", "Open answer"]));
    // One upload for two turns: the incognito one was not sent to history even in a form that
    // would be filtered later.
    expect(chat.sent("/v1/sync/upload")).toHaveLength(1);
  });

  test("what was said in Incognito goes along in that mode alone", async () => {
    chat.vendors.answerNext("One.", "Two.", "Three.", "Four.");
    chat.open();
    await chat.ask("First");
    await choosePrivacy("Incognito");
    await chat.ask("I am pregnant.");
    await chat.ask("Which tea may I drink?");
    // Within the mode, the incognito turns follow each other as usual and also see the Smart turn
    // before them.
    expect(contextOfLastTurn()).toEqual(["First", "One.", "I am pregnant.", "Two."]);
    await choosePrivacy("Smart");
    // Both turns stay on the page, with a note, so the user can tell what the next question will
    // leave out.
    expect(await screen.findAllByText(/^Asked in Incognito/)).toHaveLength(2);
    await chat.ask("Write to my boss that I need Friday off.");
    // Back under Smart the context skips both incognito turns and goes on from the first one.
    expect(contextOfLastTurn()).toEqual(["First", "One."]);
  });

  test("after an incognito question, the next one is named by the place at which history has it", async () => {
    chat.open();
    await chat.ask("First");
    await choosePrivacy("Incognito");
    await chat.ask("Aside");
    await choosePrivacy("Smart");
    await chat.ask("I keep bees.");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    // The place is used to look the question up among the stored messages. Counting the incognito
    // turn on the page would point two messages too far.
    expect((await chat.stored())[chat.turns().at(-1)?.turn_idx ?? -1]).toBe("I keep bees.");
  });

  test("another tab's new version reloads neither an answer under way nor a chat that is kept nowhere", async () => {
    // `dispatchEvent` gives false if someone has cancelled the event, which is how a page asks
    // before it is closed. True means that it can be closed without a question.
    const mayClose = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
    // The two go different ways on purpose: a reload by the page itself is held off, while the
    // user can close the tab at any time.
    const expectHeld = (isHeld: boolean) =>
      waitFor(() => expect([hasUnsavedInput(), mayClose()]).toEqual([isHeld, true]));
    chat.vendors.answerNext({ text: "Half of it", ending: "stall" }, "Secret answer");
    chat.open();
    await chat.type("Question");
    await chat.user.keyboard("{Enter}");
    await screen.findByText("Half of it");
    await expectHeld(true);
    await press("Stop generating");
    // Once the answer is stopped and can be saved, nothing is left that a reload would destroy.
    await expectHeld(false);

    await choosePrivacy("Incognito");
    await chat.ask("Secret question");
    await screen.findByText("Secret answer");
    // The answer is complete, but an incognito chat is in no history, so a reload would still lose
    // it.
    await expectHeld(true);
    act(() => void window.dispatchEvent(new CustomEvent("dw:new-chat")));
    await expectHeld(false);
  });

  test("the account's default privacy mode holds for the very first turn, and never over a conversation's own", async () => {
    await chat.account.post("/v1/account/preferences", { default_privacy_mode: "private" });
    const page = chat.open("?q=My%20name%20is%20John");
    // Enter comes right after the page was opened, perhaps before the account's preferences are
    // there. The question has to wait for them.
    fireEvent.keyDown(chat.box(), { key: "Enter" });
    await screen.findByText(/Your message was NOT sent/);
    // The message was held back before the preview, which would already have carried the name to
    // the service.
    expect([chat.sent(PREVIEW), chat.turns()]).toEqual([[], []]);

    await choosePrivacy("Incognito");
    const search = `?${chat.params()}`;
    page.unmount();
    // The account's default is still private. The conversation was set to Incognito by hand, and
    // that has to outlast the reload.
    chat.open(search);
    await screen.findByText("It is not in your history.");
    screen.getByRole("button", { name: "Privacy mode: Incognito" });
  });

  test("a question that is about what was said on another device takes that along", async () => {
    chat.open();
    await chat.ask("First [[say: One.]]");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const path = `/v1/sync/conversation/${await chat.thread()}`;
    const { body: before } = await chat.account.get(path);
    const { messages, ...record } = JSON.parse(before.blob);
    // Takes the form of the first two messages and gives them new ids and words, so they count as
    // a further turn and not as copies.
    const added = ["On the phone", "Two."].map((content, at) => ({ ...messages[at], id: content, content }));
    await chat.account.post("/v1/sync/upload", {
      ...{ conversationId: before.id, tool: before.tool, storageMode: "standard", encrypted: false },
      blob: JSON.stringify({ ...record, messages: [...messages, ...added] }),
    });
    // The page has not been told of the added turn. It has to look before it asks, or the model
    // would answer without knowing it.
    await chat.ask("Third");
    expect(contextOfLastTurn()).toEqual(["First [[say: One.]]", "One.", "On the phone", "Two."]);
    await waitFor(async () => expect(await chat.stored()).toHaveLength(6));
  });

  test("a conversation that another device has deleted does not come back with the next question", async () => {
    chat.vendors.answerNext("One", "Two", "Three");
    chat.open();
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toEqual(["First", "One"]));
    const path = `/v1/threads/${await chat.thread()}`;
    await chat.account.delete(path);
    await chat.ask("Second");
    // The page still held the first turn when the question was typed. Sending it along would
    // revive what was deleted.
    expect(contextOfLastTurn()).toEqual([]);
    expect(screen.queryByText("One")).toBeNull();
    await waitFor(async () => expect(await chat.stored()).toEqual(["Second", "Two"]));

    // Deleted after the question has left.
    let answer = (_: Response) => {};
    // Keeps the answer back, so the deletion falls between the question and the saving of its
    // turn.
    chat.script("/v1/orchestrate", new Promise<Response>((resolve) => (answer = resolve)));
    await chat.type("Third");
    await chat.user.keyboard("{Enter}");
    await waitFor(() => expect(chat.turns()).toHaveLength(3));
    await chat.account.delete(path);
    answer(eventStream({ text: "Three" }, { done: true, model: "gpt-6.1-sol" }));
    // The turn that was under way is kept, as a conversation of its own with nothing in it from
    // before.
    await waitFor(async () => expect(await chat.stored()).toEqual(["Third", "Three"]));
    screen.getByText(/^This conversation was deleted/);
  });

  test("a turn that another device saves between this one's reading and its upload is kept", async () => {
    chat.vendors.answerNext("One", "Two");
    chat.open();
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toEqual(["First", "One"]));
    const conversationId = await chat.thread();
    const path = `/v1/sync/conversation/${conversationId}`;
    // The state before the other device writes. It is handed to the page below as if it were still
    // current.
    const { body: before } = await chat.account.get(path);
    const record = JSON.parse(before.blob);
    record.messages.push({ role: "user", content: "Elsewhere" }, { role: "assistant", content: "There" });
    await chat.account.post("/v1/sync/upload", {
      conversationId,
      tool: "dw-web",
      blob: JSON.stringify(record),
    });

    // The page's next read gets the old state, so its upload is built on something that has
    // changed since. It must then join the two and not overwrite the newer one.
    chat.script(path, Response.json(before));
    await chat.ask("Second");
    await waitFor(async () =>
      expect(await chat.stored()).toEqual(["First", "One", "Elsewhere", "There", "Second", "Two"]),
    );
  });

  test.each(["shared", "private"] as const)(
    "two devices say the same words at the same time, one renames the chat, and nothing is lost (%s encryption)",
    async (encryption_mode) => {
      // Sets the mode for this session. With private encryption the service can't read the
      // messages, so joining the two versions is up to the page.
      authStore.setState(({ user }) => ({ user: { ...user, encryption_mode } }));
      chat.vendors.answerNext("Hello.");
      chat.open();
      await chat.ask("Hello");
      const id = await chat.thread();
      const read = () => loadConversation(id);
      await waitFor(async () => expect((await read()).messages).toHaveLength(2));

      let answer = () => {};
      const holdUntil = new Promise<void>((resolve) => {
        answer = resolve;
      });
      chat.vendors.answerNext({ text: "Here.", holdUntil });
      await chat.type("Go on");
      await chat.user.keyboard("{Enter}");
      await waitFor(() => expect(chat.turns()).toHaveLength(2));
      // Both devices start from this copy, which has the first turn alone.
      const copy = await read();
      // The question has the same words as the one that is open here, and ids of its own.
      // Comparing words would take them for one.
      const own = ["Go on", "There."].map((content, at) => ({
        ...{ id: `there-${at}`, role: at ? "assistant" : "user", content },
      }));
      const { revision } = copy;
      // The other device saves first, with a new title and a field that the page doesn't know.
      await saveChatConversation({
        ...{ conversationId: id, stored: { plane: "farm" }, title: "Renamed", revision },
        ...addToHistory(copy, { own }),
      });
      answer();

      const all = ["Hello", "Hello.", "Go on", "There.", "Go on", "Here."];
      await waitFor(async () => {
        const { title, messages } = await read();
        expect([title, ...messages.map(({ content }) => content)]).toEqual(["Renamed", ...all]);
      });
      // The foreign field is still there after this page has saved, so joining keeps more than
      // titles and messages.
      expect(await read()).toMatchObject({ plane: "farm" });
      // The page has to show the joined chat too: the shared words twice, and each of the two
      // answers once.
      for (const [text, times] of [
        ["Go on", 2],
        ["There.", 1],
        ["Here.", 1],
      ] as const)
        await waitFor(() => expect(screen.getAllByText(text)).toHaveLength(times));
    },
  );

  test("a question that is sent while its conversation still opens waits for it, and goes out once", async () => {
    const page = chat.open();
    await chat.ask("First [[say: One.]]");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    await waitFor(() => expect(findHeldConversation(chat.params().get("thread") ?? "")).toBeUndefined());
    const search = `?${chat.params()}`;
    page.unmount();

    // Holds the loading of the chat, so the question is typed and sent while the page is still
    // empty.
    const goOn = chat.hold("GET /v1/sync/conversation/");
    chat.open(search);
    expect(document.activeElement).toBe(chat.box());
    // The second Enter comes while the first is waiting, and must not make a second question of
    // it.
    await chat.user.keyboard("Second{Enter}{Enter}");
    await screen.findByLabelText("Stop generating");
    // The one turn is from before the reload. The new question is accepted, as the stop button
    // shows, but neither sent nor removed from the box.
    expect([chat.turns().length, chat.box().value]).toEqual([1, "Second"]);
    goOn();
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    // Sent after the chat had arrived, for its context holds the turn that was loaded.
    expect(contextOfLastTurn()).toEqual(["First [[say: One.]]", "One."]);
    expect([chat.turns().length, chat.box().value]).toEqual([2, ""]);
  });

  test("what is typed while a question waits for the page is the next one", async () => {
    const goOn = chat.hold("GET /v1/models");
    chat.open();
    await chat.user.click(chat.box());
    // What follows the Enter goes into the box while the question is still waiting there.
    await chat.user.keyboard("Geese?{Enter}And duc");
    await screen.findByLabelText("Stop generating");
    goOn();
    await screen.findByText(/^Answered by/);
    // The question has left with the words that stood there at Enter, and the rest stays behind as
    // the beginning of the next one.
    expect([chat.turns().map(({ prompt }) => prompt), chat.box().value]).toEqual([["Geese?"], "And duc"]);
  });

  test("a conversation that can't be loaded is not written over", async () => {
    chat.vendors.answerNext("One");
    const page = chat.open();
    await chat.ask("First");
    // The log's last entry says that the chat is in history, so the failure below is one of
    // loading and not of a missing chat.
    await waitFor(() => expect(sessionLogStore.getState().entries.at(-1)?.message).toBe("Saved to history"));
    const id = await chat.thread();
    page.unmount();

    chat.fail(`GET /v1/sync/conversation/${id}`);
    chat.open(`?thread=${id}`);
    await screen.findByText("That conversation could not be opened, so this is a new one.");
    await chat.ask("Second");
    // Had the old id been kept, saving this turn would have replaced a conversation that the page
    // never got to read.
    expect(chat.turns().at(-1)?.session_id).not.toBe(id);
  });

  test("a conversation during whose arrival the line breaks opens with the next connection", async () => {
    chat.vendors.answerNext("Twelve geese.");
    const page = chat.open();
    await chat.ask("First");
    await waitFor(() => expect(sessionLogStore.getState().entries.at(-1)?.message).toBe("Saved to history"));
    const id = await chat.thread();
    page.unmount();

    // The headers arrive with a good status and the body then breaks off, so the status alone
    // doesn't show that the loading has failed.
    const body = new ReadableStream({ start: (reply) => reply.error(new TypeError("network error")) });
    const cut = new Response(body, { headers: { "content-type": "application/json" } });
    chat.script(`/v1/sync/conversation/${id}`, cut);
    chat.open(`?thread=${id}`);
    await waitFor(() => {
      // Sent again with each attempt of `waitFor`, as the first may come before the page has
      // noticed the break.
      act(() => void window.dispatchEvent(new Event("online")));
      screen.getByText("Twelve geese.");
    });
    expect(chat.params().get("thread")).toBe(id);
  });

  test("an imported conversation goes on as a new one, which the next import leaves alone", async () => {
    const said = (role: string, content: string) => ({ role, content });
    const messages = [said("user", "Who repairs my boiler?"), said("assistant", "Ms Berg.")];
    const imported = {
      conversationId: "i",
      tool: "chatgpt",
      title: "Boiler",
      blob: JSON.stringify({ messages }),
    };
    await chat.account.post("/v1/sync/upload", imported);
    const visit = async () => {
      const page = chat.open("?continue=i&tool_chain=chatgpt,corvane");
      await screen.findByText("Ms Berg.");
      return page;
    };
    const page = await visit();
    // Left unfinished on purpose. The text has to be found again although the chat has no thread
    // of its own yet.
    await chat.type("How do I ");
    page.unmount();
    await visit();
    expect(chat.box().value).toBe("How do I ");
    chat.vendors.answerNext("On 555 0100.");
    await chat.ask("reach her?");
    expect(contextOfLastTurn()).toEqual(["Who repairs my boiler?", "Ms Berg."]);
    // The address now has a thread and nothing else, and it is not the imported chat's id.
    expect(Object.fromEntries(chat.params())).toEqual({ thread: expect.not.stringMatching(/^i$/) });

    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    // The same import once more. It writes to its own conversation and must leave the continued
    // one as it is.
    await chat.account.post("/v1/sync/upload", imported);
    expect((await chat.stored()).at(-1)).toBe("On 555 0100.");
    // Two conversations are found: the imported one and the one that went on from it.
    expect((await chat.account.get("/v1/sync/search")).body.hits).toHaveLength(2);
  });

  test("an imported chat that goes on says when its questions were asked, also on another device", async () => {
    // An import keeps times as its export has written them.
    const timestamp = "Wed Mar 04 2026 22:00:00 GMT+1000 (Australian Eastern Standard Time)";
    const messages = [
      { role: "user", content: "My flight is tomorrow.", timestamp },
      { role: "assistant", content: "Have a good trip!", timestamp: "2026-03-04T12:00:05.000Z" },
    ];
    const blob = JSON.stringify({ messages });
    await chat.account.post("/v1/sync/upload", {
      conversationId: "f",
      tool: "chatgpt",
      title: "Flight",
      blob,
    });
    const page = chat.open("?continue=f");
    await screen.findByText("Have a good trip!");
    const lastQuestion = () => chat.vendors.questions.at(-1)?.turns.at(-1)?.content;
    await chat.ask("When do I fly?");
    // The model is told the date of the earlier question, without which "tomorrow" could not be
    // worked out.
    expect(lastQuestion()).toContain("counted back from the latest: 1 of 2026-03-04.");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(4));
    const { thread } = Object.fromEntries(chat.params());
    page.unmount();
    chat.open(`?thread=${thread}`);
    await screen.findByText("Have a good trip!");
    await chat.ask("And back?");
    // Two dates after the reload: the day of the question asked here, whichever it is, and that of
    // the imported one. Both were saved with the chat.
    expect(lastQuestion()).toMatch(/from the latest: 1 of [\d-]{10}, 1 of 2026-03-04\./);
  });

  test("an answer that a sign-out cuts off reaches no later account's history", async () => {
    chat.vendors.answerNext({ text: "Half of it", ending: "stall" });
    chat.open();
    await chat.type("Hello");
    await chat.user.keyboard("{Enter}");
    await screen.findByText("Half of it");
    const cutOff = await chat.thread();
    await act(() => authStore.getState().logout());
    cleanup();
    const ben = await register(chat.cloud, "ben@example.org");
    await chat.signInAs(ben);
    chat.addVendorKeys("openai");
    // Sets off whatever waits for a connection, so that anything left over from the first account
    // would be sent now.
    window.dispatchEvent(new Event("online"));
    chat.open();
    await chat.ask("Mine");
    const statusOf = async (id: string) => (await ben.get(`/v1/sync/conversation/${id}`)).status;
    // The second account's own chat gets saved, so saving works. The missing one below is
    // therefore not just late or blocked.
    await waitFor(async () => expect(await statusOf(await chat.thread())).toBe(200));
    // Asked as the second account: half an answer of the first must not have been stored under it.
    expect(await statusOf(cutOff)).toBe(404);
  });

  test.each(["complete", "stall"] as const)(
    "signing out waits for an answer that is being written, and keeps what has come of one without an end: %s",
    async (ending) => {
      let endAnswer = () => {};
      const holdUntil = new Promise<void>((resolve) => {
        endAnswer = resolve;
      });
      chat.vendors.answerNext({ text: "Good day.", ending, holdUntil });
      chat.open();
      await chat.type("Hello");
      await chat.user.keyboard("{Enter}");
      await screen.findByText("Good day.");
      // Not awaited yet, since it can't finish before the answer does.
      const signingOut = finishSaving();
      expect(isSaveUnderway()).toBe(true);
      if (ending === "complete") endAnswer();
      else stopAnswers();
      // True in both cases: the answer was saved, whether it came to its end or was cut short.
      expect(await signingOut).toBe(true);
      expect(await chat.stored()).toEqual(["Hello", "Good day."]);
      // Also lets go of the answer that was stopped, so nothing is left waiting after the test.
      endAnswer();
    },
  );

  test("signing out removes the account's instructions and conversation settings from the browser", async () => {
    savePromptPrefs({ systemPrompt: "I am Ada." });
    chat.open();
    await choosePrivacy("Incognito");
    await act(() => authStore.getState().logout());
    // Looks for the beginnings of the keys, as each conversation has its settings under a key of
    // its own.
    expect(Object.keys(localStorage).filter((key) => /^dw_(cs_|prompt_prefs)/.test(key))).toEqual([]);
  });
});
