/** Tells a page when somebody has changed a project's tasks. An import changes many at once and is told once. */
import { useDelay } from "../../../lib/useDelay.ts";
import { useEventStream } from "../../../lib/useEventStream.ts";
import { workManagementApi } from "../api.ts";

const GATHER_MS = 150;

export function useProjectChanges(projectId: string, onChange: () => void): void {
  const delay = useDelay();
  useEventStream(workManagementApi.streamUrl(projectId), () => delay.start(onChange, GATHER_MS));
}
