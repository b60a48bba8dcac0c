/**
 * Signs that belong to the text, and that Markdown would take for its own and not show: a "=" or "-" on a line of its own in
 * a formula, the ">" of "- >30", and a "|" in a table's code, behind which the row would lose a cell.
 */

/** Blocks of code come first, to be left as they are. A formula ends at an empty line at the latest. */
const PIECE =
  /^[ \t]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)?(`{3,}|~{3,})[\s\S]*?(?:\n[ \t]*\1[`~ \t\r]*$|(?![\s\S]))|^([ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+)>(?==?[ \t]?[$€£]?\d)|^[ \t]*(?:\\\[|\$\$)(?=[ \t\r]*\n)[\s\S]*?(?:\\\]|\$\$|\n[ \t\r]*\n|(?![\s\S]))|^[ \t]*\|.*/gm;

/** Escapes them. A text that has passed already stays as it is. */
export const keepSigns = (text: string): string =>
  text.replace(PIECE, (piece, fence?: string, bullet?: string) => {
    if (fence) return piece;
    if (bullet) return `${bullet}\\>`;
    return piece.trimStart().startsWith("|")
      ? piece.replace(/`[^`\n]*`/g, (code) => code.replace(/\\?\|/g, "\\|"))
      : piece.replace(/(\n[ \t]*)(?=[-=+*#>])/g, "$1\\");
  });
