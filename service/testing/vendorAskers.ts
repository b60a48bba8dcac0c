/**
 * For tests: everything of the service that asks a vendor, with what must stand before it can. `spends.test.ts` lets all of
 * them ask in each situation.
 */
import { DUZADODUDUV_STRATEGY_ID } from "#common/chat/research.ts";
import { BLANK_STRATEGY, buildStrategyYaml, createNode } from "#common/dwp/strategyYaml.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { approve, submitPrompt } from "../areas/catalogue/marketplace/testing/submissions.ts";
import { uploadConversation } from "../areas/history/testing/conversations.ts";
import type { startTelegram } from "../areas/settings/notifications/testing/telegram.ts";
import { WORK } from "../areas/work/testing/workScene.ts";
import { createScheduler } from "../services/scheduler.ts";
import { type TestAccount, type TestCloud, WEB } from "./testCloud.ts";

/**
 * Serves twice: as the question of the chat that is really asked, and as the question of the
 * uploaded import, so both stored conversations say something about the user.
 */
const SAID = "We moved to Porto last spring. What grows there?";

/**
 * The whole of these options is passed on into the world, so an asker reads them beside what has
 * been prepared for it.
 */
export interface AskerOptions {
  readonly cloud: TestCloud;
  readonly user: TestAccount;
  readonly guest: TestAccount;
  readonly telegram: Awaited<ReturnType<typeof startTelegram>>;
  /** Her own keys, as each page sends them along. */
  readonly endpoints: Record<string, object>;
  /** The answer model of the settings, which the pages name too, or the one that is picked in the chat alone. */
  readonly pin: string | undefined;
  /**
   * With a pin, false sends default_pin and standing_pin as true, and true sends both as false.
   * Without a pin it changes nothing in prompt_options.
   */
  readonly isPicked: boolean;
  /** In which the pages and programs ask. */
  readonly projectId?: string | undefined;
  /** A model that costs something, for whatever asks for one by its name. */
  readonly paid: string;
}

export type AskerWorld = Awaited<ReturnType<typeof prepareAskers>>;

/** Makes what the askers need, while everything may still be asked. */
export async function prepareAskers(options: AskerOptions) {
  const { cloud, user, guest, telegram, endpoints, pin, isPicked, projectId } = options;
  // Kept in an object because send reads the controller anew at each call. After renewStop, later
  // requests get the new signal, while those under way keep the old one.
  const stop = { controller: new AbortController() };
  /** As a page or a program sends it, which may hang up. */
  async function send(path: string, body: object, headers: object = { cookie: user.cookieHeader() }) {
    // Headers given by a caller replace the default cookie rather than join it, so a request is
    // made as the user, as a guest or with a key, never as two at once. A project_id in the body
    // wins over the one of the options, and an undefined one vanishes in JSON.stringify.
    const reply = await cloud.request(`${WEB}${path}`, {
      method: "POST",
      headers: { "content-type": "application/json", ...headers },
      body: JSON.stringify({ project_id: projectId, ...body }),
      signal: stop.controller.signal,
    });
    // Reading to the end matters for streamed answers, which are finished only then. The status
    // isn't looked at: a refusal resolves with its text like any other reply.
    return reply.text();
  }
  // Without a pin only project_id remains here, and nothing is said of a default or a standing
  // choice.
  const prompt_options = {
    project_id: projectId,
    ...(pin && { model_pin: pin, default_pin: !isPicked, standing_pin: !isPicked }),
  };
  // The body comes last, so an asker can replace any of these defaults. The merge is shallow: a
  // body with its own prompt_options would lose the pin.
  const chat = (body: object) =>
    send("/v1/orchestrate", {
      prompt: "How many geese?",
      endpoints,
      prompt_options,
      mode: "single",
      ...body,
    });

  // This question does reach a model, since later steps need what only a real answer brings: its
  // vendor, its model and its message_id. It isn't streamed, so the reply can be parsed as one
  // piece of JSON.
  const { answer, ...answered } = JSON.parse(await chat({ prompt: SAID, session_id: "chat", turn_idx: 0 }));
  const messages = [
    { role: "user", content: SAID },
    { ...answered, role: "assistant", content: answer },
  ];
  /** As the page names who has answered, for work on a draft and on an answer. */
  const reader = { vendor: String(answered.vendor), model: String(answered.model) };
  // Stored under the same id as the session_id above, with the fields of the real answer kept on
  // the assistant's message.
  await uploadConversation(user, { id: "chat", record: { messages } });
  await uploadConversation(user, { id: "import", tool: "chatgpt", question: SAID });

  const scopes = ["notifications", "capture", "ask"];
  const linkPath = "/v1/account/notification-channels/telegram/link";
  const { token } = (await user.post(linkPath, { scopes, consent_version: "1" })).body;
  // The first eight hex digits of the account's id make the chat's number, so that accounts on one
  // cloud get different chats: "0000002a…" gives 42.
  const telegramChat = { id: Number.parseInt(user.id.slice(0, 8), 16), type: "private" };
  // Sending the token from this chat links it to the account. It has to happen before the Telegram
  // asker speaks in the same chat.
  await telegram.say(`/start ${token}`, telegramChat);

  const { id: board } = (await user.post("/v1/whiteboards", { title: "Board" })).body;
  await user.post(`/v1/whiteboards/${board}/invite`, { email: guest.email, spend_cap_usd: 5 });
  // The token is taken from the newest mail, so nothing that sends a mail may come between the
  // invitation and this line. "/join/abc" becomes "abc".
  await guest.post("/v1/whiteboards/join", { token: cloud.lastLink().replace("/join/", "") });

  const { space } = (await user.post("/v1/rooms/spaces", { name: "Home" })).body;
  const { room } = (await user.post(`/v1/rooms/spaces/${space.id}/rooms`, { name: "Floor" })).body;
  await user.post(`/v1/rooms/room/${room.id}/entries`, { content: "Keep the oak floor" });

  const { project } = (await user.post("/v1/projects", { title: "Farm" })).body;
  const { item } = (await user.post(`${WORK}/projects/${project.id}/items`, { title: "Count the geese" }))
    .body;
  // The schedule names only 8:00 on 1 January, so the routine normally runs just when an asker
  // calls run-now.
  const yaml = 'meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me\nschedule: {cron: "0 8 1 1 *"}';
  const { routine } = (await user.post("/v1/routines/import", { yaml })).body;
  const search = `${yaml.replace("brief", "news")}\ninputs: [{type: search, query: geese}]`;
  const { routine: searching } = (await user.post("/v1/routines/import", { yaml: search })).body;
  const nodes = [createNode("out", "generate", "auto")];
  const strategyYaml = buildStrategyYaml({ ...BLANK_STRATEGY, nodes });
  const { id: strategy } = (await user.post("/v1/dwp/import", { yaml: strategyYaml })).body;
  // The guest submits it, so the user later tests somebody else's prompt. The user's id in the
  // name keeps names apart when several worlds are prepared on one cloud.
  const prompt = approve(cloud, await submitPrompt(guest, { name: `Summary ${user.id}` }));
  const { key } = (await user.post("/v1/api-keys")).body;

  return {
    ...{ ...options, send, chat, reader, telegramChat },
    ...{ messageId: answered.message_id, board, room: `/v1/rooms/room/${room.id}` },
    ...{ task: `${WORK}/items/${item.id}`, strategy, prompt },
    ...{ routine: `/v1/routines/${routine.id}`, searching: `/v1/routines/${searching.id}` },
    asProgram: { authorization: `Bearer ${key}` },
    /** Whoever asks next can be made to hang up. */
    renewStop: () => {
      // An aborted controller stays aborted: without a new one, each later send would fail at
      // once.
      stop.controller = new AbortController();
    },
    /** Resolves once the asker is gone, by when what was written has arrived. */
    async hangUp(): Promise<void> {
      // Twenty milliseconds of real time, not of the cloud's clock, let a request that has just
      // begun get under way before it is cut off. Only requests made through send carry the
      // signal; those of user, guest and telegram go on.
      await new Promise((resolve) => setTimeout(resolve, 20));
      stop.controller.abort();
    },
  };
}

export interface Asker {
  /** Its user names a model that costs something, or asks for several. */
  readonly isAgreed?: true;
  /** It works on one chat, for which a model can be picked. */
  readonly isInChat?: true;
  /** It takes one question after the other. */
  readonly isQueued?: true;
  /** It asks again, for minutes, where a vendor fails: its user has left the page. */
  readonly isPatient?: true;
  /** No other vendor can do it. */
  readonly asksOnly?: string;
  /**
   * Call it without awaiting to hang up in the middle. That it resolves doesn't mean that the
   * service agreed, as send doesn't reject on an error status.
   */
  ask(world: AskerWorld): Promise<unknown>;
}

/**
 * Holds the same words under both names, so one body serves endpoints that read a prompt and those
 * that read a question.
 */
const question = { prompt: "How many geese?", question: "How many geese?" };
const messages = [{ role: "user", content: "How many geese?" }];

/**
 * Looks at the last execution only, every 5 ms. With no execution at all the status is undefined,
 * which counts as done. There is no limit of its own, so a task that stays queued holds the test
 * until its timeout.
 */
const untilDone = async ({ user, task }: AskerWorld) => {
  for (;;) {
    const { executions } = (await user.get(task)).body;
    if (!["queued", "running"].includes(executions.at(-1)?.execution_status)) return;
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
};

/**
 * Nothing is asked until ask is called with a world. The keys serve as the names of the cases, so
 * a new one must differ from those that the two spreads generate, or it replaces them.
 */
export const ASKERS: Readonly<Record<string, Asker>> = {
  "chat, single": { isInChat: true, ask: ({ chat }) => chat({ session_id: "a" }) },
  "chat, streamed": { isInChat: true, ask: ({ chat }) => chat({ session_id: "a", stream: true }) },
  "chat, auto": { isInChat: true, ask: ({ chat }) => chat({ session_id: "a", mode: "auto" }) },
  ...Object.fromEntries(
    CHAT_MODES.filter((mode) => mode !== "single" && mode !== "auto").map((mode): [string, Asker] => [
      `chat, ${mode}`,
      { isAgreed: true, ask: ({ chat }) => chat({ session_id: "b", mode }) },
    ]),
  ),
  "chat, verified": { isAgreed: true, ask: ({ chat }) => chat({ session_id: "b", verify_level: "full" }) },
  "a second look": {
    isAgreed: true,
    // The answer is sent along here, unlike in the case before, which leaves it to the service to
    // find one.
    ask: ({ chat }) => chat({ session_id: "b", verify_level: "full", answer: "Twelve." }),
  },
  Review: {
    isAgreed: true,
    ask: ({ send, endpoints }) =>
      send("/v1/orchestrate", {
        ...question,
        endpoints,
        mode: "strategy",
        strategy_id: DUZADODUDUV_STRATEGY_ID,
      }),
  },
  "an own strategy": { ask: ({ chat, strategy }) => chat({ strategy_id: strategy }) },
  "a sentence that may be a command": {
    isInChat: true,
    // Built without chat, so the pin goes alone, without default_pin and standing_pin. An
    // undefined pin leaves prompt_options empty.
    ask: ({ send, endpoints, pin }) =>
      send("/v1/orchestrate", {
        ...{ ...question, endpoints, purpose: "command_resolution" },
        prompt_options: { model_pin: pin },
      }),
  },
  "a whiteboard": {
    ask: ({ send, endpoints, board }) =>
      send("/v1/orchestrate", { ...question, endpoints, stream: false, whiteboard_id: board }),
  },
  "a whiteboard's guest": {
    // The guest's cookie takes the place of the user's, and no endpoints are sent, as those are
    // the user's own keys.
    ask: ({ send, board, guest }) =>
      send(
        "/v1/orchestrate",
        { ...question, stream: false, whiteboard_id: board },
        { cookie: guest.cookieHeader() },
      ),
  },
  Compare: { isAgreed: true, ask: ({ send }) => send("/v1/research", { ...question, models: [null, null] }) },
  "Compare, debate": {
    isAgreed: true,
    ask: ({ send }) => send("/v1/research", { ...question, models: [null, null], mode: "debate", rounds: 1 }),
  },
  "Compare, step by step": {
    isAgreed: true,
    ask: ({ send }) => send("/v1/research", { ...question, mode: "pipeline" }),
  },
  Debate: { isAgreed: true, ask: ({ send }) => send("/v1/devezezaze/debate", { ...question, maxRounds: 1 }) },
  Refine: {
    isInChat: true,
    // The reader adds the vendor and model that answered the first chat.
    ask: ({ send, endpoints, reader }) =>
      send("/v1/prompt/enhance", { text: "count geese", operation: "improve", ...reader, endpoints }),
  },
  "a prompt's preparation": {
    isInChat: true,
    ask: ({ send, endpoints, reader }) =>
      send("/v1/primary/prepare", { ...question, rephrase_mode: "full", ...reader, endpoints }),
  },
  Rewrite: {
    isInChat: true,
    ask: ({ send, messageId }) =>
      send("/v1/chat/reformat", { message_id: messageId, instruction: "shorten" }),
  },
  help: { ask: ({ send }) => send("/v1/public/docs-chat", { question: "How do I set a budget?" }) },
  Telegram: {
    isQueued: true,
    ask: ({ telegram, telegramChat }) => telegram.say("/ask How many geese?", telegramChat),
  },
  ...Object.fromEntries(
    ["ask", "aside", "ambient/refresh", "cluster-synthesize", "extract-decisions"].map(
      (action): [string, Asker] => [
        `a room, ${action}`,
        {
          // One body for all these actions: it holds a question, a message and an empty list of
          // context entries.
          ask: ({ send, room, endpoints }) =>
            send(`${room}/${action}`, { ...question, message: "Which wood?", endpoints, contextEntries: [] }),
        },
      ],
    ),
  ),
  "an agent": { ask: ({ send }) => send("/v1/agents/run", { goal: "Count the geese" }) },
  "a task": {
    async ask(world) {
      // A fresh key each time keeps a second run from being taken for a repetition of the first.
      // The reply may come before the work is done, hence the wait after it.
      await world.send(`${world.task}/execute`, {
        execution_policy: { modelSelection: "auto" },
        idempotency_key: crypto.randomUUID(),
      });
      await untilDone(world);
    },
  },
  "a routine": { ask: ({ send, routine }) => send(`${routine}/run-now`, {}) },
  "a routine that searches the web": {
    ...{ isAgreed: true, asksOnly: "perplexity" },
    ask: ({ send, searching }) => send(`${searching}/run-now`, {}),
  },
  "a prompt's test": {
    isAgreed: true,
    ask: ({ send, prompt, paid }) =>
      send(`/v1/marketplace/items/${prompt}/test`, { model_id: paid, input: "Pay by May", grades: true }),
  },
  "memory, a rested chat": {
    isInChat: true,
    async ask({ cloud }) {
      // Moves the clock of the whole cloud on by 61 seconds and never back, so askers that follow
      // on the same cloud see the later time as well.
      cloud.clock.now += 61_000;
      await cloud.use(createScheduler).runDue();
    },
  },
  "memory, an import": {
    isAgreed: true,
    isPatient: true,
    async ask({ send, user }) {
      // The page has named the vendors with their prices, and the team whose key pays.
      const [found] = (await user.get("/v1/tesk/memory/learning")).body.imports;
      // Needs an import that is still offered and has an estimate; with either list empty, this
      // throws. Without a team, team_id is left out of the request.
      const [{ vendor, team }] = found.estimates;
      await send("/v1/tesk/memory/learning/imports", { tool: "chatgpt", vendor, team_id: team?.id });
      for (;;) {
        // Also ends when no reading is reported, since only the state "running" keeps the loop
        // going.
        const { reading } = (await user.get("/v1/tesk/memory/learning")).body;
        if (reading?.state !== "running") return;
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    },
  },
  "a program, /v1/chat/completions": {
    // With asProgram in place of the cookie, the key alone tells whose account this is.
    ask: ({ send, asProgram }) =>
      send("/v1/chat/completions", { model: "corvane/auto", messages }, asProgram),
  },
  "a program, /v1/messages": {
    ask: ({ send, asProgram }) =>
      send("/v1/messages", { model: "corvane/auto", max_tokens: 100, stream: true, messages }, asProgram),
  },
  "a program, /v1/responses": {
    isAgreed: true,
    ask: ({ send, asProgram, paid }) =>
      send("/v1/responses", { model: paid, input: "How many geese?" }, asProgram),
  },
  "a program, Google's form": {
    ask: ({ send, asProgram }) =>
      send(
        "/v1beta/models/corvane/auto:generateContent",
        { contents: [{ role: "user", parts: [{ text: "How many geese?" }] }] },
        asProgram,
      ),
  },
  "a program, vectors": {
    isAgreed: true,
    // Names a model for vectors itself, since paid is meant for models that answer.
    ask: ({ send, asProgram }) =>
      send("/v1/embeddings", { model: "text-embedding-3-small", input: "Geese" }, asProgram),
  },
};
