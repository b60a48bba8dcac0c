/** The form of the identity provider. The stored certificate is never read back. */
import { Save } from "lucide-react";
import { type ChangeEvent, useMemo } from "react";
import type { SsoConfig } from "#common/api/people/sso.ts";
import { capitalize } from "#common/text.ts";
import { SSO_PROVIDERS } from "#common/vocabulary.ts";
import { Disclosure, Field, SaveButton, Select, SvgIcon, TextAreaField, TextField } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import { resolveApiBase } from "../../../lib/api/base.ts";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { saveSsoConfig } from "./api.ts";

/**
 * Edits the SAML identity provider of one organisation and saves it as a whole configuration.
 * fieldsOf turns the stored config into strings for the inputs, useRecordForm holds the edits, and
 * toConfig turns them back into a request body. Submitting runs the checks in submit first, then
 * the save callback, and at last onSaved. This constant builds the provider choices by splitting
 * each id at its hyphens and capitalizing the parts, so an id "some-name" is shown as "Some Name"
 * while the id itself is the value.
 */
const PROVIDER_OPTIONS = SSO_PROVIDERS.map((id) => [id, id.split("-").map(capitalize).join(" ")] as const);

/**
 * Names for the conflict notice, which looks them up by the first element of a conflict's path. A
 * field without an entry gives undefined.
 */
const FIELD_NAMES = new Map([
  ["provider_name", "Identity provider"],
  ["saml_idp_entity_id", "Identity provider entity ID"],
  ["saml_idp_sso_url", "Identity provider single sign-on address"],
  ["saml_sp_entity_id", "Service provider entity ID"],
  ["saml_sp_acs_url", "Assertion Consumer Service URL"],
]);

/**
 * Missing values become empty strings, so each input has a string to show from the start. With no
 * stored config the provider starts as "okta" and the other fields blank. The certificate starts
 * blank even when one is stored, and toConfig relies on that to tell an unchanged certificate from
 * a new one.
 */
const fieldsOf = (stored: SsoConfig | null) => ({
  provider_name: stored?.provider_name ?? "okta",
  email_domain: stored?.email_domain ?? "",
  saml_idp_entity_id: stored?.saml_idp_entity_id ?? "",
  saml_idp_sso_url: stored?.saml_idp_sso_url ?? "",
  saml_idp_cert: "",
  saml_sp_entity_id: stored?.saml_sp_entity_id ?? "",
  saml_sp_acs_url: stored?.saml_sp_acs_url ?? "",
});
/**
 * Derived from fieldsOf, so a field added there must also be handled by toConfig and submit, which
 * split the record into optional and required parts.
 */
type Fields = ReturnType<typeof fieldsOf>;

/** A blank field of the optional ones stands for the default, or for the stored certificate. */
const toConfig = ({ saml_idp_cert, saml_sp_entity_id, saml_sp_acs_url, ...required }: Fields) => ({
  protocol: "saml" as const,
  ...required,
  ...(saml_idp_cert && { saml_idp_cert }),
  ...(saml_sp_entity_id && { saml_sp_entity_id }),
  ...(saml_sp_acs_url && { saml_sp_acs_url }),
});

export function SsoForm({
  org,
  existing,
  onSaved,
}: {
  org: string;
  /**
   * Null means an initial setup: the certificate is then required, and the save sends no base.
   */
  existing: SsoConfig | null;
  /**
   * Awaited within the save, so the save is not finished until this promise settles.
   */
  onSaved(): Promise<void>;
}) {
  // Memoized so that the form gets the same record object until existing changes, not a new one on
  // each render.
  const stored = useMemo(() => fieldsOf(existing), [existing]);
  // The draft key holds the organisation, so edits for one organisation do not turn up in the form
  // of another.
  const form = useRecordForm<Fields>(`single-sign-on:${org}`, stored, async ({ base, ...changed }) => {
    // The request takes a whole configuration, so the changed fields are laid over the stored
    // ones. The base is built the same way from the values that the edits started from, and it
    // goes along only when a config exists. If only the email domain changed, both bodies differ
    // in that field alone, and neither holds a certificate.
    await saveSsoConfig(org, {
      ...toConfig({ ...stored, ...changed }),
      ...(existing && { base: toConfig({ ...stored, ...base }) }),
    });
    // Runs only after the request has succeeded, since a rejection above leaves the callback
    // early.
    await onSaved();
  });
  const { values, save } = form;
  // Gives a text field its value and change handler under one name, so the two cannot refer to
  // different fields.
  const bind = (name: keyof Fields) => ({
    value: values[name],
    // The computed key passes a change of this one field to the form, and the other values stay as
    // they are.
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      form.change({ [name]: target.value }),
  });

  // The checks run in order and stop at the first that fails, so one message is shown at a time
  // and nothing is sent. The three optional fields are taken out first, because a blank there has
  // a meaning of its own.
  function submit() {
    const { saml_idp_cert, saml_sp_entity_id, saml_sp_acs_url, ...required } = values;
    if (Object.values(required).includes(""))
      return save.setError(
        "Identity provider entity ID, single sign-on address, and email domain are required",
      );
    // A blank certificate is accepted only when a config exists, because toConfig then leaves the
    // field out of the request.
    if (!saml_idp_cert && !existing)
      return save.setError("Identity provider certificate is required for initial setup");
    return form.submit("Save failed");
  }

  // Resolves a relative base against the page's origin and drops one trailing slash, because the
  // placeholders below add a path that begins with a slash. A base of "/api" becomes the origin
  // followed by "/api".
  const api = new URL(resolveApiBase(), location.origin).href.replace(/\/$/, "");
  return (
    <form className="flow people-narrow" onSubmit={onSubmit(submit)}>
      <Field label="Identity provider">
        <Select
          value={values.provider_name}
          options={PROVIDER_OPTIONS}
          onPick={(provider_name) => form.change({ provider_name })}
        />
      </Field>
      <TextField
        label="Email domain (for example: example.com)"
        placeholder="example.com"
        {...bind("email_domain")}
      />
      <TextField
        label="Identity provider entity ID"
        placeholder="https://idp.example.com/entity"
        {...bind("saml_idp_entity_id")}
      />
      <TextField
        label="Identity provider single sign-on address"
        placeholder="https://idp.example.com/sso/saml"
        {...bind("saml_idp_sso_url")}
      />
      <TextAreaField
        label={`Identity provider certificate (PEM format)${existing ? " (leave blank to keep existing certificate)" : ""}`}
        face="code"
        rows={6}
        placeholder={"-----BEGIN CERTIFICATE-----\n...\n-----END CERTIFICATE-----"}
        {...bind("saml_idp_cert")}
      />
      <Disclosure summary="Advanced: override service provider URLs">
        <div className="flow">
          <TextField
            label="Service provider entity ID (leave blank to use default)"
            placeholder={`${api}/sso/saml/metadata/…`}
            {...bind("saml_sp_entity_id")}
          />
          <TextField
            label="Assertion Consumer Service URL (leave blank to use default)"
            placeholder={`${api}/sso/saml/acs/…`}
            {...bind("saml_sp_acs_url")}
          />
        </div>
      </Disclosure>
      <SaveConflictNotice conflict={form.conflict} nameOf={([field = ""]) => FIELD_NAMES.get(field)} />
      <ActionError text={save.error} />
      <SaveButton type="submit" save={save}>
        <SvgIcon of={Save} small /> Save single sign-on configuration
      </SaveButton>
    </form>
  );
}
