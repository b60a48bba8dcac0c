/**
 * Signs that belong to the text, and that Markdown would take for its own and not show: those of a formula, the ">" of
 * "- >30", the name of a footnote, whose words would go with it, and a "|" in a table's code, behind which the row would
 * lose a cell. And blanks that it needs to know its own.
 */

const joinPatterns = (...patterns: RegExp[]) =>
  new RegExp(patterns.map(({ source }) => source).join("|"), "gm");

/** It comes first in each search, to be left as it is. */
const CODE_BLOCK =
  /^[ \t]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)?(`{3,}|~{3,})[\s\S]*?(?:\n[ \t]*\1[`~ \t\r]*$|(?![\s\S]))/;

/**
 * `\(…\)`, `\[…\]`, `$$…$$` and `$…$`. Only the last two keep their ends, as "\[" also stands for a plain bracket. Sums of
 * money are none, nor is what stands in an address. None goes over an empty line or a quotation's ">". "$$" also tells how
 * dear a place is, in one row or item after the other, so a formula of several lines has to begin one and end one.
 * Last comes a product such as "2*3*4", which would lose its stars.
 */
const FORMULA = joinPatterns(
  CODE_BLOCK,
  /`[^`\n]+`/,
  /(?<=(?<![\\\w/=&?%@])\\\()(?:\\[^()\n]|[^\\\n`])+(?=\\\))/,
  /(?<=(?<![\\\w/=&?%@])\\\[)(?!\[)(?:\\[^[\]\n]|\\(?=\n)|\n(?![ \t\r]*[\n>])|[^\\\n`])+(?=\\\])/,
  /\$\$(?<=^[ \t]*\$\$)(?:\\[^\n]|\\(?=\n)|\n(?![ \t\r]*[\n>])|[^\\\n$`])+\$\$(?=[ \t\r.,;]*$)/,
  /(?<![\\\w/=&?%@$])\$\$(?=[^\s$).,;*/|])(?:\\[^\n]|[^\\\n$`])+(?<!\s)\$\$(?!\$)/,
  /(?<![\\\w/=&?%@$])\$(?=[^\s$).,;*/])(?:\\[^\n]|[^\\\n$`])+(?<![\s(*])\$(?![\w$]|[^\S\n]\d)/,
  /(?<![^\s(*])\d[\d.,]*(?:\*\d[\d.,]*)+/,
);

/** All that Markdown can take for its own. */
const SIGNS = "!\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~";
/** Unicode keeps as many places for a program's own use, and no text has them. */
const FIRST_PLACE = 0xfdd0;

const hideSigns = (formula: string): string =>
  formula.replace(/[!-/:-@[-`{-~]/g, (sign) => String.fromCharCode(FIRST_PLACE + SIGNS.indexOf(sign)));

/** A blank without a width. */
const BLANK = "\ufeff";

/** For every text that was lexed: its formulas as they were written. */
export const showSigns = (text: string): string =>
  text
    .replaceAll(BLANK, "")
    .replace(/[\uFDD0-\uFDEF]/g, (place) => SIGNS.charAt(place.charCodeAt(0) - FIRST_PLACE));

/**
 * Where Markdown wants a blank and other languages have none. A bare address ends at the sign behind it: "见https://a.cn。"
 * And beside "**注意：**请" or "**費用:**3,000円" its stars would show, as a sign stands at the end of the bold words.
 */
const TOUCHING = new RegExp(
  [
    CODE_BLOCK,
    /`[^`\n]+`/,
    /(?<![\w/<]|\]\()(?:https?:\/\/|www\.)[^\s<*]{1,300}?(?=([，。！？；：、（）【】《》「」『』“”„«»…]))/u,
    /(?<=([\p{Lo}\p{Lm}])?)(?<![*\\])\*\*(?![\s*])(?:[^*\n]|\*(?!\*))*(?<![\s*])\*\*(?!\*)(?=([\p{Lo}\p{Lm}]|(?<=(?:[\p{Lo}\p{Lm}]:|[，。！？；：、）】》」』”])\*\*)[\p{L}\p{N}])?)/u,
  ]
    .map(({ source }) => source)
    .join("|"),
  "gmu",
);

/** While it arrives, a formula has no end yet. It ends at an empty line at the latest. */
const PIECE = joinPatterns(
  CODE_BLOCK,
  /^([ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+)>(?==?[ \t]?[$€£]?\d)/,
  /^[ \t]*(?:\\\[|\$\$)(?=[ \t\r]*\n)[\s\S]*?(?:\\\]|\$\$|\n[ \t\r]*\n|(?![\s\S]))/,
  /^ {0,3}\[(?=\^[^\]\n]+\]:)/,
  /^[ \t]*\|.*/,
);

/** Hides or escapes them. A text that has passed already stays as it is. */
export const keepSigns = (text: string): string =>
  text
    .replace(FORMULA, (piece, fence?: string) => (fence || piece.startsWith("`") ? piece : hideSigns(piece)))
    .replace(PIECE, (piece, fence?: string, bullet?: string) => {
      if (fence) return piece;
      if (bullet) return `${bullet}\\>`;
      if (piece.trim() === "[") return hideSigns(piece);
      return piece.trimStart().startsWith("|")
        ? piece.replace(/`[^`\n]*`/g, (code) => code.replace(/\\?\|/g, "\\|"))
        : piece.replace(/\n[ \t]*[-=+*#>]/g, hideSigns);
    })
    .replace(
      TOUCHING,
      (piece, _fence, sign?: string, before?: string, after?: string) =>
        `${before ? BLANK : ""}${piece}${sign || after ? BLANK : ""}`,
    );
