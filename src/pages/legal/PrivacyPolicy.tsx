/** The privacy policy: a sample for the operator to replace. */
import { Link } from "react-router";
import {
  CaptionedList,
  CaptureProvenanceLink,
  Contact,
  LegalPageShell,
  LegalSection,
  TesterSupplementLink,
} from "./LegalPageShell.tsx";

/**
 * Rows of the table in section 7, each in the order name, role with data, region with safeguard.
 * The name is also the React key, so two rows must not share one. Where a recipient is involved
 * only after a choice of the user, the name itself says so, as in "if you dictate" or "if you
 * connect it"; the table has no separate column for that. A row added here appears without
 * touching the table, but the page promises to update the list before a sub-processor is added,
 * and the data processing addendum links to it as the list that the controller authorises.
 */
const SUB_PROCESSORS = [
  [
    "The model vendor that answers",
    "Works out the answer from the message, earlier messages, files and added context, after redaction",
    "By the vendor’s own terms; most are outside the EU",
  ],
  [
    "The host of the name-finding model",
    "Delivers a file to your browser and sees its network address; gets no content",
    "By the host’s own terms",
  ],
  [
    "Your browser’s speech service, if you dictate",
    "Hears what you say, before any redaction",
    "By the browser maker’s own terms",
  ],
  [
    "Your own storage provider, if you name one",
    "Stores encrypted copies of your conversations",
    "The region that you choose",
  ],
  [
    "The provider that delivers our mails",
    "Sees your email address and what the mails say",
    "By the provider’s own terms",
  ],
  [
    "Telegram, if you connect it",
    "Carries your notifications, and what you write to the service’s bot",
    "By Telegram’s own terms",
  ],
  [
    "Analytics providers, if you consent",
    "Page views and use of the app, as the cookie policy lists them",
    "By the providers’ own terms",
  ],
] as const;

/**
 * The three header cells and the destructured tuple have to keep the same order. All three values
 * are strings, so swapping role and region in only one of the two places would put text under the
 * wrong heading without a type error. The tabIndex sits on the wrapper because that is the element
 * meant to scroll: once it has focus, the arrow keys can move it. The lint rule objects to focus
 * on an element that is not a control, which is why it is switched off for this one line. The
 * scope attributes tie each header to its column for screen readers.
 */
const SubProcessorTable = () => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
  <div className="legal__table" tabIndex={0}>
    <table className="table">
      <thead>
        <tr>
          <th scope="col">Sub-processor</th>
          <th scope="col">Role and data</th>
          <th scope="col">Region and safeguard</th>
        </tr>
      </thead>
      <tbody>
        {SUB_PROCESSORS.map(([name, role, region]) => (
          <tr key={name}>
            <td>{name}</td>
            <td>{role}</td>
            <td>{region}</td>
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);

/**
 * Four sections carry an id besides their heading: "crowd-wisdom", "two-tier", "subprocessors" and
 * "tester-program". They are addresses for links from elsewhere, so they should survive a change
 * of the visible heading; the addendum already depends on "subprocessors". The numbers in the
 * headings are plain text, and a new section in the middle means renumbering those after it. Links
 * to the tester supplement and the capture specification come from the shell's module, which keeps
 * their addresses in one place, and the Contact elements take theirs from the configuration, so no
 * address is written into this text.
 */
export default function PrivacyPolicy() {
  // The wording states behaviour and figures as facts, and nothing on the page derives them from
  // the software. Whoever changes one of them has to carry the change over by hand: for instance
  // the 30 minutes for which a key sent with a request is held, the 30 days for an attached file,
  // or the age of 13 for registering alone. The same goes for the redaction levels, where "none"
  // is the stored word and "Off" the one shown, and for the button names quoted in the sections on
  // telemetry and rights. Captions in the list of kept data must differ, as they are object keys.
  return (
    <LegalPageShell title="Privacy Policy">
      <p>
        <strong>In short:</strong> we store what you give us in order to run your account. We do not sell it
        and train no model on it. Your questions go to the AI vendor that answers them. You can export your
        data and delete your account yourself.
      </p>
      <LegalSection heading="1. Who is responsible">
        <p>
          The operator of this Corvane service (“we”) is the controller for the web app and the service behind
          it. What the desktop application keeps on your own computer does not reach us. Our data protection
          officer is at <Contact to="dpo" />; for anything else about privacy, write to{" "}
          <Contact to="privacy" />.
        </p>
      </LegalSection>
      <LegalSection heading="2. How content reaches us">
        <p>
          Content enters the service only when you type, upload, import or share it, or set up an agent or
          routine that fetches it. Nothing is captured in the background. The <CaptureProvenanceLink />{" "}
          describes how its origin is recorded.
        </p>
        <p>
          You choose how much is replaced before a message goes to a vendor: <code>none</code> (shown as
          “Off”), <code>balanced</code> or <code>strict</code>.
        </p>
      </LegalSection>
      <LegalSection heading="3. What we keep, and for how long">
        <p>
          Unless something else is said here, we keep data until you delete it or your account. Of a deleted
          memory no words stay, but when and why it changed, and hashes by which no earlier conversation
          brings it back. We process your data to fulfil our agreement with you, and keep logs in our
          legitimate interest in a secure service.
        </p>
        <CaptionedList
          items={{
            Account:
              "your email address, name, a hash of your password, your settings and signed-in devices, and your date of birth if you give it.",
            "Shared encryption":
              "conversations, encrypted with a key that the service holds. Titles, search vectors and memories are readable to it.",
            "End-to-end encryption":
              "conversations that only your passphrase or one of its recovery codes opens. A message still passes through the service on its way to the vendor.",
            Incognito: "no conversation, only the figures of each call.",
            "Vendor keys":
              "a copy that your browser has encrypted. A key that comes with a request is held in memory for 30 minutes, or for as long as it reads your imported conversations. A key that you let serve routines and other programs is also stored sealed, and the service can open it.",
            Usage:
              "the time, model, tokens and cost of each call. For a saved Smart chat also its trace and the beginning of the question, which go when you delete the conversation. The figures stay after an account is deleted, under a pseudonym.",
            "Attached files":
              "the text of a file, with its conversation. The file itself only if you choose so, for 30 days.",
            "Teams and rooms":
              "what you write there, which their other members can read. It stays there without your name after your account is deleted.",
            "Bug reports":
              "what you wrote, with technical details of your browser and its latest errors. Your conversation with the help only if you choose so.",
            "Audit log": "figures under a pseudonym, without content. It stays after an account is deleted.",
          }}
        />
      </LegalSection>
      <LegalSection heading="4. Routing telemetry" id="crowd-wisdom">
        <p>
          Your ratings of answers, and whether you copied or retried them, are kept with the model and the
          class of the question. They steer your own routing, and count without your name in this service’s
          table of evaluations. They are not passed on. You may object at any time: “Clear my routing
          telemetry” on the Advanced page erases them.
        </p>
      </LegalSection>
      <LegalSection heading="5. How a message reaches a vendor" id="two-tier">
        <p>
          A message takes two steps. First your browser and the service prepare it: rules are checked, details
          replaced and context added. Then it goes to the vendor that answers. Rewriting, verification and
          modes with several models can involve further vendors. Once a Smart chat has rested, the vendor that
          answered it also reads your own words again for your memory, unless you switch that off.
        </p>
        <p>
          We do not rank vendors by privacy. You set the floor: only vendors with a key are used, a policy can
          narrow them further, and Private and Incognito never use a vendor’s free models.
        </p>
      </LegalSection>
      <LegalSection heading="6. Cookies and analytics">
        <p>
          Necessary cookies keep you signed in. Outside analytics run only with your consent, which you can
          withdraw; the service itself counts visits without your name. The{" "}
          <Link to="/cookies">cookie policy</Link> lists them.
        </p>
      </LegalSection>
      <LegalSection heading="7. Where data is stored, and who else processes it" id="subprocessors">
        <p>
          Your data lies on the computer on which we run the service. These others can receive some of it:
        </p>
        <SubProcessorTable />
        <p>
          When you use your own key, the vendor works under your own contract with it. We update this list
          before we add a sub-processor.
        </p>
      </LegalSection>
      <LegalSection heading="8. Your rights">
        <p>
          You have the right to access, correct, delete and take away your data, to restrict or object to its
          processing, and to withdraw consent. “Download my data” and “Delete my account” in the settings do
          the most common of these at once. You may also complain to a data protection authority.
        </p>
      </LegalSection>
      <LegalSection heading="9. Children and minors">
        <p>
          A child under 13 can register only with a parent’s consent. A parent who wants to see or delete a
          child’s data, or believes that a child has registered without consent, can write to{" "}
          <Contact to="privacy" />.
        </p>
      </LegalSection>
      <LegalSection heading="10. International transfers">
        <p>
          Many AI vendors work outside the European Economic Area. A message that such a vendor answers is
          transferred there. Where we provide the key, it is for us to agree safeguards such as standard
          contractual clauses; where you do, your own contract applies.
        </p>
      </LegalSection>
      <LegalSection heading="11. The marketplace and the tester programme" id="tester-program">
        <p>
          What you publish in the marketplace, and your reviews and comments, can be read by others together
          with a handle made from your display name. If you apply as a tester, we keep your application; the{" "}
          <TesterSupplementLink /> says more.
        </p>
      </LegalSection>
      <LegalSection heading="12. Changes and contact">
        <p>
          We announce important changes before they take effect. Send questions to <Contact to="privacy" /> or
          to our data protection officer at <Contact to="dpo" />.
        </p>
      </LegalSection>
    </LegalPageShell>
  );
}
