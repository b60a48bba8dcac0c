/** Single sign-on with SAML 2.0. An organisation is named by the id of the administrator who set it up. */
import { z } from "zod";
import { SSO_PROVIDERS } from "../../vocabulary.ts";
import { type Contract, emptyReply, rawReply, reply } from "../contract.ts";
import { emailAddress, requiredText, saveBase } from "../schemas.ts";

const webAddress = (what: string) =>
  z.url({ protocol: /^https?$/, error: `${what} must begin with https://.` }).max(2_000);

const ssoConfig = z.object({
  protocol: z.literal("saml"),
  provider_name: z.enum(SSO_PROVIDERS),
  email_domain: requiredText(253)
    .toLowerCase()
    .regex(/^[a-z\d-]+(\.[a-z\d-]+)+$/, "Enter the email domain without @, such as example.com."),
  saml_idp_entity_id: requiredText(2_000),
  saml_idp_sso_url: webAddress("The single sign-on address"),
  saml_sp_entity_id: requiredText(2_000).optional(),
  saml_sp_acs_url: webAddress("The Assertion Consumer Service URL").optional(),
});
export type SsoConfig = z.output<typeof ssoConfig>;

/** Why the last answer of the identity provider signed nobody in, since the last one that did. */
export interface SsoRefusal {
  readonly at: string;
  readonly reason: string;
}

export const ssoApi = {
  "GET /sso/orgs/:org": {
    access: "admin",
    audit: false,
    reply: reply<{ sso_configs: SsoConfig[]; last_refusal: SsoRefusal | null }>(),
  },
  /** Without a certificate the stored one stays. */
  "POST /sso/orgs/:org/sso-config": {
    access: "admin",
    isIdempotent: true,
    audit: "single_sign_on.save",
    body: ssoConfig.extend({ saml_idp_cert: requiredText(20_000).optional(), base: saveBase }),
    reply: emptyReply,
  },
  /** The path of the login page that signs in people with this address. */
  "POST /sso/saml/find": {
    access: "public",
    body: z.object({ email: emailAddress }),
    reply: reply<{ path: string }>(),
  },
  "GET /sso/saml/metadata/:org": { access: "public", reply: rawReply },
  /** With an address, the provider's answer must be for its account: another person may be signed in there. */
  "GET /sso/saml/login/:org": {
    access: "public",
    query: z.object({ email: z.string().default("") }),
    reply: rawReply,
  },
  /** The identity provider's page posts its answer here, as a form. */
  "POST /sso/saml/acs/:org": {
    access: "public",
    acceptsOtherSites: true,
    maxBodyBytes: 256 * 1_024,
    reply: rawReply,
  },
} satisfies Contract;
