/** What answers can draw on besides conversations, and how each of those is doing. */
import { Library } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { SourceRecord } from "#common/api/sources.ts";
import { Button, LinkButton, Notice, Skeleton, useLoad, usePoll } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { listCaptureTools, listConnectors, listSources } from "./api.ts";
import { AddSourceDialog } from "./sources/AddSourceDialog.tsx";
import { CaptureGroups } from "./sources/CaptureGroups.tsx";
import { ConnectorRow } from "./sources/ConnectorRow.tsx";
import { isBeingRead, listConnectorRows } from "./sources/details.ts";
import { SourceRow } from "./sources/SourceRow.tsx";

/**
 * The pause between two looks at whether a source is still being read, in milliseconds.
 */
const POLL_MS = 5_000;

export default function Sources() {
  // Three separate loads, so that one that fails leaves the other parts of the page usable and
  // gets a notice of its own.
  const [sources, connectors, tools] = [
    useLoad(listSources),
    useLoad(listConnectors),
    useLoad(listCaptureTools),
  ];
  const [adding, setAdding] = useState(false);
  // Loads all three lists again, whichever of them failed, and serves both "Try again" and a newly
  // added source. `void` drops the promise, as no caller waits for it.
  const reload = () => void Promise.all([sources.reload(), connectors.reload(), tools.reload()]);
  usePoll(async () => {
    // A tick asks the service only while at least one listed source is being read. Once none is,
    // or before the first list is there, the tick costs no request.
    if (sources.data?.some(isBeingRead)) await sources.reload();
  }, POLL_MS);

  // The rows are made from the connected services and the catalog together, with empty lists
  // standing in until both have arrived.
  const connectorRows = listConnectorRows(connectors.data?.connected ?? [], connectors.data?.catalog ?? []);
  // Each entry holds the error, the kind of notice, its headline and the words for an error
  // without a message. The headline is also the React key, so it must differ between entries. `as
  // const` keeps the kinds as literal types.
  const failures = [
    [sources.error, "error", "Imported sources are unavailable", "Imported sources are unavailable."],
    [
      connectors.error,
      "warning",
      "Connected services are unavailable",
      "Connected services are unavailable.",
    ],
    [tools.error, "warning", "Capture capability status is unavailable", "Capture registry is unavailable."],
  ] as const;
  // Sources and tools must have arrived and be empty: while they load, `undefined === 0` is false,
  // so the panel doesn't flash up. Connector rows may exist as long as each is blocked; no rows at
  // all pass as well. A failed load is never shown as an empty page.
  const isEmpty =
    sources.data?.length === 0 &&
    tools.data?.length === 0 &&
    connectorRows.every(({ state }) => state === "blocked") &&
    failures.every(([error]) => !error);

  // With `next` the record takes the old one's place in the list; without it, flatMap gets an
  // empty array and the row disappears. Neither needs a request.
  const replaceSource = (id: string, next?: SourceRecord) =>
    sources.setData((listed) => listed.flatMap((source) => (source.id === id ? (next ?? []) : source)));
  // Only `connected` loses the entry. The catalog stays, so listConnectorRows can work out the
  // service's row again from what is left.
  const forgetConnection = (kind: string) =>
    connectors.setData((lists) => ({
      ...lists,
      connected: lists.connected.filter((one) => one.kind !== kind),
    }));

  return (
    <div className="page flow">
      <PageIntro
        title="Sources & Capture"
        action={
          <Button variant="primary" onClick={() => setAdding(true)}>
            + Add source
          </Button>
        }
      >
        Manage imported sources and connected services. Health states never include captured content.
      </PageIntro>
      <p className="note">
        Desktop & mobile devices: <Link to="/app/settings/security">Manage paired devices</Link> ·{" "}
        <Link to="/app/help/tray-app">Install Corvane Desktop, CLI & Connector</Link> ·{" "}
        <Link to="/app/import">Import history archive</Link>
      </p>
      {sources.loading && !sources.data && <Skeleton />}
      {failures.map(
        ([error, kind, what, otherwise]) =>
          error && (
            <Notice
              key={what}
              kind={kind}
              role="alert"
              action={<LinkButton onClick={reload}>Try again</LinkButton>}
            >
              {what}: {error.message || otherwise}
            </Notice>
          ),
      )}
      {isEmpty && (
        <EmptyPanel
          icon={Library}
          title="No sources yet"
          text="Add a web page, PDF, or paste text — your AI will reference it when relevant."
        >
          <Button onClick={() => setAdding(true)}>Add your first source</Button>
        </EmptyPanel>
      )}
      {Boolean(sources.data?.length) && (
        <section className="flow">
          <h2 className="heading">Imported sources</h2>
          <ul className="ruled-list">
            {sources.data?.map((source) => (
              <SourceRow
                key={source.id}
                source={source}
                onChange={(next) => replaceSource(source.id, next)}
              />
            ))}
          </ul>
        </section>
      )}
      <CaptureGroups tools={tools.data ?? []} />
      {connectorRows.length > 0 && (
        <section className="flow">
          <div>
            <h2 className="heading">Connected services</h2>
            <p className="note">Connection state and safe repair status for available integrations.</p>
          </div>
          <ul className="ruled-list">
            {connectorRows.map((connector) => (
              <ConnectorRow
                key={connector.kind}
                connector={connector}
                onDisconnected={() => forgetConnection(connector.kind)}
              />
            ))}
          </ul>
        </section>
      )}
      {adding && (
        <AddSourceDialog
          onClose={() => setAdding(false)}
          onAdded={() => {
            // The dialog closes before the lists are loaded again, so it doesn't stay open for the
            // length of three requests.
            setAdding(false);
            reload();
          }}
        />
      )}
    </div>
  );
}
