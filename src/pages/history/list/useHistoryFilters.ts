/** The filters, mirrored in the page's address. A change replaces the history entry, so Back leaves the page. */
import { useState } from "react";
import { NavigationType, useLocation, useNavigationType, useSearchParams } from "react-router";
import { type HistoryFilters, readFilters, writeFilters } from "./filters.ts";

export function useHistoryFilters() {
  const [params, setParams] = useSearchParams();
  const location = useLocation();
  const [filters, setFilters] = useState(() => readFilters(params));
  const [readAt, setReadAt] = useState(location);

  // The page's own rewrite arrives late and trimmed: reading it back would swallow what was typed meanwhile.
  const isOwnRewrite = useNavigationType() === NavigationType.Replace && location.state?.historyFilters;
  if (readAt !== location) {
    setReadAt(location);
    if (!isOwnRewrite) setFilters(readFilters(params));
  }

  function changeFilters(change: Partial<HistoryFilters>): void {
    const next = { ...filters, ...change };
    setFilters(next);
    setParams(writeFilters(params, next), { replace: true, state: { historyFilters: true } });
  }

  return { filters, changeFilters, projectId: params.get("tesk_project_id") };
}
