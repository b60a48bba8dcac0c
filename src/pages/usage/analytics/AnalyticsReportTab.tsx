/** The place of generated reports, which do not exist yet. */
import { useState } from "react";
import { capitalize } from "#common/text.ts";
import { Notice } from "#ui/index.ts";
import { PillSelector, ReportSection } from "../../../components/report/index.ts";

/**
 * Shows a selector over four kinds of report and a notice in place of any result; the chosen kind
 * goes no further than the command named in that notice. Each label is made from its key, as
 * "Weekly" from "weekly".
 */
const REPORT_KINDS = ["weekly", "topics", "gaps", "compare"].map((key) => ({ key, label: capitalize(key) }));

export function AnalyticsReportTab() {
  // The first value has to be one of the keys in REPORT_KINDS, or no pill would match it.
  const [kind, setKind] = useState("weekly");
  return (
    <ReportSection
      title="AI-powered report"
      note="Requires shared encryption. With end-to-end encryption, use the command line with your own API key."
    >
      <PillSelector label="Kind of report" options={REPORT_KINDS} value={kind} onChange={setKind} />
      <Notice title="Coming soon">
        AI reports are in development. So is{" "}
        <code className="report-mono">dw analytics report --type {kind}</code> in the CLI.
      </Notice>
    </ReportSection>
  );
}
