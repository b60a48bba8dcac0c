/*
 * Drives the whole chat page against a test service and vendors with prepared answers, and follows
 * a question from the message box to the vendor and into storage. A test first arranges the
 * account, the stores and the browser's storage and then calls `chat.open`, because the page takes
 * these up as it opens. Afterwards it compares the screen with the requests that were recorded and
 * the messages that were stored. Saving may end later than the answer appears, so stored messages
 * and uploads are awaited. To imitate a reload, a test unmounts the page with `cleanup` and opens
 * the thread by its id.
 */
import { cleanup, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { beforeEach, describe, expect, test } from "vitest";
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml } from "#common/dwp/ruleYaml.ts";
import { installEntityModel } from "#tests/entityWorker.ts";
import { continueModelInNewChats } from "../../lib/chat/conversationSettings.ts";
import { writePromptPrefs } from "../../lib/preferences/promptPrefs.ts";
import { personaStore } from "../../lib/stores/personas.ts";
import { projectsStore } from "../../lib/stores/projects.ts";
import { beginChatWith } from "./controller/beginChatWith.ts";
import { eventStream } from "./testing/chatPage.tsx";
import {
  chat,
  choosePrivacy,
  contextOfLastTurn,
  openBeforeEach,
  press,
  refusal,
  showAllControls,
} from "./testing/chatSteps.ts";

const ORCHESTRATE = "/v1/orchestrate";

// Stands outside the blocks, because Vitest runs outer hooks before those of a `describe`, and the
// one below already uses `chat`.
openBeforeEach();

describe("the review of personal data", () => {
  const PROMPT = "Write to mara@example.org";

  // Leaves each test of this block with the dialog open: the question has been asked, but waits
  // for a decision and hasn't gone out.
  beforeEach(async () => {
    await chat.account.post("/v1/account/preferences", { pseudonymizer_mode: "balanced" });
    chat.open();
    await chat.ask(PROMPT);
    await screen.findByRole("dialog", { name: "Review what will be sent" });
  });

  test("Send redacted hides it from the vendor", async () => {
    // Begins to listen before the click; afterwards the question might already have passed.
    const asked = chat.vendors.nextQuestion();
    await press("Send redacted");
    expect((await asked).raw).not.toContain("mara@");
    // The redaction is for the vendor alone: the stored question keeps its original wording.
    await waitFor(async () => expect(await chat.stored()).toEqual([PROMPT, expect.any(String)]));
  });

  test("a rule blocks a phrase of which the page has hidden a part", async () => {
    // The phrase reaches into the part that gets hidden, so comparing it with the redacted prompt
    // alone would miss it.
    const yaml = generateRuleYaml(
      "No letters",
      [createBlock("prompt_phrase", { phrases: "write to mara" })],
      [],
      [createBlock("block", { message: "No letters to her." })],
    );
    expect((await chat.account.post("/v1/dwp/import", { yaml })).status).toBe(200);
    await press("Send redacted");
    await screen.findByText(/No letters to her/);
    // The block has to come before the vendor is asked at all, even with the redacted text.
    expect(chat.vendors.questions).toEqual([]);
  });

  test("Send as written asks again, and then sends every letter", async () => {
    const asked = chat.vendors.nextQuestion();
    await press("Send as written");
    // Searches within the second dialog, since its button has the same name as the one that opened
    // it.
    const confirmation = within(await screen.findByRole("dialog", { name: "Send without redaction?" }));
    // The first click only asks for confirmation, so no turn may have left yet.
    expect(chat.turns()).toEqual([]);
    await chat.user.click(confirmation.getByRole("button", { name: "Send as written" }));
    expect((await asked).turns.at(-1)?.content).toBe(PROMPT);
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
  });

  test("once its answer is given it is gone, so that nobody takes a question back that leaves", async () => {
    await press("Send redacted");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    await chat.ask(PROMPT);
    const path = `/v1/sync/conversation/${await chat.thread()}`;
    // Neither read of the stored thread ever settles, which holds up whatever waits for them. The
    // dialog has to close nevertheless.
    for (const slow of [path, `${path}/revision`]) chat.script(slow, new Promise(() => {}));
    await press("Send redacted");
    await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  });

  test("Edit prompt gives the text back, and what was held back is neither context nor history", async () => {
    await press("Edit prompt");
    expect(chat.box().value).toBe(PROMPT);
    await chat.user.clear(chat.box());
    chat.vendors.answerNext("Gladly");
    await chat.ask("Write to her");
    // An empty context shows that the question taken back didn't become history, although it had
    // been submitted once.
    expect(contextOfLastTurn()).toEqual([]);
    await waitFor(async () => expect(await chat.stored()).toEqual(["Write to her", "Gladly"]));
  });
});

test("in private mode, a rule for a phrase learns no longer word of those that the page has hidden", async () => {
  installEntityModel();
  // The phrase "mar" is only the beginning of the hidden word "mara". The question still goes
  // through, and the check at the end makes sure that the rest of the word wasn't given away.
  const yaml = generateRuleYaml(
    "No sea",
    [createBlock("prompt_phrase", { phrases: "mar" })],
    [],
    [createBlock("block", { message: "Not here." })],
  );
  expect((await chat.account.post("/v1/dwp/import", { yaml })).status).toBe(200);
  chat.open();
  await choosePrivacy("Private");
  await chat.ask("Write to mara@example.org");
  await waitFor(() => expect(chat.vendors.questions).toHaveLength(1));
  // Looks at what the page sent to the service, and not only at what reached the vendor: in this
  // mode the word must not get even that far.
  expect(JSON.stringify(chat.turns())).not.toContain("mara");
});

describe("commands", () => {
  test("/ai previews a command and executes nothing; alone or in a private mode it sends nothing", async () => {
    chat.open();
    await chat.ask("/ai");
    screen.getByText("Add a request after /ai.");
    chat.vendors.answerNext('{"vendor": "anthropic"}');
    // The leading space carries on the "/ai" that the refused attempt left in the box.
    await chat.ask(" let the cautious one answer");
    await screen.findByText(/^Command preview: settings\.update/);

    await choosePrivacy("Incognito");
    await chat.ask("/ai switch to gemini");
    screen.getByText("/ai works in Smart mode only.");
    // Both requests to resolve come from the one command in the middle, since "/ai" alone and the
    // one in Incognito send none. Nothing is executed, as a preview carries nothing out.
    expect([chat.sent("/v1/commands/resolve").length, chat.sent("/v1/commands/execute")]).toEqual([2, []]);
  });

  test("what a command has set on another device presets the next turn", async () => {
    const args = { vendor: "openai", model: "gpt-6-luna", strategy: "ensemble" };
    // Goes straight to the service, as a command from another device would, and before the page
    // opens, so the page can know of it only from the account.
    await chat.account.post("/v1/commands/execute", {
      protocolVersion: 1,
      commandId: "settings.update",
      confirmed: true,
      args,
    });
    chat.open();
    await screen.findByText(/^Draft and polish:/);
    await screen.findByRole("button", { name: /^Model: GPT-6 Luna/i });
  });

  test("a model selected on the desktop answers every turn, also where this browser had pinned another", async () => {
    // The pin is marked as explicit, so the test shows that the account's choice wins even over a
    // deliberate one in this browser.
    writePromptPrefs({ modelPin: "openai:gpt-6.1-sol", modelPinExplicit: true });
    const default_model = { vendor: "openai", model_id: "gpt-6-luna" };
    await chat.account.patch("/v1/account/choices", { default_model });
    chat.open();
    await chat.ask("First");
    await chat.ask("Second");
    // Two turns are compared because the choice has to hold beyond the first.
    expect(chat.vendors.questions.map(({ model }) => model)).toEqual(["gpt-6-luna", "gpt-6-luna"]);
  });

  test("a default model that was removed in the settings no longer answers in the browser that had pinned it", async () => {
    // The account has no default model here, as after its removal, and only the browser's pin is
    // left. The answer must come from another model than the pinned one.
    writePromptPrefs({ modelPin: "openai:gpt-6-luna", modelPinExplicit: true });
    chat.open();
    await chat.ask("First");
    expect(chat.vendors.questions.map(({ model }) => model)).toEqual(["gpt-6.1-sol"]);
  });

  test("the palette's strategy and a model handed over by another page hold for the next turns", async () => {
    sessionStorage.setItem("dw_continue_model", "openai:gpt-6-luna");
    chat.open();
    // The palette reaches the page through an event on the window, so it can be sent only once the
    // page is open and listening.
    fireEvent(window, new CustomEvent("dw:set-strategy", { detail: { strategy: "multi-perspective" } }));
    screen.getByText(/^Best of several:/);
    await chat.ask("First");
    await chat.ask("Second");
    // The strategy "multi-perspective" travels as the mode "council", and both turns have to carry
    // it.
    expect(chat.turns().map(({ mode }) => mode)).toEqual(["council", "council"]);
    // A council asks several models, so the one handed over need only be among them.
    expect(chat.vendors.questions.map(({ model }) => model)).toContain("gpt-6-luna");
  });
});

describe("the advanced composer", () => {
  test("a source of the last answer can be excluded, and raw mode leaves the prompt unprepared", async () => {
    // Two sources are listed, but only the first has an id by which it could be excluded. That is
    // why the button speaks of 1 source.
    const context_meta = {
      sources: [{ canonical_memory_id: "m1", title: "Joists" }, { title: "Without an id" }],
    };
    // 1200 + 34 = 1234 tokens in all, shown as 1.2k, while the 34 are written out.
    const usage = { input_tokens: 1200, output_tokens: 34, cost_usd: 0.004 };
    chat.script(ORCHESTRATE, eventStream({ text: "One" }, { done: true, context_meta, usage }));
    showAllControls();
    chat.open();
    await chat.ask("First");
    await press("1 source used last turn");
    screen.getByText(/^Actual: 1\.2k tokens \(1\.2k in \/ 34 out\)/);
    await press("Exclude Joists");
    await press("Raw mode off", "switch");
    await chat.ask("Second");
    expect(chat.turns()[1]?.prompt_options).toMatchObject({
      excluded_source_ids: ["m1"],
      inject_context: false,
      context_strategy: "off",
    });
    // One preparation for two turns: the first question had its own, and the second went out raw.
    expect(chat.sent("/v1/primary/prepare")).toHaveLength(1);
  });

  test("no memory goes along in the private modes, and the line below the message says so", async () => {
    showAllControls();
    chat.open();
    await screen.findByText(/^Smart privacy · Memory on/);
    await choosePrivacy("Incognito");
    await screen.findByText(/^Incognito · Memory off/);
  });

  test.each(["deleted", "left for another one"])(
    "a question goes out in the right project when its own was %s on another device",
    async (change) => {
      const farm = (await chat.account.post("/v1/projects", { title: "Farm" })).body.project.id;
      const house = (await chat.account.post("/v1/projects", { title: "House" })).body.project.id;
      // Brings Farm into the page's store as the active project. The change further down is made
      // past this store.
      await projectsStore.getState().load();
      expect(projectsStore.getState().activeProject?.title).toBe("Farm");
      chat.open();
      // The part in double brackets tells the test vendor what to answer.
      await chat.ask("First [[say: One.]]");
      // Made directly at the service, so the page still believes in Farm when the second question
      // is asked and has to find out for itself.
      if (change === "deleted") await chat.account.delete(`/v1/projects/${farm}`);
      else await chat.account.post(`/v1/projects/${house}/activate`);
      await chat.ask("Second [[say: Two.]]");
      await screen.findByText("Two.");
      expect(chat.sent(ORCHESTRATE).at(-1)).toMatchObject({ prompt_options: { project_id: house } });
      expect(chat.sent("/v1/primary/prepare").at(-1)).toMatchObject({ project_id: house });
      expect(projectsStore.getState().activeProject?.title).toBe("House");
    },
  );

  test("a rewritten answer outlasts a reload, and its chat stays in its project while another one is active", async () => {
    const { body } = await chat.account.post("/v1/projects", { title: "Farm" });
    const house = await chat.account.post("/v1/projects", { title: "House" });
    await projectsStore.getState().load();
    chat.open();
    // The emoji takes two UTF-16 units, the 100th and the 101st, so a title cut after 100 units
    // would end in half a character. The expected title therefore stops at the 99 letters.
    await chat.ask(`${"a".repeat(99)}🪿 [[say: Long.]]`);
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    // From here on the active project differs from the one the chat belongs to, and the uploads
    // must go on naming Farm.
    await projectsStore.getState().activate(house.body.project.id);
    await press(/^Rewrite/);
    await press("Shorter");
    await screen.findByText(/out · est\./);
    chat.vendors.answerNext("- Brief.");
    await press("Rewrite");
    // The answer began with a hyphen, so finding it in a list item shows that a rewrite is
    // rendered as Markdown, too.
    expect((await screen.findByText("Brief.")).closest("li")).not.toBeNull();
    // One upload for the answer and one for its rewrite; both are compared, so neither may move
    // the chat.
    await waitFor(() => expect(chat.sent("/v1/sync/upload")).toHaveLength(2));
    for (const upload of chat.sent("/v1/sync/upload"))
      expect(upload).toMatchObject({ teskProjectId: body.project.id, title: "a".repeat(99) });
    const id = await chat.thread();
    cleanup();
    chat.open(`?thread=${id}`);
    await screen.findByText("Brief.");
  });

  test("a second rewrite goes on from the first one", async () => {
    chat.open();
    await chat.ask("Answer my customer. [[say: A long and chatty letter.]]");
    for (const [wish, text] of [
      ["Shorter", "A brief letter."],
      ["More professional", "A brief and polite letter."],
    ] as const) {
      await press(/^Rewrite/);
      await press(wish);
      await screen.findByText(/out · est\./);
      chat.vendors.answerNext(text);
      await press("Rewrite");
      await screen.findByText(text);
    }
    // The array must match in length as well, so the second rewrite sends one turn, with the first
    // rewrite in it and not the original letter.
    expect(chat.vendors.questions.at(-1)?.turns).toMatchObject([{ content: "A brief letter." }]);
  });

  test("a chat stays in its project when the projects could not be loaded", async () => {
    const { body } = await chat.account.post("/v1/projects", { title: "Farm" });
    await projectsStore.getState().load();
    chat.open();
    await chat.ask("How many geese?");
    await waitFor(() => expect(chat.sent("/v1/sync/upload")).toHaveLength(1));
    // Puts the store in the state that a failed load leaves: no project is known to be active,
    // though the chat belongs to one.
    projectsStore.setState({ activeProject: null });
    await chat.ask("And ducks?");
    await waitFor(() => expect(chat.sent("/v1/sync/upload")).toHaveLength(2));
    for (const upload of chat.sent("/v1/sync/upload"))
      expect(upload).toMatchObject({ teskProjectId: body.project.id });
  });

  test("a chat stays in its project when one of its answers is chosen after a reload", async () => {
    await chat.account.post("/v1/projects", { title: "Farm" });
    const house = await chat.account.post("/v1/projects", { title: "House" });
    await projectsStore.getState().load();
    // Comparing gives several answers to one question, so there is one to choose after the reload.
    localStorage.setItem("dw_chat_mode", "compare");
    chat.open();
    await chat.ask("How many geese?");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const id = await chat.thread();
    await projectsStore.getState().activate(house.body.project.id);
    cleanup();
    chat.open(`?thread=${id}`);
    const [choice] = await screen.findAllByRole("button", { name: "Continue with this model" });
    await chat.user.click(choice as HTMLElement);
    await waitFor(() => expect(chat.sent("/v1/sync/upload")).toHaveLength(2));
    // Searches House alone, the project that was active at the choice. An empty result shows that
    // the chat didn't move there.
    const { body } = await chat.account.get(`/v1/sync/search?tesk_project_id=${house.body.project.id}`);
    expect(body.hits).toEqual([]);
  });

  test("a chat that begins with one model's answer stays with that model, also once it is opened again", async () => {
    chat.open();
    await chat.ask("Hello");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    cleanup();
    const model = "openai:gpt-6-luna";
    // Done while no page is rendered, as these two calls can come from outside the chat.
    continueModelInNewChats(model);
    const id = beginChatWith("Oak or pine?", { model, ok: true, text: "Oak." });
    // One upload belongs to the chat that began with "Hello", the other to the one begun here.
    await waitFor(() => expect(chat.sent("/v1/sync/upload")).toHaveLength(2));
    // The second visit shows that the first hasn't used up the model that was handed over.
    for (let visits = 0; visits < 2; visits++) {
      chat.open(`?thread=${id}`);
      await screen.findByText("Oak.");
      await screen.findByRole("button", { name: "Model: GPT-6 Luna" });
      cleanup();
    }
  });

  test("an address that names an answer by its place opens that answer's trace", async () => {
    chat.open();
    await chat.ask("Hello");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const id = await chat.thread();
    cleanup();
    // Places are counted from zero, so this names the only answer in the chat.
    chat.open(`?thread=${id}&trace=0`);
    await waitFor(() => expect(localStorage.getItem("dw_rightrail_open")).toBe("1"));
  });

  test("an earlier chat says that its next question takes it to another project, and can stay in its own", async () => {
    const farm = (await chat.account.post("/v1/projects", { title: "Farm" })).body.project.id;
    const house = (await chat.account.post("/v1/projects", { title: "House" })).body.project.id;
    await projectsStore.getState().load();
    chat.open();
    await chat.ask("How many geese?");
    await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
    const id = await chat.thread();
    // Activated only after the chat was stored in Farm, so that the two differ when it is opened
    // again.
    await projectsStore.getState().activate(house);
    cleanup();
    chat.open(`?thread=${id}`);
    await screen.findByText(/Your next question takes it to “House”/);
    await press("Stay in “Farm”");
    await chat.ask("And ducks?");
    expect(chat.sent(ORCHESTRATE).at(-1)).toMatchObject({ prompt_options: { project_id: farm } });
    // Of a client who is gone, nothing comes among another one's chats unsaid.
    await projectsStore.getState().remove(farm);
    // With Farm gone, the earlier choice to stay there no longer holds, and the question would go
    // to the active project.
    await screen.findByText("Your next question takes this chat to “House”, which is active.");
  });

  test("the estimate counts the instructions of the project that is being worked in", async () => {
    // The sentence has 17 characters with its space, so 200 of them make 3,400. At about four
    // characters to a token that is 850, which the pattern below allows for along with the short
    // question.
    await chat.account.post("/v1/projects", {
      title: "Farm",
      system_prompt: "Count in dozens. ".repeat(200),
    });
    await projectsStore.getState().load();
    showAllControls();
    // The address fills the message box without sending anything, and that is enough for an
    // estimate.
    chat.open("?q=How%20many");
    await screen.findByText(/\b85\d tokens/);
  });

  test("the estimate counts what a web search reads", async () => {
    localStorage.setItem("dw_prompt_prefs", '{"webSearch":true}');
    showAllControls();
    chat.open("?q=How%20many");
    // Two words alone come to a few tokens, so a figure above ten thousand can only include what
    // the search reads.
    await screen.findByText(/Expected: ~10\.\dk tokens/);
  });

  test("web search that was left on shows in the simple composer, and is turned off there, for Retry too", async () => {
    localStorage.setItem("dw_prompt_prefs", '{"webSearch":true}');
    chat.open();
    await screen.findByText("Web search is on.");
    // The vendor refuses the first attempt, so that there is a turn to retry.
    chat.vendors.answerNext({ status: 400 });
    await chat.ask("How many geese?");
    await press("Turn off");
    expect(screen.queryByText("Web search is on.")).toBeNull();
    await press("Retry");
    // The retry has to follow the switch as it stands now, and not repeat the setting of the turn
    // that failed.
    await waitFor(() =>
      expect(chat.turns().map(({ prompt_options }) => prompt_options.web_search)).toEqual([true, false]),
    );
  });

  test("three answers have one expected price, and an empty message box has none", async () => {
    localStorage.setItem("dw_chat_mode", "compare");
    showAllControls();
    chat.open("?q=Which%20one");
    const meter = await screen.findByLabelText(/^Live token and price usage meter/);
    // Reads the amounts around the meter anew at each call, in the order in which they are shown.
    const listPrices = () => meter.parentElement?.textContent?.match(/\$[\d.]+/g);
    const spent = "$0.0000";
    await waitFor(() => expect(listPrices()).toHaveLength(3));
    const [price] = listPrices() ?? [];
    // The expected price stands in two places and has to be the same in both, not a range. The
    // last amount is what has been spent so far.
    expect(listPrices()).toEqual([price, price, spent]);
    await chat.user.clear(chat.box());
    expect(listPrices()).toEqual([spent]);
  });

  test("Ctrl with a digit switches the profile, and a failed switch says so and can be tried again", async () => {
    const personas = [
      { id: "mine", name: "Editor" },
      { id: "corvane-default", name: "Corvane", is_system: true, is_default: true },
    ];
    chat.script("/v1/corvane/personas", Response.json({ personas }), Response.json({ personas }));
    // The replies are used in turn: the first activation fails, and the one after Retry succeeds.
    chat.script(
      "/v1/corvane/personas/mine/activate",
      refusal(500, { message: "Network trouble" }),
      Response.json({}),
    );
    showAllControls();
    chat.open();
    await press("Controls");
    await press(/^Active persona/);
    await waitFor(() => expect(personaStore.getState().activeId).toBe("corvane-default"));
    // `fireEvent` returns false when a handler has prevented the default. With two personas,
    // Ctrl+3 finds none and is left to the browser, while Ctrl+2 is taken. It means Editor, so the
    // default persona counts as the first although the reply lists it second.
    expect(fireEvent.keyDown(window, { key: "3", ctrlKey: true })).toBe(true);
    await screen.findByText("Editor");
    expect(fireEvent.keyDown(window, { key: "2", ctrlKey: true })).toBe(false);
    await press("Retry");
    await screen.findByText("Editor · Hey, what are we working on?");
  });

  test("a persona that was chosen elsewhere is named in an open chat, which can switch it off", async () => {
    // Loads the personas before the change, so the store still has the default one as active when
    // another is chosen at the service.
    await personaStore.getState().hydrate();
    chat.open();
    await chat.ask("Hello");
    const pirate = { name: "Pirate", description: "Say arr." };
    const { id } = (await chat.account.post("/v1/corvane/personas", pirate)).body;
    await chat.account.post(`/v1/corvane/personas/${id}/activate`);
    // The question is typed but not sent: the persona has to be named before it can answer.
    await chat.type("And you?");
    await press("Switch it off");
    // Asks the account and not the page's store, since switching it off has to hold on other
    // devices as well.
    await waitFor(async () =>
      expect((await chat.account.get("/v1/corvane/personas")).body.active_id).toBe("corvane-default"),
    );
  });
});
