/** The tools that ran for the account. */
import { Download } from "lucide-react";
import { useState } from "react";
import { Button, downloadBlob, PaneEmptyState, SvgIcon, useAction, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { fetchToolAuditFile, loadToolAudit } from "./api.ts";
import { EventLine, VendorChoice } from "./events/eventParts.tsx";

/**
 * The chosen vendor is both the argument and the key of the load. The narrowing is left to
 * loadToolAudit: this component draws each event it gets and filters none.
 */
export default function ToolAudit() {
  const [vendor, setVendor] = useState("");
  const audit = useLoad(() => loadToolAudit(vendor), { key: vendor });
  // The export has an action of its own, so it runs apart from the load of the list. Its file is
  // fetched on the click and is not built from the events on the page.
  const download = useAction();
  // The vendor choice sits outside ReportState, so it stays in reach when the list is empty or
  // still loading.
  return (
    <ReportPage
      title="Tool audit"
      actions={
        <>
          <VendorChoice events={audit.data} value={vendor} onChange={setVendor} />
          <Button
            onClick={() =>
              download.run(async () => downloadBlob("tool-audit.jsonl", await fetchToolAuditFile()))
            }
          >
            <SvgIcon of={Download} small /> Export JSONL
          </Button>
        </>
      }
    >
      <ReportState of={audit}>
        {(events) =>
          events.length === 0 ? (
            <PaneEmptyState text="No tool calls recorded yet." />
          ) : (
            <ul className="report-list report-list--tight">
              {events.map((event, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: events have no id, and their lines hold no state
                <li key={index}>
                  <p className="report-line">
                    <EventLine event={event} showsDay />
                  </p>
                </li>
              ))}
            </ul>
          )
        }
      </ReportState>
    </ReportPage>
  );
}
