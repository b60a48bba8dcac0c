/** Integrations: other AI tools, and the services whose data can serve as context. */
import { Link } from "react-router";
import { useLoad } from "#ui/index.ts";
import { config } from "../../lib/config.ts";
import { loadConnectors } from "./api.ts";
import { ConnectorRow, OAUTH_CONNECTOR_KINDS } from "./connectors/ConnectorRow.tsx";
import { ProtocolConnectorsHub } from "./connectors/ProtocolConnectorsHub.tsx";
import { SettingsCard, SettingsPage, WhenLoaded } from "./parts/index.ts";

export default function ConnectorsSettings() {
  // One load serves all rows. Each row gets the whole list and the same `reload`, so a change made
  // in one row can bring the others up to date as well.
  const connectors = useLoad(loadConnectors);
  // The note and the protocol hub stand outside `WhenLoaded`, so they are there while the
  // connectors are still loading and also if that fails. Only the list of services waits. The rows
  // come from `OAUTH_CONNECTOR_KINDS` and not from the loaded data, so a service that is not
  // connected has its row too. The offer to request an integration needs a configured support
  // address.
  return (
    <SettingsPage
      title="Connected applications"
      subtitle={
        <>
          Choose from the available integrations below and authorize Corvane to connect.
          {config.supportEmail && (
            <>
              {" "}
              Don't see the integration you need?{" "}
              <a href={`mailto:${config.supportEmail}?subject=Integration%20request`}>Request one →</a>
            </>
          )}
        </>
      }
    >
      <p className="note">
        Looking for AI vendor keys (Anthropic, OpenAI, etc.)? Those are in{" "}
        <Link to="/app/vendors">Model vendors</Link>.
      </p>
      <ProtocolConnectorsHub />
      <SettingsCard title="Mail, documents and calendar">
        <WhenLoaded query={connectors} what="connectors" label="Loading connectors…">
          {(loaded) => (
            <div className="settings-list">
              {OAUTH_CONNECTOR_KINDS.map((connector) => (
                <ConnectorRow
                  key={connector.kind}
                  connector={connector}
                  connectors={loaded}
                  reload={connectors.reload}
                />
              ))}
            </div>
          )}
        </WhenLoaded>
      </SettingsCard>
    </SettingsPage>
  );
}
