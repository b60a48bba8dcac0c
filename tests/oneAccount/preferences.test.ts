/** Models and privacy modes between an account, its web app and its computers. */
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { createPrivacySettingsStore } from "#core/privatemode/privacySettings.ts";
import { followDaemon } from "#core/runtime/liveSubscriptions.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { createSharedCommandsProvider } from "#core/runtime/models/sharedCommands.ts";
import { createDocuments } from "#daemon/services/documents.ts";
import { createPrivacy } from "#daemon/services/privacy.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { register } from "#service/testing/testCloud.ts";
import { type Computer, startComputer, startService, startSignedIn } from "./testing/computers.ts";

const MINI = { vendor: "openai", modelId: "gpt-5.4-mini" };
const GEMINI = { vendor: "google", modelId: "gemini-3.8-flash" };
/**
 * 48 letters and digits follow the prefix (3 times 16), which gives it the look of a real key.
 * Several tests search for it in what the vendor got.
 */
const KEY = `sk-proj-${"Ab3".repeat(16)}`;
/**
 * The account's preferences name the model `model_id`, where the window's calls say `modelId`.
 */
const onWeb = ({ vendor, modelId }: typeof MINI) => ({ vendor, model_id: modelId });

const modelsOf = ({ daemon }: Computer) => createModelCatalogProvider(daemon.client);
const saveOnWeb = ({ browser }: Computer, fields: object) => browser.post("/v1/account/preferences", fields);
const readOnWeb = async ({ browser }: Computer) => (await browser.get("/v1/account/preferences")).body;
/**
 * The confirmation goes along with each change, so a test can choose Off here in one step. Off
 * that comes from the web has no such confirmation, and the difference is tested below.
 */
const setPrivacy = ({ daemon }: Computer, changes: object) =>
  daemon.client.request("SET_PRIVACY_SETTINGS", { ...changes, confirmRedactionOff: true });
const readPrivacy = ({ daemon }: Computer) => daemon.client.request("GET_PRIVACY_SETTINGS");

/** What the vendor got. */
async function ask({ daemon }: Computer) {
  // The prompt holds an address, a key and a password in words. The tests tell the redaction modes
  // apart by which of the three arrive.
  await createChatRuntimeProvider(daemon.client).send({
    sessionId: "s",
    prompt: `Write to ben@example.org with the key ${KEY}. My wifi password is lanternfish.`,
    messages: [],
    mode: "single",
    verifyLevel: "off",
    contextEnabled: false,
    saveHistory: false,
  });
  // The newest question counts, and of it the last turn, which is the prompt as it left the
  // computer.
  const question = daemon.questions.at(-1);
  return { model: question?.model, text: question?.turns.at(-1)?.content };
}

/** `vendorAfter` saves the account's choices on the web, and says whom the computer then asks. */
async function startWithTwoVendors() {
  const ada = await startComputer(startService());
  await ada.daemon.connect("openai");
  await ada.daemon.connect("google");
  await ada.signIn();
  // The order matters: the choice must be saved before the sync can fetch it, and the sync must
  // end before the question goes out. If the question is refused, the error passes through to the
  // caller.
  const vendorAfter = async (fields: object) => {
    await saveOnWeb(ada, fields);
    await ada.daemon.syncAccount();
    await ask(ada);
    return ada.daemon.questions.at(-1)?.vendor;
  };
  return { ada, vendorAfter };
}

test("a computer asks no vendor that the account blocks, or that has cost enough today", async () => {
  const { ada, vendorAfter } = await startWithTwoVendors();
  expect(await vendorAfter({ blocked_vendors: ["openai"] })).toBe("google");
  // This question also prepares the daily limit below: OpenAI has now been asked, and so has cost
  // something today.
  expect(await vendorAfter({ blocked_vendors: ["google"] })).toBe("openai");
  const { automatic, models } = await modelsOf(ada).list();
  expect(automatic?.vendor).toBe("openai");
  // A blocked vendor's models may stay in the list, marked as blocked, so being listed is not
  // enough to count as offered.
  const isOffered = (wanted: string) => models.some(({ vendor, blocked }) => vendor === wanted && !blocked);
  expect(["google", "openai"].filter(isOffered)).toEqual(["openai"]);
  // The limit is a millionth of a dollar, which the question before has already used up. OpenAI is
  // no longer blocked, so Google can answer only because of the cost.
  expect(await vendorAfter({ blocked_vendors: [], vendor_daily_usd: { openai: 0.000001 } })).toBe("google");
  const asked = ada.daemon.questions.length;
  // Google is blocked and OpenAI still over its limit, which this save leaves alone. Nobody
  // remains, the error names both, and the unchanged count shows that no question left.
  await expect(vendorAfter({ blocked_vendors: ["google"] })).rejects.toThrow("OpenAI and Google");
  expect(ada.daemon.questions).toHaveLength(asked);

  // The router would pass the question on to Google.
  await ada.daemon.connect("openrouter");
  // The router is a vendor of its own and isn't blocked. Both blocks must still hold behind it, so
  // it is asked for a model of a third maker.
  expect(await vendorAfter({ blocked_vendors: ["google", "openai"] })).toBe("openrouter");
  expect(ada.daemon.questions.at(-1)?.model).toMatch(/^anthropic/);
  // Free hosts may keep what they are asked.
  await vendorAfter({ blocked_vendors: ["google", "openai", "anthropic"] });
  expect(ada.daemon.questions.at(-1)?.model).toBe("nvidia/nemotron-3-ultra-550b-a55b");
});

test("while no model is chosen, a computer asks the vendor that the account prefers, and with One AI nobody else", async () => {
  const { ada, vendorAfter } = await startWithTwoVendors();
  expect(await vendorAfter({ favorite_vendors: ["google"] })).toBe("google");
  // The favorites are emptied in the same save, so that Google can be chosen through
  // `ai_preference` alone.
  expect(await vendorAfter({ favorite_vendors: [], ai_preference: "solo:google" })).toBe("google");
  // The refusal holds for the next question only. OpenAI is connected and could step in, so the
  // error shows that nobody else is asked.
  ada.daemon.answerNext({ status: 402 });
  await expect(ask(ada)).rejects.toThrow("Google is used up");
});

test.each<[string, object, string[]]>([
  ["the account has Ollama alone answer", { ai_preference: "solo:ollama" }, ["ollama"]],
  ["that one is closed", { ai_preference: "solo:ollama" }, []],
  ["Ollama is the favorite vendor", { favorite_vendors: ["ollama"] }, ["ollama"]],
])("no vendor with a key gets a question where %s", async (_, fields, answering) => {
  const ada = await startComputer(startService());
  // A model for each vendor that should answer. With an empty list there is no local model, which
  // stands for a closed Ollama.
  ada.daemon.localModels.push(...answering.map(() => ({ name: "qwen3:8b" })));
  await ada.daemon.connect("openai");
  await ada.signIn();
  await saveOnWeb(ada, fields);
  await ada.daemon.syncAccount();
  const before = ada.daemon.questions.length;
  // If Ollama is closed the question fails, and the message must say what to do. If it answers,
  // the handler doesn't run, and the check below decides alone.
  await ask(ada).catch((failure) => expect(String(failure)).toContain("Start it"));
  // Compared from `before` on, the list must be exactly the expected one: `["ollama"]` or nothing.
  // OpenAI has a key and would show up here if it stood in.
  expect(ada.daemon.questions.slice(before).map(({ vendor }) => vendor)).toEqual(answering);
});

test("while no model is chosen, the next connected vendor answers for one whose balance is used up", async () => {
  const { daemon } = await startSignedIn();
  await daemon.connect("google");
  await daemon.connect("mistral");
  const send = () => {
    // One refusal for each call: the first vendor asked gets it, and whoever is asked next answers
    // as usual.
    daemon.answerNext({ status: 402 });
    return createChatRuntimeProvider(daemon.client).send({
      ...{ sessionId: "s", prompt: "Hello", messages: [], mode: "single" },
      ...{ contextEnabled: false, saveHistory: false },
    });
  };
  // `destinations` names the vendor that refused as well, since the prompt has gone there too.
  expect(await send()).toMatchObject({
    vendor: "mistral",
    destinations: [{ vendor: "google" }, { vendor: "mistral" }],
  });
  // Mistral is still connected, but a model chosen by hand is kept to: the same refusal now ends
  // in an error.
  await daemon.client.request("SELECT_MODEL", GEMINI);
  await expect(send()).rejects.toThrow("Google is used up");
});

test("while no model is chosen, no vendor answers for a starred model on this computer that fails", async () => {
  const { daemon } = await startSignedIn();
  await daemon.connect("google");
  daemon.localModels.push({ name: "qwen3:8b" });
  const models = createModelCatalogProvider(daemon.client);
  await models.list();
  await models.setFavorite({ vendor: "ollama", modelId: "qwen3:8b", favorite: true });
  // Google is connected and nothing is selected, so it would be the obvious one to step in. A
  // question meant for this computer must not go out just because the local model failed.
  daemon.answerNext({ status: 400 });
  const asked = createChatRuntimeProvider(daemon.client).send({
    ...{ sessionId: "s", prompt: "Hello", messages: [], mode: "single" },
    ...{ contextEnabled: false, saveHistory: false },
  });
  await expect(asked).rejects.toThrow("Ollama");
  expect(daemon.questions.at(-1)?.vendor).toBe("ollama");
});

test("models chosen on one computer hold on the web and on the other, and this computer's own return", async () => {
  const cloud = startService();
  const ada = await startComputer(cloud);
  // Started with Ada's browser, so both computers belong to one account.
  const laptop = await startComputer(cloud, ada.browser);
  const models = modelsOf(ada);
  // Chosen before signing in, so these two are the computer's own. They must neither flow into the
  // account nor be lost, as the end of the test shows.
  await models.select(GEMINI);
  await models.setFavorite({ ...GEMINI, favorite: true });
  await ada.signIn();
  expect(await models.list()).toMatchObject({ favorites: [], source: "cloud", stale: false });

  // It has a display name, which the window's own calls don't send. Adding a second favorite must
  // keep this entry whole and put the new one after it.
  const starredOnWeb = { vendor: "mistral", model_id: "mistral-small-latest", display_name: "Small" };
  await saveOnWeb(ada, { favorite_models: [starredOnWeb] });
  expect(await models.select(MINI)).toEqual({ selected: MINI, synced: true });
  await models.setFavorite({ ...MINI, favorite: true });
  await models.setFallbacks({ models: [GEMINI] });
  expect(await readOnWeb(ada)).toMatchObject({
    default_model: onWeb(MINI),
    favorite_models: [starredOnWeb, onWeb(MINI)],
  });

  // Only Google is connected at first, so the selected OpenAI model can't be asked here.
  await laptop.daemon.connect("google");
  await laptop.signIn();
  await laptop.daemon.syncAccount();
  // It has no key for the selected model, so the account's chain stands in.
  expect((await ask(laptop)).model).toBe(GEMINI.modelId);
  await laptop.daemon.connect("openai");
  // Connecting the vendor is enough. No new sync is called, as the laptop already knows the
  // account's choice.
  expect((await ask(laptop)).model).toBe(MINI.modelId);

  // Read while a model is still selected, to learn in advance which one the laptop will take when
  // the choice is automatic.
  const taken = (await modelsOf(laptop).list()).automatic;
  expect(taken).toBeDefined();
  expect(await models.selectAutomatic()).toEqual({ synced: true });
  // "Nothing chosen" has two forms: the window leaves `selected` out, and the web app gets null.
  expect([(await models.list()).selected, (await readOnWeb(ada)).default_model]).toEqual([undefined, null]);
  expect((await ask(laptop)).model).toBe(taken?.modelId);

  await ada.signOut();
  // Gemini and its star return from the time before signing in. The fallbacks were set while
  // signed in, so they were the account's and go with it.
  expect(await models.list()).toMatchObject({
    selected: GEMINI,
    favorites: [GEMINI],
    fallbacks: [],
    source: "cache",
    stale: false,
  });
});

test("the web's default model and the shared settings' model are one", async () => {
  const ada = await startSignedIn();
  const commands = createSharedCommandsProvider(ada.daemon.client);
  await ada.daemon.connect("google");
  await saveOnWeb(ada, { default_model: onWeb(GEMINI) });
  expect((await commands.state()).state).toMatchObject({
    vendor: "google",
    model: GEMINI.modelId,
    revision: 1,
  });
  expect((await ask(ada)).model).toBe(GEMINI.modelId);

  // Only the vendor is named. Which of its models gets chosen is read back below and compared with
  // what the account has.
  await commands.execute({ args: { vendor: "mistral" }, confirmed: true });
  const { selected } = await modelsOf(ada).list();
  expect((await readOnWeb(ada)).default_model).toEqual({ vendor: "mistral", model_id: selected?.modelId });

  // On a slow line, the model that was picked by hand a moment before would arrive last.
  const send = fetch;
  const spy = vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    // Only the hand-picked choice waits 300 ms. All other requests go through at once and could
    // overtake it.
    if (String(input).endsWith("/v1/account/choices") && init?.method === "PATCH") await pause(300);
    return send(input, init);
  });
  onTestFinished(() => spy.mockRestore());
  const picked = modelsOf(ada).select(GEMINI);
  // The command may start only when the first change is on its way. Otherwise there would be no
  // race, and the test would pass without showing anything.
  await vi.waitFor(() => expect(spy.mock.calls.some(([, init]) => init?.method === "PATCH")).toBe(true));
  await commands.execute({ args: { vendor: "mistral" }, confirmed: true });
  await picked;
  expect((await readOnWeb(ada)).default_model).toMatchObject({ vendor: "mistral" });

  // Clearing the web's default must clear both views, as they are two faces of one choice.
  await saveOnWeb(ada, { default_model: null });
  expect((await commands.state()).state).not.toHaveProperty("vendor");
  expect(await modelsOf(ada).list()).not.toHaveProperty("selected");
});

test("the account's privacy modes hold, for the core too, but one that it never saved weakens nothing", async () => {
  const ada = await startComputer(startService());
  const { daemon } = ada;
  const core = createPrivacySettingsStore({
    client: daemon.client,
    getFilePath: () => join(daemon.folder, "privacy.json"),
  });
  // The core hears of changes through this subscription, so the checks that follow a change must
  // wait for it with `vi.waitFor`.
  onTestFinished(followDaemon(daemon.client, "FOLLOW_PRIVACY_SETTINGS", core.take, { retryMs: 20 }));
  const own = { cloudMode: "private", redactionMode: "strict" };
  await setPrivacy(ada, own);
  await daemon.connect();
  await ada.signIn();
  await daemon.syncAccount();
  // The account has saved no mode yet. Its silence doesn't count as a choice, so the computer's
  // stricter settings stay.
  expect(await core.read()).toMatchObject(own);
  expect((await ask(ada)).text).not.toContain("ben@example.org");

  await saveOnWeb(ada, { pseudonymizer_mode: "off" });
  await daemon.syncAccount();
  const { text } = await ask(ada);
  // The account's Off lets the address through. The password still stays here, because Off hasn't
  // been confirmed on this computer.
  expect(text).toContain("ben@example.org");
  expect(text).not.toContain("lanternfish");
  // The account saved one of two modes, so only that one changes. `cloudMode` remains the
  // computer's own.
  await vi.waitFor(async () => expect(await core.read()).toMatchObject({ ...own, redactionMode: "off" }));

  const chosen = { cloudMode: "smart", redactionMode: "balanced" };
  // While signed in, a change made here is the account's: the web app reads it under its own names
  // for the two modes.
  expect(await setPrivacy(ada, chosen)).toMatchObject({ ...chosen, waitsForAccount: false });
  expect(await readOnWeb(ada)).toMatchObject({
    default_privacy_mode: "smart",
    pseudonymizer_mode: "balanced",
  });

  // Signing out by hand brings back what was set before signing in, not the last modes of the
  // account.
  await ada.signOut();
  await vi.waitFor(async () => expect(await core.read()).toMatchObject(own));
});

test("the account's Private memory stops the command-line tool's capture too", async () => {
  const ada = await startSignedIn();
  const db = openDatabase(dataFolderOf(ada.daemon.tokenPath));
  onTestFinished(() => void db.close());
  // Built anew for each call on a second connection to the daemon's database, so the answer comes
  // from what is stored and not from the daemon's memory.
  const mayCapture = () => createPrivacy({ documents: createDocuments(db), now: Date.now }).mayCapture();
  expect(mayCapture()).toBe(true);
  await saveOnWeb(ada, { default_privacy_mode: "private" });
  await ada.daemon.syncAccount();
  expect(mayCapture()).toBe(false);
});

test("offline, a mode or model holds at once, says that it waits and arrives later; a list is refused", async () => {
  const ada = await startSignedIn();
  const { daemon, line } = ada;
  const models = modelsOf(ada);
  line.cut();
  expect(await setPrivacy(ada, { cloudMode: "private" })).toMatchObject({
    cloudMode: "private",
    waitsForAccount: true,
  });
  expect((await models.select(MINI)).synced).toBe(false);
  // A mode or a model is one value that can be sent later. A change to a list is refused while the
  // account is out of reach, and the star doesn't appear below either.
  await expect(models.setFavorite({ ...MINI, favorite: true })).rejects.toThrow("can't be reached");
  // The restart shows that what waits has been stored: the model still holds afterwards, and both
  // choices arrive once the line is back.
  await daemon.restart();
  expect(await models.list()).toMatchObject({ selected: MINI, favorites: [], source: "cache", stale: true });

  await line.mend();
  await daemon.syncAccount();
  expect(await readOnWeb(ada)).toMatchObject({ default_privacy_mode: "private", default_model: onWeb(MINI) });

  // From here on the computer keeps to itself. The Off that follows is chosen in that state and
  // must not reach an account, neither Ada's now nor Ben's after he signs in.
  await setPrivacy(ada, { localPrivateMode: true });
  await setPrivacy(ada, { redactionMode: "off" });
  await expect(models.setFallbacks({ models: [GEMINI] })).rejects.toThrow("local only");
  await ada.signOut();
  const ben = await register(ada.cloud, "ben@example.org");
  await setPrivacy(ada, { localPrivateMode: false });
  await ada.signIn(ben);
  await daemon.syncAccount();
  // The same reader serves both accounts, with the browser swapped. The mode must be missing, not
  // merely different.
  for (const browser of [ada.browser, ben])
    expect(await readOnWeb({ ...ada, browser })).not.toHaveProperty("pseudonymizer_mode");
});

// Both directions are tried, so that neither "the computer wins" nor "the web wins" could pass:
// the stricter value has to win on either side.
test.each([
  ["off", "strict"],
  ["strict", "off"],
])("of %s chosen offline and %s chosen on the web meanwhile, the safer one holds", async (here, there) => {
  const ada = await startSignedIn();
  ada.line.cut();
  await setPrivacy(ada, { redactionMode: here });
  // The cut line is the computer's. The browser still reaches the account, which is how the two
  // choices come to differ.
  await saveOnWeb(ada, { pseudonymizer_mode: there });
  await ada.line.mend();
  await ada.daemon.syncAccount();
  expect([(await readPrivacy(ada)).redactionMode, (await readOnWeb(ada)).pseudonymizer_mode]).toEqual([
    "strict",
    "strict",
  ]);
});

test("the web's Off holds for the very next turn, and hides keys until it is confirmed on this computer", async () => {
  const ada = await startSignedIn();
  await ada.daemon.connect();
  const hasKey = async () => (await ask(ada)).text?.includes(KEY);
  // No sync is called before the question, so the turn itself must learn of the change.
  await saveOnWeb(ada, { pseudonymizer_mode: "off" });
  // The address stands as typed, and where the key was there is a bracket: without confirmation,
  // Off still hides secrets.
  expect((await ask(ada)).text).toMatch(/ben@example.org with the key \[/);
  expect(await ada.daemon.client.request("GET_PRIVACY_STATE")).toMatchObject({ hidesOnlySecrets: true });

  expect(await setPrivacy(ada, { redactionMode: "off" })).toMatchObject({ hidesOnlySecrets: false });
  expect(await hasKey()).toBe(true);
  // The confirmation is good for the Off it was given for. Once the web goes to strict and back to
  // Off, the key is hidden again until somebody confirms here anew.
  for (const pseudonymizer_mode of ["strict", "off"]) {
    await saveOnWeb(ada, { pseudonymizer_mode });
    expect(await hasKey()).toBe(false);
  }
});

test("with Off, what is typed leaves as it stands, and a key in a file that goes along stays hidden", async () => {
  const ada = await startSignedIn();
  await ada.daemon.connect();
  await setPrivacy(ada, { redactionMode: "off" });
  const answer = {
    role: "assistant" as const,
    content: "It is called with API_KEY=8f7993a61ade9588da32ac2fb41aeea5.",
  };
  // Sent directly instead of through `ask`, since it needs an earlier answer and a file's text
  // next to the prompt.
  await ada.daemon.client.request("ORCHESTRATE_CHAT", {
    prompt: `How do I call it with ${KEY}?`,
    messages: [{ role: "user", content: `My key is ${KEY}.` }, answer],
    context_text: "--- deploy.md ---\nAPI_KEY=8f7993a61ade9588da32ac2fb41aeea5\nPassword: lanternfish",
    allow_context: true,
  });
  const raw = ada.daemon.questions.at(-1)?.raw ?? "";
  // Three pieces mean that the key occurs exactly twice: once in the prompt and once in the user's
  // earlier message. Both were typed, so both go out.
  expect(raw.split(KEY)).toHaveLength(3);
  // The file's name shows that the file did go along. Without it, the check below would also pass
  // if the file had been dropped.
  expect(raw).toContain("deploy.md");
  // This covers the assistant's earlier answer too, which repeats the file's key: it wasn't typed
  // by the user.
  expect(raw).not.toMatch(/8f3a1c9d|lanternfish/);
});

test.each([
  ["balanced", "strict"],
  ["strict", "off"],
])("a session that ends by itself weakens nothing: %s here, %s in the account", async (here, there) => {
  const ada = await startComputer(startService());
  await setPrivacy(ada, { redactionMode: here });
  await ada.signIn();
  await ada.daemon.connect("openai");
  const local = { vendor: "ollama", modelId: "qwen3:8b" };
  // The two redaction modes differ so that each side is the stricter one once. In the first case
  // the account's strict must stay, in the second the computer's own.
  await saveOnWeb(ada, {
    ...{ default_privacy_mode: "private", pseudonymizer_mode: there },
    default_model: onWeb(local),
  });
  await ada.daemon.syncAccount();
  // Deleting the account ends the session from outside. Unlike a sign-out by hand, nobody at the
  // computer has asked for its old settings back.
  await ada.browser.delete("/v1/auth/me", { confirm: "DELETE" });
  await ada.daemon.syncAccount();
  expect(await ada.daemon.client.request("GET_PRIVACY_STATE")).toMatchObject({
    cloudState: "signed-out",
    cloudMode: "private",
    redactionMode: "strict",
  });
  // The account's local model stays selected as well. OpenAI is connected, and without this the
  // next question could go there.
  expect((await modelsOf(ada).list()).selected).toEqual(local);
});
