/** Tells a young user what a parent has to do, with the code that the parent needs. */
import { LOCAL_MAILS_LINK } from "#common/localMails.ts";
import { Notice } from "#ui/index.ts";
import { useSiteConfig } from "../../lib/useSiteConfig.ts";

/**
 * An empty token still shows that consent is needed, but leaves out the code and how to hand it
 * over. The text on the local page appears only if operator_decides is false itself, so a missing
 * value gives the general wording.
 */
export function ParentalConsent({ token }: { token: string }) {
  const { operator_decides } = useSiteConfig();
  const copy = () => {
    // Browsers offer no clipboard outside a secure context, and then the whole chain is skipped. A
    // refused copy is ignored, since the code stays readable on the button.
    navigator.clipboard?.writeText(token).catch(() => {});
  };
  return (
    <Notice kind="warning" role="alert" title="Parental consent required">
      <p>
        Your parent or guardian must approve this account. Show them this code — it expires in 30 minutes.
      </p>
      {token && (
        <>
          <p>Consent code for your parent:</p>
          <button className="entry__code" type="button" title="Click to copy" onClick={copy}>
            {token}
          </button>
          <p>Share this code with your parent or guardian to approve this account.</p>
          {operator_decides === false ? (
            <p>
              Whoever runs Corvane on this computer enters it on{" "}
              <a href={LOCAL_MAILS_LINK}>the service’s local page</a>.
            </p>
          ) : (
            <p>Your parent gives it to whoever runs this service, who allows the account.</p>
          )}
        </>
      )}
    </Notice>
  );
}
