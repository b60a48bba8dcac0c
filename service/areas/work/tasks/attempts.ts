/** A task's attempts. Each is an agent's run under the same id, paid by whoever started it; its result becomes a comment. */
import { randomUUID } from "node:crypto";
import type { AgentRunStatus } from "#common/api/work/agents.ts";
import type { ExecutionPolicy, WorkComment, WorkExecution, WorkQuote } from "#common/api/work/tasks.ts";
import { roundUsd } from "#common/figures.ts";
import { type HeldPassage, holdBackTricks } from "#common/knownTricks.ts";
import { type AccountPreferences, pickTimeZone } from "#common/preferences.ts";
import { indentLines } from "#common/text.ts";
import { describeTask, type ExecutionStatus, isActiveExecution } from "#common/work.ts";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import { signNote } from "#node/people/signNote.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound, refuse } from "../../../errors.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { plainWords } from "../../../services/plainWords.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createProjects } from "../../../services/projects.ts";
import { GENERAL_AGENT } from "../agents/blueprints.ts";
import { type AgentSettings, costOfRun, createRunStore, type StoredRun } from "../agents/runStore.ts";
import { createAgentRuns, type RunOrder } from "../agents/runs.ts";
import { createSavedAgents } from "../agents/savedAgents.ts";
import { createItemNotes } from "./itemNotes.ts";
import { createWorkItems, type Item } from "./items.ts";

/**
 * The cost stays null while the run goes on, and also afterwards if the run was cut off or cannot
 * be found.
 */
export interface Attempt extends WorkExecution {
  readonly item_id: string;
  readonly cost_usd: number | null;
}

/**
 * A run that waits for an approval makes its attempt blocked, which still counts as active: the
 * task cannot be started again meanwhile.
 */
const STATUS_OF_RUN: Record<AgentRunStatus, ExecutionStatus> = {
  running: "running",
  awaiting_approval: "blocked",
  completed: "completed",
  failed: "failed",
  cancelled: "stopped",
};

/** A team reads the result, and others wrote the task: unless the starter's own agent says so, it reads nothing private. */
const TEAM_AGENT: AgentSettings = { ...GENERAL_AGENT, tools: ["search_web"] };
const STARTER_IS_OUT =
  "The run was stopped, because whoever started it may no longer work in this team's projects.";
const PROJECT_IS_GONE = "The run was stopped, because its project was deleted.";
/** Characters: each step of a run reads them again. */
const MOST_COMMENTED = 50_000;
/**
 * The idempotency key is left out, so it stays in the table and never reaches an Attempt.
 */
const COLUMNS = "attempt_id, item_id, execution_status, cost_usd";

/** In Private mode a vendor learns no colleague's name from Corvane. */
function writeComment(
  { attempt_id, author, body, created_at }: WorkComment,
  { default_privacy_mode, profile_timezone }: AccountPreferences,
): string {
  // A comment that came from a run is called that in either mode; the privacy mode matters only
  // for those that people wrote.
  const comment = author && default_privacy_mode !== "private" ? `A comment by ${author}` : "A comment";
  const authorName = attempt_id ? "From an earlier run" : comment;
  return signNote({ authorName, createdAt: created_at, content: body }, pickTimeZone(profile_timezone));
}

export function createAttempts({ db, log, use }: ServiceContext) {
  const [items, notes, projects] = [use(createWorkItems), use(createItemNotes), use(createProjects)];
  const [runs, runStore, agents] = [use(createAgentRuns), use(createRunStore), use(createSavedAgents)];
  const [notifications, preferences] = [use(createNotifications), use(createPreferences)];
  // Has to run before the statements below are prepared, because SQLite checks a statement against
  // the tables that exist. A key is unique within its task only, so two tasks may use the same
  // one.
  migrate(db, "work-attempts", [
    `CREATE TABLE work_attempts (
      key INTEGER PRIMARY KEY, attempt_id TEXT NOT NULL UNIQUE,
      item_id TEXT NOT NULL REFERENCES work_items (id) ON DELETE CASCADE, idempotency_key TEXT NOT NULL,
      execution_status TEXT NOT NULL, cost_usd REAL, UNIQUE (item_id, idempotency_key)
    ) STRICT`,
  ]);
  // The condition becomes part of the SQL itself, so it may only be fixed text, with values passed
  // as parameters. Ordering by key gives the oldest attempt first.
  const select = <Values extends unknown[]>(rest: string) =>
    db.prepare<Values, Attempt>(`SELECT ${COLUMNS} FROM work_attempts WHERE ${rest} ORDER BY key`);
  const selectOne = select<[string]>("attempt_id = ?");
  const selectOfItem = select<[string]>("item_id = ?");
  const selectByKey = select<[string, string]>("item_id = ? AND idempotency_key = ?");
  const selectOfProject = select<[string]>("item_id IN (SELECT id FROM work_items WHERE project_id = ?)");
  // Has to name the same statuses as isActiveExecution. Otherwise an attempt could count as active
  // in one place and as ended in another.
  const ACTIVE = "execution_status IN ('running', 'blocked')";
  const selectActive = select<[]>(ACTIVE);
  const selectActiveOfProject = select<[string]>(
    `${ACTIVE} AND item_id IN (SELECT id FROM work_items WHERE project_id = ?)`,
  );
  const selectActiveOfTeam = select<[string]>(
    `${ACTIVE} AND item_id IN (SELECT work_items.id FROM work_items JOIN projects ON projects.id = project_id WHERE team_id = ?)`,
  );
  const insert = db.prepare(
    "INSERT INTO work_attempts (attempt_id, item_id, idempotency_key, execution_status) VALUES (?, ?, ?, 'running')",
  );
  const update = db.prepare(
    "UPDATE work_attempts SET execution_status = ?, cost_usd = ? WHERE attempt_id = ?",
  );

  // Writes the outcome as a comment, moves the task on and tells the starter. It does not check
  // whether this has happened before; follow sees to it that it runs once for each attempt.
  function conclude(item: Item, run: StoredRun): void {
    const isCompleted = run.status === "completed";
    const hasFailed = run.status === "failed";
    // What the starter has spent, and what their rules look for, is not for the team.
    const isPrivate = hasFailed && projects.find(run.accountId, item.project_id)?.team_id !== null;
    // If the starter can no longer find the project, its team_id is undefined, which is not null
    // either, so the reason is withheld then too.
    const reason = isPrivate ? "Whoever started it has been told why." : run.output;
    const text = hasFailed ? `The run failed. ${reason}` : (run.told ?? run.output);
    notes.addComment(item, text, { attemptId: run.id });
    // A completed run moves the task on from any status. A failed or stopped one makes it ready
    // again only if it is still in progress, so a status that somebody has set meanwhile is kept.
    if (isCompleted || item.business_status === "in_progress")
      items.update(item, { business_status: isCompleted ? "review" : "ready" });
    // A stopped run leaves its comment on the task but sends its starter no notification.
    if (run.status === "cancelled") return;
    // It can be mailed, and a stranger may have chosen it.
    const title = plainWords(item.title);
    // Only the starter gets this, so the reason that the comment withholds from the team can stand
    // in it.
    notifications.notify(run.accountId, {
      kind: "run_result",
      title: isCompleted ? "A task needs your review" : "A task's run failed",
      body: isPrivate ? `${title}: ${run.output}` : title,
      about: `“${title}”`,
      path: `/app/projects/${item.project_id}/work/${item.id}`,
      scope: { kind: "project", id: item.project_id },
    });
  }

  /** Brings an active attempt up to its run. Without a run, its starter's account has gone or the start was cut off. */
  const follow = db.transaction((attemptId: string, run: StoredRun | undefined) => {
    const attempt = selectOne.get(attemptId);
    // Changes of runs that belong to no task arrive here as well and are passed over. An attempt
    // that has ended is left alone too, so a second call writes no second comment.
    if (!attempt || !isActiveExecution(attempt.execution_status)) return;
    const status = run ? STATUS_OF_RUN[run.status] : "failed";
    // Without a run this is undefined: the attempt becomes failed below, but gets no cost, and its
    // task gets neither a comment nor another status.
    const hasEnded = run && !isActiveExecution(status);
    update.run(status, hasEnded && !run.wasCutOff ? costOfRun(run) : null, attemptId);
    const item = items.find(attempt.item_id);
    if (hasEnded && item) conclude(item, run);
  });
  const refresh = ({ attempt_id }: Attempt) => follow(attempt_id, runStore.find(attempt_id));

  // From here on every change of a run reaches its attempt. The next line brings up those that
  // were still marked active when the service started.
  runs.onChange((run) => follow(run.id, run));
  selectActive.all().forEach(refresh);

  /** At once, since the right to go on has ended for all of them. */
  const stopAll = (active: readonly Attempt[], why: string) =>
    Promise.all(
      active.map(({ attempt_id, item_id }) =>
        runs
          .stop(attempt_id, why)
          .catch((failure) => log(`The run of task ${item_id} could not be stopped: ${messageOf(failure)}`)),
      ),
    );
  // Of the team's active attempts only those started by the account that lost its right are
  // stopped; the runs of its colleagues go on.
  use(createAccountPeople).members.onLossOfRight((spaceId, accountId) => {
    const isTheirs = ({ attempt_id }: Attempt) => runStore.find(attempt_id)?.accountId === accountId;
    return stopAll(selectActiveOfTeam.all(spaceId).filter(isTheirs), STARTER_IS_OUT);
  });

  /** Under Agents, the runs of deleted tasks would still tell their only reader what they have answered. */
  function forgetOwnRuns(projectId: string, attempts: readonly Attempt[]): void {
    for (const { attempt_id } of attempts) {
      // Only a project that is found and has no team lets its runs be forgotten. One that is not
      // found gives undefined instead of null, and its runs stay.
      const starterId = runStore.findStarter(attempt_id);
      // Those of a team's tasks stay with whoever has started them.
      if (starterId && projects.find(starterId, projectId)?.team_id === null) runStore.forget(attempt_id);
    }
  }
  projects.onRemoval(async (projectId) => {
    // Awaited first, so that the runs are asked to stop before their records are forgotten. Both
    // lines find the attempts through the project's tasks, so these must still be there.
    await stopAll(selectActiveOfProject.all(projectId), PROJECT_IS_GONE);
    forgetOwnRuns(projectId, selectOfProject.all(projectId));
  });

  // Chooses by who starts the run, not by who assigned the task. An agent is looked up among the
  // starter's own, so a colleague's is refused; a task given to a person or to nobody gets the
  // general agent, with fewer tools in a team.
  function chooseAgent(accountId: string, { assignment, project_id }: Item): AgentSettings {
    if (assignment.kind !== "agent")
      return projects.find(accountId, project_id)?.team_id ? TEAM_AGENT : GENERAL_AGENT;
    const agent = agents.find(accountId, assignment.ref ?? "");
    if (agent) return agent;
    throw refuse(
      409,
      "agent_missing",
      "This task's agent is somebody else's or was deleted. Assign one of your own first.",
    );
  }

  // Serves both quote and start, so an estimate is made for the very order that would be run, and
  // is refused for the same reasons.
  function writeOrder(accountId: string, item: Item, policy: ExecutionPolicy): RunOrder {
    if (item.needs_person)
      throw refuse(409, "needs_person", "An approval step belongs to a person and cannot be run.");
    const agent = chooseAgent(accountId, item);
    const all = notes.listComments(item);
    // The list is copied before it is turned round, since reverse() works in place. Counting from
    // the newest drops the oldest comments first, and the goal below puts the chosen ones back in
    // their order.
    const newest = takeWithinLength([...all].reverse(), ({ body }) => body.length, MOST_COMMENTED);
    const chosen = preferences.get(accountId);
    const heldBack: HeldPassage[] = [];
    const isImported = items.isImported(item.id);
    // Fills heldBack as a side effect, so the goal has to be built before the order is returned.
    // The texts of tasks that were not imported are only indented.
    const read = (text: string) => indentLines(isImported ? holdBackTricks(text, heldBack) : text);
    const goal = [
      `Do this task, and give its result as your answer: ${read(item.title)}`,
      ...describeTask(item).map(read),
      newest.length < all.length && "Older comments are left out.",
      ...newest.reverse().map((comment) => writeComment(comment, chosen)),
    ];
    // A pinned policy replaces the agent's model and leaves its other settings, such as the tools
    // and the limits, as they are.
    return {
      accountId,
      agent: policy.modelSelection === "pinned" ? { ...agent, modelRef: policy.modelRef } : agent,
      goal: goal.filter(Boolean).join("\n\n"),
      title: item.title,
      heldBack,
      task: { projectId: item.project_id, workItemId: item.id },
    };
  }

  // Goes by the stored status, which follow keeps up with the run.
  function requireIdle(item: Item): void {
    if (selectOfItem.all(item.id).some(({ execution_status }) => isActiveExecution(execution_status)))
      throw refuse(409, "attempt_active", "This task is being run. Wait for the run, or stop it.");
  }

  // An unknown id and an attempt of another task get the same answer, so a caller cannot learn
  // that the latter exists.
  function get(item: Item, attemptId: string): Attempt {
    const attempt = selectOne.get(attemptId);
    if (attempt?.item_id !== item.id) throw notFound();
    return attempt;
  }

  return {
    requireIdle,
    list: (item: Item) => selectOfItem.all(item.id),
    forgetRuns: (item: Item): void => forgetOwnRuns(item.project_id, selectOfItem.all(item.id)),
    findStarter: (attemptId: string): string | undefined => runStore.findStarter(attemptId),
    listOfProject: (projectId: string) => selectOfProject.all(projectId),

    async quote(accountId: string, item: Item, policy: ExecutionPolicy): Promise<WorkQuote> {
      const order = writeOrder(accountId, item, policy);
      // With steps of $0.02, at most 10 of them and a cap of $0.10, low is 0.02 and high is 0.10,
      // as 0.20 exceeds the cap. If a single step costs more than the cap, both equal it.
      const { name, stepUsd } = await runs.estimate(order);
      const { maxCostUsd: cap, maxSteps } = order.agent;
      return {
        low: roundUsd(Math.min(stepUsd, cap)),
        high: roundUsd(Math.min(stepUsd * maxSteps, cap)),
        cap,
        assumptions: [
          `The model is ${name}.`,
          `The run takes 1 to ${maxSteps} steps, each with an answer of about 1,000 tokens.`,
        ],
      };
    },

    /** A key that the task knows already starts nothing. */
    start(accountId: string, item: Item, policy: ExecutionPolicy, idempotencyKey: string): Attempt {
      // Comes before every refusal, so a repeated request gets its attempt back even if the task
      // is being run or is done by now.
      const known = selectByKey.get(item.id, idempotencyKey);
      if (known) return known;
      if (item.business_status === "done") throw refuse(409, "already_done", "This task is done already.");
      items.requireUnblocked(item);
      requireIdle(item);
      // The order is written before anything is stored: if it is refused, no attempt is left and
      // the task keeps its status.
      const [id, order] = [randomUUID(), writeOrder(accountId, item, policy)];
      db.transaction(() => {
        insert.run(id, item.id, idempotencyKey);
        items.update(item, { business_status: "in_progress" });
      })();
      // The attempt has to be stored by now, because follow passes over runs that it finds no
      // attempt for. The run is not awaited, so a failure is only logged, and the caller gets the
      // attempt at once.
      runs.start(order, "task", id).catch((failure) => log(`An attempt failed: ${messageOf(failure)}`));
      return get(item, id);
    },

    refresh(item: Item, attemptId: string): Attempt {
      // The first get makes sure that the attempt belongs to the task; the second reads what the
      // refresh has changed.
      refresh(get(item, attemptId));
      return get(item, attemptId);
    },

    async stop(item: Item, attemptId: string): Promise<void> {
      const attempt = get(item, attemptId);
      await runs.stop(attemptId);
      // Brings the attempt up to its stopped run before the caller goes on. Only its id is used,
      // so it does not matter that it was read before the stop.
      refresh(attempt);
    },
  };
}
