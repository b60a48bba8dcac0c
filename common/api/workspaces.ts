/** The teams of an account, as the sidebar's switcher lists them. */
import { type Contract, reply } from "./contract.ts";

export interface Workspace {
  id: string;
  name: string;
  /** What it spends is for its members, not for its guests. */
  is_guest: boolean;
}

export const workspacesApi = {
  "GET /v1/workspaces": { access: "account", reply: reply<{ workspaces: Workspace[] }>() },
} satisfies Contract;
