/** Turns a request into a turn: loads the account's settings, checks its project, and fills in the defaults. */
import { randomUUID } from "node:crypto";
import type { ServiceContext } from "../../context.ts";
import { createBudgets } from "../budgets/budgets.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createPersonas } from "../personas.ts";
import { createPreferences } from "../preferences.ts";
import { createProjects } from "../projects.ts";
import { createAudience } from "./audience.ts";
import { createTeamRules } from "./teamRules.ts";
import { MEMORY_LAYERS, type Turn, type TurnRequest } from "./types.ts";

export function createTurnResolver({ use }: ServiceContext) {
  const [projects, preferences] = [use(createProjects), use(createPreferences)];

  const [personas, budgets, conversations] = [
    use(createPersonas),
    use(createBudgets),
    use(createConversations),
  ];

  // The persona that the request names wins. The active one steps in only with the "profile"
  // layer, also where the named one isn't found. A default persona counts as none, even if it was
  // named.
  function choosePersona({ accountId, personaId, layers }: TurnRequest) {
    const named = personaId ? personas.find(accountId, personaId) : undefined;
    const persona = named ?? (layers?.includes("profile") ? personas.getActive(accountId) : undefined);
    return persona?.is_default ? undefined : persona;
  }
  const [applyTeamRules, chooseAudience] = [use(createTeamRules), use(createAudience)];

  /** Whatever wins over a request's own choice belongs here: every later step reads the turn alone. */
  return function resolveTurn(request: TurnRequest): Turn {
    const { accountId, conversationId, projectId } = request;
    // A request without a privacy mode counts as "smart" and so keeps all its layers below.
    const { privacyMode = "smart", mode = "single", layers = [] } = request;
    const project = projectId ? projects.admit(accountId, projectId, "read") : undefined;
    const persona = choosePersona(request);
    const stored = preferences.get(accountId);
    // The lists add up: a request can block further vendors, but can't lift what the other two
    // block.
    const blockedVendors = [
      ...(request.routing?.blockedVendors ?? []),
      ...(stored.blocked_vendors ?? []),
      ...budgets.listSpentVendors(accountId, stored.vendor_daily_usd),
    ];
    // The order decides: the audience's fields replace the request's, and those after them replace
    // both, even with undefined, so the id of a persona that wasn't chosen doesn't stay in the
    // turn. The team rules get the turn with its defaults filled in. The request's team goes
    // before the project's, and a conversation id that isn't found leaves `isStored` false.
    return applyTeamRules({
      ...request,
      ...chooseAudience(request),
      persona,
      personaId: persona?.id,
      id: randomUUID(),
      mode,
      privacyMode,
      layers: privacyMode === "smart" ? layers : layers.filter((layer) => !MEMORY_LAYERS.includes(layer)),
      preferences: stored,
      routing: { ...request.routing, blockedVendors },
      project,
      isStored: conversationId !== undefined && conversations.find(accountId, conversationId) !== undefined,
      teamId: request.teamId ?? project?.team_id ?? undefined,
    });
  };
}
