/** The ways in which tasks get into a project: request forms, workflows and connections to issue trackers. */
import { z } from "zod";
import { MAX_FORM_FIELDS, MAX_TITLE_LENGTH, MAX_WORKFLOW_STEPS } from "../../work.ts";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { jsonObject, requiredText } from "../schemas.ts";
import type { WorkItem } from "./tasks.ts";

/**
 * A key has 1 to 40 characters and starts with a small letter: "team_2" passes, "2nd" and "Team"
 * do not.
 */
const intakeField = z.object({
  key: z.string().regex(/^[a-z][a-z0-9_]{0,39}$/),
  type: z.enum(["text", "textarea", "select"]),
  label: requiredText(80),
  required: z.boolean(),
  options: z.array(requiredText(MAX_TITLE_LENGTH)).max(100).optional(),
});
export type IntakeField = z.output<typeof intakeField>;

/**
 * The description is trimmed before its length is checked, so blanks around 1,000 characters do no
 * harm. `fields` has no lower bound: a form may ask nothing at all.
 */
const newForm = z.object({
  title: requiredText(120),
  description: z.string().trim().max(1_000).optional(),
  fields: z.array(intakeField).max(MAX_FORM_FIELDS),
});
export type NewForm = z.output<typeof newForm>;

export interface IntakeForm extends NewForm {
  readonly id: string;
  readonly revoked_at?: string | null;
}

/**
 * Comes from creating a form and from `rotate`. The list of forms carries neither token nor link,
 * so a page that wants to show them takes them from this reply.
 */
export interface IssuedLink {
  readonly form: IntakeForm;
  readonly token: string;
  /** On the web app's public origin, which a page in the desktop's frame cannot know. */
  readonly link: string;
}

/**
 * `depends_on` cannot be left out: a step that waits for no other sends an empty list.
 */
const workflowStep = z.object({
  id: requiredText(40),
  title: requiredText(MAX_TITLE_LENGTH),
  kind: z.enum(["task", "review", "approval"]),
  assignee_kind: z.enum(["unassigned", "human", "agent"]),
  depends_on: z.array(z.string().max(40)).max(MAX_WORKFLOW_STEPS),
});
export type WorkflowStep = z.output<typeof workflowStep>;

/**
 * Unlike a form's fields, the steps may not be empty: `{steps: []}` is refused.
 */
const newWorkflow = z.object({
  name: requiredText(80),
  definition: z.object({ steps: z.array(workflowStep).min(1).max(MAX_WORKFLOW_STEPS) }),
});
export type NewWorkflow = z.output<typeof newWorkflow>;

/**
 * Since the id is a version's, `publish` and `instantiate` act on exactly the version that the
 * caller names, not on whichever is newest.
 */
export interface Workflow extends NewWorkflow {
  /** Of this version. */
  readonly id: string;
  readonly version: number;
  readonly status: "draft" | "active" | "replaced";
}

export interface TrackerProvider {
  readonly id: string;
  readonly label: string;
  readonly supported: boolean;
  readonly reason?: string;
}

/**
 * `secret_ref` is a token's name and not the token: "TRACKER_1" passes, "tracker-1" does not.
 * `WorkConnection` extends this type, so the name and all of `config` come back whenever
 * connections are listed; a secret must go into neither. The values of `config` are strings, so a
 * number has to be sent as text.
 */
const newConnection = z.object({
  provider: requiredText(40),
  config: z.record(z.string(), z.string().max(300)),
  secret_ref: z
    .string()
    .regex(/^[A-Z0-9_]{1,30}$/, "The token name may hold capital letters, digits and _ only."),
});
export type NewConnection = z.output<typeof newConnection>;

export interface WorkConnection extends NewConnection {
  readonly id: string;
  readonly last_sync_at?: string | null;
  readonly last_error?: string | null;
}

/**
 * Counts only: a page that wants to show the imported tasks has to load them itself.
 */
export interface ConnectionSyncResult {
  readonly imported: number;
  readonly skipped_existing: number;
}

/**
 * Endpoints take this by shorthand. The two for strangers spell out "public" instead, and a new
 * one of that sort must do the same.
 */
const access = "account";

/**
 * A body without `values` reads as an empty object, so the handler of a sent form need not tell
 * the two apart.
 */
export const setupApi = {
  "GET /v1/work-management/projects/:projectId/intake-forms": {
    access,
    reply: reply<{ forms: IntakeForm[] }>(),
  },
  "POST /v1/work-management/projects/:projectId/intake-forms": {
    access,
    body: newForm,
    reply: reply<IssuedLink>(),
  },
  "POST /v1/work-management/intake-forms/:id/rotate": { access, reply: reply<IssuedLink>() },
  "DELETE /v1/work-management/intake-forms/:id": { access, reply: emptyReply },

  // For strangers: the header x-intake-token grants access.
  "GET /v1/work-management/intake/:formId": {
    access: "public",
    acceptsOtherSites: true,
    reply: reply<{ form: IntakeForm }>(),
  },
  "POST /v1/work-management/intake/:formId": {
    access: "public",
    acceptsOtherSites: true,
    body: z.object({ values: jsonObject.default({}) }),
    maxBodyBytes: 200_000,
    reply: emptyReply,
  },

  "GET /v1/work-management/projects/:projectId/workflows": {
    access,
    reply: reply<{ workflows: Workflow[] }>(),
  },
  "POST /v1/work-management/projects/:projectId/workflows": {
    access,
    body: newWorkflow,
    reply: reply<{ workflow: Workflow }>(),
  },
  "POST /v1/work-management/workflows/:id/publish": { access, reply: emptyReply },
  "POST /v1/work-management/workflows/:id/instantiate": { access, reply: reply<{ items: WorkItem[] }>() },

  "GET /v1/work-management/connectors/providers": {
    access,
    reply: reply<{ providers: readonly TrackerProvider[] }>(),
  },
  "GET /v1/work-management/projects/:projectId/connections": {
    access,
    reply: reply<{ connections: WorkConnection[] }>(),
  },
  "POST /v1/work-management/projects/:projectId/connections": {
    access,
    body: newConnection,
    reply: reply<{ connection: WorkConnection }>(),
  },
  "DELETE /v1/work-management/connections/:id": { access, reply: emptyReply },
  "POST /v1/work-management/connections/:id/sync": {
    access,
    isIdempotent: true,
    reply: reply<ConnectionSyncResult>(),
  },
} satisfies Contract;
