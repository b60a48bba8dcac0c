/** What the Sources page says about a source or a connector: states and metadata, never content. */
import type { ConnectedConnector, ConnectorCatalogEntry, SourceRecord } from "#common/api/sources.ts";
import { trimText } from "#common/normalise.ts";
import { parseUrl } from "../../../lib/parseUrl.ts";

/**
 * Turns raw records of sources and connectors into what the rows display. This table is the root
 * of it: its keys are the known states, and toState maps any reported status onto one of them.
 * normalizeSourceRow and normalizeConnectorRow share the same detail line, whose fields are cut to
 * length and given a fallback. listConnectorRows joins the catalogue and the connected services by
 * kind before each pair is normalized.
 */
export const STATE_LABELS = {
  pending: { label: "Pending", tone: "warning" },
  ingesting: { label: "Ingesting", tone: undefined },
  ready: { label: "Ready", tone: "good" },
  error: { label: "Error", tone: "danger" },
  healthy: { label: "Healthy", tone: "good" },
  connected: { label: "Connected", tone: "good" },
  blocked: { label: "Unavailable", tone: "danger" },
  not_installed: { label: "Not connected", tone: "warning" },
  degraded: { label: "Degraded", tone: "danger" },
  paused: { label: "Paused", tone: "warning" },
  disabled: { label: "Disabled", tone: undefined },
} as const;
/**
 * Derived from the table, so a state added there is at once part of the type and has its label and
 * tone.
 */
export type State = keyof typeof STATE_LABELS;

/**
 * Object.hasOwn looks at own keys only. With the "in" operator a status such as "toString" would
 * pass as a state, and the badge would find no label for it.
 */
export const toState = (value: string | undefined, otherwise: State): State =>
  value && Object.hasOwn(STATE_LABELS, value) ? (value as State) : otherwise;

const detailText = (value: unknown): string => trimText(value, 240);

/**
 * Cuts the ISO form after the minutes: "2024-05-01T10:30:45Z" becomes "2024-05-01 10:30 UTC". A
 * value that is no string, or no date, is parsed to NaN and reads "none reported". Testing for NaN
 * first matters, because toISOString throws on an invalid date.
 */
function utcMinute(value: unknown): string {
  const time = Date.parse(typeof value === "string" ? value : "");
  return Number.isNaN(time)
    ? "none reported"
    : `${new Date(time).toISOString().slice(0, 16).replace("T", " ")} UTC`;
}

const detailLine = (fields: Record<"device" | "permission" | "parser" | "privacy" | "lastEvent", unknown>) =>
  [
    `Device: ${detailText(fields.device) || "web"}`,
    `Permission: ${detailText(fields.permission) || "not reported"}`,
    `Parser: ${detailText(fields.parser) || "not reported"}`,
    `Privacy: ${detailText(fields.privacy) || "not reported"}`,
    `Last event: ${utcMinute(fields.lastEvent)}`,
  ].join(" · ");

export const isBeingRead = ({ status }: SourceRecord): boolean =>
  status === "pending" || status === "ingesting";

export function normalizeSourceRow(source: SourceRecord) {
  const url = source.source_url ?? "";
  // Only web addresses count. Both the link and the right to reindex depend on this, so pasted
  // text without an address can't be read again.
  const hasAddress = /^https?:\/\//i.test(url) && parseUrl(url) !== undefined;
  // Without a title the address itself serves as the name, and the link is left out so that it
  // doesn't appear twice.
  return {
    name: source.title || url || `${source.type} source`,
    link: source.title && hasAddress ? url : undefined,
    error: detailText(source.error_message),
    mayReindex: hasAddress && !isBeingRead(source),
    details: detailLine({
      device: source.device_name ?? source.device,
      permission: source.requested_permission ?? source.permission,
      parser: source.parser_version,
      privacy: source.privacy_mode ?? source.scope,
      lastEvent: source.ingested_at,
    }),
  };
}

/**
 * Replaces characters that file systems refuse: "Q1/Q2: plan?" becomes "Q1-Q2- plan-.txt". A title
 * of nothing but spaces is trimmed to an empty string, and the last fallback then gives
 * "source.txt". The cut to 100 comes before the ending is added, so the ending is never lost.
 */
export function exportFileName({ title, type }: SourceRecord): string {
  const name = (title || `${type || "source"} source`)
    .replace(/[<>:"/\\|?*]/g, "-")
    .trim()
    .slice(0, 100);
  return `${name || "source"}.txt`;
}

/**
 * Either argument may be missing: a service that is offered but not connected has no record, and
 * one that has left the catalogue has no entry.
 */
function normalizeConnectorRow(kind: string, record?: ConnectedConnector, entry?: ConnectorCatalogEntry) {
  const connected = Boolean(record?.connected_at) || record?.status === "connected";
  const offered: State = entry?.can_connect ? "not_installed" : "blocked";
  // An error outranks the connection. A record with connected_at and status "error" shows as
  // degraded, yet connected stays true, so the row still offers to disconnect it.
  const state: State = record?.status === "error" ? "degraded" : connected ? "connected" : offered;
  return {
    kind,
    state,
    connected,
    name: record?.display_name || entry?.display_name || kind || "Connector",
    error: detailText(record?.error ?? record?.error_message),
    reason: detailText(entry?.unavailable_reason),
    mayConnect: !connected && entry?.can_connect === true,
    details: detailLine({
      device: record?.device_name ?? record?.device,
      permission: record?.requested_permission ?? entry?.requested_permission ?? entry?.permission,
      parser: record?.parser_version ?? entry?.parser_version,
      privacy: record?.privacy_mode,
      lastEvent: record?.last_sync_at ?? record?.connected_at,
    }),
  };
}
export type Connector = ReturnType<typeof normalizeConnectorRow>;

/** One row for each kind: those of the catalogue first, then connected ones that it lacks. */
export function listConnectorRows(
  connected: ConnectedConnector[],
  catalog: ConnectorCatalogEntry[],
): Connector[] {
  // With a and b in the catalogue and b and c connected, the rows are a, b, c. The Set drops the
  // second b, and find takes the first match should a kind occur twice in one list.
  return [...new Set([...catalog, ...connected].map(({ kind }) => kind))].map((kind) =>
    normalizeConnectorRow(
      kind,
      connected.find((one) => one.kind === kind),
      catalog.find((one) => one.kind === kind),
    ),
  );
}
