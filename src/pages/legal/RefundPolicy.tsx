/** The refund and cancellation policy: a sample for the operator to replace. */
import { Link } from "react-router";
import { Contact, LegalPageShell, LegalSection } from "./LegalPageShell.tsx";

/**
 * That the service takes no payments is said in several places: in the short summary, in section 1
 * on the processor, in section 2 on renewals and in section 5 on credits. An operator who starts
 * to charge has to change them together, or the policy contradicts itself.
 */
export default function RefundPolicy() {
  // The period of 14 days occurs twice with different grounds. Section 3 is an offer of the
  // operator for a first purchase and can be altered; section 4 describes a right that consumers
  // have by law. Changing one number must not drag the other along. Contact appears with two
  // roles, "support" for requests and "legal" for formal notices, and each falls back to a phrase
  // when no address is configured.
  return (
    <LegalPageShell title="Refund & Cancellation Policy">
      <p>
        <strong>In short:</strong> this service takes no payments, so there is nothing to cancel or refund.
        What an AI vendor charges for your key is between you and that vendor. The rules below apply only if
        the operator sells you something separately.
      </p>
      <LegalSection heading="1. Scope and payment processor">
        <p>
          This policy is part of the <Link to="/terms">terms of service</Link>. No payment processor is
          connected, and we hold no payment details.
        </p>
      </LegalSection>
      <LegalSection heading="2. Renewals and cancellation">
        <p>
          Nothing renews by itself. You can cancel a separate agreement with us for the end of its current
          period by writing to <Contact to="support" />.
        </p>
      </LegalSection>
      <LegalSection heading="3. Refund of a first purchase">
        <p>
          If you ask <Contact to="support" /> within 14 days of your first purchase from us, we refund it in
          full, by the way that you paid.
        </p>
      </LegalSection>
      <LegalSection heading="4. Statutory rights of withdrawal">
        <p>
          Consumers in the European Economic Area and the United Kingdom may withdraw from a distance contract
          within 14 days without giving a reason.
        </p>
        <p>
          Consumers elsewhere keep every right that their own law gives them. This policy limits none of them.
        </p>
      </LegalSection>
      <LegalSection heading="5. Credits and your own keys">
        <p>
          We sell no usage credits. Charges on your own vendor key are billed by that vendor, and only it can
          refund them. That includes answers that were wrong or that you stopped.
        </p>
      </LegalSection>
      <LegalSection heading="6. Price changes">
        <p>
          We will not begin to charge, or raise a price, without telling you at least 30 days before. Vendors
          set their own prices.
        </p>
      </LegalSection>
      <LegalSection heading="7. Chargebacks and billing support">
        <p>
          If you see a charge in our name that you do not recognise, write to <Contact to="support" /> before
          you dispute it with your bank. Send formal notices to <Contact to="legal" />.
        </p>
      </LegalSection>
    </LegalPageShell>
  );
}
