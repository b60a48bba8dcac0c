/** The data processing addendum: a sample for the operator to replace. */
import { Link } from "react-router";
import { CaptionedList, Contact, LegalPageShell, LegalSection } from "./LegalPageShell.tsx";

/**
 * Static text without props or state. LegalPageShell supplies the frame, the browser title and, as
 * no other value is passed, the default version line. Section numbers are typed into the headings,
 * so inserting a section means renumbering the later ones by hand. The link to the sub-processors
 * relies on the id "subprocessors" on section 7 of the privacy policy; renaming it there would
 * leave this link without a target.
 */
export default function DpaPage() {
  // In both CaptionedList blocks the property name becomes the bold caption and the React key, and
  // the items appear in the order written. The texts start in lower case because they follow a
  // caption and a colon. A value may be JSX instead of a string, which "Assistance" needs to hold
  // a Contact. The explicit {" "} pieces keep the space before an element on the next line, since
  // JSX drops whitespace that contains a line break.
  return (
    <LegalPageShell title="Data Processing Addendum (DPA)">
      <p>
        This addendum supplements the <Link to="/terms">terms of service</Link> where an organisation uses the
        service to process personal data for which it is responsible. For a signed copy, write to{" "}
        <Contact to="legal" />.
      </p>
      <LegalSection heading="1. Roles, storage modes and scope">
        <p>
          The organisation is the controller, and the operator of this service (“we”) is its processor. With
          shared encryption we can read stored conversations. With end-to-end encryption we store them as
          ciphertext that we cannot open, while memories, rules and projects stay readable to us. Incognito
          conversations are not stored. In every mode, messages pass through the service on their way to a
          vendor.
        </p>
      </LegalSection>
      <LegalSection heading="2. Our obligations">
        <CaptionedList
          items={{
            Instructions:
              "we process the data only on documented instructions, which include the settings made in the service.",
            Confidentiality: "everybody who has access is bound to secrecy.",
            Security: "we maintain the measures in the annex.",
            Assistance: (
              <>
                we help with requests of data subjects and with impact assessments; write to{" "}
                <Contact to="privacy" />.
              </>
            ),
            Breaches: "we report a personal data breach without undue delay.",
            "Return and deletion": "at the end we return or delete the data, as the controller chooses.",
            Audits:
              "we give the information needed to show compliance, and allow audits after reasonable notice.",
          }}
        />
      </LegalSection>
      <LegalSection heading="3. Sub-processors and international transfers">
        <p>
          The controller authorises the <Link to="/privacy-policy#subprocessors">listed sub-processors</Link>.
          We give notice before we add one, and the controller may object. A vendor that is used with the
          controller’s own key is the controller’s own processor.
        </p>
        <p>
          Where we transfer data out of the European Economic Area, we do so under an adequacy decision or
          standard contractual clauses. The software does not check whether such contracts exist.
        </p>
      </LegalSection>
      <LegalSection heading="Annex: processing details and security measures">
        <CaptionedList
          items={{
            Processing:
              "storing and searching conversations, memories and work items and passing messages to AI vendors, for as long as the accounts exist. It concerns the controller’s users and the people that they write about.",
            "Security measures":
              "encryption of stored conversations, optional end-to-end encryption, hashed passwords, optional two-factor authentication, access by role, redaction before vendors, and an audit log with a hash chain.",
          }}
        />
      </LegalSection>
    </LegalPageShell>
  );
}
