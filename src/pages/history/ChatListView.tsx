/** The history: every stored conversation, to search, open and delete. */

import { History, SearchX } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { pluralize } from "#common/text.ts";
import { AlertLine, Button, Checkbox, LoadMore, Skeleton } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { DEFAULT_FILTERS, filterLoaded, hasActiveFilter } from "./list/filters.ts";
import { HistoryFilterBar } from "./list/HistoryFilterBar.tsx";
import { HistoryRow } from "./list/HistoryRow.tsx";
import { useDeletion } from "./list/useDeletion.ts";
import { useHistoryFilters } from "./list/useHistoryFilters.ts";
import { useHistoryList } from "./list/useHistoryList.ts";
import "./list/list.css";

const ROWS_AT_ONCE = 100;

const EmptyHistory = () => (
  <EmptyPanel
    icon={History}
    title="Nothing here yet."
    text="Start a chat or import your existing conversations from ChatGPT, Claude, Gemini, and more."
  >
    <Link className="button button--primary" to="/app/chat">
      Start chatting
    </Link>
    <Link className="button" to="/app/import">
      Import history
    </Link>
  </EmptyPanel>
);

const NoHistoryMatches = ({ onClear }: { onClear(): void }) => (
  <EmptyPanel
    icon={SearchX}
    title="No conversations match your filters"
    text="Try a different search term or clear filters."
  >
    <Button onClick={onClear}>Clear all filters</Button>
  </EmptyPanel>
);

export default function ChatListView() {
  const { filters, changeFilters, projectId } = useHistoryFilters();
  const [semantic, setSemantic] = useState(false);
  const list = useHistoryList({ filters, semantic, projectId });
  const deletion = useDeletion((gone) => list.setItems((hits) => hits.filter(({ id }) => !gone.has(id))));
  const { selection, deletingMany } = deletion;

  const [shown, setShown] = useState({ request: list.request, rows: ROWS_AT_ONCE });
  if (shown.request !== list.request) {
    setShown({ request: list.request, rows: ROWS_AT_ONCE });
    deletion.clearError();
  }

  const loaded = list.data?.items ?? [];
  const hits = filterLoaded(loaded, filters, list.data?.found);
  const ids = hits.map(({ id }) => id);
  const selectedIds = ids.filter((id) => selection.ids.has(id));
  const loadError = list.error && (list.error.message || "Failed to load history");
  const error = deletion.error || loadError || list.moreError || list.data?.notice;

  async function showMore() {
    const rows = Math.min(shown.rows, hits.length) + ROWS_AT_ONCE;
    if (hits.length <= shown.rows) await list.loadMore();
    setShown((before) => ({ ...before, rows }));
  }
  async function deleteSelectedConversations() {
    if (await deletion.deleteMany(selectedIds)) await list.loadMore();
  }

  return (
    <div className="page flow">
      <PageIntro title="History" />
      <HistoryFilterBar
        filters={filters}
        onChange={changeFilters}
        semantic={semantic}
        onSemanticChange={setSemantic}
        choices={{ ...list.known, tools: loaded.map(({ tool }) => tool) }}
      />
      {error && (
        <AlertLine onRetry={list.error && list.reload}>
          {deletion.error ? "Delete result: " : "Failed to load history: "}
          {error}
        </AlertLine>
      )}
      {list.data?.waiting && !list.data.notice ? (
        <p className="note" role="status">
          Still indexing: {pluralize(list.data.waiting, "conversation")} can be found by words only, so far.
        </p>
      ) : null}
      {!list.data && !list.error && <Skeleton lines={6} label="Loading..." />}
      {hits.length > 0 && (
        <div>
          <div className="history-selection">
            <Checkbox
              aria-label="Select all visible conversations"
              checked={selectedIds.length === ids.length}
              disabled={deletingMany}
              onChange={({ target }) => selection.mark(ids, target.checked)}
            >
              Select all filtered conversations
            </Checkbox>
            {selectedIds.length > 0 && (
              <Button
                variant="danger"
                small
                busy={deletingMany && `Deleting ${selectedIds.length}…`}
                onClick={deleteSelectedConversations}
              >
                Delete selected ({selectedIds.length})
              </Button>
            )}
          </div>
          <ul className="history-rows" aria-label="Conversations" inert={deletingMany}>
            {hits.slice(0, shown.rows).map((hit) => (
              <HistoryRow
                key={hit.id}
                hit={hit}
                selected={selection.ids.has(hit.id)}
                onSelect={(selected) => selection.mark([hit.id], selected)}
                onDelete={() => deletion.deleteOne(hit.id)}
              />
            ))}
          </ul>
        </div>
      )}
      {list.data &&
        hits.length === 0 &&
        (loaded.length > 0 || list.hasMore || hasActiveFilter(list.request?.filters ?? filters) ? (
          <NoHistoryMatches onClear={() => changeFilters(DEFAULT_FILTERS)} />
        ) : (
          <EmptyHistory />
        ))}
      <LoadMore
        hasMore={hits.length > shown.rows || list.hasMore}
        loading={list.loadingMore}
        onLoadMore={showMore}
      />
      {deletion.question}
    </div>
  );
}
