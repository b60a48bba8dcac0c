/** The help articles cut into passages of plain text, and the ones that fit a question best (BM25). */
import { HELP_ARTICLES, type HelpArticle } from "#common/help/articles.ts";
import { formatHelpInline, type HelpBlock, parseHelpMarkdown } from "#common/help/markdown.ts";
import { tokenizeHelpQuery } from "#common/help/search.ts";

export interface Passage {
  readonly article: HelpArticle;
  readonly heading: string;
  readonly text: string;
}

const [SATURATION, LENGTH_WEIGHT] = [1.2, 0.5];

const plain = (line: string) =>
  formatHelpInline(line)
    .map(({ text }) => text)
    .join("");

/** Enough stemming for "keys" to meet "key" and "importing" to meet "imported". */
const stemsOf = (text: string) =>
  tokenizeHelpQuery(text).map((word) => word.replace(/(?<=\w{3})(ing|ed|es|e|s)$/, ""));

function linesOf(block: HelpBlock): string[] {
  if (block.kind === "list")
    return block.items.map((item, index) => `${block.numbered ? `${index + 1}.` : "-"} ${plain(item)}`);
  if (block.kind === "table")
    return block.rows
      .slice(1)
      .map(([first = "", ...rest]) => `- ${plain(first)}: ${rest.map(plain).join("; ")}`);
  if (block.kind === "rule") return [];
  return [block.kind === "code" ? block.text : plain(block.text)];
}

/** A passage begins at a heading or at a bold question. The closing line of links after the last rule is none. */
function passagesOf(article: HelpArticle): Passage[] {
  const blocks = parseHelpMarkdown(article.body);
  if (blocks.at(-2)?.kind === "rule") blocks.pop();
  const sections: { heading: string; lines: string[] }[] = [];
  for (const block of blocks) {
    const begins =
      block.kind === "heading" || (block.kind === "paragraph" && /^\*\*[^*]+\?\*\*$/.test(block.text));
    if (begins) sections.push({ heading: plain(block.text), lines: [] });
    else sections.at(-1)?.lines.push(...linesOf(block));
  }
  return sections
    .filter(({ lines }) => lines.length > 0)
    .map(({ heading, lines }) => ({ article, heading, text: lines.join("\n") }));
}

export function createPassageSearch() {
  const indexed = [...HELP_ARTICLES.values()].flatMap(passagesOf).map((passage) => {
    const { article, heading, text } = passage;
    // Words of the heading count three times.
    return { passage, stems: stemsOf(`${article.title} ${`${heading} `.repeat(3)} ${text}`) };
  });
  const meanLength = indexed.reduce((sum, { stems }) => sum + stems.length, 0) / indexed.length;

  return (question: string, limit: number): Passage[] => {
    const terms = [...new Set(stemsOf(question))].map((stem) => {
      const holders = indexed.filter(({ stems }) => stems.includes(stem)).length;
      return { stem, rarity: Math.log(1 + (indexed.length - holders + 0.5) / (holders + 0.5)) };
    });
    const scoreOf = (stems: string[]) =>
      terms.reduce((score, { stem, rarity }) => {
        const count = stems.filter((other) => other === stem).length;
        return (
          score +
          (rarity * count) /
            (count + SATURATION * (1 - LENGTH_WEIGHT + (LENGTH_WEIGHT * stems.length) / meanLength))
        );
      }, 0);
    return indexed
      .map(({ passage, stems }) => ({ passage, score: scoreOf(stems) }))
      .filter(({ score }) => score > 0)
      .sort((one, other) => other.score - one.score)
      .slice(0, limit)
      .map(({ passage }) => passage);
  };
}
