/** The active project and the menu that changes it. Without one, the personal context holds. */
import { ArrowRight, ChevronDown } from "lucide-react";
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { Mark, Menu, MenuItem, Popover, PopoverHead, StatusDot, SvgIcon, useAction } from "#ui/index.ts";
import { countPinned, describeListEnd, type ProjectState, readersOf } from "../app/projects.ts";
import { projectsBridge } from "../lib/bridge/index.ts";

/**
 * Shows the active project in the top bar and lets the user switch to another one or back to the
 * personal context. The project list belongs to the parent: a pick calls the bridge, then awaits
 * the parent's reload, and the new choice arrives through the props. Only the open flag and the
 * state of the running action are held here. While a switch runs, the items are disabled.
 */
interface ProjectSwitcherInput {
  projectState: ProjectState;
  onChanged(): Promise<void>;
  onManage(): void;
}

export function DesktopProjectSwitcher({ projectState, onChanged, onManage }: ProjectSwitcherInput) {
  const [open, setOpen] = useState(false);
  const { busy, error, run } = useAction();
  const { projects, stale } = projectState;
  // Undefined when no project carries the flag; the trigger then reads "Personal" and that item is
  // the checked one.
  const active = projects.find((project) => project.active);
  const listEnd = describeListEnd(projects);

  // Common path of all picks. The steps are awaited in order, so a rejected request neither
  // reloads the list nor closes the popover, and the error appears below the menu.
  const choose = (request: () => Promise<unknown> | undefined) =>
    void run(async () => {
      // Picking "Personal" with no active project yields undefined here. Awaiting that is
      // harmless: the reload and the closing still follow.
      await request();
      await onChanged();
      setOpen(false);
    });

  return (
    <div className="project-switcher">
      <Popover
        open={open}
        onOpenChange={setOpen}
        label="Choose a project"
        className="project-menu"
        trigger={
          <button type="button" className="top-bar__workspace">
            <StatusDot />
            <span className="named">{active?.title ?? "Personal"}</span>
            <SvgIcon of={ChevronDown} small />
          </button>
        }
      >
        <PopoverHead title="Choose a project" />
        <Menu label="Projects">
          <MenuItem
            start={<Mark of="Personal" />}
            title="Personal"
            note="All unscoped memory"
            checked={!active}
            end={!active && "Active"}
            disabled={busy}
            onPick={() => choose(() => active && projectsBridge.deactivate(active.id))}
          />
          {projects.map((project) => (
            <MenuItem
              key={project.id}
              start={<Mark of={project.title} />}
              title={project.title}
              note={readersOf(project) ?? pluralize(countPinned(project), "pinned memory", "pinned memories")}
              checked={project.active}
              end={project.active && "Active"}
              disabled={busy || stale}
              onPick={() => choose(() => projectsBridge.activate(project.id))}
            />
          ))}
        </Menu>
        {listEnd && <p className="project-menu__line note">{listEnd}</p>}
        {stale && <p className="project-menu__line note">Offline cache · switching is paused</p>}
        {error && (
          <p className="project-menu__line field__error" role="alert">
            {error}
          </p>
        )}
        <button
          type="button"
          className="project-menu__manage"
          onClick={() => {
            // Closes first, so that the menu does not stay open over the page that the parent
            // navigates to.
            setOpen(false);
            onManage();
          }}
        >
          Manage projects <SvgIcon of={ArrowRight} small />
        </button>
      </Popover>
    </div>
  );
}
