/** Lists the user's teams beside "Personal". The choice decides which team the team page opens; no request is scoped by it. */
import { ChevronDown } from "lucide-react";
import { Mark, MenuItem, SvgIcon, useLoad } from "#ui/index.ts";
import { chooseWorkspace, workspaceStore } from "../../lib/stores/workspace.ts";
import { listWorkspaces } from "./api.ts";
import { SidebarMenu } from "./SidebarMenu.tsx";

/**
 * Has the shape of a team, so that it can stand first in the menu and serve as the fallback for
 * `current`.
 */
const PERSONAL = { id: "personal", name: "Personal" };

export function WorkspaceSwitcher({ onNavigate }: { onNavigate(): void }) {
  const { chosenId, revision } = workspaceStore();
  // Until the teams are there the list is empty, and so the switcher is absent, as it is for a
  // user without teams. `revision` comes from the store, which ties this load to it.
  const { data: teams = [] } = useLoad(listWorkspaces, { revision });
  if (teams.length === 0) return null;
  // A chosen id that matches no team, such as one the user has left, shows as Personal. Picking
  // Personal stores "personal", which takes the same way.
  const current = teams.find(({ id }) => id === chosenId) ?? PERSONAL;
  return (
    <SidebarMenu
      label="Workspaces"
      triggerLabel={`Switch workspace: ${current.name}`}
      triggerClass="sidebar__switch"
      onNavigate={onNavigate}
      face={
        <>
          <Mark of={current.name} />
          <span>{current.name}</span>
          <SvgIcon of={ChevronDown} small />
        </>
      }
    >
      {({ close, goTo }) => (
        <>
          {[PERSONAL, ...teams].map(({ id, name }) => (
            <MenuItem
              key={id}
              title={name}
              checked={id === current.id}
              onPick={() => {
                // Only the store changes; the page stays, and `onNavigate` is not called.
                chooseWorkspace(id);
                close();
              }}
            />
          ))}
          <hr />
          <MenuItem title="+ Create workspace" onPick={() => goTo("/app/team?new")} />
          <MenuItem title="Manage team" onPick={() => goTo("/app/team")} />
        </>
      )}
    </SidebarMenu>
  );
}
