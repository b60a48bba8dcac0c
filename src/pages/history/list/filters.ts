/** The history's filters: how they stand in the address, what the service is asked, and how texts are matched. */

import type { HistoryListItem } from "#common/api/history.ts";
import { createTextMatcher, TEXT_MATCHES, type TextMatch } from "#common/chat/messageText.ts";
import { foldForSearch, readSearch } from "#common/foldText.ts";
import { DAY_MS } from "#common/periods.ts";
import type { HistoryQuery } from "../api.ts";

export const DEFAULT_FILTERS = {
  q: "",
  content: "",
  tool: "all",
  vendor: "all",
  model: "all",
  privacy: "all",
  date: "all",
  from: "",
  to: "",
  mode: "contains",
};
export type HistoryFilters = typeof DEFAULT_FILTERS;
const FILTER_NAMES = Object.keys(DEFAULT_FILTERS) as (keyof HistoryFilters)[];

export const HISTORY_DATE_RANGES: readonly { value: string; label: string; days?: number }[] = [
  { value: "all", label: "Any time" },
  { value: "24h", label: "Past 24h", days: 1 },
  { value: "7d", label: "Past 7 days", days: 7 },
  { value: "30d", label: "Past 30 days", days: 30 },
  { value: "90d", label: "Past 90 days", days: 90 },
  { value: "custom", label: "Custom range…" },
];
export const HISTORY_PRIVACY_LEVELS = ["private", "personal", "team", "project", "public"];

export const readFilters = (params: URLSearchParams): HistoryFilters =>
  Object.fromEntries(
    FILTER_NAMES.map((name) => [name, params.get(name) || DEFAULT_FILTERS[name]]),
  ) as HistoryFilters;

/** Parameters that are no filter stay. */
export function writeFilters(params: URLSearchParams, filters: HistoryFilters): URLSearchParams {
  const next = new URLSearchParams(params);
  for (const name of FILTER_NAMES) {
    const applies = filters.date === "custom" || (name !== "from" && name !== "to");
    const value = filters[name].trim();
    if (applies && value !== DEFAULT_FILTERS[name]) next.set(name, value);
    else next.delete(name);
  }
  return next;
}

export const hasActiveFilter = (filters: HistoryFilters): boolean =>
  FILTER_NAMES.some(
    (name) => !["mode", "from", "to"].includes(name) && filters[name] !== DEFAULT_FILTERS[name],
  );

/** Days are those of the browser, which writes the list's times by them too. */
function dateBounds({ date, from, to }: HistoryFilters): Pick<HistoryQuery, "from" | "to"> {
  const iso = (time: number) => (Number.isNaN(time) ? undefined : new Date(time).toISOString());
  const at = (day: string, clock: string) => iso(Date.parse(`${day}T${clock}`));
  if (date === "custom") return { from: at(from, "00:00:00.000"), to: at(to, "23:59:59.999") };
  const days = HISTORY_DATE_RANGES.find(({ value }) => value === date)?.days;
  return days ? { from: iso(Date.now() - days * DAY_MS) } : {};
}

export function buildHistoryQuery(
  filters: HistoryFilters,
  projectId: string | null,
  { serverSide = true, limit = 50 } = {},
): HistoryQuery {
  const chosen = (value: string) => (value === "all" ? undefined : value);
  return {
    q: (serverSide && filters.mode === "contains" && filters.q.trim()) || undefined,
    tool: chosen(filters.tool),
    vendor: chosen(filters.vendor),
    model: chosen(filters.model),
    privacy: chosen(filters.privacy),
    tesk_project_id: projectId || undefined,
    ...dateBounds(filters),
    limit,
  };
}

/** Undefined for a pattern, which only the browser tries. */
export const textMatchOf = (mode: string): TextMatch | undefined =>
  mode === "regex" ? undefined : (TEXT_MATCHES.find((match) => match === mode) ?? "contains");

/** Compiles the test once for a whole search. It ignores case and accents, but in a pattern of one's own; an invalid pattern matches nothing. */
export function createMatcher(needle: string, mode: string): (text: string) => boolean {
  if (needle === "") return () => true;
  const match = textMatchOf(mode);
  if (match) return createTextMatcher(needle, match);
  try {
    const pattern = new RegExp(needle, "i");
    return (text) => pattern.test(text);
  } catch {
    return () => false;
  }
}

/** As the service finds titles: by their words in any order, and by the tool's name. */
function createTitleMatcher(typed: string, mode: string) {
  if (textMatchOf(mode) !== "contains") {
    const matches = createMatcher(typed, mode);
    return (title: string, tool: string) => matches(title) || matches(tool);
  }
  const words = readSearch(typed).words;
  return (title: string, tool: string) => {
    const text = foldForSearch(`${title}\n${tool}`);
    return words.every((word) => text.includes(word));
  };
}

/** Narrows a loaded list while the next load is still to come, and applies the modes that the service lacks. */
export function filterLoaded(
  hits: readonly HistoryListItem[],
  filters: HistoryFilters,
  found: string | undefined,
) {
  const matchesTitle = createTitleMatcher(found === "by-meaning" ? "" : filters.q.trim(), filters.mode);
  const matchesSummary = createMatcher(found === "by-content" ? "" : filters.content.trim(), "contains");
  return hits.filter(
    ({ id, title, tool, summary = "", key_topics = [] }) =>
      matchesTitle(title || id, tool) && matchesSummary([summary, key_topics].flat().join(" ")),
  );
}
