/** The requests of the tester programme's pages. */
import { apiClient } from "../../lib/api/client.ts";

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
export const acceptSupplement = (acceptance: object) => apiClient.post("/api/tester/accept", acceptance);
