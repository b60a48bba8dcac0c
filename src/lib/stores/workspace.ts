/** The team that the user has chosen in the sidebar's switcher, or "personal". The choice stays in this browser. */
import { create } from "zustand";
import { localStore } from "#ui/helpers/storage.ts";

const KEY = "dw_active_workspace";

export const workspaceStore = create<{ chosenId: string | null }>(() => ({ chosenId: localStore.get(KEY) }));

export function chooseWorkspace(id: string): void {
  localStore.set(KEY, id);
  workspaceStore.setState({ chosenId: id });
}
