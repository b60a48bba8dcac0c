/**
 * The screens of the workspaces. Each lives in its own folder, whose index.tsx exports it as default; it is
 * fetched when it is first shown, or as soon as the window has nothing better to do.
 */
import { type ComponentType, lazy } from "react";
import type { AnswerTrace } from "../trace/answerTrace.ts";
import type { ProjectState } from "./projects.ts";

export interface Tracing {
  /** Hands the last answer to the trace panel; nothing clears it. */
  onTrace(trace: AnswerTrace | null): void;
}
export interface ChatWorkbenchInput extends Tracing {
  projectState: ProjectState;
}
export interface ProjectsWorkspaceInput {
  projectState: ProjectState;
  /** Reloads the window's projects. */
  onChanged(): Promise<void>;
}
export interface LibraryWorkspaceInput {
  onNavigate(tab: "memory" | "chat" | "library" | "routines"): void;
}

type Screen<Input = unknown> = () => Promise<{ default: ComponentType<Input> }>;

const chat: Screen<ChatWorkbenchInput> = () => import("../workspaces/chat/index.tsx");
const memory: Screen = () => import("../workspaces/memory/index.tsx");
const library: Screen<LibraryWorkspaceInput> = () => import("../workspaces/library/index.tsx");
const routines: Screen = () => import("../workspaces/routines/index.tsx");
const files: Screen<Tracing> = () => import("../workspaces/files/index.tsx");
const people: Screen = () => import("../workspaces/people/index.tsx");
const projects: Screen<ProjectsWorkspaceInput> = () => import("../workspaces/projects/index.tsx");

export const ChatWorkbench = lazy(chat);
export const MemoryWorkspace = lazy(memory);
export const LibraryWorkspace = lazy(library);
export const RoutinesWorkspace = lazy(routines);
export const FilesWorkspace = lazy(files);
export const PeopleWorkspace = lazy(people);
export const ProjectsWorkspace = lazy(projects);

const settings = () =>
  import("../settings/DesktopSettingsPage.tsx").then((module) => ({ default: module.DesktopSettingsPage }));
export const DesktopSettingsPage = lazy(settings);

/** Fetches every screen ahead of time, so that a change of route has nothing to wait for. */
export function preloadWorkspaces(): void {
  for (const screen of [settings, chat, memory, files, projects, people, library, routines])
    void (screen as () => Promise<unknown>)().catch(() => {});
}
