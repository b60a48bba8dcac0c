/** The account's calls to models and tools, day by day. An event opens to its excerpt. */
import { useState } from "react";
import { Link } from "react-router";
import { SHOWN } from "#common/usage.ts";
import { PaneEmptyState, useLoad } from "#ui/index.ts";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { usageAddress } from "../../lib/navigation/homes.ts";
import { loadTraceEvents } from "./api.ts";
import { EventLine, VendorChoice } from "./events/eventParts.tsx";
import { groupTraceEventsByDay } from "./events/traceDays.ts";

const EXCERPT_LENGTH = 500;
/**
 * A text of exactly 500 is shown whole, and one of 501 becomes its first 500 and an ellipsis. The
 * length counts UTF-16 units, not visible characters.
 */
const cutExcerpt = (text: string) =>
  text.length > EXCERPT_LENGTH ? `${text.slice(0, EXCERPT_LENGTH)}…` : text;

/**
 * The events of the chosen vendor are grouped by day, and renderDay draws a section for each
 * group. Grouping happens on each render from the loaded list, so the groups are not stored
 * anywhere.
 */
export default function TraceTimeline() {
  const [vendor, setVendor] = useState("");
  // Holding a single id means that at most one event is open on the whole page, and opening
  // another closes it.
  const [openId, setOpenId] = useState<string>();
  const trace = useLoad(() => loadTraceEvents(vendor), { key: vendor });

  const renderDay = ({ key, heading, events }: ReturnType<typeof groupTraceEventsByDay>[number]) => (
    <ReportSection key={key} title={heading}>
      <ul className="report-list report-list--tight">
        {events.map((event, position) => {
          // The day is part of the id because positions start at 0 in each day. With the position
          // alone, the first events of all days would share an id and open together.
          const id = `${key} ${position}`;
          const isOpen = id === openId;
          return (
            <li key={id}>
              <button
                type="button"
                className="report-line"
                aria-expanded={isOpen}
                onClick={() => setOpenId(isOpen ? undefined : id)}
              >
                <EventLine event={event} />
              </button>
              {isOpen && event.excerpt && <p className="report-excerpt">{cutExcerpt(event.excerpt)}</p>}
            </li>
          );
        })}
      </ul>
    </ReportSection>
  );

  // The note appears once the list reaches `SHOWN.traceEvents`, because a list of that length may
  // have been cut there. A shorter one is complete as far as that limit goes and gets no note.
  return (
    <ReportPage
      title="Trace timeline"
      actions={<VendorChoice events={trace.data} value={vendor} onChange={setVendor} />}
    >
      <ReportState of={trace}>
        {(events) =>
          events.length === 0 ? (
            <PaneEmptyState text="No trace events yet." />
          ) : (
            <>
              {events.length >= SHOWN.traceEvents && (
                <p className="note">
                  The newest {SHOWN.traceEvents} calls. <Link to={usageAddress("activity")}>Activity</Link>{" "}
                  has all those to models.
                </p>
              )}
              {groupTraceEventsByDay(events).map(renderDay)}
            </>
          )
        }
      </ReportState>
    </ReportPage>
  );
}
