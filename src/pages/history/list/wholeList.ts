/** The whole list that some filters leave, for what the service can't look for: patterns, and words inside messages. */
import type { HistoryListItem } from "#common/api/history.ts";
import { loadPrivateList, opensPrivateList, type PrivateListItem } from "../../../lib/history/privateList.ts";
import { type HistoryQuery, searchHistory } from "../api.ts";

const PAGE = 500;

/** As the service filters a list that it can read. */
function matchesQuery(item: PrivateListItem, query: HistoryQuery): boolean {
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

/** Not complete when the service repeats itself. Ends early once `isWanted` says no. */
export async function loadWholeList(
  query: HistoryQuery,
  isWanted = () => true,
): Promise<{ hits: HistoryListItem[]; complete: boolean }> {
  if (await opensPrivateList())
    return { hits: (await loadPrivateList()).filter((item) => matchesQuery(item, query)), complete: true };
  const hits: HistoryListItem[] = [];
  const seen = new Set<string>();
  let cursor: string | undefined;
  do {
    if (cursor) seen.add(cursor);
    const page = await searchHistory({ ...query, limit: PAGE, cursor });
    hits.push(...page.hits);
    cursor = page.cursor || undefined;
  } while (cursor && !seen.has(cursor) && isWanted());
  return { hits, complete: !cursor };
}
