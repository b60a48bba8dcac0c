/** Where the account's calls went, inside the EU or out of it, with the signed file that says the same. */

import { useState } from "react";
import type { ReportPeriod } from "#common/api/usage/periods.ts";
import type { VendorResidency } from "#common/api/usage/reports.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, type Column, DataTable, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { HashLine, ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatCompactCount } from "../../../lib/format.ts";
import { euReportUrl, loadEuReport } from "../api.ts";
import { ReportPeriodPicker } from "./ReportPeriodPicker.tsx";
import { REPORT_FAILURE } from "./reportParts.ts";

/**
 * Shows for a chosen period how many calls stayed with vendors in the EU and how many left it, in
 * total and by vendor, along with the report's hash and public key. EuCompliance holds the period
 * and gives it both to the load and to the link for the CSV, so page and file are asked for the
 * same span. Residency and legal basis are shown as the service states them, and nothing is worked
 * out here.
 */
const COLUMNS: Column<VendorResidency>[] = [
  { key: "vendor", header: "Vendor", cell: (row) => vendorLabel(row.vendor) || "unknown" },
  {
    key: "residency",
    header: "Residency",
    // The flag alone decides the badge. Neither the vendor's name nor the jurisdiction is looked
    // at, so a new vendor needs no change here.
    cell: (row) =>
      row.eu_resident ? <Badge tone="good">EU/EEA</Badge> : <Badge tone="warning">Non-EU</Badge>,
  },
  { key: "basis", header: "GDPR Legal Transfer Basis", cell: (row) => row.jurisdiction },
  { key: "calls", header: "Calls", numeric: true, cell: (row) => row.calls },
  {
    key: "tokens",
    header: "Tokens",
    numeric: true,
    // Added first and shortened afterwards, so 600 in and 700 out are formatted as the one number
    // 1300.
    cell: (row) => formatCompactCount(row.tokens_in + row.tokens_out),
  },
];

export function EuCompliance() {
  const [from, setFrom] = useState<ReportPeriod>("30d");
  // The arrow function is a new one at every render and can't show whether anything changed; the
  // key can, as it differs only when the period does.
  const report = useLoad(() => loadEuReport(from), { key: from });
  // The link to the CSV stands outside ReportState, so it can be used while the figures are
  // loading or after they failed. With rel="noopener" the new tab gets no handle on this page.
  return (
    <ReportSection
      title="European Regulatory Compliance (EU AI Act Art. 12 · GDPR Art. 30 & 46 · NIS2/DORA)"
      note="Cryptographically verifiable AI vendor residency, cross-border SCC tracking, and Art. 12 automatic event logging"
    >
      <div className="report-toolbar">
        <ReportPeriodPicker value={from} onPick={setFrom} />
        <a className="button button--s" href={euReportUrl(from)} target="_blank" rel="noopener">
          Download Signed EU CSV
        </a>
      </div>
      <ReportState of={report} failure={REPORT_FAILURE}>
        {({ summary, vendors, report_sha256, public_key }) => (
          <>
            <StatGrid>
              <StatTile label="EU AI Act Art. 12 Logged Calls" value={summary.total_calls.toLocaleString()} />
              <StatTile label="EU/EEA Native Calls" value={summary.eu_resident_calls.toLocaleString()} />
              <StatTile
                label="Third-Country (GDPR Art. 46 SCC)"
                value={summary.cross_border_scc_calls.toLocaleString()}
              />
            </StatGrid>
            <div>
              <HashLine label="Report Integrity SHA-256:" value={report_sha256} />
              <HashLine label="Ed25519 public key:" value={public_key} />
            </div>
            <DataTable
              label="Vendors"
              columns={COLUMNS}
              rows={vendors}
              rowKey={(row) => row.vendor}
              empty="No vendor calls recorded in this window."
            />
            <p className="note">
              Contracts with vendors, such as standard contractual clauses, are the operator's to check.
            </p>
          </>
        )}
      </ReportState>
    </ReportSection>
  );
}
