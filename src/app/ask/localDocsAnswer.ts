/** The answer from this browser's own copy of the articles, for when the service can't be reached. */
import { helpArticlePath } from "#common/help/articles.ts";
import { NO_MATCH_ANSWER, searchHelpArticles } from "#common/help/search.ts";

export function localDocsAnswer(question: string) {
  const hits = searchHelpArticles(question).slice(0, 3);
  const lines = hits.map(({ title, excerpt }) => `- ${title}: ${excerpt.replace(/\s+/g, " ")}`);
  return {
    answer: hits.length > 0 ? ["I found these relevant docs:", ...lines].join("\n") : NO_MATCH_ANSWER,
    citations: hits.map(({ slug, title }) => ({ slug, title, url: helpArticlePath(slug) })),
    model: "local-docs-fallback",
  };
}
