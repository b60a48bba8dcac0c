/** The rules of the recovery-phrase ceremony. */
export const RECOVERY_WORD_COUNT = 24;
export const HOLD_TO_CONFIRM_MS = 1200;
export const VERIFY_WORD_COUNT = 3;

export function isCompletePhrase(words: unknown): words is string[] {
  return (
    Array.isArray(words) &&
    words.length === RECOVERY_WORD_COUNT &&
    words.every((word) => typeof word === "string" && word.trim() !== "")
  );
}

/** Accents that a keyboard or its corrections put on letters, and what a document hides between them. */
const NO_LETTER_BETWEEN = /[\p{M}\p{Cf}]/gu;

/** As the core expects it: what a numbered list, lines, commas or capitals bring along is none of the phrase. */
export const readTypedPhrase = (typed: string): string =>
  (
    typed
      .normalize("NFKD")
      .toLowerCase()
      .replace(NO_LETTER_BETWEEN, "")
      // A Turkish keyboard has an i without a dot.
      .replaceAll("ı", "i")
      .match(/\p{L}+/gu) ?? []
  ).join(" ");

/** Distinct positions in ascending order. */
export function pickVerifyPositions(count: number, total: number): number[] {
  const most = Math.max(0, Math.trunc(total) || 0);
  const wanted = Math.min(most, Math.max(0, Math.trunc(count) || 0));
  const picked = new Set<number>();
  while (picked.size < wanted) picked.add(Math.floor(Math.random() * most));
  return [...picked].sort((a, b) => a - b);
}

export const sameWord = (typed: string | undefined, word: string | undefined): boolean =>
  readTypedPhrase(typed ?? "") === word?.toLowerCase();
