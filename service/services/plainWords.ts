/** Takes out of other people's words what a mail program would turn into a link, or what would end a line. */

const BREAKS = /[\p{Cc}\p{Zl}\p{Zp}\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff\s]+/gu;
/** With a scheme, an "@" or "www." nobody means anything else. */
const ADDRESS = /\S*(?::\/\/|@|www\.)\S*/giu;
/** Domains, but also "Node.js", which stays readable without its dot. */
const DOT_IN_WORD = /(?<=[\p{L}\p{N}-])[.\u3002\uff0e\uff61](?=\p{L})/gu;

/** `own` is an address that may stand there: that of whoever writes. */
export const plainWords = (text: string, own: string): string =>
  text
    .replace(BREAKS, " ")
    .split(own)
    .map((part) => part.replace(ADDRESS, "…").replace(DOT_IN_WORD, " "))
    .join(own)
    .trim();
