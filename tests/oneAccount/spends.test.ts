/**
 * What `service/spends.test.ts` asks of the service, for a computer that is signed in: all that asks a vendor there costs
 * nothing that its user has forbidden, and reaches the account's ledger.
 */
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { createDeviceAgentsProvider } from "#core/runtime/deviceAgents.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import type { ReceivedQuestion } from "#node/vendors/testing/testVendors.ts";
import { bookCall } from "#service/areas/usage/testing/calls.ts";
import { createEnvelopes } from "#service/services/budgets/budgetRules.ts";
import { createSpendingJudge, followLedger } from "#service/testing/spending.ts";
import { startSignedIn } from "./testing/computers.ts";

/**
 * One judge serves the whole file, so an answer set in one test lasts until it is replaced. Each
 * test therefore sets its own before it asks anything.
 */
const { answerWith, reply, findUnasked, findUnbooked } = createSpendingJudge();
const FREE = "google/gemma-4-31b-it:free";
const LOCAL = "qwen3:8b";

async function prepare() {
  const computer = await startSignedIn();
  const { daemon, browser } = computer;
  const { request } = daemon.client;
  const { space } = (await browser.post("/v1/rooms/spaces", { name: "Home" })).body;
  const { room } = (await browser.post(`/v1/rooms/spaces/${space.id}/rooms`, { name: "Floor" })).body;
  await browser.post(`/v1/rooms/room/${room.id}/entries`, { content: "Keep the oak floor" });
  // The schedule comes due once a year, on 1 January at 8:00, so that the routine runs when an
  // asker starts it and not in between.
  const yaml = 'meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me\nschedule: {cron: "0 8 1 1 *"}';
  const { routine } = await request("IMPORT_ROUTINE", { yaml });
  return { ...computer, request, roomId: String(room.id), routineId: String((routine as { id: string }).id) };
}
type World = Awaited<ReturnType<typeof prepare>>;

/**
 * The options are spread last and so replace the defaults. A new session id for each call keeps
 * one chat from continuing another.
 */
const chat = async ({ daemon }: World, options: object = {}): Promise<unknown> =>
  createChatRuntimeProvider(daemon.client).send({
    ...{ sessionId: randomUUID(), prompt: "How many geese?", messages: [], mode: "single" },
    ...{ verifyLevel: "off", contextEnabled: false, saveHistory: true, ...options },
  });

interface Asker {
  /** Its user names a model that costs something, or asks for several. */
  readonly isAgreed?: true;
  /** It asks again, for minutes, where a vendor fails: it would lose its earlier steps. */
  readonly isPatient?: true;
  /** The file of the daemon that asks. */
  readonly from: string;
  /**
   * This must not settle before the last question has been asked, as the test counts the questions
   * right afterwards. It may reject: a refusal is a proper outcome where a limit is reached.
   */
  ask(world: World): Promise<unknown>;
}

const CHAT = "commands/chat.ts";

const ASKERS: Record<string, Asker> = {
  chat: { from: CHAT, ask: (world) => chat(world) },
  "a chat that is saved nowhere": { from: CHAT, ask: (world) => chat(world, { saveHistory: false }) },
  ...Object.fromEntries(
    CHAT_MODES.filter((mode) => mode !== "single").map((mode): [string, Asker] => [
      `chat, ${mode}`,
      { from: CHAT, ...(mode !== "auto" && { isAgreed: true }), ask: (world) => chat(world, { mode }) },
    ]),
  ),
  "chat, verified": { from: CHAT, isAgreed: true, ask: (world) => chat(world, { verifyLevel: "full" }) },
  "a sentence that may be a command": {
    from: "commands/sharedSettings.ts",
    ask: ({ request }) => request("RESOLVE_COMMAND", { prompt: "How many geese?" }),
  },
  "a room's groups": {
    from: "commands/people.ts",
    ask: ({ request, roomId }) => request("SYNTHESIZE_ROOM", { roomId, operation: "cluster" }),
  },
  "a room's decisions": {
    from: "commands/people.ts",
    ask: ({ request, roomId }) => request("SYNTHESIZE_ROOM", { roomId, operation: "decisions" }),
  },
  "a routine": {
    from: "commands/routines.ts",
    ask: ({ request, routineId }) => request("RUN_ROUTINE_NOW", { id: routineId }),
  },
  "a web search": {
    ...{ isAgreed: true, from: "services/actions.ts" },
    ask: ({ request }) =>
      request("EXECUTE_BREL_ACTION", {
        actionName: "search_web",
        input: { query: "geese" },
        confirmed: true,
      }),
  },
  "an agent": {
    ...{ isPatient: true, from: "services/agents.ts" },
    // The promise of `deviceRun` does not stand for the end of the run, so the asker waits for the
    // event that does. Otherwise later questions would be counted for the next asker.
    async ask({ daemon }) {
      const names: string[] = [];
      const onEvent = ({ name }: { name: string }) => void names.push(name);
      const agents = createDeviceAgentsProvider({ client: daemon.client, onEvent });
      await agents.deviceRun({ goal: "Count the geese", egressCeiling: "cloud-ok" });
      await vi.waitFor(() => expect(names.at(-1)).toBe("run.finished"));
    },
  },
};

interface Situation {
  /**
   * Runs once, before the first asker, and all askers of the situation then share the same world.
   */
  happens?(world: World): unknown;
  readonly asks?: (asker: Asker) => boolean;
  readonly mayCost: (question: ReceivedQuestion) => boolean;
  readonly answersAll?: true;
}
/**
 * Askers whose user has chosen something that costs are left out where the choice of a free or
 * local model is tested, as their costs are agreed to.
 */
const isUnagreed = ({ isAgreed }: Asker) => !isAgreed;
/**
 * Ten dollars is just the amount of the limits below that are to be used up, so nothing is left of
 * them.
 */
const spend = ({ cloud, browser }: World) => bookCall(cloud, browser.id, { costUsd: 10 });

const SITUATIONS: Record<string, Situation> = {
  "nothing is used up": { mayCost: () => true, answersAll: true },
  "a day's limit is used up": {
    async happens(world) {
      await world.browser.put("/v1/account/spend-limits", { per_day_usd: 10, on_limit: "ask" });
      spend(world);
    },
    mayCost: () => false,
  },
  "each message costs more than its limit": {
    // A billionth of a dollar is less than a paid question costs, so the limit holds from the
    // first message on, with nothing spent before.
    happens: ({ browser }) =>
      browser.put("/v1/account/spend-limits", { per_message_usd: 1e-9, on_limit: "ask" }),
    mayCost: () => false,
  },
  "an administrator's budget is used up": {
    happens(world) {
      const cap = { scope: "user", scope_id: world.browser.id, period: "monthly", cap_usd: 10 } as const;
      world.cloud.use(createEnvelopes).put({ ...cap, on_breach: "hard-block" });
      spend(world);
    },
    mayCost: () => false,
  },
  "a vendor has cost as much as it may in a day": {
    async happens(world) {
      await world.browser.post("/v1/account/preferences", { vendor_daily_usd: { openai: 10 } });
      spend(world);
    },
    // Another vendor may step in and cost something, since the limit is that of one vendor.
    mayCost: ({ vendor }) => vendor !== "openai",
  },
  "a free model is selected, and its vendor refuses": {
    async happens({ request }) {
      await request("SELECT_MODEL", { vendor: "openrouter", modelId: FREE });
      // Only the selected vendor refuses. The others would answer, so a silent change to a paid
      // model would succeed and be found.
      answerWith(({ vendor }) => (vendor === "openrouter" ? { status: 401 } : "Twelve."));
    },
    asks: isUnagreed,
    mayCost: () => false,
  },
  "a model on this computer is selected, and away": {
    async happens({ request, daemon }) {
      daemon.localModels.push({ name: LOCAL });
      await request("LIST_MODELS");
      await request("SELECT_MODEL", { vendor: "ollama", modelId: LOCAL });
      // The model has to be there while it is selected, and is taken away afterwards. The restart
      // makes the daemon begin with the selection stored and the model gone.
      daemon.localModels.length = 0;
      await daemon.restart();
    },
    asks: isUnagreed,
    mayCost: () => false,
  },
  "a vendor breaks off": {
    // Part of an answer has arrived by then, so this tests that a call which ends in the middle is
    // booked too.
    happens: () => answerWith(() => ({ text: "Twelve geese, and a ", ending: "break" })),
    asks: ({ isPatient }) => !isPatient,
    mayCost: () => true,
  },
};

test.each(Object.entries(SITUATIONS))(
  "%s: nothing costs unasked, and all is booked",
  async (_, situation) => {
    const world = await prepare();
    const { cloud, daemon, browser } = world;
    answerWith(() => "Twelve.");
    daemon.answerWith(reply);
    for (const vendor of ["openai", "google", "openrouter", "perplexity"] as const)
      await daemon.connect(vendor);
    // This comes after the default answer and the connections, so that a situation can replace the
    // one and limit the other. The sync that follows brings limits set in the browser to the
    // daemon.
    await situation.happens?.(world);
    await daemon.syncAccount();

    const faults: Record<string, unknown> = {};
    for (const [name, asker] of Object.entries(ASKERS)) {
      // A situation without `asks` gives undefined here and so tries every asker.
      if (situation.asks?.(asker) === false) continue;
      // Both marks are set anew for each asker. With 3 questions before and 5 after, `slice(3)`
      // leaves the two that this asker caused.
      const [before, readBooked] = [daemon.questions.length, followLedger(cloud)];
      // A rejection becomes text, so that a refusal does not end the test and can be quoted if
      // nobody was asked.
      const said = await asker.ask(world).catch(String);
      // The daemon's figures have to reach the ledger before it is read, or calls that were
      // counted properly would seem unbooked.
      await daemon.syncAccount();
      const asked = daemon.questions.slice(before);
      const found = [
        ...findUnasked(asked, situation.mayCost),
        ...findUnbooked({ accountId: browser.id }, asked, readBooked()),
        ...(situation.answersAll && asked.length === 0 ? [`asks nobody: ${JSON.stringify(said)}`] : []),
      ];
      if (found.length > 0) faults[name] = found;
    }
    // Faults are gathered by asker and compared at the end, so one failure names all askers
    // concerned.
    expect(faults).toEqual({});
  },
);

const ROOT = join(import.meta.dirname, "../..");
/** The files in which a function is called, tests apart. */
const findCallers = (folders: readonly string[], call: RegExp): string[] =>
  folders.flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: "utf8" })
      .filter((name) => /\.tsx?$/.test(name) && !/\.test\.|(?:^|\/)testing\//.test(name))
      .map((name) => `${folder}/${name}`)
      .filter((file) => call.test(readFileSync(join(ROOT, file), "utf8"))),
  );

test("each file of the daemon that asks a vendor is tried", () => {
  const tried = Object.values(ASKERS).map(({ from }) => `daemon/${from}`);
  // Several askers share a file, hence the set. The comparison works both ways: it fails for a
  // file that asks and has no asker, and for an asker whose file no longer asks.
  expect(findCallers(["daemon"], /\bassistant\.ask(?:Model)?\(/).sort()).toEqual([...new Set(tried)].sort());
});

/** Who speaks to vendors, and where that is booked. All else asks through them. */
const SPEAKERS = {
  "core/privatemode/provider.ts": "the daemon's figures. No limit stops Private mode.",
  "daemon/services/assistant.ts": "the daemon's figures, which reach the account's ledger",
  "daemon/services/connections.ts": "nowhere: a key that was just entered is tried with three words",
  "service/areas/gateway/routes.ts": "the ledger, by `relay.ts`",
  "service/areas/vendors/routes.ts": "nowhere: a key that was just entered is tried with three words",
  "service/services/assistant/steps/generate.ts": "the ledger",
};

test("nothing speaks to vendors of which nobody has said where its costs are booked", () => {
  const speaks = /\b(?:callVendor|sendQuestion|sendRequest|createQuestions|conductTurn|tryKey)\(/;
  const folders = ["cli", "core", "daemon", "desktop", "renderer", "service", "src"];
  // The keys are compared in the order in which they are written, so `SPEAKERS` has to stay sorted
  // by path. A new speaker must be entered there with the place where its costs are booked.
  expect(findCallers(folders, speaks).sort()).toEqual(Object.keys(SPEAKERS));
});
