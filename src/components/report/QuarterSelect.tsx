/** A calendar quarter as the period, beside the pills that count back from today. Its figures can be had again later. */
import { listQuarters, QUARTER_PATTERN, type Quarter } from "#common/periods.ts";
import { Select } from "#ui/index.ts";

/** "2026-Q3" reads "Q3 2026". */
export const labelOfQuarter = (quarter: Quarter) => quarter.split("-").reverse().join(" ");

export interface QuarterSelectProps {
  /** Anything else than a quarter shows as none. */
  value: string | number;
  /** Of a Field around it. */
  id?: string;
  onPick(quarter: Quarter): void;
}

export const isQuarter = (period: string | number): period is Quarter => QUARTER_PATTERN.test(String(period));

export const QuarterSelect = ({ value, onPick, id }: QuarterSelectProps) => (
  <Select
    id={id}
    aria-label="Quarter"
    value={isQuarter(value) ? value : ""}
    options={[
      ["", "Quarter…"],
      ...listQuarters(Date.now()).map((quarter) => [quarter, labelOfQuarter(quarter)] as const),
    ]}
    onPick={(quarter) => quarter && onPick(quarter)}
  />
);
