/*
 * Drives a running test daemon through the application's own providers and checks which requests
 * leave it, to whom, and when they end. Most tests put local HTTP servers in the place of a vendor
 * or of the account's service, and then look at what arrived there or at the application's ledger.
 * Each test gets a fresh daemon that is already signed in, and ends with a check that nothing was
 * logged. New origins reach the daemon through `restart` or `signIn`, so these come before the
 * question that is to use them.
 */
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { asRecord } from "#common/normalise.ts";
import { followDaemonRequests } from "#core/privatemode/daemonRequests.ts";
import { createTraceLedger } from "#core/privatemode/traceLedger.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { createNaturalCommandProvider } from "#core/runtime/models/naturalCommand.ts";
import { createTeskBrelProvider } from "#core/runtime/teskBrel.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";

let daemon: TestDaemon;
/**
 * `serve` fills this, and the teardown empties it with `splice(0)`, so no server is closed a
 * second time after a later test.
 */
const servers: Server[] = [];
beforeEach(async () => {
  daemon = await startTestDaemon();
  await daemon.signIn();
});
afterEach(async () => {
  await daemon.stop();
  for (const server of servers.splice(0)) {
    // `close` only stops new connections. The calls that a test has left unanswered would stay
    // open without `closeAllConnections`.
    server.close();
    server.closeAllConnections();
  }
  expect(daemon.logged).toEqual([]);
});

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  servers.push(server);
  // Port 0 lets the system pick a free one, so the address can be read only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * `options` is spread last and so wins over the defaults; a client of its own gives a test another
 * time limit.
 */
const turn = (options: object = {}, client = daemon.client) =>
  createChatRuntimeProvider(client).send({
    sessionId: "s",
    prompt: "How many geese?",
    messages: [],
    mode: "single",
    contextEnabled: false,
    saveHistory: false,
    ...options,
  });

test("the call to a vendor ends when nobody waits for the answer any more", async () => {
  // Connecting sends the vendor a test question. The server below answers nothing, so this comes
  // before the restart that points the vendor to it.
  await daemon.connect();
  let asked = 0;
  let ended = 0;
  const openai = await serve((request, response) => {
    asked++;
    request.resume();
    // No answer is ever written, so "close" can only mean that the connection was dropped.
    response.on("close", () => ended++);
  });
  await daemon.restart({ origins: { openai } });
  await expect(turn({ mode: "compare" }, daemon.createClient(2_000))).rejects.toMatchObject({
    code: "RUNTIME_TIMEOUT",
  });
  expect(asked).toBeGreaterThan(1);
  // The hang-ups arrive after the client has given up, hence the wait. Every call has to end, not
  // just one of the several that "compare" starts.
  await vi.waitFor(() => expect(ended).toBe(asked));
});

test("a question in a command and a search by an action wait for their model, however long other calls may take", async () => {
  await daemon.connect("perplexity");
  // Both requests below take longer than this client's limit and must succeed nevertheless.
  const hasty = daemon.createClient(1);
  const { resolve } = createNaturalCommandProvider(hasty);
  expect(await resolve({ prompt: "How many geese?" })).toMatchObject({ status: "text" });
  const search = { actionName: "search_web", inputJson: '{"query": "geese"}' };
  expect((await createTeskBrelProvider(hasty).executeAction(search)).outputJson).toContain("geese");
});

test("what goes to a vendor or to the account's service stands in the application's list, also after the daemon was started anew", async () => {
  const ledger = createTraceLedger();
  const stop = followDaemonRequests(daemon.client, ledger, 20);
  await daemon.secrets.setSecret(
    "session",
    JSON.stringify({ origin: "https://cloud.test", accessToken: "key", refreshToken: null }),
  );
  // Their own hosts, played by a local server.
  const vendors = await serve((request, response) => {
    // One reply serves both hosts. As a usage reading it has no `caps`, so `exchange` throws
    // before it stores anything; the turn goes on, and the request still has to be listed.
    request.resume();
    response.setHeader("content-type", "application/json");
    response.end(JSON.stringify({ choices: [{ message: { content: "Twelve." } }] }));
  });
  // Taken before the stub is set, which would otherwise call itself.
  const { fetch } = globalThis;
  vi.stubGlobal("fetch", (input: string, init: RequestInit) =>
    fetch(input.replace(/^https:\/\/(api\.openai\.com|cloud\.test)/, vendors), init),
  );
  try {
    await daemon.restart({ origins: {} });
    const asked = { destination: "api.openai.com", plane: "private", summary: "POST /v1/chat/completions" };
    // Each try connects again and so sends another test question; `toContainEqual` does not mind
    // the duplicates.
    await vi.waitFor(async () => {
      await daemon.connect();
      expect(ledger.list()).toContainEqual(expect.objectContaining({ ...asked, preview: "Reply with OK." }));
    });
    await turn();
    // The day goes along.
    const question = expect.objectContaining({
      ...asked,
      preview: expect.stringMatching(/^How many geese\?/),
    });
    await vi.waitFor(() => expect(ledger.list()).toContainEqual(question));
    expect(ledger.list()).toContainEqual(
      expect.objectContaining({
        destination: "cloud.test",
        plane: "cloud",
        summary: "GET /api/v1/usage/desktop",
      }),
    );
  } finally {
    vi.unstubAllGlobals();
    stop();
  }
});

/** Of each question that the account's service gets, the model that it names. */
async function serveAccount() {
  const asked: unknown[] = [];
  const origin = await serve(async (request, response) => {
    // Only questions to a model are noted, so the daemon's usage readings do not disturb the
    // counts in the tests.
    if (request.url?.endsWith("/chat/completions")) asked.push(asRecord(await json(request)).model);
    request.resume();
    response.setHeader("content-type", "application/json");
    const choice = { message: { content: "Twelve." }, finish_reason: "stop" };
    response.end(JSON.stringify({ choices: [choice] }));
  });
  return { asked, origin };
}

test("a chat with a model on this computer does not go on at the account's service while that model is away", async () => {
  const { asked, origin } = await serveAccount();
  await daemon.signIn(origin);
  await turn();
  expect(asked).toEqual(["corvane/auto"]);
  await expect(turn({ answeredHere: "qwen3:8b" })).rejects.toThrow(
    "Start it, or pick another model by its name.",
  );
  // The refusal alone would not show that nothing was sent: the count has to stay at the one
  // question from before.
  expect(asked).toHaveLength(1);
});

test("while Ollama is closed, the account's service is asked for the model that was selected there, and for no vendor's", async () => {
  const { asked, origin } = await serveAccount();
  await daemon.client.request("LOGOUT");
  daemon.localModels.push({ name: "qwen3:8b" });
  const models = createModelCatalogProvider(daemon.client);
  await models.list();
  await models.select({ vendor: "ollama", modelId: "qwen3:8b" });
  await daemon.restart({}, () => {
    daemon.localModels.length = 0;
  });
  await daemon.signIn(origin);
  await turn();
  // The whole list is compared, so a second question for some other model would fail here too.
  expect(asked).toEqual(["ollama:qwen3:8b"]);
});

test("who has selected a vendor's model that the account's service has gets its answer, also while Ollama runs", async () => {
  const { asked, origin } = await serveAccount();
  await daemon.client.request("LOGOUT");
  daemon.localModels.push({ name: "qwen3:8b" });
  const models = createModelCatalogProvider(daemon.client);
  const { models: offered } = await models.list();
  await models.select({
    vendor: "openai",
    modelId: String(offered.find(({ vendor }) => vendor === "openai")?.modelId),
  });
  await daemon.signIn(origin);
  expect(await turn()).toMatchObject({ content: "Twelve." });
  // The local model stays in the list throughout, so the account's service is asked because of the
  // selection and not for want of a local model.
  expect(asked).toHaveLength(1);
});
