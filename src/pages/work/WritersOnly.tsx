/** Who may only view a team's project reads its tasks, and finds nothing there to type in or to press in vain. */
import { type ReactNode, useEffect } from "react";
import { useParams } from "react-router";
import { UnsentText } from "../../components/UnsentText.tsx";
import { projectsStore } from "../../lib/stores/projects.ts";

/** Whether the user may write in the project that the page's address names. */
export function useMayWrite(): boolean {
  const { projectId } = useParams();
  const project = projectsStore(({ projects }) => projects.find(({ id }) => id === projectId));
  const isKnown = project !== undefined;
  useEffect(() => {
    if (!isKnown) void projectsStore.getState().load();
  }, [isKnown]);
  return project?.may_write !== false;
}

/** Given the name of the draft that a form keeps, it shows what was typed before the right to write ended. */
export function WritersOnly({ draft, children }: { draft?: string; children: ReactNode }) {
  if (useMayWrite()) return children;
  return draft && <UnsentText draft={draft} />;
}
