/*
 * Checks tasks by requests to a whole test cloud and compares answers, notices, mails, the
 * questions that reach the model, and at times the tables themselves. Each test starts its own
 * scene, so none depends on another. Runs go on after `execute` has answered: a test lines up the
 * model's replies beforehand and polls for a status before it looks at the outcome. A change
 * carries the revision it is based on, and a stored one raises it by one, which is why some
 * requests count on from the first revision.
 */
import { expect, test, vi } from "vitest";
import type { ItemChange } from "#common/api/work/tasks.ts";
import { DAY_MS } from "#common/periods.ts";
import { MAX_PLANNED_ITEMS } from "#common/work.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createNotificationRules } from "../../../services/notifications/notificationRules.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createProjects } from "../../../services/projects.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import { quietHoursAroundNow } from "../../../testing/quietHours.ts";
import { register, WEB } from "../../../testing/testCloud.ts";
import { noteCall, startWorkScene, toolCall, WORK } from "../testing/workScene.ts";
import { createComputerRuns } from "./computerRuns.ts";
import { createWorkItems, type Item } from "./items.ts";

/**
 * The key decides whether a request is a repetition, so tests pass a new one for each run they
 * want. A pinned model that doesn't exist is the way to make a run fail.
 */
const start = (key: string, policy: object = { modelSelection: "auto" }) => ({
  execution_policy: policy,
  idempotency_key: key,
});

/**
 * Adds one task to the scene and returns helpers bound to its path. `read` asks anew at each call,
 * so it never gives an outdated revision.
 */
async function startWithTask() {
  const scene = await startWorkScene();
  const item = await scene.addTask("Count the geese");
  const path = `${WORK}/items/${item.id}`;
  const read = async () => (await scene.ada.get(path)).body;
  // Looks at the newest attempt only, so after a second run has been started, the end of the first
  // no longer satisfies it.
  const untilAttempt = (status: string) =>
    expect.poll(async () => (await read()).executions.at(-1).execution_status).toBe(status);
  return { ...scene, item, path, read, untilAttempt };
}

test("a due date is kept by other changes, and a deleted task is neither listed nor counted", async () => {
  const { ada, item, path, project } = await startWithTask();
  const due_at = "2031-05-05T00:00:00.000Z";
  await ada.patch(path, { revision: item.revision, due_at });
  // This change does not name the due date, which must survive it. Its revision is one higher,
  // because the change before was stored.
  const { body } = await ada.patch(path, { revision: item.revision + 1, priority: "high" });
  expect(body.item).toMatchObject({ due_at, priority: "high" });
  expect((await ada.get(`${project}/items`)).body.total).toBe(1);
  await ada.delete(path);
  expect((await ada.get(`${project}/items`)).body).toEqual({ items: [], total: 0 });
});

/** A new field of a task that holds its people's words needs one here. */
const IN_WORDS = {
  title: "Feed the geese",
  description: "Twelve geese",
  acceptance_criteria: "No hungry geese",
  labels: ["geese"],
  assignment: { kind: "human", ref: "The goose girl" },
} satisfies {
  /**
   * `-?` makes each remaining field required, so a new field of `ItemChange` fails the type check
   * until it gets words here or is excluded as one that holds none.
   */
  [Field in Exclude<
    keyof ItemChange,
    "revision" | "priority" | "business_status" | "due_at"
  >]-?: ItemChange[Field];
};

test("a deleted task leaves no word behind, and an imported one is known to the next import", async () => {
  const { ada, cloud, item, path, projectId, untilAttempt } = await startWithTask();
  const tasks = cloud.use(createWorkItems);
  // Made through the service, as the source is what marks a task as imported. Its row has to
  // outlive the deletion, so that the same source is not imported twice.
  const imported = tasks.add(projectId, { title: "Feed the geese", source: "github 7" });
  // Both tasks get words in all their fields, a comment and an attachment, so that the two ways of
  // deleting are held against the same content.
  for (const { id, revision } of [item, imported]) {
    expect((await ada.patch(`${WORK}/items/${id}`, { revision, ...IN_WORDS })).status).toBe(200);
    await ada.post(`${WORK}/items/${id}/comments`, { body: "Twelve geese" });
    await ada.post(`${WORK}/items/${id}/attachments`, { name: "Geese", url: "https://example.org/" });
  }
  // The run adds its own traces, a row among the agents' runs and a comment with the result, which
  // have to go as well.
  await ada.post(`${path}/execute`, start("first"));
  await untilAttempt("completed");
  expect((await ada.delete(path)).status).toBe(200);
  expect((await ada.delete(`${WORK}/items/${imported.id}`)).status).toBe(200);
  const left = ["work_items", "work_comments", "work_attachments", "agent_runs"].map((table) =>
    cloud.db.prepare(`SELECT * FROM ${table}`).all(),
  );
  // In the order of the table names above: only the imported task's row is left, with an empty
  // title, and nothing in the other three.
  expect(left).toEqual([[expect.objectContaining({ id: imported.id, title: "" })], [], [], []]);
  // Searches all columns at once, so words in a field that nobody thought of would be found too.
  // Each of the texts above contains one of the two words.
  expect(JSON.stringify(left)).not.toMatch(/geese|goose/i);
  expect(tasks.hasSource(projectId, "github 7")).toBe(true);
});

test("with a project of one's own go the results of its tasks", async () => {
  const { ada, path, projectId, untilAttempt } = await startWithTask();
  await ada.post(`${path}/execute`, start("first"));
  await untilAttempt("completed");
  // The task is not deleted itself here. Its run must vanish from the overview of agents through
  // the project alone.
  expect((await ada.delete(`/v1/projects/${projectId}`)).status).toBe(200);
  expect((await ada.get("/v1/agents")).body.runs).toEqual([]);
});

test("the board lists open tasks before those that are done, however much later these have changed", async () => {
  const { ada, addTask, project } = await startWithTask();
  const { id, revision } = await addTask("Done");
  // Only a task in review can be accepted, so it is moved there first, and accepting then needs
  // the next revision.
  await ada.patch(`${WORK}/items/${id}`, { revision, business_status: "review" });
  const { body } = await ada.post(`${WORK}/items/${id}/accept`, { revision: revision + 1 });
  expect(body.item.business_status).toBe("done");
  // With room for a single task, the one that is done would win if the latest change decided. The
  // open one has to take the place.
  const { items } = (await ada.get(`${project}/items?limit=1`)).body;
  expect(items).toMatchObject([{ business_status: "backlog" }]);
});

test("hundreds of new tasks push none off the board that somebody works on", async () => {
  const { ada, cloud, item, path, project, projectId } = await startWithTask();
  await ada.patch(path, { revision: item.revision, business_status: "ready" });
  // Makes the imported tasks newer than the change above, without which the order would not be put
  // to the test.
  cloud.clock.now += 1;
  for (let count = 1; count <= 600; count++)
    cloud.use(createWorkItems).add(projectId, { title: `Imported ${count}` });
  const listTitles = async (limit: number) =>
    (await ada.get(`${project}/items?limit=${limit}`)).body.items.map(({ title }: Item) => title);
  // With two places, one goes to the newest import and the other to the task that somebody has
  // moved to "ready", although 599 imports are newer than it.
  expect(await listTitles(2)).toEqual(["Imported 600", item.title]);
  // The 600 imported tasks and the one of the scene, so nothing is lost when there is room.
  expect(await listTitles(MAX_PLANNED_ITEMS)).toHaveLength(601);
});

test("plan and report of a project of years have what is open, however many tasks are done", async () => {
  const { ada, cloud, project, projectId } = await startWorkScene();
  const tasks = cloud.use(createWorkItems);
  // One transaction for all, so that the database does not commit thousands of times. The status
  // is set through the service, as the route refuses a move to "done".
  cloud.db.transaction(() => {
    for (let count = 1; count <= MAX_PLANNED_ITEMS; count++)
      tasks.update(tasks.add(projectId, { title: `Done ${count}` }), { business_status: "done" });
  })();
  // One task more than the limit, so something has to be left out. It must be one that is done, as
  // this is the only open one.
  tasks.update(tasks.add(projectId, { title: "Feed the geese" }), { business_status: "review" });
  expect((await ada.get(`${project}/plan`)).body).toMatchObject({
    truncated: true,
    summary: { open: 1 },
    timeline: [{ title: "Feed the geese" }],
  });
  expect((await ada.get(`${project}/report`)).body).toMatchObject({ truncated: true, awaiting_review: 1 });
});

test("of tasks with very long texts the board lists fewer, plan and export have all, and no comment is missing", async () => {
  const { ada, addTask, project, item } = await startWithTask();
  // "Ä" is one character but two bytes in UTF-8. A task thus has 100,000 characters and 150,000
  // bytes, so it matters which of them a limit counts.
  const texts = { description: "Ä".repeat(50_000), acceptance_criteria: "o".repeat(50_000) };
  for (let count = 0; count < 45; count++) {
    const { id, revision } = await addTask(`Long ${count}`);
    await ada.patch(`${WORK}/items/${id}`, { revision, ...texts });
  }
  for (const body of ["First", "Second"]) await ada.post(`${WORK}/items/${item.id}/comments`, { body });
  const { items, total } = (await ada.get(`${project}/items?limit=500`)).body;
  // Asked for 500, the board gives the 40 newest, with their texts whole rather than cut. The
  // total still counts all 46: 45 long ones and the one of the scene.
  expect([items.length, items[0].title, items[0].description, total]).toEqual([
    40,
    "Long 44",
    texts.description,
    46,
  ]);
  expect((await ada.get(`${project}/plan`)).body.summary.open).toBe(46);
  const exported = JSON.parse((await ada.get("/v1/auth/export")).text).work_items;
  expect(exported).toHaveLength(46);
  // The scene's task was the first to be made and leads the export. Its comments come in the order
  // in which they were written.
  expect(exported[0].comments.map(({ body }: { body: string }) => body)).toEqual(["First", "Second"]);
});

test("an attempt's result becomes a comment, and the report counts it after acceptance", async () => {
  const { ada, vendors, project, path, read, untilAttempt } = await startWithTask();
  // Fails before any model is asked, which the count of questions below shows.
  await ada.post(`${path}/execute`, start("first", { modelSelection: "pinned", modelRef: "no such model" }));
  await untilAttempt("failed");
  vendors.answerNext("Twelve geese.");
  // The same key twice at once, and once more after the run has ended. All three requests must
  // come to one attempt.
  await Promise.all([
    ada.post(`${path}/execute`, start("second")),
    ada.post(`${path}/execute`, start("second")),
  ]);
  await untilAttempt("completed");
  await ada.post(`${path}/execute`, start("second"));

  const { item, executions } = await read();
  // Two attempts, the failed and the completed one, but a single question to the model. The task
  // went to review by itself when the run had completed.
  expect([item.business_status, executions.length, vendors.questions.length]).toEqual(["review", 2, 1]);
  await ada.post(`${path}/comments`, { body: "Thanks" });
  expect((await ada.get(`${path}/comments`)).body.comments).toMatchObject([
    { body: expect.stringContaining("no such model"), author: null },
    { body: "Twelve geese." },
    { body: "Thanks", author: "ada" },
  ]);
  expect((await ada.post(`${path}/accept`, { revision: item.revision })).body.item.business_status).toBe(
    "done",
  );
  expect(executions[1].cost_usd).toBeGreaterThan(0);
  // The task was accepted after two attempts, so none of one accepted task passed at first: 0 / 1
  // = 0. One attempt of two was a repetition: (2 - 1) / 2 = 0.5. The costs are complete, so the
  // failed attempt counts as one of known cost, and it adds nothing to the sum.
  expect((await ada.get(`${project}/report`)).body).toMatchObject({
    accepted_outcomes: 1,
    quality: { first_pass_acceptance: 0, retry_rate: 0.5, breakdown: [{ attempts: 2, failed_attempts: 1 }] },
    cost: { complete: true, known_cost_usd: executions[1].cost_usd },
  });
});

test("a run reads all comments of weeks, with who wrote them and when", async () => {
  const { ada, vendors, path, untilAttempt } = await startWithTask();
  // The comment that matters is the oldest of thirteen, so it would be the first to be missing if
  // a run read only the latest.
  for (const body of ["I count them tomorrow", ...Array(12).fill("Fine")])
    await ada.post(`${path}/comments`, { body });
  await ada.post(`${path}/execute`, start("first"));
  await untilAttempt("completed");
  // The raw request is searched, as author and date have to reach the model together with the
  // text.
  expect(vendors.questions[0]?.raw).toMatch(/by ada, \d{4}-\d\d-\d\d: I count them tomorrow/);
});

test("an attempt that waits for approval can be stopped, and one that a kill cut off has failed", async () => {
  const { ada, vendors, path, untilAttempt, restartAfterKill } = await startWithTask();
  // The model asks to write a note, which needs approval, so the attempt stays "blocked" until
  // somebody decides.
  vendors.answerNext(noteCall("Twelve"));
  const { execution } = (await ada.post(`${path}/execute`, start("first"))).body;
  await untilAttempt("blocked");
  // A new key does not help while an attempt waits: a task has one at a time.
  expect((await ada.post(`${path}/execute`, start("other"))).status).toBe(409);
  await ada.post(`${path}/executions/${execution.attempt_id}/stop`);
  // Stopping has to withdraw the question as well, or it could still be approved for a run that
  // has ended.
  expect((await ada.get("/v1/agents")).body.pendingApprovals).toEqual([]);

  // This reply never ends, so the attempt is surely under way when the server is killed.
  vendors.answerNext({ text: "Never", ending: "stall" });
  // Waits until the question has reached the model. It is listened for before the run starts, so
  // that it can't be missed.
  await Promise.all([vendors.nextQuestion(), ada.post(`${path}/execute`, start("second"))]);
  // After the restart nobody works on the attempt any more: it counts as failed, its cost as
  // unknown rather than zero, and the task can be run again.
  expect((await (await restartAfterKill()).get(path)).body).toMatchObject({
    item: { business_status: "ready" },
    executions: [{ execution_status: "stopped" }, { execution_status: "failed", cost_usd: null }],
  });
});

test("a muted project sends no notice of its tasks, until it is unmuted", async () => {
  const { cloud, ada, vendors, projectId, path, untilAttempt } = await startWithTask();
  cloud.use(createNotificationRules).mute(ada.id, { kind: "project", id: projectId });
  // Three runs follow, which wait, fail and complete. The first two would send notices if the
  // project were not muted.
  vendors.answerNext(noteCall("Twelve"));
  const { execution } = (await ada.post(`${path}/execute`, start("first"))).body;
  await untilAttempt("blocked");
  await ada.post(`${path}/executions/${execution.attempt_id}/stop`);
  await ada.post(`${path}/execute`, start("second", { modelSelection: "pinned", modelRef: "no such model" }));
  await untilAttempt("failed");
  await ada.delete(`/v1/rooms/mutes/project/${projectId}`);
  await ada.post(`${path}/execute`, start("third"));
  await untilAttempt("completed");
  // An array here has to match in length too, so this also says that nothing of the muted time is
  // delivered later.
  expect((await ada.get("/v1/notifications")).body.notifications).toMatchObject([
    { title: "A task needs your review" },
  ]);
});

test("of two changes to one revision the second is refused, and no move leads to done", async () => {
  const { ada, item, path } = await startWithTask();
  // Takes the same revision each time, so of several changes only the first that is stored can
  // succeed.
  const change = (fields: object) => ada.patch(path, { revision: item.revision, ...fields });
  expect((await change({ business_status: "done" })).status).toBe(400);
  expect((await ada.post(`${path}/accept`, { revision: item.revision })).status).toBe(409);
  // Sent together, and the first one wins. Neither refusal above has used up the revision, or this
  // change would fail too.
  const replies = await Promise.all([change({ title: "Mine" }), change({ title: "Theirs" })]);
  expect(replies.map(({ body }) => body.item?.title ?? body.error)).toEqual(["Mine", "revision_conflict"]);
});

test("blockers hold a task back and order the plan, until they are done", async () => {
  const { ada, cloud, project, addTask } = await startWorkScene();
  const loose = await addTask("Loose end");
  // The template makes four tasks, each waiting for the one before.
  const [a, b, c, d] = (await ada.post(`${project}/templates/research/instantiate`)).body.items;
  const wait = (item: { id: string }, blocker: { id: string }) =>
    ada.post(`${WORK}/items/${item.id}/dependencies`, { blocked_by_id: blocker.id });
  // The first would wait for the last, which waits for the first through the others. Such a circle
  // could never be worked off, so it is refused.
  expect((await wait(a, d)).status).toBe(400);
  await wait(a, loose);
  expect((await ada.post(`${WORK}/items/${a.id}/execute`, start("key"))).body.error).toBe("blocked");
  const plan = async () => (await ada.get(`${project}/plan`)).body;
  const ids = [loose, a, b, c, d].map(({ id }) => id);
  // The loose task holds back all four others, so it leads both the timeline and the critical path
  // although it was made without a due date. That is also why one counts as unscheduled.
  expect(await plan()).toMatchObject({
    timeline: ids.map((id) => ({ id })),
    critical_path: ids,
    summary: { open: 5, blocked: 4, unscheduled: 1, overdue: 0 },
  });

  // The label puts the task into a cycle, which the plan further down counts.
  const { item } = (
    await ada.patch(`${WORK}/items/${loose.id}`, {
      revision: loose.revision,
      business_status: "review",
      labels: ["cycle:One"],
    })
  ).body;
  await ada.post(`${WORK}/items/${loose.id}/accept`, { revision: item.revision });
  // Moves the due date of the first task into the past, so that exactly one is overdue.
  cloud.db
    .prepare("UPDATE work_items SET due_at = ? WHERE id = ?")
    .run(new Date(Date.parse(a.due_at) - 2 * DAY_MS).toISOString(), a.id);
  // With the loose task done, the first of the chain is free and three still wait. The cycle keeps
  // counting its task after it is done.
  expect(await plan()).toMatchObject({
    summary: { open: 4, blocked: 3, overdue: 1 },
    cycles: [{ name: "One", done: 1, total: 1 }],
  });
});

test("a plan reads bit by bit what its tasks wait for, and none waits for hundreds of others", async () => {
  const { ada, cloud, projectId, project, addTask } = await startWorkScene();
  const { addChained } = cloud.use(createWorkItems);
  // `after` gets a position and returns the positions of the earlier tasks that this one waits
  // for.
  const each = (count: number, after: (position: number) => number[]) =>
    addChained(
      projectId,
      Array.from({ length: count }, (_, position) => ({ title: `${position}`, after: after(position) })),
    );
  const listEarlier = (position: number) => [...Array(position).keys()];
  // Each task waits for all before it, the last for 100. That makes 0 + 1 + ... + 100 = 5,050
  // links among 101 tasks.
  const dense = each(101, (position) => listEarlier(Math.min(position, 100)));
  // The spy sits on the prototype that all prepared statements share, so it also sees those that
  // the services prepared long before.
  const read = vi.spyOn(Object.getPrototypeOf(cloud.db.prepare("SELECT 1")), "all");
  expect((await ada.get(`${project}/plan`)).body.critical_path).toHaveLength(101);
  // The largest single read gives one row for each task and not the 5,050 links at once.
  expect(Math.max(...read.mock.results.map(({ value }) => value.length))).toBe(101);
  read.mockRestore();

  // A chain in which the last task has 2,000 others before it, to reach the limit on length rather
  // than on the number of direct blockers.
  const chain = each(2_001, (position) => (position > 0 ? [position - 1] : []));
  const last = await addTask("Last");
  const wait = async (item: { id: string } | undefined, blocker: { id: string } | undefined) =>
    (await ada.post(`${WORK}/items/${item?.id}/dependencies`, { blocked_by_id: blocker?.id })).status;
  // Asking for a link that exists adds nothing, so it succeeds even where the task has no room for
  // another.
  expect(await wait(dense[100], dense[0]), "it does so already").toBe(200);
  // This task waits for 100 others directly, and one more is refused.
  expect(await wait(dense[100], last)).toBe(400);
  // Behind the end of the chain the new task would have 2,001 links before it, which is refused.
  // One step earlier there are 2,000, which is allowed.
  expect([await wait(last, chain[2_000]), await wait(last, chain[1_999])]).toEqual([400, 200]);
});

test("a task that is due today is overdue once the day has ended where its reader is", async () => {
  const { project, addTask, runDueAt } = await startWorkScene();
  const { id, revision } = await addTask("Count");
  // At this moment it is 08:30 on 6 May in Tokyo, but still 5 May in UTC and in New York.
  const ada = await runDueAt("2031-05-05T23:30Z");
  // The midnight stands for the day as such, not for an instant. Taken as one, the task would be
  // overdue everywhere by now.
  await ada.patch(`${WORK}/items/${id}`, { revision, due_at: "2031-05-05T00:00:00.000Z" });
  const countOverdue = async (timezone: string) =>
    (await ada.get(`${project}/plan?timezone=${timezone}`)).body.summary.overdue;
  expect(await Promise.all(["Asia/Tokyo", "UTC", "America/New_York"].map(countOverdue))).toEqual([1, 0, 0]);
  // Now the day has ended in UTC too, while in New York it is 21:00 on 5 May.
  await runDueAt("2031-05-06T01:00Z");
  expect(await Promise.all(["UTC", "America/New_York"].map(countOverdue))).toEqual([1, 0]);
});

test("the tasks of a template are due from the day on that it is where they are made", async () => {
  const { project, runDueAt } = await startWorkScene();
  const ada = await runDueAt("2031-05-05T23:30Z");
  const findFirstDay = async (profile_timezone: string) => {
    await ada.post("/v1/account/preferences", { profile_timezone });
    return (await ada.post(`${project}/templates/research/instantiate`)).body.items[0].due_at;
  };
  // One after the other, as both calls set the preference of the same account. At the same moment
  // it is 6 May in Tokyo and 5 May in New York, so the first tasks are due one day apart.
  const [there, here] = [await findFirstDay("Asia/Tokyo"), await findFirstDay("America/New_York")];
  expect(Date.parse(there) - Date.parse(here)).toBe(DAY_MS);
});

test("in a team a viewer only reads, and a run reads nothing private of its starter", async () => {
  const { ada, cloud, vendors } = await startWorkScene();
  const ben = await register(cloud, "ben@example.org");
  const { space } = (await ada.post("/v1/rooms/spaces", { name: "Farm" })).body;
  await ada.post(`/v1/rooms/spaces/${space.id}/invites`, { email: ben.email, role: "viewer" });
  // The last part of the link in the latest mail is the token with which the invitation is
  // accepted.
  await ben.post(`/v1/invites/${cloud.lastLink().split("/").at(-1)}/accept`);
  const project = cloud.use(createProjects).add({ teamId: space.id }, { title: "Shared" });
  const { item } = (await ada.post(`${WORK}/projects/${project.id}/items`, { title: "Count" })).body;
  const path = `${WORK}/items/${item.id}`;

  expect([(await ben.get(path)).status, (await ben.post(`${path}/execute`, start("key"))).status]).toEqual([
    200, 403,
  ]);
  // Listens for the question before the run starts. The prompt must not offer the tools that read
  // the starter's memory or spending, since the whole team reads the result.
  const [question] = await Promise.all([vendors.nextQuestion(), ada.post(`${path}/execute`, start("key"))]);
  expect(question.system).not.toMatch(/read_context_memory|read_spending/);
});

test("whoever may only read in a team gets no address from its tasks", async () => {
  const { ada, cloud } = await startWorkScene();
  const ben = await register(cloud, "ben@example.org");
  const people = cloud.use(createAccountPeople);
  const { id: teamId } = people.teams.add(ada.id, "Farm");
  people.members.add(teamId, ben.id, "member");
  const project = `${WORK}/projects/${cloud.use(createProjects).add({ teamId }, { title: "Shared" }).id}`;
  const { item } = (await ada.post(`${project}/items`, { title: "Count" })).body;
  const assignment = { kind: "human", ref: ada.email };
  await ada.patch(`${WORK}/items/${item.id}`, { revision: item.revision, assignment });

  // With the task itself and the account's export, these make the five places in which an
  // assignment is shown.
  const places = ["items", "plan", "report.csv"].map((name) => `${project}/${name}`);
  const findIn = (address: string) =>
    Promise.all(
      [...places, `${WORK}/items/${item.id}`, "/v1/auth/export"].map(async (path) =>
        (await ben.get(path)).text.includes(address),
      ),
    );
  // While Ben may write, the address has to be in all five. Without this, its absence afterwards
  // would prove nothing.
  expect(await findIn(ada.email)).toEqual(Array(5).fill(true));
  // Only the role changes, not the tasks: the address is shortened when it is read and stays in
  // the table.
  people.members.changeRole(ada.id, teamId, ben.id, "guest");
  expect(await findIn(ada.email)).toEqual(Array(5).fill(false));
  expect((await ben.get(`${WORK}/items/${item.id}`)).body.item.assignment).toEqual({
    kind: "human",
    ref: "ada",
  });
});

test("a team reads what a run found in its starter's memory only once the starter lets it, and never after they left or may only read", async () => {
  const { ada, cloud, vendors } = await startWorkScene();
  const ben = await register(cloud, "ben@example.org");
  const people = cloud.use(createAccountPeople);
  const { id: teamId } = people.teams.add(ada.id, "Farm");
  people.members.add(teamId, ben.id, "member");
  const project = cloud.use(createProjects).add({ teamId }, { title: "Shared" });
  // This tool is what makes the answer private: a run that has used it must ask its starter before
  // the team sees the result.
  const fields = { name: "Scribe", instructions: "Write.", tools: ["read_context_memory"] };
  const { definition } = (await ben.post("/v1/agents/definitions", fields)).body;

  /** Runs the agent on a new task, until its answer waits for Ben. */
  async function runTask(title: string) {
    const { item } = (await ada.post(`${WORK}/projects/${project.id}/items`, { title })).body;
    const path = `${WORK}/items/${item.id}`;
    const { revision } = item;
    // Ben has to do this himself, as people can choose only their own agents.
    await ben.patch(path, { revision, assignment: { kind: "agent", ref: definition.id } });
    // Two replies for one run: first the model calls the tool, then it answers with what it was
    // given.
    vendors.answerNext(toolCall("read_context_memory", { question: "cabin" }));
    vendors.answerNext(JSON.stringify({ answer: "The cabin is at the lake." }));
    await ben.post(`${path}/execute`, start("key"));
    const read = async () => (await ada.get(path)).body.executions[0].execution_status;
    await expect.poll(read).toBe("blocked");
    const listComments = async () =>
      (await ada.get(`${path}/comments`)).body.comments.map(({ body }: { body: string }) => body);
    // While the answer waits, the team sees neither it nor a hint that there is one.
    expect(await listComments()).toEqual([]);
    const [approval] = (await ben.get("/v1/agents")).body.pendingApprovals;
    expect(approval.arguments).toEqual({ answer: "The cabin is at the lake." });
    return {
      listComments,
      read,
      /** By a colleague. */
      stop: async () => {
        const [{ attempt_id }] = (await ada.get(path)).body.executions;
        await ada.post(`${path}/executions/${attempt_id}/stop`);
      },
      // Approves or denies as Ben, with the ids of the question that was read above. After the run
      // has ended, the same call gives 409.
      decide: (decision: string) =>
        ben.post(`/v1/agents/approvals/${approval.runId}`, { decision, approvalId: approval.approvalId }),
    };
  }

  const shared = await runTask("Where is the cabin?");
  await shared.decide("approve");
  expect(await shared.listComments()).toEqual(["The cabin is at the lake."]);
  const kept = await runTask("Where is it again?");
  await kept.decide("deny");
  // The team learns that there was an answer, but not what it said.
  expect(await kept.listComments()).toEqual(["Whoever started this run has kept its answer to themselves."]);
  const stopped = await runTask("And once more?");
  await stopped.stop();
  expect(await stopped.listComments()).toEqual(["The run was stopped."]);
  const keptAnswer = { status: "cancelled", output: "The cabin is at the lake." };
  // The newest run comes first: the stopped, the denied and the approved one. Ben can still read
  // both answers that the team did not get, as they are his.
  expect((await ben.get("/v1/agents")).body.runs).toMatchObject([keptAnswer, keptAnswer, {}]);

  const demoted = await runTask("And then?");
  // As a viewer Ben may no longer work in the project, so the run stops and a late approval is
  // refused.
  people.members.changeRole(ada.id, teamId, ben.id, "viewer");
  await expect.poll(demoted.read).toBe("stopped");
  expect((await demoted.decide("approve")).status).toBe(409);
  // Ben needs the right to write again for the next run.
  people.members.changeRole(ada.id, teamId, ben.id, "member");

  const left = await runTask("And now?");
  await ada.delete(`/v1/teams/${teamId}/members/${ben.id}`);
  await expect.poll(left.read).toBe("stopped");
  expect((await left.decide("approve")).status).toBe(409);
  expect(await left.listComments()).toEqual([
    "The run was stopped, because whoever started it may no longer work in this team's projects.",
  ]);
  // Back once more, as only a member's run can show what deleting the account does.
  people.members.add(teamId, ben.id, "member");
  const deleted = await runTask("For the last time?");
  await ben.delete("/v1/auth/me", { confirm: "DELETE" });
  // No polling here: once the deletion has been answered, the run has already stopped and left one
  // comment about it.
  expect([await deleted.read(), (await deleted.listComments()).length]).toEqual(["stopped", 1]);
});

test("what a run found in its starter's memory stays from the team also when it ends as they leave", async () => {
  const { ada, cloud, vendors } = await startWorkScene();
  const ben = await register(cloud, "ben@example.org");
  const people = cloud.use(createAccountPeople);
  const { id: teamId } = people.teams.add(ada.id, "Farm");
  people.members.add(teamId, ben.id, "member");
  const project = cloud.use(createProjects).add({ teamId }, { title: "Shared" });
  const { item } = (await ada.post(`${WORK}/projects/${project.id}/items`, { title: "Find it" })).body;
  const path = `${WORK}/items/${item.id}`;
  const fields = { name: "Scribe", instructions: "Write.", tools: ["read_context_memory"] };
  const { definition } = (await ben.post("/v1/agents/definitions", fields)).body;
  await ben.patch(path, { revision: item.revision, assignment: { kind: "agent", ref: definition.id } });
  let release = () => {};
  const holdUntil = new Promise<void>((resolve) => {
    release = resolve;
  });
  vendors.answerNext(toolCall("read_context_memory", { question: "cabin" }));
  // The second reply is held back, so that the membership can end between the tool's result and
  // the answer.
  vendors.answerNext({ text: JSON.stringify({ answer: "At the lake." }), holdUntil });
  await ben.post(`${path}/execute`, start("key"));
  // Two questions mean that the memory has been read and that the model is now at its final
  // answer.
  await expect.poll(() => vendors.questions.length).toBe(2);
  // Before anything has stopped the run.
  cloud.db.prepare("DELETE FROM space_members WHERE account_id = ?").run(ben.id);
  // Only now does the answer arrive. Nothing has announced the departure, so the run itself has to
  // look again whether its starter still belongs to the team.
  release();
  // How the attempt ends does not matter here, only that it is over before the comments are read.
  await expect
    .poll(async () => (await ada.get(path)).body.executions[0].execution_status)
    .not.toBe("running");
  expect((await ada.get(`${path}/comments`)).body.comments).toEqual([]);
});

test.each(["its project", "the team with its last member"])("runs end with %s", async (what) => {
  const { ada, cloud, vendors } = await startWorkScene();
  const { id: teamId } = cloud.use(createAccountPeople).teams.add(ada.id, "Farm");
  const { id: projectId } = cloud.use(createProjects).add({ teamId }, { title: "Shared" });
  // This tool needs approval, so the first run below stops and waits while the second is in the
  // middle of a reply.
  const tools = ["write_workspace_note"];
  const { definition } = (await ada.post("/v1/agents/definitions", { name: "A", instructions: "Go", tools }))
    .body;
  async function run(title: string) {
    const { item } = (await ada.post(`${WORK}/projects/${projectId}/items`, { title })).body;
    const { revision } = item;
    const path = `${WORK}/items/${item.id}`;
    await ada.patch(path, { revision, assignment: { kind: "agent", ref: definition.id } });
    await ada.post(`${path}/execute`, start("key"));
  }
  const readOverview = async () => (await ada.get("/v1/agents")).body;
  vendors.answerNext(noteCall("The geese like barley"));
  await run("Ask first");
  await expect.poll(async () => (await readOverview()).pendingApprovals.length).toBe(1);
  vendors.answerNext({ text: "Never", ending: "stall" });
  // Asked for before the run starts, or the question could pass unnoticed. The second run must
  // have reached the model before anything is deleted.
  const asked = vendors.nextQuestion();
  await run("Count the geese");
  await asked;

  // Ada is the team's only member, so when she leaves, the team ends and its projects with it.
  await ada.delete(
    what === "its project" ? `/v1/projects/${projectId}` : `/v1/teams/${teamId}/members/${ada.id}`,
  );
  // The request to the model has to be broken off, not merely ignored, as it would go on and cost.
  expect(await (await asked).outcome).toBe("aborted");
  const ended = { status: "cancelled", output: expect.stringContaining("was stopped") };
  // Both runs have ended with a reason, and the question of the first is withdrawn.
  await expect.poll(readOverview).toMatchObject({ runs: [ended, ended], pendingApprovals: [] });
});

test("a team doesn't read why a run failed, which can be what its starter has spent", async () => {
  const { ada, cloud } = await startWorkScene();
  const ben = await register(cloud, "ben@example.org");
  const people = cloud.use(createAccountPeople);
  const { id: teamId } = people.teams.add(ada.id, "Farm");
  people.members.add(teamId, ben.id, "member");
  const project = cloud.use(createProjects).add({ teamId }, { title: "Shared" });
  const { item } = (await ada.post(`${WORK}/projects/${project.id}/items`, { title: "Count" })).body;
  // With a limit of zero that blocks, the run fails for a reason that concerns Ben's money.
  await ben.put("/v1/account/spend-limits", { per_day_usd: 0, on_limit: "block" });
  await ben.post(`${WORK}/items/${item.id}/execute`, start("key"));
  const list = async () => (await ada.get(`${WORK}/items/${item.id}/comments`)).body.comments;
  // The task shows only that the run failed. The reason itself goes to Ben alone, in the notice
  // below.
  await expect.poll(list).toMatchObject([{ body: "The run failed. Whoever started it has been told why." }]);
  const { notifications } = (await ben.get("/v1/notifications")).body;
  expect(notifications[0].body).toContain("Your daily spending");
});

test("whoever gets a task is told, also of comments on it, by whichever name their team knows them", async () => {
  const { ada, cloud } = await startWorkScene();
  const people = cloud.use(createAccountPeople);
  const { id: teamId } = people.teams.add(ada.id, "Farm");
  const { id: projectId } = cloud.use(createProjects).add({ teamId }, { title: "Shared" });
  const ben = await register(cloud, "ben@example.org");
  const kim = await register(cloud, "kim@example.org");
  const eve = await register(cloud, "eve@example.org");
  for (const { id } of [ben, kim]) people.members.add(teamId, id, "member");
  await ben.post("/v1/account/preferences", { display_name: "Ben Hall" });
  // Kim calls herself by Ben's address. Tasks given to that address still have to reach Ben, so
  // the true address must win over a display name.
  await kim.post("/v1/account/preferences", { display_name: "ben@example.org" });

  let { item } = (await ada.post(`${WORK}/projects/${projectId}/items`, { title: "Feed" })).body;
  const save = async (fields: object) => {
    // Replaces `item` with the answer, so that the next call carries the current revision.
    ({ item } = (await ada.patch(`${WORK}/items/${item.id}`, { revision: item.revision, ...fields })).body);
  };
  const give = (ref: string) => save({ assignment: { kind: "human", ref } });
  const countNotices = async () =>
    Promise.all(
      [ada, ben, kim, eve].map(async (one) => (await one.get("/v1/notifications")).body.notifications.length),
    );
  // Address, handle and display name all mean Ben, in whatever case. The stored text differs each
  // time, which makes three notices.
  for (const name of ["Ben@example.org", "@ben", "ben hall"]) await give(name);
  // Saves without touching the assignment, which must not tell anybody.
  await save({ title: "Feed" });
  // Ben's own comment on his task tells nobody, Kim's tells Ben. That is his fourth notice.
  for (const author of [ben, kim])
    await author.post(`${WORK}/items/${item.id}/comments`, { body: "With what?" });
  // None of these is told: one is outside the team, one gives the task to herself, and one is
  // nobody's name.
  for (const name of ["eve@example.org", "ada@example.org", "Somebody"]) await give(name);
  expect(await countNotices()).toEqual([0, 4, 0, 0]);
  const path = `/app/projects/${projectId}/work/${item.id}`;
  // The newest comes first, so Kim's comment stands before the last handing over.
  expect((await ben.get("/v1/notifications")).body.notifications.slice(0, 2)).toMatchObject([
    { body: "@kim has written about “Feed”.", path },
    { body: "@ada has given you “Feed”.", path },
  ]);
  for (const [name, isUnknown] of [
    ["@ben", false],
    ["Somebody", true],
  ] as const) {
    await give(name);
    expect((await ada.get(`${WORK}/items/${item.id}`)).body.is_person_unknown, name).toBe(isUnknown);
  }
});

test("the digest names the tasks that it tells of, and none to whoever has been removed from the team", async () => {
  const { ada, cloud } = await startWorkScene();
  const people = cloud.use(createAccountPeople);
  const { id: teamId } = people.teams.add(ada.id, "Farm");
  const project = `${WORK}/projects/${cloud.use(createProjects).add({ teamId }, { title: "Shared" }).id}`;
  const [ben, kim] = [await register(cloud, "ben@example.org"), await register(cloud, "kim@example.org")];
  for (const person of [ben, kim]) {
    people.members.add(teamId, person.id, "member");
    for (const title of ["Feed", "Count"]) {
      const { id, revision } = (await ada.post(`${project}/items`, { title })).body.item;
      // Each assignment leaves a notice, two for each person, which the digest has to gather into
      // one mail.
      await ada.patch(`${WORK}/items/${id}`, { revision, assignment: { kind: "human", ref: person.email } });
    }
  }
  // Kim is removed after the notices were made but before the digest is written, so it has to
  // check again who may still see the project.
  await ada.delete(`/v1/teams/${teamId}/members/${kim.id}`);
  cloud.clock.now += DAY_MS;
  await cloud.use(createScheduler).runDue();
  const mails = cloud.use(createMailbox).list();
  const digestsOf = (person: typeof ben) =>
    mails.filter(({ to, subject }) => to === person.email && subject.startsWith("Your digest"));
  // One mail for both tasks, which are named in the order in which they were given.
  expect(digestsOf(ben)).toMatchObject([
    { subject: "Your digest: 2 updates", text: "A task is yours now: “Feed”, “Count”" },
  ]);
  expect(digestsOf(kim)).toEqual([]);
});

test("whoever was removed from the team in their quiet hours learns of no task afterwards", async () => {
  const { ada, cloud } = await startWorkScene();
  const people = cloud.use(createAccountPeople);
  const { id: teamId } = people.teams.add(ada.id, "Farm");
  const project = `${WORK}/projects/${cloud.use(createProjects).add({ teamId }, { title: "Shared" }).id}`;
  const [ben, kim] = [await register(cloud, "ben@example.org"), await register(cloud, "kim@example.org")];
  // Chosen around the present time, so that the notices below are held back instead of being
  // delivered at once.
  const quiet_hours = quietHoursAroundNow();
  for (const person of [ben, kim]) {
    people.members.add(teamId, person.id, "member");
    await person.patch("/v1/account/notification-prefs", { quiet_hours });
    const { id, revision } = (await ada.post(`${project}/items`, { title: "Feed" })).body.item;
    await ada.patch(`${WORK}/items/${id}`, { revision, assignment: { kind: "human", ref: person.email } });
  }
  await ada.delete(`/v1/teams/${teamId}/members/${ben.id}`);
  const countAfterwards = async (person: typeof ben) => {
    // Turns the quiet hours off, after which the scheduler can deliver what was held back.
    await person.patch("/v1/account/notification-prefs", { quiet_hours: { ...quiet_hours, enabled: false } });
    await cloud.use(createScheduler).runDue();
    return (await person.get("/v1/notifications")).body.notifications.length;
  };
  // Kim, who stayed, gets her notice. Without her, Ben's zero could also mean that nothing is ever
  // delivered.
  expect([await countAfterwards(ben), await countAfterwards(kim)]).toEqual([0, 1]);
});

test("whoever is away from their computer is told that its agent waits", async () => {
  const { ada, path } = await startWithTask();
  // The caller is the one who is told: the request comes from their own computer.
  await ada.post(`${path}/waiting`);
  expect((await ada.get("/v1/notifications")).body.notifications).toMatchObject([
    { kind: "agent_approval", body: expect.stringContaining("“Count the geese”") },
  ]);
});

test("an agent that does a task on its user's computer is stopped when the task is deleted", async () => {
  const { ada, cloud, path } = await startWithTask();
  const headers = { cookie: ada.cookieHeader(), "content-type": "application/json" };
  // Sent as a raw request, because the answer is a stream that stays open and has to be read piece
  // by piece.
  const line = await cloud.request(`${WEB}${path}/on-computer`, { method: "POST", headers, body: "{}" });
  const reader = (line.body as ReadableStream<Uint8Array>).getReader();
  // The first piece makes the headers leave.
  await reader.read();
  expect((await ada.delete(path)).status).toBe(200);
  // Nothing else is sent meanwhile, so the next piece is the order to stop that the deletion
  // caused.
  const { value } = await reader.read();
  expect(JSON.parse(Buffer.from(value ?? []).toString())).toEqual({ stop: true });
});

test("an agent that was stopped while its computer slept is told so when it comes back, and a later one is not", async () => {
  const { ada, cloud, item, path } = await startWithTask();
  const headers = { cookie: ada.cookieHeader(), "content-type": "application/json" };
  // Opens the line for a run and returns what has been heard after a short while, without waiting
  // for its end.
  async function listen(run_id: string) {
    const sent = { method: "POST", headers, body: JSON.stringify({ run_id }) };
    const reader = (
      (await cloud.request(`${WEB}${path}/on-computer`, sent)).body as ReadableStream
    ).getReader();
    let heard = "";
    const read = async () => {
      for (let piece = await reader.read(); !piece.done; piece = await reader.read())
        heard += Buffer.from(piece.value).toString().trim();
    };
    // Not awaited: the line may stay open, and the test would hang. `heard` goes on growing in the
    // background.
    void read();
    // What it is told comes at once.
    for (let time = 0; time < 3; time++) await ada.get(path);
    return heard;
  }
  expect(await listen("asleep")).toBe("");
  // The stop applies to the run called "asleep", which must be told when it opens a line again.
  expect((await ada.post(`${path}/on-computer/stop`)).status).toBe(200);
  // However many somebody else stops meanwhile.
  const runs = cloud.use(createComputerRuns);
  // A thousand runs of another account, stopped together, must not push Ada's stop out of what is
  // remembered.
  for (let run = 0; run < 1_000; run++) runs.open("ben", item, `${run}`, () => true);
  runs.stop("ben", item);
  // The same run hears the stop when it returns. A run with a new id on the same task starts clean
  // and hears nothing.
  expect([await listen("asleep"), await listen("later")]).toEqual(['{"stop":true}', ""]);
});

test("a deleted account's address and handle stand on no task, and its open ones are nobody's", async () => {
  const { ada, cloud } = await startWorkScene();
  const ben = await register(cloud, "ben@example.org");
  const { teams, members } = cloud.use(createAccountPeople);
  const { id: teamId } = teams.add(ada.id, "Farm");
  members.add(teamId, ben.id, "member");
  const project = `${WORK}/projects/${cloud.use(createProjects).add({ teamId }, { title: "Shared" }).id}`;
  // The title repeats the name, so that the result can be looked up by what was given at first.
  async function give(ref: string) {
    const { id, revision } = (await ada.post(`${project}/items`, { title: ref })).body.item;
    await ada.patch(`${WORK}/items/${id}`, { revision, assignment: { kind: "human", ref } });
    return id;
  }
  await give("@ben");
  // Begins like Ben's handle but is another one, so it must not be taken for his.
  await give("@bennet");
  const done = await give("Ben@example.org");
  // The assignment has raised the revision to 2, and this change makes it 3.
  await ada.patch(`${WORK}/items/${done}`, { revision: 2, business_status: "review" });
  await ada.post(`${WORK}/items/${done}/accept`, { revision: 3 });
  await ben.delete("/v1/auth/me", { confirm: "DELETE" });
  const { items } = (await ada.get(`${project}/items`)).body;
  // Ben's open task becomes nobody's. The one that is done still says that a person did it, but no
  // longer who. The similar handle is untouched.
  expect(Object.fromEntries(items.map(({ title, assignment }: Item) => [title, assignment]))).toEqual({
    "@ben": { kind: "unassigned" },
    "@bennet": { kind: "human", ref: "@bennet" },
    "Ben@example.org": { kind: "human" },
  });
});

test("a deleted account's handle stays where nobody worked with them: somebody else is called so there", async () => {
  const { ada, cloud, project, addTask } = await startWorkScene();
  const stranger = await register(cloud, "max@example.com");
  const { id, revision } = await addTask("Feed the geese");
  // The deleted account has this handle but never shared a project with Ada, so on her task the
  // name must mean somebody else.
  const assignment = { kind: "human", ref: "@max" };
  await ada.patch(`${WORK}/items/${id}`, { revision, assignment });
  await stranger.delete("/v1/auth/me", { confirm: "DELETE" });
  expect((await ada.get(`${project}/items`)).body.items).toMatchObject([{ assignment }]);
});

test("the report file names who has a task and the day on which it is due, and carries no formula", async () => {
  const { ada, project, addTask } = await startWorkScene();
  // A title that begins with "=" would be taken for a formula by a spreadsheet.
  const { id, revision } = await addTask('=HYPERLINK("https://evil.example")');
  const due_at = "2031-05-05T00:00:00.000Z";
  await ada.patch(`${WORK}/items/${id}`, { revision, due_at, assignment: { kind: "human", ref: "Ben" } });
  // The first line is the head, so the task is in the second.
  const line = (await ada.get(`${project}/report.csv`)).text.split("\r\n")[1];
  // An apostrophe before the "=" turns the title into text, and quotes inside are doubled. After
  // the name comes the empty cell of the labels, then the due date as a day without its midnight.
  expect(line).toMatch(/^"'=HYPERLINK\(""https.*,Ben,,2031-05-05,/);
});
