/** What a private question leaves out, each under a marker of its own, which leads back to it in the answer. */
import { listMatches } from "#common/listMatches.ts";
import { defaultPlaceholder } from "#common/redaction/redaction.ts";

const MARKER = /\[REDACTED:\w{1,50}\]/g;

export type HiddenDetails = ReturnType<typeof createHiddenDetails>;

export function createHiddenDetails() {
  const markers = new Map<string, string>();
  const values = new Map<string, string>();
  const counts = new Map<string, number>();
  const reserved = new Set<string>();
  return {
    /** A marker that stands in a text already, as in an older answer, is given to no value. */
    reserve(text: string): void {
      for (const [marker] of listMatches(text, MARKER)) reserved.add(marker);
    },
    /** The first of its kind has no number. */
    markerFor(ruleId: string, value: string): string {
      const known = markers.get(value);
      if (known) return known;
      let marker: string;
      do {
        const count = (counts.get(ruleId) ?? 0) + 1;
        counts.set(ruleId, count);
        marker = defaultPlaceholder(count === 1 ? ruleId : `${ruleId}_${count}`);
      } while (reserved.has(marker));
      markers.set(value, marker);
      values.set(marker, value);
      return marker;
    },
    reveal: (text: string): string => text.replace(MARKER, (marker) => values.get(marker) ?? marker),
  };
}
