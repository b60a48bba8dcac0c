/** The calls that the service finds for a period and some filters, page by page, and all of them for a file. */
import type { ActivityRow } from "#common/api/usage/activity.ts";
import { downloadText, useAction, useLoad } from "#ui/index.ts";
import { resolveTimeRange } from "../../../lib/timeRanges.ts";
import { loadActivityPage } from "../api.ts";
import { type ActivityFilters, type ActivityQuery, toActivityQuery } from "./activityFilters.ts";

function downloadRows(rows: readonly ActivityRow[]): void {
  // One moment serves both the time inside the file and the number in its name, so the two agree.
  const now = new Date();
  const file = {
    tesk_activity: "0.1.0",
    format: "Tesk-activity/1.0",
    exported_at: now.toISOString(),
    source: "corvane",
    rows,
  };
  downloadText(`corvane-activity-${now.getTime()}.json`, JSON.stringify(file, null, 2), "application/json");
}

async function loadAll(query: ActivityQuery): Promise<ActivityRow[]> {
  const rows: ActivityRow[] = [];
  // `after` is undefined both before the first page and past the last, and `isFirst` tells these
  // apart. Pages are loaded in turn because each one names the next: if the first gives "a" and
  // the second gives nothing, there are two requests.
  for (let after: string | undefined, isFirst = true; isFirst || after; isFirst = false) {
    const page = await loadActivityPage({ ...query, after });
    rows.push(...page.rows);
    after = page.next;
  }
  return rows;
}

export function useActivity(range: string, filters: ActivityFilters) {
  const query = toActivityQuery(filters);
  // A function, so that the range is resolved when a request is made and not when the component
  // renders.
  const inPeriod = () => ({ ...query, since: resolveTimeRange(range).since ?? undefined });
  const list = useLoad(
    async () => {
      // Kept beside the rows so that loadNextPage can ask with the same start and filters as the
      // first page, without resolving the range again.
      const asked = inPeriod();
      return { asked, ...(await loadActivityPage(asked)) };
    },
    { key: range, revision: JSON.stringify(query) },
  );
  const [more, download] = [useAction(), useAction()];

  async function loadNextPage() {
    const { asked, next } = list.data ?? {};
    const page = await loadActivityPage({ ...asked, after: next });
    // The list may have changed while the page was on its way. Its rows are added only if the list
    // still ends at the cursor that was asked for; otherwise they are dropped, so that no page is
    // added twice.
    list.setData((shown) =>
      shown.next === next ? { ...shown, next: page.next, rows: [...shown.rows, ...page.rows] } : shown,
    );
  }

  return {
    list,
    more,
    loadMore: () => more.run(loadNextPage),
    download,
    /** Every call that the period and the filters name, also those that are not loaded yet. */
    exportJson: () => download.run(async () => downloadRows(await loadAll(inPeriod())), "The export failed."),
  };
}
