/** Two settings that the account keeps for the sync daemon. A save sends only what was changed. */
import type { SyncSettings } from "#common/api/settings/preferences.ts";
import { SaveButton, Select, TextField, useLoad } from "#ui/index.ts";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { loadSyncSettings, saveSyncSettings } from "../api.ts";
import { ErrorLine, SettingsCard, WhenLoaded } from "../parts/index.ts";

const SYNC_INTERVALS = [
  ["10000", "Every 10 seconds"],
  ["30000", "Every 30 seconds"],
  ["60000", "Every minute"],
  ["300000", "Every 5 minutes"],
  ["0", "Manual only"],
] as const;

function SyncSettingsForm({ stored }: { stored: SyncSettings }) {
  const form = useRecordForm("settings:sync", stored, saveSyncSettings);
  const { save, change } = form;
  const { interval, localStoragePath } = form.values;
  return (
    <>
      <SettingsCard
        title="Sync interval"
        hint="How often the sync daemon uploads new conversations to the server."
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
          Corvane Desktop also fetches your account's changes this often. With “Manual only” it fetches them
          every five minutes, and uploads when you choose “Upload now” in its status bar.
        </p>
      </SettingsCard>
      <SettingsCard
        title="Local folder backup"
        hint="Write encrypted blobs to a local folder. Point this at a Google Drive, OneDrive, Dropbox, or NAS folder and they'll sync automatically — no API keys needed."
      >
        <TextField
          label={<span className="unseen">Backup folder</span>}
          face="code"
          placeholder="/Users/you/Google Drive/corvane-backup"
          hint="Leave empty to disable. The folder is stored, but this version writes no backup to it."
          value={localStoragePath ?? ""}
          onChange={(event) => change({ localStoragePath: event.target.value || null })}
        />
        <SaveConflictNotice conflict={form.conflict} />
        <ErrorLine text={save.error} />
        <div>
          <SaveButton save={save} variant="plain" onClick={() => form.submit()}>
            Save changes
          </SaveButton>
        </div>
      </SettingsCard>
    </>
  );
}

export function SyncSettingsSection() {
  const settings = useLoad(loadSyncSettings);
  return (
    <WhenLoaded query={settings} what="your sync settings">
      {(stored) => <SyncSettingsForm stored={stored} />}
    </WhenLoaded>
  );
}
