/** The identities in which the assistant answers. The built-in one is always there. */
import { Hono } from "hono";
import { type CreateFamily, refuse, type SignedIn } from "../family.ts";

/**
 * Lives in the code and not in the records, so it needs no setup for a new account. Its id is also
 * the fallback for active_id.
 */
const BUILT_IN = {
  id: "corvane-default",
  name: "Corvane",
  description: "Clear, careful answers.",
  profile_json: { sample_greeting: "What are you working on?" },
  is_default: true,
  is_system: true,
};

const createPersonaRoutes: CreateFamily = ({ records }) => {
  const signedIn = new Hono<SignedIn>();
  // The built-in persona comes first. Both routes use this list, so what can be activated is
  // exactly what is shown.
  const listOf = (accountId: string) => [BUILT_IN, ...records.list<{ id: string }>(accountId, "persona")];

  signedIn.get("/v1/corvane/personas", (c) => {
    const { id } = c.var.account;
    const personas = listOf(id);
    const chosen = records.find(id, "active-persona")?.id;
    // The stored choice counts only while its persona is still in the list; with no choice, or one
    // that has since gone, the built-in persona is active.
    const active_id = personas.some((persona) => persona.id === chosen) ? chosen : BUILT_IN.id;
    return c.json({ personas, active_id });
  });

  signedIn.post("/v1/corvane/personas/:id/activate", (c) => {
    const active_id = c.req.param("id");
    if (!listOf(c.var.account.id).some(({ id }) => id === active_id))
      throw refuse(404, "not_found", "Not found.");
    records.put(c.var.account.id, "active-persona", { id: active_id });
    return c.json({ active_id });
  });

  return { signedIn };
};
export default createPersonaRoutes;
