/**
 * Shows an answer while it arrives, although rules may change it: only what could still become a match is held back.
 * The whole answer is checked again at its end, which also finds what reaches over several sentences.
 */
import { foldForSearch } from "#common/foldText.ts";
import { LongSearch } from "../../userPatterns.ts";
import { comparable } from "../../userSearch.ts";
import { LETTER } from "./matchers.ts";

export interface StreamRules {
  /** The beginning of one of these waits for its end. */
  readonly phrases: readonly string[];
  /** Some rule looks for more than phrases, so nothing is shown before its sentence is whole. */
  readonly needsSentences: boolean;
  findSpans(text: string): readonly (readonly [start: number, end: number])[];
  /** The text as it may be shown; undefined when a match ends the answer. */
  check(text: string): string | undefined;
}

/** With the invisible characters (Cf), which rules read over. */
const IN_WORD = new RegExp(`^[${LETTER}\\w\\p{M}\\p{Cf}\\-\\\\]$`, "v");
const LAST_SENTENCE = /^[\s\S]*(?:[.!?。！？]["')\]]*\s|[。！？\n])/;

/** Of a longer one, as in a file's letters, only the end can still become a match. */
const LONGEST_WORD = 1_000;

/** Where the last word begins, which the next piece may go on with. A pattern would try every letter of a long hash. */
function findLastWord(text: string): number {
  let start = text.length;
  for (;;) {
    const before = start - (/[\udc00-\udfff]/.test(text.charAt(start - 1)) ? 2 : 1);
    if (before < 0 || text.length - start >= LONGEST_WORD || !IN_WORD.test(text.slice(before, start)))
      return start;
    start = before;
  }
}

/** What is longer and has to wait is looked at again once it has grown by a tenth: each look reads all of it. */
const SHORT = 200;

const simplify = (text: string) => foldForSearch(comparable(text)).replace(/[\s_-]+/g, " ");

export function createHeldStream(
  { phrases, needsSentences, findSpans, check }: StreamRules,
  onText: (text: string) => void,
) {
  const simple = phrases.map((phrase) => simplify(phrase).trim()).filter(Boolean);
  const longest = 2 * Math.max(0, ...simple.map(({ length }) => length));
  let held = "";
  /** How long it was after the last look. */
  let seenLength = 0;
  /** After a search that took too long, the next one waits for twice as much. The end is searched in a thread. */
  let enoughLength = 0;
  let isStopped = false;

  /** Where the word begins with the first phrase that the next words may complete: cut off, "spend my" reads "end my". */
  function findBegunPhrase(): number {
    for (let at = Math.max(0, held.length - longest); at < held.length; at++) {
      const end = simplify(held.slice(at));
      if (end !== "" && simple.some((phrase) => phrase.startsWith(end)))
        return findLastWord(held.slice(0, at));
    }
    return held.length;
  }

  function findShownLength(): number {
    const whole = needsSentences
      ? (LAST_SENTENCE.exec(held)?.[0].length ?? 0)
      : Math.min(findLastWord(held), findBegunPhrase());
    const crossing =
      whole === 0 ? [] : findSpans(held).filter(([start, end]) => start < whole && end > whole);
    return Math.min(whole, ...crossing.map(([start]) => start));
  }

  function release(length: number): void {
    if (length === 0 || isStopped) return;
    const shown = check(held.slice(0, length));
    held = held.slice(length);
    if (shown === undefined) isStopped = true;
    else onText(shown);
  }

  return {
    push(piece: string): void {
      if (isStopped) return;
      held += piece;
      if (held.length < enoughLength || (held.length > SHORT && held.length < 1.1 * seenLength)) return;
      try {
        release(findShownLength());
        enoughLength = 0;
      } catch (failure) {
        if (!(failure instanceof LongSearch)) throw failure;
        enoughLength = 2 * held.length;
      }
      seenLength = held.length;
    },
    flush: (): void => release(held.length),
  };
}
