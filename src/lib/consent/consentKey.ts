/** Where the consent record lies in local storage. */
export const CONSENT_KEY = "corvane:consent:v1";
