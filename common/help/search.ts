/** Keyword search over the help articles. They are few, so there is no index. */
import { foldText } from "../foldText.ts";
import { HELP_ARTICLES } from "./articles.ts";

export interface HelpSearchHit {
  slug: string;
  title: string;
  excerpt: string;
  score: number;
}

const MAX_HITS = 8;

const HELP_STOP_WORDS = new Set(
  "a an and are as at be but by can do does did for from get has have how i if in is it my of on or so that the this to want what when where who why will with you your".split(
    " ",
  ),
);

export const tokenizeHelpQuery = (query = ""): string[] =>
  (foldText(query).match(/[a-z0-9]{2,}/g) ?? []).filter((term) => !HELP_STOP_WORDS.has(term));

const withoutMarks = (text: string) => text.replace(/[#*`]/g, "");

/**
 * Without a position, when no term was found in the body, the excerpt is the beginning of the
 * article.
 */
export function buildHelpExcerpt(body: string, position: number | undefined): string {
  if (position === undefined) return `${withoutMarks(body.slice(0, 120))}…`;
  const [start, end] = [Math.max(0, position - 60), position + 100];
  return (start > 0 ? "…" : "") + withoutMarks(body.slice(start, end)) + (end < body.length ? "…" : "");
}

/** A term counts 3 in the title and 1 in the text or in the ways to ask for it, also inside a longer word. */
export function searchHelpArticles(query?: string): HelpSearchHit[] {
  const terms = tokenizeHelpQuery(query);
  return [...HELP_ARTICLES.values()]
    .map(({ slug, title, body, source }) => {
      const countIn = (text: string) => {
        const lowered = foldText(text);
        return terms.filter((term) => lowered.includes(term)).length;
      };
      // Searches the lowercased body rather than the folded text, since the index is used to cut
      // the body itself. The first term in the order of the query that occurs wins, not the
      // earliest place in the text. Equal scores later keep the order of HELP_ARTICLES, because
      // the sort is stable.
      const position = terms.map((term) => body.toLowerCase().indexOf(term)).find((found) => found >= 0);
      const score = 3 * countIn(title) + countIn(source);
      return { slug, title, excerpt: buildHelpExcerpt(body, position), score };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .slice(0, MAX_HITS);
}

export const NO_MATCH_ANSWER =
  "I couldn't find a close match in the docs. Try keywords like: keys, privacy, import, routing, or dashboard.";
