/** Takes out of other people's words what would lead whoever gets their mail elsewhere, or what would end a line. */
import { escapeRegExp } from "#common/text.ts";

const BREAKS = /[\p{Cc}\p{Zl}\p{Zp}\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff\s]+/gu;
/** With a scheme, an "@", "www." or a path behind four numbers nobody means anything else. */
const ADDRESS = /(?<!\S)\S*(?::\/\/|@|www\.|\d{1,3}(?:\.\d{1,3}){3}[/:])\S*/giu;
/** Domains, but also "Node.js", which stays readable without its dot. Beside the dot may stand what nobody sees. */
const DOT_IN_WORD = /[.\u3002\uff61](?<=[\p{L}\p{N}-][\p{Cf}\p{DI}]*.)(?=[\p{Cf}\p{DI}]*\p{L})/gu;
/** Nine digits or more, but for a date. */
const PHONE_NUMBER = /(?<!\p{N})(?!\d{4}-\d\d-\d\d)\+?\(?\d(?:[\s()./-]{0,3}\d){8,}/gu;

const withoutDots = (text: string) => text.replace(DOT_IN_WORD, " ");

/** The writer's own address may stand there, and their handle, which could read like a domain. */
export function plainWords(
  text: string,
  { address, handle }: { readonly address?: string; readonly handle?: string } = {},
): string {
  const own = [address, handle].flatMap((name) => (name ? escapeRegExp(name) : []));
  const standingAlone = new RegExp(
    `(?<![^\\s("])(${own.join("|") || "(?!)"})(?![\\p{L}\\p{N}@/_-]|\\.\\S)`,
    "u",
  );
  return (
    text
      // Letters and dots in other forms look the same.
      .normalize("NFKC")
      .replace(BREAKS, " ")
      .split(standingAlone)
      .map((part, at) =>
        part === address
          ? part
          : withoutDots(at % 2 === 1 ? part : part.replace(ADDRESS, "…").replace(PHONE_NUMBER, "…")),
      )
      .join("")
      .trim()
  );
}
