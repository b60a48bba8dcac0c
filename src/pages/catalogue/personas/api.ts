/** The requests of the profiles page. */
import type { PersonaFields, personasApi } from "#common/api/personas.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

/**
 * The route text passed to `call` selects the types of its parameters, body and reply from
 * `personasApi`.
 */
const call = clientFor<typeof personasApi>();

export const listPersonas = () => call("GET /v1/corvane/personas");
export const addPersona = (body: PersonaFields) => call("POST /v1/corvane/personas", { body });
/**
 * Takes the changed fields together with `base`, the shape that the form dialog hands to `onSave`.
 */
export const updatePersona = (id: string, body: Partial<PersonaFields> & { base: Record<string, unknown> }) =>
  call("PATCH /v1/corvane/personas/:id", { params: { id }, body });
export const deletePersona = (id: string) => call("DELETE /v1/corvane/personas/:id", { params: { id } });
export const activatePersona = (id: string) =>
  call("POST /v1/corvane/personas/:id/activate", { params: { id } });
/**
 * `ref` is the id of a design from the avatar table, hence the fixed kind `bundled`.
 */
export const setAvatar = (id: string, ref: string) =>
  call("PUT /v1/corvane/personas/:id/avatar", { params: { id }, body: { kind: "bundled", ref } });
