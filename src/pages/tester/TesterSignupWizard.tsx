/** The application form of the tester programme. */
import { useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { SiteConfig } from "#common/api/account.ts";
import { Button, LinkButton, Notice, useAction } from "#ui/index.ts";
import { failureText } from "../../lib/api/errors.ts";
import { trackFunnelEvent } from "../../lib/consent/googleTag.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { useSiteConfig } from "../../lib/useSiteConfig.ts";
import { sendSignup, type TesterSignupResult } from "./api.ts";
import {
  type ApplicationErrors,
  EMPTY_APPLICATION,
  isDisqualified,
  SIGNUP_ERROR_TARGETS,
  type TesterApplication,
  toSignupRequest,
  validateContactStep,
  validateEligibilityStep,
} from "./application.ts";
import { TesterPageFrame } from "./fields.tsx";
import { CONNECTION_FAILURE, RECORD_NOTE, SIGNUP_STEPS } from "./texts.ts";
import { ContactAgreementStep, EligibilityStep, OptionalProfileStep } from "./wizardSteps.tsx";

/**
 * Steps count from 1 and these arrays from 0, so each lookup uses step - 1. The order must match
 * SIGNUP_STEPS, which supplies the names and the total shown to the applicant.
 */
const STEPS = [EligibilityStep, ContactAgreementStep, OptionalProfileStep] as const;
/**
 * The third step has no entry because all of it is optional: CHECKS[2] is undefined, and goOn
 * takes that as no errors.
 */
const CHECKS = [validateEligibilityStep, validateContactStep] as const;
/**
 * Matched to the steps by position. Leaving on the third step finds no entry, so no event is sent.
 */
const ABANDONED = ["tester_signup_eligibility_abandoned", "tester_signup_agreement_abandoned"] as const;

export default function TesterSignupWizard() {
  const site = useSiteConfig();
  const [step, setStep] = useState(1);
  // Held here and not in the steps, because a step unmounts when another takes its place. Going
  // back therefore finds the earlier answers still filled in.
  const [answers, setAnswers] = useState(EMPTY_APPLICATION);
  const [errors, setErrors] = useState<ApplicationErrors>({});
  const { busy, error, run } = useAction((failure) => failureText(failure, CONNECTION_FAILURE));
  const [result, setResult] = useState<TesterSignupResult | null>(null);
  const form = useRef<HTMLFormElement>(null);
  // Nothing sets this back to false, so the refusal stays until the wizard is mounted anew.
  const [disqualified, setDisqualified] = useState(false);

  // The cleanup below is created once and would see only the first render's step. This ref is
  // rewritten on each render, so it holds the latest one: leaving on step 2 reads ABANDONED[1],
  // the agreement event. It is null once there is a result or a refusal, since the application
  // then counts as finished.
  const leftOn = useRef<number | null>(null);
  leftOn.current = result || disqualified ? null : step;
  // The empty dependency list makes the cleanup run on unmount and not at each change of step.
  // With step as a dependency, every Continue would report an abandoned form.
  useEffect(
    () => () => {
      const abandoned = leftOn.current === null ? undefined : ABANDONED[leftOn.current - 1];
      if (abandoned) trackFunnelEvent(abandoned);
    },
    [],
  );

  // Remembers the step that last had the focus handled, so the first render leaves the focus alone
  // and only a real change of step moves it.
  const shownStep = useRef(step);
  useEffect(() => {
    if (shownStep.current === step) return;
    shownStep.current = step;
    // Takes the first h2 in the form, which is the new step's own heading. Each step gives that
    // heading tabIndex -1, without which focus() would do nothing.
    form.current?.querySelector<HTMLElement>("h2")?.focus();
  }, [step]);

  const goOn = () => {
    // Errors stop the applicant here before the answers are judged, so an unanswered question is
    // asked again and never leads to a refusal.
    const found = CHECKS[step - 1]?.(answers) ?? {};
    // Stored even when empty, which clears the old messages. Each check builds a new object, so
    // pressing Continue again with the same mistakes still moves the focus to the summary.
    setErrors(found);
    if (Object.keys(found).length > 0) return;
    // An arrow key chooses an answer on its way to the next one, so no choice alone ends the application.
    if (isDisqualified(answers)) setDisqualified(true);
    else setStep(step + 1);
  };
  // The errors belong to the step being left and would point to fields that are no longer on the
  // page. The answers stay.
  const goBack = () => {
    setErrors({});
    setStep(Math.max(1, step - 1));
  };

  // Both endings of the form come through here and differ only in whether the optional profile
  // goes along. The answers stay in state, so a failed request can be sent again.
  const send = (withProfile: boolean) =>
    run(async () => {
      const request = toSignupRequest(answers, withProfile);
      // An empty reply becomes {}, because a null result would leave the form on screen. Receipt
      // then shows its default text.
      setResult((await sendSignup(request)) ?? {});
    });
  // The event is sent before the request, so it also counts a skip whose request fails.
  const skip = () => {
    trackFunnelEvent("tester_signup_optional_skipped");
    void send(false);
  };
  // Continue and Submit are both submit buttons, so they and the Enter key all arrive here. Steps
  // 1 and 2 are checked and moved on, and step 3 sends everything.
  const submit = () => {
    if (step < STEPS.length) goOn();
    else void send(true);
  };

  // These early returns must stay below all the hooks above, since React needs the same hooks in
  // the same order on every render.
  if (result) return <Receipt {...result} />;
  if (disqualified) {
    return (
      <Outcome title="Thanks for your interest">
        Unfortunately we can't accept your application for the Tester Program at this time. Corvane itself
        remains available to you under our normal terms.
      </Outcome>
    );
  }
  // The step stays between 1 and 3, so the fallback serves the type of an indexed lookup.
  const Step = STEPS[step - 1] ?? EligibilityStep;
  return (
    <TesterPageFrame>
      <header className="page-head">
        <h1 className="title">Corvane Tester Program</h1>
        <p className="lead">
          Corvane is pre-release software for AI context logging and portability. This form registers you as a
          verified tester. {accessNote(site)} Participation is voluntary and unpaid — either side may stop at
          any time.
        </p>
        <p className="note">
          Step {step} of {SIGNUP_STEPS.length} — {SIGNUP_STEPS[step - 1]}
        </p>
        <WizardProgress step={step} />
      </header>
      <form className="tester__form" ref={form} noValidate onSubmit={onSubmit(submit)}>
        <WizardErrorSummary errors={errors} />
        <Step
          answers={answers}
          set={(change: Partial<TesterApplication>) => setAnswers((current) => ({ ...current, ...change }))}
          errors={errors}
        />
        {error && (
          <Notice kind="error" role="alert">
            {error}
          </Notice>
        )}
        <div className="tester__buttons">
          {step > 1 && <Button onClick={goBack}>Back</Button>}
          {step < STEPS.length ? (
            <Button variant="primary" type="submit">
              Continue
            </Button>
          ) : (
            <>
              <Button disabled={busy} onClick={skip}>
                Skip
              </Button>
              <Button variant="send" type="submit" busy={busy && "Sending…"}>
                Submit
              </Button>
            </>
          )}
        </div>
        <p className="note">{RECORD_NOTE}</p>
      </form>
      <p className="note">
        Already approved? <Link to="/register">Create your account</Link>
      </p>
    </TesterPageFrame>
  );
}

/**
 * Says nothing while the setting is undefined, so neither promise is made before it is known.
 * False is a real value and gives the second sentence.
 */
const accessNote = ({ operator_decides: decides }: Partial<SiteConfig>) =>
  decides === undefined
    ? ""
    : decides
      ? "Whoever runs this service decides on your request."
      : "Access is granted at once.";

/**
 * Segments count from 0 and steps from 1, so step 2 fills positions 0 and 1, two of three.
 */
function WizardProgress({ step }: { step: number }) {
  return (
    <div
      className="segments-bar"
      role="progressbar"
      aria-label={`Step ${step} of ${SIGNUP_STEPS.length}`}
      aria-valuenow={step}
      aria-valuemin={1}
      aria-valuemax={SIGNUP_STEPS.length}
    >
      {SIGNUP_STEPS.map((name, at) => (
        <span key={name} className={at < step ? "is-filled" : undefined} />
      ))}
    </div>
  );
}

/** Takes the focus whenever something is missing, and leads to each place. */
function WizardErrorSummary({ errors }: { errors: ApplicationErrors }) {
  // Stays null while there are no errors, because nothing is rendered then, and the optional call
  // in the effect does nothing.
  const summary = useRef<HTMLDivElement>(null);
  // Entries keep the order in which the checks list them, so the first link leads to the first
  // mistake.
  const entries = Object.entries(errors);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new set of errors takes the focus again
  useEffect(() => summary.current?.focus(), [errors]);
  if (entries.length === 0) return null;
  // tabIndex -1 lets the script focus this box without adding it to the Tab order.
  return (
    <div className="notice notice--error" role="alert" tabIndex={-1} ref={summary}>
      <div>
        <strong>Please fix the following before continuing:</strong>
        <ul>
          {entries.map(([field, message]) => (
            <li key={field}>
              <LinkButton onClick={() => focusField(SIGNUP_ERROR_TARGETS[field] ?? field)}>
                {message}
              </LinkButton>
            </li>
          ))}
        </ul>
      </div>
    </div>
  );
}

/**
 * For a plain input nothing matches inside it, so the element itself is focused. An id that isn't
 * on the page does nothing.
 */
function focusField(id: string): void {
  const target = document.getElementById(id);
  // Of a group of chips, the one that the keyboard would reach.
  (target?.querySelector<HTMLElement>('[tabindex="0"]') ?? target)?.focus();
}

function Outcome({
  title,
  children,
  canRegister = false,
}: {
  title: string;
  children: string;
  canRegister?: boolean | undefined;
}) {
  return (
    <TesterPageFrame>
      <div role="status">
        <h1 className="title">{title}</h1>
        <p className="lead">{children}</p>
      </div>
      {canRegister ? (
        <Link className="button button--primary" to="/register">
          Create your account
        </Link>
      ) : (
        <a href="/">Back to Corvane</a>
      )}
    </TesterPageFrame>
  );
}

/**
 * Only applicants with existing access can be offered registration here; the other branch leaves
 * canRegister at false. An empty message falls back to the default text, just as an absent one
 * does.
 */
function Receipt({ alreadyApproved, message, canRegister }: TesterSignupResult) {
  return alreadyApproved ? (
    <Outcome title="You're already in" canRegister={canRegister}>
      {message || "You already have access — check your email for the invite link."}
    </Outcome>
  ) : (
    <Outcome title="Thanks — you're registered">{message || "You will get a mail."}</Outcome>
  );
}
