/** The projects in an account's own export: they come along, and so does which conversations belong to them. */
import type { Project, ProjectFields, projectsApi } from "#common/api/projects.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";

const call = clientFor<typeof projectsApi>();

type ExportedProject = Pick<
  Project,
  "id" | "title" | "memory_scope_id" | "memory_scope_ids" | "system_prompt" | "preferred_vendors"
>;

export interface ExportedProjects {
  readonly projects: readonly ExportedProject[];
  /** The exported project of a conversation, by the id that the export gives it. */
  readonly ofConversation: ReadonlyMap<string, string>;
}

/** A team's project stays with the team. */
const isOwnProject = (item: unknown): item is ExportedProject & Record<string, unknown> =>
  isRecord(item) &&
  !item.team_id &&
  [item.id, item.title, item.memory_scope_id, item.system_prompt].every((one) => typeof one === "string") &&
  Array.isArray(item.memory_scope_ids) &&
  Array.isArray(item.preferred_vendors);

export function listProjects(documents: readonly unknown[]): ExportedProjects {
  const exports = documents.map(asRecord).filter(({ account }) => isRecord(account));
  const listIn = (name: string): unknown[] =>
    exports.flatMap(({ [name]: list }) => (Array.isArray(list) ? list : []));
  const projects = listIn("projects").filter(isOwnProject);
  const ofConversation = listIn("conversations").flatMap((item) => {
    const { id, project_id: projectId } = asRecord(item);
    return typeof id === "string" && typeof projectId === "string" ? [[id, projectId] as const] : [];
  });
  return { projects, ofConversation: new Map(ofConversation) };
}

type Attempt = <Reply>(send: () => Promise<Reply>) => Promise<Reply>;

/** Answers the account's project for each exported one, by its id and by that of its memory. */
export async function bringProjects(
  exported: readonly ExportedProject[],
  attempt: Attempt,
): Promise<ReadonlyMap<string, Project>> {
  const brought = new Map<string, Project>();
  if (exported.length === 0) return brought;
  const { projects } = await attempt(() => call("GET /v1/projects"));
  const own = projects.filter(({ team_id }) => team_id === null);
  const created: ExportedProject[] = [];
  for (const one of exported) {
    const { id, title, system_prompt, preferred_vendors, memory_scope_id } = one;
    const known = own.find((project) => project.id === id) ?? own.find((project) => project.title === title);
    const body: Required<Omit<ProjectFields, "memory_scope_ids">> = {
      ...{ title, system_prompt },
      preferred_vendors: [...preferred_vendors],
    };
    // One that the service refuses must not keep the others out.
    const project =
      known ?? (await attempt(() => call("POST /v1/projects", { body })).catch(() => undefined))?.project;
    if (!project) continue;
    if (!known) created.push(one);
    // Every account begins with a project of one title, which has no instructions yet.
    else if (known.id !== id && !known.system_prompt && system_prompt)
      await attempt(() =>
        call("PATCH /v1/projects/:id", {
          params: { id: known.id },
          // Another one of that title, or another page, may have given it some since.
          body: { system_prompt, base: { system_prompt: "" } },
        }),
      ).catch(() => {});
    brought.set(id, project).set(memory_scope_id, project);
  }
  // A project can read the memory of others, which are all there only now.
  for (const { id, memory_scope_ids } of created) {
    const readable = memory_scope_ids.flatMap((scope) => brought.get(scope)?.memory_scope_id ?? []);
    const params = { id: brought.get(id)?.id ?? "" };
    if (readable.length > 0)
      await attempt(() =>
        call("PATCH /v1/projects/:id", { params, body: { memory_scope_ids: readable } }),
      ).catch(() => {});
  }
  if (created.length > 0) void projectsStore.getState().load();
  return brought;
}
