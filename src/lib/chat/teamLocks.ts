/** The chat's preferences that the account's teams have locked on. The browser saves and rewrites, so it must know them. */
import type { teamsApi } from "#common/api/people/teams.ts";
import { clientFor } from "../api/clientFor.ts";
import type { ApiRequestOptions } from "../api/types.ts";
import type { ChatPrefs } from "./preferences.ts";

const call = clientFor<typeof teamsApi>();

export async function loadLockedPrefs(options?: ApiRequestOptions): Promise<Partial<ChatPrefs>> {
  const { locked_fields: locks } = await call("GET /v1/teams/binding-locks", options);
  return {
    ...(locks.save_history && { saveHistory: true }),
    ...(locks.prompt_engineering && { promptEngineering: true }),
    ...(locks.apply_policy && { applyPolicy: true }),
    ...(locks.apply_memory && { applyMemory: true }),
  };
}
