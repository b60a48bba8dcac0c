/** The identities in which the assistant answers. The built-in one is always there. */

import { personasApi } from "../../../../../common/api/personas.ts";
import { notFound } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createRecords } from "../../../services/records.ts";

const BUILT_IN = {
  id: "corvane-default",
  name: "Corvane",
  description: "Clear, careful answers.",
  profile_json: { sample_greeting: "What are you working on?" },
  is_default: true,
  is_system: true,
};

export default defineRoutes(personasApi, ({ use }) => {
  const records = use(createRecords);
  // The built-in one comes first, so the list is never empty, and a search by id meets it before a
  // stored one with the same id.
  const listPersonas = (accountId: string) => [
    BUILT_IN,
    ...records.list<{ id: string }>(accountId, "persona"),
  ];
  return {
    "GET /v1/corvane/personas": ({ account }) => {
      const personas = listPersonas(account.id);
      const chosen = records.find(account.id, "active-persona")?.id;
      // Without a choice, or with one whose persona is gone from the list, the built-in counts:
      // active_id is then "corvane-default".
      return { personas, active_id: (personas.find(({ id }) => id === chosen) ?? BUILT_IN).id };
    },
    "POST /v1/corvane/personas/:id/activate": ({ account, params }) => {
      // The id must be in this account's list before it is stored, so an unknown one changes
      // nothing.
      if (!listPersonas(account.id).some(({ id }) => id === params.id)) throw notFound();
      records.put(account.id, "active-persona", { id: params.id });
      return { active_id: params.id };
    },
  };
});
