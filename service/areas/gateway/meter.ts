/** What a vendor's answer has used, read from the answer as it passes by. */
import type { ModelRef, TokenUsage } from "#node/vendors/catalogue.ts";
import { mergeCounts, readResponseCounts, spentOn } from "#node/vendors/spent.ts";
import type { Json, PassedDialect, Piece } from "./dialects/dialect.ts";

export type Meter = ReturnType<typeof createMeter>;

export function createMeter(
  model: ModelRef,
  { readPieces }: Pick<PassedDialect, "readPieces">,
  { sentLength, hasNewerCounts }: { sentLength: number; hasNewerCounts: boolean },
) {
  let counts: Json = {};
  let receivedLength = 0;
  let isWhole = false;
  let hasFailed = false;
  return {
    /** Takes a whole reply or one event, and answers what it adds. */
    take(part: Json): Piece[] {
      counts = mergeCounts(counts, hasNewerCounts ? readResponseCounts(part) : part);
      const pieces: Piece[] = [];
      for (const piece of readPieces(part)) {
        if (piece.kind === "text" || piece.kind === "input") receivedLength += piece.text.length;
        if (piece.kind === "stop") isWhole = true;
        if (piece.kind === "failure") hasFailed = true;
        else pieces.push(piece);
      }
      return pieces;
    },
    hasEnded: () => isWhole,
    hasFailed: () => hasFailed,
    spent: (): TokenUsage => spentOn(model, { counts, sentLength, receivedLength, isWhole }),
  };
}
