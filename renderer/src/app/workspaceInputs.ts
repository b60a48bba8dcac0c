/** What the window hands to each workspace. */
import type { AnswerTrace } from "../trace/answerTrace.ts";
import type { ProjectState } from "./projects.ts";

export interface Tracing {
  /** Hands the last answer to the trace panel; nothing clears it. */
  onTrace(trace: AnswerTrace | null): void;
}

export interface ChatWorkbenchInput extends Tracing {
  projectState: ProjectState;
  /** Reloads the window's projects. */
  onProjectsChanged(): Promise<void>;
}

export interface ProjectsWorkspaceInput {
  projectState: ProjectState;
  /** Reloads the window's projects. */
  onChanged(): Promise<void>;
}

/** For the workspaces that stand beside the chat. */
export interface BesideChatInput {
  onNavigate(tab: "memory" | "chat" | "library" | "routines"): void;
}
