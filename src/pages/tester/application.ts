/** What an applicant answers, what is missing from it, and what is sent. */
import { SIGNUP_API_TEXT, SIGNUP_DATA_TEXT, SIGNUP_TERMS_TEXT, SIGNUP_VOLUNTARY_TEXT } from "./texts.ts";

/**
 * Null means not answered yet, which is different from false or "no". Text fields and single
 * choices of the profile use an empty string for that instead.
 */
export interface TesterApplication {
  isAdult: boolean | null;
  sanctioned: boolean | null;
  email: string;
  legalName: string;
  phone: string;
  discord: string;
  agreed: boolean;
  dataAck: boolean;
  voluntaryAck: boolean;
  hasKey: "yes" | "no" | "not_sure" | null;
  apiAck: boolean;
  providers: string[];
  role: string;
  frequency: string;
  useCase: string;
  commitment: string;
}

/**
 * Nothing is preselected, so the applicant has to make each required choice and tick each box.
 */
export const EMPTY_APPLICATION: TesterApplication = {
  isAdult: null,
  sanctioned: null,
  email: "",
  legalName: "",
  phone: "",
  discord: "",
  agreed: false,
  dataAck: false,
  voluntaryAck: false,
  hasKey: null,
  apiAck: false,
  providers: [],
  role: "",
  frequency: "",
  useCase: "",
  commitment: "",
};

/**
 * A field has a key here only when something is wrong with it, so an empty object means that the
 * step may be left.
 */
export type ApplicationErrors = Partial<Record<keyof TesterApplication, string>>;

/** The element that each error is about. */
export const SIGNUP_ERROR_TARGETS: Readonly<Record<string, string>> = {
  isAdult: "ra-adult-group",
  sanctioned: "ra-sanctioned-group",
  email: "ra-email",
  legalName: "ra-name",
  agreed: "ra-agree",
  dataAck: "ra-data",
  voluntaryAck: "ra-voluntary",
  hasKey: "ra-haskey-group",
  apiAck: "ra-api",
};

type Check = readonly [field: keyof TesterApplication, missing: boolean, message: string];

/**
 * Keeps the message of each check whose second part is true, in the given order. On an unanswered
 * first step this gives isAdult, then sanctioned.
 */
const collect = (checks: readonly Check[]): ApplicationErrors =>
  Object.fromEntries(checks.filter(([, missing]) => missing).map(([field, , message]) => [field, message]));

/**
 * Compares strictly, so null doesn't disqualify: unanswered questions are left to
 * validateEligibilityStep, which has to run first.
 */
export const isDisqualified = ({ isAdult, sanctioned }: TesterApplication): boolean =>
  isAdult === false || sanctioned === true;

/**
 * Asks only whether there is an answer. A disqualifying one passes here and is caught by
 * isDisqualified.
 */
export const validateEligibilityStep = ({ isAdult, sanctioned }: TesterApplication): ApplicationErrors =>
  collect([
    ["isAdult", isAdult === null, "Select yes or no."],
    ["sanctioned", sanctioned === null, "Select yes or no."],
  ]);

const CONFIRM = "You must confirm this to continue.";

export const validateContactStep = (answers: TesterApplication): ApplicationErrors =>
  collect([
    ["email", !/^\S+@\S+\.\S+$/.test(answers.email.trim()), "Enter a valid email address."],
    ["legalName", answers.legalName.trim().length < 2, "Enter your full legal name."],
    [
      "agreed",
      !answers.agreed,
      "You must agree to the Tester Program Supplement and Privacy Policy to continue.",
    ],
    ["dataAck", !answers.dataAck, CONFIRM],
    ["voluntaryAck", !answers.voluntaryAck, CONFIRM],
    ["hasKey", answers.hasKey === null, "Select an option."],
    ["apiAck", answers.hasKey === "yes" && !answers.apiAck, CONFIRM],
  ]);

/** Undefined fields are left out of the JSON. */
export function toSignupRequest(answers: TesterApplication, withProfile: boolean) {
  // Text of nothing but spaces becomes undefined as well, so it is left out like an untouched
  // field.
  const given = (text: string) => text.trim() || undefined;
  const profile = (text: string) => (withProfile ? given(text) : undefined);
  // A tick on apiAck survives a change from "yes" to "no", so the request goes by hasKey and drops
  // the leftover tick with its sentence.
  const usesKey = answers.hasKey === "yes";
  // The two eligibility values are fixed, so callers must have run the eligibility check and
  // isDisqualified first. The wizard does so before it leaves step 1.
  return {
    isAdult: true,
    notSanctioned: true,
    email: answers.email.trim(),
    legalName: answers.legalName.trim(),
    phone: given(answers.phone),
    discordHandle: given(answers.discord),
    agreedTerms: answers.agreed,
    agreedTermsText: SIGNUP_TERMS_TEXT,
    dataAck: answers.dataAck,
    dataAckText: SIGNUP_DATA_TEXT,
    voluntaryAck: answers.voluntaryAck,
    voluntaryAckText: SIGNUP_VOLUNTARY_TEXT,
    hasOwnApiKey: answers.hasKey,
    apiKeyAck: usesKey ? answers.apiAck : undefined,
    apiAckText: usesKey ? SIGNUP_API_TEXT : undefined,
    providers: withProfile && answers.providers.length > 0 ? answers.providers : undefined,
    roleDescription: profile(answers.role),
    aiFrequency: profile(answers.frequency),
    useCase: profile(answers.useCase),
    timeCommitment: profile(answers.commitment),
  };
}
