/** The top bar: the active project, what the canvas shows, the way to the palette, the account. */
import { Search } from "lucide-react";
import { useEffect } from "react";
import { announce, KeyCap, SvgIcon } from "#ui/index.ts";
import type { ProjectState } from "../app/projects.ts";
import type { HashRoute } from "../app/routes.ts";
import { type SettingsSection, sectionLabel } from "../settings/sections.ts";
import { DesktopAccountMenu } from "./DesktopAccountMenu.tsx";
import { DesktopProjectSwitcher } from "./DesktopProjectSwitcher.tsx";
import { NAV_ITEMS } from "./LeftRail.tsx";

/**
 * Lays out the top bar: project switcher, title, palette button and account menu. It holds no
 * state of its own and passes the parent's callbacks on to the two menus. The title is derived
 * from the route or from the open settings section, and a change of it may be announced to screen
 * readers.
 */
const OTHER_TITLES: Partial<Record<HashRoute, string>> = {
  library: "Library",
  routines: "Routines",
  projects: "Projects",
  work: "Work",
};

/**
 * The rail's label wins, then the table above, then "Memory". So "chat" gives "Chat", "routines"
 * gives "Routines", and "history", which is in neither, gives "Memory".
 */
const titleOf = (route: HashRoute) =>
  NAV_ITEMS.find(({ id }) => id === route)?.label ?? OTHER_TITLES[route] ?? "Memory";

interface TopBarInput {
  route: HashRoute;
  settingsSection: SettingsSection | null;
  onOpenCommandPalette(): void;
  projectState: ProjectState;
  onProjectsChanged(): Promise<void>;
  onAccountChanged(): void;
  onNavigate(route: HashRoute): void;
}

export function TopBar({
  route,
  settingsSection,
  onOpenCommandPalette,
  projectState,
  onProjectsChanged,
  onAccountChanged,
  onNavigate,
}: TopBarInput) {
  // Open settings outrank the route beneath them, and closing them brings the route's title back.
  const title = settingsSection ? sectionLabel(settingsSection) : titleOf(route);
  // Whoever opens a place from a list of places stays there, where nothing else tells that it has changed.
  useEffect(() => {
    // Effects run after the DOM is updated, so the focused button can already carry the mark of
    // the current page. With the focus elsewhere, nothing is announced.
    if (document.activeElement?.matches('nav [aria-current="page"]')) announce(`${title} is open`);
  }, [title]);
  return (
    <header className="top-bar">
      <DesktopProjectSwitcher
        projectState={projectState}
        onChanged={onProjectsChanged}
        onManage={() => onNavigate("projects")}
      />
      {settingsSection ? (
        <strong className="top-bar__title">{title}</strong>
      ) : (
        <h1 className="top-bar__title">{title}</h1>
      )}
      <button
        type="button"
        className="top-bar__search"
        aria-label="Search Corvane or run command"
        title="Search Corvane or run command (Ctrl K)"
        onClick={onOpenCommandPalette}
      >
        <SvgIcon of={Search} small />
        <span>Search Corvane…</span>
        <KeyCap drawn="Ctrl K" />
      </button>
      <DesktopAccountMenu onAccountChanged={onAccountChanged} />
    </header>
  );
}
