/** What people reported under "Ask Corvane", for the operator. */
import { Check } from "lucide-react";
import type { ListedBugReport } from "#common/api/admin/bugReports.ts";
import { Disclosure, PaneEmptyState, SvgIcon, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { loadBugReports } from "./api.ts";
import "./bugReports.css";

/**
 * Keyed by the values of `report.severity`, so `ReportRow` can look up its wording directly. A new
 * severity needs an entry here, as the lookup has no fallback.
 */
const SEVERITIES = { blocks_me: "blocks their work", annoying: "annoying", cosmetic: "cosmetic" };

/**
 * Shows one report. The block for `expected` is left out when that text is empty or absent.
 * `diagnostics` and `context` are spread into one object before they are printed, so a key that
 * both hold shows the value from `context`, and an absent `context` adds nothing.
 */
function ReportRow({ at, email, report }: ListedBugReport) {
  const { happened, expected, severity, diagnostics, context } = report;
  return (
    <li>
      <p className="note">{`${new Date(at).toLocaleString()} · ${email} · ${SEVERITIES[severity]}`}</p>
      <p className="bug-report__text">{happened}</p>
      {expected && (
        <p className="bug-report__text">
          <strong>Expected:</strong> {expected}
        </p>
      )}
      <Disclosure summary={context ? "Diagnostics and conversation" : "Diagnostics"}>
        <pre className="code bug-report__text">{JSON.stringify({ ...diagnostics, ...context }, null, 2)}</pre>
      </Disclosure>
    </li>
  );
}

/**
 * The row's key joins the time with the client's id, so two clients that report at the same moment
 * still get different keys.
 */
export default function BugReports() {
  const reports = useLoad(loadBugReports);
  return (
    <ReportPage title="Bug Reports" lead="What people reported under “Ask Corvane”, the latest first.">
      <ReportState of={reports} loading="Loading reports…">
        {(items) =>
          items.length === 0 ? (
            <PaneEmptyState icon={<SvgIcon of={Check} />} text="Nobody has reported anything." />
          ) : (
            <ul className="report-list">
              {items.map((item) => (
                <ReportRow key={`${item.at} ${item.report.client_id}`} {...item} />
              ))}
            </ul>
          )
        }
      </ReportState>
    </ReportPage>
  );
}
