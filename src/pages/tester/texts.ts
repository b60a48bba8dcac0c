/** The sentences that testers tick. The service keeps each beside its tick, so they are sent exactly as shown. */

export const TESTER_SUPPLEMENT_PATH = "/tester-supplement-v1.1.html";
/**
 * The same version is written out in the path above and in the sentence below, so all three have
 * to change together.
 */
export const TESTER_SUPPLEMENT_VERSION = "v1.1";
export const TESTER_TERMS_TEXT =
  "I have read and agree to the Corvane Tester Program Supplement (v1.1), which applies in addition to the Corvane Terms of Service and Privacy Policy.";
export const TESTER_DATA_TEXT =
  "I will not put health data, payment card numbers, government ID numbers, or anyone else's confidential or client data into Corvane.";
export const TESTER_API_TEXT =
  "I am responsible for all charges on my own API key, including charges caused by bugs in pre-release software. I will set a spending limit.";

/**
 * The signup form has its own document version and its own wording, apart from the TESTER_
 * constants. Changing one set doesn't change the other.
 */
export const SIGNUP_SUPPLEMENT_PATH = "/tester-supplement-v1.0.html";
/**
 * The version is also written in the link label of ContactAgreementStep, which has to name the
 * same document as this sentence.
 */
export const SIGNUP_TERMS_TEXT =
  "I have read and agree to the Corvane Tester Program Supplement (v1.0) and the Corvane Privacy Policy.";
export const SIGNUP_DATA_TEXT =
  "I confirm I will not submit to Corvane any health data, payment card data, government ID numbers, or any third party's confidential, proprietary, or client data.";
export const SIGNUP_VOLUNTARY_TEXT =
  "I understand that participation in the Corvane Tester Program is voluntary and unpaid, that I will not be compensated in any form, and that this creates no employment, contractor, or other relationship.";
/**
 * Shown, and sent, only when the applicant has answered "yes" to having a key.
 */
export const SIGNUP_API_TEXT =
  "I understand that I am solely responsible for all charges, usage, and overages incurred on my own API key, including charges caused by bugs or unexpected behaviour in pre-release software. I will use a key with a spending limit set.";

/**
 * These strings are both the labels and the stored answers, so rewording one also changes what the
 * service receives. The same holds for the three lists below.
 */
export const SIGNUP_PROVIDER_OPTIONS = [
  "Anthropic / Claude",
  "OpenAI",
  "Google / Gemini",
  "Other",
  "Not sure yet",
] as const;
export const SIGNUP_ROLE_OPTIONS = [
  "Software developer / engineer",
  "Founder or startup team",
  "Researcher or academic",
  "Writer, analyst, or knowledge worker",
  "Student",
  "Other",
] as const;
export const SIGNUP_FREQUENCY_OPTIONS = [
  "Multiple times daily",
  "Daily",
  "A few times a week",
  "Occasionally",
] as const;
export const SIGNUP_COMMITMENT_OPTIONS = [
  "Under 1 hour per week",
  "1–3 hours per week",
  "3+ hours per week",
  "Hard to say",
] as const;
/**
 * Supplies the step names, the total in "Step 2 of 3" and the segments of the progress bar. The
 * components come from STEPS in the wizard, so a step added to one list must be added to the other
 * at the same place.
 */
export const SIGNUP_STEPS = ["Eligibility", "Contact and agreement", "Optional profile"] as const;

export const RECORD_NOTE = "We record your name, email, the version you accepted, and the time.";
/**
 * The text that the wizard hands to failureText as its fallback when sending fails.
 */
export const CONNECTION_FAILURE = "That didn't go through. Check your connection and try again.";
