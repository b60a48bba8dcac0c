/** Puts something in the place of hidden details' placeholders, as models write them in an answer. */

/** With the underscores escaped for Markdown, and the brackets for a search or in an address. JSON doubles each backslash. */
const WRITTEN_PLACEHOLDER =
  /(?<!\\)(\\{1,4})\[(?:[A-Z0-9]|\\{0,4}_){3,50}\1\]|\[(?:[A-Z0-9]|\\{0,4}_){3,50}\]|%5[Bb][A-Z0-9_]{3,50}%5[Dd]/g;

/** `find` gives what a placeholder stands for, and nothing for one that it does not know. */
export const replacePlaceholders = (text: string, find: (token: string) => string | undefined): string =>
  text.replace(WRITTEN_PLACEHOLDER, (written) => {
    if (!written.startsWith("%")) return find(written.replaceAll("\\", "")) ?? written;
    const value = find(`[${written.slice(3, -3)}]`);
    return value === undefined ? written : encodeURIComponent(value.replace(/\p{Cs}/gu, "\ufffd"));
  });
