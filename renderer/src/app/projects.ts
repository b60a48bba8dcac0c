/** The projects as the whole window sees them. */
import { useCallback, useEffect, useState } from "react";
import { MAX_LISTED_PROJECTS } from "#common/work.ts";
import { errorText } from "#ui/index.ts";
import { type Project, projectsBridge } from "../lib/bridge/index.ts";

export interface ProjectState {
  projects: Project[];
  source: "cloud" | "cache";
  /** The list is an offline copy; switching projects rests. */
  stale: boolean;
  cachedAt?: string;
  /** True until the first load has ended. */
  loading: boolean;
  /** Grows with every load that ends, so that screens notice it. */
  revision: number;
  /** The last load's failure; the projects stay as they were. */
  error?: string;
}

const INITIAL: ProjectState = { projects: [], source: "cloud", stale: false, loading: true, revision: 0 };

const RETRY_MS = 10_000;
const FOLLOW_MS = 30_000;

export function useProjects(): { projectState: ProjectState; reloadProjects(): Promise<void> } {
  const [projectState, setProjectState] = useState(INITIAL);
  const reloadProjects = useCallback(async () => {
    try {
      const list = await projectsBridge.list();
      setProjectState(({ revision }) => ({ ...list, loading: false, revision: revision + 1 }));
    } catch (error) {
      setProjectState((before) => ({
        ...before,
        loading: false,
        revision: before.revision + 1,
        error: errorText(error),
      }));
    }
  }, []);

  // The user may come back from the web app, where the same projects are.
  useEffect(() => {
    window.addEventListener("focus", reloadProjects);
    return () => window.removeEventListener("focus", reloadProjects);
  }, [reloadProjects]);

  // Another device may switch the project too, and the next question goes by that.
  useEffect(() => {
    const timer = window.setInterval(reloadProjects, FOLLOW_MS);
    return () => window.clearInterval(timer);
  }, [reloadProjects]);

  // Without a current list nothing can be changed, and so nothing else would ask again.
  useEffect(() => {
    if (!projectState.error && !projectState.stale) return;
    const retry = window.setTimeout(reloadProjects, RETRY_MS);
    return () => window.clearTimeout(retry);
  }, [projectState, reloadProjects]);
  return { projectState, reloadProjects };
}

export const OWN_PROJECT_WORK_NOTE =
  "This project stays on this computer, so it has no tasks. A project that you make while signed in has them.";

/** Tells projects of one name apart. Undefined for those that nobody shares. */
export const readersOf = ({ teamName }: Project): string | undefined => teamName && `Shared with ${teamName}`;

/** The pinned memories that go along with a question: none that was deleted since. */
export const countPinned = ({ pinnedCount, memoryScopeIds }: Project): number =>
  pinnedCount ?? memoryScopeIds.length;

/** The account may have more. */
export const describeListEnd = (projects: readonly Project[]): string | undefined =>
  projects.length < MAX_LISTED_PROJECTS
    ? undefined
    : `This list ends at ${MAX_LISTED_PROJECTS} projects. Choose any other one of your account in the web app.`;
