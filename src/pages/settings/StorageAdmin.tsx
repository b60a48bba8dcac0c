/** The administrator's bucket, which gets copies of the conversations of all accounts without one of their own. */
import { Cloud } from "lucide-react";
import { useState } from "react";
import type { BucketCopies, StorageConfig } from "#common/api/settings/storage.ts";
import {
  Badge,
  Button,
  DescriptionList,
  InlineConfirm,
  Notice,
  PaneEmptyState,
  StatusDot,
  SvgIcon,
  useLoad,
  useSave,
} from "#ui/index.ts";
import { loadSharedBucket, removeSharedBucket } from "./api.ts";
import { ErrorLine, SettingsCard, SettingsPage, WhenLoaded } from "./parts/index.ts";
import { CopyProgress } from "./storage/CopyProgress.tsx";
import { StorageWizard } from "./storage/StorageWizard.tsx";
import { HIDDEN_SECRET, RECOMMENDED_PROVIDER, STORAGE_PROVIDERS } from "./storage/storageProviders.ts";
import { useConnectionTest } from "./storage/useConnectionTest.ts";
import "./storage/storage.css";

/**
 * Shows the shared storage bucket, or an invitation to connect one, and lets the administrator
 * test, edit or remove it. The page component owns the loaded data, the wizard and the removal,
 * and hands callbacks to the two views, which hold no copy of the configuration. A save in the
 * wizard leads to a new load, whereas a removal empties the loaded data directly. The connection
 * test belongs to the connected view, so its result goes when that view does.
 */
function ConnectedBucket({
  config,
  copies,
  onEdit,
  onRemove,
}: {
  /**
   * The region may be empty; its row is then `false` instead of a pair and is left out. The secret
   * isn't read from here: the list shows the fixed `HIDDEN_SECRET` text.
   */
  config: StorageConfig;
  /**
   * Null counts as no known error, so the card says "connected". An error in the copies turns the
   * dot to danger, changes the title to "is not working" and adds a notice with the details.
   */
  copies: BucketCopies | null;
  onEdit(): void;
  /**
   * Typed `unknown` so that an async function fits; the result goes back to `InlineConfirm`, which
   * can wait for the promise.
   */
  onRemove(): unknown;
}) {
  // `result` is absent until a test has finished, which is why the failure line below compares
  // with `false`: a plain negation would report a failure before any test. `start` is wrapped in
  // an arrow function to keep the click event out of its arguments.
  const { result, busy, start } = useConnectionTest();
  // A provider that isn't in the table shows its raw id. If that is empty as well, the title falls
  // back to "Custom storage" and the list to a dash.
  const name = STORAGE_PROVIDERS.find(({ id }) => id === config.provider)?.name ?? config.provider;
  return (
    <SettingsCard
      title={
        <span className="row">
          <StatusDot tone={copies?.error ? "danger" : "ok"} /> {name || "Custom storage"}{" "}
          {copies?.error ? "is not working" : "connected"}
        </span>
      }
      actions={
        <Button small onClick={onEdit}>
          Edit
        </Button>
      }
    >
      <DescriptionList
        pairs={[
          ["Provider", name || "—"],
          ["Endpoint", config.endpoint, "settings-code"],
          ["Bucket", config.bucket, "settings-code"],
          Boolean(config.region) && ["Region", config.region, "settings-code"],
          ["Secret key", HIDDEN_SECRET],
        ]}
      />
      {copies?.error && (
        <Notice kind="error">
          <CopyProgress copies={copies} />
        </Notice>
      )}
      {result?.ok && (
        <Notice kind="success" role="status">
          Connection successful — {result.latency_ms}ms round-trip latency
        </Notice>
      )}
      {result?.ok === false && <ErrorLine text={`Connection failed: ${result.error}`} />}
      <div className="row">
        <Button busy={busy && "Testing..."} onClick={() => start()}>
          Test connection
        </Button>
        <InlineConfirm
          variant="danger"
          small={false}
          question="Remove config? Your data is not deleted."
          confirmLabel="Confirm remove"
          busyLabel="Removing..."
          onConfirm={onRemove}
        >
          Remove
        </InlineConfirm>
      </div>
    </SettingsCard>
  );
}

/**
 * Serves as the first step towards a bucket: the button opens the same wizard as "Edit" does, and
 * the tiles below come from the provider table, with the badge on the one whose id equals
 * `RECOMMENDED_PROVIDER`.
 */
function NoBucket({ onConnect }: { onConnect(): void }) {
  return (
    <>
      <PaneEmptyState
        icon={<SvgIcon of={Cloud} />}
        text={
          <>
            <strong>No storage connected</strong>
            <br />
            Connect your own S3-compatible bucket to store copies of your data under your own account and
            access policies.
          </>
        }
        actionLabel="Connect your own storage"
        onAction={onConnect}
      />
      <SettingsCard title="Supported providers">
        <ul className="settings-tiles">
          {STORAGE_PROVIDERS.map(({ id, name, summary }) => (
            <li key={id} className="settings-tile">
              <strong>
                {name} {id === RECOMMENDED_PROVIDER && <Badge>Recommended</Badge>}
              </strong>
              <span className="note">{summary}</span>
            </li>
          ))}
        </ul>
      </SettingsCard>
    </>
  );
}

/**
 * The wizard and the removal's messages are rendered outside `WhenLoaded`, so they outlast the
 * change between the connected and the empty view. The success notice needs this, because the
 * button that caused it disappears with the bucket.
 */
export default function StorageAdmin() {
  // Counts the wizard's saves; the number matters only because it changes.
  const [saves, setSaves] = useState(0);
  // With the count as its key, the load runs again after a save, from 0 to 1 for the first one,
  // and the page shows what the server now holds.
  const bucket = useLoad(loadSharedBucket, { key: saves });
  const [wizardOpen, setWizardOpen] = useState(false);
  const removal = useSave(4000);
  const openWizard = () => setWizardOpen(true);
  // Waits for the server before the page forgets the bucket. After a failure the configuration
  // stays on screen and `removal.error` says why.
  const remove = async () => {
    // A null `config` is what selects the empty view, so no further request is needed. `copies` is
    // cleared with it, as its state belonged to the removed bucket.
    if (await removal.run(removeSharedBucket, "Remove failed."))
      bucket.setData({ config: null, copies: null });
  };
  return (
    <SettingsPage
      title="Bring your own storage"
      subtitle="Store encrypted copies of this service's conversations in your own S3-compatible bucket; an account's own bucket takes its place. They are no backup: a conversation is copied when it is next saved, and nothing restores the service from these copies. For that, keep copies of its database and its master key. Your credentials are encrypted at rest and never used for any purpose other than accessing your data."
    >
      {removal.saved && (
        <Notice kind="success" role="status">
          Storage configuration removed.
        </Notice>
      )}
      <WhenLoaded query={bucket} what="the storage configuration">
        {({ config, copies }) =>
          config ? (
            <ConnectedBucket config={config} copies={copies} onEdit={openWizard} onRemove={remove} />
          ) : (
            <NoBucket onConnect={openWizard} />
          )
        }
      </WhenLoaded>
      <ErrorLine text={removal.error} />
      {wizardOpen && (
        <StorageWizard onClose={() => setWizardOpen(false)} onSaved={() => setSaves(saves + 1)} />
      )}
    </SettingsPage>
  );
}
