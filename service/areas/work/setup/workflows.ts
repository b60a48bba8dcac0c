/** Workflows: versioned lists of steps. Of each name at most one version is published, and only that one is used. */
import { randomUUID } from "node:crypto";
import type { NewWorkflow, Workflow, WorkflowStep } from "#common/api/work/setup.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createProjects } from "../../../services/projects.ts";
import { createSharedTexts } from "../../../services/sharedTexts.ts";
import { createProjectRecords } from "../projectRecords.ts";
import { createWorkItems } from "../tasks/items.ts";
import { requireNoProblems } from "./problems.ts";

/**
 * Gives, for each step, a sentence for each broken rule and false for each kept one. Since a step
 * may wait only for those before it, no circle can arise, and instantiate finds every step that it
 * looks up. If step 1 names the id of step 2, the problem reads "Step 1 can only wait for earlier
 * steps."
 */
const checkSteps = (steps: readonly WorkflowStep[]) =>
  steps.flatMap(({ id, kind, assignee_kind, depends_on }, position) => {
    const earlier = steps.slice(0, position).map((step) => step.id);
    const name = `Step ${position + 1}`;
    return [
      earlier.includes(id) && `${name} has the id of an earlier step.`,
      depends_on.some((other) => !earlier.includes(other)) && `${name} can only wait for earlier steps.`,
      kind === "approval" &&
        assignee_kind === "agent" &&
        `${name} is an approval and must belong to a person.`,
    ];
  });

/** The tasks start unassigned, so their labels say what a step is and whom it is meant for. */
const labelsOf = ({ kind, assignee_kind }: WorkflowStep) => [
  ...(kind === "task" ? [] : [kind]),
  ...(assignee_kind === "unassigned" ? [] : [assignee_kind === "human" ? "for a person" : "for an agent"]),
];

export function createWorkflows({ db, use }: ServiceContext) {
  const [items, projects, sharedTexts] = [use(createWorkItems), use(createProjects), use(createSharedTexts)];
  const workflows = use(createProjectRecords)<Workflow>("workflow versions", 500);
  const listVersions = (projectId: string, name: string) =>
    workflows.list(projectId).filter((known) => known.name === name);

  return {
    list: workflows.list,
    // The number is the count of versions with this name plus one, so after versions 1 and 2 comes
    // 3. It starts as a draft and leaves the published one in use.
    add(projectId: string, workflow: NewWorkflow): Workflow {
      requireNoProblems(checkSteps(workflow.definition.steps));
      const version = listVersions(projectId, workflow.name).length + 1;
      return workflows.put(projectId, { ...workflow, id: randomUUID(), version, status: "draft" });
    },

    publish: db.transaction((accountId: string, id: string) => {
      const { projectId, record } = workflows.admit(accountId, id, "write");
      // Being replaced is final: an older version returns only by being added again under a new
      // number.
      if (record.status === "replaced") throw refuse(409, "not_a_draft", "This version has been replaced.");
      for (const other of listVersions(projectId, record.name))
        if (other.status === "active") workflows.put(projectId, { ...other, status: "replaced" });
      // Has to come after the loop. If this version was active already, the loop has just marked
      // it as replaced, and this write makes it active again.
      workflows.put(projectId, { ...record, status: "active" });
    }) as (accountId: string, id: string) => void,

    instantiate(accountId: string, id: string) {
      const { projectId, record } = workflows.admit(accountId, id, "write");
      if (record.status !== "active")
        throw refuse(409, "not_published", "Only the published version can be used.");
      const { steps } = record.definition;
      // Stands before the tasks are added, so a refusal here leaves none of them behind.
      sharedTexts.takeTasks(accountId, projects.admit(accountId, projectId, "write"), steps.length);
      // The ids of steps become positions in the list: with steps a, b and c, a c that depends on
      // a gets after: [0].
      return items.addChained(
        projectId,
        steps.map((step) => ({
          title: step.title,
          labels: labelsOf(step),
          needs_person: step.kind === "approval",
          after: step.depends_on.map((other) => steps.findIndex((earlier) => earlier.id === other)),
        })),
      );
    },
  };
}
