/** What the panels of the analytics page share. */
import { type ReactNode, useState } from "react";
import { LoadingState, PaneEmptyState, useLoad } from "#ui/index.ts";
import { PillSelector, ReportSection, ReportState } from "../../../components/report/index.ts";

export const ANALYTICS_FAILURE = "Failed to load analytics";

export const NoData = () => <PaneEmptyState text="No data yet — sync some conversations first" />;

const DAYS = ([7, 30, 90] as const).map((days) => ({ key: days, label: `${days}d` }));
type Days = (typeof DAYS)[number]["key"];

export interface DayPanelProps<Data> {
  title: string;
  load(days: Days): Promise<Data>;
  failure?: string;
  children(data: Data): ReactNode;
}

/** A panel with a switch for 7, 30 or 90 days. After a failure the last figures stay, below the failure line. */
export function DayPanel<Data>({ title, load, failure = ANALYTICS_FAILURE, children }: DayPanelProps<Data>) {
  const [days, setDays] = useState<Days>(30);
  const figures = useLoad(() => load(days), { revision: days });
  return (
    <>
      <ReportSection
        title={title}
        actions={<PillSelector label="Days" options={DAYS} value={days} onChange={setDays} />}
      />
      {figures.loading ? (
        <LoadingState label="Loading..." />
      ) : (
        <ReportState of={figures} failure={failure}>
          {children}
        </ReportState>
      )}
    </>
  );
}
