/** Every memory that the user may see, with filters and a quick way to add one. */
import { useState } from "react";
import { Link, useLocation, useNavigate } from "react-router";
import { AlertLine, LoadMore, Skeleton, useFoundNews, useSettledValue } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { MemoryCard } from "../../components/MemoryCard.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { projectsStore } from "../../lib/stores/projects.ts";
import { usePagedList } from "../../lib/usePagedList.ts";
import { IN_FORCE, listMemories, type MemoryListQuery } from "./api.ts";
import { MemoryFilters } from "./library/MemoryFilters.tsx";
import { QuickCapture } from "./library/QuickCapture.tsx";
import { MemoryTrail } from "./parts.tsx";

/**
 * Shows the memories that match the filters, page by page, with quick capture above them. A
 * changed filter goes into component state and into the history entry; the settled copy of it,
 * with the project's scope id added, becomes the query and the key of the paged list. A captured
 * memory reloads that list, and "Load more" adds to it.
 */
export default function MemoryLibrary() {
  const projectScopeId = projectsStore((state) => state.activeProject?.memory_scope_id);
  const [location, navigate] = [useLocation(), useNavigate()];
  // Filters kept in the history entry win over the default. The default is used as the shared
  // IN_FORCE object itself, because the empty panel compares by identity: a rebuilt object with
  // the same values gets the text about filters that match nothing.
  const [filters, setFilters] = useState<MemoryListQuery>(location.state?.memoryFilters ?? IN_FORCE);
  /** Whoever goes through a client's memories one by one finds the rest with "Back". */
  function changeFilters(memoryFilters: MemoryListQuery): void {
    setFilters(memoryFilters);
    // Replacing the entry keeps one step in the history however often the filters change, so
    // "Back" leaves the page and does not walk through earlier filters.
    void navigate(location, { replace: true, state: { memoryFilters } });
  }
  // The id follows the active project at each render and is not stored with the filters. Any scope
  // type other than "project" sends none.
  const scope_id = filters.scope_type === "project" ? projectScopeId : undefined;
  // scope_id comes after the spread, so it overrides one that the filters carried, even when it is
  // undefined. The controls show `filters` at once, while requests wait for the settled `query`;
  // applyNow is there for a user who does not want to wait.
  const [query, applyNow] = useSettledValue({ ...filters, scope_id }, 150);
  // The query is the key, so new filters start a new list and do not add to the old one. Nothing
  // is requested as long as there is no settled query.
  const list = usePagedList(
    async (cursor) => {
      // The cursor is put in last, so the position in the list is the one that the paged list asks
      // for.
      const { memories, next_cursor } = await listMemories({ ...query, cursor });
      return { items: memories, cursor: next_cursor };
    },
    { key: query, enabled: query !== undefined },
  );
  // A failed load of the list comes before a failed further page. The retry button makes the same
  // choice, so it repeats the request whose message is shown.
  const error = list.error?.message ?? list.moreError;
  // The length counts what is loaded so far, not all matches, which is why hasMore goes along with
  // it.
  useFoundNews(filters.q ?? "", list.data?.items.length, "memory", "memories", list.hasMore);

  // The cards do not depend on `error`, so those already loaded stay on the page when a further
  // page fails. The empty panel does, so that a failure is not taken for an empty library.
  return (
    <div className="page flow">
      <PageIntro
        title="Memory library"
        trail={<MemoryTrail here="Memory library" />}
        action={<Link to="/app/memory/imports">View raw imports</Link>}
      >
        Canonical facts selected for reuse, with their evidence and history.
      </PageIntro>
      <QuickCapture onCaptured={list.reload} />
      <MemoryFilters filters={filters} onChange={changeFilters} onApply={applyNow} />
      {error && (
        <AlertLine onRetry={list.error ? list.reload : list.loadMore}>
          The memory engine could not load this library. {error}
        </AlertLine>
      )}
      {!list.data && !error && <Skeleton lines={5} label="Loading memories…" />}
      {list.data?.items.length === 0 && !error && (
        <EmptyPanel
          {...(filters === IN_FORCE
            ? {
                title: "Nothing is remembered yet",
                text: "Chat, and Corvane remembers useful things. Or write down a first one above.",
              }
            : {
                title: "No memory matches these filters",
                text: "Try a broader scope, or add a memory above.",
              })}
        >
          <Link to="/app/memory/settings">Import decisions from a repository</Link>
        </EmptyPanel>
      )}
      <div className="memory-grid">
        {list.data?.items.map((memory) => (
          <MemoryCard key={memory.id} memory={memory} projectScopeId={projectScopeId} />
        ))}
      </div>
      <LoadMore
        hasMore={list.hasMore}
        loading={list.loading || list.loadingMore}
        onLoadMore={list.loadMore}
      />
    </div>
  );
}
