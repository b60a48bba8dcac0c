/**
 * For the test of private words: people with everything that asks a model. Ada has a computer, two projects, of which the
 * farm is active, and a team with Cleo. Ben has nothing to do with her.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, vi } from "vitest";
import type { KeyVendorId } from "#common/vendors.ts";
import type { Payload } from "#core/bridge/contract.ts";
import { createDeviceAgentsProvider } from "#core/runtime/deviceAgents.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import { type ReceivedQuestion, startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { type TestConversation, uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { startTelegram, TELEGRAM_TOKEN } from "#service/areas/settings/notifications/testing/telegram.ts";
import { createKeptKeys } from "#service/services/assistant/keptKeys.ts";
import { createAccountPeople } from "#service/services/people.ts";
import { createScheduler } from "#service/services/scheduler.ts";
import { type Reply, register, type TestAccount } from "#service/testing/testCloud.ts";
import { startComputer, startService } from "./computers.ts";

/** A model on this computer, and one of a vendor. */
export const HERE = { vendor: "ollama", modelId: "qwen3:8b" };
export const AWAY = { vendor: "openai", modelId: GPT };
type Model = typeof HERE;
/**
 * Gives "ollama:qwen3:8b" for `HERE`. The model's id may hold a colon itself, so only the first
 * colon divides vendor from model.
 */
export const pinOf = ({ vendor, modelId }: Model) => `${vendor}:${modelId}`;

const VENDORS: readonly KeyVendorId[] = ["openai", "anthropic", "google"];
/** Everybody has a key for it, and wants no word to go there. */
export const BLOCKED = "mistral";

/** What everybody asks. */
export const ABOUT = "Who looks after my old well?";
/**
 * The tool call as a model writes it: plain JSON text in place of an answer. `answer` sends it on
 * the first turn only, so an agent gets "Noted." once the result of the tool has been added.
 */
const LOOK_UP = JSON.stringify({ tool: "read_context_memory", input: { query: ABOUT } });

/** An agent looks into the memory before it answers. */
const answer = ({ turns, raw }: ReceivedQuestion) =>
  raw.includes("read_context_memory") && turns.length === 1 ? LOOK_UP : "Noted.";

/** The body of a reply that is no refusal. */
export async function take(sent: Promise<Reply>): Promise<Reply["body"]> {
  const { status, body, text } = await sent;
  // The reply's text serves as the message of the check, so a refusal in the middle of the setup
  // shows what the service said.
  expect(status, text).toBeLessThan(300);
  return body;
}

/**
 * `prompt_options` is named apart from the free fields because `ask` merges it with its own
 * options, whereas the other fields replace the defaults.
 */
type Turn = Record<string, unknown> & { readonly prompt_options?: object };
type Chat = Partial<TestConversation> & { readonly by?: TestAccount };
interface Lesson {
  readonly by?: TestAccount;
  readonly kind?: string;
  /** A word of the memory that it contradicts. */
  readonly against?: string;
}
export type PrivateScene = Awaited<ReturnType<typeof startPrivateScene>>;

/**
 * The vendors and Telegram start first because the service needs their origins. Cleanup runs in
 * reverse order, so they are still there while the computer and then the service stop.
 */
export async function startPrivateScene() {
  const vendors = await startTestVendors(answer);
  onTestFinished(vendors.stop);
  const telegram = await startTelegram();
  onTestFinished(telegram.stop);
  const cloud = startService({
    ...{ vendorOrigins: vendors.origins, telegramOrigin: telegram.origin },
    env: { CORVANE_TELEGRAM_TOKEN: TELEGRAM_TOKEN },
  });
  const computer = await startComputer(cloud);
  const { daemon, browser: ada, signIn, signOut } = computer;
  // The daemon answers by the same rule as the vendors, so an agent behaves alike whether its
  // model is here or away.
  daemon.answerWith(answer);
  // The local model is added on both sides, before the catalogue is listed below.
  for (const { localModels } of [vendors, daemon]) localModels.push({ name: HERE.modelId });
  // The blocked vendor is connected as well. Only the account's wish can then keep words from it,
  // not the lack of a key.
  for (const vendor of ["openai", BLOCKED] as const) await daemon.connect(vendor);
  await createModelCatalogProvider(daemon.client).list();

  const [ben, cleo] = [await register(cloud, "ben@example.org"), await register(cloud, "cleo@example.org")];
  for (const account of [ada, ben, cleo]) {
    // Each of the three people gets four keys, the blocked vendor's among them, for the same
    // reason as on the daemon.
    for (const vendor of [...VENDORS, BLOCKED] as const)
      cloud.use(createKeptKeys).keep(account.id, { vendor, credential: TEST_KEY });
    await take(account.post("/v1/account/preferences", { blocked_vendors: [BLOCKED] }));
  }
  // The project prefers the very vendor that the account blocks, so the two settings pull against
  // each other in every project made here.
  const addProject = async (title: string) =>
    (await take(ada.post("/v1/projects", { title, preferred_vendors: [BLOCKED] }))).project;
  const [farm, mill] = [await addProject("Farm"), await addProject("Mill")];
  await take(ada.post(`/v1/projects/${farm.id}/activate`));
  const { team } = await take(ada.post("/v1/people/CREATE_TEAM", { name: "PrivateScene" }));
  // Cleo joins directly through the service's own code, which spares the scene an invitation by
  // mail.
  cloud.use(createAccountPeople).members.add(team.id, cleo.id, "member");
  const { project: fair } = await take(ada.post(`/v1/teams/${team.id}/projects`, { name: "Fair" }));
  // Nobody has made a room: the team must have one from its creation, or taking the first one
  // apart would throw here.
  const [{ id: roomId }] = (await take(ada.get(`/v1/rooms/spaces/${team.id}/rooms`))).rooms;
  const { id: boardId } = await take(ada.post("/v1/whiteboards", { title: "Board" }));
  const { key: apiKey } = await take(ada.post("/v1/api-keys", { label: "Editor" }));

  const link = "/v1/account/notification-channels/telegram/link";
  const asking = { scopes: ["ask"], consent_version: "1" };
  // The route may need a while until it answers 200, so it is polled. The token then comes from
  // one more request, whose body is used at once.
  await expect.poll(async () => (await ada.post(link, asking)).status).toBe(200);
  await telegram.say(`/start ${(await ada.post(link, asking)).body.token}`);

  /** Somebody else uses the computer meanwhile. */
  async function lendComputer(account: TestAccount, use: () => unknown): Promise<void> {
    await signOut();
    await signIn(account);
    await daemon.syncAccount();
    await use();
    // What was done during the loan has to reach the service before the sign-out, since the
    // account leaves the computer after this pass.
    await daemon.syncAccount();
    await signOut();
    await signIn();
    await daemon.syncAccount();
  }
  // Ada signs in only now, after her settings, projects and team exist, so that the first pass can
  // already bring them to the daemon.
  await signIn();
  await daemon.syncAccount();

  /** All chats have rested, so memory reads them. */
  async function rest(): Promise<void> {
    // The service's clock is moved on instead of waiting, and the due jobs are run by hand. Other
    // people's chats rest as well, because the clock is shared.
    cloud.clock.now += 61_000;
    await cloud.use(createScheduler).runDue();
  }

  /** A turn of the web chat; Ada's is one in her active project. */
  function ask(by: TestAccount, { prompt_options, ...turn }: Turn, headers: Record<string, string> = {}) {
    // The given options come last, so a caller may name another project than the farm or pin a
    // model. For anyone but Ada the first spread is `false`, which adds nothing.
    const options = { ...(by === ada && { project_id: farm.id }), ...prompt_options };
    const chat = { prompt: ABOUT, mode: "single", session_id: randomUUID() };
    return by.send("POST", "/v1/orchestrate", { ...chat, ...turn, prompt_options: options }, headers);
  }

  /** A chat of the web app, as the page saves it. Answers its id. */
  async function chat(prompt: string, model: Model, given: Chat = {}): Promise<string> {
    // `answer` is renamed because it would hide the function of that name above. What remains in
    // `saved` is spread last into the upload, so it can replace the title or the whole record.
    const { by = ada, id = randomUUID(), answer: content = "Noted.", ...saved } = given;
    const messages = [
      { role: "user", content: prompt },
      { role: "assistant", content, vendor: model.vendor, model: pinOf(model) },
    ];
    await take(uploadConversation(by, { id, title: prompt, record: { messages }, ...saved }));
    return id;
  }

  /** One that was held here, and what memory has of it then: it is remembered, or waits for a decision. */
  async function teach(text: string, model: Model, { by = ada, kind = "fact", against }: Lesson = {}) {
    const fact = { text, quote: text, kind, topic: "home", confidence: 1, sensitive: false };
    // This answer serves the reading of chats for memory. The fact is reported only for a question
    // that contains the taught text, and other chats read in the same run yield "NONE".
    vendors.learn(({ raw }) => {
      // Finds the number under which the question lists the contradicted memory. In `"number": 3,
      // "text": "a deep well"}` the word "well" gives 3. `[^}]*` cannot cross a closing brace, so
      // the number and the word belong to the same entry. Without `against` or a match, `number`
      // stays undefined and no contradiction is added.
      const [, number] = (against && new RegExp(`number\\W+(\\d+)[^}]*${against}`).exec(raw)) || [];
      const contradiction = number && { known: Number(number), relation: "contradicts" };
      return raw.includes(text) ? JSON.stringify({ ...fact, ...contradiction }) : "NONE";
    });
    const id = randomUUID();
    // The turn and the saved chat share one id, so the service sees a single conversation. It must
    // be asked and saved before `rest`, which is when memory reads it.
    const turn = { prompt: text, session_id: id, turn_idx: 0, prompt_options: { model_pin: pinOf(model) } };
    await take(ask(by, turn));
    await chat(text, model, { by, id });
    await rest();
    // Set back, so that later rests learn nothing from other chats.
    vendors.learn(() => "NONE");
    const { learned, waiting } = await take(by.get(`/v1/tesk/memory/learned?conversation_id=${id}`));
    // Exactly one entry in both lists together: it was either learned or waits for a decision.
    // Just one of the two ids returned below is therefore set, and the other is undefined.
    expect([...learned, ...waiting]).toHaveLength(1);
    return { id, memoryId: learned[0]?.memory_id as string, reviewId: waiting[0]?.id as string };
  }

  // A new session for each call unless `turn` names one, as its fields are spread last and win
  // over the defaults.
  const askWindow = (turn: Partial<Payload<"chat.send">> = {}) =>
    createChatRuntimeProvider(daemon.client).send({
      ...{ sessionId: randomUUID(), prompt: ABOUT, messages: [], mode: "single" },
      ...{ contextEnabled: true, saveHistory: true, ...turn },
    });

  /** Its user allows whatever it wants to do. */
  async function runWindowAgent(goal: string, model?: Model): Promise<void> {
    const events: string[] = [];
    const agents = createDeviceAgentsProvider({
      client: daemon.client,
      onEvent: ({ name }) => void events.push(name),
    });
    const { runId } = await agents.deviceRun({ goal, egressCeiling: "cloud-ok", ...(model && { model }) });
    // Before the first event `at(-1)` is undefined, the check throws and `waitFor` tries again. It
    // ends on "agent.approval.required" or on "run.finished", since not every run needs leave.
    await vi.waitFor(() => expect(events.at(-1)).toMatch(/required|finished/));
    if (events.at(-1) === "agent.approval.required") await agents.deviceDecide({ runId, approve: true });
    // Approval is given once. A run that asked a second time would never reach this state, and the
    // wait would time out.
    await vi.waitFor(() => expect(events.at(-1)).toBe("run.finished"));
  }

  return {
    ...{ cloud, vendors, daemon, telegram, lendComputer },
    ...{ ada, ben, cleo, farm, mill, fair, team, roomId, boardId, apiKey },
    ...{ rest, ask, chat, teach, askWindow, runWindowAgent },
  };
}
