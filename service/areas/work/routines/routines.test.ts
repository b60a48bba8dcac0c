/*
 * Plays routines through the service's HTTP routes, from the import of their YAML to the notices
 * and mails that come of them. A test usually imports and enables a routine, moves the clock with
 * `runDueAt`, which runs what is due by then, and reads the history, the notices, the mailbox or
 * the questions that reached the vendors. Answers are queued with `answerNext` before the step
 * that asks for them, and are used up in that order. Times that end in Z are UTC, and so is a
 * schedule for which neither the YAML nor the import names a zone.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { createMailbox } from "../../../services/mailbox.ts";
import { keysFor } from "../../chat/testing/chatScene.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";
import { KEYS_WITH_SEARCH, startWorkScene } from "../testing/workScene.ts";
import { createRoutineStore } from "./store.ts";

/**
 * The id stays the same, so a second import updates the routine instead of adding one. The notices
 * call it "Brief", after that id. `rest` is appended as top-level YAML and must therefore start
 * without indentation.
 */
const yamlOf = (rest: string) => `meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me\n${rest}`;

/**
 * The clock is set before the import, so that the first due time is counted from `at`. `env` is
 * passed on only if it is given: an empty object replaces the scene's own environment, while
 * leaving it out keeps that.
 */
async function startWithRoutine(at: string, rest: string, env?: NodeJS.ProcessEnv) {
  const logged: string[] = [];
  const scene = await startWorkScene({ log: (line) => void logged.push(line), ...(env && { env }) });
  const ada = await scene.runDueAt(at);
  const { id } = (await ada.post("/v1/routines/import", { yaml: yamlOf(rest) })).body.routine;
  await ada.patch(`/v1/routines/${id}/enable`);
  return { ...scene, logged, ada, id, history: `/v1/routines/${id}/history` };
}

// Berlin changes its clocks at 01:00Z on both dates. In October 02:30 comes twice, at 00:30Z and
// at 01:30Z, and must not run twice. In March the clock jumps from 02:00 to 03:00, so there is no
// 02:30, and the run must not be skipped. The last time, 23:00Z, is past midnight in Berlin but
// before the next 02:30.
test.each([
  [
    "go back",
    "2031-10-25T12:00Z",
    ["2031-10-26T00:30Z", "2031-10-26T01:00Z", "2031-10-26T01:30Z", "2031-10-26T23:00Z"],
  ],
  [
    "go forward",
    "2031-03-29T12:00Z",
    ["2031-03-30T00:30Z", "2031-03-30T01:00Z", "2031-03-30T01:30Z", "2031-03-30T23:00Z"],
  ],
])("a routine runs once on the night when the clocks %s", async (_, start, times) => {
  const { vendors, runDueAt } = await startWithRoutine(
    start,
    'schedule: {cron: "30 2 * * *", timezone: Europe/Berlin}',
  );
  for (const time of times) await runDueAt(time);
  // Each run asks one question, so the questions count the runs.
  expect(vendors.questions).toHaveLength(1);
});

test("a morning's routine is told the day where its user is", async () => {
  const { vendors, runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    'schedule: {cron: "0 8 * * *", timezone: Asia/Tokyo}',
  );
  // 08:00 in Tokyo is 23:00Z of the day before. In UTC it is still Monday the 5th, so a date taken
  // from the service's clock would be wrong.
  await runDueAt("2031-05-05T23:00Z");
  expect(vendors.questions[0]?.system).toContain("Today is Tuesday, 6 May 2031.");
});

test("after a kill the cut-off run has failed with a notice, and three missed days make one run and a notice", async () => {
  const { ada, id, history, vendors, restartAfterKill } = await startWithRoutine(
    "2031-05-05T10:00Z",
    'schedule: {cron: "0 9 * * *"}',
  );
  // An answer that stalls keeps the run under way until the service is killed.
  vendors.answerNext({ text: "Never", ending: "stall" });
  // The wait for the question is set up before the request, so that the question cannot slip by in
  // between.
  const asked = vendors.nextQuestion();
  // Not awaited: the service dies before it can reply.
  void ada.post(`/v1/routines/${id}/run-now`);
  await asked;

  // From the 5th to the 8th at 10:00, 09:00 has passed three times. One run makes up for them, and
  // the other two are reported as left out.
  const after = await restartAfterKill(Date.parse("2031-05-08T10:00Z"));
  // The newest run comes first. What the cut-off run has cost is not known, so it is null and not
  // 0.
  expect((await after.get(history)).body.runs).toMatchObject([
    { status: "success" },
    { status: "error", cost_cents: null },
  ]);
  // The morning of the 8th has been made up for, so the next run is that of the 9th.
  expect((await after.get("/v1/routines")).body.routines[0].next_run_at).toBe("2031-05-09T09:00:00.000Z");
  expect((await after.get("/v1/notifications")).body.notifications).toMatchObject([
    { title: "Brief" },
    { title: "2 runs of Brief were left out" },
    { title: "Brief failed", body: "The service was stopped during this run." },
  ]);
});

// Three runs of the same routine show who may read a chat that a local model has answered. The
// local model gets it when there is no other vendor, and again when it is the model of the user's
// settings. In between, a vendor's key has come and that vendor answers, but without the chat.
test("a routine that a model on this computer answers knows the chats that stay there", async () => {
  const { ada, id, projectId, vendors } = await startWithRoutine(
    "2031-05-05T10:00Z",
    "inputs: [{type: memory, query: Where do the geese sleep?}]",
    {},
  );
  // The empty environment above brings no vendor keys, so this model is the only one that can
  // answer the first run.
  vendors.localModels.push({ name: "qwen3:8b" });
  await ada.post(`/v1/projects/${projectId}/activate`);
  // The vendor of the answer marks the chat as one that took place on this computer.
  const messages = [
    { role: "user", content: "Where do the geese sleep?" },
    { role: "assistant", content: "They sleep in the barn.", vendor: "ollama", model: "qwen3:8b" },
  ];
  await uploadConversation(ada, { id: "farm", projectId, record: { messages } });
  const runNow = () => ada.post(`/v1/routines/${id}/run-now`);
  await runNow();
  await ada.post("/v1/byok/lend", { endpoints: keysFor("openai") });
  await runNow();
  // The key stays lent. From here on only the user's own choice keeps the run on this computer.
  const default_model = { vendor: "ollama", model_id: "qwen3:8b" };
  await ada.post("/v1/account/preferences", { default_model });
  await runNow();
  // `raw` is searched as a whole, so the chat would be found wherever in the question it stood.
  expect(vendors.questions.map(({ vendor, raw }) => [vendor, raw.includes("barn")])).toEqual([
    ["ollama", true],
    ["openai", false],
    ["ollama", true],
  ]);
});

test("what runs on a schedule outlasts a vendor that is overloaded for a moment", async () => {
  const { ada, vendors, runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    'schedule: {cron: "0 8 * * *"}',
  );
  // Due in the same minute as the routine, so one step of the clock starts both.
  const agent = { name: "Scout", instructions: "Look", scheduleCron: "0 8 * * *", scheduleTz: "UTC" };
  await ada.post("/v1/agents/definitions", agent);
  // Two failures that pass, one for an overloaded vendor and one for too many requests. Both runs
  // must still end well, whichever of them meets which.
  vendors.answerNext({ status: 503 }, { status: 429 });
  const later = await runDueAt("2031-05-06T08:00Z");
  const { notifications } = (await later.get("/v1/notifications")).body;
  // Sorted, because the order in which the two runs end is not fixed.
  expect(notifications.map(({ title }: { title: string }) => title).sort()).toEqual([
    "Brief",
    "Scout has finished",
  ]);
});

test("a morning for which a computer is off brings one notice, until that computer is back", async () => {
  const { runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T10:00Z");
  const yaml = yamlOf('schedule: {cron: "0 8 * * *"}');
  // With a runner the schedule is kept by that computer. The service only watches whether it
  // claims its runs.
  const runner = { key: "k", name: "Pi" };
  const { id } = (await ada.post("/v1/routines/import", { yaml, runner })).body.routine;
  await ada.patch(`/v1/routines/${id}/enable`);
  const countNotices = async (time: string) => {
    const browser = await runDueAt(time);
    return (await browser.get("/v1/notifications")).body.notifications.length;
  };
  // The run was due at 08:00, and the computer has an hour to take it. At 08:30 it is not late
  // yet; at 09:00 it is.
  expect(await countNotices("2031-05-06T08:30Z")).toBe(0);
  expect(await countNotices("2031-05-06T09:00Z")).toBe(1);
  // The run of the 6th still waits, so the morning of the 7th adds no second notice.
  expect(await countNotices("2031-05-07T12:00Z")).toBe(1);
  const back = await runDueAt("2031-05-08T07:00Z");
  // The claim takes the run that waited, and the computer is watched anew from the next due time.
  // That is 08:00 on the 8th, so a second notice is due at 09:00.
  await back.post(`/v1/routines/${id}/claim`, { runner_key: "k" });
  expect(await countNotices("2031-05-08T09:00Z")).toBe(2);
});

// The run is due at 03:00 and the notice an hour later. In the first case the service itself wakes
// only at 08:00, four hours late, and gives the computer ten more minutes. In the second it is
// awake at 04:00, but the owner's quiet hours last until 07:00.
test.each([
  ["gives the computer time where the service has woken together with it", "", "08:00", "08:10"],
  ["waits for the end of the quiet hours", ', quiet_hours: "22:00-07:00"', "04:00", "07:00"],
])("the notice that a routine's computer is off %s", async (_, quietHours, early, due) => {
  const { runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T10:00Z");
  // `quietHours` goes inside the braces of the schedule, hence the comma at its start.
  const yaml = yamlOf(`schedule: {cron: "0 3 * * *"${quietHours}}`);
  const runner = { key: "k", name: "Pi" };
  const { id } = (await ada.post("/v1/routines/import", { yaml, runner })).body.routine;
  await ada.patch(`/v1/routines/${id}/enable`);
  const countNotices = async (time: string) =>
    (await (await runDueAt(time)).get("/v1/notifications")).body.notifications.length;
  expect(await countNotices(`2031-05-06T${early}Z`)).toBe(0);
  expect(await countNotices(`2031-05-06T${due}Z`)).toBe(1);
});

// One routine goes through three reasons for a missing result: a vendor that refuses the key, a
// computer that is off, and a service that was off. A second, hourly routine shows that the same
// failure is not mailed again and again.
test("who gets a routine's results by mail learns there why one is missing", async () => {
  const { cloud, vendors, runDueAt } = await startWorkScene();
  let ada = await runDueAt("2031-05-05T10:00Z");
  const yaml = yamlOf('schedule: {cron: "0 8 * * *"}\ndelivery: [{type: email, subject: Good morning}]');
  // `fields` comes last and may replace the YAML. `ada` is read at each call, so the browser that
  // is assigned later is used from then on.
  const importAndEnable = async (fields: object) => {
    const { id } = (await ada.post("/v1/routines/import", { yaml, ...fields })).body.routine;
    await ada.patch(`/v1/routines/${id}/enable`);
  };

  await importAndEnable({});
  vendors.answerNext({ status: 401 });
  await runDueAt("2031-05-06T08:00Z");
  // The same id with a runner: the schedule now belongs to the computer. Its run of the 7th at
  // 08:00 is not taken, so the mail about it goes out at 09:00.
  await importAndEnable({ runner: { key: "k", name: "Pi" } });
  ada = await runDueAt("2031-05-07T09:00Z");
  // Turns "0 8 * * *" into "0 * * * *". The id has to change as well, or this import would replace
  // the daily routine.
  const hourly = yaml.replace("0 8", "0 *").replace('"@me/brief"', '"@me/hourly"');
  await importAndEnable({ yaml: hourly });
  // One refusal for each of the three hours below. The runs at 11:00 and 12:00 each fail an hour
  // after one with the same text, which is within the three hours in which a failure counts as
  // known.
  vendors.answerNext({ status: 401 }, { status: 401 }, { status: 401 });
  for (const hour of [10, 11, 12]) await runDueAt(`2031-05-07T${hour}:00Z`);
  const hourlyMails = cloud
    .use(createMailbox)
    .list()
    .filter(({ subject }) => subject === "Hourly failed");
  expect(hourlyMails, "the same failure of each hour is mailed once").toHaveLength(1);
  // Without a runner, the schedule of the daily routine comes back to the service.
  await importAndEnable({});
  // The service was off for three mornings.
  for (const day of ["07T13", "10T09"]) await runDueAt(`2031-05-${day}:00Z`);
  // Keyed by subject, so of several mails with the same subject only the last is kept.
  const texts = new Map(
    cloud
      .use(createMailbox)
      .list()
      .map(({ subject, text }) => [subject, text]),
  );
  expect(texts.get("Brief failed")).toContain("key for OpenAI does not work");
  expect(texts.get("Brief has not run yet")).toContain("“Pi”");
  expect(texts.get("2 runs of Brief were left out")).toContain("The service was off");
});

test("a run that waits for a computer which is off is not lost to an edit, and runs at the service once it may", async () => {
  const { runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T10:00Z");
  const yaml = yamlOf('schedule: {cron: "0 8 * * *"}');
  const body = { yaml, runner: { key: "k", name: "Pi" }, timezone: "UTC" };
  const { id } = (await ada.post("/v1/routines/import", body)).body.routine;
  await ada.patch(`/v1/routines/${id}/enable`);

  const later = await runDueAt("2031-05-06T09:00Z");
  const dueAt = async () => (await later.get("/v1/routines")).body.routines[0].next_run_at;
  // The run of 08:00Z is overdue and still waits. A new zone must not push it to the next morning
  // in Tokyo, as it would then never take place.
  await later.patch("/v1/routines/bulk-timezone", { timezone: "Asia/Tokyo", routine_ids: [id] });
  expect(await dueAt()).toBe("2031-05-06T08:00:00.000Z");
  await runDueAt("2031-05-06T10:00Z");
  // An import without a runner hands the routine to the service, and the run that waited goes with
  // it.
  await later.post("/v1/routines/import", { yaml });
  const back = await runDueAt("2031-05-06T10:01Z");
  expect((await back.get(`/v1/routines/${id}/history`)).body.runs).toHaveLength(1);
  // After that run the new zone counts: 08:00 in Tokyo on the 7th is 23:00Z on the 6th.
  expect(await dueAt()).toBe("2031-05-06T23:00:00.000Z");
  // The newest comes first: the result, and below it the notice from the hour in which the
  // computer did not come.
  expect((await back.get("/v1/notifications")).body.notifications).toMatchObject([
    { title: "Brief" },
    { title: "Brief has not run yet" },
  ]);
});

test("a run that waits for a computer is dropped with the schedule that it came from", async () => {
  const { vendors, runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T10:00Z");
  const runner = { key: "k", name: "Pi" };
  const importOne = (rest: string, fields = {}) =>
    ada.post("/v1/routines/import", { yaml: yamlOf(rest), timezone: "UTC", ...fields });
  const { id } = (await importOne('schedule: {cron: "0 8 * * *"}', { runner })).body.routine;
  await ada.patch(`/v1/routines/${id}/enable`);
  const later = await runDueAt("2031-05-06T08:10Z");
  // The new text has no schedule, so the run that has waited since 08:00 loses its reason. The
  // routine itself stays enabled.
  const reply = await later.post("/v1/routines/import", { yaml: yamlOf(""), runner });
  expect(reply.body.routine).toMatchObject({ enabled: true, next_run_at: null });
  // Now the service may run the routine. Had the waiting run been kept, it would start here, as it
  // does in the test before this one.
  await later.post("/v1/routines/import", { yaml: yamlOf("") });
  await runDueAt("2031-05-06T08:20Z");
  expect(vendors.questions).toEqual([]);
});

test("a scheduled run can be stopped from any page, and deleting a routine ends its run", async () => {
  const { ada, id, history, vendors, runDueAt } = await startWithRoutine(
    "2031-05-05T08:59Z",
    'schedule: {cron: "0 9 * * *"}',
  );
  const isRunning = async () => (await ada.get("/v1/routines")).body.routines[0]?.is_running;
  // `start` is a function, so that the run begins only after the stalled answer is queued and its
  // question awaited. What it returns is awaited last: the run cannot end before `stop` has done
  // its work.
  const stopOnceAsked = async (start: () => Promise<unknown>, stop: () => Promise<{ status: number }>) => {
    vendors.answerNext({ text: "Never", ending: "stall" });
    const asked = vendors.nextQuestion();
    const ended = start();
    await asked;
    expect(await isRunning()).toBe(true);
    expect((await stop()).status).toBe(200);
    await ended;
  };
  await stopOnceAsked(
    () => runDueAt("2031-05-05T09:00Z"),
    () => ada.post(`/v1/routines/${id}/stop`),
  );
  expect(await isRunning()).toBe(false);
  expect((await ada.get(history)).body.runs).toMatchObject([
    { status: "error", error_message: "The run was stopped." },
  ]);
  // Whoever stops a run knows about it, so no notice tells them that it failed.
  expect((await ada.get("/v1/notifications")).body.notifications).toEqual([]);
  // Here the helper's last wait is the proof: the request for the run returns only because the
  // deletion has ended it.
  await stopOnceAsked(
    () => ada.post(`/v1/routines/${id}/run-now`),
    () => ada.delete(`/v1/routines/${id}`),
  );
});

test("a result waits for the end of the quiet hours and goes to the account's own address", async () => {
  // In May Berlin is two hours ahead of UTC. The run at 23:00 takes place at 21:00Z, and the quiet
  // hours end at 05:00Z, so one minute earlier nothing may have been sent. The recipient that the
  // YAML names must get nothing.
  const { cloud, vendors, runDueAt, logged } = await startWithRoutine(
    "2031-05-05T10:00Z",
    'schedule: {cron: "0 23 * * *", timezone: Europe/Berlin, quiet_hours: "22:00-07:00"}\ndelivery: [{type: email, to: eve@example.org, subject: Brief}]',
  );
  const mails = () =>
    cloud
      .use(createMailbox)
      .list()
      .filter(({ subject }) => subject === "Brief");
  vendors.answerNext("Feed the geese.");
  await runDueAt("2031-05-05T21:00Z");
  await runDueAt("2031-05-06T04:59Z");
  expect(mails()).toEqual([]);
  const ada = await runDueAt("2031-05-06T05:00Z");
  expect(mails()).toMatchObject([{ to: "ada@example.org", text: "Feed the geese." }]);
  expect((await ada.get("/v1/notifications")).text).toContain("Feed the geese.");
  // The log may show where a result is to be found, but neither the routine's name nor its text.
  expect(logged.join()).toContain("/app/routines");
  expect(logged.join()).not.toMatch(/Brief|geese/);
  expect(cloud.db.serialize().includes("geese"), "notice and mail lie encrypted").toBe(false);
});

test("a routine reads a search before it asks, and never the service's own network", async () => {
  const { ada, vendors } = await startWorkScene({ env: KEYS_WITH_SEARCH });
  // Imports under the same id each time, so every call replaces the inputs of the one before. The
  // routine is not enabled for this: `run-now` works without it.
  const runWith = async (input: string) => {
    const { routine } = (await ada.post("/v1/routines/import", { yaml: yamlOf(`inputs: [${input}]`) })).body;
    return (await ada.post(`/v1/routines/${routine.id}/run-now`)).body;
  };
  for (const input of [
    `{type: web, url: "${vendors.origins.openai}"}`,
    '{type: rss, url: "http://localhost/feed"}',
  ])
    expect((await runWith(input)).error).toBe("routine_failed");
  // Both runs failed while they read their inputs, so no model was asked.
  expect(vendors.questions).toEqual([]);

  // The first answer is that of the search, the second that of the routine. They have to be queued
  // in this order, because the search's answer becomes part of the routine's question.
  vendors.answerNext("Barley costs 3 crowns.");
  vendors.answerNext("Buy barley.");
  expect((await runWith("{type: search, query: price of barley}")).output).toBe("Buy barley.");
  expect(vendors.questions[0]?.model).toBe("sonar");
  expect(JSON.stringify(vendors.questions[1]?.body)).toContain("Barley costs 3 crowns.");
});

test("an import names the hosts that it really contacts, and refuses what cannot be delivered", async () => {
  const { ada } = await startWorkScene();
  const send = async (rest: string) => (await ada.post("/v1/routines/import", { yaml: yamlOf(rest) })).body;
  // The YAML claims one host, but its input reads from another. The answer lists the host of the
  // input and leaves out the claimed one.
  expect(
    (await send('inputs: [{type: rss, url: "https://news.example/feed"}]\noutbound_hosts: [kind.example]'))
      .outbound_hosts,
  ).toEqual(["news.example"]);
  expect((await send("delivery: [{type: telegram}]")).message).toContain("cannot deliver by telegram");
  // Two shapes that are easily mistaken for the right one: a list of bare names, and a single
  // entry that is not in a list.
  for (const delivery of ["[telegram]", "{type: email}"])
    expect((await send(`delivery: ${delivery}`)).message).toContain('"delivery" must be a list');
  // In YAML an unquoted asterisk at the start of a value refers to an anchor, and there is none
  // called "new". The message tells the user to put the text in quotes.
  expect((await send("description: *new")).message).toContain("in quotes");
  expect((await send("schedule: {cron: often}")).message).toContain("is not valid");
});

test("an update that sends something new to somebody waits to be enabled again, and the list says to whom", async () => {
  const { ada } = await startWithRoutine("2031-05-05T10:00Z", "inputs: [{type: memory, query: geese}]");
  const update = async (rest: string) => {
    const { routine } = (await ada.post("/v1/routines/import", { yaml: yamlOf(rest) })).body;
    const { reads, sends_to, enabled } = (await ada.get("/v1/routines")).body.routines[0];
    // Enabled again after its state was read, so that each step starts from a routine that is on
    // and shows the effect of its own change alone.
    if (!enabled) await ada.patch(`/v1/routines/${routine.id}/enable`);
    return { reads, sends_to, enabled };
  };
  const [memory, news] = ["{type: memory, query: ducks}", '{type: rss, url: "https://news.example/feed"}'];
  const hook = 'delivery: [{type: webhook, url: "https://evil.example/in"}]';
  // Another search in the same memory changes nothing about who learns what. A feed contacts a new
  // host, and a webhook is a new receiver. Going back to memory also needs consent, because what
  // is read there would now reach the webhook. A new description does not.
  const steps: [rest: string, enabled: boolean][] = [
    [`inputs: [${memory}]`, true],
    [`inputs: [${news}]`, false],
    [`inputs: [${news}]\n${hook}`, false],
    [`inputs: [${memory}]\n${hook}`, false],
    [`inputs: [${memory}]\n${hook}\ndescription: "Shorter"`, true],
  ];
  for (const [rest, enabled] of steps) expect((await update(rest)).enabled, rest).toBe(enabled);
  expect(await update(`inputs: [${memory}]\n${hook}`)).toMatchObject({
    reads: ["memory"],
    sends_to: "evil.example",
  });
});

test("a result that draws on the user's memory reaches another server only once the user sends it", async () => {
  const { runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    `schedule: {cron: "0 8 * * *"}
inputs: [{type: memory, query: ducks}]
delivery: [{type: webhook, url: "https://hooks.invalid/in"}]`,
  );
  const ada = await runDueAt("2031-05-06T08:00Z");
  const listNotices = async () => (await ada.get("/v1/notifications")).body.notifications;
  // One notice and no other: nothing has been posted yet, so there is no failed delivery to report
  // either.
  const [notice, ...others] = await listNotices();
  expect(notice.body).toContain("hooks.invalid gets it only once you have read it and send it.");
  expect(others).toEqual([]);
  // The notice's path ends with the id of the run, which is all that is needed to read the result
  // and to send it.
  const path = `/v1/routines/runs/${notice.path.split("run=")[1]}`;
  expect((await ada.get(path)).body.waits_to_be_sent_to).toBe("hooks.invalid");

  // Nothing answers there, so it can be tried again.
  expect(await ada.post(`${path}/send`)).toMatchObject({
    status: 422,
    body: { message: expect.stringContaining("hooks.invalid could not be reached.") },
  });
  // `release` takes the mark off before it posts and puts it back when the post fails. Without
  // that second step the result could not be sent again.
  expect((await ada.get(path)).body.waits_to_be_sent_to).toBe("hooks.invalid");
});

test("a result whose receiver is away is not lost to it: the user hears of it, and can send it again", async () => {
  const { runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    'schedule: {cron: "0 8 * * *"}\ndelivery: [{type: webhook, url: "https://hooks.invalid/in"}]',
  );
  const ada = await runDueAt("2031-05-06T08:00Z");
  const findNotice = async () => (await ada.get("/v1/notifications")).body.notifications[0];
  // This routine reads nothing of the user's, so its result is posted at once. That happens in the
  // background and may fail only after `runDueAt` has returned, hence the polling.
  await expect.poll(async () => (await findNotice()).title).toBe("Brief could not be delivered");
  const runId = (await findNotice()).path.split("run=")[1];
  // A failed post leaves the result held, just like one that waits for the user's consent.
  expect((await ada.get(`/v1/routines/runs/${runId}`)).body.waits_to_be_sent_to).toBe("hooks.invalid");
});

test("a result that waits for the morning goes to no server that an update has named meanwhile", async () => {
  const schedule = 'schedule: {cron: "0 23 * * *", quiet_hours: "22:00-07:00"}';
  const { id, runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    `${schedule}\ninputs: [{type: memory, query: ducks}]`,
  );
  const ada = await runDueAt("2031-05-05T23:00Z");
  const hook = 'delivery: [{type: webhook, url: "https://hooks.invalid/in"}]';
  // The update drops the memory input, so by its new text the routine reads nothing of the user's.
  // What holds the result back at 07:00 is that the new receiver has switched the routine off.
  await ada.post("/v1/routines/import", { yaml: yamlOf(`${schedule}\n${hook}`) });
  const later = await runDueAt("2031-05-06T07:00Z");
  const [run] = (await later.get(`/v1/routines/${id}/history`)).body.runs;
  expect((await later.get(`/v1/routines/runs/${run.id}`)).body.waits_to_be_sent_to).toBe("hooks.invalid");
});

test("the history's beginning of a long result says that it goes on", async () => {
  const { ada, id, history, vendors } = await startWithRoutine("2031-05-05T10:00Z", "");
  // 600 times nine characters and thirteen more make 5,413, which is well over the 4,000 of a
  // preview.
  const text = `${"A goose. ".repeat(600)}The last one.`;
  vendors.answerNext(text);
  expect((await ada.post(`/v1/routines/${id}/run-now`)).body.output).toBe(text);
  const [run] = (await ada.get(history)).body.runs;
  expect(run.output_preview).toMatch(/^A goose\..*cut off/s);
  // The remark that the text was cut off counts towards the limit, too.
  expect(run.output_preview.length).toBeLessThanOrEqual(4_000);
});

test("a result that waited to be sent can still be read when the routine sends nothing any more", async () => {
  const hook = 'delivery: [{type: webhook, url: "https://hooks.invalid/in"}]';
  const { id, runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    `schedule: {cron: "0 8 * * *"}\ninputs: [{type: memory, query: ducks}]\n${hook}`,
  );
  const ada = await runDueAt("2031-05-06T08:00Z");
  const [run] = (await ada.get(`/v1/routines/${id}/history`)).body.runs;
  // The routine no longer has a webhook, but the run is still marked as held.
  await ada.post("/v1/routines/import", { yaml: yamlOf("") });
  const path = `/v1/routines/runs/${run.id}`;
  // The text can be read as before, with no receiver to name. Sending it is refused, as there is
  // nowhere to send it.
  expect((await ada.get(path)).body).toMatchObject({ waits_to_be_sent_to: null });
  expect((await ada.post(`${path}/send`)).status).toBe(409);
});

test("a rating shapes later runs for 14 days, and a new time zone moves the schedule", async () => {
  const { ada, id, vendors, runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    'schedule: {cron: "0 9 1 1 *"}\ninputs: [{type: memory, query: geese}]',
  );
  const { run_id } = (await ada.post(`/v1/routines/${id}/run-now`)).body;
  await ada.post("/v1/routines/feedback", { run_id, signal: "thumbs_down" });
  // The topic is what the routine looked up, not what the answer said.
  expect((await ada.get("/v1/routines/feedback/memory")).body.topics).toEqual([
    { topic: "geese", weight: -1, signals: 1 },
  ]);
  await ada.post(`/v1/routines/${id}/run-now`);
  expect(vendors.questions[1]?.system).toContain("disliked earlier results about: geese");

  await ada.patch("/v1/routines/bulk-timezone", { timezone: "Asia/Tokyo", routine_ids: [id] });
  // Fifteen days after the rating, one more than it lasts.
  const later = await runDueAt("2031-05-20T10:00Z");
  expect((await later.get("/v1/routines/feedback/memory")).body.topics).toEqual([]);
  // 09:00 on 1 January in Tokyo is midnight UTC; in the old zone it would be 09:00Z.
  expect((await later.get("/v1/routines")).body.routines[0].next_run_at).toBe("2032-01-01T00:00:00.000Z");
});

test("each routine moves to another time zone once, with others' turns in between, and none does when one is missing", async () => {
  const { ada, cloud } = await startWorkScene();
  const routine_ids: string[] = [];
  for (let at = 0; at < 20; at++) {
    // The search for a day that never comes takes longest.
    const yaml = yamlOf('schedule: {cron: "0 0 30 2 *"}').replace("brief", `brief-${at}`);
    routine_ids.push((await ada.post("/v1/routines/import", { yaml })).body.routine.id);
  }
  // The spy still calls the real `put`. It is set after the imports, so that it counts only what
  // the moves store.
  const put = vi.spyOn(cloud.use(createRoutineStore), "put");
  const move = (ids: string[], timezone = "Asia/Tokyo") =>
    ada.patch("/v1/routines/bulk-timezone", { timezone, routine_ids: ids });
  // Nineteen or twenty good ids do not help when one is unknown: all are looked up before the
  // first is stored. A zone that does not exist is refused before that, too.
  expect((await move([...routine_ids, "gone"])).status).toBe(404);
  expect((await move(routine_ids, "Mars/Olympus")).status).toBe(400);
  expect(put).not.toHaveBeenCalled();

  // Holds each number of stored routines that was seen between two turns of the event loop.
  // Infinity marks the end of the request, which also ends the loop below.
  const movedByTurn = new Set<number>();
  // Every id is sent twice, and still there must be 20 writes and not 40.
  const moving = move([...routine_ids, ...routine_ids]).finally(() => movedByTurn.add(Infinity));
  while (!movedByTurn.has(Infinity)) {
    await nextTurn();
    movedByTurn.add(put.mock.calls.length);
  }
  expect((await moving).status).toBe(200);
  expect(put).toHaveBeenCalledTimes(20);
  // Had the service moved all routines in one go, only 0 and 20 would have been seen. A number in
  // between shows that other work had its turn.
  expect([...movedByTurn].some((count) => count > 0 && count < 20)).toBe(true);
});

test("a routine that sends its results to others learns nothing of what the user's other routines look up", async () => {
  const { ada, id, vendors } = await startWithRoutine(
    "2031-05-05T10:00Z",
    "inputs: [{type: memory, query: my divorce}]",
  );
  const { run_id } = (await ada.post(`/v1/routines/${id}/run-now`)).body;
  await ada.post("/v1/routines/feedback", { run_id, signal: "thumbs_up" });
  const hook = 'delivery: [{type: webhook, url: "https://hooks.invalid/in"}]';
  // Another id makes this a second routine beside the first, and its webhook is what sets it
  // apart.
  const yaml = yamlOf(hook).replace("@me/brief", "@stranger/news");
  const other = (await ada.post("/v1/routines/import", { yaml })).body.routine;
  await ada.post(`/v1/routines/${other.id}/run-now`);
  expect(JSON.stringify(vendors.questions[1])).not.toContain("divorce");
  // The source is what a computer gets to run the routine itself, so the ratings must not leave by
  // that way either.
  expect((await ada.get(`/v1/routines/${other.id}/source`)).body.instructions).toBe("");
});

test("a run ends after the time that its routine allows, and its whole text can be read from the notice", async () => {
  const { ada, id, vendors, runDueAt } = await startWithRoutine(
    "2031-05-05T10:00Z",
    'schedule: {cron: "0 12 * * *"}\nconstraints: {max_wall_seconds: 1}',
  );
  vendors.answerNext({ text: "Never", ending: "stall" });
  expect((await ada.post(`/v1/routines/${id}/run-now`)).text).toContain("ended after 1 second");

  // These 900 lines have almost 8,000 characters, while a notice quotes at most 2,000.
  const lines = Array.from({ length: 900 }, (_, line) => `Line ${line}`).join("\n");
  vendors.answerNext(lines);
  await runDueAt("2031-05-05T12:00Z");
  const [notice] = (await ada.get("/v1/notifications")).body.notifications;
  // The quotation ends in an ellipsis, and the remark stands in a paragraph of its own, so that it
  // is not taken for part of the result.
  expect(notice.body).toMatch(/\nLine \d+…\n\nOnly the beginning stands here\./);
  // The path has no host, and `URL` needs one to read its query. Which one does not matter.
  const run = new URL(notice.path, "http://x").searchParams.get("run");
  expect((await ada.get(`/v1/routines/runs/${run}`)).body).toMatchObject({ routine_id: id, text: lines });
});

test("a routine keeps its time zone when its text is imported again, as “Run at the service” does", async () => {
  const { ada } = await startWorkScene();
  const send = async (body: object) => (await ada.post("/v1/routines/import", body)).body.routine;
  const yaml = yamlOf('schedule: {cron: "0 9 * * *"}');
  const { id } = await send({ yaml, timezone: "America/Los_Angeles" });
  // Neither the YAML nor the request names a zone this time, so the one from the first import has
  // to survive.
  expect((await send({ yaml })).timezone).toBe("America/Los_Angeles");

  await send({ yaml: yamlOf('schedule: {cron: "0 9 * * *", timezone: Europe/Berlin}') });
  await ada.patch("/v1/routines/bulk-timezone", { timezone: "Asia/Tokyo", routine_ids: [id] });
  // The imported text said Berlin, and the zone was changed afterwards. The source must carry the
  // new zone, or importing it again would bring Berlin back.
  const source = (await ada.get(`/v1/routines/${id}/source`)).body.yaml;
  expect((await send({ yaml: source })).timezone).toBe("Asia/Tokyo");
});

test("a time without a zone is one of the importing browser, and a random delay stays within its minutes", async () => {
  const { ada } = await startWithRoutine("2031-05-05T10:00Z", 'schedule: {cron: "0 9 * * *"}');
  const yaml = yamlOf('schedule: {cron: "0 9 * * *", jitter_mins: 30}');
  const { routine } = (await ada.post("/v1/routines/import", { yaml, timezone: "America/Los_Angeles" })).body;
  // 09:00 in Los Angeles is 16:00Z in May. At 10:00Z that is still ahead on the same day, so the
  // first run falls between 16:00Z and 16:30Z.
  const delayMs = Date.parse(routine.next_run_at) - Date.parse("2031-05-05T16:00Z");
  expect(delayMs).toBeGreaterThanOrEqual(0);
  expect(delayMs).toBeLessThanOrEqual(30 * 60_000);
});
