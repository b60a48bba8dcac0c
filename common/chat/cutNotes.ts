/** What is said of an answer that is not whole. */

/**
 * "length": the answer reached its limit. "filtered": the vendor's content filter stopped it. "stopped": the user did.
 * "broken": it ended early, after somebody had read its beginning.
 */
export type CutReason = "length" | "filtered" | "stopped" | "broken";

export const CUT_NOTES: Record<CutReason, string> = {
  length: "It reached the length limit.",
  filtered: "The vendor's content filter stopped it.",
  stopped: "You stopped it.",
  broken: "The vendor broke it off.",
};

/** Whether a text breaks off within a block of code. */
export const endsInCode = (text: string): boolean => (text.match(/^```/gm)?.length ?? 0) % 2 === 1;

/** The last line of an answer for readers that see nothing but its text. */
export const writeCutLine = (cut: CutReason): string => `*This answer is cut off. ${CUT_NOTES[cut]}*`;
