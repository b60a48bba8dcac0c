/** Which decisions a review takes right now. */
import type { MemoryDecision, MemoryReview } from "#common/memory.ts";

/** A review that has been processing for this long accepts its own decision again. */
export const REVIEW_RETRY_AFTER_MS = 15 * 60_000;

/**
 * A review set to processing at 12:00 by "approve" takes nothing at 12:14, and from 12:15 only
 * "approve" again. One that is approved or rejected takes no decision.
 */
function isAllowed(
  { state, updatedAt, resolutionAction }: MemoryReview,
  decision: MemoryDecision,
  now: number,
) {
  if (state === "processing")
    return decision === resolutionAction && now - Date.parse(updatedAt) >= REVIEW_RETRY_AFTER_MS;
  return state === "pending" || state === "failed";
}

/**
 * Returns all five, with those not possible now marked as disabled, so callers can sort them into
 * rows without losing any.
 */
export function listDecisions(
  review: MemoryReview,
  given: { content: string; targetId: string },
  now = Date.now(),
) {
  const hasCandidate = review.candidate !== undefined;
  // Only an explicit false counts as missing evidence. Reject and "Choose existing as truth" do
  // without it, as neither remembers the candidate.
  const hasEvidence = hasCandidate && review.sourceAvailable !== false;
  const decisions: [MemoryDecision, string, boolean][] = [
    ["approve", "Approve", hasEvidence],
    ["edit", "Approve edited", hasEvidence && given.content !== ""],
    ["merge", "Merge", hasEvidence && given.targetId !== ""],
    ["authoritative", "Choose existing as truth", hasCandidate && given.targetId !== ""],
    ["reject", "Reject", true],
  ];
  return decisions.map(([decision, label, ready]) => ({
    decision,
    label,
    enabled: ready && isAllowed(review, decision, now),
  }));
}
