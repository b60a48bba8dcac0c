/** One help article, with its list of sections and the way to its neighbours. */
import { useEffect, useMemo, useState } from "react";
import { getHelpArticle } from "#common/help/articles.ts";
import { extractHelpSections } from "#common/help/markdown.ts";
import { Button } from "#ui/index.ts";
import { config } from "../../lib/config.ts";
import { useScrollToFragment } from "../../lib/useScrollToFragment.ts";
import { HelpMarkdown } from "./HelpMarkdown.tsx";

/**
 * Looks an article up by its slug and draws its table of contents beside its text, or a notice
 * with a way to the quick start when the slug is unknown. The same markdown body feeds both
 * halves: the contents takes section ids from it, and the drawn headings must carry those same
 * ids, or the links and the mark for the current section find nothing. Moving to another article
 * is left to the caller through onNavigate.
 */
export function HelpArticleView({ slug, onNavigate }: { slug: string; onNavigate(slug: string): void }) {
  // Called before the early return, as React needs the same hooks in the same order whether or not
  // the article is found.
  useScrollToFragment();
  const article = getHelpArticle(slug);
  if (!article) {
    return (
      <div className="full-notice">
        <h1 className="title">Article not found.</h1>
        <Button onClick={() => onNavigate("quick-start")}>← Back to Quick start</Button>
      </div>
    );
  }
  const { title, body, prev, next } = article;
  return (
    <div className="help-article">
      <HelpTableOfContents markdown={body} />
      <article>
        {/* A text that begins with the same heading shows it once. */}
        <h1 className={body.startsWith(`# ${title}\n`) ? "unseen" : "note"}>{title}</h1>
        <HelpMarkdown>{body}</HelpMarkdown>
        <div className="help-article__neighbours">
          {prev ? <Button onClick={() => onNavigate(prev.slug)}>← {prev.title}</Button> : <span />}
          {next && <Button onClick={() => onNavigate(next.slug)}>{next.title} →</Button>}
        </div>
        {config.supportEmail && (
          <p className="note help-article__contact">
            Questions? Email <a href={`mailto:${config.supportEmail}`}>{config.supportEmail}</a>
          </p>
        )}
      </article>
    </div>
  );
}

/** The reader is taken to be at the heading that last entered this band of the window. */
const READING_BAND = "-20% 0px -70% 0px";

function HelpTableOfContents({ markdown }: { markdown: string }) {
  // Kept between renders because the effect below depends on this array: a fresh one each time
  // would rebuild the observer whenever the active heading changes.
  const sections = useMemo(() => extractHelpSections(markdown), [markdown]);
  const [activeId, setActiveId] = useState("");
  useEffect(() => {
    if (typeof IntersectionObserver === "undefined") return;
    // The margins leave the band from 20% to 30% of the height, so 200 to 300 px in a window of
    // 1000. Entries hold just the headings whose state changed; if none of them is entering, the
    // current one stays marked.
    const observer = new IntersectionObserver(
      (entries) =>
        setActiveId((current) => entries.findLast((entry) => entry.isIntersecting)?.target.id ?? current),
      { rootMargin: READING_BAND },
    );
    // An id without an element becomes an empty array, which flatMap drops, so observe is not
    // given null.
    for (const heading of sections.flatMap(({ id }) => document.getElementById(id) ?? []))
      observer.observe(heading);
    return () => observer.disconnect();
  }, [sections]);
  if (sections.length === 0) return null;
  return (
    <nav className="help-article__contents" aria-label="Contents">
      <h2 className="note">Contents</h2>
      {sections.map(({ id, level, text }) => (
        <a key={id} href={`#${id}`} data-level={level} aria-current={id === activeId && "location"}>
          {text}
        </a>
      ))}
    </nav>
  );
}
