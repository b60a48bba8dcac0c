/*
 * Covers work on this computer from the daemon's status to the user's notification: the runner,
 * the folder grants, the provider that joins them, and the notifier. The runner tests use a test
 * client with prepared replies, and take over the timer where polling matters. The grant tests use
 * real folders and links below a temporary folder that is made for each test, because the checks
 * depend on how paths resolve. Several tests depend on the exact order of calls, since each
 * prepared reply answers one particular request.
 */
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createGrantStore, grantedRepos } from "#node/workGrants.ts";
import { createTestClient } from "../testing/testClient.ts";
import { createWorkNotifier } from "./workNotifier.ts";
import { createWorkProvider } from "./workProvider.ts";
import { assertLocalOnlyNotRoutedToCloud, createWorkRunner, normalizeRunnerStatus } from "./workRunner.ts";

let folder: string;
beforeEach(() => {
  // The system's temporary folder may itself lie behind a link. Resolving it first lets the tests
  // compare paths with the resolved ones that the grant store returns.
  folder = realpathSync(mkdtempSync(join(tmpdir(), "work-")));
  mkdirSync(join(folder, "home/farm/src"), { recursive: true });
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

// Each row pairs a raw status with the fields it must yield. 12,000 runs are capped at 10,000 and
// -1 is raised to 0, while 2.5 and "3" are no integers and count as 0. An unknown state becomes
// offline, and a message is cut to 200 characters.
test.each([
  [
    { state: "odd", activeRuns: 12_000, message: 7 },
    { state: "offline", activeRuns: 10_000, message: "" },
  ],
  [
    { state: "busy", activeRuns: -1 },
    { state: "busy", activeRuns: 0 },
  ],
  [{ activeRuns: 2.5 }, { activeRuns: 0 }],
  [
    { activeRuns: "3", message: "m".repeat(300) },
    { activeRuns: 0, message: "m".repeat(200) },
  ],
  [undefined, { state: "offline" }],
])("the status %j", (raw, expected) => expect(normalizeRunnerStatus(raw)).toMatchObject(expected));

const down = new Error("down");
const online = { state: "online", activeRuns: 0, message: "" };

test("the runner follows the daemon and the computer's sleep, and tells only what changes", async () => {
  const states: string[] = [];
  const { client } = createTestClient({ WORK_RUNNER_STATUS: [online, online, down, down, online] });
  const runner = createWorkRunner({ client, emit: ({ state }) => states.push(state) });
  await runner.refresh();
  await runner.refresh();
  expect(runner.onSuspend()).toMatchObject({ state: "sleeping" });
  expect(await runner.refresh()).toMatchObject({ state: "disconnected" });
  // A lost daemon outranks sleep in overlaid, so suspending now changes nothing and emits nothing.
  // The first resume meets the second failure and stays silent too.
  expect(runner.onSuspend()).toMatchObject({ state: "disconnected" });
  await runner.onResume();
  await runner.onResume();
  expect(states).toEqual(["online", "sleeping", "disconnected", "online"]);
});

test("grants that the daemon did not take are sent with the next poll, also when none remain", async () => {
  // The id "a/b" has a slash, which the runner's id pattern refuses, so only "a" reaches the
  // daemon.
  let repos: Record<string, string> = { a: "/a", "a/b": "/b" };
  const { client, sent, subscriptions } = createTestClient({
    WORK_RUNNER_STATUS: online,
    WORK_RUNNER_CONFIGURE: [down, online],
  });
  const runner = createWorkRunner({ client, grantedRepos: async () => repos });
  const configured = () =>
    sent.filter(([command]) => command === "WORK_RUNNER_CONFIGURE").map(([, args]) => args);
  await expect(runner.syncGrants(repos)).rejects.toThrow("down");
  // The failed call left the grants due, so this poll sends them again after the status request.
  await runner.refresh();
  expect(configured()).toEqual([
    { repos: { a: "/a" }, enabled: true },
    { repos: { a: "/a" }, enabled: true },
  ]);
  // An opened event stream marks the grants as due again. This poll settles that before the count
  // is taken, so the slice below holds only what follows the lost stream.
  await runner.refresh();
  repos = {};
  const before = configured().length;
  // The end of the stream makes the grants due, as a new daemon may hold none or old ones. An
  // empty set is still sent, with enabled false, and the next poll opens a second stream.
  subscriptions[0]?.end();
  await runner.refresh();
  expect(configured().slice(before)).toEqual([{ repos: {}, enabled: false }]);
  expect(subscriptions).toHaveLength(2);
});

test("a runner at rest is asked again only when the daemon tells of a run, or is lost", async () => {
  const busy = { state: "busy", activeRuns: 1 };
  const { client, sent, subscriptions } = createTestClient({
    WORK_RUNNER_STATUS: [online, busy, online, down],
    WORK_RUNNER_CONFIGURE: online,
  });
  let poll = () => {};
  const runner = createWorkRunner({
    client,
    schedule(callback) {
      poll = callback;
      // The handle must not be null or undefined: the runner takes such a timer for none, and
      // would schedule again and never cancel.
      return 1;
    },
    // After a cancel, poll does nothing, so calling it below has an effect only while the runner
    // has a timer running.
    cancel() {
      poll = () => {};
    },
  });
  const expectState = (state: string) => vi.waitFor(() => expect(runner.getStatus().state).toBe(state));
  await runner.start();
  // The open stream has left the grants due, and this runner has no grantedRepos to settle them
  // itself. Until they are sent, every poll would ask the daemon.
  await runner.syncGrants({});
  const asked = sent.length;
  // With a stream open, no grants due and no active run, this poll cancels the timer and sends no
  // request.
  poll();
  expect(sent).toHaveLength(asked);

  subscriptions[0]?.send({ event: "WORK_RUNNER_CHANGED" });
  await expectState("busy");
  // One run is active, so the poll asks again and takes the third reply.
  poll();
  await expectState("online");
  await runner.syncGrants({});
  poll();
  // Losing the stream starts the timer again, so the next poll reaches the daemon and meets the
  // failure.
  subscriptions[0]?.end();
  poll();
  await expectState("disconnected");
});

test("nothing is published or opened after a stop", async () => {
  const { client, subscriptions } = createTestClient({ WORK_RUNNER_STATUS: online });
  const emit = vi.fn();
  const runner = createWorkRunner({ client, emit, schedule: () => 1, cancel: () => {} });
  const polling = runner.start();
  // The stop comes while the first status request is still open. Its reply then belongs to an
  // earlier stop count and is dropped, so the one emit is the stop's own: the state was offline
  // already, but the message is new.
  runner.stop();
  await polling;
  expect(emit).toHaveBeenCalledTimes(1);
  expect(emit).toHaveBeenCalledWith(expect.objectContaining({ state: "offline" }));

  await runner.refresh();
  runner.stop();
  // The single entry also shows that the interrupted start opened no stream.
  await vi.waitFor(() => expect(subscriptions.map(({ closed }) => closed)).toEqual([true]));
  await expect(runner.stopRun("a b")).rejects.toThrow("A valid run id is required.");
  expect(() => assertLocalOnlyNotRoutedToCloud({ executionTarget: "local" }, "cloud")).toThrow(/Local-only/);
});

test("only real folders inside the home are granted, each once", async () => {
  const home = join(folder, "home");
  symlinkSync(home, join(folder, "link-to-home"));
  const saved: string[][] = [];
  // Home is given through a link, yet the real home folder and its parent are refused below, so
  // the store must compare resolved paths.
  const grants = createGrantStore({
    home: join(folder, "link-to-home"),
    save: (all) => saved.push(all.map((g) => g.path)),
  });
  const farm = await grants.add(join(home, "farm"));
  symlinkSync(join(home, "farm"), join(home, "again"));
  // The link resolves to the folder already granted. The existing grant comes back, and nothing is
  // saved a second time.
  expect(await grants.add(join(home, "again"))).toEqual(farm);
  expect(saved).toEqual([[join(home, "farm")]]);
  writeFileSync(join(home, "file"), "");
  await expect(grants.add(join(home, "file"))).rejects.toThrow("not a folder");
  for (const path of [home, folder]) await expect(grants.add(path)).rejects.toThrow("whole home folder");
  await expect(grants.add("/")).rejects.toMatchObject({
    code: "GRANT_REFUSED",
    message: expect.stringContaining("drive root"),
  });
  await expect(grants.add(join(home, "missing"))).rejects.toThrow();
});

test("no path leads out of a grant, and a folder that was moved is no longer one", async () => {
  const farm = join(folder, "home/farm");
  const grants = createGrantStore({ home: "/nobody" });
  const { id } = await grants.add(farm);
  // This link lies inside the grant but leads above it. "up/new.txt" does not exist, so its
  // existing parent must be resolved to notice the escape.
  symlinkSync(folder, join(farm, "up"));
  const { resolveWithinGrant } = grants;
  // The target need not exist yet: "src/.." cancels out, and the rest is joined to the granted
  // folder.
  expect(await resolveWithinGrant(id, "src/../new/a/b.txt")).toBe(join(farm, "new/a/b.txt"));
  for (const path of ["../other", "/etc", "up", "up/new.txt", 7 as never])
    await expect(resolveWithinGrant(id, path)).rejects.toThrow("Path escapes the authorized repository.");
  await expect(resolveWithinGrant("x")).rejects.toThrow("not authorized");

  renameSync(farm, join(folder, "moved"));
  await expect(resolveWithinGrant(id)).rejects.toThrow("no longer available");
  // The link leads to the very folder that was granted, but the granted path is now a link, so the
  // user has to grant it again.
  symlinkSync(join(folder, "moved"), farm);
  await expect(resolveWithinGrant(id)).rejects.toThrow("authorize it again");
  expect(await grantedRepos(grants)).toEqual({});
});

test("a folder is open to the agents of the account that has granted it, and of whoever grants it too", async () => {
  const path = join(folder, "home/farm");
  let present: string | undefined = "ada";
  let saved: unknown = [];
  // Each call builds a new store from what was saved last, so nothing carries over in memory, only
  // through load and save.
  const openStore = () =>
    createGrantStore({
      home: "/nobody",
      load: () => saved,
      save: (all) => {
        saved = all;
      },
      findOwner: () => present,
    });
  const { id } = await openStore().add(path);
  const reposOf = async (account?: string) => {
    present = account;
    return grantedRepos(openStore());
  };
  // Another account sees nothing, while the owner sees the grant, and so does a reader when no
  // account is present.
  expect([await reposOf("ben"), await reposOf(), await reposOf("ada")]).toEqual([
    {},
    { [id]: path },
    { [id]: path },
  ]);
  present = "ben";
  await openStore().add(path);
  // Ben's grant of the same path keeps the id and adds him beside Ada instead of replacing her.
  expect([await reposOf("ben"), await reposOf("ada")]).toEqual([{ [id]: path }, { [id]: path }]);
});

test("a grant counts once it is stored; a withdrawn one is gone and the daemon hears of it in any case", async () => {
  let full = true;
  const grants = createGrantStore({
    home: "/nobody",
    save() {
      if (full) throw new Error("disk full");
    },
  });
  // Telling the daemon fails each time. The provider swallows that, so the outcome of a grant
  // depends on the store alone.
  const onGrantsChanged = vi.fn(() => Promise.reject(new Error("down")));
  const runner = createWorkRunner({ client: createTestClient().client });
  let choice: string | null = join(folder, "home/farm");
  const work = createWorkProvider({ runner, grants, pickFolder: async () => choice, onGrantsChanged });
  await expect(work.addGrant()).rejects.toThrow("disk full");
  expect(work.listGrants()).toEqual({ grants: [] });
  expect(onGrantsChanged).not.toHaveBeenCalled();
  full = false;
  const { id = "" } = await work.addGrant();
  full = true;
  // The save fails, but the grant is already gone from memory. The provider announces a revocation
  // even when it throws, which makes the second call.
  await expect(work.revokeGrant({ id })).rejects.toThrow("disk full");
  expect(work.listGrants()).toEqual({ grants: [] });
  expect(onGrantsChanged).toHaveBeenCalledTimes(2);
  choice = null;
  expect([await work.addGrant(), await work.revokeGrant({ id })]).toEqual([
    { granted: false },
    { revoked: false },
  ]);
  // Neither a cancelled dialog nor an unknown id changes a grant, so neither is announced.
  expect(onGrantsChanged).toHaveBeenCalledTimes(2);
  for (const stored of [null, {}, [{ id: 1 }, "x"]])
    expect(createGrantStore({ load: () => stored }).list()).toEqual([]);
});

const event = (changes: object = {}) => ({
  type: "run.failed",
  eventId: "e1",
  sequence: 1,
  workRef: { projectId: "p", workItemId: "i", runId: "r" },
  ...changes,
});

test("a run's events are shown once and in order, in fixed words", () => {
  const show = vi.fn();
  // With room for two runs, a third pushes out the oldest cursor.
  const notifier = createWorkNotifier({ show, maxRuns: 2 });
  const handle = (changes?: object) => {
    const outcome = notifier.handle(event(changes));
    return outcome.shown || outcome.reason;
  };
  expect(handle({ message: "model text" })).toBe(true);
  expect(show).toHaveBeenCalledWith({
    title: "Task failed",
    body: "A task stopped with an error.",
    link: "corvane://work/p/i/runs/r",
  });
  // Sequence 3 may follow 1, but 2 is then stale. "e5" can be used again and again because a
  // refused event is not remembered.
  expect([
    handle(),
    handle({ eventId: "e2" }),
    handle({ eventId: "e3", sequence: 3 }),
    handle({ eventId: "e4", sequence: 2 }),
    handle({ type: "run.started", eventId: "e5" }),
    handle({ type: "toString", eventId: "e5" }),
    handle({ eventId: "e5", sequence: 1.5 }),
    handle({ eventId: "e5", workRef: { projectId: "..", workItemId: "i", runId: "r2" } }),
    handle({ eventId: "e5", workRef: null }),
  ]).toEqual(["duplicate", "stale", true, "stale", "ignored", "ignored", "invalid", "invalid", "invalid"]);
  expect(notifier.cursor("r")).toBe(3);
  for (const runId of ["r2", "r3"])
    handle({ eventId: runId, workRef: { projectId: "p", workItemId: "i", runId } });
  // The cursor of "r" was dropped, so it reads 0 and sequence 1 counts as new again.
  expect([notifier.cursor("r"), handle({ eventId: "e6" })]).toEqual([0, true]);
});
