/** Shows the project that is being worked in, and switches it. */
import { ChevronDown, Folder, Plus } from "lucide-react";
import { MenuItem, SvgIcon } from "#ui/index.ts";
import { projectsStore, readersOf } from "../../lib/stores/projects.ts";
import { SidebarMenu } from "./SidebarMenu.tsx";

export function ProjectSwitcher({ onNavigate }: { onNavigate(): void }) {
  const { projects, activeProject, activate } = projectsStore();
  // Stands in both the button's face and its accessible name, so the two agree. With no active
  // project both fall back to "Projects".
  const activeTitle = activeProject?.title ?? "Projects";
  return (
    <SidebarMenu
      label="Projects"
      triggerLabel={`Switch project: ${activeTitle}`}
      triggerClass="sidebar__switch"
      onNavigate={onNavigate}
      face={
        <>
          <SvgIcon of={Folder} small />
          <span className="named">{activeTitle}</span>
          <SvgIcon of={ChevronDown} small />
        </>
      }
    >
      {({ close, goTo }) => (
        <>
          {projects.map((project) => (
            <MenuItem
              key={project.id}
              title={project.title}
              note={readersOf(project)}
              checked={project.id === activeProject?.id}
              end={project.id === activeProject?.id && "Active"}
              onPick={() => {
                // The switch is not awaited: the menu closes at once, and the tick moves when the
                // store has a new `activeProject`. This uses `close` and not `goTo`, so the page
                // stays and `onNavigate` is not called; a phone's drawer therefore remains open
                // after a switch, while the two entries below the line lead to a page and close
                // it.
                void activate(project.id);
                close();
              }}
            />
          ))}
          {projects.length > 0 && <hr />}
          <MenuItem title="Manage projects" onPick={() => goTo("/app/projects")} />
          <MenuItem
            title="New project"
            end={<SvgIcon of={Plus} small />}
            onPick={() => goTo("/app/projects?create=1")}
          />
        </>
      )}
    </SidebarMenu>
  );
}
