/** Projects as the daemon keeps them, and what one would add to a conversation. */
import type { Provider } from "../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "./driftwellIpcClient.ts";
import { readReply } from "./readReply.ts";

const UNTITLED = { title: "Untitled project" };

export function createProjectWorkspaceProvider(
  // A change waits for the account. Whoever is told too early that it failed makes it twice.
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 15_000 }),
): Provider<"projects"> {
  return {
    list: async () =>
      readReply("projects.list", await client.request("LIST_PROJECTS"), {
        projects: UNTITLED,
        source: "cloud",
      }),
    create: async (fields) => readReply("projects.create", await client.request("CREATE_PROJECT", fields)),
    update: async (changes) => readReply("projects.update", await client.request("UPDATE_PROJECT", changes)),
    activate: async (project) =>
      readReply("projects.activate", await client.request("ACTIVATE_PROJECT", project)),
    deactivate: async (project) =>
      readReply("projects.deactivate", await client.request("DEACTIVATE_PROJECT", project)),
    remove: async (project) => readReply("projects.remove", await client.request("DELETE_PROJECT", project)),
    preview: async (project) =>
      readReply("projects.preview", await client.request("PREVIEW_PROJECT_CONTEXT", project), {
        project: UNTITLED,
        items: { title: "Untitled conversation", tool: "unknown" },
        source: "cloud",
      }),
  };
}
