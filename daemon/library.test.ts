/*
 * Drives a running test daemon through the client providers that the window's features use, and
 * checks what comes back, what was stored and what the model vendors were asked. Each test gets
 * its own daemon in the shared variable, so tests can't see each other's data. Within a test the
 * order matters: vendors are connected and scripted answers set before the call that needs them,
 * and a restart in the middle shows what outlives the process. After each test the daemon is
 * stopped and must have logged nothing.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sumBy } from "#common/figures.ts";
import type { Payload } from "#core/bridge/contract.ts";
import { createArtifactLibraryProvider } from "#core/runtime/artifactLibrary.ts";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { createVendorConnectionsProvider } from "#core/runtime/models/vendorConnections.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { createRoutineProvider } from "#core/runtime/routines.ts";
import { createTeskBrelProvider } from "#core/runtime/teskBrel.ts";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { startTestDaemon, type TestDaemon } from "./testing/testDaemon.ts";

let daemon: TestDaemon;
beforeEach(async () => {
  daemon = await startTestDaemon();
});
afterEach(async () => {
  await daemon.stop();
  // Looked at after the stop, so that what is logged while shutting down counts too. A test whose
  // own expectations hold still fails here when the log isn't empty.
  expect(daemon.logged).toEqual([]);
});

/**
 * The leading spaces and the final newline of the content are deliberate test data: they are
 * compared exactly after a restart, which would fail if the text were trimmed on its way to
 * storage.
 */
const prompt: Payload<"artifacts.create"> = {
  slug: "geese",
  version: "1.0.0",
  kind: "prompt",
  name: "About geese",
  description: "",
  tags: ["birds"],
  content: "  Tell me about geese.\n",
  status: "draft",
};

test("the library keeps texts in versions, finds them, and never gives a revoked version out again", async () => {
  const library = createArtifactLibraryProvider(daemon.client);
  expect((await library.create(prompt)).artifact).toMatchObject({
    slug: "geese",
    owned: true,
    status: "draft",
  });
  // Creating doesn't overwrite. The same slug and version are refused with the whole message, and
  // a change has to go through update.
  await expect(library.create(prompt)).rejects.toThrow(
    "geese@1.0.0 is already in the library. This text was not added: give it another name, slug or version.",
  );
  // Update finds the artifact by slug and version. The 1.1.0 created next spreads the untouched
  // constant, so it is a draft named "About geese" again.
  await library.update({ ...prompt, name: "Geese", status: "published" });
  await library.create({ ...prompt, version: "1.1.0" });

  // Without the restart, the reads below could be answered from memory and would prove nothing
  // about storage.
  await daemon.restart();
  expect((await library.get({ slug: "geese", version: "1.0.0" })).content).toBe(prompt.content);
  const find = async (query: string, kind: "all" | "persona" = "all") =>
    (await library.list({ kind, query, limit: 100 })).artifacts.map(({ version }) => version);
  // "BIRD gee" has to match through parts of words in any case: "bird" in the tag "birds" and
  // "gee" in "geese". "tell" stands in the content alone. The empty query filters by kind only,
  // and no persona exists yet.
  const found = [await find("BIRD gee"), await find("tell"), await find("ducks"), await find("", "persona")];
  expect(found).toEqual([["1.1.0", "1.0.0"], ["1.1.0", "1.0.0"], [], []]);
  // The two endings differ in what stays taken. The revoked 1.0.0 can't be created again, while
  // the deleted 1.1.0 can, with the same number.
  expect(await library.revoke({ slug: "geese", version: "1.0.0" })).toMatchObject({ revoked: true });
  expect(await library.remove({ slug: "geese", version: "1.1.0" })).toMatchObject({ deleted: true });
  await expect(library.create(prompt)).rejects.toThrow(/was revoked/);
  await library.create({ ...prompt, version: "1.1.0" });

  const { items } = await library.browseMarketplace({ kind: "persona", query: "", page: 1 });
  const [offer] = items;
  expect(items.length).toBeGreaterThan(0);
  expect(offer).toMatchObject({ kind: "persona", verified: true, installable: true, installs: 0 });
  // The defaults are there for the types. With an empty list, the expectations above would already
  // have failed.
  const { slug = "", version = "" } = offer ?? {};
  expect(await library.install({ slug, version })).toEqual({
    installed: true,
    slug,
    version,
    kind: "persona",
  });
  // The same search found nothing before the install, so this one version must be the installed
  // one.
  expect(await find("", "persona")).toEqual([version]);
});

/**
 * Tests derive variants of this text by replacing exact pieces such as "cents: 10", "0 9" or "How
 * are". A replacement that finds nothing returns the text unchanged without an error, so rewording
 * this means checking each of them.
 */
const ROUTINE = `meta:
  tesk: "0.3.0"
  kind: routine
  id: "@me/goose-report"
  version: "0.1.0"
schedule: { cron: "0 9 * * 1-5", timezone: Europe/Berlin }
inputs:
  - { type: memory, query: goose }
prompt: How are the geese?
constraints: { max_total_cost_cents: 10 }
`;

test("where the model that searches the web fails, no other one makes up what it would have found", async () => {
  await daemon.connect("openai");
  await daemon.connect("perplexity");
  // Makes OpenAI a fallback that stands ready. Without this, the search would fail for want of
  // another model, and the test would show nothing.
  await daemon.client.request("SET_MODEL_FALLBACKS", { models: [{ vendor: "openai", modelId: GPT }] });
  // Perplexity refuses, and whoever else is asked gives an address. Had the fallback stepped in,
  // the action would resolve with that address and the expected rejection would not come.
  daemon.answerWith(({ vendor }) => (vendor === "perplexity" ? { status: 402 } : "https://made-up.example"));
  const search = { actionName: "search_web", inputJson: '{"query": "geese"}' };
  await expect(createTeskBrelProvider(daemon.client).executeAction(search)).rejects.toThrow("Perplexity");
});

test("a routine's searches count in what its run may cost and has cost, also where the run fails", async () => {
  const routines = createRoutineProvider(daemon.client);
  await daemon.connect("openai");
  await daemon.connect("perplexity");
  // The pattern takes the whole line of the memory input, with its two spaces of indentation, and
  // puts three search inputs at the same depth in its place.
  const searching = ROUTINE.replace(
    / {2}- .*memory.*/,
    ["geese", "ducks", "swans"].map((query) => `  - { type: search, query: ${query} }`).join("\n"),
  );
  // Imports the routine again with another limit before each run. For 10 the text stays the same.
  const runWithin = async (cents: number) => {
    const yaml = searching.replace("cents: 10", `cents: ${cents}`);
    const { routine } = await routines.import({ yaml });
    return routines.runNow({ id: routine.id });
  };
  // The dashboard counts in dollars and a run in cents, hence the factor of 100. The sum covers
  // the daemon's whole life, not one run.
  const sumCents = async () => {
    const { vendorSpend } = await daemon.client.request("GET_USAGE_DASHBOARD", {});
    return 100 * sumBy(vendorSpend as { estimatedUsd: number }[], ({ estimatedUsd }) => estimatedUsd);
  };
  const whole = await runWithin(10);
  expect(whole.status).toBe("success");
  expect(daemon.questions.at(-1)?.raw, "no answer may be longer than the budget pays for").toMatch(
    /"max_\w+":\d/,
  );
  // No other run has spent anything yet, so the total can be compared directly. Six decimals leave
  // room for rounding in the sums.
  expect(whole.costCents).toBeCloseTo(await sumCents(), 6);

  const before = await sumCents();
  // Half of the measured cost is too little whatever the models' prices are. If the whole run cost
  // 2 cents, this one would get 1 and have to stop on the way.
  const cut = await runWithin(whole.costCents / 2);
  expect(cut).toMatchObject({ status: "error", output: expect.stringContaining("budget") });
  expect(cut.costCents).toBeLessThanOrEqual(whole.costCents / 2);
  // The total now contains the first run as well, so only the growth since then belongs to this
  // one. It shows that a failed run still reports what it spent.
  expect(cut.costCents).toBeCloseTo((await sumCents()) - before, 6);
});

test("a routine is imported, tried out, scheduled, made up for after a pause, and exported as it was written", async () => {
  const routines = createRoutineProvider(daemon.client);
  const { routine } = await routines.import({ yaml: ROUTINE });
  // The text has no field for a name, so "Goose report" has to come from the last part of the id.
  // An imported routine starts disabled.
  expect(routine).toMatchObject({
    name: "Goose report",
    dwpId: "@me/goose-report",
    enabled: false,
    schedule: "0 9 * * 1-5",
    timezone: "Europe/Berlin",
    budgetCentsPerRun: 10,
  });
  const { id } = routine;
  // No vendor is connected yet. The call resolves with a failed run instead of rejecting, and that
  // run counts in the history below.
  expect(await routines.runNow({ id })).toMatchObject({
    status: "error",
    output: expect.stringContaining("or start Ollama"),
  });
  await daemon.connect();
  // Gives the routine's memory input, which looks for "goose", something to find. The run below
  // must carry it to the model in the system text.
  await daemon.client.request("CAPTURE", {
    client: "test",
    vendor_session_id: "s",
    payload_kind: "prompt",
    payload: "The goose Ermintrude has a cold.",
  });
  expect(await routines.runNow({ id })).toMatchObject({
    status: "success",
    output: "Heard: How are the geese?",
    toolChain: [{ vendor: "openai", status: "completed" }],
  });
  expect(daemon.questions.at(-1)?.system).toContain("Ermintrude has a cold");

  await routines.setEnabled({ id, enabled: true });
  const { nextRunAt = "" } = (await routines.get({ id })).routine;
  expect(Date.parse(nextRunAt)).toBeGreaterThan(Date.now());
  // The computer was off when it should have run, and finds its network a moment after it was switched on.
  daemon.answerNext({ status: 503 });
  // Sets the daemon's clock to one hour, 3,600,000 ms, after the planned time, so the run is
  // overdue at the start.
  await daemon.restart({ now: () => Date.parse(nextRunAt) + 3_600_000 });
  // The made-up run happens in the background, hence the waiting. Newest first, the list holds
  // that run, the manual success and the first failure. The 503 must not leave a fourth record.
  await vi.waitFor(async () => {
    const { runs } = await routines.history({ id, limit: 10 });
    expect(runs.map(({ status }) => status)).toEqual(["success", "success", "error"]);
  });
  const [listed] = (await routines.list()).routines;
  expect(listed).toMatchObject({ enabled: true, lastStatus: "success" });
  // The plan has to move on past the missed time, or the same run would stay due.
  expect(Date.parse(listed?.nextRunAt ?? "")).toBeGreaterThan(Date.parse(nextRunAt));

  expect(await routines.export({ id })).toEqual({ id, yaml: ROUTINE });
  // The text carries the same id, so importing it changes the existing routine, which stays
  // enabled.
  expect((await routines.import({ yaml: ROUTINE.replace("How are", "Where are") })).routine).toMatchObject({
    id,
    enabled: true,
  });
  expect(await routines.delete({ id })).toEqual({ id, deleted: true });
  expect((await routines.list()).routines).toEqual([]);
});

test("a routine that was enabled while a model on this computer was picked stays with it, whoever is picked later", async () => {
  daemon.localModels.push({ name: "qwen3:8b" });
  await daemon.connect();
  // The provider gets a function that reads this variable, so assigning to it later acts like the
  // user picking another model.
  let picked = { vendor: "ollama", model: "qwen3:8b" };
  const routines = createRoutineProvider(daemon.client, () => picked);
  const { id } = (await routines.import({ yaml: ROUTINE })).routine;
  await routines.runNow({ id });
  await routines.setEnabled({ id, enabled: true });
  picked = { vendor: "openai", model: "gpt-5.4" };
  // The import comes after the new pick on purpose: changing the prompt must not move the routine
  // to that model either.
  const changed = await routines.import({ yaml: ROUTINE.replace("How are", "Where are") });
  // The clock starts exactly at the planned time, so the second run is the scheduled one.
  await daemon.restart({ now: () => Date.parse(changed.routine.nextRunAt ?? "") });
  await vi.waitFor(async () => expect((await routines.history({ id, limit: 10 })).runs).toHaveLength(2));
  // Both prompts, "How are the geese?" and "Where are the geese?", end in these words, so the
  // filter catches both runs and leaves other requests out.
  const asked = daemon.questions.filter(({ raw }) => raw.includes("the geese?"));
  expect(asked.map(({ vendor }) => vendor)).toEqual(["ollama", "ollama"]);
});

// Each row breaks one thing: an unclosed list, the kind, a minute of 99 where cron ends at 59, a
// zone that doesn't exist, and a missing prompt key. The pattern checks that the message names
// that cause.
test.each([
  ["no YAML", "a: [", /cannot be read/],
  ["another kind", ROUTINE.replace("kind: routine", "kind: policy"), /must be "routine"/],
  ["a wrong schedule", ROUTINE.replace("0 9", "99 9"), /schedule .* is not valid/],
  ["an unknown time zone", ROUTINE.replace("Europe/Berlin", "Europe/Goose"), /is not valid/],
  ["no prompt", ROUTINE.replace("prompt:", "question:"), /under "prompt"/],
])("a routine with %s is refused with its reason", async (_, yaml, reason) => {
  await expect(createRoutineProvider(daemon.client).import({ yaml })).rejects.toThrow(reason);
});

test("a routine's run ends when it is stopped or deleted, and leaves a record when the daemon ends", async () => {
  const routines = createRoutineProvider(daemon.client);
  await daemon.connect();
  // The answer begins but doesn't finish, which keeps a run open until something else ends it.
  daemon.answerWith(() => ({ text: "Never", ending: "stall" }));
  const { id } = (await routines.import({ yaml: ROUTINE })).routine;
  const isRunning = async () => (await routines.get({ id })).routine.running;
  const begin = async () => routines.runNow({ id });
  const stopped = { status: "error", output: "The run was stopped." };
  const first = begin();
  // The run was started without awaiting it. Stopping before it is seen running could come too
  // early and leave the test waiting on the stalled answer.
  await expect.poll(isRunning).toBe(true);
  await routines.stop({ id });
  expect(await first).toMatchObject(stopped);

  // The restart may cut this request off. The catch is attached at once so that a rejection isn't
  // reported as unhandled; the outcome is read from the history instead.
  const second = begin().catch(() => {});
  await expect.poll(isRunning).toBe(true);
  await daemon.restart();
  await second;
  const { runs } = await routines.history({ id, limit: 10 });
  expect(runs.map(({ errorMessage }) => errorMessage)).toEqual([
    "Corvane was closed, or signed out, during this run.",
    "The run was stopped.",
  ]);
  expect((await routines.get({ id })).routine).toMatchObject({ lastStatus: "error" });
  // Not being true also accepts a missing field.
  expect(await isRunning()).not.toBe(true);

  const third = begin();
  await expect.poll(isRunning).toBe(true);
  // Deleting has to end the run as well, and the waiting caller gets the same result as after a
  // stop.
  await routines.delete({ id });
  expect(await third).toMatchObject(stopped);
});

test("a routine keeps to its budget, and reads no page of the user's own network", async () => {
  await daemon.connect();
  const routines = createRoutineProvider(daemon.client);
  const run = async (yaml: string) => {
    const { id } = (await routines.import({ yaml })).routine;
    return (await routines.runNow({ id })).output;
  };
  // Zero is a real limit here and must not be taken for "no limit".
  expect(await run(ROUTINE.replace("max_total_cost_cents: 10", "max_total_cost_cents: 0"))).toMatch(/budget/);
  // Covers loopback as IPv4, as IPv6 and by name, and a file address. The refusal arrives as the
  // run's output, not as a rejection.
  for (const url of ["http://127.0.0.1/", "http://[::1]/", "http://localhost/", "file:///etc/passwd"])
    expect(await run(ROUTINE.replace("type: memory, query: goose", `type: web, url: "${url}"`))).toMatch(
      /public web|could not be read/,
    );
  // The prompt contains "geese", so a question ending in it would mean that one of these runs had
  // reached the model. None may, neither with the empty budget nor with a refused address.
  expect(daemon.questions.filter(({ turns }) => turns.at(-1)?.content.includes("geese"))).toEqual([]);
});

test("actions: what changes something needs the user's word, and then does it", async () => {
  const tesk = createTeskBrelProvider(daemon.client);
  const { actions } = await tesk.listActions({});
  expect(actions.map(({ name, requiresConfirmation }) => [name, requiresConfirmation])).toEqual([
    ["search_web", false],
    ["read_context_memory", false],
    ["write_workspace_note", true],
  ]);
  const note = {
    actionName: "write_workspace_note",
    inputJson: '{"title": "Geese!", "content": "They are loud."}',
  };
  await expect(tesk.executeAction(note)).rejects.toMatchObject({ code: "SIDE_EFFECT_CONFIRMATION_REQUIRED" });
  // Sends the raw request past the provider, to show that the daemon itself insists on the
  // confirmation. The input is empty, yet the missing confirmation is what gets reported.
  await expect(
    daemon.client.request("EXECUTE_BREL_ACTION", { actionName: note.actionName, input: {} }),
  ).rejects.toMatchObject({ daemonCode: "SIDE_EFFECT_CONFIRMATION_REQUIRED" });
  const written = await tesk.executeAction({ ...note, confirmed: true });
  expect(JSON.parse(written.outputJson)).toMatchObject({
    ok: true,
    file: expect.stringMatching(/-geese\.md$/),
  });
  // Exactly one file: the two refused calls above must have written nothing.
  expect(readdirSync(join(daemon.folder, "home/data/notes"))).toHaveLength(1);
  expect((await createConversationHistoryProvider(daemon.client).search({ query: "loud" })).total).toBe(1);

  const found = await tesk.executeAction({
    actionName: "read_context_memory",
    inputJson: '{"query": "loud birds"}',
  });
  expect(found.outputJson).toContain("They are loud.");
  // What the window's chats say lies in the project that was active.
  const projects = createProjectWorkspaceProvider(daemon.client);
  // From here on a project is active. The message captured next must still be found by an action
  // that names no project.
  await projects.activate(await projects.create({ title: "Farm" }));
  const said = { payload: "The ducks are quiet birds.", payload_kind: "prompt", client: "corvane" } as const;
  await daemon.client.request("CAPTURE", { ...said, vendor_session_id: "ducks" });
  const inProject = await tesk.executeAction({
    actionName: "read_context_memory",
    inputJson: '{"query": "quiet birds"}',
  });
  expect(inProject.outputJson).toContain("The ducks are quiet");
  await expect(
    tesk.executeAction({ actionName: "read_context_memory", inputJson: '{"question": "loud birds"}' }),
  ).rejects.toThrow('Say in "query"');
  // No vendor is connected in this test, so a search has no model to run on.
  await expect(tesk.executeAction({ actionName: "search_web", inputJson: '{"query": "x"}' })).rejects.toThrow(
    /Connect a model/,
  );
  await expect(tesk.executeAction({ actionName: "make_coffee" })).rejects.toThrow(/not available/);
});

test("a look-up in the memory also brings what was said late in a long chat", async () => {
  const said = { client: "dw", vendor_session_id: "hay", payload_kind: "prompt" } as const;
  // Repeated 20 times, this makes each message about 770 characters long, and the four together
  // about 3,100. It also repeats "hay", so the messages differ only in their price, and the last
  // one must still be among what is found.
  const talk = "We talked about the hay for a while. ".repeat(20);
  for (const price of ["5 euros", "6 euros", "7 euros", "8 euros"])
    await daemon.client.request("CAPTURE", {
      ...said,
      payload: `The hay now costs ${price} a bale. ${talk}`,
    });
  const { outputJson } = await createTeskBrelProvider(daemon.client).executeAction({
    actionName: "read_context_memory",
    inputJson: '{"query": "What does the hay cost a bale?"}',
  });
  expect(outputJson).toContain("8 euros");
});

test("a vendor's key is checked, listed without itself, and forgotten", async () => {
  const connections = createVendorConnectionsProvider(daemon.client);
  const key = { vendor: "openai", credential: TEST_KEY, label: "Work" } as const;
  const mistyped = { ...key, credential: "wrong" };
  await expect(connections.set(mistyped)).rejects.toThrow("OpenAI refused this key, so it was not stored.");
  expect(await connections.set(key)).toEqual({ stored: true, validated: true, vendor: "openai" });
  // The same wrong key as before, but now a good one is stored. The refusal must leave that one in
  // place, and say so.
  await expect(connections.set(mistyped)).rejects.toThrow("The key that you had stays.");
  // A 403 about the country says nothing about the key itself. So the call resolves with the
  // reason instead of rejecting, and the stored key remains.
  daemon.answerNext({ status: 403, body: { error: { message: "Country not supported" } } });
  expect(await connections.set(key)).toMatchObject({
    validated: false,
    reason: expect.stringContaining("Country not supported"),
  });
  expect(await daemon.secrets.getSecret("vendor:openai")).toBe(TEST_KEY);
  const listed = (await connections.list()).connections;
  // Vendors without a key are listed too, so this number changes with the set of known vendors.
  expect(listed).toHaveLength(14);
  expect(listed.filter(({ configured }) => configured)).toMatchObject([{ vendor: "openai", label: "Work" }]);
  expect(await connections.remove({ vendor: "openai" })).toEqual({ removed: true, vendor: "openai" });
  expect((await connections.list()).connections.some(({ configured }) => configured)).toBe(false);
});
