/** Takes out of other people's words what would lead whoever gets their mail elsewhere, or what would end a line. */

const BREAKS = /[\p{Cc}\p{Zl}\p{Zp}\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff\s]+/gu;
/** With a scheme, an "@" or "www." nobody means anything else. */
const ADDRESS = /(?<!\S)\S*(?::\/\/|@|www\.)\S*/giu;
/** Domains, but also "Node.js", which stays readable without its dot. Beside the dot may stand what nobody sees. */
const DOT_IN_WORD = /[.\u3002\uff61](?<=[\p{L}\p{N}-]\p{Cf}*.)(?=\p{Cf}*\p{L})/gu;
/** Nine digits or more, but for a date. */
const PHONE_NUMBER = /(?<!\p{N})(?!\d{4}-\d\d-\d\d)\+?\(?\d(?:[\s()./-]{0,3}\d){8,}/gu;

/** `own` is an address that may stand there: that of whoever writes. */
export const plainWords = (text: string, own: string): string =>
  text
    // Letters and dots in other forms look the same.
    .normalize("NFKC")
    .replace(BREAKS, " ")
    .split(own)
    .map((part) => part.replace(ADDRESS, "…").replace(PHONE_NUMBER, "…").replace(DOT_IN_WORD, " "))
    .join(own)
    .trim();
