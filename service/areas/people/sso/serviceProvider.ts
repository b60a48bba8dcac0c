/** This service as a SAML service provider. It accepts only signed answers to a request of its own, each once. */
import { generateServiceProviderMetadata, SAML, ValidateInResponseTo } from "@node-saml/node-saml";
import type { SsoConfig } from "#common/api/people/sso.ts";
import type { ServiceContext } from "../../../context.ts";
import { TRIP_MINUTES } from "../../../services/auth/signInTrips.ts";
import { createOneTimeTokens, hashToken } from "../../../services/auth/tokens.ts";

export type StoredSsoConfig = SsoConfig & { readonly saml_idp_cert: string };

export const splitCertificates = (pem: string): string[] =>
  pem.match(/-----BEGIN [^-]+-----[^-]+-----END [^-]+-----/g) ?? [pem];

/** Where providers whose subject is an opaque id put the address. */
const EMAIL_CLAIM = "http://schemas.xmlsoap.org/ws/2005/05/identity/claims/emailaddress";

export function findAddress(profile: {
  nameID?: unknown;
  email?: unknown;
  [claim: string]: unknown;
}): string {
  const address = [profile.nameID, profile.email, profile[EMAIL_CLAIM]].find(
    (name): name is string => typeof name === "string" && name.includes("@"),
  );
  return address?.trim().toLowerCase() ?? "";
}

/** A whole tag, also that of the declaration. No part of it can go on beyond the next "<", so the search is quick. */
const TAG = /<[/?]?[^\s<>"'/=?]+(?:\s+[^\s<>"'/=?]+\s*=\s*(?:"[^"<]*"|'[^'<]*'))*\s*[/?]?>/g;

/** An answer has some hundred, a dozen deep. */
const [MOST_TAGS, DEEPEST] = [5_000, 50];

/**
 * Anybody can post an answer, and the parser takes minutes for comments, tags and elements that nothing closes. Providers
 * write none of these.
 */
export function hasOnlyElements(xml: string): boolean {
  const open: string[] = [];
  let count = 0;
  for (const [tag] of xml.matchAll(TAG)) {
    const [, mark, name = ""] = /^<([/?]?)([^\s/>]+)/.exec(tag) ?? [];
    if (++count > MOST_TAGS || (mark === "/" && open.pop() !== name)) return false;
    if (mark === "" && !tag.endsWith("/>") && open.push(name) > DEEPEST) return false;
  }
  return open.length === 0 && !xml.replace(TAG, "").includes("<");
}

/** A request's id follows from its trip's state, so an answer fits only the browser that asked for it. */
const requestIdOf = (state: string) => `_${hashToken(state)}`;

export function createServiceProvider({ config: { webOrigin }, use }: ServiceContext) {
  const tokens = use(createOneTimeTokens);

  const describe = (org: string, config?: SsoConfig) => ({
    issuer: config?.saml_sp_entity_id ?? `${webOrigin}/api/sso/saml/metadata/${org}`,
    callbackUrl: config?.saml_sp_acs_url ?? `${webOrigin}/api/sso/saml/acs/${org}`,
    wantAssertionsSigned: true,
  });

  const connect = (org: string, config: StoredSsoConfig, requestId: string) =>
    new SAML({
      ...describe(org, config),
      entryPoint: config.saml_idp_sso_url,
      idpIssuer: config.saml_idp_entity_id,
      idpCert: splitCertificates(config.saml_idp_cert),
      wantAuthnResponseSigned: false,
      disableRequestedAuthnContext: true,
      acceptedClockSkewMs: 60_000,
      validateInResponseTo: ValidateInResponseTo.always,
      generateUniqueId: () => requestId,
      // The library only compares ids. Whether the request is still open is kept in the database.
      cacheProvider: {
        saveAsync: async () => null,
        getAsync: async (id) => (id === requestId ? new Date().toISOString() : null),
        removeAsync: async () => null,
      },
    });

  return {
    /** Needs no configuration: the identity provider is set up from it first. */
    writeMetadata: (org: string, config?: SsoConfig): string =>
      generateServiceProviderMetadata(describe(org, config)),

    /** The identity provider's page, with a new request. */
    requestLogin(org: string, config: StoredSsoConfig, state: string): Promise<string> {
      const token = tokens.issue(
        "sso-request",
        { org },
        { minutes: TRIP_MINUTES, token: requestIdOf(state) },
      );
      return connect(org, config, token).getAuthorizeUrlAsync(state, undefined, {});
    },

    /** The address that a valid answer vouches for. Throws with the reason for any other answer. */
    async readEmail(
      org: string,
      config: StoredSsoConfig,
      state: string,
      SAMLResponse: string,
    ): Promise<string> {
      const requestId = requestIdOf(state);
      const request = tokens.read<{ org: string }>("sso-request", requestId);
      if (!request || request === "expired" || request.org !== org)
        throw new Error("It answers no open request.");
      tokens.spend(requestId);
      if (!hasOnlyElements(Buffer.from(SAMLResponse, "base64").toString()))
        throw new Error("It is not written as an identity provider writes it.");
      const { profile } = await connect(org, config, requestId).validatePostResponseAsync({ SAMLResponse });
      const address = findAddress(profile ?? {});
      if (!address.endsWith(`@${config.email_domain}`))
        throw new Error("It names no address in the email domain.");
      return address;
    },
  };
}
