/** Single sign-on. A valid answer ends at the callback page of the other providers, which asks for the second factor. */
import { X509Certificate } from "node:crypto";
import { type SsoRefusal, ssoApi } from "#common/api/people/sso.ts";
import { isoDate } from "#node/commands.ts";
import { badRequest, forbidden, notFound } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { strangerOf } from "../../../sender.ts";
import { type Account, createAccounts } from "../../../services/accounts.ts";
import { createSignInTrips } from "../../../services/auth/signInTrips.ts";
import { mergeWholeRecord } from "../../../services/mergeSaved.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createRecords } from "../../../services/records.ts";
import { createServiceProvider, type StoredSsoConfig, splitCertificates } from "./serviceProvider.ts";

/**
 * Both kinds of record are stored under the organisation's id, which is the account id of its
 * administrator.
 */
const RECORD = "sso-config";
const REFUSAL = "sso-refusal";

/** While a provider changes its key, it names the next certificate beside the one in use. */
function readCertificates(pem: string): string {
  // Each certificate is parsed and written out again as PEM, so text around the blocks is not
  // stored. Input without any block reaches the parser whole and fails there, and one unreadable
  // block turns down the entire input.
  try {
    return splitCertificates(pem)
      .map((one) => new X509Certificate(one).toString())
      .join("");
  } catch {
    throw badRequest(
      "The certificate could not be read. Paste it in PEM format, with its first and last line.",
    );
  }
}

/**
 * Answers 404 and not 403, so the reply does not tell whether another organisation exists.
 */
function requireOwnOrganisation(account: Account, org: string): void {
  if (org !== account.id) throw notFound();
}

/**
 * A login starts a trip, whose state goes to the provider and comes back with the answer as
 * `RelayState`. The `acs` route has the answer checked and passes a code and the state on to the
 * web app's callback page. Settings can be read and saved only by the organisation's own account,
 * while the SAML routes take no account.
 */
export default defineRoutes(ssoApi, ({ config: { webOrigin }, db, now, log, use }) => {
  const [accounts, records, limits] = [use(createAccounts), use(createRecords), use(createRateLimits)];
  const [trips, serviceProvider] = [use(createSignInTrips), use(createServiceProvider)];
  const { teams, members } = use(createAccountPeople);
  // The fixed order decides which organisation is named when several fit an address and none may
  // sign it in.
  const listOrganisations = db
    .prepare<[string], string>("SELECT account_id FROM records WHERE kind = ? ORDER BY key")
    .pluck();
  const findConfig = (org: string) => records.find<StoredSsoConfig>(org, RECORD);

  // Asked again on each request, so an organisation ends as soon as its account is no longer an
  // administrator, even if its configuration is still stored.
  function requireOrganisation(org: string): void {
    const owner: Account | undefined = accounts.get(org);
    if (!owner || !accounts.isAdmin(owner)) throw notFound("This organisation does not exist.");
  }

  function requireConfig(org: string): StoredSsoConfig {
    requireOrganisation(org);
    const config = findConfig(org);
    if (!config) throw notFound("Single sign-on is not set up yet. Save its configuration first.");
    return config;
  }

  /** An operator reads the service's mails and so reaches every account anyway. Others have to show the domain is theirs. */
  const mayClaimDomain = (admin: Account, domain: string) =>
    accounts.isOperator(admin) || (admin.email_verified_at !== null && admin.email.endsWith(`@${domain}`));

  /** An administrator chooses the provider, and so could sign in as anybody that it may vouch for. */
  function findObjection(admin: Account, domain: string, account: Account): string | undefined {
    // Checked at each sign-in and not just when the configuration is saved, as the administrator's
    // address or role may have changed since.
    if (!mayClaimDomain(admin, domain)) return "The email domain is not the administrator's.";
    if (account.id === admin.id) return undefined;
    // Anybody can register an address, and would share the account with its owner from then on.
    if (account.email_verified_at === null) return "Its address is not confirmed.";
    // Placed after the check for a confirmed address, which therefore binds operators too, and
    // before the next one, so an operator may sign in another operator.
    if (accounts.isOperator(admin)) return undefined;
    if (accounts.isOperator(account))
      return "It names an operator, and the organisation's administrator is none.";
    // A domain can be that of a public mail service.
    return teams
      .list(admin.id)
      .some(({ id, ownerId }) => ownerId === admin.id && members.find(account.id, id))
      ? undefined
      : "Its account has joined no team of the administrator.";
  }

  /** An administrator whose organisation has the address's domain; of several, one that may sign in its account. */
  function findOrganisation(email: string): string | undefined {
    const account = accounts.find(email);
    const fitting = listOrganisations.all(RECORD).filter((org) => {
      const domain = findConfig(org)?.email_domain;
      return domain && email.endsWith(`@${domain}`) && accounts.isAdmin(accounts.get(org));
    });
    const maySignIn = (org: string) =>
      account && !findObjection(accounts.get(org), requireConfig(org).email_domain, account);
    // Falls back to the first that fits, also when the address has no account. The answer is then
    // refused later, in `issueCode`, where the administrator can read the reason.
    return fitting.find(maySignIn) ?? fitting[0];
  }

  /**
   * The code for the account that the answer vouches for. Why one is refused is for the operator's log and for the
   * organisation's administrator alone.
   */
  async function issueCode(org: string, state: string, answer: string): Promise<string> {
    // Stays outside the `try`, so an organisation without a configuration gives a plain 404 and no
    // refusal is recorded for it.
    const config = requireConfig(org);
    try {
      // Reading the address also spends the request, so an answer that is refused further down
      // cannot be posted again.
      const account = accounts.find(await serviceProvider.readEmail(org, config, state, answer));
      if (!account) throw new Error("Its address has no account.");
      const objection = findObjection(accounts.get(org), config.email_domain, account);
      if (objection) throw new Error(objection);
      const code = trips.issueCode(account.id, state);
      // The stored refusal describes the latest trouble only, and a sign-in that works clears it.
      records.remove(org, REFUSAL);
      return code;
    } catch (failure) {
      // The caller gets the word "refused" in place of a code, the same for all reasons.
      records.put(org, REFUSAL, {
        at: isoDate(now()),
        reason: (failure as Error).message.slice(0, 300),
      });
      // `JSON.stringify` keeps the message on one line, since it escapes line breaks that may come
      // with text from the answer.
      log(`A single sign-on answer was refused: ${JSON.stringify((failure as Error).message.slice(0, 300))}`);
      return "refused";
    }
  }

  return {
    "GET /sso/orgs/:org": ({ account, params }) => {
      requireOwnOrganisation(account, params.org);
      // The certificate is taken out of the configuration before it is sent back.
      const stored = findConfig(params.org);
      return {
        sso_configs: (stored ? [stored] : []).map(({ saml_idp_cert: _, ...config }) => config),
        last_refusal: records.find<SsoRefusal>(params.org, REFUSAL) ?? null,
      };
    },
    "POST /sso/orgs/:org/sso-config": ({ account, params, body }) => {
      requireOwnOrganisation(account, params.org);
      if (!mayClaimDomain(account, body.email_domain))
        throw forbidden("Only an operator can name another domain than that of their own confirmed address.");
      const stored = findConfig(params.org);
      // The stored certificate is left out of the merge and used only if the body brings none. An
      // administrator can thus change the other fields without pasting it again.
      const { saml_idp_cert: pem = stored?.saml_idp_cert, ...config } = mergeWholeRecord(
        stored && { ...stored, saml_idp_cert: undefined },
        body,
      );
      // Catches the first setup without a certificate, and also an empty one.
      if (!pem) throw badRequest("Identity provider certificate is required for initial setup");
      records.put(params.org, RECORD, { ...config, saml_idp_cert: readCertificates(pem) });
      return {};
    },

    "POST /sso/saml/find": ({ body, c }) => {
      // Counted before the search, so addresses that find nothing use up the limit as well.
      limits.take(`sso find ${strangerOf(c)}`, 300);
      const org = findOrganisation(body.email);
      if (!org) throw notFound("No organisation here signs in this address. Use another way to sign in.");
      return { path: `/sso/saml/login/${org}?${new URLSearchParams({ email: body.email })}` };
    },

    "GET /sso/saml/metadata/:org": ({ params: { org }, c }) => {
      // Needs an organisation but no configuration, because the provider is set up from this
      // metadata first.
      requireOrganisation(org);
      return c.body(serviceProvider.writeMetadata(org, findConfig(org)), 200, {
        "Content-Type": "application/xml",
      });
    },
    "GET /sso/saml/login/:org": async ({ params: { org }, query, c }) => {
      // Comes before the trip begins, so none is started for an organisation that cannot finish
      // it.
      const config = requireConfig(org);
      // Remembers whose address was typed. If it is missing or has no account, nobody in
      // particular is expected.
      const state = trips.begin(c, { provider: "saml", expected: accounts.find(query.email)?.id });
      return c.redirect(await serviceProvider.requestLogin(org, config, state));
    },
    "POST /sso/saml/acs/:org": async ({ params: { org }, c }) => {
      // Missing fields become empty strings, which match no open request and end as an ordinary
      // refusal.
      const form = new URLSearchParams(await c.req.text());
      const state = form.get("RelayState") ?? "";
      const code = await issueCode(org, state, form.get("SAMLResponse") ?? "");
      // With 303 the browser fetches the callback page with GET and does not repeat the provider's
      // POST.
      return c.redirect(`${webOrigin}/oauth/callback?${new URLSearchParams({ code, state })}`, 303);
    },
  };
});
