/** The account's latest notifications. */
import { PaneEmptyState, useLoad } from "#ui/index.ts";
import { ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatDateTime } from "../../../lib/format.ts";
import { loadNotifications } from "../api.ts";
import { REPORT_FAILURE } from "./reportParts.ts";

/**
 * Asks for at most fifty notifications and lets ReportState decide when there is data to draw; a
 * loaded but empty list gets a sentence instead of a bare list. A notification without a title
 * shows its body as the line, and one without either reads "Notification". The body is added
 * beneath only where a title already fills the line, so no text appears twice.
 */
export function ActivityReport() {
  const loaded = useLoad(() => loadNotifications({ limit: 50 }));
  return (
    <ReportSection title="Recent activity">
      <ReportState of={loaded} failure={REPORT_FAILURE}>
        {(notifications) =>
          notifications.length === 0 ? (
            <PaneEmptyState text="No activity yet." />
          ) : (
            <ul className="report-list report-list--tight">
              {notifications.map(({ id, title, body, created_at }) => (
                <li key={id}>
                  <p className="report-line">
                    <span className="report-line__grow">{title || body || "Notification"}</span>
                    <time className="note">{formatDateTime(created_at)}</time>
                  </p>
                  {title && body && <p className="note">{body}</p>}
                </li>
              ))}
            </ul>
          )
        }
      </ReportState>
    </ReportSection>
  );
}
