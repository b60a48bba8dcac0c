/** The three steps of the tester application. */
import { TextAreaField } from "#ui/index.ts";
import { config } from "../../lib/config.ts";
import type { ApplicationErrors, TesterApplication } from "./application.ts";
import { ChoiceChips, MultiChoiceChips } from "./ChoiceChips.tsx";
import { AgreementCheckbox, WizardField, WizardQuestion } from "./fields.tsx";
import {
  SIGNUP_API_TEXT,
  SIGNUP_COMMITMENT_OPTIONS,
  SIGNUP_DATA_TEXT,
  SIGNUP_FREQUENCY_OPTIONS,
  SIGNUP_PROVIDER_OPTIONS,
  SIGNUP_ROLE_OPTIONS,
  SIGNUP_SUPPLEMENT_PATH,
  SIGNUP_TERMS_TEXT,
  SIGNUP_VOLUNTARY_TEXT,
} from "./texts.ts";

/**
 * All three steps take the same props, so the wizard can render whichever is current without
 * telling them apart. The steps keep no state of their own.
 */
export interface StepProps {
  answers: TesterApplication;
  /**
   * Takes only the changed fields. The wizard merges them into the latest answers, so a step can't
   * wipe what another one has collected.
   */
  set(change: Partial<TesterApplication>): void;
  errors: ApplicationErrors;
}

/**
 * The values are real booleans and not the words, so they go straight into answers, where null
 * still stands for no choice.
 */
const YES = { value: true, label: "Yes" } as const;
const NO = { value: false, label: "No" } as const;

/**
 * Gives the id of the error paragraph only while there is an error, so that chips never refer to
 * an element that isn't rendered. The suffix must match the one in WizardQuestion: "ra-adult"
 * gives "ra-adult-error".
 */
const errorId = (id: string, error: string | undefined) => (error ? `${id}-error` : undefined);

/**
 * Choosing an answer only stores it. Whether it rules the applicant out is decided by the wizard
 * on Continue, so a wrong press can still be corrected here.
 */
export function EligibilityStep({ answers, set, errors }: StepProps) {
  // Each question uses two ids. The plain one, "ra-adult", is the base for label and error, while
  // "ra-adult-group" is on the chips and is the one listed in SIGNUP_ERROR_TARGETS. Renaming a
  // group here without that list would leave its link in the error summary leading nowhere. The
  // heading has tabIndex -1 because the wizard focuses it after a change of step.
  return (
    <>
      <h2 className="heading" tabIndex={-1}>
        Eligibility
      </h2>
      <WizardQuestion id="ra-adult" label="Are you 18 years of age or older?" error={errors.isAdult}>
        <ChoiceChips
          id="ra-adult-group"
          labelledBy="ra-adult-label"
          errorId={errorId("ra-adult", errors.isAdult)}
          options={[YES, NO]}
          value={answers.isAdult}
          onChoose={(isAdult) => set({ isAdult })}
        />
      </WizardQuestion>
      <WizardQuestion
        id="ra-sanctioned"
        label="Are you located in, or a national or resident of, any country subject to comprehensive trade sanctions?"
        help="Including Cuba, Iran, North Korea, Syria, and the Crimea, Donetsk, and Luhansk regions."
        error={errors.sanctioned}
      >
        <ChoiceChips
          id="ra-sanctioned-group"
          labelledBy="ra-sanctioned-label"
          errorId={errorId("ra-sanctioned", errors.sanctioned)}
          options={[NO, YES]}
          value={answers.sanctioned}
          onChoose={(sanctioned) => set({ sanctioned })}
        />
      </WizardQuestion>
    </>
  );
}

/**
 * The answers live only in the wizard's state, so opening a document in the same tab would lose
 * them. The rel value keeps the opened page from reaching back to this one and from receiving a
 * referrer.
 */
const newTab = { target: "_blank", rel: "noopener noreferrer" } as const;

/**
 * The ids of the required fields are also the values in SIGNUP_ERROR_TARGETS, which the error
 * summary uses to move the focus, so both must change together. Phone and Discord get no error
 * because no check covers them. The sentences beside the boxes come from the same constants that
 * toSignupRequest sends, so the wording must not be typed out here.
 */
export function ContactAgreementStep({ answers, set, errors }: StepProps) {
  // Only the first heading can take the focus, since the wizard looks for the first h2 of the
  // form; a new heading above it would need the tabIndex. The box about key charges appears with
  // the answer "yes" and disappears with any other, but its tick stays in the answers. If the
  // applicant returns to "yes", it is still ticked. The providers are asked here yet belong to the
  // optional profile: pressing Skip on the last step leaves them out of the request, even when
  // some were chosen.
  return (
    <>
      <h2 className="heading" tabIndex={-1}>
        Contact details
      </h2>
      <WizardField
        id="ra-email"
        label="Email"
        type="email"
        autoComplete="email"
        placeholder="you@example.com"
        value={answers.email}
        error={errors.email}
        onChange={(event) => set({ email: event.target.value })}
      />
      <WizardField
        id="ra-name"
        label="Full legal name"
        help="As it would appear on an agreement. This is the name bound by the Tester Agreement."
        autoComplete="name"
        value={answers.legalName}
        error={errors.legalName}
        onChange={(event) => set({ legalName: event.target.value })}
      />
      <WizardField
        id="ra-phone"
        label="Phone number"
        optional
        help="Backup contact if we can't reach you by email."
        type="tel"
        autoComplete="tel"
        value={answers.phone}
        onChange={(event) => set({ phone: event.target.value })}
      />
      <WizardField
        id="ra-discord"
        label="Discord username"
        optional
        help="If you'd like access to the tester support channel."
        value={answers.discord}
        onChange={(event) => set({ discord: event.target.value })}
      />

      <h2 className="heading">Agreement and privacy</h2>
      <div className="card">
        <p>Please read both documents before continuing:</p>
        <ul className="tester__documents">
          <li>
            <a href={SIGNUP_SUPPLEMENT_PATH} {...newTab}>
              Corvane Tester Program Supplement (v1.0)
            </a>
          </li>
          <li>
            <a href={config.testerPrivacyNotice} {...newTab}>
              Privacy Policy — Tester Program section
            </a>
          </li>
        </ul>
        <p className="note">
          In short: participation is voluntary and unpaid, and creates no employment. The software is
          pre-release and comes as-is, without warranty. What you see is confidential, and we may use your
          feedback. You pay the charges on your own API keys. This summary does not replace the documents.
        </p>
      </div>
      <AgreementCheckbox
        id="ra-agree"
        checked={answers.agreed}
        error={errors.agreed}
        onChange={(agreed) => set({ agreed })}
      >
        {SIGNUP_TERMS_TEXT}
      </AgreementCheckbox>
      <AgreementCheckbox
        id="ra-data"
        checked={answers.dataAck}
        error={errors.dataAck}
        onChange={(dataAck) => set({ dataAck })}
      >
        {SIGNUP_DATA_TEXT}
      </AgreementCheckbox>
      <AgreementCheckbox
        id="ra-voluntary"
        checked={answers.voluntaryAck}
        error={errors.voluntaryAck}
        onChange={(voluntaryAck) => set({ voluntaryAck })}
      >
        {SIGNUP_VOLUNTARY_TEXT}
      </AgreementCheckbox>

      <h2 className="heading">Technical setup</h2>
      <WizardQuestion id="ra-haskey" label="Do you have your own AI vendor API key?" error={errors.hasKey}>
        <ChoiceChips
          id="ra-haskey-group"
          labelledBy="ra-haskey-label"
          errorId={errorId("ra-haskey", errors.hasKey)}
          options={[
            { value: "yes", label: "Yes" },
            { value: "no", label: "No" },
            { value: "not_sure", label: "Not sure" },
          ]}
          value={answers.hasKey}
          onChoose={(hasKey) => set({ hasKey })}
        />
      </WizardQuestion>
      {answers.hasKey === "yes" && (
        <AgreementCheckbox
          id="ra-api"
          checked={answers.apiAck}
          error={errors.apiAck}
          onChange={(apiAck) => set({ apiAck })}
        >
          {SIGNUP_API_TEXT}
        </AgreementCheckbox>
      )}
      <WizardQuestion id="ra-providers" label="Which do you plan to use?">
        <MultiChoiceChips
          labelledBy="ra-providers-label"
          options={SIGNUP_PROVIDER_OPTIONS}
          chosen={answers.providers}
          onChange={(providers) => set({ providers })}
        />
      </WizardQuestion>
    </>
  );
}

/**
 * Enforced by the text area while typing and not checked again before sending. It counts the text
 * as typed, before toSignupRequest trims it.
 */
const LONGEST_USE_CASE = 1000;

/**
 * Takes no errors, because the wizard has no check for this step and any of it may stay empty.
 * Submit sends whatever was filled in, and Skip sends none of it, even if fields were filled in.
 */
export function OptionalProfileStep({ answers, set }: StepProps) {
  // The chips are typed as plain strings because the answers are, while the option lists are
  // narrower literal types. An empty string equals none of the options, so it stands for no
  // choice. These chips get no id or errorId, since the error summary never has to lead to them.
  return (
    <>
      <h2 className="heading" tabIndex={-1}>
        About you <span className="note">— all optional, skip if you'd rather not answer</span>
      </h2>
      <WizardQuestion id="ra-role" label="What best describes you?">
        <ChoiceChips<string>
          labelledBy="ra-role-label"
          options={SIGNUP_ROLE_OPTIONS}
          value={answers.role}
          onChoose={(role) => set({ role })}
        />
      </WizardQuestion>
      <WizardQuestion id="ra-frequency" label="How often do you currently use AI assistants?">
        <ChoiceChips<string>
          labelledBy="ra-frequency-label"
          options={SIGNUP_FREQUENCY_OPTIONS}
          value={answers.frequency}
          onChoose={(frequency) => set({ frequency })}
        />
      </WizardQuestion>
      <TextAreaField
        id="ra-usecase"
        label={
          <>
            What made you interested in testing Corvane? <i>(optional)</i>
          </>
        }
        rows={3}
        maxLength={LONGEST_USE_CASE}
        value={answers.useCase}
        onChange={(event) => set({ useCase: event.target.value })}
      />
      <WizardQuestion id="ra-commitment" label="Roughly how much time could you give to testing?">
        <ChoiceChips<string>
          labelledBy="ra-commitment-label"
          options={SIGNUP_COMMITMENT_OPTIONS}
          value={answers.commitment}
          onChoose={(commitment) => set({ commitment })}
        />
      </WizardQuestion>
    </>
  );
}
