/** The three one-click corrections of a memory, each a request that says why. */

import { pathSegment } from "#common/pathSegment.ts";
import { apiClient } from "../api/client.ts";

export const MEMORY_CORRECTION_REASONS = [
  { reason: "wrong", label: "Wrong" },
  { reason: "outdated", label: "Outdated" },
  { reason: "project_only", label: "Only for this project" },
] as const;

export type MemoryCorrectionReason = (typeof MEMORY_CORRECTION_REASONS)[number]["reason"];

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export async function submitMemoryCorrection(
  memoryId: string | undefined,
  reason: MemoryCorrectionReason,
  projectScopeId?: string | null,
): Promise<unknown> {
  if (!memoryId) throw new Error("A memory ID is required to submit a correction");
  const path = `/v1/tesk/memory/${pathSegment(memoryId)}`;
  switch (reason) {
    case "wrong":
      return apiClient.post(`${path}/withdraw`, { rationale: "User marked this memory as wrong" });
    case "outdated":
      return apiClient.patch(path, { action: "expire", rationale: "User marked this memory as outdated" });
    case "project_only":
      if (!UUID.test(projectScopeId ?? ""))
        throw new Error("No project is available to scope this memory to");
      return apiClient.post(`${path}/reparent`, {
        scope_type: "project",
        scope_id: projectScopeId,
        rationale: "User marked this memory as only relevant to this project",
      });
    default:
      throw new Error(`Unknown correction reason: ${reason}`);
  }
}
