/** The canvas: the route's screen, and the settings page over it. The screen stays mounted while it is hidden. */
import type { ReactNode } from "react";
import type { SettingsSection } from "../settings/sections.ts";
import type { AnswerTrace } from "../trace/answerTrace.ts";
import { MemoryWorkspaceShell, type WorkspaceTab } from "./MemoryWorkspaceShell.tsx";
import type { ProjectState } from "./projects.ts";
import { type HashRoute, isSettingsRoute, type SettingsRoute } from "./routes.ts";
import { WorkPane } from "./WorkPane.tsx";
import { FilesWorkspace, PeopleWorkspace, ProjectsWorkspace } from "./workspaces.ts";

/**
 * A null section means that the settings are closed. The pane is then only unhidden, with its
 * component state intact, whereas the settings are mounted anew at each opening.
 */
export function Canvas({
  settingsSection,
  pane,
  settings,
}: {
  settingsSection: SettingsSection | null;
  pane: ReactNode;
  settings: ReactNode;
}) {
  return (
    <main className="canvas">
      <div className="canvas__pane" hidden={settingsSection !== null}>
        {pane}
      </div>
      {settingsSection !== null && settings}
    </main>
  );
}

/**
 * Holds what any of the panes may need; each entry of the table below takes its own share.
 */
interface PaneInput {
  route: HashRoute;
  onNavigateHash(route: HashRoute): void;
  projectState: ProjectState;
  onProjectsChanged(): Promise<void>;
  onTrace(trace: AnswerTrace | null): void;
}

/** All other routes are tabs of the workspace shell, with the history in the memory's, or lead into the settings. */
type PaneRoute = Exclude<HashRoute, WorkspaceTab | "history" | SettingsRoute>;

/**
 * The Record type asks for an entry for each route that the exclusion leaves over, so a new route
 * doesn't compile until it has a pane here or is excluded above.
 */
const PANES_BY_ROUTE: Readonly<Record<PaneRoute, (input: PaneInput) => ReactNode>> = {
  files: ({ onTrace }) => <FilesWorkspace onTrace={onTrace} />,
  people: () => <PeopleWorkspace />,
  projects: ({ projectState, onProjectsChanged }) => (
    <ProjectsWorkspace projectState={projectState} onChanged={onProjectsChanged} />
  ),
  work: ({ projectState }) => <WorkPane projects={projectState.projects} />,
};

/**
 * Looks at own keys only, and narrows the type so that the table can be indexed without a cast.
 */
const hasPane = (route: HashRoute): route is PaneRoute => Object.hasOwn(PANES_BY_ROUTE, route);

/**
 * Routes outside the table go to the tabbed shell. "history" is passed on as it is, but a settings
 * route has no screen of its own, so "memory" lies beneath the settings page, which is also where
 * closing them leads.
 */
export function PaneForRoute(input: PaneInput) {
  if (hasPane(input.route)) return PANES_BY_ROUTE[input.route](input);
  return (
    <MemoryWorkspaceShell
      route={isSettingsRoute(input.route) ? "memory" : input.route}
      onNavigateHash={input.onNavigateHash}
      projectState={input.projectState}
      onProjectsChanged={input.onProjectsChanged}
      onTrace={input.onTrace}
    />
  );
}
