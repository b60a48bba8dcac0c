/** One service whose data can serve as context: its state, and the button that connects or disconnects it. */
import { Calendar, FileText, FolderOpen, Inbox, Mail } from "lucide-react";
import { Badge, Button, isSafeUrl, SvgIcon, useAction } from "#ui/index.ts";
import { formatDate } from "../../../lib/format.ts";
import { type Connectors, disconnect, startConnection } from "../api.ts";
import { ErrorLine, SettingsRow } from "../parts/index.ts";

/**
 * Lists the services that can be connected and draws one of them as a row. The row looks its kind
 * up in two lists from the server: the connected ones decide between Disconnect and the rest, and
 * the catalog decides whether Connect is offered or only a status badge. Connecting leaves the
 * page for the address that the server returns, while disconnecting stays and reloads the lists.
 * Both go through one shared action, which supplies the busy state and the error under the row.
 */
export const OAUTH_CONNECTOR_KINDS = [
  {
    kind: "gmail",
    name: "Gmail",
    description: "Search and ingest emails to give Corvane context from your inbox.",
    icon: Mail,
  },
  {
    kind: "gdrive",
    name: "Google Drive",
    description: "Search and ingest documents to give Corvane context from your Drive.",
    icon: FileText,
  },
  {
    kind: "gcalendar",
    name: "Google Calendar",
    description: "Search events to give Corvane context from your calendar.",
    icon: Calendar,
  },
  {
    kind: "outlook",
    name: "Outlook",
    description: "Connect Microsoft email and calendar when the provider flow is ready.",
    icon: Inbox,
  },
  {
    kind: "office",
    name: "Office / OneDrive / SharePoint",
    description: "Connect Microsoft documents through an approved tenant flow.",
    icon: FolderOpen,
  },
] as const;

/**
 * Wording for the states in which a service can't be connected. A state without an entry falls
 * back to "Coming soon". The key type includes undefined so that a service absent from the catalog
 * can be looked up as well.
 */
const STATUS_TEXTS = new Map<string | undefined, string>([
  ["degraded", "Temporarily unavailable"],
  ["unavailable", "Unavailable"],
  ["revoked", "Connection revoked"],
]);

export function ConnectorRow({
  connector: { kind, name, description, icon },
  connectors,
  reload,
}: {
  connector: (typeof OAUTH_CONNECTOR_KINDS)[number];
  connectors: Connectors;
  reload(): Promise<void>;
}) {
  const { busy, error, run } = useAction();
  // Undefined means not connected. An existing connection takes precedence over the catalog, so
  // Disconnect stays available even when the service is no longer offered.
  const connection = connectors.connected.find((entry) => entry.kind === kind);
  const offer = connectors.catalog.find((entry) => entry.kind === kind);
  // Both conditions must hold. A service that is "ready" but lacks can_connect gets no button, and
  // as "ready" has no status text, its badge reads "Coming soon".
  const canConnect = offer?.status === "ready" && offer.can_connect === true;

  const connect = async () => {
    const { url } = await startConnection(kind);
    // The address comes from a response and the browser is about to be sent there, so a missing or
    // refused one must stop here. Throwing inside the action leaves the page where it is.
    if (!url || !isSafeUrl(url)) throw new Error("Failed to start connection.");
    window.location.assign(url);
  };

  // Exactly one of three things stands at the end of the row: Disconnect, Connect or a badge.
  // Reloading is chained to the disconnect, so it starts only after that succeeded, and the action
  // lasts until the fresh lists have arrived.
  return (
    <div className="stack">
      <SettingsRow
        label={
          <span className="row">
            <SvgIcon of={icon} small /> {name} {connection && <Badge tone="good">Connected</Badge>}
          </span>
        }
        hint={
          <>
            <p>{description}</p>
            {!connection && offer?.unavailable_reason && <p>{offer.unavailable_reason}</p>}
            {offer?.requested_permission && <p>Permission: {offer.requested_permission}</p>}
            {connection?.connected_at && <p>Connected {formatDate(connection.connected_at)}</p>}
          </>
        }
      >
        {connection && (
          <Button
            small
            variant="danger"
            busy={busy && "Disconnecting…"}
            onClick={() => run(() => disconnect(kind).then(reload), "Failed to disconnect.")}
          >
            Disconnect
          </Button>
        )}
        {!connection && canConnect && (
          <Button
            small
            busy={busy && "Redirecting…"}
            onClick={() => run(connect, "Failed to start connection.")}
          >
            Connect
          </Button>
        )}
        {!connection && !canConnect && <Badge>{STATUS_TEXTS.get(offer?.status) ?? "Coming soon"}</Badge>}
      </SettingsRow>
      <ErrorLine text={error} />
    </div>
  );
}
