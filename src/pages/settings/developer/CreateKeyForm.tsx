/** Makes an API key. */
import { useId } from "react";
import { Link } from "react-router";
import type { ApplicationApiKey, ModeScope } from "#common/api/settings/apiKeys.ts";
import { Button, Select, TextField, useAction } from "#ui/index.ts";
import { KeptKeyOffer } from "../../../components/keptKeys/KeptKeyOffer.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { createApplicationKey } from "../api.ts";
import { ErrorLine, SettingsCard } from "../parts/index.ts";

/**
 * Collects the label, mode scope and lifetime of a new API key, has the server make it and passes
 * the reply, with the key itself, to onCreated. The fields live in a form draft and stay text or
 * plain choices until the form is sent. `create` then builds the request from them, leaving out
 * what is empty, and removes the draft once the key exists. This table feeds both the scope menu
 * and the description under it.
 */
const MODE_SCOPES = [
  { value: "inherit", label: "Inherit", description: "Follows your account mode setting" },
  { value: "simple", label: "Simple", description: "Least-privilege — advanced params ignored" },
  { value: "advanced", label: "Advanced", description: "Full control (requires Advanced features)" },
] as const;

/**
 * `days` is text so that an empty field, meaning no expiry, differs from a number. The cast widens
 * the scope to ModeScope; without it nothing would tell the compiler that other scopes may follow.
 */
const EMPTY_FORM = { label: "", scope: "inherit" as ModeScope, days: "" };

export function CreateKeyForm({
  onCreated,
}: {
  onCreated(reply: ApplicationApiKey & { key: string }): void;
}) {
  const [form, change, removeSent] = useFormDraft("api-key:new", EMPTY_FORM);
  const { busy, error, run } = useAction();
  const scopeId = useId();

  const create = async () => {
    // A label of spaces alone becomes empty here and is left out of the request.
    const label = form.label.trim();
    // An empty field gives false, and spreading false adds no property, so the request then has no
    // expires_in_days at all. Number("") would be 0, which is why the check comes first.
    const expiry = form.days !== "" && { expires_in_days: Number(form.days) };
    // With the label " CI ", scope "inherit" and days "30", the request is { label: "CI",
    // mode_scope: "inherit", expires_in_days: 30 }. If the call fails, the await throws: onCreated
    // is not called and the draft stays for another try.
    onCreated(await createApplicationKey({ ...(label && { label }), mode_scope: form.scope, ...expiry }));
    // `form` is the value from the render in which the user submitted, so it matches what was sent
    // even if a field was edited during the request.
    removeSent(form);
  };

  // The range of 1 to 3650 days is enforced by the browser's form validation, which runs before
  // the submit handler. `create` does not repeat it, so another way of calling it would need a
  // check.
  return (
    <SettingsCard
      title="Create new API key"
      hint={
        <>
          A program sends its key as <code className="settings-code">Authorization: Bearer dw_…</code> and
          acts as you. It can't make keys, change your budgets, rules, redaction or sign-in, or delete the
          account.
        </>
      }
    >
      <form className="stack" onSubmit={onSubmit(() => run(create, "Failed to create key"))}>
        <ErrorLine text={error} />
        <div className="settings-fields">
          <TextField
            label="Label (optional)"
            placeholder="e.g. CI pipeline"
            value={form.label}
            onChange={(event) => change({ label: event.target.value })}
          />
          <div className="field">
            <label htmlFor={scopeId}>Mode scope</label>
            <Select
              id={scopeId}
              value={form.scope}
              options={MODE_SCOPES}
              onPick={(scope) => change({ scope })}
            />
            <span className="field__hint">
              {MODE_SCOPES.find(({ value }) => value === form.scope)?.description}
            </span>
          </div>
          <TextField
            label="Expires in days (optional)"
            type="number"
            min={1}
            max={3650}
            placeholder="No expiry"
            value={form.days}
            onChange={(event) => change({ days: event.target.value })}
          />
        </div>
        <KeptKeyOffer what="A program with this key" />
        <div className="row">
          <Button variant="primary" type="submit" busy={busy && "Creating…"}>
            Create key
          </Button>
          <Link className="link" to="/app/help/api-webhooks">
            How programs use a key
          </Link>
        </div>
      </form>
    </SettingsCard>
  );
}
