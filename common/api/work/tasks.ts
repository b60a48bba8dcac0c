/** A project's tasks: the board, one task with its attempts, and the plan and report. */
import { z } from "zod";
import {
  ASSIGNMENT_KINDS,
  type AssignmentKind,
  type ExecutionStatus,
  MAX_PLANNED_ITEMS,
  MAX_TITLE_LENGTH,
  WORK_PRIORITY_IDS,
  WORK_STATUS_IDS,
  type WorkPriority,
  type WorkStatus,
} from "../../work.ts";
import { type Contract, emptyReply, rawReply, reply } from "../contract.ts";
import { pageLimit, requiredText } from "../schemas.ts";
import { timeZone } from "../settings/preferences.ts";

export interface Assignment {
  readonly kind: AssignmentKind;
  readonly ref?: string | undefined;
}

export interface WorkItem {
  readonly id: string;
  readonly project_id: string;
  readonly title: string;
  readonly description: string | null;
  readonly acceptance_criteria: string | null;
  readonly priority: WorkPriority;
  readonly business_status: WorkStatus;
  readonly assignment?: Assignment;
  readonly labels: readonly string[];
  readonly due_at: string | null;
  /** Opaque: every change sends it back as it came. */
  readonly revision: unknown;
  readonly created_at: string;
  readonly accepted_at: string | null;
}

export interface DeletedWorkItem {
  readonly id: string;
  readonly title: string;
  readonly deleted_at: string;
}

export interface WorkExecution {
  readonly attempt_id: string;
  readonly execution_status: ExecutionStatus;
  readonly cost_usd?: number | null;
}

export interface WorkItemDetails {
  readonly item: WorkItem;
  readonly open_blockers: readonly { id: string; title: string }[];
  readonly executions: readonly WorkExecution[];
  /** Whether the result of a run is read by a team, and not by its starter alone. */
  readonly is_team_task?: boolean;
  /** Whoever wrote to the issue tracker or sent the request form has written it. */
  readonly is_from_outside?: boolean;
  /** An agent on one of the reader's own computers does it now. */
  readonly is_on_computer?: boolean;
  /** It is given to a person by a name that nobody has who sees it, so nobody is told. */
  readonly is_person_unknown?: boolean;
}

export interface WorkQuote {
  readonly low?: number;
  readonly high?: number;
  readonly cap?: number;
  readonly capUsd?: number;
  readonly assumptions?: readonly string[];
}

export interface WorkComment {
  readonly id: string;
  readonly body: string;
  /** Null when a run wrote it, or somebody whose account is gone. */
  readonly author: string | null;
  /** Set when a run wrote it. */
  readonly attempt_id: string | null;
  readonly created_at: string;
  /** Where somebody reads them on the task's page. */
  readonly may_delete?: boolean;
}

export interface WorkAttachment {
  readonly id: string;
  readonly name: string;
  readonly url: string;
  readonly size_bytes?: number;
}

export interface WorkView {
  readonly id: string;
  readonly name: string;
  readonly filter: WorkFilter;
}

export interface WorkPlanEntry {
  readonly id: string;
  readonly title: string;
  readonly start_at?: string | null;
  readonly due_at?: string | null;
  readonly blocked: boolean;
  readonly overdue: boolean;
}

export interface CapacityRow extends Assignment {
  readonly open_items: number;
  readonly due_in_window: number;
  readonly overdue: number;
  readonly over_capacity: boolean;
}

export interface GroupProgress {
  /** Only of a group that was saved. */
  readonly id?: string | undefined;
  readonly name: string;
  readonly done: number;
  readonly total: number;
  readonly due_at: string | null;
}

export interface WorkPlan {
  readonly summary: Readonly<Record<"open" | "blocked" | "overdue" | "unscheduled", number>>;
  readonly timeline: readonly WorkPlanEntry[];
  readonly critical_path: readonly string[];
  readonly capacity: readonly CapacityRow[];
  readonly milestones: readonly GroupProgress[];
  readonly cycles: readonly GroupProgress[];
  readonly truncated: boolean;
}

export interface AttemptFigures {
  readonly attempts: number;
  readonly failed_attempts: number;
  readonly known_cost_usd: number;
  readonly unknown_cost_attempts: number;
}

export interface DeliveryRow extends AttemptFigures {
  readonly kind: AssignmentKind;
  readonly items: number;
  readonly accepted: number;
  readonly cost_per_accepted_outcome_usd: number | null;
}

export interface WorkQuality {
  readonly first_pass_acceptance: number | null;
  readonly accepted_with_runs: number;
  readonly retry_rate: number | null;
  readonly average_cycle_days: number | null;
  readonly cycle_time_samples: number;
  readonly breakdown: readonly (AttemptFigures & { item_id: string; title: string })[];
}

export interface WorkReport {
  readonly accepted_outcomes: number;
  readonly awaiting_review: number;
  readonly truncated: boolean;
  readonly delivery: readonly DeliveryRow[];
  readonly quality?: WorkQuality;
  readonly cost: { readonly complete: boolean; readonly known_cost_usd: number };
}

export interface WorkTemplate {
  readonly key: string;
  readonly title: string;
  readonly description: string;
  readonly task_count: number;
}

const revision = z.unknown().refine((value): boolean => value !== undefined, '"revision" is missing.');
const longText = z.string().max(50_000).nullable();

const itemChange = z
  .object({
    title: requiredText(MAX_TITLE_LENGTH),
    description: longText,
    acceptance_criteria: longText,
    priority: z.enum(WORK_PRIORITY_IDS),
    business_status: z.enum(WORK_STATUS_IDS),
    assignment: z.object({ kind: z.enum(ASSIGNMENT_KINDS), ref: z.string().trim().max(128).optional() }),
    labels: z.array(requiredText(100)).max(50),
    due_at: z.iso
      .datetime()
      .transform((text) => new Date(text).toISOString())
      .nullable(),
  })
  .partial()
  .extend({ revision });
export type ItemChange = z.output<typeof itemChange>;

const executionPolicy = z.discriminatedUnion("modelSelection", [
  z.object({ modelSelection: z.literal("auto") }),
  z.object({ modelSelection: z.literal("pinned"), modelRef: requiredText(200) }),
]);
export type ExecutionPolicy = z.output<typeof executionPolicy>;

const workFilter = z
  .object({
    text: z.string().max(100),
    status: z.enum(WORK_STATUS_IDS),
    assignee_kind: z.enum(ASSIGNMENT_KINDS),
    label: z.string().max(100),
    sort: z.enum(["updated", "priority", "due"]),
  })
  .partial();
export type WorkFilter = z.output<typeof workFilter>;

const time = z.iso
  .datetime()
  .transform((text) => new Date(text).toISOString())
  .nullable()
  .default(null);
const workMilestone = z
  .object({
    kind: z.enum(["milestone", "cycle"]),
    // Labels are typed with commas between them, so no task could join such a group.
    name: requiredText(80).refine((name) => !name.includes(","), "The name cannot hold a comma."),
    starts_at: time,
    due_at: time,
  })
  .refine(
    ({ starts_at, due_at }) => !starts_at || !due_at || starts_at <= due_at,
    "The start lies after the due date.",
  );
export type WorkMilestone = z.output<typeof workMilestone>;

const access = "account";
const itemReply = reply<{ item: WorkItem }>();

export const tasksApi = {
  "GET /v1/work-management/projects/:projectId/items": {
    access,
    query: z.object({ limit: pageLimit(100, MAX_PLANNED_ITEMS) }),
    /** The open ones first, and how many there are. */
    reply: reply<{ items: WorkItem[]; total: number }>(),
  },
  /** The tasks whose comments hold the words, or do together with the task's own texts. */
  "GET /v1/work-management/projects/:projectId/comments/search": {
    access,
    query: z.object({ text: requiredText(100) }),
    reply: reply<{ item_ids: string[] }>(),
  },
  /** A server-sent event for each change of the project's tasks. */
  "GET /v1/work-management/projects/:projectId/stream": { access, reply: rawReply },
  "POST /v1/work-management/projects/:projectId/items": {
    access,
    body: z.object({
      title: requiredText(MAX_TITLE_LENGTH),
      priority: z.enum(WORK_PRIORITY_IDS).default("medium"),
    }),
    reply: itemReply,
  },
  "GET /v1/work-management/items/:itemId": { access, reply: reply<WorkItemDetails>() },
  "PATCH /v1/work-management/items/:itemId": {
    access,
    body: itemChange,
    reply: reply<Pick<WorkItemDetails, "item" | "is_person_unknown">>(),
  },
  "DELETE /v1/work-management/items/:itemId": { access, reply: emptyReply },
  /** Those of the last seven days in a team's project. */
  "GET /v1/work-management/projects/:projectId/deleted-items": {
    access,
    reply: reply<{ items: DeletedWorkItem[] }>(),
  },
  "POST /v1/work-management/items/:itemId/restore": { access, reply: emptyReply },
  "POST /v1/work-management/items/:itemId/accept": { access, body: z.object({ revision }), reply: itemReply },
  "POST /v1/work-management/items/:itemId/dependencies": {
    access,
    body: z.object({ blocked_by_id: requiredText(128) }),
    reply: emptyReply,
  },
  "DELETE /v1/work-management/items/:itemId/dependencies/:blockerId": { access, reply: emptyReply },

  "POST /v1/work-management/items/:itemId/quote": {
    access,
    isIdempotent: true,
    body: z.object({ execution_policy: executionPolicy }),
    reply: reply<{ quote: WorkQuote }>(),
  },
  "POST /v1/work-management/items/:itemId/execute": {
    access,
    body: z.object({ execution_policy: executionPolicy, idempotency_key: requiredText(128) }),
    reply: reply<{ execution: WorkExecution }>(),
  },
  "POST /v1/work-management/items/:itemId/executions/:attemptId/refresh": {
    access,
    reply: reply<{ execution: WorkExecution }>(),
  },
  "POST /v1/work-management/items/:itemId/executions/:attemptId/stop": { access, reply: emptyReply },

  /** Open for as long as an agent does the task on the caller's computer. It reads `{stop: true}` where they stop it. */
  "POST /v1/work-management/items/:itemId/on-computer": {
    access,
    // Earlier versions of the window name no run.
    body: z.object({ run_id: z.string().max(64).optional() }),
    reply: rawReply,
  },
  "POST /v1/work-management/items/:itemId/on-computer/stop": { access, reply: emptyReply },
  /** Such an agent has waited for their answer for a while. */
  "POST /v1/work-management/items/:itemId/waiting": { access, reply: emptyReply },

  "GET /v1/work-management/items/:itemId/comments": { access, reply: reply<{ comments: WorkComment[] }>() },
  "POST /v1/work-management/items/:itemId/comments": {
    access,
    body: z.object({ body: requiredText(5_000) }),
    reply: emptyReply,
  },
  /** One's own, what one's own run has written, or in a project that one manages any. */
  "DELETE /v1/work-management/items/:itemId/comments/:id": { access, reply: emptyReply },
  "GET /v1/work-management/items/:itemId/attachments": {
    access,
    reply: reply<{ attachments: WorkAttachment[] }>(),
  },
  "POST /v1/work-management/items/:itemId/attachments": {
    access,
    body: z.object({
      name: requiredText(200),
      url: requiredText(2_048).regex(/^https:\/\/\S+$/, "The link must start with https://."),
    }),
    reply: reply<{ attachment: WorkAttachment }>(),
  },
  "DELETE /v1/work-management/items/:itemId/attachments/:id": { access, reply: emptyReply },

  "GET /v1/work-management/projects/:projectId/views": { access, reply: reply<{ views: WorkView[] }>() },
  "POST /v1/work-management/projects/:projectId/views": {
    access,
    body: z.object({ name: requiredText(80), filter: workFilter }),
    reply: reply<{ view: WorkView }>(),
  },
  "DELETE /v1/work-management/views/:id": { access, reply: emptyReply },

  "GET /v1/work-management/projects/:projectId/plan": {
    access,
    query: z.object({ timezone: timeZone.default("UTC") }),
    reply: reply<WorkPlan>(),
  },
  "GET /v1/work-management/projects/:projectId/report": { access, reply: reply<WorkReport>() },
  "GET /v1/work-management/projects/:projectId/report.csv": { access, reply: rawReply },
  "GET /v1/work-management/projects/:projectId/milestones": {
    access,
    reply: reply<{ milestones: (WorkMilestone & { id: string })[] }>(),
  },
  "PUT /v1/work-management/projects/:projectId/milestones": {
    access,
    body: workMilestone,
    reply: emptyReply,
  },
  "DELETE /v1/work-management/milestones/:id": { access, reply: emptyReply },
  "GET /v1/work-management/templates": { access, reply: reply<{ templates: WorkTemplate[] }>() },
  "POST /v1/work-management/projects/:projectId/templates/:key/instantiate": {
    access,
    reply: reply<{ items: WorkItem[] }>(),
  },
} satisfies Contract;
