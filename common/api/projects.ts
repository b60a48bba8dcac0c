/** Projects: an account's own and those of its teams. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { requiredText, saveBase } from "./schemas.ts";

export interface Project {
  readonly id: string;
  /** Null for an account's own project. */
  readonly team_id: string | null;
  readonly title: string;
  readonly memory_scope_id: string;
  readonly system_prompt: string;
  readonly memory_scope_ids: readonly string[];
  readonly preferred_vendors: readonly string[];
  readonly created_at: string;
  readonly updated_at: string;
}

const projectFields = z
  .object({
    title: requiredText(200),
    system_prompt: z.string().max(32_000),
    memory_scope_ids: z.array(z.string().max(256)).max(100),
    preferred_vendors: z.array(z.string().max(64)).max(20),
  })
  .partial();
export type ProjectFields = z.output<typeof projectFields>;

export const projectsApi = {
  "GET /v1/projects": {
    access: "account",
    reply: reply<{
      /** Who only views a team's projects may not write in them, and its administrators alone delete them. */
      projects: (Project & {
        is_active: boolean;
        may_write: boolean;
        may_delete: boolean;
        /** Left out for the account's own. Two teams can have projects of one name. */
        team_name?: string | undefined;
      })[];
    }>(),
  },
  "POST /v1/projects": {
    access: "account",
    body: projectFields.required({ title: true }),
    reply: reply<{ project: Project }>(),
  },
  "PATCH /v1/projects/:id": {
    access: "account",
    body: projectFields.extend({ base: saveBase }),
    reply: emptyReply,
  },
  "DELETE /v1/projects/:id": { access: "account", reply: emptyReply },
  "POST /v1/projects/:id/activate": { access: "account", isIdempotent: true, reply: emptyReply },
  "POST /v1/projects/deactivate": { access: "account", isIdempotent: true, reply: emptyReply },
} satisfies Contract;
