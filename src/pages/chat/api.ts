/** The requests of the chat page. */
import type {
  ConfirmationRequired,
  InjectionEstimate,
  ModelPin,
  OrchestrateRequest,
  OrchestrateResult,
  PromptOptions,
  PseudonymSpan,
  QuickToggles,
  VerifyResult,
} from "../../../common/chat/wire.ts";
import type { AccountPreferences } from "../../../common/preferences.ts";
import type { AnswerOptions } from "../../lib/api/answerStream.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { type Answer, apiClient } from "../../lib/api/client.ts";
import { pathSegment } from "../../lib/api/pathSegment.ts";
import type { ApiRequestOptions } from "../../lib/api/types.ts";
import type { ModelDescriptor } from "../../lib/preferences/modelFilter.ts";
import type { Persona } from "../../lib/stores/personas.ts";

const ORCHESTRATE = "/v1/orchestrate";
/** The first turn waits for what the page loads at its opening, so none of it may take long. */
const OPENING = { timeoutMs: 8000 };

/** Empty when the session has ended. */
export type TurnReply = OrchestrateResult | ConfirmationRequired;

export const streamTurn = (request: OrchestrateRequest, options: AnswerOptions) =>
  apiClient.postOrchestrate(ORCHESTRATE, request, options) as Promise<Answer<TurnReply>>;

/** A fallback or a confirmed turn, which the service answers as JSON. */
export const postTurn = (request: OrchestrateRequest, options: ApiRequestOptions) =>
  apiClient.postWithHeaders<OrchestrateResult>(ORCHESTRATE, request, options) as Promise<
    Answer<OrchestrateResult>
  >;

export const askIntentModel = (request: { prompt: string; purpose: string }, options: ApiRequestOptions) =>
  apiClient.postOrchestrate(ORCHESTRATE, request, options) as Promise<
    Answer<OrchestrateResult & { text?: string }>
  >;

export const rerunVerification = (prompt: string, sessionId: string, options: ApiRequestOptions) =>
  apiClient.post<OrchestrateResult>(
    ORCHESTRATE,
    { prompt, mode: "single", verify_level: "full", session_id: sessionId },
    options,
  );

export const traceStreamUrl = (sessionId: string): string =>
  `${resolveApiBase()}${ORCHESTRATE}/trace/${pathSegment(sessionId)}`;

export const previewPseudonyms = (prompt: string, options: ApiRequestOptions) =>
  apiClient.post<{ mode?: string; redacted_prompt?: string; spans?: PseudonymSpan[] }>(
    "/v1/pseudonymize/preview-prompt",
    { prompt },
    { ...options, timeoutMs: 8000 },
  );

export const preparePrompt = (
  body: { prompt: string; history_chunks: { text: string }[]; rephrase_mode: string },
  options: ApiRequestOptions,
) =>
  apiClient.post<{ degraded?: boolean; reformulated_prompt?: string }>("/v1/primary/prepare", body, {
    ...options,
    timeoutMs: 10_000,
  });

export const compareAnswers = (prompt: string, models: readonly ModelPin[], options: ApiRequestOptions) =>
  apiClient.post<VerifyResult>(
    "/v1/research",
    { prompt, models, mode: "compare", include_sources: true },
    options,
  );

export interface EstimateRequest {
  input: string;
  prompt_options: Partial<PromptOptions>;
  behavior_id?: string | undefined;
  quick_toggles: QuickToggles;
}

export const estimateInjection = (request: EstimateRequest) =>
  apiClient.post<{ injected?: InjectionEstimate }>(`${ORCHESTRATE}/estimate`, {
    ...request,
    include_injection: true,
  });

export interface ModelCatalog {
  models?: ModelDescriptor[];
  keyless_allowed_models?: ModelPin[];
  keyless_default_model?: ModelPin | null;
}

export const getModelCatalog = () => apiClient.get<ModelCatalog>("/v1/models", OPENING);

export const getAccountPreferences = () =>
  apiClient.get<Partial<AccountPreferences>>("/v1/account/preferences", OPENING);

interface AppPrefs {
  onboarding_completed_at?: string | null;
  plan_approval_policy?: string;
}

export const getAppPrefs = () => apiClient.get<{ prefs?: AppPrefs }>("/v1/prefs");
export const patchAppPrefs = (changed: AppPrefs) => apiClient.patch("/v1/prefs", changed);

export interface TokensSummary {
  tokens_saved?: number;
  cost_saved_usd?: number;
}

export const getTokensSummary = () => apiClient.get<TokensSummary>("/v1/analytics/summary");
export const getBudgetState = () => apiClient.get<{ mode?: string }>("/v1/account/budget/state");
export const listPersonas = () => apiClient.get<{ personas?: Persona[] }>("/v1/corvane/personas");
