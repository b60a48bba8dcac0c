/** Loads again when somebody has changed a project's tasks. */
import { useCatchUp } from "../../../lib/useCatchUp.ts";
import { useEventStream } from "../../../lib/useEventStream.ts";
import { workManagementApi } from "../api.ts";

export function useProjectChanges(projectId: string, reload: () => Promise<void>): void {
  useEventStream(workManagementApi.streamUrl(projectId), useCatchUp(reload));
}
