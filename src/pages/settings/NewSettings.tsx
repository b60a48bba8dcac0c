/** The one Settings page: its groups as navigation, the chosen group's sections as tabs. */

import { Navigate, NavLink, useLocation } from "react-router";
import { SETTINGS_GROUP_SECTIONS, SETTINGS_GROUPS, settingsAddress } from "../../lib/navigation/homes.ts";
import { findRedirect } from "./frame/findRedirect.ts";
import { SectionTabs } from "./frame/SectionTabs.tsx";
import { type Section, toSection } from "./frame/settingsSections.tsx";

/**
 * Draws the settings navigation and the sections of the group that the path names. This map is
 * built once from the same group list as the links, so a group added there gets both its link and
 * its tabs. Old or incomplete addresses are left to `findRedirect` before anything is drawn.
 */
export const GROUP_SECTIONS: ReadonlyMap<string, readonly Section[]> = new Map(
  SETTINGS_GROUPS.map(({ id }) => [id, SETTINGS_GROUP_SECTIONS[id].map(toSection)]),
);

export default function NewSettings() {
  const { pathname, search } = useLocation();
  // Splitting "/app/settings/privacy" gives "", "app", "settings", "privacy", so index 3 is the
  // group. A shorter path gives the empty string.
  const group = pathname.split("/")[3] ?? "";
  const redirect = findRedirect(group, new URLSearchParams(search));
  // `replace` keeps the redirecting address out of the history, where the Back button would meet
  // it and be sent forward again.
  if (redirect) return <Navigate to={redirect} replace />;
  // An unknown group that isn't redirected gets this general title and an empty list of sections.
  const title = SETTINGS_GROUPS.find(({ id }) => id === group)?.label ?? "Settings";
  return (
    <div className="page settings-frame">
      <nav className="settings-nav" aria-label="Settings">
        <h2 className="heading">Settings</h2>
        <div className="settings-nav__links">
          {SETTINGS_GROUPS.map(({ id, label }) => (
            <NavLink key={id} to={settingsAddress(id)}>
              {label}
            </NavLink>
          ))}
        </div>
      </nav>
      <div>
        <header className="page-head">
          <h1 className="title">{title}</h1>
        </header>
        <SectionTabs title={title} sections={GROUP_SECTIONS.get(group) ?? []} parameter="section" />
      </div>
    </div>
  );
}
