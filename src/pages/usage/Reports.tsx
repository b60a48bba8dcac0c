/** Reports on usage, privacy and cost, among them those that are handed to accountants and auditors. */
import { ReportPage } from "../../components/report/index.ts";
import { PanelTabs } from "./PanelTabs.tsx";
import { ActivityReport } from "./reports/ActivityReport.tsx";
import { BreachReport } from "./reports/BreachReport.tsx";
import { CostInsights } from "./reports/CostInsights.tsx";
import { CostReport } from "./reports/CostReport.tsx";
import { EuCompliance } from "./reports/EuCompliance.tsx";
import { PrivacyReport } from "./reports/PrivacyReport.tsx";
import { UsageReport } from "./reports/UsageReport.tsx";

/**
 * The order here is the order of the tabs, and the first entry is what PanelTabs falls back to
 * when the address has no `panel` or an unknown one. The ids go into the address, as in
 * `?panel=finops` for Cost insights, so renaming one sends its old links to Usage. `as const`
 * keeps the array a tuple, which the non-empty type of the `tabs` prop requires.
 */
const REPORT_TABS = [
  { id: "usage", label: "Usage", Panel: UsageReport },
  { id: "activity", label: "Activity", Panel: ActivityReport },
  { id: "privacy", label: "Privacy", Panel: PrivacyReport },
  { id: "cost", label: "Cost", Panel: CostReport },
  { id: "finops", label: "Cost insights", Panel: CostInsights },
  { id: "eu-compliance", label: "EU Compliance", Panel: EuCompliance },
  { id: "breaches", label: "Breaches", Panel: BreachReport },
] as const;

export default function Reports() {
  return (
    <ReportPage title="Reports" lead="Usage, activity, privacy, and cost across all your AI tools">
      <PanelTabs label="Reports" tabs={REPORT_TABS} />
    </ReportPage>
  );
}
