/** Loads the history in one of three ways: the service's list, its search by meaning, or the search of contents here. */
import { useState } from "react";
import type { HistoryListItem } from "#common/api/history.ts";
import { useLatest } from "#ui/index.ts";
import { ENCRYPTION_KEY_CHANGED } from "../../../lib/crypto/contentKey.ts";
import { type ListPage, usePagedList } from "../../../lib/usePagedList.ts";
import { useSettledValue } from "../../../lib/useSettledValue.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { searchByMeaning, searchHistory } from "../api.ts";
import { searchContent } from "./contentSearch.ts";
import { buildHistoryQuery, createMatcher, type HistoryFilters } from "./filters.ts";

interface HistoryPage extends ListPage<HistoryListItem> {
  found?: "by-meaning" | "by-content";
  /** Why the result may lack something. */
  notice?: string | undefined;
  /** How many conversations are found by their words only, so far. */
  waiting?: number;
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

const withNew = (known: string[], values: (string | null | undefined)[]) => [
  ...new Set([...known, ...values.filter((value): value is string => Boolean(value))]),
];

export function useHistoryList(wanted: Request) {
  const [keyChanges, setKeyChanges] = useState(0);
  useWindowEvent(ENCRYPTION_KEY_CHANGED, () => setKeyChanges((count) => count + 1));
  const [request] = useSettledValue({ ...wanted, keyChanges }, 250);
  const [known, setKnown] = useState({ vendors: [] as string[], models: [] as string[] });
  const begin = useLatest();

  const learnOptions = (hits: HistoryListItem[]) =>
    setKnown(({ vendors, models }) => ({
      vendors: withNew(
        vendors,
        hits.map(({ vendor }) => vendor),
      ),
      models: withNew(
        models,
        hits.map(({ model }) => model),
      ),
    }));

  async function loadPage(cursor?: string): Promise<HistoryPage> {
    const { filters, semantic, projectId } = request as Request;
    const [q, content] = [filters.q.trim(), filters.content.trim()];
    const isNewest = begin();
    if (content) {
      const query = buildHistoryQuery(filters, projectId, { serverSide: false, limit: 200 });
      const { searched, found, notice } = await searchContent(
        query,
        createMatcher(content, filters.mode),
        isNewest,
      );
      learnOptions(searched);
      return { items: found, found: "by-content", notice };
    }
    if (semantic && q) {
      const { mode, hits, waiting } = await searchByMeaning(q);
      return { items: hits, found: "by-meaning", notice: NO_RESULT_TEXTS[mode], waiting };
    }
    // A list that is narrowed to one vendor or model would never show the others to choose from.
    const lacksOptions =
      !cursor &&
      (filters.vendor !== "all" || filters.model !== "all") &&
      !(known.vendors.length && known.models.length);
    const [page, unnarrowed] = await Promise.all([
      searchHistory({ ...buildHistoryQuery(filters, projectId), cursor }),
      lacksOptions
        ? searchHistory(buildHistoryQuery(filters, projectId, { includeVendorModel: false }))
        : undefined,
    ]);
    learnOptions([...page.hits, ...(unnarrowed?.hits ?? [])]);
    return { items: page.hits, cursor: page.cursor };
  }

  const list = usePagedList(loadPage, {
    key: request,
    enabled: request !== undefined,
    moreFailedText: "Failed to load more history",
  });
  return { ...list, known, request };
}
