/** What a private question leaves out, each under a marker of its own, which leads back to it in the answer. */
import { listMatches } from "#common/listMatches.ts";
import type { Detector } from "#common/redaction/detectors.ts";
import { textBefore } from "#common/redaction/knownValues.ts";
import { replaceSpans } from "#common/redaction/pseudonyms.ts";
import { defaultPlaceholder, detect } from "#common/redaction/redaction.ts";

const MARKER = /\[REDACTED:\w{1,50}\]/g;
/** As some models write one in an answer: with its underscores escaped for Markdown. */
const WRITTEN_MARKER = /\[REDACTED:(?:\w|\\_){1,50}\]/g;

/** So much of what has been shown tells whether a detail in the next piece of an answer is hidden again. */
const REMEMBERED = 1_000;

export type HiddenDetails = ReturnType<typeof createHiddenDetails>;

export function createHiddenDetails() {
  const markers = new Map<string, string>();
  const values = new Map<string, string>();
  const counts = new Map<string, number>();
  const reserved = new Set<string>();
  let chat = "";
  /** What stands before the answer in the next question too: it tells what "It's …" is about. */
  let asked = "";
  let detectors: readonly (readonly Detector[])[] = [];

  /** A detail stays out where the next question, which has this answer in it, would send it along. `before` is shown already. */
  function reveal(text: string, before = asked): string {
    const places: { token: string; start: number; end: number }[] = [];
    let whole = before;
    let done = 0;
    for (const { 0: written, index } of listMatches(text, WRITTEN_MARKER)) {
      const token = written.replaceAll("\\", "");
      const value = values.get(token);
      if (value === undefined) continue;
      whole += text.slice(done, index) + value;
      places.push({ token, start: whole.length - value.length, end: whole.length });
      done = index + written.length;
    }
    if (places.length === 0) return text;
    whole += text.slice(done);
    const valueAt = ({ start, end }: { start: number; end: number }) => whole.slice(start, end);
    const found = new Set(detect(whole, detectors).map(valueAt));
    const kept = places.filter((place) => !found.has(valueAt(place)) && !chat.includes(valueAt(place)));
    return replaceSpans(whole, kept).slice(before.length);
  }

  return {
    reveal,
    /** For an answer that comes in pieces. */
    createPieceRevealer(): (piece: string) => string {
      let shown = asked;
      return (piece) => {
        const revealed = reveal(piece, shown);
        shown = (shown + revealed).slice(-REMEMBERED);
        return revealed;
      };
    },
    /** What the chat itself says is known to the next question, as is what these detectors find. */
    begin(texts: readonly string[], used: readonly (readonly Detector[])[]): void {
      chat = texts.join("\n");
      asked = textBefore(texts, texts.length);
      detectors = used;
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
  };
}
