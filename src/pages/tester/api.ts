/** The requests of the tester programme's pages. */
import type { InputOf } from "#common/api/contract.ts";
import type { testerApi } from "#common/api/tester.ts";
import { apiClient } from "../../lib/api/client.ts";
import { clientFor } from "../../lib/api/clientFor.ts";

const call = clientFor<typeof testerApi>();
type Acceptance = InputOf<(typeof testerApi)["POST /api/tester/accept"], "body">;

export interface Supplement {
  /** As the service sent it: the recorded digest is over these very characters. */
  html: string;
  docUrl: string;
  versionLabel: string;
}

export interface TesterSignupResult {
  alreadyApproved?: boolean;
  message?: string;
  canRegister?: boolean;
}

export const sendSignup = (request: object) =>
  apiClient.post<TesterSignupResult>("/api/tester/signup", request);
export const confirmSignup = (id: string) =>
  apiClient.get(`/api/tester/confirm?id=${encodeURIComponent(id)}`);
export const loadSupplement = () => apiClient.get<Partial<Supplement>>("/api/tester/supplement");
/** Fails when the session has ended meanwhile: the service has no acceptance then. */
export const acceptSupplement = (acceptance: object) =>
  call("POST /api/tester/accept", { body: acceptance as Acceptance });
