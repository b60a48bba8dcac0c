/** Small work on texts that every layer needs. */

export const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** Where no page shows them, figures stand in English sentences, whatever the language of the computer. */
const language = "document" in globalThis ? undefined : "en";

/** "1 item", "2,000 items", or "2.000 items" where the reader's language writes it so. */
export const pluralize = (count: number, one: string, many = `${one}s`): string =>
  `${count.toLocaleString(language)} ${count === 1 ? one : many}`;

/** What somebody has typed between commas. The keyboards of Chinese, Japanese and Arabic have commas of their own. */
export const csvToList = (text = ""): string[] =>
  text
    .split(/[,，、،]/)
    .map((entry) => entry.trim())
    .filter(Boolean);

/** Whoever puts a phrase in quotation marks means the words between them. */
export const withoutQuotes = (phrase: string): string =>
  /^["“”„«]([^"“”„«»]+)["“”»]$/.exec(phrase.trim())?.[1]?.trim() ?? phrase;

/** For a text that stands among others as an entry of its own: no line of it looks like the next entry. */
export const indentLines = (text: string): string => text.replace(/\r\n?|[\n\u2028\u2029]/g, "$&  ");

/** The text as a regular expression that finds just that. */
export const escapeRegExp = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
