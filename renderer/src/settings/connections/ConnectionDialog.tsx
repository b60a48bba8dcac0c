/** Takes one vendor's key. What was typed is gone as soon as it has been sent, whether it was accepted or not. */
import { type FormEvent, useId, useState } from "react";
import { keyVendorOf, vendorLabel } from "#common/vendors.ts";
import { AlertLine, Button, Dialog, StatusLine, TextField } from "#ui/index.ts";
import type { Connection, Payload } from "../../lib/bridge/index.ts";

/**
 * Shows the form for one vendor's key and hands what was entered to the caller. The typed fields
 * live here, while the running states, the error and the notice come in from outside. Submitting
 * builds the payload from the form, waits for onSave and then empties the form wholly or in part.
 * Disconnecting and closing are only passed on, so the dialog stays until the caller stops
 * rendering it.
 */
interface ConnectionDialogInput {
  connection: Connection;
  saving: boolean;
  removing: boolean;
  error: string | undefined;
  notice: string;
  /**
   * True means saved and false means refused. submit clears the key after waiting for this, so a
   * refusal is to be told by false and not by a rejected promise.
   */
  onSave(fields: Payload<"connections.set">): Promise<boolean>;
  onDisconnect(): void;
  onClose(): void;
}

/**
 * Both the blank form and the list of its field names. Every value is a string from the start, so
 * the inputs are controlled from the first render.
 */
const EMPTY = { credential: "", label: "", endpoint: "", deployment: "", apiVersion: "" };

export function ConnectionDialog(input: ConnectionDialogInput) {
  const { vendor, configured } = input.connection;
  const name = vendorLabel(vendor);
  const [form, setForm] = useState(EMPTY);
  // The submit button stands in the dialog's foot, outside the form element; this id in its form
  // attribute ties the two together.
  const formId = useId();
  // Either action blocks all three buttons of the foot, so saving and removing cannot be started
  // from here at the same time.
  const busy = input.saving || input.removing;
  // Gives an input its value and handler, to be spread into it. The update starts from the latest
  // form, so a change to one field keeps the others.
  const field = (key: keyof typeof EMPTY) => ({
    value: form[key],
    onChange: (event: { target: { value: string } }) =>
      setForm((before) => ({ ...before, [key]: event.target.value })),
  });

  const submit = async (event: FormEvent) => {
    // Without this, the browser would submit the form itself and load a page.
    event.preventDefault();
    // The rest, named deployment, is an object of three fields: endpoint, deployment and
    // apiVersion.
    const { credential, label, ...deployment } = form;
    // An empty label is left out, and the three deployment fields go along for "azure" only. Any
    // other vendor without a label sends just vendor and credential; for "azure", an API version
    // left blank is sent as "".
    const saved = await input.onSave({
      vendor,
      credential,
      ...(label ? { label } : {}),
      ...(vendor === "azure" ? deployment : {}),
    });
    // After a refusal the label and the deployment fields stay, so only the key has to be entered
    // again. The updater works on the form as it is now, which keeps what was typed into them
    // during the wait.
    setForm((typed) => (saved ? EMPTY : { ...typed, credential: "" }));
  };

  return (
    <Dialog
      open
      onOpenChange={(open) => {
        // The dialog reports opening and closing through one callback, and only closing matters
        // here.
        if (!open) input.onClose();
      }}
      closesOutside={false}
      closeLabel="Close"
      eyebrow="Secure connection"
      title={name}
      description="Your key is checked with the vendor, encrypted on this computer, and never shown again on this screen."
      foot={
        <>
          {configured && (
            <Button
              variant="quiet"
              className="start"
              busy={input.removing && "Removing…"}
              disabled={busy}
              onClick={input.onDisconnect}
            >
              Disconnect
            </Button>
          )}
          <Button disabled={busy} onClick={input.onClose}>
            Cancel
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="send"
            busy={input.saving && "Validating…"}
            disabled={busy || !form.credential}
          >
            {configured ? "Replace connection" : "Validate and connect"}
          </Button>
        </>
      }
    >
      <form id={formId} className="stack" onSubmit={(event) => void submit(event)}>
        {input.error && <AlertLine>{input.error}</AlertLine>}
        {input.notice && <StatusLine>{input.notice}</StatusLine>}
        <TextField
          label="API key"
          type="password"
          autoComplete="off"
          required
          maxLength={4096}
          placeholder="Paste the vendor's API key"
          hint={
            <>
              <a href={keyVendorOf(vendor).keyPage} target="_blank" rel="noreferrer">
                Get a key from {name}
              </a>
              . It is billed apart from a subscription to a chat app.
            </>
          }
          {...field("credential")}
        />
        <TextField
          label={
            <>
              Label <i>optional</i>
            </>
          }
          maxLength={200}
          placeholder="Work, personal, production…"
          {...field("label")}
        />
        {vendor === "azure" && (
          <>
            <TextField
              label="Endpoint"
              type="url"
              required
              maxLength={500}
              placeholder="https://….openai.azure.com"
              {...field("endpoint")}
            />
            <TextField label="Deployment" required maxLength={200} {...field("deployment")} />
            <TextField
              label={
                <>
                  API version <i>optional</i>
                </>
              }
              maxLength={80}
              placeholder="2025-04-01-preview"
              {...field("apiVersion")}
            />
          </>
        )}
      </form>
    </Dialog>
  );
}
