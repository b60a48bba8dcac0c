/** One list of routines for the web app and all computers of an account, each routine with one runner. */
import { hostname } from "node:os";
import { expect, onTestFinished, test, vi } from "vitest";
import { ACCOUNT_COPY_PREFIX } from "#common/desktopChats.ts";
import { createModelCatalogProvider } from "#core/runtime/models/modelCatalog.ts";
import { createRoutineProvider } from "#core/runtime/routines.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory } from "#node/history/history.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createRoutineStore } from "#service/areas/work/routines/store.ts";
import { createCalls } from "#service/services/ledger/calls.ts";
import { createScheduler } from "#service/services/scheduler.ts";
import { register, type TestAccount } from "#service/testing/testCloud.ts";
import { startComputer, startService } from "./testing/computers.ts";

/**
 * The cron comes due every minute, so one `passMinute` makes one run due. `countRuns` looks for
 * "Brief me" in the questions, so a test that replaces the prompt can't count its runs that way.
 * The meta has no name: notices show "Brief", taken from the id. The text ends with a line break,
 * so tests can append further keys to it directly.
 */
const YAML = `meta: {kind: routine, id: "@me/brief"}\nschedule: {cron: "* * * * *"}\nprompt: Brief me\n`;

/** A service with a key of its own, and a computer on which the routine was imported and switched on. */
async function startScene() {
  // This fixed sentence marks an answer given at the service. The model doubles of the computers
  // echo the question as "Heard: ..." unless told otherwise, so the output alone shows where a run
  // took place.
  const vendors = await startTestVendors(() => "From the service.");
  onTestFinished(vendors.stop);
  const cloud = startService({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
  });

  async function addComputer(owner: string | TestAccount) {
    const computer = await startComputer(cloud, owner);
    const { daemon } = computer;
    // The daemon reads the service's clock through a function, so a minute added later in
    // `passMinute` counts for both. The clock has to be handed over at each restart, which is why
    // the tests use this helper and not the daemon's own restart.
    const restart = () => daemon.restart({ now: () => cloud.clock.now });
    await restart();
    await daemon.connect();
    await computer.signIn();
    await daemon.syncAccount();
    const countRuns = () => daemon.questions.filter(({ raw }) => raw.includes("Brief me")).length;
    return { ...computer, restart, countRuns, routines: createRoutineProvider(daemon.client) };
  }
  // A name is given for the first computer. Further ones get `browser`, the account that came of
  // it, and so belong to the same user.
  const desk = await addComputer("ada");
  const { browser } = desk;
  const { id } = (await desk.routines.import({ yaml: YAML })).routine;
  await desk.routines.setEnabled({ id, enabled: true });
  // This asks the service, as the web app would, so a run that a computer has not posted yet is
  // missing here. The newest run comes first.
  const listRuns = async () => (await browser.get(`/v1/routines/${id}/history`)).body.runs;

  return {
    cloud,
    vendors,
    desk,
    browser,
    id,
    addComputer,
    listRuns,
    // A run may still be going on, or on its way to the service, when a sync returns, so this asks
    // again until the count is right. One run too many fails it as well.
    waitForRuns: (count: number) => vi.waitFor(async () => expect(await listRuns()).toHaveLength(count)),
    listNotices: async () => (await browser.get("/v1/notifications")).body.notifications,
    async passMinute() {
      // The clock has to move before the scheduler looks for what is due. This works the service's
      // side alone, so tests sync a computer afterwards to let it take up its run.
      cloud.clock.now += 60_000;
      await cloud.use(createScheduler).runDue();
    },
  };
}

test("a schedule runs where the routine was imported last, and nowhere else", async () => {
  const { vendors, desk, browser, id, addComputer, passMinute, ...scene } = await startScene();
  const laptop = await addComputer(browser);
  // The counts stand for desk, laptop and service, in this order, and add up over the whole test.
  // From [1, 0, 0] to [1, 1, 0] means that the second minute ran on the laptop alone.
  const countQuestions = () => [desk.countRuns(), laptop.countRuns(), vendors.questions.length];
  async function runMinute(runsAfterwards: number) {
    await passMinute();
    // Both computers sync twice, and the one that is not the first runner goes first. A run given
    // to the wrong computer, or given out a second time, would thus show in the counts.
    for (const { daemon } of [laptop, desk, laptop, desk]) await daemon.syncAccount();
    await scene.waitForRuns(runsAfterwards);
    return countQuestions();
  }
  // The runner is told from where one stands: the same desk is "this-computer" to itself and
  // "other-computer" to the laptop. The browser gets the computer's name, or no runner at all
  // where the service runs the routine.
  const listRunners = async () => [
    (await desk.routines.list()).routines.map(({ runner }) => runner),
    (await laptop.routines.list()).routines.map(({ runner }) => runner),
    (await browser.get("/v1/routines")).body.routines[0].runner?.name,
  ];

  expect(await runMinute(1)).toEqual([1, 0, 0]);
  expect(await listRunners()).toEqual([["this-computer"], ["other-computer"], hostname()]);
  expect(await scene.listNotices()).toMatchObject([{ title: "Brief", body: "Heard: Brief me" }]);
  expect((await laptop.routines.history({ id, limit: 10 })).runs).toMatchObject([
    { status: "success", outputPreview: "Heard: Brief me" },
  ]);

  // Importing the same text again changes the runner and leaves the switch on: the next minute
  // runs on the laptop without another `setEnabled`.
  await laptop.routines.import(await laptop.routines.export({ id }));
  expect(await runMinute(2)).toEqual([1, 1, 0]);
  // An import from the browser names no runner, which makes it the service's.
  await browser.post("/v1/routines/import", { yaml: YAML });
  expect(await runMinute(3)).toEqual([1, 1, 1]);
  expect(await listRunners()).toEqual([["service"], ["service"], undefined]);

  // A version that sends its results to somebody says so in the window, and waits there to be enabled.
  const delivery = 'delivery: [{type: webhook, url: "https://hooks.example/in"}]';
  const yaml = `${YAML}inputs: [{type: memory, query: Bees}]\n${delivery}\n`;
  await browser.post("/v1/routines/import", { yaml });
  await desk.daemon.syncAccount();
  const { routines } = await desk.routines.list();
  expect(routines).toMatchObject([{ reads: ["your memory"], sendsTo: "hooks.example", enabled: false }]);
});

test("a due run is handed out once, and only for the runner's key", async () => {
  const { browser, id, passMinute } = await startScene();
  // Gives the YAML of the run that was handed out, or undefined if there was none for this key.
  const claim = async (runner_key: string) =>
    (await browser.post(`/v1/routines/${id}/claim`, { runner_key })).body.source?.yaml;
  // This import takes the routine over from the desk, so that the test itself can act as the
  // runner with the key "k".
  const { routine } = (
    await browser.post("/v1/routines/import", { yaml: YAML, runner: { key: "k", name: "Pi" } })
  ).body;
  expect(await claim("k")).toBeUndefined();
  await passMinute();
  // The claims go out one after another. The runner's id, which the service shows, is tried first:
  // if it worked as a key, it would use up the run and the second claim would come back empty. The
  // third finds the run already gone.
  expect([await claim(routine.runner.id), await claim("k"), await claim("k")]).toEqual([
    undefined,
    YAML,
    undefined,
  ]);
});

test("a run whose handing out was cut off is handed out again, unless its routine is off by then", async () => {
  const { cloud, desk, browser, id, passMinute, waitForRuns } = await startScene();
  const store = cloud.use(createRoutineStore);
  // The real `put` is kept from before the spy, since the replacement has to store the routine
  // itself.
  const { put } = store;
  async function cutOffHandingOut() {
    // Just one call is replaced, and later ones reach the real `put` again. The routine is stored
    // first and the line is cut after that, so the service has noted the handing out while its
    // reply does not reach the computer.
    vi.spyOn(store, "put").mockImplementationOnce((routine) => {
      put(routine);
      desk.line.cut();
    });
    await passMinute();
    await desk.daemon.syncAccount();
  }
  await cutOffHandingOut();
  // The run was noted at the service, yet no model was asked: it can be given out again without
  // running twice.
  expect(desk.countRuns()).toBe(0);
  await desk.line.mend();
  await desk.daemon.syncAccount();
  await waitForRuns(1);
  expect(desk.countRuns()).toBe(1);

  // From here on a run that starts would hang and go on being shown as running. That is what the
  // last check of this test would catch.
  desk.daemon.answerWith(() => ({ text: "Never", ending: "stall" }));
  await cutOffHandingOut();
  // The routine is switched off while the computer is cut off, so the desk can learn of it only
  // once the line is mended.
  await browser.patch(`/v1/routines/${id}/disable`);
  await desk.line.mend();
  await desk.daemon.syncAccount();
  expect((await desk.routines.get({ id })).routine.running).toBeFalsy();
});

test("the window stops a run wherever it goes on, and nobody is told of what they have stopped", async () => {
  const { desk, browser, vendors, id, waitForRuns, listRuns, listNotices, passMinute } = await startScene();
  const isRunning = async () => (await desk.routines.get({ id })).routine.running === true;
  const held = { text: "Never", ending: "stall" } as const;
  desk.daemon.answerWith(() => held);
  await passMinute();
  await desk.daemon.syncAccount();
  // The run has to be under way before it is stopped, and it starts without the sync waiting for
  // its end.
  await expect.poll(isRunning).toBe(true);
  await desk.routines.stop({ id });
  await waitForRuns(1);
  expect(await isRunning()).toBe(false);

  vendors.answerNext(held);
  // This is not awaited yet, because the request ends with the run and the run hangs until it is
  // stopped below. Awaiting it here would block the test.
  const ofService = browser.post(`/v1/routines/${id}/run-now`);
  await expect.poll(async () => (await desk.routines.list()).routines[0]?.running).toBe(true);
  await desk.routines.stop({ id });
  await ofService;
  const stopped = { status: "error", error_message: "The run was stopped." };
  // A stopped run still counts in the history, as an error, whether a computer or the service ran
  // it.
  expect(await listRuns()).toMatchObject([stopped, stopped]);
  expect(await listNotices()).toEqual([]);
});

test("'Run now' runs where it is pressed, joins the one history, and delivers nothing", async () => {
  const { cloud, vendors, desk, browser, id, addComputer, listRuns, listNotices } = await startScene();
  const laptop = await addComputer(browser);
  // The routine's runner is the desk, yet this runs at the service because it was started there.
  // The laptop then does the same for itself, and the desk is asked nothing.
  expect((await browser.post(`/v1/routines/${id}/run-now`)).body.output).toBe("From the service.");
  const { output, costCents } = await laptop.routines.runNow({ id });

  expect([desk.countRuns(), laptop.countRuns(), vendors.questions.length]).toEqual([0, 1, 1]);
  // The laptop's run was the later one and so comes first. Its cost is compared to three decimals,
  // since it has passed through conversions of fractions.
  expect(await listRuns()).toMatchObject([
    { output_preview: output, cost_cents: expect.closeTo(costCents, 3) },
    { output_preview: "From the service." },
  ]);
  expect((await laptop.routines.history({ id, limit: 10 })).runs).toHaveLength(2);
  expect(await listNotices()).toEqual([]);

  // The laptop has to hand in what its model calls cost before the ledger is summed up.
  await laptop.daemon.syncAccount();
  const ofRuns = (await listRuns()).reduce(
    (sum: number, run: { cost_cents: number }) => sum + run.cost_cents,
    0,
  );
  // The ledger counts dollars and the runs count cents, hence the factor of 100. A run booked both
  // as a call and as a posted run would make the ledger's sum larger than that of the runs.
  expect(cloud.use(createCalls).sumSince(browser.id, 0).costUsd * 100, "each is booked once").toBeCloseTo(
    ofRuns,
    3,
  );
});

test("the window shows a long result to its end, also one of the service", async () => {
  const { vendors, desk, browser, id } = await startScene();
  // This is 600 times 9 characters and a last sentence of 13, together 5413. The different ending
  // shows that nothing was cut off.
  const long = `${"A goose. ".repeat(600)}The last one.`;
  vendors.answerNext(long);
  await browser.post(`/v1/routines/${id}/run-now`);
  expect((await desk.routines.history({ id, limit: 10 })).runs).toMatchObject([{ output: long }]);
});

test("what reads the account's spending runs at the service, wherever it is started", async () => {
  const { desk } = await startScene();
  const yaml = `${YAML.replace("@me/brief", "@me/costs")}inputs: [{type: spending, days: 7}]\n`;
  const { id, runner } = (await desk.routines.import({ yaml })).routine;
  expect(runner).toBe("service");
  expect((await desk.routines.runNow({ id })).output).toBe("From the service.");
  expect(desk.countRuns()).toBe(0);
});

test("without the service no schedule runs, since the switch may be off by now", async () => {
  const { desk, browser, id, passMinute } = await startScene();
  desk.line.cut();
  await browser.patch(`/v1/routines/${id}/disable`);
  await passMinute();
  await desk.daemon.syncAccount();
  // The desk still takes the routine for enabled, as it could not hear of the change. That it runs
  // nothing all the same is the point: its own copy of the switch is not enough to start a run.
  expect((await desk.routines.list()).routines).toMatchObject([{ id, enabled: true }]);
  await desk.line.mend();
  await desk.daemon.syncAccount();
  expect((await desk.routines.get({ id })).routine.enabled).toBe(false);
  expect(desk.countRuns()).toBe(0);
});

test("a run that could not be posted is posted after a restart, and counts once however often it is", async () => {
  const { desk, id, passMinute, listRuns, listNotices } = await startScene();
  // The line is cut while the model answers, so the run was handed out and gets its result, but
  // the result can't be posted.
  desk.daemon.answerWith(() => {
    desk.line.cut();
    return "Feed the geese.";
  });
  await passMinute();
  await desk.daemon.syncAccount();
  await vi.waitFor(
    async () => expect((await desk.routines.history({ id, limit: 10 })).runs).toHaveLength(1),
    10_000,
  );
  expect(await listRuns()).toEqual([]);

  // The daemon restarts while the line is still cut, so what it posts afterwards must come from
  // its database and not from memory.
  await desk.restart();
  await desk.line.mend();
  await desk.daemon.syncAccount();
  // As if the service's reply had been lost.
  const db = openDatabase(dataFolderOf(desk.daemon.tokenPath));
  // Marking the run as not posted makes the daemon send it again. The one changed row also proves
  // that the first posting had gone through and was noted.
  expect(db.prepare("UPDATE account_routine_runs SET is_posted = 0 WHERE is_posted").run().changes).toBe(1);
  db.close();
  await desk.daemon.syncAccount();
  expect(await listRuns()).toMatchObject([{ output_preview: "Feed the geese." }]);
  expect([(await listNotices()).length, desk.countRuns()]).toEqual([1, 1]);
});

test("where the account's chats begin in Private, its routines hide an address on a computer too", async () => {
  const { desk, browser } = await startScene();
  // The pseudonymizer itself is off, so the address can be hidden only because of the default
  // mode.
  const modes = { default_privacy_mode: "private", pseudonymizer_mode: "off" };
  await browser.post("/v1/account/preferences", modes);
  await desk.daemon.syncAccount();
  const yaml = YAML.replace("@me/brief", "@me/letter").replace("Brief me", "Write to mara@example.org");
  const { id } = (await desk.routines.import({ yaml })).routine;
  // The double echoes what it was sent, which was the placeholder. The address in the output shows
  // that it was put back on the computer, after the answer had come in.
  expect((await desk.routines.runNow({ id })).output).toBe("Heard: Write to mara@example.org");
  expect(desk.daemon.questions.at(-1)?.raw).toContain("Write to [EMAIL_ADDRESS_1]");
});

test("with Private memory the text of a run stays on the computer, also when the session ends by itself", async () => {
  const { cloud, desk, id, listRuns } = await startScene();
  await desk.daemon.client.request("SET_PRIVACY_SETTINGS", { cloudMode: "private" });
  // Nothing else shows the end of a long one.
  const long = `${"A goose. ".repeat(600)}The last one.`;
  desk.daemon.answerWith(() => long);
  await desk.routines.runNow({ id });
  // The service still gets a run for its history, with a note in place of the text.
  expect(await listRuns()).toMatchObject([
    { output_preview: expect.stringContaining("stays on the computer") },
  ]);
  const readHere = async () => (await desk.routines.history({ id, limit: 10 })).runs;
  expect(await readHere()).toMatchObject([{ output: long }]);

  // Deleting the row ends the session without a sign-out, and the daemon finds out at its next
  // sync. The routines are then hidden, but the runs are kept: they hold the only copy of the
  // text, and the same user gets it back on signing in.
  cloud.db.prepare("DELETE FROM sessions WHERE platform = 'desktop'").run();
  await desk.daemon.syncAccount();
  expect((await desk.routines.list()).routines).toEqual([]);
  await desk.signIn();
  await desk.daemon.syncAccount();
  expect(await readHere()).toMatchObject([{ output: long }]);

  cloud.db.prepare("DELETE FROM sessions WHERE platform = 'desktop'").run();
  await desk.daemon.syncAccount();
  // Another account signs in this time, and that is when the kept runs are deleted.
  await desk.signIn(await register(cloud, "ben@example.org"));
  await desk.daemon.syncAccount();
  const db = openDatabase(dataFolderOf(desk.daemon.tokenPath));
  expect(db.prepare("SELECT * FROM account_routine_runs").all()).toEqual([]);
  db.close();
});

// The second case has the source "cloud", so the source alone does not tell what has to stay here.
// Its prefix and the answer noted below mark it.
test.each([
  ["an imported conversation", { id: "import:1", source: "local" }],
  ["what a model on this computer has answered", { id: `${ACCOUNT_COPY_PREFIX}1`, source: "cloud" }],
] as const)("a result that draws on %s stays on the computer, whoever wrote the routine", async (_, head) => {
  const { desk, browser, id, listRuns } = await startScene();
  desk.daemon.localModels.push({ name: "qwen3:8b" });
  const models = createModelCatalogProvider(desk.daemon.client);
  await models.list();
  await models.select({ vendor: "ollama", modelId: "qwen3:8b" });
  const db = openDatabase(dataFolderOf(desk.daemon.tokenPath));
  createHistory(db).append({ ...head, tool: "notes", title: "Bank", timestamp: 1 }, [
    { role: "user", content: "The safe stands behind the piano." },
  ]);
  createHistory(db).noteAnswer(head.id, "ollama", "qwen3:8b");
  db.close();
  // The word "piano" stands only in the conversation, so the answer shows whether the memory
  // search put that text into the question.
  desk.daemon.answerWith(({ raw }) => (raw.includes("piano") ? "Behind the piano." : "Nothing found."));

  // "geese" finds nothing and its result may be posted. "safe" finds the conversation, and its
  // result is held back. The same routine thus goes both ways, depending on what the run has read.
  for (const query of ["geese", "safe"]) {
    await browser.post("/v1/routines/import", { yaml: `${YAML}inputs: [{type: memory, query: ${query}}]` });
    await desk.routines.runNow({ id });
  }
  expect(await listRuns()).toMatchObject([
    { output_preview: expect.stringContaining("stays on the computer") },
    { output_preview: "Nothing found." },
  ]);
  expect((await desk.routines.history({ id, limit: 1 })).runs).toMatchObject([
    { outputPreview: "Behind the piano." },
  ]);
});

test("with Local only nothing of the account's runs, and what is imported stays here", async () => {
  const { desk, browser, id, passMinute } = await startScene();
  await desk.daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  await passMinute();
  await desk.daemon.syncAccount();
  await expect(desk.routines.runNow({ id })).rejects.toThrow(/local/i);
  // This import is accepted in Local only, where the account's routine could be neither run nor
  // deleted. The new id makes it a routine of its own.
  await desk.routines.import({ yaml: YAML.replace("brief", "diary") });
  expect(desk.countRuns()).toBe(0);

  await expect(desk.routines.delete({ id })).rejects.toThrow(/local/i);
  await desk.daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: false });
  // Importing it again with the mode off does not move it to the account: the service still lists
  // the one routine.
  await desk.routines.import({ yaml: YAML.replace("brief", "diary") });
  expect((await browser.get("/v1/routines")).body.routines).toMatchObject([{ id }]);
});

test("runs that only the service knows are not called none while it is out of reach", async () => {
  const { desk, browser, id, passMinute } = await startScene();
  // This makes the service the runner, so the desk has no run of its own to show.
  await browser.post("/v1/routines/import", { yaml: YAML });
  await passMinute();
  const readLastRun = async () => (await desk.routines.list()).routines[0]?.lastRunAt;
  // The desk has to know that there was a run before it loses the service. Its history then has to
  // fail, as an empty list would contradict the time it has already shown.
  await vi.waitFor(async () => expect(await readLastRun()).toBeTruthy());
  await desk.daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  await expect(desk.routines.history({ id, limit: 10 })).rejects.toThrow(/local/i);
});

test("the account's routines and runs go at sign-out, and the computer takes them up again", async () => {
  const { cloud, desk, id, passMinute, waitForRuns } = await startScene();
  await desk.routines.runNow({ id });
  await desk.signOut();
  // Imported while nobody is signed in, this routine belongs to the computer. It stays through
  // Ben's sign-in and does not reach his account.
  await desk.routines.import({ yaml: YAML.replace("brief", "diary") });
  const ben = await register(cloud, "ben@example.org");
  await desk.signIn(ben);
  await passMinute();
  await desk.daemon.syncAccount();
  expect((await desk.routines.list()).routines).toMatchObject([{ name: "Diary" }]);
  expect((await ben.get("/v1/routines")).body.routines).toEqual([]);
  const db = openDatabase(dataFolderOf(desk.daemon.tokenPath));
  expect(db.prepare("SELECT * FROM account_routine_runs").all()).toEqual([]);
  db.close();

  await desk.signIn();
  await desk.daemon.syncAccount();
  // One run is that of `runNow` before the sign-out. The other fell due while Ben was signed in
  // and is made up for now that its owner is back.
  await waitForRuns(2);
});

test("what a routine of the computer alone has found in one account shows in no other", async () => {
  const { cloud, desk } = await startScene();
  await desk.signOut();
  const { id } = (await desk.routines.import({ yaml: YAML.replace("brief", "diary") })).routine;
  // Unlike the scene's `listRuns`, this reads at the desk, since the service knows nothing of this
  // routine.
  const listRuns = async () => (await desk.routines.history({ id, limit: 10 })).runs;

  await desk.signIn();
  await desk.routines.runNow({ id });
  const hers = await listRuns();
  expect(hers).toMatchObject([{ outputPreview: "Heard: Brief me" }]);
  await desk.signOut();
  await desk.signIn(await register(cloud, "ben@example.org"));
  expect(await listRuns()).toEqual([]);
  await desk.signOut();
  await desk.signIn();
  // The runs were hidden from Ben but not deleted, so they come back unchanged with the account in
  // which they were made.
  expect(await listRuns()).toEqual(hers);
});
