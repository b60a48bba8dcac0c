/** Lists the user's teams beside "Personal". The choice is a label in this browser: no request is scoped by it. */
import { ChevronDown } from "lucide-react";
import { useState } from "react";
import { localStore } from "#ui/helpers/storage.ts";
import { Mark, MenuItem, SvgIcon, useLoad } from "#ui/index.ts";
import { listWorkspaces } from "./api.ts";
import { SidebarMenu } from "./SidebarMenu.tsx";

const KEY = "dw_active_workspace";
const PERSONAL = { id: "personal", name: "Personal" };

export function WorkspaceSwitcher({ onNavigate }: { onNavigate(): void }) {
  const { data: teams = [] } = useLoad(listWorkspaces);
  const [chosenId, setChosenId] = useState(() => localStore.get(KEY));
  if (teams.length === 0) return null;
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
                localStore.set(KEY, id);
                setChosenId(id);
                close();
              }}
            />
          ))}
          <hr />
          <MenuItem title="+ Create workspace" onPick={() => goTo("/app/team")} />
          <MenuItem title="Manage team" onPick={() => goTo("/app/team")} />
        </>
      )}
    </SidebarMenu>
  );
}
