/*
 * Drives the whole chat page through turns that are interrupted, refused, cut off, deleted or
 * overtaken by another device, and checks what is shown, stored and asked again. `chat.hold` keeps
 * a request waiting until the function it returns is called, `chat.script` lines up replies for a
 * path, and `chat.vendors.answerNext` lines up what the vendors say, so these have to come before
 * the step that uses them. A reload or a new tab is `cleanup` or `unmount` followed by
 * `chat.open`, while module state such as held conversations and the outbox lives on. Other
 * devices are played by direct calls to `chat.account` or `saveChatConversation`. Storage is often
 * polled with `waitFor`, because uploads go on after the answer is on the page.
 */
import { act, cleanup, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { describe, expect, test, vi } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { assertMemory } from "#service/areas/memory/testing/memories.ts";
import { installEntityModel } from "#tests/entityWorker.ts";
import { clearEncryptionKey, getEncryptionKey, setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import type { Bytes } from "../../lib/crypto/encoding.ts";
import { openEarlierChats } from "../../lib/history/earlierChats.ts";
import {
  listOutbox,
  openOutboxEntry,
  putInOutbox,
  removeUnsavedTurns,
  type UnsavedTurns,
} from "../../lib/history/outbox.ts";
import { loadConversation } from "../../lib/history/stored.ts";
import { saveChatConversation } from "../../lib/history/upload.ts";
import { savePromptPrefs } from "../../lib/preferences/promptPrefs.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { openChatStore } from "../../lib/stores/openChat.ts";
import { currentEncryptionSalt, followEncryptionMode } from "../../lib/vault/encryptionMode.ts";
import { storeVendorKey } from "../../lib/vault/vendorKeySync.ts";
import { clearVendorKeys, getVendorKeys } from "../../lib/vault/vendorKeys.ts";
import { enablePrivateMode } from "../settings/privacy/enablePrivateMode.ts";
import { type Conversation, createConversation, findHeldConversation } from "./state/conversation.ts";
import { followStoredTurns } from "./state/history.ts";
import { eventStream } from "./testing/chatPage.tsx";
import {
  chat,
  choosePrivacy,
  contextOfLastTurn,
  installLocks,
  openBeforeEach,
  press,
  refusal,
} from "./testing/chatSteps.ts";

const ORCHESTRATE = "/v1/orchestrate";

openBeforeEach();

describe("when a turn does not go well", () => {
  test("who leaves before a slow page has sent the question finds it in the box, and it is asked once", async () => {
    // Held before the page opens, so that the question is entered while the page is still loading
    // and can't be sent yet.
    const goOn = chat.hold("GET /v1/models");
    const page = chat.open();
    await chat.type("Slow question");
    await chat.user.keyboard("{Enter}");
    await screen.findByLabelText("Stop generating");
    page.unmount();
    chat.open();
    // The list of models is still on hold here, so the text comes from what the first page left
    // behind and not from a finished load.
    expect(chat.box().value).toBe("Slow question");
    goOn();
    await chat.user.click(chat.box());
    await chat.user.keyboard("{Enter}");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    // Two messages alone would not show that the first press came to nothing. One posted turn
    // does: releasing the models after the page had gone did not send the question a second time.
    expect(chat.turns()).toHaveLength(1);
  });

  test("who leaves while a first question is prepared is led back to it", async () => {
    // Here the turn has already started and waits for its preparation, unlike in the test above,
    // where it had not been sent at all.
    const goOn = chat.hold("POST /v1/primary/prepare");
    const page = chat.open();
    await chat.type("Slow question [[say: Good day.]]");
    await chat.user.keyboard("{Enter}");
    const id = await chat.thread();
    page.unmount();
    // The page is gone by now, so the store is what can lead the user back to the conversation.
    expect(openChatStore.getState().id).toBe(id);
    goOn();
    chat.open(`?thread=${id}`);
    await screen.findByText("Good day.");
    // The turn went on without its page. Opening the thread joins it and doesn't start another
    // one.
    expect(chat.turns()).toHaveLength(1);
  });

  test("a question that was stopped after it had left is not called unsent", async () => {
    // An empty text that stalls: the vendor has the question but says nothing, so there is no half
    // answer to show.
    chat.vendors.answerNext({ text: "", ending: "stall" });
    chat.open();
    await chat.type("First");
    await chat.user.keyboard("{Enter}");
    // Stopping before this point would test a question that had not left yet.
    await waitFor(() => expect(chat.vendors.questions).toHaveLength(1));
    // With the next question in the box, the first one stays in the thread.
    await chat.type("Second");
    await press("Stop generating");
    await screen.findByText("Not answered.");
  });

  test("a question that got no answer is not asked along with the next one, also after a reload", async () => {
    chat.open();
    await chat.ask("First");
    chat.vendors.answerNext({ status: 400 });
    await chat.ask("Fails");
    await chat.ask("Second");
    // A function, because the last question changes with each `ask` and is to be read anew both
    // times.
    const turns = () => chat.vendors.questions.at(-1)?.turns.map(({ content }) => content);
    // "Fails" is missing between the first answer and "Second", although it stays in the thread.
    expect(turns()).toEqual(["First", expect.any(String), "Second"]);
    // Three questions and two answers: the failed question is stored as well, it is just not sent
    // along. Waiting for this also makes sure that the reload finds everything.
    await waitFor(async () => expect(await chat.stored()).toHaveLength(5));
    const reopen = `?thread=${await chat.thread()}`;
    cleanup();
    chat.open(reopen);
    // The tab still knows the reason until the turn's upload has been confirmed.
    await screen.findByText(/^Not answered\.$|^Error: /);
    await chat.ask("Third");
    expect(turns()).toEqual(["First", expect.any(String), "Second", expect.any(String), "Third"]);
  });

  test("a question without an answer outlasts that another device deletes its conversation", async () => {
    chat.open();
    await chat.ask("First");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    chat.vendors.answerNext({ status: 400 });
    await chat.ask("Fails");
    const id = await chat.thread();
    // Two things must have happened before the other device deletes: the outbox is down to the
    // question without an answer, and the tab holds the conversation no more. Otherwise the text
    // could survive in memory and prove nothing.
    await waitFor(async () => {
      const kept = await Promise.all((await listOutbox()).map(openOutboxEntry));
      expect(kept).toMatchObject([{ messages: [{ content: "Fails" }] }]);
      expect(findHeldConversation(id)).toBeUndefined();
    });
    cleanup();
    await chat.account.delete(`/v1/threads/${id}`);
    chat.open(`?thread=${id}`);
    await screen.findByText("Fails");
    expect(screen.queryByText("First")).toBeNull();
    // The answered part followed the deletion, and the question that was waiting in the outbox was
    // saved again.
    expect(await chat.stored()).toEqual(["Fails"]);
  });

  test("what has come of an answer outlasts its tab, with its cost; while it comes, other tabs leave it alone", async () => {
    installLocks();
    chat.vendors.answerNext({ text: "Half of it", ending: "stall" });
    chat.open();
    await chat.type("Question");
    await chat.user.keyboard("{Enter}");
    // Waits until the half answer has reached the outbox, so `kept` is a snapshot of a turn that
    // is still being written. If no entry exists yet, `toMatchObject` throws and `waitFor` tries
    // again, which is why the cast afterwards holds.
    const kept = await waitFor(async () => {
      const [turns] = await Promise.all((await listOutbox()).map(openOutboxEntry));
      expect(turns?.messages).toMatchObject([{ content: "Question" }, { content: "Half of it" }]);
      return turns as UnsavedTurns;
    });
    const id = await chat.thread();
    cleanup();
    // The snapshot is put under a thread of its own. Opening that thread acts like a second tab
    // that comes upon the turn while the first conversation still writes it.
    await putInOutbox("left", "left", kept);
    chat.open("?thread=left");
    // The second tab shows the question alone, without the half that is still growing elsewhere.
    await screen.findByText("Not answered.");
    cleanup();

    // Ends the first conversation's stalled answer. Once it is no longer held, the same thread
    // opened again does show the half.
    findHeldConversation(id)?.abort?.abort();
    await waitFor(() => expect(findHeldConversation(id)).toBeUndefined());
    chat.open("?thread=left");
    await screen.findByText("Half of it");
    screen.getByText(/^This reply was cut off/);
    // Accepts an exact amount such as "$0.0012" as well as one like "<$0.01".
    screen.getByText(/^<?\$0\.\d+$/);
    chat.vendors.answerNext("All of it");
    await press("Retry");
    // The retried answer takes the place of the half instead of standing behind it.
    await waitFor(async () => expect(await chat.stored()).toEqual(["Question", "All of it"]));
  });

  test("an answer has its place also where another tab takes its question back meanwhile", async () => {
    // Id and content are the same text, so `removed: ["Second"]` below names the message with that
    // content.
    const say = (id: string, role = "user") => ({ id, role, content: id });
    const first = [say("First"), say("One", "assistant")];
    await saveChatConversation({ conversationId: "both", messages: [...first, say("Second")] });
    // The answer has to be under way while the question is removed, so the turn's request is held
    // until after the removal has been followed.
    const answer = chat.hold("POST /v1/orchestrate");
    chat.vendors.answerNext("Two");
    chat.open("?thread=both");
    await press("Retry");
    await waitFor(() => expect(chat.turns()).toHaveLength(1));
    await saveChatConversation({ conversationId: "both", messages: first, removed: ["Second"] });
    // Brings the removal into this tab before the answer arrives. `act` lets the page draw the
    // change first.
    await act(() => followStoredTurns(findHeldConversation("both") as Conversation));
    answer();
    await screen.findByText("Two");
    // "Second" is back in the stored chat: its answer brought it along, so that "Two" doesn't
    // stand behind "One" without a question.
    await waitFor(async () => expect(await chat.stored()).toEqual(["First", "One", "Second", "Two"]));
  });

  test("a conversation that is followed is loaded again only where it was saved anew", async () => {
    const say = (id: string) => ({ id, role: "user", content: id });
    await saveChatConversation({ conversationId: "long", messages: [say("First")] });
    const conversation = createConversation("long");
    // Tells the conversation that "First" is stored. It was created empty, so the message itself
    // still has to be loaded.
    conversation.storedIds = new Set(["First"]);
    // Returns the number of loads so far, not those of this call, together with the number of
    // messages held.
    const follow = async () => {
      await followStoredTurns(conversation);
      const loads = chat.requests.filter((request) => request === "GET /v1/sync/conversation/long");
      return [loads.length, conversation.getState().messages.length];
    };
    // The calls run one after the other. The first loads the conversation, the second leaves the
    // count at 1 because nothing was saved in between.
    expect([await follow(), await follow()]).toEqual([
      [1, 1],
      [1, 1],
    ]);
    await saveChatConversation({ conversationId: "long", messages: [say("First"), say("Second")] });
    // A new save raises the count by exactly one and brings the second message.
    expect(await follow()).toEqual([2, 2]);
  });

  test("an answer from another device names its conversation, with which its public link ends", async () => {
    const question = { id: "q", role: "user", content: "Which tree?" };
    const answer = { id: "a", role: "assistant", content: "Oak" };
    await saveChatConversation({ conversationId: "phone", messages: [question, answer] });
    const conversation = createConversation("phone");
    // Only the question is known here, so the answer counts as new when the turns are followed.
    conversation.storedIds = new Set(["q"]);
    await followStoredTurns(conversation);
    // The stored answer carries no `session_id`. It is filled in with the id of the conversation
    // while following.
    expect(conversation.getState().messages.at(-1)).toMatchObject({ id: "a", session_id: "phone" });
  });

  test("an answer that another device has rewritten once more is shown, and saved, as it is there", async () => {
    const question = { id: "q", role: "user", content: "A letter to the bakery" };
    // Both saves use the same ids and the same content and differ in `_rewritten` alone. Comparing
    // ids would therefore not notice the second one.
    const save = (_rewritten: string) =>
      saveChatConversation({
        conversationId: "letter",
        messages: [question, { id: "a", role: "assistant", content: "A long letter", _rewritten }],
      });
    await save("A brief letter");
    const conversation = createConversation("letter");
    conversation.storedIds = new Set(["q"]);
    // The first follow takes in the answer with its first rewording. The second has to replace
    // that on a message which is already there.
    await followStoredTurns(conversation);
    await save("A brief and polite letter");
    await followStoredTurns(conversation);
    expect(conversation.getState().messages.at(-1)?._rewritten).toBe("A brief and polite letter");
  });

  test("Retry runs the same turn in the error's place, and the error is no part of the conversation", async () => {
    // The message carries a piece of JSON in its middle, which the error on the page leaves out,
    // along with the extra space.
    chat.script(ORCHESTRATE, refusal(502, { message: 'The vendor failed {"trace": [1]} just now.' }));
    chat.vendors.answerNext("Now it works");
    chat.open();
    await chat.ask("Question");
    screen.getByText("Error: The vendor failed just now.");
    await press("Retry");
    await waitFor(async () => expect(await chat.stored()).toEqual(["Question", "Now it works"]));
    // The question stands once, the error is gone, and nothing went along with the retried turn:
    // neither the error nor the question itself as context.
    expect([
      screen.getAllByText("Question").length,
      screen.queryByText(/^Error/),
      contextOfLastTurn(),
    ]).toEqual([1, null, []]);
  });

  test("a refused question offers no retry and doesn't spoil later turns", async () => {
    // A refusal for what the question says would be repeated by the same words, so the page offers
    // the text for editing instead of a retry.
    chat.script(ORCHESTRATE, refusal(400, { error: "policy_blocked", message: "That word is forbidden." }));
    chat.open();
    await chat.ask("Blocked words");
    screen.getByText("Stopped by a rule: That word is forbidden.");
    expect([screen.queryByText("Retry"), chat.box().value]).toEqual([null, "Blocked words"]);
    await chat.user.clear(chat.box());
    await chat.ask("Other words");
    // The refused question is no context for the next one, which goes out as if it were the first.
    expect(contextOfLastTurn()).toEqual([]);
  });

  test("a model that the shared key doesn't reach leaves later chats to the user's own key", async () => {
    // The model is remembered in the tab's session storage, which `cleanup` doesn't clear. The
    // reopened page would ask it again if the refusal had not been acted upon.
    sessionStorage.setItem("dw_continue_model", "openai:gpt-6-luna");
    const allowed_models = ["mistral:mistral-medium-latest"];
    const body = { error: "keyless_model_not_allowed", message: "Not that one.", allowed_models };
    chat.script(ORCHESTRATE, refusal(403, body));
    chat.open();
    await chat.ask("Question");
    cleanup();
    chat.open();
    expect(chat.box().value).toBe("Question");
    await chat.user.click(chat.box());
    await chat.user.keyboard("{Enter}");
    await waitFor(() => expect(chat.turns()).toHaveLength(2));
    const pins = chat.turns().map(({ prompt_options }) => prompt_options.model_pin);
    // The second turn uses neither the refused model nor the one in `allowed_models`, but a model
    // of the vendor whose key the user has.
    expect(pins).toEqual(["openai:gpt-6-luna", "openai:gpt-6.1-sol"]);
  });

  test("a turn of an earlier visit is saved as soon as the passphrase is entered", async () => {
    authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
    // One key for the whole test: entries written under it can only be opened again if the same
    // one is set later.
    const key = new Uint8Array(32);
    setEncryptionKey(key);
    const messages = [{ role: "user", content: "Left behind" }];
    // Put in while the key is set, in contrast to the entry "locked" below, which is added after
    // the key has been cleared. Both have to be found later.
    await putInOutbox("turn", "left", { from: 0, messages, projectId: undefined });
    await clearEncryptionKey();
    // Said while the passphrase was not entered.
    await putInOutbox("locked", "locked", { from: 0, messages, projectId: undefined });
    chat.open();
    // The page has looked for such turns.
    await chat.ask("Another question");
    // Without the key nothing may have reached the service for this thread. A 404 here also shows
    // that the upload below is what creates it.
    expect((await chat.account.get("/v1/sync/conversation/left")).status).toBe(404);
    // Setting the key is the only thing that changes here, and it is enough to start both uploads
    // without a reload.
    act(() => setEncryptionKey(key));
    for (const id of ["left", "locked"])
      await waitFor(async () =>
        expect((await chat.account.get(`/v1/sync/conversation/${id}`)).body.encrypted).toBe(true),
      );
  });

  test("what was said in private and waits for its upload outlasts a switch to Shared on another device", async () => {
    await enablePrivateMode("the first passphrase");
    // Makes a question with its answer, both with the same privacy mark. Left out, the mark is
    // undefined, which stands for a message said openly.
    const say = (content: string, _privacy?: string) => [
      { id: content, role: "user", content, _privacy },
      { id: `${content}!`, role: "assistant", content: `${content}!`, _privacy },
    ];
    const messages = [...say("In private", "private"), ...say("Openly")];
    await putInOutbox("left", "left", { from: 0, messages, projectId: undefined });
    // Sent straight to the account, as another device would do it, so this browser knows nothing
    // of it until `followEncryptionMode` runs.
    await chat.account.send("POST", "/v1/user/encryption/disable");
    await followEncryptionMode();
    chat.open("?thread=left");
    // The service gets only the open pair, now that the account no longer encrypts. The private
    // pair stays in this browser, where the page still shows it.
    await waitFor(async () => expect(await chat.stored()).toEqual(["Openly", "Openly!"]));
    await screen.findByText("In private!");
  });

  test("what is said in private is saved once another device has switched encryption on", async () => {
    // Taken before private mode is enabled and put back afterwards. The account is then encrypted
    // while this browser still takes it for a Shared one, which is the state that the test needs.
    const { user } = authStore.getState();
    await enablePrivateMode("a passphrase of my own");
    const key = getEncryptionKey();
    authStore.setState({ user });
    chat.addVendorKeys("openai");
    installEntityModel();
    // The page is still loading when the question is asked, and hears of the switch after the answer.
    const [load, hear] = [chat.hold("GET /v1/models"), chat.hold("GET /v1/auth/me")];
    chat.open();
    await choosePrivacy("Private");
    await chat.type("Between us");
    load();
    await chat.user.keyboard("{Enter}");
    await screen.findByText(/^This is a sample/);
    hear();
    // The key was remembered when encryption was enabled. Setting it plays the part of entering
    // the passphrase on this device.
    act(() => setEncryptionKey(key));
    await waitFor(async () => {
      const { status, body } = await chat.account.get(`/v1/sync/conversation/${await chat.thread()}`);
      expect([status, body.encrypted]).toEqual([200, true]);
    });
  });

  test("a chat whose upload got no answer stays deleted, and what was said after a deletion is saved", async () => {
    // Both conversations are saved, deleted and left in the outbox alike. The flag `isAnew` is
    // what makes the difference: with it, the entry is a new start after the deletion.
    const messages = [{ role: "user", content: "Left behind" }];
    for (const id of ["deleted", "anew"]) {
      await saveChatConversation({ conversationId: id, messages });
      await chat.account.delete(`/v1/threads/${id}`);
      await putInOutbox(id, id, { from: 0, messages, projectId: undefined, isAnew: id === "anew" });
    }
    const say = (content: string) => ({ id: content, role: "user", content });
    const [first, later] = [say("Left behind"), say("Said later")];
    await saveChatConversation({ conversationId: "later", messages: [first] });
    await chat.account.delete("/v1/threads/later");
    // The first message had been uploaded without an answer coming back, so it may have been
    // stored before the deletion. The later one is known to be new.
    const unsaved = { from: 0, messages: [first, later], projectId: undefined, unconfirmedIds: [first.id] };
    await putInOutbox("later", "later", unsaved);
    chat.open();
    // An empty outbox means that each entry has been dealt with, by saving or by dropping.
    // Checking the statuses earlier could pass by accident.
    await waitFor(async () => expect(await listOutbox()).toEqual([]));
    const read = async (id: string) => (await chat.account.get(`/v1/sync/conversation/${id}`)).status;
    expect([await read("deleted"), await read("anew")]).toEqual([404, 200]);
    // Within one entry the two are separated: the unconfirmed message stays deleted, the new one
    // is saved.
    expect((await loadConversation("later")).messages.map(({ content }) => content)).toEqual(["Said later"]);
  });

  // Each row gives a way to spread the news of a deletion: a direct call in this tab, or a message
  // from another one.
  test.each([
    ["here", removeUnsavedTurns],
    [
      "in another tab",
      (ids: ReadonlySet<string>) => {
        // A channel doesn't deliver to the object that sent the message, so a second object under
        // the same name is needed to reach the tab's own listener. The set of ids arrives as a
        // set, because structured cloning keeps it.
        const otherTab = new BroadcastChannel("corvane:deleted-conversations");
        otherTab.postMessage(ids);
        otherTab.close();
      },
    ],
  ])("a chat that is deleted %s while its latest answer is being written stays deleted", async (_, tell) => {
    chat.open();
    await chat.ask("First [[say: One.]]");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const id = await chat.thread();
    // The promise is never resolved, so the answer can't end by itself. Being aborted is the only
    // way out.
    chat.vendors.answerNext({ text: "Second answer", holdUntil: new Promise(() => {}) });
    await chat.type("Embarrassing question");
    await chat.user.keyboard("{Enter}");
    await screen.findByText("Second answer");
    // The page is closed but the answer goes on, so the deletion has to find the running turn
    // through the held conversation.
    cleanup();
    await chat.account.delete(`/v1/threads/${id}`);
    await tell(new Set([id]));
    // Awaiting the outcome shows that the vendor's answer was really broken off, and not just
    // ignored.
    expect(await chat.vendors.questions.at(-1)?.outcome).toBe("aborted");
    await waitFor(() => expect(findHeldConversation(id)).toBeUndefined());
    expect((await chat.account.get(`/v1/sync/conversation/${id}`)).status).toBe(404);
    // An entry left here would be uploaded on a later visit and bring the chat back.
    expect(await listOutbox()).toEqual([]);
  });

  test("a chat that is deleted elsewhere while its page waits for the upload's answer stays deleted", async () => {
    const fetch = vi.mocked(globalThis.fetch);
    // The current implementation is kept, so that the wrapper can pass requests on to the service.
    const send = fetch.getMockImplementation() as typeof globalThis.fetch;
    let isLost = false;
    fetch.mockImplementation(async (input, init) => {
      const reply = await send(input, init);
      // The first upload reaches the service and is stored. Then the chat is deleted and the reply
      // withheld, so the page can't know whether it was saved.
      if (isLost || !String(input).endsWith("/v1/sync/upload")) return reply;
      // Set before the first `await` below, so that an upload arriving in the meantime goes
      // through unharmed.
      isLost = true;
      await chat.account.delete(`/v1/threads/${JSON.parse(String(init?.body)).conversationId}`);
      throw new TypeError("Failed to fetch");
    });
    chat.open();
    await chat.ask("First");
    const id = await chat.thread();
    // The event is sent again at each attempt, because a single one might come before the failed
    // upload is waiting to be repeated.
    await waitFor(() => {
      act(() => void window.dispatchEvent(new Event("online")));
      screen.getByText(/^This conversation was deleted/);
    });
    await waitFor(() => expect(findHeldConversation(id)).toBeUndefined());
    expect([screen.queryByText("First"), await chat.stored()]).toEqual([null, []]);
  });

  test("the page says what a full disk keeps from being saved, until there is room", async () => {
    // One refusal is lined up. The first upload uses it, and the next finds the service working,
    // as if room had been made.
    chat.script("/v1/sync/upload", refusal(507, { error: "disk_full" }));
    chat.open();
    await chat.ask("First");
    await screen.findByText(/^What you add here is not saved yet: the service's disk is full/);
    // Coming online is what prompts the next attempt here, so the test doesn't have to wait for a
    // timer.
    act(() => void window.dispatchEvent(new Event("online")));
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    await waitFor(() => expect(screen.queryByText(/not saved yet/)).toBeNull());
  });

  test("the half of an answer that was asked for again does not come back with an upload that waited", async () => {
    const messages = [
      { id: "question", role: "user", content: "Question" },
      { id: "half", role: "assistant", content: "Half", interrupted: "Its page was closed." },
    ];
    await putInOutbox("left", "left", { from: 0, messages, projectId: undefined });
    // Three refusals keep the entry waiting while the page opens and shows the half from the
    // outbox.
    chat.script("/v1/sync/upload", ...[1, 2, 3].map(() => refusal(503, {})));
    chat.vendors.answerNext("All of it");
    chat.open("?thread=left");
    await screen.findByText("Half");
    // Called without replies, this takes back the refusals that were not used, so that uploads
    // reach the service from here on.
    chat.script("/v1/sync/upload");
    await press("Retry");
    await waitFor(async () => expect(await chat.stored()).toEqual(["Question", "All of it"]));
    // The tab has to let go of the conversation first. Reopening would otherwise show what is in
    // memory rather than what was saved.
    await waitFor(() => expect(findHeldConversation("left")).toBeUndefined());
    cleanup();
    chat.open("?thread=left");
    // The entry that had waited is settled on this visit. The check after it shows that this did
    // not add the half again.
    await waitFor(async () => expect(await listOutbox()).toEqual([]));
    expect(await chat.stored()).toEqual(["Question", "All of it"]);
  });

  const REFUSED = { error: "budget_exceeded", message: "Monthly budget limit reached." };
  // The shape of a vendor's complaint that arrives as an answer: a text, but no output tokens.
  const COMPLAINT = { answer: "OpenAI: invalid key", usage: { output_tokens: 0 } };
  // Each row names a way for the retry to end, makes the replies for it, and waits for or brings
  // about that end. The replies come from functions because the body of a `Response` can be read
  // once, and because a pending promise should not exist before its test runs.
  test.each<[string, () => (Response | Promise<Response>)[], () => Promise<unknown>]>([
    ["is refused", () => [refusal(402, REFUSED)], () => screen.findByText(REFUSED.message)],
    ["fails", () => [refusal(502, { message: "No." })], () => screen.findByText("Error: No.")],
    ["can't be sent", () => [refusal(400, { message: "Never." })], () => screen.findByText("Error: Never.")],
    [
      "is a vendor's complaint",
      () => [
        eventStream({ text: COMPLAINT.answer }, { done: true, ...COMPLAINT }),
        ...[1, 2].map(() => Response.json(COMPLAINT)),
      ],
      () => screen.findByText(/^Could not use OpenAI/),
    ],
    [
      "is too expensive",
      () => [Response.json({ type: "confirmation_required", estimated_cost_cents: 125 })],
      () => press("Cancel"),
    ],
    [
      "is stopped",
      () => [new Promise(() => {})],
      async () => {
        // The turns so far are "First", "Second" and the retry. Stopping before the third was
        // posted would be a different case.
        await waitFor(() => expect(chat.turns()).toHaveLength(3));
        await press("Stop generating");
      },
    ],
  ])(
    "the half of an answer stays until another takes its place, also where that %s",
    async (_, replies, end) => {
      const half = ["First", "One.", "Second", "Half"];
      // The second answer breaks off after "Half". That is the text which has to survive the
      // retry.
      chat.vendors.answerNext("One.", { text: "Half", ending: "break" });
      chat.open();
      await chat.ask("First");
      await chat.ask("Second");
      await waitFor(async () => expect(await chat.stored()).toEqual(half));
      chat.script(ORCHESTRATE, ...replies());
      await press("Retry");
      await end();
      // Checked after the retry has ended. While it runs, the half may give way on the page, but
      // without a successor it has to return.
      screen.getByText("Half");

      chat.vendors.answerNext("Three.");
      await chat.ask("Third");
      // The kept half counts as a real answer: the next question takes it along, and it is stored
      // in its old place.
      expect(contextOfLastTurn()).toEqual(half);
      await waitFor(async () => expect(await chat.stored()).toEqual([...half, "Third", "Three."]));
    },
  );

  test.each(["break", "stall"] as const)(
    "the half of an answer stays where the next try gets less far, by a %s, until one is whole",
    async (ending) => {
      // Both halves are kept in the order in which they came, since the second got less far than
      // the first and can't replace it.
      const halves = ["Question", "Half of a long answer", "Half"];
      chat.vendors.answerNext({ text: "Half of a long answer", ending: "break" }, { text: "Half", ending });
      chat.open();
      await chat.ask("Question");
      await press("Retry");
      await screen.findByText("Half");
      // A stalled answer doesn't end by itself, unlike one that breaks, so this case needs the
      // press.
      if (ending === "stall") await press("Stop generating");
      await waitFor(async () => expect(await chat.stored()).toEqual(halves));
      screen.getByText("Half of a long answer");
      // Who has stopped an answer is offered no "Retry".
      if (ending === "stall") return;
      // A whole answer replaces both halves at once, and the stored chat is down to the question
      // and this answer.
      chat.vendors.answerNext("All of it");
      await press("Retry");
      await waitFor(async () => expect(await chat.stored()).toEqual(["Question", "All of it"]));
    },
  );

  test("what is said while another device gives the account a new passphrase is saved under that one", async () => {
    await enablePrivateMode("the first passphrase");
    chat.addVendorKeys("openai");
    // Taken before the second passphrase replaces them. They are what opens the part of the chat
    // that was saved under the first one.
    const [earlierKey, earlierSalt] = [getEncryptionKey() as Bytes, currentEncryptionSalt() as string];
    chat.vendors.answerNext("One.", "Two.");
    chat.open();
    await chat.ask("First");
    const id = await chat.thread();
    const saved = async () => (await loadConversation(id)).messages.map(({ content }) => content);
    await waitFor(async () => expect(await saved()).toHaveLength(2));

    // The account changes behind the page's back, so the page still tries to save under a
    // passphrase that the account no longer uses.
    await chat.account.send("POST", "/v1/user/encryption/disable");
    await chat.ask("Second");
    await screen.findByText(/^What you add here is not saved yet/);
    const waiting = await Promise.all((await listOutbox()).map(openOutboxEntry));
    // The second question and its answer wait in the outbox and are not lost. The content of the
    // answer is of no interest here, hence the empty object.
    expect(waiting.flatMap(({ messages }) => messages)).toMatchObject([{ content: "Second" }, {}]);

    await enablePrivateMode("the second passphrase");
    // The first turn was saved under the old key, so the old salt and key are handed over. Without
    // this step the conversation would have two parts under two keys.
    await openEarlierChats(earlierSalt, earlierKey);
    act(() => void window.dispatchEvent(new Event("online")));
    // Read through `loadConversation`, which uses the key now in force. That all four messages
    // come out shows that old and new parts are readable under the same one.
    await waitFor(async () => expect(await saved()).toEqual(["First", "One.", "Second", "Two."]));
    await waitFor(() => expect(screen.queryByText(/^What you add here/)).toBeNull());
    const { encrypted } = (await chat.account.get(`/v1/sync/conversation/${id}`)).body;
    expect(encrypted).toBe(true);
  });

  test("saved keys that this browser can't open are asked for, and don't hold a Shared account's turn back", async () => {
    // Saved under a key that this browser doesn't hold at that moment. Clearing the keys below
    // leaves the page with a stored vendor key that it can't open.
    await storeVendorKey(new Uint8Array(32), "openai", "a-key-under-another-password");
    clearVendorKeys();
    await clearEncryptionKey();
    chat.open();
    await press("Enter your password");
    await chat.user.click(await screen.findByLabelText("Password"));
    // Turns the password dialog down. The question after it must go out all the same.
    await chat.user.keyboard("{Escape}");
    await chat.ask("Question");
    screen.getByText(/^Your saved API keys are locked on this device\. Sign in/);
    screen.getByText("API key required");
    // Exactly one turn was posted, with no vendor key, instead of being held back until the
    // password is entered.
    expect(chat.turns().map(({ endpoints }) => endpoints)).toEqual([{}]);

    // The key under which the vendor key was stored. With it the notice goes away, and the saved
    // key can be used without a reload.
    act(() => setEncryptionKey(new Uint8Array(32)));
    await waitFor(() => expect(screen.queryByText(/keys are locked in this browser/)).toBeNull());
    await waitFor(() => expect(getVendorKeys()).toHaveProperty("openai"));
  });

  test("the last key that another device removes goes along with no further question", async () => {
    // Drops the key that the test starts with, so that the stored one is the account's last.
    clearVendorKeys();
    await storeVendorKey(getEncryptionKey() as Bytes, "openai", TEST_KEY);
    chat.open();
    await chat.ask("First question");
    await chat.account.delete("/v1/byok/openai");
    await chat.ask("Second question");
    // The first turn carries the key and the very next one none, so the page noticed the removal
    // before it sent the second question.
    expect(chat.turns().map(({ endpoints }) => endpoints)).toEqual([{ openai: { api_key: TEST_KEY } }, {}]);
  });

  test("a question refused for want of a key is in the box until it is removed, also after a visit to another page", async () => {
    chat.script(ORCHESTRATE, refusal(402, { error: "byok_key_missing" }));
    chat.open();
    await chat.ask("Question");
    expect(chat.box().value).toBe("Question");
    // Each round reopens the page, checks the box and empties it. The first finds the question,
    // the second an empty box, which shows that the removal is remembered as well.
    for (const draft of ["Question", ""]) {
      cleanup();
      chat.open();
      await waitFor(() => expect(chat.box().value).toBe(draft));
      await chat.user.clear(chat.box());
    }
  });

  test.each([
    ["a budget", refusal(402, { error: "budget_exceeded", message: "It is used up." }), "It is used up."],
    ["its length", refusal(413, { error: "too_long", message: "Send less." }), "Error: Send less."],
  ])(
    "a question refused for %s is in the box with its file, also on the way back from the settings",
    async (_, reply, text) => {
      chat.script(ORCHESTRATE, reply);
      const page = chat.open();
      const file = new File(["Joists: 75 × 250"], "survey.md");
      await chat.user.upload(document.querySelector("[type=file]") as HTMLElement, file);
      await screen.findByText("survey.md (0 KB)");
      await chat.ask("Question");
      screen.getByText(text);
      // Leaving without `cleanup` is the walk to the settings: page and conversation have to bring
      // back the text and the file together.
      page.unmount();
      chat.open();
      expect(chat.box().value).toBe("Question");
      await chat.user.click(screen.getByRole("button", { name: "Send" }));
      await screen.findByText("Details");
      // The first entry is the turn sent after the return, since the refused one never got as far
      // as a vendor.
      expect(chat.vendors.questions[0]?.raw).toContain("Joists: 75 × 250");
      // Once the turn has succeeded, box and attachment are cleared. Otherwise the same file would
      // go out with the next question too.
      expect([chat.box().value, screen.queryByText("survey.md (0 KB)")]).toEqual(["", null]);
    },
  );

  test("a limit is a card with its ways out, of which only safe addresses are links", async () => {
    // The target is a script and no web address. The card has to leave this action out of its
    // links.
    const secondary = { label: "Pay", kind: "external", target: "javascript:alert(1)" };
    chat.script(ORCHESTRATE, refusal(429, { error: "budget_exceeded", action: { secondary } }));
    chat.open();
    await chat.ask("Question");
    const card = within(screen.getByRole("alert"));
    card.getByText("Budget reached");
    card.getByText("Monthly budget limit reached.");
    // The complete list of links is compared, so an additional one of whatever kind would make
    // this fail. What remains is the card's own way to the budget settings.
    expect(card.getAllByRole("link").map((link) => link.getAttribute("href"))).toEqual([
      "/app/settings/budgets",
    ]);
  });

  test("after a vendor refuses the key, the others answer, and that answer is saved", async () => {
    chat.addVendorKeys("anthropic");
    // This pin comes from the general preferences. A vendor picked for the chat itself is treated
    // differently, as the next tests show.
    savePromptPrefs({ modelPin: "anthropic:claude-sonnet-5-5" });
    chat.vendors.answerNext({ status: 401 }, "From another");
    chat.open();
    await chat.ask("Question");
    screen.getByText(
      "Anthropic had a key or billing issue. Auto-fallback answered this turn. Check Settings → Models and connections.",
    );
    // The order matters: the pinned vendor is asked first, and the other one only after its
    // refusal.
    expect(chat.vendors.questions.map(({ protocol }) => protocol)).toEqual(["anthropic", "openai"]);
    await waitFor(async () => expect(await chat.stored()).toEqual(["Question", "From another"]));
  });

  test.each([
    ["refuses the key", 401],
    ["is down", 503],
  ])("a picked vendor that %s hands its chat on to nobody before a press", async (_, status) => {
    chat.addVendorKeys("anthropic");
    chat.open();
    // The button is disabled while the page loads its models. Pressing it earlier would open
    // nothing.
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    await press(/^Model:/);
    await press(/^Claude Opus 5.5/);
    chat.vendors.answerNext({ status });
    await chat.ask("Question");
    const listAsked = () => chat.vendors.questions.map(({ vendor }) => vendor);
    // Just the picked vendor has been asked so far. The question goes to another one after the
    // press, which may cost something there.
    expect(listAsked()).toEqual(["anthropic"]);
    await press("Ask GPT-6.1 Sol");
    await waitFor(() => expect(listAsked()).toEqual(["anthropic", "openai"]));
  });

  test("no blocked vendor is offered in place of a picked one that is down", async () => {
    chat.addVendorKeys("anthropic", "mistral");
    // Written to the account before the page opens, so that the page loads with OpenAI blocked. In
    // the test above that vendor was the one on offer.
    await chat.account.post("/v1/account/preferences", { blocked_vendors: ["openai"] });
    chat.open();
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    await press(/^Model:/);
    await press(/^Claude Opus 5.5/);
    chat.vendors.answerNext({ status: 503 });
    await chat.ask("Question");
    expect((await screen.findByRole("button", { name: /^Ask / })).textContent).toMatch(/^Ask Mistral/);
  });

  test("a vendor that has just failed is not offered in place of the next one", async () => {
    chat.addVendorKeys("anthropic", "mistral");
    chat.open();
    await waitFor(() =>
      expect(screen.getByRole("button", { name: /^Model:/ })).toHaveProperty("disabled", false),
    );
    await press(/^Model:/);
    await press(/^Claude Opus 5.5/);
    // Two refusals: one for the picked model, one for the model that is asked at the press.
    chat.vendors.answerNext({ status: 402 }, { status: 402 });
    await chat.ask("Question");
    await press("Ask GPT-6.1 Sol");
    // Claude has failed a moment ago and would be the obvious way back from GPT. The offer goes to
    // the third vendor instead.
    expect(await screen.findByRole("button", { name: /^Ask Mistral/ })).toBeTruthy();
  });

  test("of a chat with hundreds of messages the newest are drawn, and the others at a press", async () => {
    // Message 0 to message 349, taking turns between user and assistant.
    const messages = Array.from({ length: 350 }, (_, at) => ({
      role: at % 2 ? "assistant" : "user",
      content: `Message ${at}.`,
    }));
    await saveChatConversation({ conversationId: "long", stored: {}, title: "Long", messages });
    chat.open("?thread=long");
    await screen.findByText("Message 349.");
    const isDrawn = (at: number) => screen.queryByText(`Message ${at}.`) !== null;
    // The newest 150 are drawn, from message 200 on.
    expect([isDrawn(199), isDrawn(200)]).toEqual([false, true]);
    // A screen reader would read all of them out.
    const log = screen.getByRole("log");
    expect(log.getAttribute("aria-live")).toBe("off");
    // The log becomes live again once the first drawing is over, so that new answers are read out.
    // Showing earlier messages turns it off once more.
    await waitFor(() => expect(log.getAttribute("aria-live")).toBe("polite"));
    await press("Show earlier messages");
    expect(log.getAttribute("aria-live")).toBe("off");
    // That the button is still there shows that one press doesn't bring all of the remaining 200.
    await press("Show earlier messages");
    expect(isDrawn(0)).toBe(true);
    // The button disappears when nothing is left to show. Focus moves to the log, so that the
    // keyboard doesn't lose its place.
    expect(document.activeElement).toBe(screen.getByRole("log"));
    await chat.ask("And now?");
    // How much is drawn has no influence on what is sent: the context holds the complete
    // conversation.
    expect(contextOfLastTurn()).toHaveLength(350);
  });

  test("a printed chat holds all of its messages, and none leaves the page when another one comes", async () => {
    const messages = Array.from({ length: 299 }, (_, at) => ({ role: "user", content: `Message ${at}.` }));
    await saveChatConversation({ conversationId: "printed", stored: {}, title: "Printed", messages });
    chat.open("?thread=printed");
    await screen.findByText("Message 298.");
    await chat.ask("And now?");
    // With the question and its answer there are 301 messages, and message 100 is the oldest one
    // drawn, so 201 of them are on the page. The number drawn is thus not fixed: of the 350 in the
    // test above it was 150.
    screen.getByText("Message 100.");
    expect(screen.queryByText("Message 99.")).toBeNull();
    // Browsers send this event before they lay out the print. `fireEvent` has the page redrawn by
    // the time it returns, so the oldest message can be looked up at once.
    fireEvent(window, new Event("beforeprint"));
    screen.getByText("Message 0.");
  });

  test("when the only key is refused, the page names its vendor until it answers again", async () => {
    chat.vendors.answerNext({ status: 401 });
    chat.open();
    await chat.ask("Question");
    screen.getByText("Could not use OpenAI due to API key authentication. Add or fix your key and retry.");
    // One alert for the whole problem, and not a second one for the failed turn itself.
    expect(screen.getAllByRole("alert")).toHaveLength(1);
    cleanup();
    chat.open();
    // No refusal is lined up for this turn, so the key works again, and the hint about it has to
    // go.
    await chat.ask("Again");
    await screen.findByText("Details");
    expect(screen.queryByText("Fix API key")).toBeNull();
  });

  test("a used-up limit is said once, in the vendor's words, and is not taken for a bad key", async () => {
    const message = "You have reached your specified API usage limits. You will regain access on 1 May.";
    const refused = { status: 400, body: { error: { message } } };
    // The refusal is lined up three times, so that further attempts on the same turn get the same
    // reply instead of an ordinary answer.
    chat.vendors.answerNext(refused, refused, refused);
    chat.open();
    await chat.ask("Question");
    // The status 400 says nothing about a limit, so the page must have recognised it from the
    // wording, which it passes on.
    screen.getByText(/^The quota at OpenAI is used up\. You have reached .* on 1 May\./);
    expect(screen.getAllByRole("alert")).toHaveLength(1);
  });

  test("when a free model that answers by default is used up, nobody who costs something is asked unasked", async () => {
    chat.addVendorKeys("openrouter");
    // Set on the account as the default, not picked in the chat. A default that fails would
    // otherwise be a case for the automatic fallback.
    const default_model = { vendor: "openrouter", model_id: "google/gemma-4-31b-it:free" };
    await chat.account.patch("/v1/account/choices", { default_model });
    const message = "Rate limit exceeded: free-models-per-day";
    chat.vendors.answerNext({ status: 429, body: { error: { message } } });
    chat.open();
    await chat.ask("Question");
    await screen.findByText(/free models go on tomorrow/);
    expect(screen.queryByText(/^The quota at/)).toBeNull();
    // The free model alone has been asked. The paid one that is on offer has to wait for the press
    // below.
    expect(chat.vendors.questions.map(({ vendor }) => vendor)).toEqual(["openrouter"]);
    await press(/^Ask GPT/);
    await screen.findByText("Details");
  });

  test("nor is anybody in Incognito, which takes no free model", async () => {
    chat.addVendorKeys("openrouter");
    const default_model = { vendor: "openrouter", model_id: "google/gemma-4-31b-it:free" };
    await chat.account.patch("/v1/account/choices", { default_model });
    chat.open();
    await choosePrivacy("Incognito");
    await chat.ask("Question");
    await waitFor(() => expect(chat.box().value).toBe("Question"));
    // No vendor has seen the question: the free default was passed over, and no paid model took
    // its place unasked. The text is back in the box.
    expect(chat.vendors.questions).toEqual([]);
  });

  test("whoever has no balance at a router is offered one of its free models, which goes on with the chat", async () => {
    // Leaves OpenRouter as the only vendor, so that the way out must be another model at the same
    // place.
    clearVendorKeys();
    chat.addVendorKeys("openrouter");
    const message = "Insufficient credits. This account never purchased credits.";
    chat.vendors.answerNext({ status: 402, body: { error: { message, code: 402 } } });
    chat.open();
    await chat.ask("Question");
    screen.getByText(/^The quota at OpenRouter is used up\. Insufficient credits/);
    // The pattern wants "(free)" at the end of the button's name, because a paid model there would
    // fail for the same reason.
    await press(/^Ask .*\(free\)$/);
    await screen.findByText("Details");
    // The next question doesn't fail first.
    await chat.ask("And then?");
    const isFree = chat.vendors.questions.map(({ model }) => model.endsWith(":free"));
    // First the paid model, then the free one at the press, then the free one again for the
    // follow-up. A second `false` would mean that the chat had gone back to the model without a
    // balance.
    expect(isFree).toEqual([false, true, true]);
  });

  test("a model that needs billing is not taken for a used-up balance", async () => {
    // The limit of 0 is what sets this apart from a quota that was used up: there was nothing to
    // use. It is lined up six times so that further attempts meet the same refusal.
    const refused = { status: 429, body: { error: { message: "Quota exceeded, limit: 0" } } };
    chat.vendors.answerNext(refused, refused, refused, refused, refused, refused);
    chat.open();
    await chat.ask("Question");
    screen.getByText(/OpenAI offers this model only with billing\./);
  });

  test("a private turn is still private when it is tried again after a change to smart", async () => {
    installEntityModel();
    // The refusal leaves a private turn that can be tried again after the mode has changed.
    chat.script(ORCHESTRATE, refusal(502, { message: "Not now." }));
    chat.open();
    await choosePrivacy("Private");
    await chat.ask("My name is John");
    await choosePrivacy("Smart");
    await press("Retry");
    await screen.findByText("Details");
    // The second turn is the retry. It keeps the mode in which the question was asked, not the one
    // now chosen.
    expect(chat.turns()[1]?.prefs_override?.privacy_sensitive).toBe(true);
    // All posted turns are searched, so the name must have been hidden in the first attempt and in
    // the retry. Nothing is stored either, as the retry did not turn the question into a smart
    // one.
    expect([JSON.stringify(chat.turns()).includes("John"), await chat.stored()]).toEqual([false, []]);
  });

  test.each(["Private", "Incognito"])(
    "a question that is tried again in %s mode is stored no more than its answer",
    async (mode) => {
      installEntityModel();
      chat.open();
      await chat.ask("First");
      await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
      // The question fails in the smart mode, in which it would be stored. The mode is changed
      // before the retry, so that the answer belongs to a private one.
      chat.script(ORCHESTRATE, refusal(502, { message: "Not now." }));
      await chat.ask("Embarrassing question");
      await choosePrivacy(mode);
      await press("Retry");
      // Two answers show their details: the first one and the retried one. Only then is there
      // something that could have been stored by mistake.
      await waitFor(() => expect(screen.getAllByText("Details")).toHaveLength(2));
      const id = await chat.thread();
      cleanup();
      chat.open(`?thread=${id}`);
      await screen.findByText("First");
      // "First" and its answer are all there is. A question stored without its private answer
      // would make three.
      expect(await chat.stored()).toHaveLength(2);
    },
  );

  test("a vendor's streamed complaint gives way to the error when no fallback answers", async () => {
    const complaint = { answer: "OpenAI: invalid key", usage: { output_tokens: 0 } };
    // The streamed complaint is followed by two plain replies with the same content, one for each
    // fallback attempt.
    chat.script(
      ORCHESTRATE,
      eventStream({ text: complaint.answer }, { done: true, ...complaint }),
      Response.json(complaint),
      Response.json(complaint),
    );
    chat.open();
    await chat.ask("Question");
    screen.getByText("Could not use OpenAI due to API key authentication. Add or fix your key and retry.");
    expect(screen.queryByText(complaint.answer)).toBeNull();
    // The first turn is cut off by `slice`. The fallbacks first let the service choose, without a
    // pin, and then try a single free model.
    expect(
      chat
        .turns()
        .map(({ mode, prompt_options }) => [mode, prompt_options.model_pin])
        .slice(1),
    ).toEqual([
      ["auto", null],
      ["single", "openrouter:openrouter/free"],
    ]);
  });

  test("another vendor's answer in the place of a streamed complaint is saved", async () => {
    const complaint = { answer: "OpenAI: invalid key", usage: { output_tokens: 0 } };
    const answer = { answer: "From another", vendor: "anthropic", usage: { output_tokens: 5 } };
    // Here the first fallback succeeds, so two replies are enough.
    chat.script(
      ORCHESTRATE,
      eventStream({ text: complaint.answer }, { done: true, ...complaint }),
      Response.json(answer),
    );
    chat.open();
    await chat.ask("Question");
    // The complaint had already been streamed to the page, but it is the later answer that is
    // stored, and the complaint leaves no trace in the chat.
    await waitFor(async () => expect(await chat.stored()).toEqual(["Question", "From another"]));
  });

  test("near the end of a budget, which marks all answers, one that speaks of billing stays and is paid once", async () => {
    const answer = "Your billing period ends in May.";
    // Looks like trouble in two ways, by the reason for the degrading and by the word "billing" in
    // the text. The nine output tokens show that a real answer was paid for.
    const limited = { degraded: true, degraded_reason: "budget_exceeded", usage: { output_tokens: 9 } };
    chat.script(ORCHESTRATE, eventStream({ text: answer }, { done: true, answer, ...limited }));
    chat.open();
    await chat.ask("Question");
    await waitFor(async () => expect(await chat.stored()).toEqual(["Question", answer]));
    // A second turn here would mean that a good answer had been taken for a complaint and bought
    // again.
    expect(chat.turns()).toHaveLength(1);
  });

  test("what was said elsewhere stays when a question is tried again on the page where it had failed", async () => {
    chat.vendors.answerNext({ status: 400 });
    chat.open();
    await chat.ask("First");
    const id = await chat.thread();
    const say = (id: string, role = "user") => ({ id, role, content: id });
    // Another device adds a pair to the same conversation while this page shows just its failed
    // question.
    await saveChatConversation({
      conversationId: id,
      messages: [say("Elsewhere"), say("There", "assistant")],
    });
    chat.vendors.answerNext("Now it works");
    await press("Retry");
    await waitFor(async () =>
      expect(await chat.stored()).toEqual(
        expect.arrayContaining(["Elsewhere", "There", "First", "Now it works"]),
      ),
    );
  });

  test("a stream without its last event is cut off, even when its text speaks of billing", async () => {
    // There is no `done` event at the end, as happens when a connection breaks. The text again
    // contains a word that could be mistaken for a complaint.
    chat.script(ORCHESTRATE, eventStream({ text: "Your billing period " }, { text: "ends" }));
    chat.open();
    await chat.ask("Question");
    screen.getByText("Your billing period ends");
    screen.getByRole("button", { name: "Retry" });
    // A cut-off answer is left for the user to retry, so no fallback was started.
    expect(chat.turns()).toHaveLength(1);
  });

  test("an answer that breaks off still says what went along with its question", async () => {
    await assertMemory(chat.account, "Ada's boat is called Zorblax.");
    chat.open();
    const notes = new File(["Twelve geese"], "notes.txt", { type: "text/plain" });
    await chat.user.upload(document.querySelector("[type=file]") as HTMLElement, notes);
    // The file goes along with this first question. The second has none of its own, so finding its
    // text there shows that the file was sent again.
    await chat.ask("What is this?");
    chat.vendors.answerNext({ text: "Half of it", ending: "break" });
    await chat.ask("Do geese fit into my boat Zorblax?");
    expect(chat.vendors.questions.at(-1)?.raw).toContain("Twelve geese");
    screen.getByText(/used 2 memories/);
    // The details come from what arrived before the break. Without them the page could claim that
    // the answer had been given without the file or the memory.
    expect(screen.queryByText(/^Answered without/)).toBeNull();
  });

  test("so does one that is stopped, with what was hidden", async () => {
    // Assigned for real when the stream is constructed, which runs `start` at once. The empty
    // function merely gives the variable a value and a type.
    let breakOff = () => {};
    const events = eventStream({ text: "Half of it" }, ["context_meta", { retrieved_count: 1 }]);
    // The events are turned into bytes first, because the stream below has to deliver them and
    // then stay open, which a finished response can't do.
    const told = new Uint8Array(await events.arrayBuffer());
    const body = new ReadableStream({
      start(stream) {
        stream.enqueue(told);
        // Ends the body with the error that a real `fetch` raises when it is aborted. The scripted
        // response isn't tied to the page's abort signal, so the test triggers it after the press.
        breakOff = () => stream.error(new DOMException("", "AbortError"));
      },
    });
    chat.script(ORCHESTRATE, new Response(body, { headers: events.headers }));
    chat.open();
    await chat.type("Write to mara@example.org");
    await chat.user.keyboard("{Enter}");
    await screen.findByText("Half of it");
    await press("Stop generating");
    breakOff();
    // The count of memories comes from the event in the stream, the hidden item from the address
    // in the question. Both are known although the last event is missing.
    await screen.findByText(/^used 1 memory · 1 item hidden/);
  });

  test("withdrawn text is neither shown nor stored", async () => {
    // The retraction counts from piece 1, so "Fine. " at 0 stays and "Not fine." goes. "More"
    // arrives after it and is dropped as well. The stored text is "Fine." with the note behind it.
    chat.script(
      ORCHESTRATE,
      eventStream(
        { text: "Fine. " },
        { text: "Not fine." },
        ["retract", { from_token: 1 }],
        { text: "More" },
        { done: true },
      ),
    );
    chat.open();
    await chat.ask("Question");
    await waitFor(async () =>
      expect(await chat.stored()).toEqual(["Question", "Fine.\n\n[Response stopped by policy]"]),
    );
  });

  test("whoever has answers verified agrees to no cost without reading that the check is extra", async () => {
    // The setting is read from local storage, so it has to be there before the page opens.
    localStorage.setItem("dw_verify_mode", "1");
    chat.script(ORCHESTRATE, Response.json({ type: "confirmation_required", estimated_cost_cents: 1 }));
    chat.open();
    await chat.ask("Question");
    await screen.findByText(/Verifying it with three other models costs extra/);
  });

  test("an expensive turn is posted again, unchanged, only after the user agrees in time", async () => {
    // Both questions name the same price, 125 cents, and differ in their token. The first token is
    // treated as expired, so the service asks a second time.
    const askFor = (confirm_token: string) =>
      Response.json({ type: "confirmation_required", estimated_cost_cents: 125, confirm_token });
    // The preparation has a price of its own, which the total at the end has to include.
    const reworded = { reformulated_prompt: "The question", usage: { cost_usd: 0.25 } };
    chat.script("/v1/primary/prepare", Response.json(reworded));
    chat.script(
      ORCHESTRATE,
      askFor("expired by then"),
      askFor("once"),
      Response.json({ answer: "Worth it", usage: { cost_usd: 1 } }),
    );
    chat.open();
    await chat.ask("Question");
    await press("Proceed ($1.25)");
    await waitFor(() => expect(chat.turns()).toHaveLength(2));
    await press("Proceed ($1.25)");
    await waitFor(async () => expect(await chat.stored()).toEqual(["Question", "Worth it"]));
    // The third turn equals the first but for the token, and that token is the newer one.
    // Rewording the question or rebuilding the turn on the way would show up here.
    expect(chat.turns()[2]).toEqual({ ...chat.turns()[0], confirm_token: "once" });
    // 0.25 for the preparation and 1 for the answer make 1.25. That this equals the estimate on
    // the button is a coincidence of the chosen numbers.
    await screen.findByText(/^\$1\.25/);
  });
});
