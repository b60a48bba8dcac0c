/** Usage statistics: twelve panels, each with figures of its own. */
import type { ComponentType } from "react";
import { capitalize } from "#common/text.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { ReportPage } from "../../components/report/index.ts";
import { AnalyticsActivityTab } from "./analytics/AnalyticsActivityTab.tsx";
import { AnalyticsCohortTab } from "./analytics/AnalyticsCohortTab.tsx";
import { AnalyticsFinopsTab } from "./analytics/AnalyticsFinopsTab.tsx";
import { AnalyticsLatencyTab } from "./analytics/AnalyticsLatencyTab.tsx";
import { AnalyticsLearningTab } from "./analytics/AnalyticsLearningTab.tsx";
import { AnalyticsPersonalTab } from "./analytics/AnalyticsPersonalTab.tsx";
import { AnalyticsPrivacyTab } from "./analytics/AnalyticsPrivacyTab.tsx";
import { AnalyticsQualityTab } from "./analytics/AnalyticsQualityTab.tsx";
import { AnalyticsReportTab } from "./analytics/AnalyticsReportTab.tsx";
import { AnalyticsSavingsTab } from "./analytics/AnalyticsSavingsTab.tsx";
import { AnalyticsSpendTab } from "./analytics/AnalyticsSpendTab.tsx";
import { AnalyticsTraceTab } from "./analytics/AnalyticsTraceTab.tsx";
import { PanelTabs } from "./PanelTabs.tsx";

/**
 * The label is derived from the id, so "privacy" is shown as "Privacy" and renaming an id also
 * renames its tab. Panel is passed as a component, not as an element, so building the list renders
 * nothing.
 */
const tab = (id: string, Panel: ComponentType) => ({ id, label: capitalize(id), Panel });

/**
 * The array order is the order handed to PanelTabs. Ids have to stay distinct, since they are what
 * tells one tab from another. Being built once at module level, the list keeps its identity
 * between renders.
 */
const ANALYTICS_TABS = [
  tab("personal", AnalyticsPersonalTab),
  tab("savings", AnalyticsSavingsTab),
  tab("activity", AnalyticsActivityTab),
  tab("quality", AnalyticsQualityTab),
  tab("latency", AnalyticsLatencyTab),
  tab("spend", AnalyticsSpendTab),
  tab("finops", AnalyticsFinopsTab),
  tab("ai report", AnalyticsReportTab),
  tab("privacy", AnalyticsPrivacyTab),
  tab("learning", AnalyticsLearningTab),
  tab("trace", AnalyticsTraceTab),
  tab("cohort", AnalyticsCohortTab),
] as const;

/**
 * It holds no state or data of its own: each panel is given no props from here and has to get its
 * figures itself.
 */
export default function Analytics() {
  return (
    <ReportPage>
      <PageHeader title="Analytics" />
      <PanelTabs label="Analytics" tabs={ANALYTICS_TABS} />
    </ReportPage>
  );
}
