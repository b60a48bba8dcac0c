/** The teams of an account, for the sidebar's switcher. */
import { workspacesApi } from "#common/api/workspaces.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccountPeople } from "../../../services/people.ts";

/**
 * The account's role in a team is reduced to one flag: "guest" gives true, any other role false,
 * and the role itself isn't sent.
 */
export default defineRoutes(workspacesApi, ({ use }) => {
  const { teams } = use(createAccountPeople);
  return {
    "GET /v1/workspaces": ({ account }) => ({
      workspaces: teams
        .list(account.id)
        .map(({ id, name, role }) => ({ id, name, is_guest: role === "guest" })),
    }),
  };
});
