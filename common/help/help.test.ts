/*
 * Checks the help centre as a whole: the articles and their order, the links from articles and
 * glossary pages, the search, and the markdown reader. The article, link and ranking checks run on
 * the real help texts, so editing an article or the table of contents can change an expected slug
 * or score. The excerpt and markdown checks use small inputs made up on the spot and depend on the
 * code alone. Many checks compare a filtered list with an empty one, so that a failure names the
 * slugs at fault.
 */
import { basename } from "node:path";
import { describe, expect, it } from "vitest";
import { getHelpArticle, HELP_ARTICLES } from "./articles.ts";
import { GLOSSARY_PAGES, renderGlossaryPages } from "./glossaryPages.ts";
import { extractHelpSections, formatHelpInline, helpAnchorId, parseHelpMarkdown } from "./markdown.ts";
import { buildHelpExcerpt, searchHelpArticles } from "./search.ts";

describe("the articles", () => {
  it("all have a text, and every link to one finds it", () => {
    const articles = [...HELP_ARTICLES.values()];
    expect(articles.filter(({ body }) => !body.startsWith("# ")).map(({ slug }) => slug)).toEqual([]);
    const texts = [...articles.map(({ body }) => body), ...renderGlossaryPages([]).values()].join();
    // The match ends at the first sign that is no word character or hyphen, such as a quote or a
    // "#". The article is checked, but not an anchor behind it.
    const linked = Array.from(texts.matchAll(/\/app\/help\/([\w-]+)/g), ([, slug = ""]) => slug);
    expect(linked.filter((slug) => !HELP_ARTICLES.has(slug))).toEqual([]);
    // Rendering throws for an address without a page, so with distinct last segments a difference
    // here means a page that no term links to.
    expect(renderGlossaryPages([]).size).toBe(Object.keys(GLOSSARY_PAGES).length);
  });

  it("all stand in the table of contents", () => {
    // Only the keys are used: the glob lists the files without loading them.
    const slugs = Object.keys(import.meta.glob("./articles/*.md")).map((file) => basename(file, ".md"));
    expect(slugs.filter((slug) => !HELP_ARTICLES.has(slug))).toEqual([]);
  });

  it.each([
    ["quick-start", undefined, "how-it-works"],
    ["policy-and-controls", "getting-better-answers", "dwp-format"],
    ["how-dw-learns", "policy-and-controls", "contributing-to-dw"],
    ["faq", "common-issues", undefined],
  ])("%s stands between %s and %s", (slug, prev, next) => {
    const article = getHelpArticle(slug);
    expect([article?.prev?.slug, article?.next?.slug]).toEqual([prev, next]);
  });

  // A bare lookup in a plain object would find the inherited constructor function under this name.
  it("have none named like a property of every object", () =>
    expect(getHelpArticle("constructor")).toBeNull());
});

describe("the search", () => {
  it.each([undefined, "", "how do i", "a b c", "ü ö", "日本"])("finds nothing for %j", (query) => {
    expect(searchHelpArticles(query)).toEqual([]);
  });

  it("ranks titles over bodies, counts a repeated term again, and stops at eight", () => {
    const hits = searchHelpArticles("Policy");
    expect(hits[0]?.slug).toBe("policy-and-controls");
    // The first hit has the term in its title and in its source, 3 + 1 = 4; the others have it in
    // the source alone.
    expect(hits.map(({ score }) => score)).toEqual([4, 1, 1, 1, 1, 1, 1, 1]);
    // Both copies of the term count: 3 × 2 for the title and 2 for the source make 8.
    expect(searchHelpArticles("keys keys")[0]).toMatchObject({ slug: "byok-setup", score: 8 });
    expect(searchHelpArticles("migration")[0]).toMatchObject({ slug: "migration" });
  });

  it("finds an article by the words that users have for it, which the article does not show", () => {
    expect(searchHelpArticles("hotkeys")[0]).toMatchObject({ slug: "page-chat" });
    expect([...HELP_ARTICLES.values()].filter(({ body }) => /^\? /m.test(body))).toEqual([]);
  });

  it.each([
    [60, /^a{58}b{100}…$/],
    [100, /^…a{20}b{140}$/],
    [undefined, /^a{58}b{60}…$/],
  ])("cuts an excerpt around position %s", (position, excerpt) => {
    // The body has 2 marks, 58 a's and 140 b's, 200 signs in all. Position 100 cuts from 40 to
    // 200, which leaves 20 a's and reaches the end, so no dots follow.
    expect(buildHelpExcerpt(`#*${"a".repeat(58)}${"b".repeat(140)}`, position)).toMatch(excerpt);
  });
});

describe("the markdown", () => {
  it("knows blocks by their first line, and nothing inside a fence", () => {
    // "3. x" and "- y" form one list, numbered because its first line is.
    const text = "```sh\n## no\n\n```\n## Yes\n| a | b |\n|:--|--|\n| 1 | 2 |\n3. x\n- y\n> z\n#### w\n--- v";
    expect(parseHelpMarkdown(text)).toEqual([
      { kind: "code", text: "## no\n" },
      { kind: "heading", level: 2, text: "Yes" },
      {
        kind: "table",
        rows: [
          ["a", "b"],
          ["1", "2"],
        ],
      },
      { kind: "list", numbered: true, items: ["x", "y"] },
      { kind: "paragraph", text: "> z" },
      { kind: "paragraph", text: "#### w" },
      { kind: "rule" },
    ]);
    expect(extractHelpSections(text)).toEqual([{ level: 2, text: "Yes", id: "yes" }]);
  });

  it("takes the leftmost mark, and nests none", () => {
    expect(formatHelpInline("**[a](b)** `*c*`[d](e)")).toEqual([
      { kind: "bold", text: "[a](b)" },
      { kind: "text", text: " " },
      { kind: "code", text: "*c*" },
      { kind: "link", text: "d", target: "e" },
    ]);
  });

  it.each([
    ["Rules & limits (beta)", "rules-limits-beta"],
    ["Part A — setup", "part-a-setup"],
    ["Café *menu*", "caf-menu"],
  ])("anchors %j at %s", (heading, id) => expect(helpAnchorId(heading)).toBe(id));
});
