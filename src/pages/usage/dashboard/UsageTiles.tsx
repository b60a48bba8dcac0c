/** This month's spend, speed and quality, whatever the dashboard's time range. */

import { Link } from "react-router";
import { formatDecimal } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { StatGrid, StatTile, type StatTileProps, useLoad } from "#ui/index.ts";
import { formatDollars } from "../../../lib/format.ts";
import { loadMeteringUsage } from "../api.ts";

/** A tile that is a link as a whole. */
export function LinkedTile({
  to,
  label,
  ...tile
}: Omit<StatTileProps, "link"> & { to: string; label: string }) {
  // The visible text is the same on every tile, so the accessible name adds the label to tell the
  // links apart.
  const link = (
    <Link className="dashboard-tile-link" to={to} aria-label={`View details: ${label}`}>
      View details →
    </Link>
  );
  // The label was taken out of the rest for the link's name, so it has to be handed on separately.
  return <StatTile {...tile} label={label} link={link} />;
}

export function UsageTiles() {
  const usage = useLoad(loadMeteringUsage).data;
  // Until the usage is there, the message count is 0 and the other two are undefined. A latency or
  // quality of 0 is treated like a missing one and shows the placeholder. Latency comes in
  // milliseconds, so 1500 is shown as seconds from 1.5.
  const { message_count: messages = 0, avg_latency_ms: latency, avg_quality: quality } = usage ?? {};
  return (
    <StatGrid>
      <LinkedTile
        label="Monthly spend"
        value={formatDollars(usage?.cost_usd, 2)}
        tone="cost"
        note={pluralize(messages, "message")}
        to="/app/billing/spend"
      />
      <LinkedTile
        label="Average response time"
        value={latency ? `${formatDecimal(latency / 1000)}s` : "-"}
        note="all models"
        to="/app/analytics?panel=latency"
      />
      <LinkedTile
        label="Average quality"
        value={quality ? `${formatDecimal(quality)}/5` : "Soon"}
        note={quality ? "user-rated" : "rate answers to enable"}
        to="/app/analytics?panel=quality"
      />
    </StatGrid>
  );
}
