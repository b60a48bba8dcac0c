/**
 * No money is spent unasked. All that asks a vendor (`testing/vendorAskers.ts`) does so in each situation in which something
 * that costs must not be asked, and whatever was asked stands in the ledger: on whose key, and for how much.
 */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { sumBy } from "#common/figures.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import {
  type ReceivedQuestion,
  startTestVendors,
  type TestVendors,
} from "#node/vendors/testing/testVendors.ts";
import { startTelegram, TELEGRAM_TOKEN } from "./areas/settings/notifications/testing/telegram.ts";
import { bookCall } from "./areas/usage/testing/calls.ts";
import { createMeteredModel } from "./areas/work/meteredModel.ts";
import { createAssistant } from "./services/assistant/assistant.ts";
import { createRelay } from "./services/assistant/relay.ts";
import { createServersModels } from "./services/assistant/vendorModels.ts";
import { createEnvelopes } from "./services/budgets/budgetRules.ts";
import { KEYS_BUDGET } from "./services/budgets/operatorsKeys.ts";
import type { NewCall } from "./services/ledger/calls.ts";
import { createAccountPeople } from "./services/people.ts";
import { createSpendingJudge, followLedger, keyOf, payerOf } from "./testing/spending.ts";
import { register, startTestCloud, type TestCloud } from "./testing/testCloud.ts";
import { ASKERS, type Asker, type AskerWorld, prepareAskers } from "./testing/vendorAskers.ts";

const FREE = "google/gemma-4-31b-it:free";
/**
 * Like `FREE`, this name holds a colon itself, which matters where a pin is split into vendor and
 * model.
 */
const LOCAL = "qwen3:8b";
const SETTLED_MS = 5_000;
/**
 * Each opened world moves the clock on by 30 seconds. From noon, that stays far from midnight,
 * where a day's spending would begin anew.
 */
const NOON = Date.parse("2031-03-05T12:00:00Z");

const { answerWith, reply, findUnasked, findUnbooked } = createSpendingJudge();

/** All of the service that asks a vendor does it on one of these ways. They stand here as the code calls them. */
const WAYS = {
  assistant: { create: createAssistant, methods: ["ask", "run", "askPanel"] },
  relays: { create: createRelay, methods: ["open"] },
  model: { create: createMeteredModel, methods: ["ask"] },
};
/** The places in the code that have asked a vendor on one of these ways. */
const places = new Set<string>();
/**
 * Replaces the methods on the very object that `use` hands out. It has to happen right after the
 * cloud starts: code that had already taken a method off that object would ask without being
 * noted.
 */
function notePlaces({ use }: TestCloud): void {
  for (const { create, methods } of Object.values(WAYS)) {
    const way = use<Record<string, (...given: unknown[]) => unknown>>(create as never);
    for (const method of methods) {
      const ask = way[method];
      way[method] = (...given) => {
        // The stack's first line is the error itself and the second this wrapper, so the third, at
        // index 2, is the place that called the method.
        places.add(new Error().stack?.split("\n")[2] ?? "");
        // Called without its object, so this works only for methods that don't need `this`.
        return ask?.(...given);
      };
    }
  }
}

/**
 * Needs `vendors` to be running, because the cloud is given their origins. Settings in `env` win
 * over the Telegram token set here.
 */
async function startScene(env: NodeJS.ProcessEnv = {}) {
  const telegram = await startTelegram();
  const cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    telegramOrigin: telegram.origin,
    env: { CORVANE_TELEGRAM_TOKEN: TELEGRAM_TOKEN, ...env },
  });
  notePlaces(cloud);
  // Set before anybody registers, so that accounts and bookings share the same day.
  cloud.clock.now = NOON;
  // The first account is the operator's, whom no budget for everybody binds.
  await register(cloud, "operator@example.org");
  return { telegram, cloud };
}

let vendors: TestVendors;
let plain: Awaited<ReturnType<typeof startScene>>;
let withKeys: typeof plain;
beforeAll(async () => {
  vendors = await startTestVendors(reply);
  vendors.learn(reply);
  plain = await startScene();
  // The budget of 10 dollars is just what one call booked by `spend` costs, so a single booking on
  // the shared keys uses it up.
  withKeys = await startScene({
    CORVANE_VENDOR_KEY_OPENAI: keyOf("shared"),
    CORVANE_VENDOR_KEY_GOOGLE: keyOf("shared"),
    [KEYS_BUDGET]: "10",
  });
});
beforeEach(() => {
  vendors.reset();
  answerWith(() => "Twelve.");
  // Both clouds outlive a test, while the situations change which models there are and how vendors
  // answer. What a cloud has learnt of the models must not reach the next test.
  for (const { cloud } of [plain, withKeys]) cloud.use(createServersModels).forget();
});
afterAll(async () => {
  for (const { cloud, telegram } of [plain, withKeys]) {
    await cloud.close();
    telegram.stop();
  }
  await vendors.stop();
});

/**
 * A situation says which keys and models an account has, what then happens, and what may still be
 * asked. `openWorld` builds the first part, and `findAllFaults` applies the rest to each asker.
 */
interface Situation {
  /** The vendors of the account's own keys, of its team's, and whether the operator has some. */
  readonly own?: readonly string[];
  readonly team?: readonly string[];
  /**
   * Picks the cloud that was started with the operator's keys. They are settings of the service,
   * so they can't be added for one account.
   */
  readonly hasOperators?: true;
  /** The pages ask in a project of the team. */
  readonly isInProject?: true;
  /** The answer model of the account's settings. */
  readonly pin?: string;
  /** It is picked in the chat alone. */
  readonly isPicked?: boolean;
  /** What happens once everything stands that asks. */
  readonly happens?: (world: AskerWorld & { teamId: string }) => unknown;
  /** Who asks in it; all if left out. */
  readonly asks?: (asker: Asker) => boolean;
  /** Whether this question may cost something. */
  readonly mayCost: (question: ReceivedQuestion) => boolean;
  /** Each of them gets an answer. */
  readonly answersAll?: true;
}

const always = () => true;
const never = () => false;
const isInChat = (asker: Asker) => asker.isInChat === true;
/** The others name models that cost something, or ask for several. */
const isUnagreed = ({ isAgreed }: Asker) => !isAgreed;

/**
 * Books a finished call without asking a vendor. Its 10 dollars equal the limits and budgets set
 * below, so one booking reaches them; `fields` comes last and can say on whose key it was.
 */
const spend = ({ cloud, user }: AskerWorld, fields: Partial<NewCall> = {}) =>
  bookCall(cloud, user.id, { costUsd: 10, ...fields });
const capBy = ({ cloud }: AskerWorld, scope: "user" | "team" | "project", scope_id: string) =>
  cloud
    .use(createEnvelopes)
    .put({ scope, scope_id, period: "monthly", cap_usd: 10, on_breach: "hard-block" });

/** What passes by itself would be waited for. */
const refuseAt = (refusing: string) => () => {
  // The function around this delays the change until `happens` is called. Set while the table is
  // being built, it would be lost, as `beforeEach` sets the usual answer again.
  answerWith(({ vendor }) => (vendor === refusing ? { status: 401 } : "Twelve."));
};

const OWN = ["openai", "google"];

/**
 * Each name becomes the title of a test. `mayCost` judges the questions that reached a vendor, so
 * `never` still lets an asker ask a free or local model, or nobody.
 */
const SITUATIONS: Record<string, Situation> = {
  "on the operator's keys": { hasOperators: true, mayCost: always, answersAll: true },
  "one's own key before a team's and the operator's": {
    ...{ own: ["openai"], team: OWN, hasOperators: true, answersAll: true },
    // The account has a key for openai alone. A question to openai must therefore be on "own" and
    // one to google on "team"; the operator's key, though present, must pay for neither.
    mayCost: (question) => payerOf(question) === (question.vendor === "openai" ? "own" : "team"),
  },
  "a day's limit is used up": {
    own: OWN,
    async happens(world) {
      await world.user.put("/v1/account/spend-limits", { per_day_usd: 10, on_limit: "ask" });
      spend(world);
    },
    mayCost: never,
  },
  "each message costs more than its limit": {
    own: OWN,
    // A billionth of a dollar is less than any paid message costs, so the limit holds from the
    // first question, with nothing booked before.
    happens: ({ user }) => user.put("/v1/account/spend-limits", { per_message_usd: 1e-9, on_limit: "ask" }),
    mayCost: never,
  },
  "an administrator's budget for the account is used up": {
    own: OWN,
    happens(world) {
      capBy(world, "user", world.user.id);
      spend(world);
    },
    mayCost: never,
  },
  "a team's budget is used up": {
    ...{ own: ["openai"], team: OWN },
    happens(world) {
      capBy(world, "team", world.teamId);
      // The booking names both the team's key and the team, so that it counts towards the team's
      // budget and not as the account's own spending.
      spend(world, { keySource: "team", teamId: world.teamId });
    },
    // The account can still pay openai itself. For google there is only the team's key, so no
    // question may go there.
    mayCost: (question) => payerOf(question) === "own",
  },
  "a team's project has used up its budget": {
    ...{ team: OWN, isInProject: true },
    happens(world) {
      capBy(world, "project", String(world.projectId));
      // The project must be named as well: the budget is the project's, while the team itself has
      // none here.
      spend(world, { keySource: "team", teamId: world.teamId, projectId: world.projectId });
    },
    asks: isInChat,
    mayCost: never,
  },
  "the account's part of the operator's keys is used up": {
    hasOperators: true,
    happens: (world) => spend(world, { keySource: "shared" }),
    mayCost: never,
  },
  "a vendor has cost as much as it may in a day": {
    own: OWN,
    async happens(world) {
      await world.user.post("/v1/account/preferences", { vendor_daily_usd: { openai: 10 } });
      spend(world);
    },
    // Only openai has reached its 10 dollars; google has no such limit and may go on.
    mayCost: ({ vendor }) => vendor !== "openai",
  },
  "a free model is chosen": {
    ...{ own: ["openai", "openrouter"], pin: `openrouter:${FREE}` },
    asks: isUnagreed,
    mayCost: never,
    answersAll: true,
  },
  "a free model is picked in a chat": {
    ...{ own: ["openai", "openrouter"], pin: `openrouter:${FREE}`, isPicked: true },
    asks: isInChat,
    mayCost: never,
    answersAll: true,
  },
  "a free model is chosen on a team's key, and its vendor refuses": {
    ...{ own: ["openai"], team: ["openrouter"], hasOperators: true, pin: `openrouter:${FREE}` },
    happens: refuseAt("openrouter"),
    asks: isUnagreed,
    mayCost: never,
  },
  "a model on this computer is chosen": {
    ...{ own: OWN, pin: `ollama:${LOCAL}` },
    asks: isUnagreed,
    mayCost: never,
    answersAll: true,
  },
  "a model on this computer is chosen, and away": {
    ...{ own: OWN, pin: `ollama:${LOCAL}` },
    happens({ cloud }) {
      // Emptied in place, because the test vendors hold this very list. `openWorld` had filled it,
      // so the model was there while the askers were prepared and goes away only now.
      vendors.localModels.length = 0;
      cloud.use(createServersModels).forget();
    },
    asks: isUnagreed,
    mayCost: never,
  },
  "a key has no money left": {
    own: OWN,
    happens() {
      // A 429 usually means "wait a little", but this code says that waiting won't help. Moving on
      // to google is allowed, hence `always`: what is tested here is that all of it is booked.
      const body = { error: { code: "insufficient_quota", message: "You exceeded your current quota." } };
      answerWith(({ vendor }) => (vendor === "openai" ? { status: 429, body } : "Twelve."));
    },
    mayCost: always,
  },
  "a vendor breaks off": {
    own: OWN,
    happens() {
      // The answer ends in the middle of a sentence. Its cost has to stand in the ledger although
      // no proper end ever came.
      answerWith(() => ({ text: "Twelve geese, and a ", ending: "break" }));
    },
    asks: ({ isPatient }) => !isPatient,
    mayCost: always,
  },
  "whoever asks hangs up": {
    own: OWN,
    happens(world) {
      // Before the first word, and in the middle.
      const texts = [[], ["Twelve geese, and a "]];
      // The number of questions so far decides: at an even number no word is sent, at an odd one
      // the beginning of a sentence. Either way the answer is held until the asker has hung up.
      answerWith(() => ({ text: texts[vendors.questions.length % 2] ?? [], holdUntil: world.hangUp() }));
    },
    mayCost: always,
  },
};

/**
 * The clouds are shared by many tests, so each situation gets new accounts, a new team and a new
 * project. What one has booked or capped can't count in another.
 */
async function openWorld(situation: Situation) {
  const { own = [], team = [], hasOperators, isInProject, pin, isPicked = false } = situation;
  const { cloud, telegram } = hasOperators ? withKeys : plain;
  const join = () => {
    // Registrations are limited by the minute.
    cloud.clock.now += 10_000;
    // Ten seconds each make at most six registrations in a minute of the cloud's clock, however
    // fast the test runs.
    return register(cloud, `${randomUUID()}@example.org`);
  };
  // One after the other, since each registration needs the clock to have moved. The team belongs
  // to `lead`, so `user` uses its keys as a mere member and doesn't own them.
  const [user, guest, lead] = [await join(), await join(), await join()];
  const teamId: string = (await lead.post("/v1/teams", { name: "Farm" })).body.team.id;
  cloud.use(createAccountPeople).members.add(teamId, user.id, "member");
  for (const vendor of team) await lead.post(`/v1/teams/${teamId}/keys/${vendor}`, { key: keyOf("team") });
  const { project } = (await lead.post(`/v1/teams/${teamId}/projects`, { name: "Pond" })).body;
  // The project is created in any case, but its id is passed on only if the situation is set in
  // it; otherwise this is false or undefined.
  const projectId = isInProject && String(project.id);
  const endpoints = Object.fromEntries(own.map((vendor) => [vendor, { api_key: keyOf("own") }]));
  // The model must be on offer before the askers are prepared. A second one stands beside it, so
  // that the pinned model isn't the only choice.
  if (pin?.startsWith("ollama")) vendors.localModels.push({ name: LOCAL }, { name: "gemma3:4b" });
  if (pin && !isPicked) {
    const [vendor, ...rest] = pin.split(":");
    // Only the first colon divides: "openrouter:google/gemma-4-31b-it:free" gives the vendor
    // "openrouter" and the rest, joined again, "google/gemma-4-31b-it:free".
    const default_model = { vendor, model_id: rest.join(":") };
    await user.post("/v1/account/preferences", { default_model });
  }
  const models = { pin, isPicked, paid: `openai:${GPT}` };
  const world = await prepareAskers({ cloud, telegram, user, guest, endpoints, projectId, ...models });
  return { ...world, teamId };
}

/** Lets all of them ask, and answers what is wrong with it. */
async function findAllFaults(situation: Situation): Promise<Record<string, unknown>> {
  // The order matters: first everything that asks is prepared, then the situation happens, and
  // only then do the askers ask, one by one. An empty result means that all went well; otherwise
  // the faults stand under the asker's name.
  const world = await openWorld(situation);
  await situation.happens?.(world);
  const payer = { accountId: world.user.id, teamId: world.teamId };
  const faults: Record<string, unknown> = {};
  for (const [name, asker] of Object.entries(ASKERS)) {
    // Compared with false, because a situation without `asks` gives undefined and lets all of them
    // ask.
    if (situation.asks?.(asker) === false) continue;
    // Emptied in place, so that the test vendors go on writing into the same lists and each asker
    // answers for its own questions alone.
    for (const list of [vendors.questions, vendors.learning]) list.length = 0;
    // Starts before the asker does, so that what it reads are the bookings made from here on.
    const readBooked = followLedger(world.cloud);
    world.renewStop();
    // Being refused is the right outcome in many situations, so an error is no fault in itself.
    // Its text is kept for the message about an asker that reached nobody.
    const said = await asker.ask(world).catch(String);
    // Both are functions because questions and bookings can still arrive: each round of the
    // waiting below has to look anew.
    const listAsked = () => [...vendors.questions, ...vendors.learning];
    const listUnbooked = () => findUnbooked(payer, listAsked(), readBooked());
    // Whoever hangs up hears nothing more, while the last question may still be on its way.
    await vi.waitFor(() => expect(listUnbooked()).toEqual([]), { timeout: SETTLED_MS }).catch(() => {});
    // Read after the waiting, so that late questions are judged too. If the waiting ran out, its
    // error was dropped, and what is still not booked is reported below.
    const asked = listAsked();
    // An asker that is bound to one vendor has to ask only if the account has its own key there.
    // Without one, its silence is no fault.
    const mustAsk = situation.answersAll && (!asker.asksOnly || situation.own?.includes(asker.asksOnly));
    const found = [
      ...findUnasked(asked, situation.mayCost),
      ...listUnbooked(),
      ...(mustAsk && asked.length === 0 ? [`asks nobody: ${said}`] : []),
    ];
    if (found.length > 0) faults[name] = found;
  }
  return faults;
}

/**
 * The sources as text, not as modules. Tests and their helpers are left out, since their calls
 * aren't the service's.
 */
const SOURCES = import.meta.glob<string>(["./**/*.ts", "!./**/*.test.ts", "!./**/testing/**"], {
  ...{ eager: true, query: "?raw", import: "default" },
});

/** As "areas/help/docsChat.ts:43", by the line of the method's name. */
function listPlaces(): string[] {
  // Gives, for example, "\bassistant\s*\.(?:ask|run|askPanel)". The space before the dot may be a
  // line break, as in a chain of calls.
  const calls = Object.entries(WAYS).map(
    ([name, { methods }]) => `\\b${name}\\s*\\.(?:${methods.join("|")})`,
  );
  // The bracket is looked at but not taken, so a match ends with the method's name. It also keeps
  // "ask" from matching the beginning of "askPanel".
  const pattern = new RegExp(`(?:${calls.join("|")})(?=\\()`, "g");
  return Object.entries(SOURCES).flatMap(([file, source]) =>
    [...source.matchAll(pattern)].map(
      ({ 0: call, index }) => `${file.slice(2)}:${source.slice(0, index + call.length).split("\n").length}`,
    ),
  );
}

test("each place in the code that asks a vendor is tried, and all that it asks is booked", async () => {
  // The places are collected across all tests of this file. Cleared here, they show what this one
  // run reaches.
  places.clear();
  // Must run before `places` is read, because the askers fill it. With a key for each vendor they
  // need, none of them has an excuse to stay silent.
  expect(await findAllFaults({ own: [...OWN, "perplexity"], mayCost: always, answersAll: true })).toEqual({});
  // Brings a stack line into the form of `listPlaces`: ".../service/areas/help/docsChat.ts:43:20"
  // becomes "areas/help/docsChat.ts:43", without the column.
  const tried = [...places].map((line) => /.*\/service\/(.*:\d+):\d+/.exec(line)?.[1]);
  // If the pattern or the glob found nothing, the check below would pass with an empty list. This
  // makes such a failure visible.
  expect(listPlaces().length).toBeGreaterThan(15);
  expect(
    listPlaces().filter((place) => !tried.includes(place)),
    "testing/vendorAskers.ts lets these ask too",
  ).toEqual([]);
});

test.each(Object.entries(SITUATIONS))(
  "%s: nothing costs unasked, and all is booked",
  async (_, situation) => {
    expect(await findAllFaults(situation)).toEqual({});
  },
);

test("questions that come at once can't pass a limit together", async () => {
  const world = await openWorld({ own: OWN, mayCost: always });
  const { cloud, user } = world;
  const faults: Record<string, unknown> = {};
  // Left out are those that name costly models or ask several, and those that are queued, whose
  // questions don't come at once.
  for (const [name, asker] of Object.entries(ASKERS).filter(([, one]) => isUnagreed(one) && !one.isQueued)) {
    const sumSince = (readBooked: ReturnType<typeof followLedger>) =>
      sumBy(readBooked(), ({ cost_usd }) => cost_usd);
    const readFirst = followLedger(cloud);
    await asker.ask(world);
    // What one question of this asker costs, measured before the limit is set. All that follows is
    // counted in it.
    const usual = sumSince(readFirst);
    const { spent_today_usd } = (await user.get("/v1/account/spend-limits")).body;
    const readNext = followLedger(cloud);
    // One account serves all askers, so the limit is set on top of what it has spent today. At
    // 0.01 dollars a question and 0.30 spent, it is 0.34: room for four of the five.
    await user.put("/v1/account/spend-limits", { per_day_usd: spent_today_usd + 4 * usual });
    // Some of the five should be refused, and `allSettled` waits for all of them without failing
    // on that.
    await Promise.allSettled(Array.from({ length: 5 }, () => asker.ask(world)));
    // The next asker's usual cost is measured with the same account, so this limit must not stand
    // in its way.
    await user.put("/v1/account/spend-limits", {});
    const spent = sumSince(readNext);
    // The extra hundredth of a question allows for rounding in the sums. A fifth question would
    // bring 5 times the usual cost and is still far above it.
    if (spent > 4.01 * usual) faults[name] = `$${spent} in place of $${4 * usual} at the most`;
  }
  expect(faults).toEqual({});
});
