/**
 * The screens of the workspaces. Each lives in its own folder, whose index.tsx exports it as default; it is
 * fetched when it is first shown, or as soon as the window has nothing better to do.
 */
import { memo } from "react";
import { lazyScreen } from "../lib/lazyScreen.tsx";
import Chat from "../workspaces/chat/index.tsx";
import Memory from "../workspaces/memory/index.tsx";
import { type HashRoute, isSettingsRoute } from "./routes.ts";
import type { BesideChatInput, ProjectsWorkspaceInput, Tracing } from "./workspaceInputs.ts";

/** The window opens with one of these, so they come along with it. */
export const ChatWorkbench = memo(Chat);
export const MemoryWorkspace = memo(Memory);
export const LibraryWorkspace = lazyScreen<BesideChatInput>(() => import("../workspaces/library/index.tsx"));
export const RoutinesWorkspace = lazyScreen(() => import("../workspaces/routines/index.tsx"));
export const FilesWorkspace = lazyScreen<Tracing>(() => import("../workspaces/files/index.tsx"));
export const PeopleWorkspace = lazyScreen(() => import("../workspaces/people/index.tsx"));
export const ProjectsWorkspace = lazyScreen<ProjectsWorkspaceInput>(
  () => import("../workspaces/projects/index.tsx"),
);
export const DesktopSettingsPage = lazyScreen(() => import("../settings/DesktopSettingsPage.tsx"));

/** The first screen is fetched while the window still asks for the identity. */
export async function fetchFirstScreen(route: HashRoute): Promise<void> {
  const screens: { [R in HashRoute]?: { load(): Promise<void> } } = {
    library: LibraryWorkspace,
    routines: RoutinesWorkspace,
    files: FilesWorkspace,
    people: PeopleWorkspace,
    projects: ProjectsWorkspace,
  };
  const screen = isSettingsRoute(route) ? DesktopSettingsPage : screens[route];
  if (screen) await fetchQuietly(screen);
}

/** The others follow when the window has nothing better to do, so that a change of route has nothing to wait for. */
export function fetchEveryScreen(): void {
  for (const screen of [
    DesktopSettingsPage,
    FilesWorkspace,
    ProjectsWorkspace,
    PeopleWorkspace,
    LibraryWorkspace,
    RoutinesWorkspace,
  ])
    void fetchQuietly(screen);
}

/** A screen that can't be fetched ahead says so when it is opened. */
const fetchQuietly = (screen: { load(): Promise<void> }) => screen.load().catch(() => {});
