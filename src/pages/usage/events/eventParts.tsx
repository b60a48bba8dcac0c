/** What the tool audit and the trace timeline share: the choice of a vendor, and an event's line. */

import { vendorLabel } from "#common/vendors.ts";
import { Select, StatusDot, type Tone } from "#ui/index.ts";
import { VENDOR_STYLES, vendorOfModel } from "../../../components/VendorBadge.tsx";
import type { TimelineEvent } from "../api.ts";

const STATUS_TONES = new Map<string | undefined, { dot: Tone; text: string }>([
  ["ok", { dot: "ok", text: "report-tone--good" }],
  ["error", { dot: "danger", text: "report-tone--danger" }],
  ["policy-blocked", { dot: "warning", text: "report-tone--warning" }],
]);

export interface VendorChoiceProps {
  events: readonly TimelineEvent[] | undefined;
  value: string;
  onChange(vendor: string): void;
}

/** Offers the vendors of the loaded events, and always the chosen one. */
export function VendorChoice({ events = [], value, onChange }: VendorChoiceProps) {
  const vendors = new Set([value, ...events.map(({ vendor = "" }) => vendor)].filter(Boolean));
  const options = [
    ["", "All vendors"] as const,
    ...[...vendors].map((vendor) => [vendor, vendorLabel(vendor)] as const),
  ];
  return <Select aria-label="Vendor" value={value} options={options} onPick={onChange} />;
}

const DAY_AND_TIME = { month: "short", day: "numeric", hour: "numeric", minute: "2-digit" } as const;
const formatEventTime = (at: Date, showsDay = false) =>
  showsDay ? at.toLocaleString(undefined, DAY_AND_TIME) : at.toLocaleTimeString();

/** Goes inside an element of class "report-line". Where no heading names the day, the line does. */
export function EventLine({
  event: { occurred_at, vendor = "", action, tool_name, program, status },
  showsDay,
}: {
  event: TimelineEvent;
  showsDay?: boolean;
}) {
  const tone = STATUS_TONES.get(status);
  return (
    <>
      {tone ? (
        <StatusDot tone={tone.dot} />
      ) : (
        <span className="status-dot" style={{ background: "var(--ink-3)" }} />
      )}
      <time className="note">{occurred_at ? formatEventTime(new Date(occurred_at), showsDay) : "—"}</time>
      <span style={{ color: VENDOR_STYLES[vendorOfModel(vendor)].text }}>{vendorLabel(vendor)}</span>
      <span className="report-mono report-line__grow">
        {action ?? tool_name}
        {program && <span className="note"> by {program}</span>}
      </span>
      <span className={tone?.text}>{status}</span>
    </>
  );
}
