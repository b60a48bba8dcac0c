/** The form of the identity provider. The stored certificate is never read back. */
import { Save } from "lucide-react";
import { type ChangeEvent, useState } from "react";
import type { SsoConfig } from "#common/api/people/sso.ts";
import { capitalize } from "#common/text.ts";
import { SSO_PROVIDERS } from "#common/vocabulary.ts";
import {
  Disclosure,
  Field,
  SaveButton,
  Select,
  SvgIcon,
  TextAreaField,
  TextField,
  useSave,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { resolveApiBase } from "../../../lib/api/base.ts";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { saveSsoConfig } from "./api.ts";

const PROVIDER_OPTIONS = SSO_PROVIDERS.map((id) => [id, id.split("-").map(capitalize).join(" ")] as const);

const fieldsOf = (stored: SsoConfig | null) => ({
  provider_name: stored?.provider_name ?? "okta",
  email_domain: stored?.email_domain ?? "",
  saml_idp_entity_id: stored?.saml_idp_entity_id ?? "",
  saml_idp_sso_url: stored?.saml_idp_sso_url ?? "",
  saml_idp_cert: "",
  saml_sp_entity_id: stored?.saml_sp_entity_id ?? "",
  saml_sp_acs_url: stored?.saml_sp_acs_url ?? "",
});
type Fields = ReturnType<typeof fieldsOf>;

export function SsoForm({
  org,
  existing,
  onSaved,
}: {
  org: string;
  existing: SsoConfig | null;
  onSaved(): Promise<void>;
}) {
  /** From the first change on, with what was stored then: the page loads the configuration again while it is open. */
  const [edit, setEdit] = useState<{ base: SsoConfig | null; fields: Fields }>();
  useUnsavedChanges(edit !== undefined, "The single sign-on configuration is not saved.");
  const { base, fields } = edit ?? { base: existing, fields: fieldsOf(existing) };
  const change = (changed: Partial<Fields>) => setEdit({ base, fields: { ...fields, ...changed } });
  const save = useSave();
  const bind = (name: keyof Fields) => ({
    value: fields[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      change({ [name]: target.value }),
  });

  function submit() {
    const { saml_idp_cert, saml_sp_entity_id, saml_sp_acs_url, ...required } = fields;
    if (Object.values(required).includes(""))
      return save.setError(
        "Identity provider entity ID, single sign-on address, and email domain are required",
      );
    if (!saml_idp_cert && !existing)
      return save.setError("Identity provider certificate is required for initial setup");
    const config = {
      protocol: "saml" as const,
      attribute_mapping: {},
      ...required,
      ...(saml_idp_cert && { saml_idp_cert }),
      ...(saml_sp_entity_id && { saml_sp_entity_id }),
      ...(saml_sp_acs_url && { saml_sp_acs_url }),
      ...(base && { base }),
    };
    const send = async () => {
      await saveSsoConfig(org, config);
      await onSaved();
      // What was typed meanwhile builds on what is stored now.
      setEdit((now) => (now && now !== edit ? { ...now, base: config } : undefined));
    };
    return save.run(send, "Save failed");
  }

  const api = new URL(resolveApiBase(), location.origin).href.replace(/\/$/, "");
  return (
    <form className="flow people-narrow" onSubmit={onSubmit(submit)}>
      <Field label="Identity provider">
        <Select
          value={fields.provider_name}
          options={PROVIDER_OPTIONS}
          onPick={(provider_name) => change({ provider_name })}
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
      <ActionError text={save.error} />
      <SaveButton type="submit" save={save}>
        <SvgIcon of={Save} small /> Save single sign-on configuration
      </SaveButton>
    </form>
  );
}
