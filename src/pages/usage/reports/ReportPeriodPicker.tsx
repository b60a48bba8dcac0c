/** The period of a report that is handed on: days back from today, or a quarter, which can be reported again. */
import type { ReportPeriod } from "#common/api/usage/periods.ts";
import { PillSelector, QuarterSelect } from "../../../components/report/index.ts";
import { REPORT_WINDOWS } from "./reportParts.ts";

export const ReportPeriodPicker = ({
  value,
  onPick,
}: {
  value: ReportPeriod;
  onPick(period: ReportPeriod): void;
}) => (
  <>
    <PillSelector<ReportPeriod> label="Window" options={REPORT_WINDOWS} value={value} onChange={onPick} />
    <QuarterSelect value={value} onPick={onPick} />
  </>
);
