/** One outside service that the account is, or could be, connected to. */
import { Link2 } from "lucide-react";
import { Button, SvgIcon, useAction } from "#ui/index.ts";
import { parseUrl } from "../../../lib/parseUrl.ts";
import { disconnectConnector, startConnection } from "../api.ts";
import type { Connector } from "./details.ts";
import { StateBadge } from "./StateBadge.tsx";

/**
 * Draws one connector with its state and the action that fits it. Connecting asks the service for
 * an authorization address and sends the whole window there, so nothing is reported back to the
 * parent. Disconnecting stays on the page and calls onDisconnected once the request has succeeded.
 */
export function ConnectorRow({
  connector,
  onDisconnected,
}: {
  connector: Connector;
  onDisconnected(): void;
}) {
  const { kind, name, state, details, reason } = connector;
  // Two separate actions, so that each button shows its own progress.
  const [connecting, disconnecting] = [useAction(), useAction()];
  // A connection attempt that has just failed hides the error stored with the connector.
  const error = connecting.error || connector.error;

  async function connect() {
    const { url } = await startConnection(kind);
    if (!url?.startsWith("https://") || !parseUrl(url))
      throw new Error("Connection authorization URL was not valid.");
    window.location.assign(url);
  }

  return (
    <li>
      <SvgIcon of={Link2} small />
      <div className="ruled-list__main">
        <p className="row">
          <strong>{name}</strong>
          <StateBadge state={state} />
          <span className="note">Connector</span>
        </p>
        {error && <p className="field__error">{error}</p>}
        <p className="note">{details}</p>
        {state === "blocked" && <p className="note">This integration is not available yet. {reason}</p>}
      </div>
      {connector.mayConnect && (
        <Button
          small
          busy={connecting.busy && "…"}
          onClick={() => connecting.run(connect, "Failed to start connection.")}
        >
          Connect
        </Button>
      )}
      {connector.connected && (
        <Button
          small
          variant="danger"
          busy={disconnecting.busy && "…"}
          onClick={() => disconnecting.run(() => disconnectConnector(kind).then(onDisconnected))}
        >
          Disconnect
        </Button>
      )}
    </li>
  );
}
