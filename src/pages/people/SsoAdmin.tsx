/** Sets up single sign-on for the administrator's organisation, which the account's id names. */
import { ExternalLink } from "lucide-react";
import { Notice, Skeleton, SvgIcon, useLoad } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { formatDateTime } from "../../lib/format.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { loadSso, loginUrl, metadataUrl } from "./sso/api.ts";
import { SsoForm } from "./sso/SsoForm.tsx";
import "./parts/parts.css";

/**
 * The links open in a new tab, and `noopener` keeps that tab from reaching this page through
 * `window.opener`.
 */
const renderLink = (label: string, href: string) => (
  <a className="button button--s" href={href} target="_blank" rel="noopener noreferrer">
    {label} <SvgIcon of={ExternalLink} small />
  </a>
);

export default function SsoAdmin() {
  // Empty while no user is signed in, which also hides the two links, as their addresses are built
  // from it.
  const org = authStore((state) => state.user?.id) ?? "";
  // `enabled` holds the request back until there is an id, and the key ties the result to that id,
  // so another account's configuration is loaded separately.
  const { data: sso, error, reload } = useLoad(() => loadSso(org), { key: org, enabled: org !== "" });
  // The test login runs in a tab of its own.
  useWindowEvent("focus", () => void reload());
  // The refusal notice and the form come from the same load, so coming back from the test tab
  // refreshes both. The form is shown whenever there is data, even beside an error, which keeps
  // edits on the screen when a later reload fails. The skeleton stands only while there is neither
  // data nor error: after a failed first load the error and its retry are all there is, and
  // nothing can be saved. `onSaved` loads again, so that the form's `existing` is what the service
  // now holds.
  return (
    <div className="page flow">
      <PageIntro title="Single Sign-On (SAML 2.0)">
        Configure SAML 2.0 to let your team sign in with Okta, Azure Active Directory, Google Workspace, or
        any SAML 2.0-compatible identity provider.
      </PageIntro>
      {org && (
        <div className="row">
          {renderLink("Service provider metadata", metadataUrl(org))}
          {renderLink("Test sign-in", loginUrl(org))}
          <p className="note">
            The test sign-in's address is your team's way in. It signs in existing accounts only, once their
            address is confirmed. Whoever is blocked at your identity provider stays signed in here, and can
            still use their password. When somebody leaves, end their account with the command
            “corvane-service remove” before anybody else gets their address. It also deletes their
            conversations, memory and files for good: ask them for an export first.
          </p>
        </div>
      )}
      <QueryError error={error} what="the configuration" onRetry={reload} />
      {sso?.last_refusal && (
        <Notice kind="warning" title="The last single sign-on signed nobody in">
          {formatDateTime(sso.last_refusal.at)}: {sso.last_refusal.reason}
        </Notice>
      )}
      {sso ? <SsoForm org={org} existing={sso.config} onSaved={reload} /> : !error && <Skeleton />}
    </div>
  );
}
