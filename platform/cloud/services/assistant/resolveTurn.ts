/** Turns a request into a turn: loads the account's settings, checks its project, and fills in the defaults. */
import { randomUUID } from "node:crypto";
import type { ServiceContext } from "../../context.ts";
import { createPreferences } from "../preferences.ts";
import { createProjects } from "../projects.ts";
import type { ContextLayer, Turn, TurnRequest } from "./types.ts";

/** Private and incognito turns read no memory. */
const MEMORY_LAYERS: readonly ContextLayer[] = ["memory", "history"];

export function createTurnResolver({ use }: ServiceContext) {
  const [projects, preferences] = [use(createProjects), use(createPreferences)];

  /** Whatever wins over a request's own choice belongs here: every later step reads the turn alone. */
  return function resolveTurn(request: TurnRequest): Turn {
    const { accountId, projectId, privacyMode = "smart", mode = "single", layers = [] } = request;
    const project = projectId ? projects.admit(accountId, projectId, "read") : undefined;
    return {
      ...request,
      id: randomUUID(),
      mode,
      privacyMode,
      layers: privacyMode === "smart" ? layers : layers.filter((layer) => !MEMORY_LAYERS.includes(layer)),
      preferences: preferences.get(accountId),
      project,
      teamId: request.teamId ?? project?.team_id ?? undefined,
    };
  };
}
