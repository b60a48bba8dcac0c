/**
 * The screens of the workspaces. Each lives in its own folder, whose index.tsx exports it as default; it is
 * fetched when it is first shown, or as soon as the window has nothing better to do.
 */
import { later } from "../lib/later.tsx";
import { type HashRoute, isSettingsRoute } from "./routes.ts";
import type {
  ChatWorkbenchInput,
  LibraryWorkspaceInput,
  ProjectsWorkspaceInput,
  Tracing,
} from "./workspaceInputs.ts";

export const ChatWorkbench = later<ChatWorkbenchInput>(() => import("../workspaces/chat/index.tsx"));
export const MemoryWorkspace = later(() => import("../workspaces/memory/index.tsx"));
export const LibraryWorkspace = later<LibraryWorkspaceInput>(() => import("../workspaces/library/index.tsx"));
export const RoutinesWorkspace = later(() => import("../workspaces/routines/index.tsx"));
export const FilesWorkspace = later<Tracing>(() => import("../workspaces/files/index.tsx"));
export const PeopleWorkspace = later(() => import("../workspaces/people/index.tsx"));
export const ProjectsWorkspace = later<ProjectsWorkspaceInput>(
  () => import("../workspaces/projects/index.tsx"),
);
export const DesktopSettingsPage = later(() => import("../settings/DesktopSettingsPage.tsx"));

/** The first screen is fetched while the window still asks for the identity. */
export function fetchFirstScreen(route: HashRoute): Promise<void> {
  const screens: { [R in HashRoute]?: { load(): Promise<void> } } = {
    chat: ChatWorkbench,
    library: LibraryWorkspace,
    routines: RoutinesWorkspace,
    files: FilesWorkspace,
    people: PeopleWorkspace,
    projects: ProjectsWorkspace,
  };
  return fetchQuietly(isSettingsRoute(route) ? DesktopSettingsPage : (screens[route] ?? MemoryWorkspace));
}

/** The others follow when the window has nothing better to do, so that a change of route has nothing to wait for. */
export function fetchEveryScreen(): void {
  for (const screen of [
    DesktopSettingsPage,
    ChatWorkbench,
    MemoryWorkspace,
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
