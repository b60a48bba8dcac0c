/**
 * Has patterns of users know all letters. To RE2, only those of English make words: "\w+" would leave "üller" of "Müller",
 * and "\bÖ" or "é\b" would find nothing.
 */

/**
 * Of the scripts that put blanks between words: in others, "\w+" would take whole sentences. No single sign stands at either
 * end, where the hyphen of "[\w- ]" would make a range of it.
 */
const LETTERS = String.raw`\p{Latin}\p{Cyrillic}\p{Greek}\p{M}_\d`;
const ESCAPE_OR_CLASS = /\\[\s\S]|\[:\^?\w+:\]|[[\]]/g;
/** Others would leave one letter at the most, and are not worth a second search. */
const NAMES_OTHER_LETTERS = /[^\0-\x7f]|\\p/;
const IS_IN_WORD = /[\p{L}\p{M}\p{N}_]{2}/u;

export function widenLetters(pattern: string): string {
  let isInClass = false;
  return pattern.replace(ESCAPE_OR_CLASS, (sign) => {
    if (sign === "[" || sign === "]") isInClass = sign === "[";
    if (sign !== "\\w") return sign;
    return isInClass ? LETTERS : `[${LETTERS}]`;
  });
}

export interface UnboundPattern {
  readonly pattern: string;
  /** Whether what it finds is as free at its ends as the given pattern asks for. */
  isFree(text: string, start: number, end: number): boolean;
}

/** Beside a letter or figure of English, a boundary is found as it stands. */
const OTHER_BOUNDARY = /\\[^b]|(?<![A-Za-z\d])\\b(?![A-Za-z\d])/g;

/** A pattern without the word boundaries that may miss a letter. */
export function unbind(pattern: string): UnboundPattern | undefined {
  const unbound = pattern.replace(OTHER_BOUNDARY, (sign) => (sign === "\\b" ? "(?:)" : sign));
  if (unbound === pattern || !NAMES_OTHER_LETTERS.test(pattern)) return undefined;
  // What any of its alternatives asks for is asked of all.
  const [opens, closes] = [
    /(?:^|\|)(?:\(\?\w+\)|\((?:\?:)?)*\\b/.test(pattern),
    /\\b\)*(?:$|\|)/.test(pattern),
  ];
  const isCutAt = (text: string, at: number) => IS_IN_WORD.test(text.slice(Math.max(0, at - 1), at + 1));
  return {
    pattern: unbound,
    isFree: (text, start, end) => !(opens && isCutAt(text, start)) && !(closes && isCutAt(text, end)),
  };
}
