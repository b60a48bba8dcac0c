/** The user's own S3-compatible bucket, which gets an encrypted copy of every conversation. */
import { useState } from "react";
import type { CustomStorageConfig } from "#common/api/settings/storage.ts";
import {
  Field,
  InlineConfirm,
  Notice,
  SaveButton,
  Select,
  TextField,
  useAction,
  useLoad,
  useSave,
} from "#ui/index.ts";
import { KeyInput } from "../../../components/KeyInput.tsx";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { loadOwnBucket, removeOwnBucket, saveOwnBucket } from "../api.ts";
import { ErrorLine, SettingsCard, WhenLoaded } from "../parts/index.ts";
import { ByokMigrationPanel } from "./ByokMigrationPanel.tsx";
import { CopyProgress } from "./CopyProgress.tsx";

/**
 * Each pair is a value and its label. MinIO can be picked, but no domain below points to it, so a
 * stored MinIO bucket is shown as "Other" when the form is next mounted.
 */
const CUSTOM_STORAGE_PROVIDERS = [
  ["cloudflare-r2", "Cloudflare R2"],
  ["aws-s3", "AWS S3"],
  ["backblaze-b2", "Backblaze B2"],
  ["minio", "MinIO"],
  ["other", "Other"],
] as const;

/**
 * `providerOf` takes the first entry whose domain occurs anywhere in the endpoint. One that
 * contains ".amazonaws.com" gives "aws-s3", and one that matches nothing gives "other".
 */
const PROVIDER_BY_DOMAIN = [
  [".r2.cloudflarestorage.com", "cloudflare-r2"],
  [".amazonaws.com", "aws-s3"],
  [".backblazeb2.com", "backblaze-b2"],
] as const;

/** All providers speak the same protocol, so the choice is not stored: a stored endpoint tells it. */
const providerOf = ({ endpoint }: CustomStorageConfig): string =>
  PROVIDER_BY_DOMAIN.find(([domain]) => endpoint.includes(domain))?.[1] ?? "other";

/**
 * Gives the form's values for a stored bucket, or empty ones for null. The secret is always empty
 * here, because the form never shows a stored one; an empty field means that it is kept.
 */
const toFields = (stored: CustomStorageConfig | null) => ({
  endpoint: stored?.endpoint ?? "",
  bucket: stored?.bucket ?? "",
  accessKeyId: stored?.accessKeyId ?? "",
  secretAccessKey: "",
  region: stored?.region ?? "",
});

function BucketForm({ stored, reload }: { stored: CustomStorageConfig | null; reload(): Promise<void> }) {
  // The stored bucket sets only the initial values of these two states. A later reload changes
  // `stored` but doesn't overwrite what is in the fields.
  const [provider, setProvider] = useState(stored ? providerOf(stored) : "cloudflare-r2");
  const [fields, setFields] = useState(toFields(stored));
  const save = useSave();
  const removal = useAction();
  // No draft: a secret must not wait on the disk.
  const saved = toFields(stored);
  // The saved secret counts as empty, so any typed secret makes the form unsaved until `store` has
  // cleared it.
  const isUnsaved = (["endpoint", "bucket", "accessKeyId", "secretAccessKey"] as const).some(
    (name) => fields[name] !== saved[name],
  );
  useUnsavedChanges(isUnsaved, "The storage settings are not saved.");

  const bind = (name: keyof typeof fields) => ({
    value: fields[name],
    autoComplete: "off",
    // The update starts from the latest state and replaces one field, so quick changes to
    // different fields don't undo each other.
    onChange: ({ target }: { target: HTMLInputElement }) =>
      setFields((now) => ({ ...now, [name]: target.value })),
  });
  const store = async () => {
    // Saving and removing share one error line, in which a save's error comes first. Each action
    // clears the other's error, so that an old message neither outlives a success nor hides a
    // newer failure.
    removal.clearError();
    // The picked provider is not sent: "s3" stands for all of them. `fields` is what the form held
    // on submitting. If the secret was "s1" then and is "s12" when the reply comes, the two
    // differ, so "s12" stays and still counts as unsaved.
    await saveOwnBucket({ provider: "s3", ...fields });
    // What was typed meanwhile stays.
    setFields((now) =>
      now.secretAccessKey === fields.secretAccessKey ? { ...now, secretAccessKey: "" } : now,
    );
    // The reload brings the new `stored`, against which the fields are compared. Without it they
    // would go on counting as unsaved after a successful save.
    await reload();
  };
  const remove = async () => {
    save.clearError();
    // The fields are emptied only after the removal has succeeded, so a failure leaves them as
    // they were. The reload then gives no stored bucket, which takes away the notice, the
    // migration panel and the remove button.
    await removeOwnBucket();
    setFields(toFields(null));
    await reload();
  };

  return (
    <form className="stack" onSubmit={onSubmit(() => save.run(store))}>
      <div className="settings-fields">
        <div className="field">
          <label htmlFor="bucket-provider">Provider</label>
          <Select
            id="bucket-provider"
            value={provider}
            options={CUSTOM_STORAGE_PROVIDERS}
            onPick={setProvider}
          />
        </div>
        <TextField
          label="Endpoint URL"
          placeholder="https://account.r2.cloudflarestorage.com"
          {...bind("endpoint")}
        />
        <TextField label="Bucket name" {...bind("bucket")} />
        <TextField label="Access Key ID" {...bind("accessKeyId")} />
        <Field label="Secret Access Key" hint={stored && "Leave empty to keep the stored one."}>
          <KeyInput {...bind("secretAccessKey")} />
        </Field>
        <TextField label="Region" placeholder="auto" {...bind("region")} />
      </div>
      <ErrorLine text={save.error || removal.error} />
      <div className="row">
        <SaveButton save={{ ...save, isUnsaved }} type="submit">
          Save config
        </SaveButton>
        {stored && (
          <InlineConfirm
            variant="danger"
            small={false}
            question="Your blobs will use Corvane storage going forward. Copies in your bucket stay there."
            confirmLabel="Confirm remove"
            onConfirm={() => removal.run(remove)}
          >
            Remove custom storage
          </InlineConfirm>
        )}
      </div>
    </form>
  );
}

export function CustomStorageSection() {
  // One load feeds the notice, the migration panel and the form, and both of the latter get its
  // `reload`. The panel's key is made of endpoint and bucket, so another bucket mounts a new
  // panel, which loads its migration afresh and doesn't show the state of the previous one.
  const bucket = useLoad(loadOwnBucket);
  return (
    <SettingsCard
      title="Custom storage"
      hint="Bring your own S3-compatible storage (Cloudflare R2, AWS S3, Backblaze B2, MinIO, etc.). Encrypted copies of your conversations are stored in your bucket, in addition to Corvane's servers."
    >
      <WhenLoaded query={bucket} what="your custom storage">
        {({ storageConfig: stored, copies }) => (
          <>
            {stored && (
              <Notice
                kind={copies?.error ? "error" : "success"}
                title={copies?.error ? "Custom storage is not working" : "Custom storage active"}
              >
                <CopyProgress copies={copies} />
                <p>Bucket: {stored.bucket}</p>
                <p>Endpoint: {stored.endpoint}</p>
                <p>Access key: {stored.accessKeyId}</p>
                <p>Secret: ***</p>
              </Notice>
            )}
            {stored && (
              <ByokMigrationPanel key={`${stored.endpoint} ${stored.bucket}`} onRefresh={bucket.reload} />
            )}
            <BucketForm stored={stored} reload={bucket.reload} />
          </>
        )}
      </WhenLoaded>
    </SettingsCard>
  );
}
