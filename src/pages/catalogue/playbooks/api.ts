/** The requests of the playbook pages. */
import type { InputOf } from "#common/api/contract.ts";
import type { personasApi } from "#common/api/personas.ts";
import type { PlaybookStep, rulesApi } from "#common/api/rules.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { invalidateCachedQuery } from "../../../lib/requestCache.ts";

/**
 * Joins three contracts, because a playbook's steps draw on rules, personas and preferences.
 */
const call = clientFor<typeof rulesApi & typeof personasApi & typeof preferencesApi>();

export type StepKind = PlaybookStep["kind"];
/**
 * `savePlaybook` clears the cache under this key, so whoever caches the list has to use it too.
 */
export const PLAYBOOKS_KEY = "playbooks";

export const listPlaybooks = async () => (await call("GET /playbooks")).playbooks;
export const loadPlaybook = (id: string) => call("GET /v1/playbooks/:id", { params: { id } });
export const deletePlaybook = (id: string) => call("DELETE /playbooks/:id", { params: { id } });
export const listSkills = async () => (await call("GET /v1/skills")).skills;

/** Answers the playbook's id. */
export async function savePlaybook(
  id: string | undefined,
  body: InputOf<(typeof rulesApi)["PUT /v1/playbooks/:id"], "body">,
): Promise<string> {
  // An existing playbook gets the body as it is, with absent fields left absent.
  if (id) await call("PUT /v1/playbooks/:id", { params: { id }, body });
  // A new playbook needs a name and steps, so absent ones become an empty name and an empty list.
  const { name = "", description, steps = [] } = body;
  const savedId = id ?? (await call("POST /v1/playbooks", { body: { name, description, steps } })).id;
  // Comes after the awaited request, so that a list fetched next can include the change. A failed
  // request throws before this line and leaves the cache alone.
  invalidateCachedQuery(PLAYBOOKS_KEY);
  return savedId;
}

/**
 * Each kind has its own route and reply field, brought here to a common list of ids and names. The
 * `Record` type makes the compiler ask for an entry when a kind is added.
 */
const STEP_SOURCES: Record<StepKind, () => Promise<readonly { id: string; name: string }[]>> = {
  policy: async () => (await call("GET /v1/policies/templates")).templates,
  guideline: async () => (await call("GET /v1/rooms/users/me/guidelines")).guidelines,
  persona: async () => (await call("GET /v1/corvane/personas")).personas,
  // Leaves out the built-in playbooks, so they are not offered as steps.
  playbook: async () => (await listPlaybooks()).filter(({ builtin }) => !builtin),
};
/**
 * The table holds functions, so a request goes out for the chosen kind alone.
 */
export const loadStepSources = (kind: StepKind) => STEP_SOURCES[kind]();

/**
 * The text sits in a different field for each kind: `content`, `system_prompt` or `source_yaml`.
 */
const STEP_TEXTS: Record<StepKind, (id: string) => Promise<string>> = {
  policy: async (id) => (await call("GET /v1/policies/templates/:id", { params: { id } })).content,
  guideline: async (id) => (await call("GET /v1/rooms/users/me/guidelines/:id", { params: { id } })).content,
  persona: async (id) => (await call("GET /v1/corvane/personas/:id", { params: { id } })).system_prompt,
  playbook: async (id) => (await loadPlaybook(id)).source_yaml,
};
/**
 * Rejects when the request fails; the preview turns that into an empty text.
 */
export const loadStepText = ({ kind, ref_id }: PlaybookStep) => STEP_TEXTS[kind](ref_id);
