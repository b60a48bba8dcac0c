/**
 * What differs between deployments, in one place. Each value can be set for a build through its VITE_ variable.
 */
const env = import.meta.env as unknown as Readonly<Record<string, string | undefined>>;

const apiOriginOfProduction = "https://api.corvane.example";
const apiOriginOfTest = "https://api.test.corvane.example";

export const config = {
  /** Address of the cloud API. Empty: worked out from the page's host. */
  apiOrigin: env.VITE_API_ORIGIN ?? "",
  apiOriginByHost: {
    "app.corvane.example": apiOriginOfProduction,
    "corvane.example": apiOriginOfProduction,
    "www.corvane.example": apiOriginOfProduction,
    "app.driftwell.example": apiOriginOfProduction,
    "app.test.corvane.example": apiOriginOfTest,
  } as Readonly<Record<string, string>>,

  /** Where people open the web app, for links that leave a public page. Without a setting: this page's own. */
  webOrigin: env.VITE_WEB_ORIGIN || globalThis.location?.origin || "",
  productSite: env.VITE_PRODUCT_SITE ?? "https://driftwell.example",
  testerPrivacyNotice: env.VITE_TESTER_PRIVACY_NOTICE ?? "/privacy-policy#tester-program",
  openFormatPage: env.VITE_OPEN_FORMAT_PAGE ?? "https://driftwell.example/tesk",
  /** Empty: who asks for access fills in the form, and the operator decides. */
  contactAddress: env.VITE_CONTACT_ADDRESS ?? "",
  issueTracker: env.VITE_ISSUE_TRACKER ?? "https://driftwell.example/issues",

  /** The folder of the BERT model that finds names in a prompt, in the layout of the model hub. */
  entityModelUrl: env.VITE_ENTITY_MODEL_URL ?? "https://huggingface.co/Xenova/bert-base-NER/resolve/main",

  /** Empty: no page sends its reader to an address that nobody reads. */
  supportEmail: env.VITE_SUPPORT_EMAIL ?? "",
  legalEmail: env.VITE_LEGAL_EMAIL ?? "legal@corvane.example",
  privacyEmail: env.VITE_PRIVACY_EMAIL ?? "privacy@corvane.example",
  dpoEmail: env.VITE_DPO_EMAIL ?? "dpo@corvane.example",
  securityEmail: env.VITE_SECURITY_EMAIL ?? "security@corvane.example",
  /** The repository whose "new issue" form takes bug reports. Empty: they go to the operator alone. */
  feedbackRepoUrl: env.VITE_FEEDBACK_REPO_URL ?? "",
  captureProvenanceUrl: env.VITE_CAPTURE_PROVENANCE_URL ?? "https://driftwell.example/capture-provenance",

  /** The Privacy page's sentence on where the data lies. */
  dataLocation: env.VITE_DATA_LOCATION ?? "Data is stored on the computer that runs this service.",

  /** Empty: Google's analytics tag is never loaded, with or without consent. */
  googleTagId: env.VITE_GOOGLE_TAG_ID ?? "",
  /** Empty: the tag, which is another site's script and runs without consent, is never loaded. */
  sessionReplayId: env.VITE_SESSION_REPLAY_ID ?? "",

  buildVersion: env.VITE_BUILD_VERSION ?? "unknown",
} as const;
