/** The whole list that some filters leave, for what the service can't look for: patterns, and words inside messages. */
import type { HistoryListItem } from "#common/api/history.ts";
import { loadPrivateList, opensPrivateList } from "../../../lib/history/privateList.ts";
import { type HistoryQuery, searchHistory } from "../api.ts";

const PAGE = 500;

/** As the service filters a list that it can read. */
function matchesQuery(item: HistoryListItem & { project_id?: string | null }, query: HistoryQuery): boolean {
  const { tool, vendor, model, privacy, tesk_project_id, from, to } = query;
  const time = Date.parse(item.updated_at);
  return (
    (!tool || item.tool === tool) &&
    (!vendor || item.vendor === vendor) &&
    (!model || item.model === model) &&
    (!privacy || item.privacy === privacy) &&
    (!tesk_project_id || item.project_id === tesk_project_id) &&
    (!from || time >= Date.parse(from)) &&
    (!to || time <= Date.parse(to))
  );
}

/**
 * As the service has it: titles that are encrypted end to end stay so. Not complete when the service repeats itself.
 * Ends early once `isWanted` says no.
 */
export async function loadServiceList(
  query: HistoryQuery,
  isWanted = () => true,
  search = searchHistory,
): Promise<{ hits: HistoryListItem[]; complete: boolean }> {
  const hits: HistoryListItem[] = [];
  const seen = new Set<string>();
  let cursor: string | undefined;
  do {
    if (cursor) seen.add(cursor);
    const page = await search({ ...query, limit: PAGE, cursor });
    hits.push(...page.hits);
    cursor = page.cursor || undefined;
  } while (cursor && !seen.has(cursor) && isWanted());
  return { hits, complete: !cursor };
}

/** As `loadServiceList`, with titles that this browser can decrypt. */
export async function loadWholeList(query: HistoryQuery, isWanted?: () => boolean) {
  if (await opensPrivateList())
    return { hits: (await loadPrivateList()).filter((item) => matchesQuery(item, query)), complete: true };
  return loadServiceList(query, isWanted);
}
