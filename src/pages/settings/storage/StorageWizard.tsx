/** Four steps to the administrator's bucket: provider, credentials, test, review. Nothing is stored before the end. */
import { X } from "lucide-react";
import { useState } from "react";
import type { SharedBucketInput } from "#common/api/settings/storage.ts";
import {
  Button,
  ChoiceList,
  cx,
  DescriptionList,
  Dialog,
  Field,
  IconButton,
  Notice,
  TextField,
  useAction,
} from "#ui/index.ts";
import { KeyInput } from "../../../components/KeyInput.tsx";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import { saveSharedBucket } from "../api.ts";
import { ErrorLine } from "../parts/index.ts";
import { HIDDEN_SECRET, STORAGE_PROVIDERS, type StorageProvider } from "./storageProviders.ts";
import { useConnectionTest } from "./useConnectionTest.ts";

/**
 * The position in this list is the step number that StorageWizard counts with, from 0 to 3. A name
 * added or moved here needs the matching change in the step checks there.
 */
const STORAGE_WIZARD_STEPS = ["Choose provider", "Enter credentials", "Test connection", "Confirm & save"];

/**
 * Serves both as the first value of the form and as the mark of an untouched one. StorageWizard
 * compares by identity, so the state has to start with this very object; an equal copy would count
 * as typed from the beginning.
 */
const NOTHING_TYPED = { endpoint: "", bucket: "", accessKeyId: "", secretKey: "", region: "" };
type Typed = typeof NOTHING_TYPED;

interface Draft {
  provider: StorageProvider;
  typed: Typed;
}

/**
 * Used for the test as well as for the save, so both send the same trimmed values. A region of
 * only spaces becomes "" and adds no property at all, while " us-east-1 " is sent as "us-east-1".
 */
function toBucket({ provider, typed }: Draft): SharedBucketInput {
  const region = typed.region.trim();
  return {
    provider: provider.id,
    endpoint: typed.endpoint.trim(),
    bucket: typed.bucket.trim(),
    access_key_id: typed.accessKeyId.trim(),
    secret_key: typed.secretKey.trim(),
    ...(region && { region }),
  };
}

/**
 * Holds no state of its own: what is typed goes up to the wizard at once, since this step is
 * unmounted as soon as another one is shown.
 */
function CredentialsStep({ provider, typed, onType }: Draft & { onType(typed: Typed): void }) {
  // Ties one input to one key of the typed values, so that value and handler can't name different
  // fields.
  const bind = (name: keyof Typed) => ({
    value: typed[name],
    // Builds a new object at each change. That replaces the one key, keeps the others, and also
    // ends the identity with NOTHING_TYPED, by which the wizard notices that there is something to
    // lose.
    onChange: ({ target }: { target: HTMLInputElement }) => onType({ ...typed, [name]: target.value }),
  });
  return (
    <>
      <p>
        Enter your <strong>{provider.name}</strong> credentials:
      </p>
      <TextField label="Endpoint URL" placeholder={provider.endpointHint} autoFocus {...bind("endpoint")} />
      <TextField label="Bucket name" placeholder="my-corvane-bucket" {...bind("bucket")} />
      <TextField
        label="Access key ID"
        placeholder="Access key ID"
        autoComplete="off"
        {...bind("accessKeyId")}
      />
      <Field label="Secret key">
        <KeyInput placeholder="Secret key" {...bind("secretKey")} />
      </Field>
      {provider.showRegion && (
        <TextField label="Region (optional)" placeholder="e.g. us-east-1" {...bind("region")} />
      )}
    </>
  );
}

/**
 * Without a result there is only the button, after a failure the error and a retry, and after a
 * success no button any more. Going back and forward again clears the result and so brings the
 * button back.
 */
function TestStep({ draft, test }: { draft: Draft; test: ReturnType<typeof useConnectionTest> }) {
  const { result } = test;
  return (
    <>
      <p>Test that Corvane can connect to your bucket. This puts and deletes a small test object.</p>
      {result?.ok && (
        <Notice kind="success" role="status" title="Connection successful">
          Round-trip latency: {result.latency_ms}ms
        </Notice>
      )}
      {result?.ok === false && (
        <Notice kind="error" role="alert" title="Connection failed">
          {result.error}
        </Notice>
      )}
      {!result?.ok && (
        <div>
          <Button busy={test.busy && "Testing..."} onClick={() => test.start(toBucket(draft))}>
            {result ? "Retry test" : "Run connection test"}
          </Button>
        </div>
      )}
    </>
  );
}

/**
 * Takes the secret only as part of the typed values and never shows it; a fixed text stands in its
 * row. A missing test is a warning and no obstacle, because the wizard lets the administrator skip
 * it.
 */
function ReviewStep({ provider, typed, tested }: Draft & { tested: boolean }) {
  return (
    <>
      <p>Review your configuration before saving:</p>
      <DescriptionList
        pairs={[
          ["Provider", provider.name],
          ["Endpoint", typed.endpoint, "settings-code"],
          ["Bucket", typed.bucket, "settings-code"],
          ["Access key ID", typed.accessKeyId, "settings-code"],
          ["Secret key", HIDDEN_SECRET, "settings-code"],
          typed.region !== "" && ["Region", typed.region, "settings-code"],
        ]}
      />
      {!tested && (
        <Notice kind="warning">
          Connection was not tested or failed. You can still save, but verify credentials are correct.
        </Notice>
      )}
    </>
  );
}

/**
 * Owns everything that has to outlive a single step: the choice, the typed values, the test and
 * the save. The steps are mounted one at a time, so state kept inside them would be lost on Next
 * and Back.
 */
export function StorageWizard({ onClose, onSaved }: { onClose(): void; onSaved(): void }) {
  const [step, setStep] = useState(0);
  const [provider, setProvider] = useState<StorageProvider>();
  const [typed, setTyped] = useState(NOTHING_TYPED);
  const test = useConnectionTest();
  // Separate from the action inside the connection test, so a failed save has its own error line
  // and a running test doesn't make the save button look busy.
  const saving = useAction();
  // Picking a provider alone doesn't count as a change. Once something was typed it keeps
  // counting, even if the text is deleted again, because the object is then another one.
  useUnsavedChanges(typed !== NOTHING_TYPED, "The storage settings are not saved.");

  // A region typed for one provider must not be sent to one that has no such field. With
  // "eu-west-1" typed for "s3" and then "r2" picked, the draft carries "" and toBucket leaves the
  // region out. The draft is also what the steps get, so they show the same values that are tested
  // and saved.
  const draft = provider && {
    provider,
    typed: { ...typed, region: provider.showRegion ? typed.region : "" },
  };
  // The region is not among them, because it is optional. Text is trimmed for the check, so a
  // field with only spaces keeps Next disabled just like an empty one.
  const isComplete = [typed.endpoint, typed.bucket, typed.accessKeyId, typed.secretKey].every((text) =>
    text.trim(),
  );
  // False for a test that failed as well as for one that never ran; the review step warns in both
  // cases.
  const tested = test.result?.ok === true;

  const goBack = () => {
    // A result belongs to the credentials it was made with. The way back to them leads through
    // this step, so dropping it here keeps an old success from vouching for changed values. Going
    // back from the review to the test keeps it, as nothing can be edited there.
    if (step === 2) test.clear();
    // The error line stands below every step, so a failed save would otherwise still be reported
    // under the test or the credentials.
    saving.clearError();
    // Can't fall below 0, since the button calls onClose instead on the first step. At the other
    // end the last step shows the save button in place of Next, so the number doesn't pass 3.
    setStep(step - 1);
  };
  const save = async () => {
    // A save that didn't succeed ends here with the wizard still open, so that the typed values
    // remain and can be corrected. The check of the draft also tells the compiler that a provider
    // is chosen.
    if (!draft || !(await saving.run(() => saveSharedBucket(toBucket(draft)), "Save failed"))) return;
    onSaved();
    onClose();
  };

  return (
    <Dialog
      open
      className="storage-wizard"
      dismissible={false}
      title="Connect your own storage"
      description="Store copies of your data in your own S3-compatible bucket"
      onOpenChange={onClose}
    >
      <IconButton className="storage-wizard__close" label="Close" icon={X} onClick={onClose} />
      <div className="stack">
        <ol className="stepper">
          {STORAGE_WIZARD_STEPS.map((name, at) => (
            <li
              key={name}
              className={cx(at < step && "is-done")}
              aria-current={at === step ? "step" : undefined}
            >
              {name}
            </li>
          ))}
        </ol>
        {step === 0 && (
          <>
            <p>Select your storage provider:</p>
            <ChoiceList
              label="Storage provider"
              value={provider?.id}
              options={STORAGE_PROVIDERS.map(({ id, name, description }) => ({
                value: id,
                title: name,
                note: description,
              }))}
              onPick={(picked) => setProvider(STORAGE_PROVIDERS.find(({ id }) => id === picked))}
            />
          </>
        )}
        {draft && step === 1 && <CredentialsStep {...draft} onType={setTyped} />}
        {draft && step === 2 && <TestStep draft={draft} test={test} />}
        {draft && step === 3 && <ReviewStep {...draft} tested={tested} />}
        <ErrorLine text={saving.error} />
      </div>
      <div className="dialog__foot">
        <Button disabled={saving.busy || test.busy} onClick={step === 0 ? onClose : goBack}>
          {step === 0 ? "Cancel" : "Back"}
        </Button>
        {step === 3 ? (
          <Button variant="primary" busy={saving.busy && "Saving..."} onClick={save}>
            Save configuration
          </Button>
        ) : (
          <Button
            variant="primary"
            disabled={!draft || (step === 1 && !isComplete)}
            onClick={() => setStep(step + 1)}
          >
            {step === 2 && !tested ? "Skip test" : "Next"}
          </Button>
        )}
      </div>
    </Dialog>
  );
}
