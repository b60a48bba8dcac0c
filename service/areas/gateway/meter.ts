/** What a vendor's answer has used, read from the answer as it passes by. */
import type { ModelRef, TokenUsage } from "#node/vendors/catalogue.ts";
import { mergeCounts } from "#node/vendors/counts.ts";
import { type Format, readPieces } from "#node/vendors/formats/format.ts";
import { spentOn } from "#node/vendors/spent.ts";
import type { Json, Piece } from "./dialects/dialect.ts";

export type Meter = ReturnType<typeof createMeter>;

export function createMeter(
  model: ModelRef,
  format: Pick<Format, "readPieces" | "readCounts">,
  sentLength: number,
) {
  let counts: Json = {};
  let receivedLength = 0;
  let isWhole = false;
  let failure: string | undefined;
  const startedAt = performance.now();
  return {
    /** Takes a whole reply or one event, and answers what it adds. */
    take(part: Json): Piece[] {
      counts = mergeCounts(counts, format.readCounts(part));
      return readPieces(format, part).flatMap((piece): Piece[] => {
        if (piece.kind === "text" || piece.kind === "input") receivedLength += piece.text.length;
        if (piece.kind === "stop") isWhole = true;
        if (piece.kind === "failure") failure = piece.reason;
        if (piece.kind === "refusal") return [{ kind: "text", text: piece.text }];
        return piece.kind === "failure" ? [] : [piece];
      });
    },
    hasEnded: () => isWhole,
    /** Why the answer ended in an error, if it did. Its beginning must not pass for a whole one. */
    findFailure: () => failure,
    spent(isStopped = false): TokenUsage {
      const workedMs = performance.now() - startedAt;
      return spentOn(model, { counts, sentLength, receivedLength, isWhole, isStopped, workedMs });
    },
  };
}
