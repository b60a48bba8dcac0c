/** The account's personas, and which of them answers. */
import { personasApi } from "#common/api/personas.ts";
import { defineRoutes } from "../../../routes.ts";
import { createPersonas } from "../../../services/personas.ts";

export default defineRoutes(personasApi, ({ use }) => {
  const personas = use(createPersonas);
  return {
    "GET /v1/corvane/personas": ({ account }) => ({
      personas: personas.list(account.id),
      active_id: personas.getActive(account.id).id,
    }),
    "GET /personas": ({ account }) => {
      const own = personas.list(account.id).filter(({ is_system }) => !is_system);
      return { personas: own, items: own };
    },
    "POST /v1/corvane/personas": ({ account, body }) => personas.add(account.id, body),
    "GET /v1/corvane/personas/:id": ({ account, params }) => personas.get(account.id, params.id),
    "PATCH /v1/corvane/personas/:id": ({ account, params, body }) => {
      personas.update(account.id, params.id, body);
      return {};
    },
    "DELETE /v1/corvane/personas/:id": ({ account, params }) => {
      personas.remove(account.id, params.id);
      return {};
    },
    "PUT /v1/corvane/personas/:id/avatar": ({ account, params, body }) => {
      personas.setAvatar(account.id, personas.get(account.id, params.id), body.ref);
      return {};
    },
    "POST /v1/corvane/personas/:id/activate": ({ account, params }) => {
      const persona = personas.get(account.id, params.id);
      personas.activate(account.id, persona);
      return { active_id: persona.id };
    },
  };
});
