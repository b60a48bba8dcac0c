/** What is remembered for a project or a team goes along with the same questions in the window and in the web app. */

import { expect, onTestFinished, test } from "vitest";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { startTestVendors } from "#node/vendors/testing/testVendors.ts";
import { keysFor } from "#service/areas/chat/testing/chatScene.ts";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { remember } from "#service/areas/memory/testing/memories.ts";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { createSensitiveChats } from "#service/services/recall/sensitiveChats.ts";
import { startComputer, startSignedIn } from "./testing/computers.ts";

// Every memory names a different Kim, so the names found in a question tell exactly which memories
// went along.
test("each project gets its own memories and those of its team, whichever client asks", async () => {
  const vendors = await startTestVendors();
  onTestFinished(vendors.stop);
  // The web chat's questions go to these vendors, while the daemon records its own. Each question
  // can so be checked on both sides.
  const { daemon, browser } = await startSignedIn({ vendorOrigins: vendors.origins });
  await daemon.connect();
  const { team } = (await browser.post("/v1/teams", { name: "Crew" })).body;
  await browser.post("/v1/projects", { title: "House" });
  await browser.post(`/v1/teams/${team.id}/projects`, { name: "Shop" });
  await browser.post(`/v1/teams/${team.id}/memory`, { content: "The dentist of our crew is Kim Crew." });
  await remember(browser, "My dentist is Kim Own.");
  const { projects } = (await browser.get("/v1/projects")).body;
  // Covers the user's own project and the team's alike, each with a memory that is tied to its
  // scope id and not to its title.
  for (const { title, memory_scope_id: scope_id } of projects)
    await remember(browser, `The dentist for the ${title} is Kim ${title}.`, {
      scope_type: "project",
      scope_id,
    });

  const window = createProjectWorkspaceProvider(daemon.client);
  const chat = createChatRuntimeProvider(daemon.client);
  const [prompt, mode] = ["Who is my dentist?", "single"] as const;
  // Reduces a system text to its distinct names in order, for example "Kim Own, Kim House, Kim
  // Own" to Kim House and Kim Own. No match gives an empty list.
  const listKnown = (system = "") => [...new Set(system.match(/Kim \w+/g))].sort();
  async function ask(title: string) {
    const { id } = projects.find((project: { title: string }) => project.title === title);
    await window.list();
    // The window takes the project from what was activated before, whereas the web app sends it
    // with the question.
    await window.activate({ id });
    const options = { project_id: id };
    await browser.post("/v1/orchestrate", {
      ...{ prompt, mode, endpoints: keysFor("openai"), prompt_options: options },
    });
    // The same chat is used for both projects, so the second question also shows that nothing of
    // House is carried over to Shop.
    const sessionId = "0b6ff4a5-3c0d-4d8e-9a55-0a1f3f1f7a10";
    await chat.send({ prompt, mode, sessionId, messages: [], contextEnabled: true, saveHistory: true });
    return [vendors, daemon].map(({ questions }) => listKnown(questions.at(-1)?.system));
  }
  // Kim Own is known everywhere. Kim Crew belongs to the team and may appear only in the team's
  // project, Shop.
  const [house, shop] = [
    ["Kim House", "Kim Own"],
    ["Kim Crew", "Kim Own", "Kim Shop"],
  ];
  expect(await ask("House")).toEqual([house, house]);
  expect(await ask("Shop")).toEqual([shop, shop]);
});

test("what the account knows as a delicate chat goes along with no other question of the window", async () => {
  const { cloud, daemon, browser } = await startSignedIn();
  await daemon.connect();
  const said = "Sam from my crew is allergic to penicillin. What do doctors give instead?";
  await uploadConversation(browser, { id: "crew", question: said });
  await daemon.syncAccount();
  const chat = createChatRuntimeProvider(daemon.client);
  const [prompt, mode] = ["Which snacks does my crew like?", "single"] as const;
  const sessionId = "0b6ff4a5-3c0d-4d8e-9a55-0a1f3f1f7a11";
  async function listSent() {
    // The history isn't saved, so the first question can't itself become a source for the second.
    await chat.send({ prompt, mode, sessionId, messages: [], contextEnabled: true, saveHistory: false });
    return daemon.questions.at(-1)?.raw.match(/penicillin/g) ?? [];
  }
  // Without this check the last one would prove little: it shows that the chat does go along as
  // long as it isn't marked.
  expect(await listSent()).not.toEqual([]);
  // Marked in the service directly, with no sync afterwards. The window's very next question must
  // already leave the chat out.
  cloud.use(createSensitiveChats).mark(browser.id, "crew");
  expect(await listSent()).toEqual([]);
});

test("what an answer in the window was given goes along with the follow-up, and with no other chat's", async () => {
  const { daemon, browser } = await startSignedIn();
  await daemon.connect();
  await remember(browser, "My dentist is Kim Own.");
  const chat = createChatRuntimeProvider(daemon.client);
  async function ask(prompt: string, chatNumber: number) {
    // The two digits complete the last group of the id, so the same number continues a chat and
    // another number begins a new one.
    const sessionId = `0b6ff4a5-3c0d-4d8e-9a55-0a1f3f1f7a${chatNumber}`;
    const mode = "single";
    await chat.send({ prompt, mode, sessionId, messages: [], contextEnabled: true, saveHistory: true });
    return daemon.questions.at(-1)?.system;
  }
  expect(await ask("Who is my dentist?", 12)).toContain("Kim Own");
  expect(await ask("Write it again, shorter.", 12)).toContain("Kim Own");
  // The same words in chat 13 bring no memory. What chat 12 got must therefore come from its
  // earlier answer, not from the wording of the follow-up.
  expect(await ask("Write it again, shorter.", 13)).not.toContain("Kim Own");
});

test("a chat that goes on at another computer keeps the memories that its answers were given", async () => {
  const { cloud, daemon, browser } = await startSignedIn();
  await remember(browser, "My dentist is Kim Own.");
  // A second computer for the same browser, and so for the same account.
  const laptop = await startComputer(cloud, browser);
  await laptop.signIn();
  async function ask(computer: typeof daemon, prompt: string) {
    // The sync before the question fetches the chat so far, and the one after it sends the new
    // turn up. Without either, the laptop would not know what the first computer's answer was
    // given.
    await computer.syncAccount();
    await computer.connect();
    const chat = createChatRuntimeProvider(computer.client);
    const [sessionId, mode] = ["0b6ff4a5-3c0d-4d8e-9a55-0a1f3f1f7a14", "single"] as const;
    await chat.send({ prompt, mode, sessionId, messages: [], contextEnabled: true, saveHistory: true });
    const system = computer.questions.at(-1)?.system;
    await computer.syncAccount();
    return system;
  }
  expect(await ask(daemon, "Who is my dentist?")).toContain("Kim Own");
  expect(await ask(laptop.daemon, "Write it again, shorter.")).toContain("Kim Own");
});

test("what only a model on this computer was told, such a model knows in the window too, and no vendor", async () => {
  const { cloud, daemon, browser } = await startSignedIn();
  await daemon.connect();
  daemon.localModels.push({ name: "qwen3:8b" });
  const content = "My dentist is Kim Own.";
  // The answer names a local model as its source, which marks the chat as one that no vendor has
  // seen.
  const messages = [
    { role: "user", content: "How many geese?" },
    { role: "assistant", content: "Twelve.", vendor: "ollama", model: "ollama:qwen3:8b" },
  ];
  await uploadConversation(browser, { id: "here", record: { messages } });
  // The source id ties the memory to that chat, and through it to the model that answered there.
  cloud.use(createAssertions).remember(browser.id, {
    ...{ origin: "conversation", content, tool: "dw-web", sourceId: "here" },
    finding: { quote: content, kind: "fact", names: [], topics: [], confidence: 1 },
  });
  const chat = createChatRuntimeProvider(daemon.client);
  async function ask(chatNumber: number, from: { answeredHere?: string } = {}) {
    const sessionId = `0b6ff4a5-3c0d-4d8e-9a55-0a1f3f1f7a${chatNumber}`;
    const [prompt, mode] = ["Who is my dentist?", "single"] as const;
    const turn = { prompt, mode, sessionId, messages: [], contextEnabled: true, saveHistory: true };
    // The field answeredHere is present only if the caller gave it; without it the question goes
    // to a vendor.
    await chat.send({ ...turn, ...from });
    return daemon.questions.at(-1);
  }
  expect(await ask(15, { answeredHere: "qwen3:8b" })).toMatchObject({
    vendor: "ollama",
    system: expect.stringContaining("Kim Own"),
  });
  // Asked in a chat of its own, so that the vendor's question is no follow-up to the one that the
  // local model answered.
  expect(await ask(16)).toMatchObject({ vendor: "openai", system: expect.not.stringContaining("Kim Own") });
});

test("the window's open chat hears that a memory which its answers were given was deleted", async () => {
  const { daemon, browser } = await startSignedIn();
  await daemon.connect();
  const id = await remember(browser, "My dentist is Kim Own.");
  const chat = createChatRuntimeProvider(daemon.client);
  async function ask(prompt: string) {
    // The id is the same for both questions, because the notice concerns a chat whose earlier
    // answer had used the memory.
    const [sessionId, mode] = ["0b6ff4a5-3c0d-4d8e-9a55-0a1f3f1f7a17", "single"] as const;
    await chat.send({ prompt, mode, sessionId, messages: [], contextEnabled: true, saveHistory: true });
    return daemon.questions.at(-1)?.system;
  }
  // The notice must be missing before the deletion, or finding it afterwards would mean nothing.
  expect(await ask("Who is my dentist?")).not.toContain("has deleted a memory");
  await browser.delete(`/v1/tesk/memory/${id}`, { rationale: "User deleted this memory" });
  // No sync is asked for between the deletion on the web and this question, so the window has to
  // hear of it by the time it asks.
  expect(await ask("Write it again, shorter.")).toContain("has deleted a memory");
});
