/** The history: every stored conversation, to search, open and delete. */

import { History, SearchX } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { HistoryListItem } from "#common/api/history.ts";
import { pluralize } from "#common/text.ts";
import {
  AlertLine,
  Button,
  Checkbox,
  errorText,
  LinkButton,
  LoadMore,
  Meter,
  Skeleton,
  useFoundNews,
} from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { projectsStore } from "../../lib/stores/projects.ts";
import { DEFAULT_FILTERS, filterLoaded, hasActiveFilter } from "./list/filters.ts";
import { HistoryFilterBar } from "./list/HistoryFilterBar.tsx";
import { HistoryRow } from "./list/HistoryRow.tsx";
import { LockedTitles } from "./list/LockedTitles.tsx";
import { useDeletion } from "./list/useDeletion.ts";
import { useHistoryFilters } from "./list/useHistoryFilters.ts";
import { useHistoryList } from "./list/useHistoryList.ts";
import "./list/list.css";

/**
 * Lists the stored conversations for the current filters, lets the user select and delete them,
 * and draws them in steps of this many rows. The filters go to useHistoryList; what it returns is
 * freed of deleted rows and narrowed by filterLoaded, and hits from the messages take over when no
 * title matches. The resulting hits feed the selection, the rows and the choice of empty panel.
 * Rows drawn are counted apart from rows loaded, so showing more asks for further items only when
 * the loaded ones are used up.
 */
const ROWS_AT_ONCE = 100;

/**
 * The project is activated in the click itself and not waited for, so the link leads on at once.
 * Without a project id the active project stays as it is.
 */
const EmptyHistory = ({ projectId }: { projectId: string | null }) => (
  <EmptyPanel
    icon={History}
    title="Nothing here yet."
    text="Start a chat or import your existing conversations from ChatGPT, Claude, Gemini, and more."
  >
    <Link
      className="button button--primary"
      to="/app/chat"
      onClick={() => {
        // A new chat belongs to the active project.
        if (projectId) void projectsStore.getState().activate(projectId);
      }}
    >
      Start chatting
    </Link>
    <Link className="button" to="/app/import">
      Import history
    </Link>
  </EmptyPanel>
);

function OfOneProject({ id }: { id: string }) {
  // Undefined while the store has no project with this id, in which case the sentence says "one
  // project". Selecting just the title spares a new render when other parts of the store change.
  const title = projectsStore(({ projects }) => projects.find((project) => project.id === id)?.title);
  return (
    <>
      Only the conversations of {title ? <strong>{title}</strong> : "one project"}.{" "}
      <Link to="/app/chats">Show all</Link>
    </>
  );
}

const NoHistoryMatches = ({ onClear }: { onClear(): void }) => (
  <EmptyPanel
    icon={SearchX}
    title="No conversations match your filters"
    text="Try a different search term or clear filters."
  >
    <Button onClick={onClear}>Clear all filters</Button>
  </EmptyPanel>
);

/**
 * What the sentence about hits in the messages is built from. The page uses it in two places:
 * beside a search in the titles, and for a search in the messages themselves.
 */
interface InMessagesInput {
  words: string;
  /**
   * Hits the title matches already show are not counted again.
   */
  count: number;
  /**
   * True when the words occur in the messages but not next to each other, which changes the
   * sentence.
   */
  isApart: boolean | undefined;
  /** Titles were searched first, and none matches. */
  isUntitled?: boolean;
  /**
   * Given only when title matches fill the list. It also turns "chat" into "more chat", as these
   * hits come on top of the rows on show.
   */
  onShow?: (() => void) | undefined;
}

/** What a search in the messages has found. */
function InMessages({ words, count, isApart, isUntitled, onShow }: InMessagesInput) {
  // One hit takes the singular, and other counts the plural: for "tea", 1 gives "has … in its
  // messages" and 3 gives "have … in their messages".
  const [has, its] = count === 1 ? ["has", "its"] : ["have", "their"];
  const chats = `${pluralize(count, onShow ? "more chat" : "chat")} ${has}`;
  return (
    <p className="note" role="status">
      {isUntitled && "No title matches. "}
      {isApart
        ? `${chats} the words “${words}” in ${its} messages, but not together.`
        : `${chats} “${words}” in ${its} messages.`}{" "}
      {onShow && <LinkButton onClick={onShow}>{count === 1 ? "Show it" : "Show them"}</LinkButton>}
    </p>
  );
}

export default function ChatListView() {
  const { filters, changeFilters, projectId } = useHistoryFilters();
  // Held here and not among the filters, so clearing the filters leaves it as it is, and leaving
  // the page forgets it.
  const [semantic, setSemantic] = useState(false);
  const list = useHistoryList({ filters, semantic, projectId });
  const deletion = useDeletion(() => void list.loadMore());
  const { selection, deletingMany, deletedIds } = deletion;
  const [selecting, setSelecting] = useState(false);
  const [selectError, setSelectError] = useState("");

  const [shown, setShown] = useState({ request: list.request, rows: ROWS_AT_ONCE });
  // Setting state during render makes React start over before it draws, so a new request never
  // appears with the old row count. The requests are compared by identity: the hook must return
  // the same object until the request changes, or this would repeat without end.
  if (shown.request !== list.request) {
    setShown({ request: list.request, rows: ROWS_AT_ONCE });
    // The first list leaves what a deletion that ended behind another page has to say.
    if (shown.request) deletion.clearError();
  }

  const { progress } = list;
  // The list still holds what was deleted since it was loaded, so those rows are dropped at each
  // render. The default covers a list that has not arrived.
  const withoutDeleted = (hits: readonly HistoryListItem[] = []) =>
    hits.filter(({ id }) => !deletedIds.has(id));
  // A finished answer comes first; until then the hits found so far by the running search stand in
  // for it.
  const loaded = withoutDeleted(list.data?.items ?? progress?.found);
  // Without an answer, but with a search in progress, the hits can only come from the messages,
  // and filterLoaded is told so.
  const found = progress && !list.data ? "by-content" : list.data?.found;
  const titled = filterLoaded(loaded, filters, found);
  // Those found so far, too: with years of chats the last ones take seconds.
  const inMessages = withoutDeleted(list.inMessages?.found ?? (list.data && progress?.found)).filter(
    (hit) => !titled.some(({ id }) => id === hit.id),
  );
  // Title matches win, and hits in the messages fill the list only when there are none. With 2
  // titles and 3 others, the list shows 2 and a note offers 3 more; with no titles it shows the 3.
  const hits = titled.length > 0 ? titled : inMessages;
  // Covers the loaded hits and not just the rows drawn, so selecting all also marks rows further
  // down.
  const ids = hits.map(({ id }) => id);
  // Before the answer arrives the count is undefined and not 0, so waiting is not passed on as
  // nothing found.
  useFoundNews(filters.q, list.data && titled.length, "conversation", undefined, list.hasMore);
  // Marks survive a change of filters, but only those still in the list count. With 5 marked and 2
  // of them left by the filter, the button says 2 and deletes 2.
  const selectedIds = ids.filter((id) => selection.ids.has(id));
  // An error with an empty message still has to show, so it gets a general text.
  const loadError = list.error && (list.error.message || "Failed to load history");
  // The first text that is not empty wins. A deletion's error stands first because the alert's
  // opening words depend on it. The notice on the messages counts only when no title matches.
  const error =
    deletion.error ||
    loadError ||
    selectError ||
    list.moreError ||
    list.data?.notice ||
    (titled.length === 0 && list.inMessages?.notice);

  // Reveals the next step, loading first if the loaded rows are all drawn. With 250 loaded, 100
  // shown becomes 200 and then 300; the next call loads more and sets 350, since the count starts
  // from the 250 that were there.
  async function showMore() {
    const rows = Math.min(shown.rows, hits.length) + ROWS_AT_ONCE;
    if (hits.length <= shown.rows) await list.loadMore();
    // Built on the latest state because the request may have changed during the load; writing the
    // old one back would look like another change and reset the rows.
    setShown((before) => ({ ...before, rows }));
  }
  async function selectAll(selected: boolean) {
    // Clearing the marks, or marking a list that is fully loaded, needs no request.
    if (!selected || !list.hasMore) return selection.mark(ids, selected);
    setSelecting(true);
    setSelectError("");
    try {
      // The rest is loaded before anything is marked, and narrowed by the filters that held when
      // the box was ticked.
      const all = filterLoaded(await list.loadAll(), filters, found);
      selection.mark(
        all.map(({ id }) => id),
        true,
      );
    } catch (failure) {
      // Marking comes after the load, so a failure leaves the selection as it was.
      setSelectError(errorText(failure, "The rest of the list could not be loaded"));
    }
    // Reached after success and failure alike, so the checkbox is released again.
    setSelecting(false);
  }

  // Rows, skeleton and empty panels exclude one another. The skeleton needs an empty list that is
  // still waiting; the panels need an answer and no search under way, so nothing is declared
  // missing too soon. Of the two panels, the one for filters is chosen if rows were loaded but
  // filtered out, more can be loaded, or a filter is active.
  return (
    <div className="page flow">
      <PageIntro title="History">{projectId && <OfOneProject id={projectId} />}</PageIntro>
      <HistoryFilterBar
        filters={filters}
        onChange={changeFilters}
        semantic={semantic}
        onSemanticChange={setSemantic}
        choices={list.choices}
      />
      {error && (
        <AlertLine onRetry={list.error && list.reload}>
          {deletion.error ? "Delete result: " : "Failed to load history: "}
          {error}
        </AlertLine>
      )}
      {list.data?.isLocked && hits.length > 0 && <LockedTitles />}
      {list.data?.waiting && !list.data.notice ? (
        <p className="note" role="status">
          Still indexing: {pluralize(list.data.waiting, "conversation")} can be found by words only, so far.
        </p>
      ) : null}
      {progress && (
        <Meter
          label="Searching the messages"
          value={progress.searched}
          max={progress.total}
          start={`${progress.searched.toLocaleString()} of ${progress.total.toLocaleString()} searched`}
        />
      )}
      {list.inMessages && inMessages.length > 0 && (
        <InMessages
          words={list.request?.filters.q.trim() ?? ""}
          count={inMessages.length}
          isApart={list.inMessages.isApart}
          // What is typed next is sought in the titles at once, and these were found for the words before.
          isUntitled={titled.length === 0 && list.request?.filters.q === filters.q}
          onShow={titled.length > 0 ? () => changeFilters({ q: "", content: filters.q }) : undefined}
        />
      )}
      {list.data?.isApart && hits.length > 0 && (
        <InMessages words={filters.content.trim()} count={hits.length} isApart />
      )}
      {(list.data ? list.isSearching && !progress : !list.error) && hits.length === 0 && (
        <Skeleton lines={6} label="Loading..." />
      )}
      {hits.length > 0 && (
        <div>
          <div className="history-selection">
            <Checkbox
              checked={selectedIds.length === ids.length && !list.hasMore}
              disabled={deletingMany !== undefined || selecting || progress !== undefined}
              onChange={({ target }) => selectAll(target.checked)}
            >
              Select all filtered conversations
            </Checkbox>
            {(selectedIds.length > 0 || deletingMany) && (
              <Button
                variant="danger"
                small
                busy={deletingMany}
                onClick={() => deletion.deleteMany(selectedIds)}
              >
                Delete selected ({selectedIds.length.toLocaleString()})
              </Button>
            )}
          </div>
          <ul className="history-rows" aria-label="Conversations" inert={deletingMany !== undefined}>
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
        !progress &&
        !list.isSearching &&
        (loaded.length > 0 || list.hasMore || hasActiveFilter(list.request?.filters ?? filters) ? (
          <NoHistoryMatches onClear={() => changeFilters(DEFAULT_FILTERS)} />
        ) : (
          <EmptyHistory projectId={projectId} />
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
