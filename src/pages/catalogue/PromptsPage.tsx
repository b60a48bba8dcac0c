/** The prompts that users have published. It is a tab of the Library, so it keeps the address's other parameters. */
import { useState } from "react";
import { Link, useLocation, useSearchParams } from "react-router";
import {
  AlertLine,
  Button,
  isComposingKey,
  LoadingState,
  Notice,
  SearchField,
  Segments,
  useFoundNews,
  useLoad,
} from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { listCategories } from "./marketplace/api.ts";
import { FilterGroup, FilterRow } from "./marketplace/filters.tsx";
import { OwnSubmissions } from "./marketplace/OwnSubmissions.tsx";
import { listPrompts } from "./prompts/api.ts";
import { PromptCard } from "./prompts/PromptCard.tsx";
import "./marketplace/marketplace.css";

const PUBLISH_PATH = "/app/prompts/publish";
/**
 * The order of the entries is the order of the buttons. The keys are the values written to the
 * address as `sort`.
 */
const PROMPT_SORTS = Object.entries({
  score: "Score",
  rating: "Rating",
  downloads: "Downloads",
  recent: "Recent",
}).map(([value, label]) => ({ value, label }));

/**
 * Sort and category live in the address, the search text and page number in state. Together they
 * form the request for the list, and a change in any of the filters leads back to page 1.
 */
export default function PromptsPage() {
  const [parameters, setParameters] = useSearchParams();
  // The flag comes from the navigation that follows a submission. It is just the initial value, so
  // dismissing the banner hides it for as long as the page stays mounted.
  const [showsBanner, setShowsBanner] = useState(useLocation().state?.submitted === true);
  // The address fills the box once, at the first render. After that the box has its own state, and
  // `q` in the address changes when Enter is pressed.
  const [search, setSearch] = useState(parameters.get("q") ?? "");
  const categories = useLoad(listCategories);

  // `q` is taken from the box, not from the address, so the list follows the typing without
  // waiting for Enter.
  const filters = {
    sort: parameters.get("sort") ?? "score",
    category: parameters.get("category") ?? "",
    q: search.trim(),
  };
  // The object is new on each render, so the filters are compared as text. As `q` is trimmed, a
  // trailing space does not change the key and keeps the current page.
  const filtersKey = JSON.stringify(filters);
  const [paging, setPaging] = useState({ filtersKey, page: 1 });
  // Setting state during render makes React render again at once, before the children. On page 3
  // of one category, picking another makes the keys differ and brings back page 1. The condition
  // is essential: once the keys match nothing more is set, and without it the rendering would
  // loop.
  if (paging.filtersKey !== filtersKey) setPaging({ filtersKey, page: 1 });
  const { page } = paging;
  const turnTo = (next: number) => setPaging({ filtersKey, page: next });
  // `paging` carries both the filters and the page, so one key stands for everything the request
  // depends on.
  const list = useLoad(() => listPrompts({ ...filters, page }), { key: paging });
  useFoundNews(search, list.data?.items.length, "prompt");

  function setParameter(name: string, value: string): void {
    // Working on a copy keeps the other parameters, which belong to the surrounding page.
    const next = new URLSearchParams(parameters);
    // An empty value removes the parameter, so choosing "All" leaves no blank `category=` in the
    // address.
    if (value === "") next.delete(name);
    else next.set(name, value);
    setParameters(next);
  }

  // The "All" row has an empty slug, which equals the category filter when the address names none,
  // so it is marked active by default. Next appears when the answer names a further page, Prev
  // from page 2 on.
  return (
    <div className="market-layout market-layout--slim">
      <div className="market-sidebar">
        <FilterGroup legend="Category">
          {categories.error ? (
            <AlertLine onRetry={categories.reload}>Failed to load categories.</AlertLine>
          ) : (
            [{ slug: "", name: "All" }, ...(categories.data ?? [])].map(({ slug, name }) => (
              <FilterRow
                key={slug}
                label={name}
                active={slug === filters.category}
                onClick={() => setParameter("category", slug)}
              />
            ))
          )}
        </FilterGroup>
      </div>
      <div className="market-main">
        {showsBanner && (
          <Notice kind="success" onDismiss={() => setShowsBanner(false)}>
            Submitted for review — your prompt will appear here once approved.
          </Notice>
        )}
        <OwnSubmissions of="prompts" />
        <div className="market-toolbar market-unlabelled">
          <SearchField
            label="Search prompts"
            placeholder="Search prompts…"
            maxLength={200}
            value={search}
            onType={setSearch}
            onKeyDown={(event) => {
              // While an input method is composing, Enter confirms the characters and must not
              // start a search.
              if (event.key !== "Enter" || isComposingKey(event)) return;
              setParameter("q", search);
              // Writing `q` to the address does not alter the filters, which already hold the
              // typed text, so the reset above does not happen by itself. This call brings the
              // user back to the first page.
              turnTo(1);
            }}
          />
          <Segments
            legend="Sort"
            value={filters.sort}
            options={PROMPT_SORTS}
            onPick={(value) => setParameter("sort", value)}
          />
          <Link className="button button--primary" to={PUBLISH_PATH}>
            + Publish
          </Link>
        </div>
        {list.loading && <LoadingState />}
        <QueryError error={list.error} onRetry={list.reload} />
        {list.data?.items.length === 0 && (
          <EmptyPanel
            title="No prompts found."
            text={
              <>
                Try different filters or <Link to={PUBLISH_PATH}>publish one</Link>.
              </>
            }
          />
        )}
        {!!list.data?.items.length && (
          <>
            <div className="market-grid">
              {list.data.items.map((prompt) => (
                <PromptCard key={prompt.slug} prompt={prompt} />
              ))}
            </div>
            <div className="row">
              {page > 1 && (
                <Button small onClick={() => turnTo(page - 1)}>
                  ← Prev
                </Button>
              )}
              <span className="note">Page {page}</span>
              {list.data.next_page && (
                <Button small onClick={() => turnTo(page + 1)}>
                  Next →
                </Button>
              )}
            </div>
          </>
        )}
      </div>
    </div>
  );
}
