/** The requests of a reply's actions. */
import { apiClient } from "../../../lib/api/client.ts";

export interface RewriteRequest {
  message_id: string;
  instruction: "shorten" | "longer" | "more_professional" | "more_casual" | "eli5" | "bullets" | "custom";
  custom_text?: string;
}
export interface RewriteEstimate {
  tokens_in: number;
  tokens_out_estimated: number;
  cost_usd_estimated: number;
  model?: string;
}
export interface Hint {
  id: string;
  category: string;
  chip_text: string;
}
export interface HintResult {
  ok: boolean;
  followup_prompt?: string;
  prompt?: string;
  text?: string;
  message?: string;
}

export const estimateRewrite = (body: RewriteRequest) =>
  apiClient.post<RewriteEstimate>("/v1/chat/reformat/estimate", body);
export const rewriteReply = (body: RewriteRequest) =>
  apiClient.post<{ rewritten: string }>("/v1/chat/reformat", body) as Promise<{ rewritten: string }>;
export const createReceipt = (body: object) =>
  apiClient.post<{ share_id: string }>("/v1/shares/receipt", body) as Promise<{ share_id: string }>;
export const rateAnswer = (body: object) => apiClient.post("/v1/metering/rate", body);
/** Only reports, so a failure shows nothing. */
export const sendFeedback = (body: object) =>
  void apiClient.post("/v1/telemetry/feedback", body).catch(() => {});
export const matchHints = (body: object) => apiClient.post<{ hints?: Hint[] }>("/v1/hints/match", body);
export const runHint = (body: object) => apiClient.post<HintResult>("/v1/hints/run", body);
