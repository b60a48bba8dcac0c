/** Projects as the daemon keeps them, and what one would add to a conversation. */

import { asRecord, capList, clampNumber, cutText, textList } from "#common/normalise.ts";
import type { Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "./driftwellIpcClient.ts";

type Project = Result<"projects.preview">["project"];

function projectOf(value: unknown): Project {
  const project = asRecord(value);
  return {
    id: cutText(project.id, 64),
    title: cutText(project.title, 200) || "Untitled project",
    systemPrompt: cutText(project.systemPrompt, 32_000),
    memoryScopeIds: textList(project.memoryScopeIds, 100, 256),
    preferredVendors: textList(project.preferredVendors, 20, 64),
    referenceFileCount: clampNumber(project.referenceFileCount),
    connectorCount: clampNumber(project.connectorCount),
    active: project.active === true,
    ...(project.synced === true && { synced: true }),
    ...(project.updatedAt ? { updatedAt: cutText(project.updatedAt, 64) } : {}),
  };
}

function itemOf(value: unknown): Result<"projects.preview">["items"][number] {
  const item = asRecord(value);
  return {
    id: cutText(item.id, 256),
    title: cutText(item.title, 200) || "Untitled conversation",
    tool: cutText(item.tool, 64) || "unknown",
    timestamp: clampNumber(item.timestamp),
    excerpt: cutText(item.excerpt, 2_000),
    included: item.included === true,
    tokenEstimate: clampNumber(item.tokenEstimate),
  };
}

const sourceOf = (value: unknown) => (value === "cache" ? "cache" : "cloud");

export function createProjectWorkspaceProvider(
  client: IpcClient = createDriftwellIpcClient(),
): Provider<"projects"> {
  return {
    async list() {
      const { projects, source, stale, cachedAt } = await client.request("LIST_PROJECTS");
      return {
        projects: capList(projects, 100, projectOf),
        source: sourceOf(source),
        stale: stale === true,
        ...(cachedAt ? { cachedAt: cutText(cachedAt, 64) } : {}),
      };
    },
    async create(fields) {
      const { id, synced } = await client.request("CREATE_PROJECT", fields);
      return { id: cutText(id, 64), synced: synced === true };
    },
    async update(changes) {
      const { updated, synced } = await client.request("UPDATE_PROJECT", changes);
      return { updated: updated === true, synced: synced === true };
    },
    async activate(project) {
      const { activeProjectId, synced } = await client.request("ACTIVATE_PROJECT", project);
      return { activeProjectId: cutText(activeProjectId, 64), synced: synced === true };
    },
    async deactivate(project) {
      const { deactivated, synced } = await client.request("DEACTIVATE_PROJECT", project);
      return { deactivated: deactivated === true, synced: synced === true };
    },
    async remove(project) {
      const { deleted, synced } = await client.request("DELETE_PROJECT", project);
      return { deleted: deleted === true, synced: synced === true };
    },
    async preview(project) {
      const reply = await client.request("PREVIEW_PROJECT_CONTEXT", project);
      return {
        project: projectOf(reply.project),
        items: capList(reply.items, 200, itemOf),
        tokenEstimate: clampNumber(reply.tokenEstimate),
        source: sourceOf(reply.source),
        stale: reply.stale === true,
        truncated: reply.truncated === true,
      };
    },
  };
}
