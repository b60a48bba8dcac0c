/** The routines of the signed-in account. They lie with its service; a copy of the list answers while that is out of reach. */
import { randomBytes } from "node:crypto";
import { hostname } from "node:os";
import { isDeepStrictEqual } from "node:util";
import type { Routine, RoutineSource } from "#common/api/work/routines.ts";
import { asRecord, capList, clampNumber, cutText } from "#common/normalise.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { AccountService } from "../services/accountService.ts";
import type { Services } from "../services.ts";
import { createAccountRunStore } from "./accountRunStore.ts";

const COPY = "account-routines";
const RUNNER_KEY = "routine-runner-key";
/** The window should get the copy rather than wait. */
const READ_TIMEOUT_MS = 2_000;

type AccountRoutine = ReturnType<typeof readRoutine>;
export type AccountRoutines = ReturnType<typeof createAccountRoutines>;

export const routinePath = (id: string) => `/v1/routines/${encodeURIComponent(id)}`;

export function readSource(value: unknown): RoutineSource {
  const { yaml, instructions } = asRecord(value);
  return { yaml: cutText(yaml, 200_000), instructions: cutText(instructions, 20_000) };
}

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
    lastStatus: cutText(routine.last_status, 16),
    runner: routine.runner ? computer : "service",
    runnerName: cutText(runner.name, 80),
  } as const;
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
  let begun = 0;
  let kept = 0;

  const stored = () => documents.get<readonly AccountRoutine[]>(COPY, []);
  const list = () => (session.isSignedOut() ? [] : stored());

  /** An answer that was overtaken, by a later one or by a sign-out, is dropped. */
  function keep(routines: readonly AccountRoutine[], turn: number): void {
    if (turn < kept) return;
    kept = turn;
    if (isDeepStrictEqual(routines, stored())) return;
    runs.keepOnly(routines.map(({ id }) => id));
    documents.set(COPY, routines);
  }

  const askBriefly: AccountService["ask"] = (path) =>
    accountService.ask(path, { signal: AbortSignal.timeout(READ_TIMEOUT_MS) });

  async function refresh(ask = askBriefly): Promise<void> {
    const turn = ++begun;
    const { routines } = await ask("/v1/routines");
    keep(
      capList(routines, 1_000, (routine) => readRoutine(routine, runnerId)),
      turn,
    );
  }
  const tryRefresh = () => refresh().catch(() => {});

  async function change(method: string, path: string, body?: object) {
    const reply = await accountService.ask(path, { method, ...(body && { body }) });
    await tryRefresh();
    return readRoutine(reply.routine, runnerId);
  }

  return {
    runs,
    runnerKey,
    askBriefly,
    refresh,
    tryRefresh,
    list,
    find: (id: string) => list().find((routine) => routine.id === id),
    forget: () => keep([], ++begun),

    /** This computer becomes the routine's runner. */
    add: (yaml: string) =>
      change("POST", "/v1/routines/import", {
        yaml,
        runner: { key: runnerKey, name: hostname().slice(0, 80) || "a computer" },
      }),
    setEnabled: (id: string, enabled: boolean) =>
      change("PATCH", `${routinePath(id)}/${enabled ? "enable" : "disable"}`),
    remove: (id: string) => change("DELETE", routinePath(id)),
    fetchSource: async (id: string) => readSource(await accountService.ask(`${routinePath(id)}/source`)),
  };
}
