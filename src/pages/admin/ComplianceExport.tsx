/** Downloads the safety events of all accounts for one framework and period. */
import { useState } from "react";
import type { ComplianceExportChoice } from "#common/api/admin/compliance.ts";
import { COMPLIANCE_REGULATIONS, type Regulation } from "#common/usage.ts";
import { Button, downloadBlob } from "#ui/index.ts";
import { PillSelector, QuarterSelect, ReportPage, ReportSection } from "../../components/report/index.ts";
import { fetchComplianceExport } from "./api.ts";

/**
 * As a `Record` over `Regulation`, this fails to compile when a regulation has no label. The order
 * of the choices comes from `COMPLIANCE_REGULATIONS`, not from here.
 */
const REGULATION_LABELS: Record<Regulation, string> = {
  "GDPR-ART30-EU-AI-ACT-ART12-NIS2-DORA": "All EU Frameworks (GDPR + EU AI Act + NIS2/DORA)",
  "EU-AI-ACT-ART12": "EU AI Act (Article 12 Event Logging)",
  "GDPR-ART30": "GDPR (Article 30 RoPA & Access)",
  "NIS2-DORA": "NIS2 & DORA (Operational Resilience)",
  ISO27001: "ISO/IEC 27001 (Annex A)",
};
/**
 * Each key is the number of days that goes into the choice as it stands. None is 0, because the
 * page passes 0 to the selector to mark no period at all.
 */
const PERIODS = [30, 60, 90, 365].map((days) => ({ key: days, label: `${days} days` }));
/**
 * `as const` keeps the literal types, without which a key would be a plain string and not fit
 * `choice.format`. The key also becomes the saved file's extension.
 */
const FORMATS = (["csv", "json", "jsonl"] as const).map((key) => ({ key, label: key.toUpperCase() }));

/**
 * Fetches the file and hands it to the browser under a name built from the choice. A rejected
 * fetch becomes `undefined`, and then nothing is saved. GDPR-ART30 over 90 days as CSV gives
 * "compliance-export-gdpr-art30-90d.csv".
 */
async function download(choice: ComplianceExportChoice): Promise<void> {
  const file = await fetchComplianceExport(choice).catch(() => undefined);
  const { regulation, quarter, days, format } = choice;
  // A chosen quarter takes precedence over the days, which stay in the choice beside it.
  const period = quarter?.toLowerCase() ?? `${days}d`;
  if (file) downloadBlob(`compliance-export-${regulation.toLowerCase()}-${period}.${format}`, file);
}

/**
 * Picking a number of days clears the quarter, as a quarter left in place would still decide the
 * file's name and keep all the pills unselected. Picking a quarter leaves `days` as it was.
 */
export default function ComplianceExport() {
  const [choice, setChoice] = useState<ComplianceExportChoice>({
    format: "csv",
    days: 90,
    regulation: COMPLIANCE_REGULATIONS[0],
  });
  return (
    <ReportPage
      title="Compliance Export"
      lead="Includes all team members' safety events for the selected period."
    >
      <ReportSection title="Date range">
        <div className="row">
          <PillSelector
            label="Date range"
            options={PERIODS}
            value={choice.quarter ? 0 : choice.days}
            onChange={(days) => setChoice({ ...choice, days, quarter: undefined })}
          />
          <QuarterSelect
            value={choice.quarter ?? ""}
            onPick={(quarter) => setChoice({ ...choice, quarter })}
          />
        </div>
      </ReportSection>
      <ReportSection title="Regulatory framework">
        <PillSelector
          label="Regulatory framework"
          vertical
          options={COMPLIANCE_REGULATIONS.map((key) => ({ key, label: REGULATION_LABELS[key] }))}
          value={choice.regulation}
          onChange={(regulation) => setChoice({ ...choice, regulation })}
        />
      </ReportSection>
      <ReportSection title="Format">
        <PillSelector
          label="Format"
          options={FORMATS}
          value={choice.format}
          onChange={(format) => setChoice({ ...choice, format })}
        />
      </ReportSection>
      <div className="row">
        <Button variant="primary" onClick={() => download(choice)}>
          Download export
        </Button>
      </div>
    </ReportPage>
  );
}
