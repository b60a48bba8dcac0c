/** The requests around what memory learns by itself. Those that ask a model lend the user's own keys first. */
import type { ImportReading, memoryApi } from "#common/api/memory.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { withOwnKeys } from "../../../lib/vault/ownKeys.ts";

const call = clientFor<typeof memoryApi & typeof preferencesApi>();
const callWithKeys = withOwnKeys(call);

export const loadLearning = () => call("GET /v1/tesk/memory/learning");
/** With the prices of all vendors that the user has a key for. */
export const loadLearningWithKeys = () => callWithKeys("GET /v1/tesk/memory/learning");
export const setLearning = (enabled: boolean) =>
  call("PATCH /v1/prefs", { body: { remember_from_chats: enabled } });

export const startReading = ({ tool, vendor, team }: Pick<ImportReading, "tool" | "vendor" | "team">) =>
  callWithKeys("POST /v1/tesk/memory/learning/imports", { body: { tool, vendor, team_id: team?.id } });
export const endReading = (state: "paused" | "stopped") =>
  call("PATCH /v1/tesk/memory/learning/imports", { body: { state } });
