/** What one conversation cost, call by call. */

import { Link, useParams } from "react-router";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { formatUsd } from "../../lib/format.ts";
import { loadSessionCosts, sessionCsvUrl } from "./api.ts";

/**
 * The events and totals come from one load and are handed together to the function inside
 * ReportState. The totals are shown as they arrive and are not summed from the events here, while
 * the number of calls is the length of the list. The section of costs by model is left out when
 * `by_model` has no entries, so no heading stands over an empty row.
 */
export default function SessionDetail() {
  const { id = "" } = useParams();
  // The id is passed as the key too, because the loader is a new function on each render and can't
  // by itself tell one session from another. The router can keep this component mounted when only
  // the parameter changes.
  const session = useLoad(() => loadSessionCosts(id), { key: id });
  // An event is named by the first of its model, description and type that isn't empty: `||` skips
  // an empty text as well as a missing one. `call_index` is the key of the list, so it has to be
  // unique within a session.
  return (
    <ReportPage
      title="Session cost breakdown"
      overline={
        <Link className="link" to="/app/history">
          ← History
        </Link>
      }
    >
      <ReportState of={session} failure="Failed to load session events.">
        {({ events, totals }) => (
          <>
            <StatGrid>
              <StatTile label="Total cost" value={formatUsd(totals.cost_usd)} tone="cost" />
              <StatTile
                label="Tokens from the vendor's cache"
                value={totals.tokens_from_cache.toLocaleString()}
              />
              <StatTile label="Calls" value={events.length} />
            </StatGrid>
            {Object.keys(totals.by_model).length > 0 && (
              <ReportSection title="Cost by model">
                <p className="row">
                  {Object.entries(totals.by_model).map(([model, cost]) => (
                    <Badge key={model}>{`${model}: ${formatUsd(cost)}`}</Badge>
                  ))}
                </p>
              </ReportSection>
            )}
            <ReportSection
              title={`${events.length} events`}
              actions={
                <a className="link" href={sessionCsvUrl(id)}>
                  Export CSV
                </a>
              }
            >
              <ul className="report-list report-list--tight">
                {events.map((event) => (
                  <li key={event.call_index}>
                    <p className="report-line">
                      <span className="note number">{event.call_index}</span>
                      <span className="report-line__grow">
                        {event.model || event.description || event.type}
                      </span>
                      <span className="note">{vendorLabel(event.vendor)}</span>
                      {event.tokens_from_cache > 0 && (
                        <Badge tone="good">{`${event.tokens_from_cache.toLocaleString()} from cache`}</Badge>
                      )}
                      <span className="cost">{formatUsd(event.cost_usd)}</span>
                    </p>
                  </li>
                ))}
              </ul>
            </ReportSection>
          </>
        )}
      </ReportState>
    </ReportPage>
  );
}
