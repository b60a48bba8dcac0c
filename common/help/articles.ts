/// <reference types="vite/types/importMeta.d.ts" />
/** The help articles: one markdown file each in `articles/`, named after its slug. */
import { HELP_CATEGORIES, type HelpArticleRef } from "./categories.ts";

export interface HelpArticle {
  slug: string;
  title: string;
  /** What is read. */
  body: string;
  /**
   * What is searched. A line that begins with "? " stands in it too: below a heading, the ways in which users ask for what
   * the section says, with " / " between them.
   */
  source: string;
}

const FILES = import.meta.glob<string>("./articles/*.md", { eager: true, query: "?raw", import: "default" });

/** Where an article's own title differs from its entry in the table of contents. */
const OWN_TITLES: Readonly<Record<string, string>> = {
  "page-library": "Library — rules, behavior, policies",
};

const SLOTS = HELP_CATEGORIES.flatMap(({ articles }) => articles);

/** By slug, in the order of the table of contents. */
export const HELP_ARTICLES: ReadonlyMap<string, HelpArticle> = new Map(
  SLOTS.map(({ slug, title }) => {
    const source = FILES[`./articles/${slug}.md`] ?? "";
    const body = source.replace(/^\? .*\n+/gm, "");
    return [slug, { slug, title: OWN_TITLES[slug] ?? title, body, source }];
  }),
);

export const helpArticlePath = (slug: string): string => `/app/help/${slug}`;

/** An article that stands in two categories has the neighbours of its first place. */
export function getHelpArticle(
  slug: string,
): (HelpArticle & Record<"prev" | "next", HelpArticleRef | null>) | null {
  const article = HELP_ARTICLES.get(slug);
  if (!article) return null;
  const place = SLOTS.findIndex((slot) => slot.slug === slug);
  return { ...article, prev: SLOTS[place - 1] ?? null, next: SLOTS[place + 1] ?? null };
}
