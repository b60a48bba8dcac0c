/** The daemon keeps to the privacy settings and to the user's choices, whoever asks. */

import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { OF_OTHERS_TEXTS } from "#common/memory.ts";
import {
  CREDENTIALS,
  HARMLESS,
  PERSONAL,
  type Sample,
  STRICT_DETAILS,
} from "#common/redaction/testing/samples.ts";
import { createFileRecall } from "#core/files/fileRecall.ts";
import { readProjectContext } from "#core/privatemode/projectContext.ts";
import { createUsageBook, priceCall } from "#core/privatemode/usageBook.ts";
import type { IpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { createNaturalCommandProvider } from "#core/runtime/models/naturalCommand.ts";
import { createSharedCommandsProvider } from "#core/runtime/models/sharedCommands.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { createUsageDashboardProvider } from "#core/runtime/usage/usageDashboard.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory } from "#node/history/history.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";

/**
 * Each test gets a daemon of its own. The helpers below read this variable when they are called,
 * not when they are defined, so they reach the daemon of the running test.
 */
let daemon: TestDaemon;
beforeEach(async () => {
  daemon = await startTestDaemon(() => "Twelve.");
});
// The daemon stops before its log is looked at, so lines written while it shuts down count too. A
// test that expects a log line has to take it out of the list itself, or it fails here.
afterEach(async () => {
  await daemon.stop();
  expect(daemon.logged).toEqual([]);
});

/**
 * Each call makes a new provider, so nothing a provider remembers passes from one turn to the
 * next. History is not saved either, so turns leave no chat behind for later ones. The default
 * prompt shares no word with the captured memories: what turns up beside it was not found by its
 * words.
 */
const turn = (prompt = "2+2?", files?: Parameters<typeof createChatRuntimeProvider>[1]) =>
  createChatRuntimeProvider(daemon.client, files).send({
    sessionId: "s",
    prompt,
    messages: [],
    mode: "single",
    contextEnabled: true,
    saveHistory: false,
  });
/**
 * Client and session together make the id by which a project pins the conversation: session
 * "boiler" becomes "t:boiler".
 */
const capture = (session: string, payload: string) =>
  daemon.client.request("CAPTURE", {
    vendor_session_id: session,
    client: "t",
    payload_kind: "prompt",
    payload,
  });

test("data that cannot be read takes no privacy setting with it", async () => {
  const { request } = daemon.client;
  await daemon.connect();
  await request("SET_PRIVACY_SETTINGS", { localPrivateMode: true, redactionMode: "strict" });
  const file = join(dataFolderOf(daemon.tokenPath), "runtime.sqlite");
  // The callback overwrites the database in the course of the restart. The 6,993 bytes of plain
  // text lack the header with which every SQLite file begins, so they can't be opened as a
  // database.
  await daemon.restart({}, () => writeFileSync(file, "damaged".repeat(999)));
  // The cloud mode is expected here although the test has never set it: after the loss the answer
  // is the strict value for each setting, not just for the two chosen above.
  const strictest = { localPrivateMode: true, cloudMode: "private", redactionMode: "strict" };
  const told = { ...strictest, dataSetAside: expect.stringContaining("damaged-") };
  expect(await request("GET_PRIVACY_SETTINGS")).toMatchObject(told);
  // Taking the line out with splice also empties the log for the check after the test. The
  // restarts that follow therefore have to stay silent: the loss is logged once, while the
  // settings go on telling of it.
  expect(daemon.logged.splice(0)).toEqual([expect.stringContaining("set aside")]);
  await daemon.restart();
  expect(await request("GET_PRIVACY_SETTINGS")).toMatchObject(told);

  // One choice loosens nothing else, and is the end of the matter.
  await request("SET_PRIVACY_SETTINGS", { localPrivateMode: false });
  // The restart shows that the choice was stored and is not merely remembered by the running
  // process.
  await daemon.restart();
  const chosen = await request("GET_PRIVACY_SETTINGS");
  expect(chosen).toMatchObject({ ...strictest, localPrivateMode: false });
  // A partial match overlooks additional properties, so the absence of the notice needs a check of
  // its own.
  expect(chosen).not.toHaveProperty("dataSetAside");
  // The vendor's key lay elsewhere, and still answers.
  await daemon.signIn();
  const { result } = await request("ORCHESTRATE_CHAT", { prompt: "Where do the geese go?", mode: "single" });
  expect(result?.vendor).toBe("openai");
});

test("with local only, the service hears only what the user asks of the account, and a routine reads no page", async () => {
  const heard: string[] = [];
  // The service answers every request with an empty object and notes method and path. Anything the
  // daemon sends there, even a call whose failure it would swallow, leaves a trace in the list.
  const service = createServer(({ method, url }, response) => {
    heard.push(`${method} ${url}`);
    response.setHeader("content-type", "application/json").end("{}");
  });
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  // Closing alone only refuses new connections. Those kept alive by the daemon have to be ended
  // too, or the server would linger after the test.
  onTestFinished(() => service.close().closeAllConnections());
  const { request } = daemon.client;
  // The setting comes before the sign-in, so the requests of the sign-in itself already fall under
  // it.
  await request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  await daemon.signIn(`http://127.0.0.1:${(service.address() as AddressInfo).port}`);

  expect(await request("CREATE_PROJECT", { title: "Diary" })).toMatchObject({ synced: false });
  expect(await request("LIST_PROJECTS")).toMatchObject({ stale: false, projects: [{ title: "Diary" }] });
  await expect(request("LIST_ROOMS", { spaceId: "of-the-account" })).rejects.toMatchObject({
    daemonCode: "LOCAL_ONLY",
  });
  // The answers are of no interest here. These commands run so that a request of theirs to the
  // service would show up in the final list.
  for (const command of ["GET_PRIVACY_STATE", "ACCOUNT_ACCESS", "GET_USAGE_DASHBOARD", "LIST_TEAMS"] as const)
    await request(command);
  const { routine } = await request("IMPORT_ROUTINE", {
    yaml: `meta: { tesk: "0.3.0", kind: routine, id: "@me/news", version: "0.1.0" }
schedule: { cron: "0 9 * * *", timezone: UTC }
inputs: [{ type: web, url: "https://news.invalid/" }]
prompt: What is new?`,
  });
  // Names under "invalid" are reserved and never resolve, so reading the page would fail in any
  // case. The output must therefore name the setting as the reason, not just report an error.
  expect(await request("RUN_ROUTINE_NOW", { id: (routine as { id: string }).id })).toMatchObject({
    status: "error",
    output: expect.stringContaining("local only"),
  });

  await request("EXPORT_ACCOUNT_DATA", { outputPath: `${daemon.folder}/export.json` });
  await request("LOGOUT");
  // The comparison covers order and number as well: projects, rooms, teams, usage and the routine
  // have added nothing between the sign-in and the export.
  expect(heard).toEqual(["GET /api/v1/auth/me", "GET /api/v1/auth/export", "POST /api/v1/auth/logout"]);
});

test("an account's export is saved as it comes, since it can be longer than any text; cut off, it leaves the earlier one", async () => {
  // Neither half is valid JSON by itself; joined they are. A file that holds only the first half
  // can thus be told from a whole one.
  const [beginning, end] = ['{"conversations":[{"blob":"Geese', '"}]}'];
  let isCut = false;
  const service = createServer(({ url }, response) => {
    response.setHeader("content-type", "application/json");
    if (url !== "/api/v1/auth/export") return response.end("{}");
    // No content length is sent, so the body goes out in chunks and is complete only with the
    // closing chunk. Destroying the connection after the first write leaves that out, which the
    // reader can tell from a regular end.
    return response.write(beginning, () => (isCut ? response.destroy() : response.end(end)));
  });
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => service.close().closeAllConnections());
  await daemon.signIn(`http://127.0.0.1:${(service.address() as AddressInfo).port}`);
  const outputPath = join(daemon.folder, "account.json");
  const save = () => daemon.client.request("EXPORT_ACCOUNT_DATA", { outputPath });
  const whole = beginning + end;
  // The text is plain ASCII, so its length in characters is also its length in bytes: 32 and 4
  // make 36.
  expect(await save()).toEqual({ exported: true, bytes: whole.length });
  isCut = true;
  await expect(save()).rejects.toThrow("can't be reached");
  // The second attempt received the beginning too, yet the file still holds the first export. What
  // arrives must not go over the earlier file before it is complete.
  expect(readFileSync(outputPath, "utf8")).toBe(whole);
});

test("pinned memories are always listed, are alone in the figure, and go with every turn", async () => {
  const projects = createProjectWorkspaceProvider(daemon.client);
  await capture("boiler", "The boiler is a Vesuvio 9.");
  for (let count = 0; count < 5; count++) await capture(`farm${count}`, "The farm has geese.");
  const { id } = await projects.create({ title: "Farm", memoryScopeIds: ["t:boiler", "private:gone"] });
  await projects.activate({ id });
  // The limit counts only the unpinned candidates: of the five farm chats two are listed, and the
  // pinned one comes on top, which makes three items.
  const { items, tokenEstimate } = await projects.preview({ id, candidateLimit: 2 });
  expect(items.map(({ included }) => included)).toEqual([true, false, false]);
  expect(tokenEstimate).toBe(items[0]?.tokenEstimate);
  // The other one is gone, and the window tells of none that stays behind.
  expect((await projects.list()).projects).toMatchObject([{ pinnedCount: 1 }]);

  await daemon.signIn();
  await daemon.connect();
  // The question is about neither boiler nor farm, so the boiler can be there only because it is
  // pinned. The exact list also rules out that a farm chat comes along.
  expect((await turn()).context.sources).toEqual([{ id: "t:boiler", title: "The boiler is a Vesuvio 9." }]);
  expect(daemon.questions.at(-1)?.system).toContain("Vesuvio 9");
});

test("only the user's chain stands in for a model without a key, and the shared settings name who answers", async () => {
  await daemon.signIn();
  await daemon.connect("openai");
  await daemon.connect("mistral");
  const models = createModelCatalogProvider(daemon.client);
  const catalogue = (await models.list()).models;
  // A vendor that the catalogue lacks would give two empty strings instead of an error, so the
  // names used below have to be in it, with or without a key.
  const firstOf = (name: string) => {
    const { vendor = "", modelId = "" } = catalogue.find((model) => model.vendor === name) ?? {};
    return { vendor, modelId };
  };
  await models.select(firstOf("anthropic"));
  // Two other vendors have keys at this point, but no chain names them. The turn has to fail
  // rather than send the question to a vendor the user has not chosen.
  await expect(turn()).rejects.toMatchObject({ code: "PROVIDER_NOT_CONNECTED" });
  await daemon.client.request("LOGOUT");
  await models.select(firstOf("anthropic"));
  // The chain names only mistral. Openai was connected earlier and must still not step in.
  await models.setFallbacks({ models: [firstOf("mistral")] });
  // This computer's own choices hold until the account has answered.
  await daemon.signIn();
  expect((await turn()).vendor).toBe("mistral");

  await daemon.client.request("LOGOUT");
  const shared = createSharedCommandsProvider(daemon.client);
  await shared.execute({ args: { vendor: "openai" }, confirmed: true });
  await daemon.signIn();
  expect((await turn()).vendor).toBe("openai");
  await daemon.client.request("LOGOUT");
  await models.select(firstOf("mistral"));
  // The selection was made through the catalogue's provider and is read through the shared one, so
  // both have to rest on the same stored choice.
  expect((await shared.state()).state.vendor).toBe("mistral");
});

test("whoever renews a vendor's key goes on with that vendor", async () => {
  await daemon.connect("openai");
  await daemon.connect("mistral");
  await daemon.signIn();
  expect((await turn()).vendor).toBe("openai");
  // Connecting a second time stands for the renewal. It must not move openai behind mistral, or
  // the next turn would change vendors unasked.
  await daemon.connect("openai");
  expect((await turn()).vendor).toBe("openai");
});

test("while no model is chosen, the fallback chain stands in for the usual one and does not take its place", async () => {
  await daemon.connect("openai");
  await daemon.connect("mistral");
  const models = createModelCatalogProvider(daemon.client);
  const { models: catalogue, automatic } = await models.list();
  const { vendor = "", modelId = "" } = catalogue.find((model) => model.vendor === "mistral") ?? {};
  await models.setFallbacks({ models: [{ vendor, modelId }] });
  // The usual model is compared with what the list reported before the chain was set, so the test
  // depends on no particular model.
  expect((await models.list()).automatic).toEqual(automatic);
  // This computer's own choices hold until the account has answered.
  await daemon.signIn();
  expect((await turn()).vendor).toBe("openai");
  // Only the next answer is a refusal, with the status for "payment required". The same turn then
  // passes on to mistral, so the caller sees an answer and no error.
  daemon.answerNext({ status: 402 });
  expect((await turn()).vendor).toBe("mistral");
});

test("no part of a key leaves where a file, a memory or a title is cut", async () => {
  // The key has 48 characters. The filler is cut - 27 long and " geese " adds 7, so the key begins
  // at cut - 20. With a cut at 79 it begins at 59, and the characters 59 to 78 would remain: a
  // piece of a key that has to be recognised before the text is shortened.
  const key = `sk-proj-${"aB3dE5fG7h".repeat(4)}`;
  /** The key's first 20 characters stand before the cut: too few to be known as one. */
  const withKeyAt = (cut: number) => `${"the ".repeat(cut).slice(0, cut - 27)} geese ${key} and more`;
  const path = `${daemon.folder}/files`;
  mkdirSync(path);
  writeFileSync(`${path}/farm.py`, withKeyAt(16_384));
  // The six characters of "user: " count towards the 8,000, so the payload itself meets the cut at
  // 7,994 and the key has to lie that much earlier.
  await capture("pinned", withKeyAt(8_000 - "user: ".length));
  await capture("recalled", withKeyAt(400));
  await capture("titled", withKeyAt(79));
  const projects = createProjectWorkspaceProvider(daemon.client);
  await projects.activate(await projects.create({ title: "Farm", memoryScopeIds: ["t:pinned"] }));
  await daemon.signIn();
  await daemon.connect();

  const files = createFileRecall(async () => [{ path, sourceType: "folder" }]);
  // Passes on the first file chosen for the question. Where none is found, empty text without
  // paths makes sure that the file does not count as a source.
  const getContext = async (question: string) => {
    const [found] = await files.choose(question);
    return { text: found?.text ?? "", paths: found ? [found.path] : [] };
  };
  // A question waits only a moment for the words of new conversations.
  const countContext = async () => (await turn("How many geese?", { getContext })).context.count;
  // The file and the three memories make four. Waiting for all of them matters: with one still
  // absent, the check below would say nothing about its cut. Each try sends a turn, so the last
  // question is the one that held all four.
  await expect.poll(countContext).toBe(4);
  // The pattern also finds a mere beginning of the key. If no question had been sent at all, the
  // result would be undefined instead of null, and the check would fail.
  expect(daemon.questions.at(-1)?.system.match(/sk-proj.*/g)).toBeNull();
});

test.each<[mode: "balanced" | "strict", hidden: readonly Sample[], left: readonly Sample[]]>([
  ["balanced", [...CREDENTIALS, ...PERSONAL], STRICT_DETAILS],
  ["strict", [...CREDENTIALS, ...PERSONAL, ...STRICT_DETAILS], []],
])(
  "in the mode %s a vendor gets what the shared samples let through",
  async (redactionMode, hidden, left) => {
    await daemon.client.request("SET_PRIVACY_SETTINGS", { redactionMode });
    await daemon.signIn();
    await daemon.connect();
    // All samples travel in one prompt, one below the other, so hiding one must not swallow its
    // neighbours.
    await turn(
      [...hidden, ...left]
        .map(([text]) => text)
        .concat(HARMLESS)
        .join("\n"),
    );
    const received = daemon.questions.at(-1)?.turns.at(-1)?.content ?? "";
    // A sample begins with its whole text, and the secrets in it follow. Only these must be gone;
    // the words around them may stay.
    for (const secret of hidden.flatMap(([, ...secrets]) => secrets)) expect(received).not.toContain(secret);
    // The harmless texts have to arrive unchanged. In the strict mode nothing else is left to look
    // for, and they keep an empty message from passing.
    for (const text of [...left.map(([text]) => text), ...HARMLESS]) expect(received).toContain(text);
  },
);

test("a project's preferred vendors lead only while no model is selected", async () => {
  await daemon.connect("openai");
  await daemon.connect("mistral");
  const projects = createProjectWorkspaceProvider(daemon.client);
  await projects.activate(await projects.create({ title: "Farm", preferredVendors: ["mistral"] }));
  await daemon.signIn();
  // Openai was connected first, so it is the active project's preference that brings mistral to
  // the front. The project stays active below, where the selection overrides it.
  expect((await turn()).vendor).toBe("mistral");
  await createModelCatalogProvider(daemon.client).select({ vendor: "openai", modelId: GPT });
  expect((await turn()).model).toBe(GPT);
});

test("a chat that a model on this computer has answered stays here when a key is added, until another is picked", async () => {
  daemon.localModels.push({ name: "qwen3:8b" });
  await daemon.signIn();
  // No earlier messages are sent and nothing is saved, so the name of the local model in the call
  // is all that tells who has answered before.
  const goOn = () =>
    createChatRuntimeProvider(daemon.client).send({
      sessionId: "s",
      prompt: "And then?",
      messages: [],
      mode: "auto",
      contextEnabled: false,
      saveHistory: false,
      answeredHere: "qwen3:8b",
    });
  await daemon.connect("openai");
  // A turn without that name goes to the new key's vendor. This shows that the local answer below
  // comes from the chat's past and not from a general preference.
  expect((await turn()).vendor).toBe("openai");
  expect(await goOn()).toMatchObject({ vendor: "ollama", model: "qwen3:8b" });
  await createModelCatalogProvider(daemon.client).select({ vendor: "openai", modelId: GPT });
  expect((await goOn()).model).toBe(GPT);
});

test("a request that is no command reaches no model where the window says so", async () => {
  await daemon.connect();
  // Connecting a vendor may already have put questions to it, so the number is compared with the
  // one before and not with zero.
  const before = daemon.questions.length;
  const { resolve } = createNaturalCommandProvider(daemon.client);
  expect(await resolve({ prompt: "What does Mara earn?", withoutModel: true })).toMatchObject({
    status: "rejected",
  });
  // This wording is understood without a model, so refusing the model does not turn commands off.
  // The count below covers both requests.
  expect(await resolve({ prompt: "use openai", withoutModel: true })).toMatchObject({
    args: { vendor: "openai" },
  });
  expect(daemon.questions).toHaveLength(before);
});

test("a private call is priced without the daemon, and counted once when it is back", async () => {
  const model = { vendor: "openai", modelId: GPT } as const;
  const counts = { model: GPT, usage: { prompt_tokens: 1_000, completion_tokens: 100 } };
  const usage = await priceCall({
    ...model,
    counts,
    sentLength: 4_000,
    receivedLength: 400,
    isWhole: true,
    latencyMs: 5,
  });
  expect(usage).toEqual({
    inputTokens: 1_000,
    outputTokens: 100,
    costUsd: expect.closeTo(0.004, 6),
    latencyMs: 5,
  });
  // All the books in this test share this file. It carries the calls not yet known to be booked
  // from one book to the next, as it would between two starts of the app.
  const filePath = `${daemon.folder}/unbooked.json`;
  // The daemon takes the call, and its reply comes too late.
  const away: Pick<IpcClient, "request"> = {
    // The real daemon finishes its work first, and only then is the reply replaced by an error.
    // The daemon has thus counted a call that the book must still take for unbooked.
    request: (command, args) =>
      daemon.client.request(command, args).then(() => Promise.reject(new Error("No reply in time."))),
  };
  await createUsageBook({ client: away, filePath }).book({ ...model, ...usage });
  const gone = { request: () => Promise.reject(new Error("The daemon is away.")) };
  // The other latency sets this second call apart from the first. It never reached the daemon, so
  // it has to be added later and not be taken for a repetition.
  await createUsageBook({ client: gone, filePath }).book({ ...model, ...usage, latencyMs: 6 });

  // The first round hands over what waits in the file, which brings the first call to the daemon a
  // second time. The count must be 2 and not 3. The second round, with a new book, shows that
  // nothing is handed over again.
  for (let starts = 0; starts < 2; starts++) {
    const { flush } = createUsageBook({ client: daemon.client, filePath });
    const { vendorSpend } = await createUsageDashboardProvider(daemon.client, flush).getUsageDashboard();
    expect(vendorSpend).toEqual([{ vendor: "openai", calls: 2, estimatedUsd: 2 * usage.costUsd }]);
  }
});

test("an answer that is too long for the window or a routine's record says that it is cut", async () => {
  await daemon.signIn();
  await daemon.connect();
  // The answer is 240,000 characters long. The checks look only at the last 80, since the note has
  // to stand at the end, where a reader would otherwise take the text for complete.
  daemon.answerWith(() => "geese ".repeat(40_000));
  expect((await turn()).content.slice(-80)).toContain("This answer is cut off.");
  const { request } = daemon.client;
  // After the sign-out the routine is imported on this computer and not into the account, so it is
  // the daemon's own record that has to be cut.
  await request("LOGOUT");
  const { routine } = await request("IMPORT_ROUTINE", {
    yaml: `meta: { tesk: "0.3.0", kind: routine, id: "@me/geese", version: "0.1.0" }
schedule: { cron: "0 9 * * *", timezone: UTC }
prompt: Count them.`,
  });
  const { output, costCents } = await request("RUN_ROUTINE_NOW", { id: (routine as { id: string }).id });
  expect(String(output).slice(-80)).toContain("This answer is cut off.");
  // The model has produced the whole answer, so a cut record must not make the run look free.
  expect(costCents).toBeGreaterThan(0);
});

// The first query is one word from the middle of the sentence. The second has two words that stand
// apart in it. In the third only one of the two occurs, and since every word has to be found, the
// result is nothing.
test.each([
  ["図書館", 1],
  ["東京 補強", 1],
  ["図書館 大阪", 0],
])("a search for %s finds %i inside a sentence without spaces", async (query, total) => {
  await capture("tokyo", "A note");
  await capture("tokyo", "東京の図書館では床の補強が必要です。");
  expect(await createConversationHistoryProvider(daemon.client).search({ query })).toMatchObject({ total });
});

test("a search finds what an import has brought that was cut off before its end", async () => {
  const { search } = createConversationHistoryProvider(daemon.client);
  // The conversation is written straight into the database and the connection closed at once.
  // Whatever an import would still do afterwards is left to the daemon's next start.
  await daemon.restart({}, () => {
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    const head = { id: "chatgpt:1", tool: "chatgpt", title: "Pond", timestamp: 1, source: "local" } as const;
    createHistory(db).importConversation(head, [{ role: "user", content: "Which geese?" }]);
    db.close();
  });
  // The daemon catches up after it has started, so the first searches may still come back empty.
  await expect.poll(() => search({ query: "geese" })).toMatchObject({ total: 1 });
});

test("what came here while one account was signed in goes along with no question of another's", async () => {
  // The service takes the token itself for the account's id. Whoever signs in with a given token
  // is the account of that name, so two tokens make two accounts.
  const service = createServer((request, response) => {
    const id = request.headers.authorization?.replace("Bearer ", "");
    response.end(JSON.stringify(request.url === "/api/v1/auth/me" ? { id } : {}));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void service.close());
  // The listener is added after the call to listen, but in the same turn of the event loop. The
  // event comes later, so it can't be missed.
  const { port } = await new Promise<AddressInfo>((resolve) =>
    service.on("listening", () => resolve(service.address() as AddressInfo)),
  );
  const signIn = (accessToken: string) =>
    daemon.signIn(`http://127.0.0.1:${port}`, { accessToken, refreshToken: null });
  // Both accounts import under the same conversation id. The second import therefore meets a
  // conversation that is already there and must add its account instead of being dropped as a
  // duplicate.
  const importChat = () => {
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    const head = { id: "chatgpt:1", tool: "chatgpt", title: "Flat", timestamp: 1, source: "local" } as const;
    createHistory(db).importConversation(head, [{ role: "user", content: "Ermintrude sells the flat." }]);
    db.close();
  };
  const isTold = async () => {
    await turn("What does Ermintrude do with the flat?");
    return daemon.questions.at(-1)?.system.includes("sells the flat");
  };
  await daemon.connect();
  await signIn("ines");
  // As an earlier release has kept it.
  const { user: _, ...kept } = JSON.parse((await daemon.secrets.getSecret("session")) ?? "");
  await daemon.secrets.setSecret("session", JSON.stringify({ ...kept, user: { email: "ines@example.org" } }));
  await daemon.restart();
  // The stored session no longer holds the account's id, so the daemon has to learn it from the
  // service again. The import waits for that, since it belongs to whoever is signed in.
  await expect.poll(() => daemon.client.request("AUTH_STATUS")).toMatchObject({ user: { id: "ines" } });
  importChat();
  await daemon.restart();
  expect(await isTold()).toBe(true);
  await daemon.client.request("LOGOUT");
  await signIn("rui");
  // The conversation still lies on this computer. Only the account has changed, and that alone has
  // to keep it out of the question.
  expect(await isTold()).toBe(false);
  // He has the same export.
  importChat();
  expect(await isTold()).toBe(true);
});

test("what a model on this computer has answered goes to no vendor by itself", async () => {
  const chat = createChatRuntimeProvider(daemon.client);
  // Unlike the general helper, this one saves history, so the daemon knows for each session which
  // model has answered it.
  const ask = async (sessionId: string, prompt: string) => {
    const choices = { mode: "single", contextEnabled: true, saveHistory: true } as const;
    await chat.send({ sessionId, prompt, messages: [], ...choices });
    return daemon.questions.at(-1);
  };
  await daemon.signIn();
  daemon.localModels.push({ name: "qwen3:8b" });
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  // The first chat is answered on this computer and holds the secret, the second asks for it
  // there, and the third asks a vendor the same.
  const [here, there, later] = Array.from({ length: 3 }, () => randomUUID()) as [string, string, string];
  const merger = "Which merger does Ermintrude plan?";
  await ask(here, "Ermintrude plans a merger with the swans.");
  expect((await ask(there, merger))?.system).toContain("with the swans");

  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: false, redactionMode: "strict" });
  await daemon.connect();
  // What another device has asked a vendor earlier may come here later.
  await daemon.client.request("CAPTURE", {
    ...{ vendor_session_id: here, client: "corvane-desktop", captured_at: "2020-01-01T10:00:00.000Z" },
    ...{ payload_kind: "response", payload: "Swans have wings.", raw_vendor: "openai" },
  });
  // The pattern spans the whole system text and allows no line break before the year. Any memory
  // added to it, even one without the secret, would break the match.
  expect(await ask(later, merger)).toMatchObject({
    vendor: "openai",
    system: expect.stringMatching(/^Today is [^\n]+ \d{4}\.$/),
  });
  // As it goes on from the Memory page, which knows of no model.
  expect(await ask(here, merger)).toMatchObject({ vendor: "ollama" });

  // Until another model is picked, with which it then goes on.
  const models = createModelCatalogProvider(daemon.client);
  // Until here the chat has stayed with the local model, although a vendor's reply was added to
  // it: that reply bears an earlier time than the local answer, and the order of arrival does not
  // count.
  await models.select({ vendor: "openai", modelId: GPT });
  expect(await ask(here, merger)).toMatchObject({ vendor: "openai" });
  await models.selectAutomatic();
  // By now openai has answered in this chat itself, so going back to the automatic choice does not
  // return it to the local model.
  expect(await ask(here, merger)).toMatchObject({ vendor: "openai" });
});

test("an earlier chat may quote somebody else's letter, while an added diary is the user's own", async () => {
  await daemon.signIn();
  await daemon.connect();
  const diary = { text: "--- Diary.md ---\nI had my tetanus shot in Linz.", paths: ["/Diary.md"] };
  const listen = async (question: string) => {
    await turn(question, { getContext: async () => diary });
    return daemon.questions.at(-1)?.system;
  };
  // This question has to come before the capture below. Only the diary goes along with it, so the
  // note about other people's texts has no reason to appear.
  const told = await listen("Where did I have my tetanus shot?");
  expect(told).toContain("in Linz");
  expect(told).not.toContain(OF_OTHERS_TEXTS);
  await capture("boiler", "The boiler is a Vesuvio 9.");
  // A question waits only a moment for the words of new conversations.
  await expect.poll(() => listen("Is the boiler a Vesuvio?")).toContain(OF_OTHERS_TEXTS);
});

test("nor does it where its chat is pinned to a project, which a model on this computer still knows", async () => {
  daemon.localModels.push({ name: "qwen3:8b" });
  await capture("merger", "Ermintrude plans a merger with the swans.");
  // The reply bears the name of the local model. This is what marks the whole chat, the user's own
  // message included, as one to be kept from vendors.
  await daemon.client.request("CAPTURE", {
    ...{ vendor_session_id: "merger", client: "t", raw_vendor: "ollama", model: "qwen3:8b" },
    ...{ payload_kind: "response", payload: "Noted." },
  });
  const projects = createProjectWorkspaceProvider(daemon.client);
  const farm = await projects.create({ title: "Farm", memoryScopeIds: ["t:merger"] });
  await projects.activate(farm);
  await daemon.signIn();
  await daemon.connect();
  await turn();
  expect(daemon.questions.at(-1)).toMatchObject({
    vendor: "openai",
    system: expect.not.stringContaining("swans"),
  });
  // Without the third argument the context leaves the pinned chat out; with it, as for a model on
  // this computer, the chat is there. The pin itself is kept in both cases.
  expect((await readProjectContext(daemon.client, farm.id)).pinned).toEqual([]);
  expect((await readProjectContext(daemon.client, farm.id, true)).pinned).toHaveLength(1);

  const models = createModelCatalogProvider(daemon.client);
  await models.list();
  await models.select({ vendor: "ollama", modelId: "qwen3:8b" });
  await turn();
  // The question is the same as before and does not mention the swans. Only the model has changed,
  // so the pin reaches it because it runs on this computer.
  expect(daemon.questions.at(-1)).toMatchObject({
    vendor: "ollama",
    system: expect.stringContaining("swans"),
  });
});
