/** The audit log's events for some filters, page by page. */
import { useAction, useLoad } from "#ui/index.ts";
import { type AuditListFilters, loadAuditPage } from "../api.ts";

export function useAuditEvents(filters: AuditListFilters) {
  const list = useLoad(() => loadAuditPage(filters, 0), { key: filters });
  const more = useAction();

  async function loadNextPage() {
    const next = await loadAuditPage(filters, list.data?.nextOffset ?? 0);
    list.setData(({ events }) => {
      // Calls that were made meanwhile push rows of the last page into this one.
      const oldestId = events.at(-1)?.id ?? Infinity;
      return { ...next, events: [...events, ...next.events.filter(({ id }) => id < oldestId)] };
    });
  }

  return { list, more, loadMore: () => more.run(loadNextPage, "Failed to load audit log") };
}
