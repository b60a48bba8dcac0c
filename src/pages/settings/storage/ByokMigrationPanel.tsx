/** Starts and follows the copying of earlier conversations into the user's bucket. It never polls. */
import type { ByokMigration } from "#common/api/settings/storage.ts";
import { Button, InlineConfirm, Meter, useAction, useLoad } from "#ui/index.ts";
import { loadMigration, startMigration } from "../api.ts";
import { ErrorLine, SettingsRow } from "../parts/index.ts";

/**
 * Whatever is not done, failed or running reads as "Queued", which includes the "pending" that a
 * start sets. A running migration with 3 of 10 copied reads "Migrating… 3 / 10".
 */
function describeStatus({ status, migrated_count, total_count }: ByokMigration): string {
  if (status === "done") return "✓ Migration complete";
  if (status === "error") return "✗ Migration failed";
  return status === "running" ? `Migrating… ${migrated_count} / ${total_count}` : "Queued";
}

/** `onRefresh`: the copies that the card above counts move on too. */
export function ByokMigrationPanel({ onRefresh }: { onRefresh(): Promise<void> }) {
  const { data: migration, loading, reload, setData } = useLoad(loadMigration);
  const { error, run } = useAction();
  // The reply to a start gives only the total, so the rest of the state is filled in here:
  // pending, with none copied. This shows the meter and takes the start button away without
  // another load. If the request fails, `setData` is not reached and the button stays for another
  // try.
  const start = async () => {
    const { total_count } = await startMigration();
    setData({ status: "pending", total_count, migrated_count: 0 });
  };
  // The meter covers both states, so it stands at 0 while the migration is queued. The start
  // button is offered under another condition: after an error, or when loading is over and there
  // is no migration. A finished one therefore can't be started again from here.
  const isUnderWay = migration?.status === "pending" || migration?.status === "running";
  return (
    <div className="stack">
      <SettingsRow
        label="Migrate existing data to your bucket"
        hint="Copy all your conversation history from Corvane's storage to your own bucket. Blobs are transferred encrypted."
      />
      <ErrorLine text={error} />
      {migration && (
        <div className="row">
          <p role="status">{describeStatus(migration)}</p>
          <Button
            small
            variant="quiet"
            busy={loading && "…"}
            onClick={() => Promise.all([reload(), onRefresh()])}
          >
            Refresh
          </Button>
        </div>
      )}
      {isUnderWay && <Meter label="Migration" value={migration.migrated_count} max={migration.total_count} />}
      {migration?.status === "error" && <p className="field__error">{migration.error_message}</p>}
      {migration?.status === "done" && (
        <p className="note">{migration.migrated_count} conversations migrated.</p>
      )}
      {(migration ? migration.status === "error" : !loading) && (
        <div>
          <InlineConfirm
            variant="plain"
            question="Start migrating all your conversations to your custom bucket? This runs in the background and may take a few minutes."
            busyLabel="Starting…"
            onConfirm={() => run(start)}
          >
            Start migration →
          </InlineConfirm>
        </div>
      )}
    </div>
  );
}
