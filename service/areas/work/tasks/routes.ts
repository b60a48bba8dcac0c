/** The board and the task page. */
import { randomUUID } from "node:crypto";
import type { Project } from "#common/api/projects.ts";
import { type Assignment, type ItemChange, tasksApi, type WorkView } from "#common/api/work/tasks.ts";
import { DAY_MS, readWallClock, startOfDay } from "#common/periods.ts";
import { pickTimeZone } from "#common/preferences.ts";
import { MAX_PLANNED_ITEMS, type WorkStatus } from "#common/work.ts";
import { isoDate } from "#node/commands.ts";
import { badRequest, notFound, refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createEvents } from "../../../services/events.ts";
import { createContextNames } from "../../../services/ledger/contextNames.ts";
import { createLongWork } from "../../../services/longWork.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { plainWords } from "../../../services/plainWords.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createProjects } from "../../../services/projects.ts";
import { createSharedTexts } from "../../../services/sharedTexts.ts";
import { createSavedAgents } from "../agents/savedAgents.ts";
import { createProjectRecords } from "../projectRecords.ts";
import { createAssignees } from "./assignees.ts";
import { createAttempts } from "./attempts.ts";
import { createComputerRuns } from "./computerRuns.ts";
import { createItemNotes, type MayDelete } from "./itemNotes.ts";
import { createWorkItems, type Item, requireRevision, workTopic } from "./items.ts";
import { buildPlan, type SavedGroup } from "./plan.ts";
import { createRemovedItems } from "./removedItems.ts";
import { buildReport, writeReportCsv } from "./report.ts";
import { TEMPLATES } from "./templates.ts";

/**
 * The services are taken once, and the handlers share them. A handler whose path names a project,
 * a task or a saved record has it admitted with the right that it needs before it works with it,
 * and goes on with what `admit` returns. Restoring is the one that leaves this check to its
 * service.
 */
export default defineRoutes(tasksApi, ({ now, use }) => {
  const [events, sessions] = [use(createEvents), use(createSessions)];
  const [projects, items, notes] = [use(createProjects), use(createWorkItems), use(createItemNotes)];
  const [attempts, agents, openList] = [
    use(createAttempts),
    use(createSavedAgents),
    use(createProjectRecords),
  ];
  const [computerRuns, preferences] = [use(createComputerRuns), use(createPreferences)];
  const [longWork, sharedTexts] = [use(createLongWork), use(createSharedTexts)];
  const [notifications, assignees] = [use(createNotifications), use(createAssignees)];
  // Milestones and cycles share one list and are told apart by their `kind`, so whoever looks for
  // one by name has to compare both.
  const [views, groups] = [
    openList<WorkView>("views", 50),
    openList<SavedGroup>("milestones and cycles", 200),
  ];
  const removed = use(createRemovedItems);

  // The name is looked up for a certain account: a task that is gone and one in a project that
  // this account cannot find both give null, so that no title gets out.
  use(createContextNames).add("work_item_id", (accountId, id) => {
    const item = items.find(id);
    return item && projects.find(accountId, item.project_id) ? item.title : null;
  });
  /** People are given tasks by their address, and whoever may only read in a team does not see that. */
  function showTo(accountId: string, project: Project): (item: Item) => Item {
    // The rights are read once for the project, and the function that is returned can then be
    // mapped over any number of its tasks.
    const { may_write } = projects.describeRights(accountId, project);
    return (item) => {
      const { kind, ref } = item.assignment;
      return may_write || !ref ? item : { ...item, assignment: { kind, ref: ref.replace(/(?<=.)@.*/, "") } };
    };
  }
  // A generator, so that the tasks are read one by one as the export asks for them, rather than
  // all with their comments and attempts before the first is written.
  function* exportItems(accountId: string) {
    for (const project of projects.list(accountId)) {
      const show = showTo(accountId, project);
      for (const id of items.listIds(project.id)) {
        const item = items.find(id);
        // The ids were listed before, and a task may have been removed by the time its turn comes.
        if (!item) continue;
        yield {
          ...show(item),
          executions: attempts.list(item),
          comments: notes.listComments(item),
          attachments: notes.listAttachments(item),
        };
      }
    }
  }
  use(createAccountExport).add((accountId) => ({
    work: projects.list(accountId).map(({ id }) => ({
      project_id: id,
      views: views.list(id),
      milestones: groups.list(id),
    })),
    work_items: exportItems(accountId),
  }));

  // Open pages offer what each member may do.
  use(createAccountPeople).members.onChange((spaceId) => {
    // Rights belong to the team, while pages listen to a project, so the news has to go to the
    // topic of each project of the team.
    for (const { id } of projects.listOfTeam(spaceId))
      events.publish(workTopic(id), { members_changed: true });
  });

  // Throws unless the move is allowed. It expects a status that differs from the present one;
  // `changeItem` sees to that.
  function requireMovable(item: Item, to: WorkStatus): void {
    // Accepting has its own route, which checks that the task is in review, unblocked and without
    // a running attempt, and notes the time. A plain change of status would pass all of that by.
    if (to === "done") throw badRequest("A task becomes done only when its result is accepted.");
    if (item.business_status === "done" && to !== "ready")
      throw refuse(409, "already_done", "A task that is done can only be reopened, on its own page.");
    // A blocked task can still go to the other open states, as these do not say that its work has
    // begun.
    if (to === "in_progress" || to === "review") items.requireUnblocked(item);
  }

  /** A teammate's agent may stay, but only one's own can be chosen. */
  function requireAssignable(accountId: string, item: Item, { kind, ref }: Assignment): Assignment {
    // Checked only if the assignment changes. A page that sends back the agent a task already has
    // is not refused, even if that agent is a teammate's and cannot be found among one's own.
    if (kind === "agent" && (item.assignment.kind !== kind || item.assignment.ref !== ref)) {
      if (item.needs_person) throw badRequest("An approval step belongs to a person.");
      if (!agents.find(accountId, ref ?? "")) throw badRequest("Choose one of your agents.");
    }
    // Leaves out a `ref` that is empty or has no meaning: { kind: "human", ref: "" } is stored as
    // { kind: "human" }.
    return kind === "unassigned" || !ref ? { kind } : { kind, ref };
  }

  // All checks come before the one update, so a refused change leaves the task as it was. The
  // notice to the assignee follows last, when the change is stored.
  function changeItem(
    accountId: string,
    item: Item,
    { revision, assignment, labels, ...fields }: ItemChange,
  ): Item {
    // Comes first, so that a change made on an outdated page is refused as such, and not for a
    // status that has meanwhile become impossible.
    requireRevision(item, revision);
    // A page may send the status along unchanged. That is no move, so the title of a task that is
    // done can be edited with "done" among the fields.
    if (fields.business_status && fields.business_status !== item.business_status)
      requireMovable(item, fields.business_status);
    // Fields that were not sent must not appear here, hence the conditional spreads: they add
    // nothing when their value is missing. Labels keep the order in which they first occur, so
    // "a", "b", "a" is stored as "a", "b".
    const changed = items.update(item, {
      ...(fields as Partial<Item>),
      ...(assignment && { assignment: requireAssignable(accountId, item, assignment) }),
      ...(labels && { labels: [...new Set(labels)] }),
      // Reopened.
      ...(fields.business_status === "ready" && { accepted_at: null }),
    });
    // Compares what is stored before and after, so saving other fields tells nobody again. The
    // project is admitted once more only to get its record.
    if (changed.assignment.ref !== item.assignment.ref)
      assignees.tell(accountId, projects.admit(accountId, item.project_id, "read"), changed, "assigned");
    return changed;
  }

  // Takes the project from the task and admits it for reading, which is enough to ask whether the
  // team knows the person named there.
  const isPersonUnknown = (accountId: string, item: Item): boolean =>
    assignees.isUnknown(accountId, projects.admit(accountId, item.project_id, "read"), item);

  /** People take back what they have written, and what their own run has told the team. */
  function mayDelete(accountId: string, { project_id }: Item): MayDelete {
    // Rights are read here once, and the function that is returned then judges comment by comment.
    const project = projects.admit(accountId, project_id, "read");
    const { may_delete: isManager } = projects.describeRights(accountId, project);
    // A comment that stems from an attempt belongs to whoever started that attempt, any other to
    // its author. Managers may delete both kinds.
    return ({ author_id, attempt_id }) =>
      isManager || (attempt_id ? attempts.findStarter(attempt_id) : author_id) === accountId;
  }

  /** The tasks that plan and report count. */
  async function readCounted(accountId: string, projectId: string) {
    // Admits the project itself, so callers may use the bare `projectId` for other reads, but only
    // after they have awaited this.
    const project = projects.admit(accountId, projectId, "read");
    const show = showTo(accountId, project);
    // Addresses are shortened before anything is counted, because the plan takes names from the
    // assignments into its rows. `truncated` compares the number of all tasks with the limit:
    // exactly at the limit nothing is missing, one more sets it.
    const counted = await items.readOutlines(project.id, MAX_PLANNED_ITEMS);
    return { counted: counted.map(show), truncated: items.count(project.id) > MAX_PLANNED_ITEMS };
  }

  return {
    "GET /v1/work-management/projects/:projectId/items": ({ account, params, query }) => {
      const project = projects.admit(account.id, params.projectId, "read");
      const latest = items.listLatest(project.id, query.limit);
      // `total` counts all tasks of the project, not those returned, so that a page can see that
      // the list was cut.
      return { items: latest.map(showTo(account.id, project)), total: items.count(project.id) };
    },
    "GET /v1/work-management/projects/:projectId/comments/search": async (request) => {
      const { account, params, query, signal } = request;
      const { id } = projects.admit(account.id, params.projectId, "read");
      // The signal is looked at when the search gets to run, not when it was asked for. If the
      // asker has gone by then, nothing is read.
      const find = async () => (signal.aborted ? [] : notes.findItems(id, query.text));
      return { item_ids: await longWork.run(account.id, find) };
    },
    "GET /v1/work-management/projects/:projectId/stream": ({ account, session, params }) => {
      const { id } = projects.admit(account.id, params.projectId, "read");
      return events.streamTopic(workTopic(id), {
        // Passed as a function, so that each call sees the state of that moment: the session may
        // be closed, or the account removed from the project, long after the stream was opened.
        isAllowed: () => sessions.isOpen(session.id) && projects.find(account.id, id) !== undefined,
      });
    },
    "POST /v1/work-management/projects/:projectId/items": ({ account, params, body }) => {
      const project = projects.admit(account.id, params.projectId, "write");
      // Both calls come before the task is added, so that if either refuses, no task is left
      // behind.
      sharedTexts.takeTasks(account.id, project);
      items.requireRoom(project.id);
      return { item: items.add(project.id, body) };
    },
    "GET /v1/work-management/items/:itemId": ({ account, params }) => {
      const item = items.admit(account.id, params.itemId, "read");
      // `showTo` needs the project for the reader's rights, which the task does not carry, so the
      // project is admitted here too.
      return {
        item: showTo(account.id, projects.admit(account.id, item.project_id, "read"))(item),
        open_blockers: items.listOpenBlockers(item),
        executions: attempts.list(item),
        is_team_task: Boolean(projects.find(account.id, item.project_id)?.team_id),
        is_from_outside: items.isImported(item.id),
        is_on_computer: computerRuns.isWorking(account.id, item),
        is_person_unknown: isPersonUnknown(account.id, item),
      };
    },
    "PATCH /v1/work-management/items/:itemId": ({ account, params, body }) => {
      // Whoever gets past this admission may write, so the item is answered with its assignment
      // unshortened.
      const item = changeItem(account.id, items.admit(account.id, params.itemId, "write"), body);
      return { item, is_person_unknown: isPersonUnknown(account.id, item) };
    },
    "DELETE /v1/work-management/items/:itemId": async ({ account, params }) => {
      const item = items.admit(account.id, params.itemId, "write");
      // Throws before anything has been touched: a task with an attempt under way is neither
      // archived nor removed.
      attempts.requireIdle(item);
      // With the task goes the page that could stop it, while each of its steps costs.
      computerRuns.stop(account.id, item);
      // In a team the task is only archived and can come back, so its runs must stay as well. In a
      // project of one's own it goes at once, and its runs with it.
      if (projects.find(account.id, item.project_id)?.team_id) removed.keep(item);
      else {
        attempts.forgetRuns(item);
        await items.remove(item);
      }
      return {};
    },
    "GET /v1/work-management/projects/:projectId/deleted-items": ({ account, params }) => ({
      items: removed.list(projects.admit(account.id, params.projectId, "write").id),
    }),
    "POST /v1/work-management/items/:itemId/restore": ({ account, params }) => {
      // There is no admission here: `restore` finds the project by the archived row and checks the
      // right to write there. A task that is no longer kept gives 404 to everybody.
      removed.restore(account.id, params.itemId);
      return {};
    },
    "POST /v1/work-management/items/:itemId/accept": ({ account, params, body }) => {
      const item = items.admit(account.id, params.itemId, "write");
      // This is the way to "done". The revision is compared first, so nobody accepts a result that
      // has changed since they read it. Blockers and attempts are checked again, since either may
      // have been added after the task came to review.
      requireRevision(item, body.revision);
      if (item.business_status !== "review")
        throw refuse(409, "not_in_review", "Only a task that needs review can be accepted.");
      items.requireUnblocked(item);
      attempts.requireIdle(item);
      // The time is the server's, not one that the page sends, as the report computes the cycle
      // time from it.
      return { item: items.update(item, { business_status: "done", accepted_at: isoDate(now()) }) };
    },
    "POST /v1/work-management/items/:itemId/dependencies": ({ account, params, body }) => {
      // The task in the path is the one that waits, and the one in the body has to be done first.
      // A link that would close a circle is refused.
      items.addBlocker(items.admit(account.id, params.itemId, "write"), body.blocked_by_id);
      return {};
    },
    "DELETE /v1/work-management/items/:itemId/dependencies/:blockerId": ({ account, params }) => {
      items.removeBlocker(items.admit(account.id, params.itemId, "write"), params.blockerId);
      return {};
    },

    "POST /v1/work-management/items/:itemId/quote": async ({ account, params, body }) => ({
      quote: await attempts.quote(
        account.id,
        items.admit(account.id, params.itemId, "write"),
        body.execution_policy,
      ),
    }),
    "POST /v1/work-management/items/:itemId/execute": ({ account, params, body }) => {
      const item = items.admit(account.id, params.itemId, "write");
      // The key makes a repeated request harmless: sent twice, it leads to one attempt.
      return { execution: attempts.start(account.id, item, body.execution_policy, body.idempotency_key) };
    },
    "POST /v1/work-management/items/:itemId/executions/:attemptId/refresh": ({ account, params }) => ({
      execution: attempts.refresh(items.admit(account.id, params.itemId, "read"), params.attemptId),
    }),
    "POST /v1/work-management/items/:itemId/executions/:attemptId/stop": async ({ account, params }) => {
      await attempts.stop(items.admit(account.id, params.itemId, "write"), params.attemptId);
      return {};
    },

    "POST /v1/work-management/items/:itemId/on-computer": ({ account, session, params, body }) =>
      computerRuns.open(account.id, items.admit(account.id, params.itemId, "read"), body.run_id, () =>
        sessions.isOpen(session.id),
      ),
    "POST /v1/work-management/items/:itemId/on-computer/stop": ({ account, params }) => {
      // Reading is enough, because the account is passed along and only its own runs on a computer
      // are meant.
      computerRuns.stop(account.id, items.admit(account.id, params.itemId, "read"));
      return {};
    },
    "POST /v1/work-management/items/:itemId/waiting": ({ account, params }) => {
      const { id, project_id, title } = items.admit(account.id, params.itemId, "read");
      // The notice goes to the caller's own account, for when they are away from that computer.
      // Its scope names the project, which is what a muted project is recognised by.
      notifications.notify(account.id, {
        kind: "agent_approval",
        title: "An agent on your computer waits for your answer",
        body: `It works on “${plainWords(title)}”, and can be answered there.`,
        path: `/app/projects/${project_id}/work/${id}`,
        scope: { kind: "project", id: project_id },
      });
      return {};
    },

    "GET /v1/work-management/items/:itemId/comments": ({ account, params }) => {
      const item = items.admit(account.id, params.itemId, "read");
      // The listing gets the same judgement that the deletion below applies, so what it says about
      // a comment agrees with what deleting it would do.
      return { comments: notes.listComments(item, mayDelete(account.id, item)) };
    },
    "DELETE /v1/work-management/items/:itemId/comments/:id": ({ account, params }) => {
      // Reading is enough here, so that people can take back their words after they have lost the
      // right to write. `mayDelete` is what decides.
      const item = items.admit(account.id, params.itemId, "read");
      notes.removeComment(item, params.id, mayDelete(account.id, item));
      return {};
    },
    "POST /v1/work-management/items/:itemId/comments": ({ account, params, body }) => {
      const item = items.admit(account.id, params.itemId, "write");
      // Taken by the length of the text and before it is stored, so a refusal leaves no comment.
      // The assignee is told only when the comment exists.
      sharedTexts.take(account.id, body.body.length);
      notes.addComment(item, body.body, { authorId: account.id });
      assignees.tell(account.id, projects.admit(account.id, item.project_id, "read"), item, "commented");
      return {};
    },
    "GET /v1/work-management/items/:itemId/attachments": ({ account, params }) => ({
      attachments: notes.listAttachments(items.admit(account.id, params.itemId, "read")),
    }),
    "POST /v1/work-management/items/:itemId/attachments": ({ account, params, body }) => ({
      attachment: notes.addAttachment(items.admit(account.id, params.itemId, "write"), body),
    }),
    "DELETE /v1/work-management/items/:itemId/attachments/:id": ({ account, params }) => {
      notes.removeAttachment(items.admit(account.id, params.itemId, "write"), params.id);
      return {};
    },

    "GET /v1/work-management/projects/:projectId/views": ({ account, params }) => ({
      views: views.list(projects.admit(account.id, params.projectId, "read").id),
    }),
    "POST /v1/work-management/projects/:projectId/views": ({ account, params, body }) => {
      const project = projects.admit(account.id, params.projectId, "write");
      // A view is known by its name within the project: saving under the same name reuses the id
      // and so replaces the view instead of adding a second one.
      const known = views.list(project.id).find(({ name }) => name === body.name);
      return { view: views.put(project.id, { id: known?.id ?? randomUUID(), ...body }) };
    },
    "DELETE /v1/work-management/views/:id": ({ account, params }) => {
      // The path names no project, so the record itself is admitted: it is found by its id, and
      // the right is checked where it belongs.
      views.remove(views.admit(account.id, params.id, "write").record.id);
      return {};
    },

    "GET /v1/work-management/projects/:projectId/plan": ({ account, params: { projectId }, query }) =>
      longWork.run(account.id, async () => {
        // Has to come first, as it admits the project. The groups below are read by the bare id.
        const { counted, truncated } = await readCounted(account.id, projectId);
        // Blockers are read only for the tasks that are counted, and the time zone decides when a
        // day is over for this reader.
        const plan = buildPlan(counted, await items.readOpenBlockers(counted), groups.list(projectId), {
          now: now(),
          timezone: query.timezone,
        });
        // An agent's id says nothing to a reader.
        const capacity = plan.capacity.map((row) =>
          row.kind === "agent" ? { ...row, ref: agents.find(account.id, row.ref ?? "")?.name } : row,
        );
        // The new `capacity` has to follow the spread to replace the plan's own. A teammate's
        // agent is not found among the reader's, so its `ref` becomes undefined and is missing
        // from the answer.
        return { ...plan, capacity, truncated };
      }),
    "GET /v1/work-management/projects/:projectId/report": ({ account, params: { projectId } }) =>
      longWork.run(account.id, async () => {
        // Admits the project before its attempts are read by the bare id. Attempts of tasks beyond
        // the limit are read too, but count nowhere, as sums start from the tasks.
        const { counted, truncated } = await readCounted(account.id, projectId);
        return { ...buildReport(counted, attempts.listOfProject(projectId)), truncated };
      }),
    "GET /v1/work-management/projects/:projectId/report.csv": ({ account, params, c }) =>
      longWork.run(account.id, async () => {
        const project = projects.admit(account.id, params.projectId, "read");
        const show = showTo(account.id, project);
        // Read without the limit that the report on the page has, so the file holds every task.
        // Addresses are shortened here as well.
        const all = (await items.readOutlines(project.id)).map(show);
        return c.body(await writeReportCsv(all, attempts.listOfProject(project.id)), 200, {
          "Content-Type": "text/csv; charset=utf-8",
          "Content-Disposition": 'attachment; filename="work-report.csv"',
        });
      }),

    "GET /v1/work-management/projects/:projectId/milestones": ({ account, params }) => ({
      milestones: groups.list(projects.admit(account.id, params.projectId, "read").id),
    }),
    "PUT /v1/work-management/projects/:projectId/milestones": ({ account, params, body }) => {
      const project = projects.admit(account.id, params.projectId, "write");
      // Kind and name together identify a group, so a milestone and a cycle may have the same
      // name. A known one keeps its id and is replaced.
      const known = groups
        .list(project.id)
        .find(({ kind, name }) => kind === body.kind && name === body.name);
      groups.put(project.id, { id: known?.id ?? randomUUID(), ...body });
      return {};
    },
    "DELETE /v1/work-management/milestones/:id": ({ account, params }) => {
      groups.remove(groups.admit(account.id, params.id, "write").record.id);
      return {};
    },

    "GET /v1/work-management/templates": () => ({
      templates: TEMPLATES.map(({ tasks, ...template }) => ({ ...template, task_count: tasks.length })),
    }),
    "POST /v1/work-management/projects/:projectId/templates/:key/instantiate": ({ account, params }) => {
      const project = projects.admit(account.id, params.projectId, "write");
      const template = TEMPLATES.find(({ key }) => key === params.key);
      if (!template) throw notFound();
      // The whole template is taken at once, before the first task is made, so that it is not
      // refused halfway.
      sharedTexts.takeTasks(account.id, project, template.tasks.length);
      const zone = pickTimeZone(preferences.get(account.id).profile_timezone);
      // The day is the one on the account's wall clock. At 23:30 UTC on 5 May it is already 6 May
      // in Tokyo and still 5 May in New York, and the due dates count from there.
      const today = startOfDay(readWallClock(now(), zone));
      // `after` goes along unchanged: it holds positions in this same list, which `addChained`
      // turns into links, so the order of the tasks must be kept.
      const tasks = template.tasks.map(([title, days, after]) => ({
        title,
        after,
        due_at: isoDate(today + days * DAY_MS),
      }));
      return { items: items.addChained(project.id, tasks) };
    },
  };
});
