/** Help & Guides: the table of contents, the search, and the open article. */
import { pluralize } from "#common/text.ts";
import { isShortcut } from "#ui/helpers/shortcutKey.ts";
import "./help.css";
import { PanelLeft, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useNavigate, useParams } from "react-router";
import { helpArticlePath } from "#common/help/articles.ts";
import { HELP_CATEGORIES } from "#common/help/categories.ts";
import { searchHelpArticles } from "#common/help/search.ts";
import { IconButton, SearchField } from "#ui/index.ts";
import { useIsTight } from "../../lib/preferences/useBrowser.ts";
import { useTranslatablePage } from "../../lib/useTranslatablePage.ts";
import { HelpArticleView } from "./HelpArticleView.tsx";

/**
 * Shared by the sidebar and the search results, which report a slug and leave the navigation to
 * the page.
 */
interface Navigating {
  onNavigate(slug: string): void;
}

export default function Help() {
  useTranslatablePage();
  // The address without a slug shows the quick start, and the sidebar marks that article too.
  const { slug = "quick-start" } = useParams();
  const navigate = useNavigate();
  const isTight = useIsTight();
  // The screen's size decides only how the sidebar starts. A later change of size neither opens
  // nor closes it.
  const [sidebarOpen, setSidebarOpen] = useState(!isTight);
  const [text, setText] = useState("");
  const query = text.trim();
  // Derived from the text and not kept as state, so emptying the field is enough to end a search.
  // Two spaces and a "t" trim to one character and do not start one.
  const isSearching = query.length >= 2;
  const searchField = useRef<HTMLInputElement>(null);

  useEffect(() => {
    // On the document, this hears the keys before the command palette does on the window.
    const focusSearch = (event: KeyboardEvent) => {
      if (!isShortcut(event, "k")) return;
      event.preventDefault();
      searchField.current?.focus();
    };
    // Added once for the life of the page. The handler reads the field through its ref, so it
    // needs no state that could grow stale.
    document.addEventListener("keydown", focusSearch);
    return () => document.removeEventListener("keydown", focusSearch);
  }, []);

  // The one way to another article, for the sidebar, the results and the article view. The text
  // has to be cleared, since the results would otherwise stay in the article's place after the
  // address has changed.
  const openHelpArticle = (next: string) => {
    setText("");
    // On a small screen the table of contents covers the article.
    if (isTight) setSidebarOpen(false);
    void navigate(helpArticlePath(next));
  };

  // The pane's key is the slug, or an empty string during a search. Opening another article
  // therefore builds a new pane, which keeps nothing of the old one, such as its scroll position,
  // while further typing reuses the pane of results. On a small screen a search also hides the
  // table of contents, which would cover the results, without changing sidebarOpen.
  return (
    <div className="help">
      <div className="help__bar">
        <IconButton
          label="Toggle sidebar"
          title="Toggle sidebar"
          icon={PanelLeft}
          aria-expanded={sidebarOpen}
          onClick={() => setSidebarOpen(!sidebarOpen)}
        />
        <SearchField
          ref={searchField}
          label="Search articles"
          placeholder="Search articles… (⌘K)"
          value={text}
          onType={setText}
          end={text && <IconButton label="Clear search" icon={X} onClick={() => setText("")} />}
        />
        <strong className="named">Help & Guides</strong>
      </div>
      {sidebarOpen && !(isTight && isSearching) && (
        <HelpSidebar activeSlug={slug} onNavigate={openHelpArticle} />
      )}
      <div className="help__pane" key={isSearching ? "" : slug}>
        {isSearching ? (
          <HelpSearchResults query={query} onNavigate={openHelpArticle} />
        ) : (
          <HelpArticleView slug={slug} onNavigate={openHelpArticle} />
        )}
      </div>
    </div>
  );
}

/**
 * Buttons are marked by slug, so an article that stands in two categories is marked in both. A
 * slug that matches no article marks none.
 */
function HelpSidebar({ activeSlug, onNavigate }: Navigating & { activeSlug: string }) {
  return (
    <nav className="help__sidebar" aria-label="Help articles">
      {HELP_CATEGORIES.map(({ id, title, articles }) => (
        <div key={id}>
          <h2 className="note">{title}</h2>
          {articles.map((article) => (
            <button
              key={article.slug}
              type="button"
              aria-current={article.slug === activeSlug && "page"}
              onClick={() => onNavigate(article.slug)}
            >
              {article.title}
            </button>
          ))}
        </div>
      ))}
    </nav>
  );
}

/** An excerpt is cut from the markdown, and can begin or end inside a link's target. */
const withoutLinkSyntax = (excerpt: string) =>
  excerpt.replace(/\]\([^)…]*\)?|(?<=^…)[\w/-]*\)|\[|\|?-{3}\|?/g, "");

/**
 * Expects a query that is already trimmed and has at least two characters. The search runs in each
 * render, so the count and the list always belong to the same query. An excerpt such as "see
 * [Audit](/app/help/x)" is shown as "see Audit", because the whole hit is one button and cannot
 * hold a link.
 */
function HelpSearchResults({ query, onNavigate }: Navigating & { query: string }) {
  const hits = searchHelpArticles(query);
  return (
    <div className="help__results">
      <h1 className="unseen">Search results</h1>
      <p className={hits.length > 0 ? "note" : "help__nothing"} role="status">
        {hits.length > 0
          ? `${pluralize(hits.length, "result")} for "${query}"`
          : `No articles found for "${query}"`}
      </p>
      {hits.map(({ slug, title, excerpt }) => (
        <button key={slug} type="button" onClick={() => onNavigate(slug)}>
          <strong className="heading">{title}</strong> <span>{withoutLinkSyntax(excerpt)}</span>
        </button>
      ))}
    </div>
  );
}
