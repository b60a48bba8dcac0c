/** Imports and schedules an account's routines, and runs those that no computer of the account runs. */
import { randomUUID } from "node:crypto";
import type { ComputerRun, InterestTopic, Routine, RoutineSource } from "#common/api/work/routines.ts";
import { formatPlainUsd, roundTo } from "#common/figures.ts";
import { isoDate } from "#node/commands.ts";
import { askWithinBudget } from "#node/patientAsking.ts";
import { parseRoutine, type RoutineDocument, writeRoutine } from "#node/routines/document.ts";
import { executeRoutine, type RoutineHost } from "#node/routines/execute.ts";
import { listHostsOf } from "#node/routines/inputs.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createAccountRemoval } from "../../../services/accountRemoval.ts";
import { updateYaml } from "../../../services/artifacts/yaml.ts";
import { createReclaim } from "../../../services/auth/reclaim.ts";
import { createItemHomes } from "../../../services/itemHomes.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createMeteredModel, type RunBudget } from "../meteredModel.ts";
import { createCronJobs, pickNextStart, requireValidSchedule } from "../schedules.ts";
import { createWorkTools } from "../tools.ts";
import { createRoutineDelivery, requireDeliverable } from "./delivery.ts";
import { createRoutineStore, type StoredRoutine, topicsOf } from "./store.ts";

/**
 * Stored as the text of a stopped run and compared again by the schedule handler, which delivers
 * nothing for it.
 */
const STOPPED = "The run was stopped.";

const scheduleOf = ({ schedule, timezone, jitterMinutes }: StoredRoutine) => ({
  cron: schedule,
  timezone,
  jitterMinutes,
});

/**
 * The sign of the weight picks the sentence, and a weight of 0 appears in neither. Weights of 2
 * for "tea" and -1 for "golf" give one liked line with tea and one disliked line with golf; no
 * interests give an empty string.
 */
function describeInterests(interests: readonly InterestTopic[]): string {
  const sentence = (lead: string, sign: number) => {
    const topics = interests.filter(({ weight }) => Math.sign(weight) === sign).map(({ topic }) => topic);
    return topics.length > 0 ? `${lead}: ${topics.join("; ")}.\n` : "";
  };
  return (
    sentence("The user liked earlier results about", 1) +
    sentence("The user disliked earlier results about", -1)
  );
}

/** Worked out from the inputs: what the document claims under `outbound_hosts` binds nothing. */
function describeReach({ inputs, webhookUrl }: RoutineDocument) {
  // The host keeps a port other than the default one, so the same server on another port counts as
  // another destination. A malformed webhook address throws here.
  return {
    reads: [...new Set(inputs.map(({ type }) => type))],
    asks: [...new Set(inputs.flatMap((input) => listHostsOf(input)))],
    sends_to: webhookUrl ? new URL(webhookUrl).host : null,
  };
}

function listOutboundHosts(routine: RoutineDocument): string[] {
  const { asks, sends_to } = describeReach(routine);
  return [...new Set([...asks, ...(sends_to ? [sends_to] : [])])];
}

/** What whoever has enabled it knows: its hosts, and what a stranger's server gets to read. */
function isKnownReach(known: RoutineDocument, update: RoutineDocument): boolean {
  // Flattens the reach into strings that can be compared one by one. With a webhook, each kind of
  // input is paired with its destination, so a known webhook host that would now receive a further
  // kind of input yields a new string and fails the check below.
  const reach = (routine: RoutineDocument) => {
    const { reads, sends_to } = describeReach(routine);
    return [
      ...listOutboundHosts(routine),
      ...(sends_to ? reads.map((kind) => `${kind} to ${sends_to}`) : []),
    ];
  };
  const before = reach(known);
  // Reaching less passes, since only entries that the known version lacks count against the
  // update.
  return reach(update).every((one) => before.includes(one));
}

/**
 * Without a schedule the time zone drops out, so moving an unscheduled routine to another zone is
 * no change. With one, a different text counts as a change even if it means fewer runs.
 */
const timesOf = ({ schedule, timezone }: RoutineDocument): string => schedule && `${schedule} ${timezone}`;
/** Whoever has enabled it knows when it runs, and what a run may cost. */
const mayCostMore = (known: RoutineDocument, update: RoutineDocument): boolean =>
  timesOf(update) !== timesOf(known) || update.budgetCentsPerRun > known.budgetCentsPerRun;

/**
 * A routine bound to a computer gets a dueAt in the store and waits for claimDueRun; the others
 * are planned as cron jobs, whose handler calls run. Changes go through save, which keeps the two
 * ways apart, so a routine is never both planned here and due on a computer.
 */
export function createRoutines(context: ServiceContext) {
  const { db, log, now, use, onClose } = context;
  const [store, { deliver, tellLeftOut, tellOwner, watchComputer }, jobs] = [
    use(createRoutineStore),
    use(createRoutineDelivery),
    createCronJobs(context, "routine"),
  ];
  const [model, tools, preferences] = [use(createMeteredModel), use(createWorkTools), use(createPreferences)];
  use(createItemHomes).open("routine", {
    read(accountId, id) {
      const routine = store.find(accountId, id);
      return routine && readSource(routine).yaml;
    },
    add(accountId, { name, yaml, timezone }, known) {
      const source = {
        yaml,
        isOthersUpdate: true,
        // An update keeps the hour, also while its user travels.
        timezone: known ? undefined : timezone,
      };
      // The result can only be enabled if the stored version was and the update neither reaches
      // further nor may cost more, which is why the message can say that it runs as before.
      const { id, enabled, sends_to, budget_cents_per_run } = add(accountId, source).routine;
      const costs = `Each run may cost up to ${formatPlainUsd(budget_cents_per_run / 100)}.`;
      const next = enabled
        ? "It runs as before."
        : `Enable it there to let it run. ${costs}${sends_to ? ` It sends its results to ${sends_to}.` : ""}`;
      return { id, message: `"${name}" is among your routines. ${next}` };
    },
  });
  // Keyed by routine id, so a routine has at most one run here at a time. The entry goes away when
  // done settles, whether the run succeeded or failed.
  const running = new Map<
    string,
    { accountId: string; runId: string; stop: AbortController; done: Promise<unknown> }
  >();
  let isClosing = false;
  onClose(() => {
    // Must be set before the runs are aborted: carryOut reads it to leave an interrupted run open
    // in the store instead of recording it as stopped.
    isClosing = true;
    return Promise.all([...running.keys()].map(stop));
  });
  // Waits until the account's own runs have ended, so none of them is still writing while the
  // removal goes on. Runs of other accounts are left alone.
  use(createAccountRemoval).onRemoval((accountId) =>
    Promise.all([...running].map(([id, run]) => run.accountId === accountId && stop(id))),
  );
  // Runs that an earlier process left open are marked as failed and reported before new ones
  // begin. In one transaction, a throw while delivering also undoes the marking, and the next
  // start finds them again.
  db.transaction(() => {
    for (const { id, accountId, routineId } of store.failCutOffRuns())
      deliver(store.get(accountId, routineId), id);
  })();

  // Passing no schedule takes the routine out of the planned jobs. That holds for one that is
  // disabled, has no schedule or belongs to a computer.
  const plan = (routine: StoredRoutine, isDue = false) =>
    jobs.plan(
      routine.accountId,
      routine.id,
      routine.enabled && !routine.runner && routine.schedule ? scheduleOf(routine) : undefined,
      isDue,
    );

  function present(routine: StoredRoutine): Routine {
    const lastRun = store.findLastRun(routine);
    return {
      id: routine.id,
      name: routine.name,
      description: routine.description,
      enabled: routine.enabled,
      last_status: lastRun?.status ?? null,
      last_run_at: lastRun?.startedAt ?? null,
      is_running: running.has(routine.id),
      schedule_cron: routine.schedule,
      timezone: routine.timezone,
      next_run_at: routine.dueAt ? isoDate(routine.dueAt) : jobs.findNextRun(routine.id),
      dwp_id: routine.dwpId,
      budget_cents_per_run: routine.budgetCentsPerRun,
      runner: routine.runner ?? null,
      ...describeReach(routine),
    };
  }

  /** Other servers may get the result unread: they learn nothing of what the user's other routines look up. */
  function writeInstructions(routine: StoredRoutine): string {
    const isOwn = ({ topic }: InterestTopic) => topicsOf(routine).includes(topic);
    const interests = store.listInterests(routine.accountId);
    return describeInterests(describeReach(routine).sends_to ? interests.filter(isOwn) : interests);
  }

  // Instructions are worked out at each call, so a computer that claims a run gets the interests
  // as they are then. A routine stored without its text has it written from its fields.
  const readSource = (routine: StoredRoutine): RoutineSource => ({
    yaml: routine.yaml ?? writeRoutine(routine),
    instructions: writeInstructions(routine),
  });

  /**
   * The next run counts from now, unless one has waited for its computer: that one is not lost to an edit, but goes with
   * the schedule.
   */
  const save: (routine: StoredRoutine) => Routine = db.transaction((given: StoredRoutine): Routine => {
    const schedule = scheduleOf(given);
    requireValidSchedule(schedule);
    const next = pickNextStart(schedule, now());
    // At 09:30, a daily 09:00 routine whose dueAt is today 09:00 stays due, while one with a later
    // dueAt moves to the newly picked start. A missing dueAt counts as infinitely far off, and
    // without a next start nothing is due.
    const isDue = next !== undefined && (given.dueAt ?? Infinity) <= now();
    const dueAt = isDue ? given.dueAt : next;
    const routine = { ...given, dueAt: given.enabled && given.runner ? dueAt : undefined };
    store.put(routine);
    // Planned before present is called, which asks the jobs for the next run.
    plan(routine, isDue);
    if (routine.dueAt !== given.dueAt) watchComputer(routine);
    return present(routine);
  });

  // Goes through save rather than the store alone, so the planned jobs and due times disappear
  // together with the enabled flag.
  use(createReclaim).onReclaim((accountId) => {
    for (const routine of store.list(accountId)) if (routine.enabled) save({ ...routine, enabled: false });
  });

  // Model calls and tools share one budget object, the same that carryOut later sums up, so what
  // either spends counts towards the run.
  const hostFor = (budget: RunBudget, instructions: string): RoutineHost<{ content: string }> => ({
    log,
    findAction: (name) => tools.listFor(budget).find((tool) => tool.name === name),
    async askModel({ prompt, context: material, heldBack, signal }) {
      return {
        content: withCutNote(await model.ask(budget, { prompt, material, heldBack, instructions, signal })),
      };
    },
  });

  async function carryOut(routine: StoredRoutine, runId: string, signal: AbortSignal, isScheduled: boolean) {
    const { accountId, budgetCentsPerRun } = routine;
    store.beginRun(routine, runId);
    const pin = await model.findLocal(accountId);
    const limitUsd = budgetCentsPerRun / 100;
    const budget = { accountId, runId, purpose: "routine", pin, timeZone: routine.timezone, limitUsd };
    const host = hostFor(budget, writeInstructions(routine));
    const patience = isScheduled ? askWithinBudget : undefined;
    // A rejection becomes an error outcome, so the run is still ended and its cost recorded. Only
    // while the service closes is it thrown on, which skips endRun.
    const outcome = await executeRoutine(routine, host, signal, patience).catch((failure) => {
      // The next start of the service finds it cut off.
      if (isClosing) throw failure;
      return { status: "error" as const, errorMessage: STOPPED };
    });
    // Spending is summed in dollars and stored in cents: 0.012345678 dollars become 1.2346 cents.
    // A failed run carries its cost too.
    const run = {
      id: budget.runId,
      accountId,
      status: outcome.status,
      costCents: roundTo(model.sumSpent(budget) * 100, 4),
      text: outcome.status === "success" ? outcome.output : outcome.errorMessage,
    };
    store.endRun(run);
    return run;
  }

  /**
   * A known document takes the place of its earlier version, and moves to the importer. A new one waits to be enabled,
   * and so does one that reaches further than before.
   */
  function add(
    accountId: string,
    {
      yaml,
      runner: computer,
      timezone,
      isOthersUpdate = false,
      replaces = true,
    }: {
      yaml: string;
      /**
       * Only a hash of the key is stored, and claimDueRun compares against that hash.
       */
      runner?: { key: string; name: string } | undefined;
      timezone?: string | undefined;
      /** Somebody else wrote it: it stays on its computer, and may not cost more unasked. */
      isOthersUpdate?: boolean;
      /**
       * When false, a document under a known id is accepted only if its text is identical to the
       * stored one; otherwise the import is refused with 409.
       */
      replaces?: boolean;
    },
  ) {
    const stored = store.list(accountId);
    // Versions are matched by the id inside the document, not by name or by the routine's own id.
    const findKnown = (id: string) => stored.find(({ dwpId }) => dwpId === id);
    // The zone offered to the parser is the caller's, then the stored version's, then the
    // profile's, then UTC. A routine kept in Paris thus stays there on a plain import, even if the
    // profile says Tokyo.
    const document = parseRoutine(
      yaml,
      (id) => timezone || findKnown(id)?.timezone || preferences.get(accountId).profile_timezone || "UTC",
    );
    requireDeliverable(document);
    const known = findKnown(document.dwpId);
    if (known && !replaces && known.yaml !== yaml)
      throw refuse(409, "id_taken", `Your routines already hold "${known.name}" under this id.`);
    // Keeping the id ties the update to its earlier runs, and dueAt goes along so that save can
    // spot a waiting run. Raising the budget from 50 to 60 cents disables the routine if somebody
    // else wrote the update, but not on the user's own import. A given computer overrides the
    // earlier one, as it is spread last.
    const routine = {
      ...document,
      accountId,
      id: known?.id ?? randomUUID(),
      enabled:
        known?.enabled === true &&
        isKnownReach(known, document) &&
        !(isOthersUpdate && mayCostMore(known, document)),
      yaml,
      dueAt: known?.dueAt,
      ...(isOthersUpdate && known?.runner && { runner: known.runner }),
      ...(computer && { runner: { id: sha256Hex(computer.key), name: computer.name } }),
    };
    return { outbound_hosts: listOutboundHosts(routine), routine: save(routine) };
  }

  function run(routine: StoredRoutine, isScheduled = false) {
    // Thrown at once, not as a rejected promise, so a caller gets the refusal before any run is
    // begun.
    if (running.has(routine.id)) throw refuse(409, "routine_running", "This routine is running already.");
    const [runId, stop] = [randomUUID(), new AbortController()];
    // Removal always comes after the entry is set below, even if carryOut fails at once, because
    // finally callbacks never run synchronously.
    const done = carryOut(routine, runId, stop.signal, isScheduled).finally(() => running.delete(routine.id));
    running.set(routine.id, { accountId: routine.accountId, runId, stop, done });
    return done;
  }

  /** Resolves when the run has ended. */
  async function stop(id: string): Promise<void> {
    const run = running.get(id);
    run?.stop.abort();
    // A failed run must not make stopping fail, as closing and account removal wait for several at
    // once. Once this resolves, the routine can be run again.
    await run?.done.catch(() => {});
  }

  jobs.handle(async (accountId, id, dueAt) => {
    const routine = store.find(accountId, id);
    if (!routine) return;
    // The following start is planned first, so it stands even if this one is left out or its run
    // fails.
    plan(routine);
    const earlier = running.get(id);
    if (earlier) tellLeftOut(routine, earlier.runId);
    else {
      const about = { name: routine.name, path: `/app/routines?routine=${id}` };
      jobs.tellMissed(accountId, dueAt, scheduleOf(routine), about, (notice) => tellOwner(routine, notice));
      const { id: runId, text } = await run(routine, true);
      // Whoever has stopped it knows.
      if (text !== STOPPED) deliver(routine, runId);
    }
  });

  return {
    run,
    stop,
    save,
    readSource,
    add,
    list: (accountId: string): Routine[] => store.list(accountId).map(present),
    /** Its text goes along, or the next import of it would bring the earlier time zone back. */
    moveTo(timezone: string, routine: StoredRoutine): void {
      const { yaml } = routine;
      // Parsing with the new zone as fallback shows whether the text names another one. Text that
      // says Paris is rewritten on a move to Tokyo; text without a zone yields Tokyo already and
      // stays as it is.
      const isWritten = yaml !== undefined && parseRoutine(yaml, () => timezone).timezone !== timezone;
      save({
        ...routine,
        timezone,
        ...(isWritten && { yaml: updateYaml(yaml, [[["schedule", "timezone"], timezone]]) }),
      });
    },

    claimDueRun(routine: StoredRoutine, runnerKey: string): RoutineSource | null {
      if (routine.runner?.id !== sha256Hex(runnerKey) || (routine.dueAt ?? Infinity) > now()) return null;
      // Saving without a dueAt moves it to the next start, so a run claimed at 09:05 for 09:00
      // cannot be claimed again from the stored routine until then.
      save({ ...routine, dueAt: undefined });
      return readSource(routine);
    },

    addComputerRun(routine: StoredRoutine, { id, status, text, ...run }: ComputerRun): void {
      const isNew = store.addFinishedRun({
        id,
        routineId: routine.id,
        accountId: routine.accountId,
        status,
        startedAt: isoDate(Date.parse(run.started_at)),
        costCents: roundTo(run.cost_cents, 4),
        text,
      });
      // A run reported twice under the same id is delivered once, and one that was not scheduled
      // is only recorded.
      if (isNew && run.is_scheduled) deliver(routine, id);
    },

    /** Resolves when its run has ended too. */
    async remove(routine: StoredRoutine): Promise<void> {
      // Gone from the store first, so a start that still fires finds no routine and does nothing.
      // The current run is stopped last and waited for.
      store.remove(routine);
      watchComputer({ ...routine, dueAt: undefined });
      plan({ ...routine, enabled: false });
      await stop(routine.id);
    },
  };
}
