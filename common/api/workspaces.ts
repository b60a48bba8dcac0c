/** The teams of an account, as the sidebar's switcher lists them. */
import { type Contract, reply } from "./contract.ts";

export const workspacesApi = {
  "GET /v1/workspaces": { access: "account", reply: reply<{ workspaces: { id: string; name: string }[] }>() },
} satisfies Contract;
