/** Where a conversation came from and where it lives, with a notice when only the user's devices can continue it. */

import { Link } from "react-router";
import { isCapturedTool, isConnectorTool } from "#common/toolNames.ts";
import { Badge, Notice, StatusDot, useLoad } from "#ui/index.ts";
import type { ConversationRecord } from "../../../lib/history/record.ts";
import {
  conversationPlane,
  getDesktopPairingStatus,
  getHardDeleteStatus,
  isPrivatePlane,
  PLANE_LABELS,
  PRIVATE_PLANE_NOTICE,
  REMOVAL_LABELS,
  requestHardDelete,
} from "../../../lib/planes.ts";

/**
 * Tells in badges how a conversation was saved, on which plane it lives and when it was last
 * updated. The origin is worked out from the tool name alone: connector names are tested first,
 * then captured ones, and whatever is left counts as run through the chat. For a private plane the
 * desktop's status is loaded as well, and a notice shows while it isn't known to be online. A move
 * from cloud to private also mounts RemovalStatus, which requests the deletion and reports how far
 * it is.
 */
function describeOrigin(tool: string): [text: string, tooltip: string] {
  if (isConnectorTool(tool))
    return [
      `via connector · ${tool}`,
      `Saved through the Model Context Protocol (${tool}) — captured through the Corvane connector.`,
    ];
  if (isCapturedTool(tool))
    return [
      `captured · ${tool}`,
      `Captured from ${tool} — Corvane recorded this conversation but did not run the AI call.`,
    ];
  return ["via Corvane", "This conversation was run through Corvane Chat."];
}

/** A conversation that has moved to the user's devices is removed from the service. */
function RemovalStatus({ id }: { id: string }) {
  // Showing this component is what sends the request. The status is asked for only after the
  // request has succeeded, and "requested" stands in until it arrives.
  const { data = "requested", error } = useLoad(
    () => requestHardDelete(id).then(() => getHardDeleteStatus(id)),
    { key: id },
  );
  // An error outranks any status, so a failed request or a failed status call both read as failed.
  return <span role="status">{REMOVAL_LABELS[error ? "failed" : data]}</span>;
}

export function ConversationBadges({ id, record }: { id: string; record: ConversationRecord }) {
  const plane = conversationPlane(record);
  const isPrivate = isPrivatePlane(plane);
  // Asked only for private planes. While the answer is pending or lacking, the desktop counts as
  // offline and the notice is shown.
  const desktopOnline = useLoad(getDesktopPairingStatus, { enabled: isPrivate }).data?.online ?? false;
  const [origin, originTooltip] = describeOrigin(record.tool);
  const manifest = record.capture_manifest;
  // A missing date becomes NaN and so an invalid Date, where null would have given 1970. The time
  // element is skipped for it, since toISOString would throw.
  const updated = new Date(record.updated_at ?? Number.NaN);

  return (
    <>
      {isPrivate && !desktopOnline && (
        <Notice action={<Link to="/app/help">How this works</Link>}>{PRIVATE_PLANE_NOTICE}</Notice>
      )}
      <p className="row note">
        <span className="badge" title={originTooltip}>
          {origin}
        </span>
        {plane && (
          <Badge>
            <StatusDot tone={PLANE_LABELS[plane].tone === "cloud" ? "warning" : "ok"} />{" "}
            {PLANE_LABELS[plane].label}
            {isPrivate && desktopOnline && " · via Corvane Desktop"}
          </Badge>
        )}
        {record.plane_move === "cloud_to_private" && <RemovalStatus id={id} />}
        {manifest && (
          <span className="badge" title={`Content hash: ${manifest.content_hash || "verified"}`}>
            ✓ {manifest.capture_path || "tier1-protocol"}
          </span>
        )}
        {!Number.isNaN(updated.getTime()) && (
          <time dateTime={updated.toISOString()}>{updated.toLocaleDateString()}</time>
        )}
      </p>
    </>
  );
}
