/*
 * Runs the account sync on a fake clock against a faked account service and counts the passes that
 * come through. Each test builds its own sync with `startSync`, changes the `world` that the fakes
 * read when called, fires a listener through `tell` or moves the clock, and then looks at the
 * recorded calls. A pass counts once it reaches the last of two steps, so the number also shows
 * that nothing before it cut the pass short.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { refuseCommand } from "#node/commands.ts";
import type { Ask } from "./accountApi.ts";
import { createAccountSync, type SyncStep } from "./accountSync.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * `step` replaces parts of the first step only. No pass has run on return: `start` sets a timer of
 * 0 ms, which waits for the clock to move.
 */
function startSync(step: Partial<SyncStep> = {}) {
  const world = { interval: 10_000, isSignedIn: true, isLocalOnly: false, isReachable: true };
  const tell = { session: () => {}, privacy: () => {} };
  const hearAs = (who: keyof typeof tell) => (listener: () => void) => {
    tell[who] = listener;
    return () => true;
  };
  const ask = vi.fn(async (_path: string) => {
    if (!world.isReachable) throw refuseCommand("CLOUD_UNREACHABLE", "No.");
    return { interval: world.interval };
  });
  const logged: string[] = [];
  const sync = createAccountSync({
    session: {
      status: async () => ({ authenticated: world.isSignedIn, flowActive: false, persistence: "ephemeral" }),
      isSignedOut: () => !world.isSignedIn,
      onChange: hearAs("session"),
    },
    privacy: { isLocalOnly: () => world.isLocalOnly, onChange: hearAs("privacy") },
    accountService: { ask: ask as unknown as Ask },
    log: (message) => logged.push(message),
  });
  const last = { name: "last", run: vi.fn<SyncStep["run"]>(async () => {}), forget: vi.fn() };
  sync.addStep({ name: "first", run: async () => {}, forget() {}, ...step });
  sync.addStep(last);
  sync.start();
  /** How many passes reached the last step in that time. */
  async function countPasses(ms: number) {
    last.run.mockClear();
    await vi.advanceTimersByTimeAsync(ms);
    return last.run.mock.calls.length;
  }
  return { sync, world, tell, ask, last, logged, countPasses };
}

test.each([
  [10_000, 60],
  [30_000, 20],
  [60_000, 10],
  [300_000, 2],
  [0, 2],
])("a change of the interval to %i gives %i passes in ten minutes", async (interval, passes) => {
  const { world, last, countPasses } = startSync();
  expect(await countPasses(0)).toBe(1);
  world.interval = interval;
  // The wait already set is the old 10 s, and the pass at its end reads the new interval. Counted
  // from there, 30 s gives passes at 30, 60 … 600 s, so 20; 0 means a pass every five minutes, so
  // 2.
  await countPasses(10_000);
  expect(await countPasses(600_000)).toBe(passes);
  expect(last.run.mock.lastCall?.[0].isManualOnly).toBe(interval === 0);
});

test.each([
  ["isLocalOnly", true, "privacy"],
  ["isSignedIn", false, "session"],
] as const)("with %s %s nothing is asked, and a pass runs as soon as that ends", async (name, value, who) => {
  const { world, tell, ask, last, countPasses } = startSync();
  world[name] = value;
  await countPasses(600_000);
  expect(ask).not.toHaveBeenCalled();
  expect(last.forget.mock.calls.length > 0).toBe(who === "session");
  world[name] = !value;
  tell[who]();
  expect(await countPasses(0)).toBe(1);
});

test("an answer that comes after the account was left reaches no step, and the caller gets a whole new pass", async () => {
  const taken: unknown[] = [];
  const { sync, tell, ask, last } = startSync({
    run: async (pass) => void taken.push(await pass.ask("GET /v1/sync/settings")),
  });
  // The settings take the first answer, the step's own question the second. The account changes
  // during that one, so -1 is thrown away and the pass begins again before `last` has run.
  ask.mockResolvedValueOnce({ interval: 10_000 }).mockImplementationOnce(async () => {
    tell.session();
    return { interval: -1 };
  });
  await sync.runNow();
  expect(taken).toEqual([{ interval: 10_000 }]);
  expect(last.forget).toHaveBeenCalledOnce();
  expect(last.run).toHaveBeenCalledOnce();
});

test("a service out of reach is asked again soon, and ever more rarely", async () => {
  const { world, ask, countPasses } = startSync();
  world.isReachable = false;
  // Asked at 0, 1, 3, 7, 15 and 31 s, which makes 6. The next wait would be 32 s but is held to
  // the interval of 30 s, so 300 s add 10.
  await countPasses(31_000);
  expect(ask).toHaveBeenCalledTimes(6);
  await countPasses(300_000);
  expect(ask).toHaveBeenCalledTimes(16);
});

test("a failing step or a service out of reach stops nothing else, and a stopped sync does nothing more", async () => {
  const fail = () => {
    throw new Error("disk full");
  };
  const { sync, world, tell, last, logged, countPasses } = startSync({
    run: async () => fail(),
    forget: fail,
  });
  world.isReachable = false;
  expect(await countPasses(0)).toBe(0);
  expect(logged).toEqual([]);
  world.isReachable = true;
  expect(await countPasses(1_000)).toBe(1);
  tell.session();
  expect(last.forget).toHaveBeenCalledOnce();
  // One line from `run` and one from `forget`. The refusal before them carries a code, and those
  // are not logged.
  expect(logged).toHaveLength(2);
  await sync.stop();
  tell.session();
  expect(await countPasses(600_000)).toBe(0);
  expect(last.forget).toHaveBeenCalledOnce();
});

test("no account is synced before the copies of the one before it are gone", async () => {
  let isFull = true;
  const forget = () => {
    if (isFull) throw new Error("disk full");
  };
  const { tell, countPasses } = startSync({ forget });
  tell.session();
  expect(await countPasses(60_000)).toBe(0);
  // Each pass tries `forget` again before it asks anything, so the next one gets through without a
  // new sign-in.
  isFull = false;
  expect(await countPasses(60_000)).toBeGreaterThan(0);
});

test("a reply that comes slowly has the time to arrive, and a silent line is left", async () => {
  const { ask, countPasses } = startSync({
    run: async (pass) => void (await pass.ask("GET /v1/sync/delta", { query: { since: 0, limit: 50 } })),
  });
  ask.mockResolvedValueOnce({ interval: 10_000 }).mockReturnValueOnce(new Promise(() => {}));
  await countPasses(0);
  const [, request] = ask.mock.lastCall as unknown as [string, { signal: AbortSignal; onPiece(): void }];
  // Five pieces 20 s apart take 100 s, far beyond the 30 s of allowed silence, but each starts
  // that wait anew.
  for (let piece = 0; piece < 5; piece++) {
    await vi.advanceTimersByTimeAsync(20_000);
    request.onPiece();
  }
  expect(request.signal.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(request.signal.aborted).toBe(true);
});
