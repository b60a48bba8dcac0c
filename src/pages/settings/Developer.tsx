/** The keys with which programs reach the API for the user, and the tools for people who write such programs. */
import { useState } from "react";
import type { ApplicationApiKey } from "#common/api/settings/apiKeys.ts";
import {
  announce,
  Badge,
  Button,
  CopyButton,
  DataTable,
  LoadingState,
  Notice,
  useAction,
  useConfirmDialog,
} from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { formatDate } from "../../lib/format.ts";
import { useResponsive } from "../../lib/preferences/useBrowser.ts";
import { useCachedQuery } from "../../lib/requestCache.ts";
import { loadApplicationKeys, revokeApplicationKey } from "./api.ts";
import { CreateKeyForm } from "./developer/CreateKeyForm.tsx";
import { ProtocolDiagnosticsSection } from "./developer/diagnostics/ProtocolDiagnosticsSection.tsx";
import { WireGatewaySection } from "./developer/WireGatewaySection.tsx";
import { ErrorLine, SettingsCard } from "./parts/index.ts";

/**
 * Lists the user's API keys and lets them be created and revoked. The keys come from a cached
 * query, and the page edits that list in place after a creation or a revocation instead of loading
 * it again. A new key's full text is split from its record: the record joins the list, while the
 * text is held in state for the banner and the gateway section until it is dismissed or that key
 * is revoked. Revoking first waits for a confirmation, then for the server, and touches the list
 * after success alone.
 */
function NewKeyBanner({ fullKey, onDismiss }: { fullKey: string; onDismiss(): void }) {
  return (
    <Notice kind="success" role="status" title="Key created — save it now">
      <div className="stack">
        <p>This is the only time you'll see the full key.</p>
        <div className="settings-snippet">
          <code className="settings-code">{fullKey}</code>
          <CopyButton text={fullKey} copiedLabel="✓" />
        </div>
        <div>
          <Button small onClick={onDismiss}>
            I've saved it — dismiss
          </Button>
        </div>
      </div>
    </Notice>
  );
}

/** A program that was let in at its sign-in holds no key of the user's, and reaches the memory alone. */
const isLetIn = (scopes: readonly string[]) => !scopes.includes("api");

/**
 * Kept apart from the other columns because it is spread in conditionally: a narrow screen gets an
 * empty array in its place, so the table there has label, scope, expiry and actions.
 */
const CREATED_COLUMN = {
  key: "created",
  header: "Created",
  cell: ({ created_at }: ApplicationApiKey) => formatDate(created_at),
};

export default function Developer() {
  const { isMobile } = useResponsive();
  // `setData` changes the list without a request. Its callbacks default `current` to an empty
  // array, since there may be no list yet when a key is created.
  const { data: keys, loading, error, refetch, setData } = useCachedQuery("api-keys", loadApplicationKeys);
  // Holds the id beside the secret, so that revoking can tell whether the key on show is the one
  // that went. Clearing it removes the banner and also takes the key from the gateway section.
  const [newKey, setNewKey] = useState<{ id: string; key: string }>();
  // One id is enough, because `revocation.busy` disables the button in every row while a
  // revocation runs. The id picks the single row that reads "Revoking…".
  const [revokingId, setRevokingId] = useState<string>();
  const revocation = useAction();
  // `question` is the dialog's element and has to stay rendered at the end of the page, or
  // `confirm` would have nothing to show and `revoke` nothing to wait for.
  const [confirm, question] = useConfirmDialog();

  // Asks, calls the server, then brings the page into line. The wording of the question depends on
  // `isLetIn`: without the "api" scope it speaks of a program's access, otherwise of a key.
  const revoke = async ({ id, label, scopes }: ApplicationApiKey) => {
    const confirmed = await confirm({
      title: isLetIn(scopes) ? "End this program's access?" : "Revoke this API key?",
      message: `${label || "This key"} will stop working immediately. Anything using it will lose access.`,
      confirmLabel: "Revoke",
    });
    // Leaves before any state is set, so a declined question changes nothing on the page.
    if (!confirmed) return;
    setRevokingId(id);
    // After a failure the row stays in the list and the banner stays open, because the key may
    // still work; the message appears through `revocation.error` above the table.
    if (await revocation.run(() => revokeApplicationKey(id), "The key could not be revoked.")) {
      setData((current = []) => current.filter((key) => key.id !== id));
      // Revoking the key in the banner closes the banner too, so that nobody copies a dead key. If
      // key "a" is on show, revoking "a" clears it, while revoking "b" leaves it as it is.
      setNewKey((shown) => (shown?.id === id ? undefined : shown));
      announce(`Revoked: ${label || "the key"}`);
    }
    // Reached after success and failure alike, so the row's button doesn't stay on "Revoking…".
    setRevokingId(undefined);
  };

  return (
    <div className="page">
      <PageHeader title="API keys" />
      <div className="settings-stack">
        <CreateKeyForm
          onCreated={({ key, ...record }) => {
            // `key` has been taken out of the record by the destructuring above, so the secret
            // goes here and not into the cached list.
            setNewKey({ id: record.id, key });
            // Puts the new record first without sorting or reloading.
            setData((current = []) => [record, ...current]);
          }}
        />
        {newKey && (
          <NewKeyBanner key={newKey.id} fullKey={newKey.key} onDismiss={() => setNewKey(undefined)} />
        )}
        <SettingsCard title="Your API keys">
          <QueryError error={error as Error | null} what="your API keys" onRetry={refetch} />
          <ErrorLine text={revocation.error} />
          {loading && <LoadingState />}
          {!loading && keys && (
            <DataTable
              label="Your API keys"
              rows={keys}
              rowKey={({ id }) => id}
              empty={<p className="note">No keys yet.</p>}
              columns={[
                {
                  key: "label",
                  header: "Label",
                  // `||` treats an empty label like a missing one, and both show as "unnamed".
                  cell: ({ label, last_used_at }) => (
                    <>
                      {label || <i>unnamed</i>}
                      <div className="note">
                        {last_used_at ? `Last used ${formatDate(last_used_at)}` : "Not used yet"}
                      </div>
                    </>
                  ),
                },
                {
                  key: "scope",
                  header: "Scope",
                  // Two kinds of entry share this column. Scopes without "api" show what they may
                  // do with the memory: with "memory.write" the badge reads "memory", without it
                  // "memory, read only". Scopes with "api" show `mode_scope`, coloured unless it
                  // is "inherit".
                  cell: ({ mode_scope, scopes }) =>
                    isLetIn(scopes) ? (
                      <Badge>{scopes.includes("memory.write") ? "memory" : "memory, read only"}</Badge>
                    ) : (
                      <Badge tone={mode_scope === "inherit" ? undefined : "good"}>{mode_scope}</Badge>
                    ),
                },
                // On a phone "Revoke" needs the room.
                ...(isMobile ? [] : [CREATED_COLUMN]),
                {
                  key: "expires",
                  header: "Expires",
                  // A key without an expiry date shows a dash.
                  cell: ({ expires_at }) => (expires_at ? formatDate(expires_at) : "—"),
                },
                {
                  key: "actions",
                  header: "Actions",
                  headerHidden: true,
                  numeric: true,
                  // The visible text is the same in each row, so the label is added as a
                  // description for screen readers; `?? undefined` leaves the attribute out when
                  // the label is null.
                  cell: (key) => (
                    <Button
                      small
                      variant="danger"
                      aria-description={key.label ?? undefined}
                      disabled={revocation.busy}
                      busy={key.id === revokingId && "Revoking…"}
                      onClick={() => revoke(key)}
                    >
                      Revoke
                    </Button>
                  ),
                },
              ]}
            />
          )}
        </SettingsCard>
        <WireGatewaySection newKey={newKey?.key} />
        <ProtocolDiagnosticsSection />
      </div>
      {question}
    </div>
  );
}
