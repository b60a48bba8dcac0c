/** Answers a question about the product from the help articles. */
import type { AskedQuestion, DocsCitation } from "../../../../common/api/help.ts";
import { helpArticlePath } from "../../../../common/help/articles.ts";
import { NO_MATCH_ANSWER } from "../../../../common/help/search.ts";
import type { ServiceContext } from "../../context.ts";
import { createPassageSearch, type Passage } from "./passages.ts";

const PASSAGES = 4;
const CITATIONS = 3;
/** Stands where a model's name would, for an answer that is a quotation. */
const QUOTED = "help-articles";

/**
 * The set drops repeated articles by object identity and keeps the order of first appearance, so
 * passages of one article must share the same object. Passages from A, A, B and C cite all three
 * articles; from A, B, C and D the last is cut.
 */
const citationsOf = (passages: readonly Passage[]): DocsCitation[] =>
  [...new Set(passages.map(({ article }) => article))]
    .slice(0, CITATIONS)
    .map(({ slug, title }) => ({ slug, title, url: helpArticlePath(slug) }));

export function createDocsChat({ use }: ServiceContext) {
  const findPassages = use(createPassageSearch);
  return {
    async answer({ question }: AskedQuestion, _accountId: string | undefined, _signal: AbortSignal) {
      const passages = findPassages(question, PASSAGES);
      // Only the first passage is quoted; the others merely add citations. Without a passage there
      // is nothing to quote, and the fixed answer goes out with no citations.
      const [best] = passages;
      if (!best) return { answer: NO_MATCH_ANSWER, citations: [], model: QUOTED };
      return { answer: `${best.heading}\n${best.text}`, citations: citationsOf(passages), model: QUOTED };
    },
  };
}
