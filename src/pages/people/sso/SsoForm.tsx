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

export function SsoForm({
  org,
  existing,
  onSaved,
}: {
  org: string;
  existing: SsoConfig | null;
  onSaved(): Promise<void>;
}) {
  const [provider, setProvider] = useState(existing?.provider_name ?? "okta");
  const [isChanged, setChanged] = useState(false);
  useUnsavedChanges(isChanged, "The single sign-on configuration is not saved.");
  const [texts, setTexts] = useState({
    email_domain: existing?.email_domain ?? "",
    saml_idp_entity_id: existing?.saml_idp_entity_id ?? "",
    saml_idp_sso_url: existing?.saml_idp_sso_url ?? "",
    saml_idp_cert: "",
    saml_sp_entity_id: existing?.saml_sp_entity_id ?? "",
    saml_sp_acs_url: existing?.saml_sp_acs_url ?? "",
  });
  const save = useSave();
  const bind = (name: keyof typeof texts) => ({
    value: texts[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
      setChanged(true);
      setTexts({ ...texts, [name]: target.value });
    },
  });

  function submit() {
    const { saml_idp_cert, saml_sp_entity_id, saml_sp_acs_url, ...required } = texts;
    if (Object.values(required).includes(""))
      return save.setError(
        "Identity provider entity ID, single sign-on address, and email domain are required",
      );
    if (!saml_idp_cert && !existing)
      return save.setError("Identity provider certificate is required for initial setup");
    const config = {
      protocol: "saml" as const,
      provider_name: provider,
      attribute_mapping: {},
      ...required,
      ...(saml_idp_cert && { saml_idp_cert }),
      ...(saml_sp_entity_id && { saml_sp_entity_id }),
      ...(saml_sp_acs_url && { saml_sp_acs_url }),
      ...(existing && { base: existing }),
    };
    const send = async () => {
      await saveSsoConfig(org, config);
      setChanged(false);
      await onSaved();
    };
    return save.run(send, "Save failed");
  }

  const api = new URL(resolveApiBase(), location.origin).href.replace(/\/$/, "");
  return (
    <form className="flow people-narrow" onSubmit={onSubmit(submit)}>
      <Field label="Identity provider">
        <Select value={provider} options={PROVIDER_OPTIONS} onPick={(picked) => setProvider(picked)} />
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
