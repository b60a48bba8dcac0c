/** The team that the user has chosen in the sidebar's switcher, or "personal". The choice stays in this browser. */
import { create } from "zustand";
import { localStore } from "#ui/helpers/storage.ts";

const KEY = "dw_active_workspace";

interface WorkspaceState {
  readonly chosenId: string | null;
  /** Grows whenever the user's teams have changed, so that lists of them load again. */
  readonly revision: number;
}

export const workspaceStore = create<WorkspaceState>(() => ({ chosenId: localStore.get(KEY), revision: 0 }));

export const reportTeamChange = () => workspaceStore.setState(({ revision }) => ({ revision: revision + 1 }));

export function chooseWorkspace(id: string): void {
  localStore.set(KEY, id);
  workspaceStore.setState({ chosenId: id });
}
