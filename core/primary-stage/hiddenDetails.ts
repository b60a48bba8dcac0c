/** What a private question leaves out, each under a marker of its own, which leads back to it in the answer. */
import { listMatches } from "#common/listMatches.ts";
import { detectorsOf } from "#common/redaction/pseudonyms.ts";
import { defaultPlaceholder, redact } from "#common/redaction/redaction.ts";

const MARKER = /\[REDACTED:\w{1,50}\]/g;

/** Its form alone gives it away, so the next question hides it again wherever it stands. */
const tellsItself = (value: string) =>
  redact(value, { detectors: detectorsOf("balanced"), placeholder: () => "" }).redacted === "";

export type HiddenDetails = ReturnType<typeof createHiddenDetails>;

export function createHiddenDetails() {
  const markers = new Map<string, string>();
  const values = new Map<string, string>();
  const counts = new Map<string, number>();
  const reserved = new Set<string>();
  let chat = "";
  return {
    /** Only what the chat itself says comes back: the next question knows it, and hides it again. */
    begin(texts: readonly string[]): void {
      chat = texts.join("\n");
    },
    /** For answers that got details back: nothing else tells a PIN, or a password that is a plain word. */
    openHider(): (text: string) => string {
      const escapeSigns = (value: string) => value.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
      const longestFirst = [...markers.keys()].sort((a, b) => b.length - a.length).map(escapeSigns);
      const alone = new RegExp(
        // First a marker that stands there already: "password" may be a password.
        `${MARKER.source}|(?<![\\p{Lu}\\p{Ll}\\p{N}_])(?:${longestFirst.join("|") || "(?!)"})(?![\\p{Lu}\\p{Ll}\\p{N}_])`,
        "gu",
      );
      return (text) => text.replace(alone, (value) => markers.get(value) ?? value);
    },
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
    reveal: (text: string): string =>
      text.replace(MARKER, (marker) => {
        const value = values.get(marker);
        return value !== undefined && (chat.includes(value) || tellsItself(value)) ? value : marker;
      }),
  };
}
