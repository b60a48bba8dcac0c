/** The routines of the signed-in account. They lie with its service; a copy of the list answers while that is out of reach. */
import { randomBytes } from "node:crypto";
import { hostname } from "node:os";
import { isDeepStrictEqual } from "node:util";
import type { Routine, RoutineSource } from "#common/api/work/routines.ts";
import { describeReads, ROUTINE_INPUT_KINDS } from "#common/dwp/document.ts";
import { createInOrder } from "#common/inOrder.ts";
import { asRecord, capList, clampNumber, cutText, oneOf, textList } from "#common/normalise.ts";
import { refuseCommand } from "#node/commands.ts";
import { localTimeZone, parseRoutine } from "#node/routines/document.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { Ask } from "../services/accountApi.ts";
import type { Documents } from "../services/documents.ts";
import type { Services } from "../services.ts";
import { createAccountRunStore } from "./accountRunStore.ts";

const COPY = "account-routines";
const RUNNER_KEY = "routine-runner-key";
/** The window should get the copy rather than wait. */
const READ_TIMEOUT_MS = 2_000;

type AccountRoutine = ReturnType<typeof readRoutine>;
export type AccountRoutines = ReturnType<typeof createAccountRoutines>;

export function readSource(value: unknown): RoutineSource {
  const { yaml, instructions } = asRecord(value);
  return { yaml: cutText(yaml, 200_000), instructions: cutText(instructions, 20_000) };
}

/** Only the account knows what was spent, so such a routine runs at its service alone. */
export const readsSpending = (yaml: string): boolean =>
  parseRoutine(yaml).inputs.some(({ type }) => type === "spending");

function readRoutine(value: unknown, ownRunnerId: string) {
  const routine: Partial<Record<keyof Routine, unknown>> = asRecord(value);
  const runner = asRecord(routine.runner);
  const computer = runner.id === ownRunnerId ? "this-computer" : "other-computer";
  return {
    id: cutText(routine.id, 160),
    dwpId: cutText(routine.dwp_id, 160),
    name: cutText(routine.name, 160),
    description: cutText(routine.description, 1_000),
    enabled: routine.enabled === true,
    schedule: cutText(routine.schedule_cron, 120),
    timezone: cutText(routine.timezone, 80),
    budgetCentsPerRun: clampNumber(routine.budget_cents_per_run, 0, 1_000_000),
    nextRunAt: cutText(routine.next_run_at, 64),
    lastRunAt: cutText(routine.last_run_at, 64),
    lastStatus: oneOf(routine.last_status, ["success", "error"], undefined),
    runner: routine.runner ? computer : "service",
    runnerName: cutText(runner.name, 80),
    running: routine.is_running === true,
    reads: describeReads(
      capList(routine.reads, 10, (kind) => oneOf(kind, ROUTINE_INPUT_KINDS, undefined)),
      textList(routine.asks, 30, 255),
    ),
    sendsTo: cutText(routine.sends_to, 255),
  } as const;
}

/** The account's routines as they were last heard of, also while the daemon is stopped. */
export const listAccountCopy = (documents: Documents) => documents.get<readonly AccountRoutine[]>(COPY, []);

/**
 * For an import that can't reach the account. On this computer alone, a new version of one of the account's routines would run
 * beside the old one, and would take the place of all later imports.
 */
export function refuseSecondVersion(yaml: string, routines: readonly AccountRoutine[]): void {
  const { dwpId, name } = parseRoutine(yaml);
  if (routines.some((routine) => routine.dwpId === dwpId))
    throw refuseCommand(
      "VERSION_EXISTS",
      `Your account has the routine “${name}”, and both would run. Import it while Corvane Desktop runs, is signed in and has "Local only" off, or give it another id.`,
    );
}

export function createAccountRoutines({
  db,
  documents,
  session,
  accountService,
}: Pick<Services, "db" | "documents" | "session" | "accountService">) {
  const runs = createAccountRunStore(db);
  // The key outlasts a sign-out, so the computer takes its routines up again at the next sign-in.
  const runnerKey = documents.get(RUNNER_KEY, "") || randomBytes(32).toString("hex");
  if (documents.get(RUNNER_KEY, "") === "") documents.set(RUNNER_KEY, runnerKey);
  const runnerId = sha256Hex(runnerKey);
  const answers = createInOrder();

  const stored = () => listAccountCopy(documents);
  const list = () => (session.isSignedOut() ? [] : stored());

  function write(routines: readonly AccountRoutine[]): void {
    if (!isDeepStrictEqual(routines, stored())) documents.set(COPY, routines);
  }
  function keep(routines: readonly AccountRoutine[]): void {
    runs.keepOnly(routines.map(({ id }) => id));
    write(routines);
  }
  /** A sign-out has not removed the runs yet. */
  let mustRemoveRuns = false;

  const briefly = () => ({ signal: AbortSignal.timeout(READ_TIMEOUT_MS) });

  /** A sync pass brings its own way to ask, which ends with it. */
  async function refresh(askInPass?: Ask): Promise<void> {
    const isNewest = answers.begin();
    const { routines } = await (askInPass?.("GET /v1/routines") ??
      accountService.ask("GET /v1/routines", briefly()));
    if (isNewest()) keep(capList(routines, 1_000, (routine) => readRoutine(routine, runnerId)));
  }
  const tryRefresh = () => refresh().catch(() => {});

  async function thenRefresh(change: Promise<{ routine?: unknown }>) {
    const reply = await change;
    await tryRefresh();
    return readRoutine(reply.routine, runnerId);
  }
  const { ask } = accountService;

  return {
    runs,
    runnerKey,
    refresh,
    tryRefresh,
    list,
    find: (id: string) => list().find((routine) => routine.id === id),
    forget(): void {
      answers.dropEarlier();
      mustRemoveRuns ||= session.isSigningOut();
      if (mustRemoveRuns) runs.keepOnly([]);
      mustRemoveRuns = false;
      // Some results lie nowhere else, so they outlast a session that ends by itself: another account's list removes them.
      write([]);
    },

    /** This computer becomes the routine's runner, if it can run it. */
    add(yaml: string) {
      const { dwpId } = parseRoutine(yaml);
      // One that is there already goes on at its hour.
      const isKnown = list().some((routine) => routine.dwpId === dwpId);
      const runner = { key: runnerKey, name: hostname().slice(0, 80) || "a computer" };
      const body = {
        yaml,
        ...(!isKnown && { timezone: localTimeZone() }),
        ...(!readsSpending(yaml) && { runner }),
      };
      return thenRefresh(ask("POST /v1/routines/import", { body }));
    },
    setEnabled: (id: string, enabled: boolean) =>
      thenRefresh(
        enabled
          ? ask("PATCH /v1/routines/:id/enable", { params: { id } })
          : ask("PATCH /v1/routines/:id/disable", { params: { id } }),
      ),
    /** A run of the service, or one that another device has begun there. */
    stop: (id: string) => ask("POST /v1/routines/:id/stop", { params: { id } }).then(tryRefresh),
    remove: (id: string) => thenRefresh(ask("DELETE /v1/routines/:id", { params: { id } })),
    fetchSource: async (id: string) =>
      readSource(await ask("GET /v1/routines/:id/source", { params: { id } })),
    fetchRuns: async (id: string, limit: number) =>
      (await ask("GET /v1/routines/:id/history", { params: { id }, query: { limit }, ...briefly() })).runs,
    /** The list holds only the beginning of a long one. */
    fetchOutput: async (runId: string) =>
      cutText((await ask("GET /v1/routines/runs/:runId", { params: { runId }, ...briefly() })).text, 40_000),
  };
}
