/** The three one-click corrections of a memory, each a request that says why. */

import type { memoryApi } from "#common/api/memory.ts";
import { clientFor } from "../api/clientFor.ts";

const call = clientFor<typeof memoryApi>();

export const MEMORY_CORRECTION_REASONS = [
  { reason: "wrong", label: "Wrong" },
  { reason: "outdated", label: "Outdated" },
  { reason: "project_only", label: "Only for this project" },
] as const;

export type MemoryCorrectionReason = (typeof MEMORY_CORRECTION_REASONS)[number]["reason"];

/**
 * Hexadecimal digits in groups of 8, 4, 4, 4 and 12, in either letter case; the anchors refuse
 * text around them.
 */
const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/**
 * Picks one request per reason and passes the revision along in each body. As the function is
 * async, its own checks surface as a rejected promise, not as an exception at the call.
 */
export async function submitMemoryCorrection(
  memoryId: string | undefined,
  reason: MemoryCorrectionReason,
  projectScopeId?: string | null,
  revision?: number,
): Promise<unknown> {
  if (!memoryId) throw new Error("A memory ID is required to submit a correction");
  const params = { id: memoryId };
  switch (reason) {
    case "wrong":
      return call("POST /v1/tesk/memory/:id/withdraw", {
        params,
        body: { rationale: "User marked this memory as wrong", revision },
      });
    case "outdated":
      return call("PATCH /v1/tesk/memory/:id", {
        params,
        body: { action: "expire", rationale: "User marked this memory as outdated", revision },
      });
    case "project_only":
      // Checked before the request is made, so a null, empty or malformed project id leaves the
      // memory where it is.
      if (!projectScopeId || !UUID.test(projectScopeId))
        throw new Error("No project is available to scope this memory to");
      return call("POST /v1/tesk/memory/:id/reparent", {
        params,
        body: {
          scope_type: "project",
          scope_id: projectScopeId,
          rationale: "User marked this memory as only relevant to this project",
          revision,
        },
      });
    // The type leaves no reason over for this branch; it catches a value that escaped the type
    // check at run time.
    default:
      throw new Error(`Unknown correction reason: ${reason}`);
  }
}
