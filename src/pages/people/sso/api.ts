/** The requests of the single sign-on page. */
import type { InputOf } from "#common/api/contract.ts";
import type { ssoApi } from "#common/api/people/sso.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

/**
 * Sends the single sign-on requests through one client typed by ssoApi, which also supplies the
 * paths for the metadata and login addresses. Each function takes the organisation and puts it
 * into the route's org parameter.
 */
const call = clientFor<typeof ssoApi>();

export async function loadSso(org: string) {
  const { sso_configs, last_refusal } = await call("GET /sso/orgs/:org", { params: { org } });
  // The first SAML entry wins, and null stands for none, which is the value that SsoForm takes for
  // an initial setup.
  return { config: sso_configs.find(({ protocol }) => protocol === "saml") ?? null, last_refusal };
}

export const saveSsoConfig = (
  org: string,
  body: InputOf<(typeof ssoApi)["POST /sso/orgs/:org/sso-config"], "body">,
) => call("POST /sso/orgs/:org/sso-config", { params: { org }, body });

export const metadataUrl = (org: string) =>
  `${location.origin}/api${call.path("GET /sso/saml/metadata/:org", { params: { org } })}`;
export const loginUrl = (org: string) =>
  `${location.origin}/api${call.path("GET /sso/saml/login/:org", { params: { org } })}`;
