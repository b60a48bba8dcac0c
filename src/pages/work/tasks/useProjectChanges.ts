/** Loads again when somebody has changed a project's tasks, or what the user may do with them. */
import { useRef } from "react";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { useCatchUp } from "../../../lib/useCatchUp.ts";
import { useEventStream } from "../../../lib/useEventStream.ts";
import { workManagementApi } from "../api.ts";

export function useProjectChanges(projectId: string, reload: () => Promise<void>): void {
  const catchUp = useCatchUp(reload);
  const hasConnected = useRef(false);
  useEventStream<{ members_changed?: true }>(workManagementApi.streamUrl(projectId), (event) => {
    // Without a connection a change of the user's role went unheard.
    if (event ? event.members_changed : hasConnected.current) void projectsStore.getState().load();
    hasConnected.current = true;
    catchUp();
  });
}
