/** Two settings that the account keeps for the sync daemon. A save sends only what was changed. */
import type { BackupReport } from "#common/api/settings/backup.ts";
import type { SyncSettings } from "#common/api/settings/preferences.ts";
import { CopyButton, Notice, Select, TextField, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { formatDateTime } from "../../../lib/format.ts";
import { loadBackup, loadSyncSettings, saveSyncSettings } from "../api.ts";
import { FormEnd, SettingsCard, WhenLoaded } from "../parts/index.ts";

/**
 * Milliseconds as text, because the select works with strings: the form turns 30000 into "30000"
 * to show it and the picked text back into a number. "0" stands for no regular upload, not for an
 * interval without pause.
 */
const SYNC_INTERVALS = [
  ["10000", "Every 10 seconds"],
  ["30000", "Every 30 seconds"],
  ["60000", "Every minute"],
  ["300000", "Every 5 minutes"],
  ["0", "Manual only"],
] as const;

/**
 * An error takes the place of the count, and the time follows in either case. One conversation
 * gives "1 conversation is in the folder.", while 0 and 2 both take the plural.
 */
const describeReport = ({ conversations, error, at }: BackupReport): string =>
  `${error ?? (conversations === 1 ? "1 conversation is in the folder." : `${conversations} conversations are in the folder.`)} (${formatDateTime(at)})`;

/** How the backup goes, and the key without which nobody reads it. */
function BackupState() {
  // Until there is data, the early return covers both waiting and failing, so the code below can
  // rely on the reports and the key being there.
  const { data, error, reload } = useLoad(loadBackup);
  if (!data) return <QueryError error={error} what="the state of your backup" onRetry={reload} />;
  return (
    <div className="stack">
      {data.reports.length === 0 && (
        <Notice>
          No computer that is signed in has written there yet. Corvane Desktop begins at its next sync.
        </Notice>
      )}
      {data.reports.map((report) => (
        <Notice key={report.at} kind={report.error ? "error" : "success"}>
          {describeReport(report)}
        </Notice>
      ))}
      <p className="note">
        Keep this key in a safe place. <code>dw import FOLDER</code> asks for it, and reads the folder on any
        computer; without it nobody can.
      </p>
      <div className="row">
        <code>{data.key}</code>
        <CopyButton label="Copy key" text={data.key} />
      </div>
    </div>
  );
}

/**
 * Keeps two versions apart: "stored" is what was last loaded, and the form's values are what is
 * being edited. The backup state depends on the stored path, so it doesn't appear while a folder
 * is still being typed. Its key is that path, so another saved folder mounts it anew and loads its
 * state afresh.
 */
function SyncSettingsForm({ stored, onSaved }: { stored: SyncSettings; onSaved(): unknown }) {
  // The reload comes after the save has gone through, and a save that throws skips it. It isn't
  // waited for, so the save is finished without it; the stored path, and with it the backup state,
  // follows once the new record arrives.
  const form = useRecordForm("settings:sync", stored, async (change) => {
    await saveSyncSettings(change);
    void onSaved();
  });
  const { change } = form;
  // No folder is null in the record but an empty string in the text field. The field shows null as
  // "", and an emptied field is written back as null, which is what turns the backup off.
  const { interval, localStoragePath } = form.values;
  return (
    <>
      <SettingsCard
        title="Sync interval"
        hint="How often Corvane Desktop uploads new conversations to your account."
      >
        <div>
          <Select<string>
            aria-label="Sync interval"
            value={String(interval)}
            options={SYNC_INTERVALS}
            onPick={(picked) => change({ interval: Number(picked) as SyncSettings["interval"] })}
          />
        </div>
        <p className="note">
          Corvane Desktop also fetches your account's changes this often, and when somebody comes back to an
          open chat there. With “Manual only” it otherwise fetches them every five minutes, and uploads when
          you choose “Upload now” in its status bar.
        </p>
      </SettingsCard>
      <SettingsCard
        title="Local folder backup"
        hint="Write encrypted blobs to a folder of the computer on which Corvane Desktop runs. Point this at a Google Drive, OneDrive, Dropbox, or NAS folder and they'll sync automatically — no API keys needed."
      >
        <TextField
          label={<span className="unseen">Backup folder</span>}
          face="code"
          placeholder="/Users/you/Google Drive/corvane-backup"
          hint="Leave empty to disable. Corvane Desktop writes here in addition to the server, while it is signed in. Conversations with end-to-end encryption are left out."
          value={localStoragePath ?? ""}
          onChange={(event) => change({ localStoragePath: event.target.value || null })}
        />
        <FormEnd form={form} variant="plain">
          Save changes
        </FormEnd>
        {stored.localStoragePath && <BackupState key={stored.localStoragePath} />}
      </SettingsCard>
    </>
  );
}

/**
 * Hands its own reload down as onSaved. That is how a saved path comes back as the stored one,
 * which the form compares with and the backup state waits for.
 */
export function SyncSettingsSection() {
  const settings = useLoad(loadSyncSettings);
  return (
    <WhenLoaded query={settings} what="your sync settings">
      {(stored) => <SyncSettingsForm stored={stored} onSaved={settings.reload} />}
    </WhenLoaded>
  );
}
