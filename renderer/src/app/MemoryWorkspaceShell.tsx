/** The tabbed screen of the workspaces for memory, chat, library and routines; tab and route stay in step. */
import { type ReactNode, useState } from "react";
import { Tabs } from "#ui/index.ts";
import type { AnswerTrace } from "../trace/answerTrace.ts";
import type { ProjectState } from "./projects.ts";
import type { HashRoute } from "./routes.ts";
import { ChatWorkbench, LibraryWorkspace, MemoryWorkspace, RoutinesWorkspace } from "./workspaces.ts";

export type WorkspaceTab = "memory" | "chat" | "library" | "routines";

interface ShellInput {
  route: HashRoute;
  onNavigateHash(route: HashRoute): void;
  projectState: ProjectState;
  onProjectsChanged(): Promise<void>;
  onTrace(trace: AnswerTrace | null): void;
}

/**
 * The draw function also gets the shell's choose, so that a workspace can lead to another tab just
 * as a click on the tab does.
 */
interface WorkspaceMode {
  value: WorkspaceTab;
  label: string;
  draw(input: ShellInput, choose: (tab: WorkspaceTab) => void): ReactNode;
}

/**
 * Serves both as the options of the tab bar and as the table for finding a route's tab. The
 * entries hold functions, so only the shown workspace is mounted.
 */
const WORKSPACE_MODES: readonly WorkspaceMode[] = [
  { value: "memory", label: "Memory", draw: (_, choose) => <MemoryWorkspace onNavigate={choose} /> },
  {
    value: "chat",
    label: "Chat",
    draw: ({ projectState, onProjectsChanged, onTrace }) => (
      <ChatWorkbench projectState={projectState} onProjectsChanged={onProjectsChanged} onTrace={onTrace} />
    ),
  },
  { value: "library", label: "Library", draw: (_, choose) => <LibraryWorkspace onNavigate={choose} /> },
  { value: "routines", label: "Routines", draw: () => <RoutinesWorkspace /> },
];

/** The history stands in the memory tab. */
const tabOf = (route: HashRoute): WorkspaceTab =>
  WORKSPACE_MODES.find(({ value }) => value === route)?.value ?? "memory";

export function MemoryWorkspaceShell(input: ShellInput) {
  // The tab is kept with the route it was chosen under, which tells a new route from a tab picked
  // a moment ago.
  const [shown, setShown] = useState({ route: input.route, tab: tabOf(input.route) });
  // Set while drawing, not in an effect, so React starts over before the old tab reaches the
  // screen. The routes are equal the next time, which ends the loop.
  if (shown.route !== input.route) setShown({ route: input.route, tab: tabOf(input.route) });

  // Shows the tab before the address has changed. Picking "chat" on "memory" stores route "memory"
  // with tab "chat"; when the route becomes "chat", the check above stores "chat" for both.
  // Storing the new route here would make that check see a difference and put the old tab back.
  const choose = (tab: WorkspaceTab) => {
    setShown({ route: input.route, tab });
    input.onNavigateHash(tab);
  };
  const mode = WORKSPACE_MODES.find(({ value }) => value === shown.tab);

  return (
    <div className="memory-workspace-shell">
      <Tabs
        className="segmented-control memory-workspace-shell__modes"
        label="Memory workspace mode"
        value={shown.tab}
        options={WORKSPACE_MODES}
        onPick={choose}
      />
      {mode?.draw(input, choose)}
    </div>
  );
}
