/** Projects that give a conversation its instructions and memory, whatever the vendor. */
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { project, projectPreviewItem } from "./shapes.ts";

/**
 * Of the fields in `update` only `id` is required: a field that is left out is not among the
 * changes, while an empty `systemPrompt` is a given value and fits, since its lower bound is 0. An
 * empty title does not fit. The prompt's limit of 32,000 is the same in `create`, `update` and the
 * listed project, so a prompt that was accepted can also be listed. Changes report `synced` apart
 * from their own outcome. In `preview`, each item's `included` tells whether it would go along, so
 * the list can hold items that would not.
 */
export const projects = {
  summary: "Projects that give a conversation its instructions and memory, whatever the vendor.",
  methods: {
    list: {
      summary: "The account's projects, or their offline copy.",
      params: null,
      result: object({
        projects: array(project, { maxLength: 100 }),
        source: literal("cloud", "cache"),
        stale: boolean(),
        cachedAt: optional(text(0, 64)),
      }),
    },
    create: {
      summary: "Creates a project.",
      params: object({
        title: text(1, 200),
        systemPrompt: optional(text(0, 32_000)),
        memoryScopeIds: optional(array(text(1, 256))),
        preferredVendors: optional(array(text(1, 64))),
      }),
      result: object({ id: text(1, 64), synced: boolean() }),
    },
    update: {
      summary: "Changes the given fields of a project.",
      params: object({
        id: text(1, 64),
        title: optional(text(1, 200)),
        systemPrompt: optional(text(0, 32_000)),
        memoryScopeIds: optional(array(text(1, 256))),
        preferredVendors: optional(array(text(1, 64))),
      }),
      result: object({ updated: boolean(), synced: boolean() }),
    },
    activate: {
      summary: "Makes one project the active one on every signed-in client.",
      params: object({ id: text(1, 64) }),
      result: object({ activeProjectId: text(1, 64), synced: boolean() }),
    },
    deactivate: {
      summary: "Returns to the personal context.",
      params: object({ id: text(1, 64) }),
      result: object({ deactivated: boolean(), synced: boolean() }),
    },
    remove: {
      summary: "Deletes a project for good.",
      params: object({ id: text(1, 64) }),
      result: object({ deleted: boolean(), synced: boolean() }),
    },
    preview: {
      summary: "What the project would add to a conversation, before it does.",
      params: object({ id: text(1, 64), candidateLimit: optional(number()) }),
      result: object({
        project,
        items: array(projectPreviewItem, { maxLength: 200 }),
        tokenEstimate: number(),
        source: literal("cloud", "cache"),
        stale: boolean(),
        truncated: boolean(),
      }),
    },
  },
};
