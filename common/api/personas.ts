/** The identities in which the assistant answers; the pages call them profiles. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { requiredText, saveBase } from "./schemas.ts";

/**
 * Creating a persona and reading one answer this shape whole, and both lists are made of it. A
 * PATCH or an avatar change has an empty reply, so the page reads again for the stored state.
 */
export interface Persona {
  readonly id: string;
  readonly name: string;
  readonly description: string | null;
  readonly emoji: string | null;
  /**
   * The avatar PUT takes this one literal too, so a further kind has to be added in both places.
   */
  readonly avatar_kind: "bundled";
  readonly avatar_ref: string | null;
  readonly is_system: boolean;
  readonly is_default: boolean;
  /** What the model is told while the persona is active. */
  readonly system_prompt: string;
  readonly profile_json: { readonly sample_greeting?: string };
}

/**
 * Trimming comes before the length checks: a name of spaces alone is refused, and 64 letters with
 * spaces around them pass. A blank description becomes "", which differs from leaving it out.
 * Unlisted keys, such as `emoji`, are dropped from the parsed body.
 */
const personaFields = z.object({
  name: requiredText(64),
  description: z.string().trim().max(500).optional(),
});
export type PersonaFields = z.output<typeof personaFields>;

export const personasApi = {
  "GET /v1/corvane/personas": {
    access: "account",
    reply: reply<{ personas: Persona[]; active_id: string }>(),
  },
  "GET /personas": { access: "account", reply: reply<Record<"personas" | "items", Persona[]>>() },
  "POST /v1/corvane/personas": { access: "account", body: personaFields, reply: reply<Persona>() },
  "GET /v1/corvane/personas/:id": { access: "account", reply: reply<Persona>() },
  "PATCH /v1/corvane/personas/:id": {
    access: "account",
    body: personaFields.partial().extend({ base: saveBase }),
    reply: emptyReply,
  },
  "DELETE /v1/corvane/personas/:id": { access: "account", reply: emptyReply },
  "PUT /v1/corvane/personas/:id/avatar": {
    access: "account",
    body: z.object({ kind: z.literal("bundled"), ref: requiredText(40) }),
    reply: emptyReply,
  },
  "POST /v1/corvane/personas/:id/activate": {
    access: "account",
    isIdempotent: true,
    reply: reply<{ active_id: string }>(),
  },
} satisfies Contract;
