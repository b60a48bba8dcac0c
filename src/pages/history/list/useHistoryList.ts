/** Loads the history in one of three ways: the service's list, its search by meaning, or the search of contents here. */
import { useRef, useState } from "react";
import type { HistoryListItem } from "#common/api/history.ts";
import { useLatest, useLoad, useSettledValue } from "#ui/index.ts";
import { isConnectionFailure } from "../../../lib/api/errors.ts";
import { ENCRYPTION_KEY_CHANGED } from "../../../lib/crypto/contentKey.ts";
import { CONVERSATIONS_CHANGED } from "../../../lib/history/changes.ts";
import { loadOrRecall, nameOfList, RECENT, recallAnswer } from "../../../lib/history/keptAnswers.ts";
import { loadNewestPrivate, opensPrivateList } from "../../../lib/history/privateList.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import { type ListPage, usePagedList } from "../../../lib/usePagedList.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { getHistoryChoices, searchByMeaning, searchHistory } from "../api.ts";
import { type SearchProgress, searchContent } from "./contentSearch.ts";
import { buildHistoryQuery, type HistoryFilters, hasActiveFilter } from "./filters.ts";
import { loadWholeList } from "./wholeList.ts";

interface HistoryPage extends ListPage<HistoryListItem> {
  found?: "by-meaning" | "by-content";
  isApart?: boolean | undefined;
  /** Why the result may lack something. */
  notice?: string | undefined;
  /** How many conversations are found by their words only, so far. */
  waiting?: number;
  /** The titles are encrypted, and the key is not here. */
  isLocked?: boolean;
}

interface Request {
  filters: HistoryFilters;
  semantic: boolean;
  projectId: string | null;
}

const NO_RESULT_TEXTS: Record<string, string> = {
  unavailable: "Search by meaning isn't available yet",
  no_embeddings: "Still indexing — try again later",
};

const FIRST_PAGE = 50;
const NO_CHOICES = { tools: [], vendors: [], models: [] };

export function useHistoryList(wanted: Request) {
  const [keyChanges, setKeyChanges] = useState(0);
  useWindowEvent(ENCRYPTION_KEY_CHANGED, () => setKeyChanges((count) => count + 1));
  const [request] = useSettledValue({ ...wanted, keyChanges }, 250);
  const choices = useLoad(getHistoryChoices);
  const begin = useLatest();
  const texts = useRef(new Map<string, string>());
  const [progress, setProgress] = useState<SearchProgress & { request: unknown }>();

  async function loadPage(cursor?: string): Promise<HistoryPage> {
    const { filters, semantic, projectId } = request as Request;
    const [q, content] = [filters.q.trim(), filters.content.trim()];
    const isNewest = begin();
    if (content) {
      const { found, ...about } = await searchContent({
        query: buildHistoryQuery(filters, projectId, { serverSide: false }),
        text: content,
        mode: filters.mode,
        texts: texts.current,
        isWanted: isNewest,
        onProgress: (latest) => isNewest() && setProgress({ ...latest, request }),
      });
      return { items: found, found: "by-content", ...about };
    }
    if (semantic && q) {
      // The likeliest of all can be left out by the filters, so the service looks within these.
      const { mode, hits, waiting } = await searchByMeaning(q, buildHistoryQuery(filters, projectId));
      return {
        items: hits,
        found: "by-meaning",
        notice: NO_RESULT_TEXTS[mode],
        waiting,
      };
    }
    // What somebody with end-to-end encryption looks for stays here, also while the key is missing.
    const query = buildHistoryQuery(filters, projectId, { serverSide: !isHistoryEncrypted() });
    const isPrivate = await opensPrivateList();
    const isLocked = isHistoryEncrypted() && !isPrivate;
    // Without filters the list also opens when there is no connection. A private list is kept elsewhere.
    const load = <T>(ask: () => Promise<T>) =>
      cursor || isHistoryEncrypted() || hasActiveFilter(filters)
        ? ask()
        : loadOrRecall(nameOfList(projectId), ask);
    if (isPrivate && !projectId && !hasActiveFilter(filters)) {
      const newest = await loadNewestPrivate(FIRST_PAGE).catch(() => undefined);
      if (newest) return { items: newest };
    }
    // The service looks for parts of a title only, and knows no title of an end-to-end encrypted conversation.
    if (isPrivate || (q && !query.q))
      return { items: (await load(() => loadWholeList(query, isNewest))).hits, isLocked };
    const page = await load(() => searchHistory({ ...query, cursor })).catch(async (failure: unknown) => {
      // A browser that has never shown this list knows the sidebar's.
      const isWhole = !cursor && !projectId && !hasActiveFilter(filters) && isConnectionFailure(failure);
      const hits = isWhole ? await recallAnswer<HistoryListItem[]>(RECENT) : undefined;
      return hits ? { hits, cursor: undefined } : Promise.reject(failure);
    });
    return { items: page.hits, cursor: page.cursor, isLocked };
  }

  const list = usePagedList(loadPage, {
    key: request,
    enabled: request !== undefined,
    moreFailedText: "Failed to load more history",
  });
  useWindowEvent(CONVERSATIONS_CHANGED, () => {
    void choices.reload();
    // Titles and dates may have been decrypted meanwhile. Another list would lose its further pages.
    if (isHistoryEncrypted() && !request?.filters.content) void list.reload();
  });

  // It may be an earlier answer that stood in for a lost connection's. A longer list would lose its further pages.
  useWindowEvent("online", () => {
    if (isHistoryEncrypted() || (list.data?.items.length ?? 0) <= FIRST_PAGE) void list.reload();
  });

  const isTitleSearch =
    request !== undefined &&
    !request.semantic &&
    request.filters.q.trim() !== "" &&
    request.filters.content.trim() === "";
  const beginMessages = useLatest();
  /** Who looks for a title may as well mean a word of the messages, so these are searched next. */
  const inMessages = useLoad(
    () => {
      const { filters, projectId } = request as Request;
      const isNewest = beginMessages();
      return searchContent({
        query: buildHistoryQuery(filters, projectId, { serverSide: false }),
        text: filters.q.trim(),
        mode: filters.mode,
        texts: texts.current,
        isWanted: isNewest,
        onProgress: (latest) => isNewest() && setProgress({ ...latest, request }),
      });
    },
    { key: request, enabled: isTitleSearch && list.data !== undefined },
  );

  /** Brings in what the filters leave beyond the loaded pages. */
  async function loadAll(): Promise<readonly HistoryListItem[]> {
    if (!list.hasMore || !request) return list.data?.items ?? [];
    const serverSide = !isHistoryEncrypted();
    const { hits } = await loadWholeList(
      buildHistoryQuery(request.filters, request.projectId, { serverSide }),
    );
    list.setData({ items: hits });
    return hits;
  }

  return {
    ...list,
    loadAll,
    choices: choices.data ?? NO_CHOICES,
    request,
    /** Of a search in the messages that is still under way. */
    progress:
      (list.data ? inMessages.loading : !list.error) && progress?.request === request ? progress : undefined,
    /** Whether a searched title is still looked for in the messages. */
    isSearching: inMessages.loading,
    /** The conversations with the searched title's words in their messages; undefined until all are searched. */
    inMessages: inMessages.data,
  };
}
