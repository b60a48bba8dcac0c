/** Deciding on what waits before it is remembered. */
import type { memoryApi } from "#common/api/memory.ts";
import type { MemoryDecision, MemoryReview } from "#common/memory.ts";
import { clientFor } from "../api/clientFor.ts";

const call = clientFor<typeof memoryApi>();

/** A press on its button is the user's own word, whatever mode the last chat was in. */
export const decideReview = (
  { id, scopeType }: Pick<MemoryReview, "id" | "scopeType">,
  decision: MemoryDecision,
  given: { content?: string | undefined; targetId: string } = { targetId: "" },
  place = "in the memory review inbox",
) =>
  call("POST /v1/tesk/memory/reviews/:id/decision", {
    params: { id },
    body: {
      decision,
      scope_type: scopeType,
      rationale: `User selected ${decision} ${place}`,
      ...((decision === "edit" || decision === "merge") && { content: given.content }),
      ...((decision === "merge" || decision === "authoritative") && { target_memory_id: given.targetId }),
    },
    privacyMode: "smart",
  });
