/** Who reads a memory besides its user. */
import { projectsStore } from "../stores/projects.ts";

/** Whether the scope is a team's, or a team's project. */
export const useIsReadByTeam = (scopeId: string | null | undefined, type?: string): boolean =>
  projectsStore(({ projects }) =>
    projects.some((project) => project.memory_scope_id === scopeId && Boolean(project.team_id)),
  ) || type === "team";
