/** The requests of the single sign-on page. */
import type { InputOf } from "#common/api/contract.ts";
import type { ssoApi } from "#common/api/people/sso.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

const call = clientFor<typeof ssoApi>();

export const loadSsoConfig = async (org: string) =>
  (await call("GET /sso/orgs/:org", { params: { org } })).sso_configs.find(
    ({ protocol }) => protocol === "saml",
  ) ?? null;

export const saveSsoConfig = (
  org: string,
  body: InputOf<(typeof ssoApi)["POST /sso/orgs/:org/sso-config"], "body">,
) => call("POST /sso/orgs/:org/sso-config", { params: { org }, body });

export const metadataUrl = (org: string) =>
  `${location.origin}/api${call.path("GET /sso/saml/metadata/:org", { params: { org } })}`;
export const loginUrl = (org: string) =>
  `${location.origin}/api${call.path("GET /sso/saml/login/:org", { params: { org } })}`;
