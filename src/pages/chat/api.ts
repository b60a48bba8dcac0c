/** The requests of the chat page. */

import type { budgetRulesApi } from "#common/api/budgets.ts";
import type { chatApi } from "#common/api/chat.ts";
import type { commandsApi } from "#common/api/commands.ts";
import type { composerApi } from "#common/api/composer.ts";
import type { modelsApi } from "#common/api/models.ts";
import type { personasApi } from "#common/api/personas.ts";
import type { researchApi } from "#common/api/research.ts";
import type { rulesApi } from "#common/api/rules.ts";
import type { learningApi } from "#common/api/settings/learning.ts";
import type { AppPrefs, preferencesApi } from "#common/api/settings/preferences.ts";
import { listLastCommand } from "#common/chat/lastCommand.ts";
import type {
  ConfirmationRequired,
  InjectionEstimate,
  ModelPin,
  OrchestrateRequest,
  OrchestrateResult,
  PromptOptions,
  QuickToggles,
} from "#common/chat/wire.ts";
import type { AnswerOptions } from "../../lib/api/answerStream.ts";
import { resolveApiBase } from "../../lib/api/base.ts";
import { type Answer, apiClient } from "../../lib/api/client.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import type { ApiRequestOptions } from "../../lib/api/types.ts";
import type { ConversationName, DraftName } from "../../lib/chat/outbound.ts";
import type { ModelDescriptor } from "../../lib/preferences/modelFilter.ts";
import { withOwnKeys } from "../../lib/vault/ownKeys.ts";
import { getVendorKeys } from "../../lib/vault/vendorKeys.ts";

/**
 * Joins ten route tables into one client, so that a key such as "GET /v1/prefs" settles the types
 * of parameters, body and reply. The tables are imported as types only and add nothing to the
 * bundle. Where the reply depends on what the body asks for, the functions below narrow it with a
 * cast, which the compiler can't check against the service.
 */
const call = clientFor<
  typeof chatApi &
    typeof composerApi &
    typeof modelsApi &
    typeof preferencesApi &
    typeof researchApi &
    typeof budgetRulesApi &
    typeof learningApi &
    typeof personasApi &
    typeof rulesApi &
    typeof commandsApi
>();

/**
 * The bare path, for `streamTurn` and `postTurn`, which go through `apiClient` and not through
 * `call`.
 */
const ORCHESTRATE = call.path("POST /v1/orchestrate");
/** The first turn waits for what the page loads at its opening, so none of it may take long. */
export const OPENING = { timeoutMs: 8000 };

/** Empty when the session has ended. */
export type TurnReply = OrchestrateResult | ConfirmationRequired;

/**
 * Tests with `in` first, because an ordinary result isn't known to have a `type`, and reading it
 * from the union would not compile.
 */
export const needsConfirmation = (reply: TurnReply): reply is ConfirmationRequired =>
  "type" in reply && reply.type === "confirmation_required";

/**
 * Shares its route with `postTurn`, but reads the answer as a stream. Either way a caller has to
 * ask `needsConfirmation` before it treats the reply as a result.
 */
export const streamTurn = (request: OrchestrateRequest, options: AnswerOptions) =>
  apiClient.postOrchestrate(ORCHESTRATE, request, options) as Promise<Answer<TurnReply>>;

/** A fallback or a confirmed turn, which the service answers as JSON. */
export const postTurn = (request: OrchestrateRequest, options: ApiRequestOptions) =>
  apiClient.postWithHeaders(ORCHESTRATE, request, options) as Promise<Answer<TurnReply>>;

/** Says where a command may be read: in its conversation, and by the model that is picked there. */
export interface CommandPlace extends ConversationName {
  prompt_options: Pick<PromptOptions, "model_pin">;
}

/**
 * Uses the route of an ordinary turn and is told apart by its `purpose`. The vendor keys are read
 * at each call, not once at loading, so a key that was added or unlocked in between goes along.
 */
export const askIntentModel = (
  request: CommandPlace & { prompt: string; purpose: "command_resolution" },
  options: ApiRequestOptions,
) =>
  call("POST /v1/orchestrate", { ...options, body: { ...request, endpoints: getVendorKeys() } }) as Promise<
    OrchestrateResult & { text?: string }
  >;

/**
 * Sends a question together with the answer it already has. The fixed fields stand after the
 * spread, so nothing in `turn` can change the mode or the level of verification.
 */
export const rerunVerification = (
  turn: ConversationName & { prompt: string; answer: string },
  options: ApiRequestOptions,
) =>
  call("POST /v1/orchestrate", {
    ...options,
    body: { ...turn, mode: "single", verify_level: "full", endpoints: getVendorKeys() },
  }) as Promise<OrchestrateResult>;

/**
 * Sends nothing: it only joins the service's base address to the route, with `:sessionId` filled
 * in from `params`. The caller opens the stream.
 */
export const traceStreamUrl = (sessionId: string): string =>
  resolveApiBase() + call.path("GET /v1/orchestrate/trace/:sessionId", { params: { sessionId } });

/** What a turn has used whose reply came without its figures, or not at all. */
export const getTurnUsage = async (id: string, options: ApiRequestOptions) =>
  (await call("GET /v1/orchestrate/turns/:id/usage", { ...options, params: { id } })).usage;

/**
 * The limit of 8 seconds stands after the spread and so wins over one in `options`; the same holds
 * for the 10 seconds of `preparePrompt`.
 */
export const previewPseudonyms = (prompt: string, options: ApiRequestOptions) =>
  call("POST /v1/pseudonymize/preview-prompt", { ...options, body: { prompt }, timeoutMs: 8000 });

export const preparePrompt = (
  body: DraftName & {
    prompt: string;
    history_chunks: { text: string }[];
    rephrase_mode: "none" | "light" | "full";
  },
  options: ApiRequestOptions,
) =>
  call("POST /v1/primary/prepare", {
    ...options,
    body: { ...body, endpoints: getVendorKeys() },
    timeoutMs: 10_000,
  });

/**
 * Takes a whole turn but passes on four of its fields, and no vendor keys. A further field would
 * have to be named both in the parameter and in the body.
 */
export const listSavedInstructions = (
  { prompt, context, prompt_options, behavior_id }: OrchestrateRequest,
  options: ApiRequestOptions,
) =>
  call("POST /v1/orchestrate/instructions", {
    ...options,
    body: { prompt, context: listLastCommand(context), prompt_options, behavior_id },
  });

export const listBlockedPhrases = async (options: ApiRequestOptions) =>
  (await call("GET /v1/policies/blocked-phrases", options)).phrases;

/** The service chooses the other models. */
export const checkAnswer = (
  turn: ConversationName & {
    prompt: string;
    context: OrchestrateRequest["context"];
    attachments: OrchestrateRequest["attachments"];
    answer: { text: string; model: ModelPin };
    web_search: boolean;
    prompt_options: PromptOptions;
    stand_ins: OrchestrateRequest["stand_ins"];
    /** For `getTurnUsage`. */
    turn_id: string;
  },
  options: ApiRequestOptions,
) =>
  withOwnKeys(call)("POST /v1/research", {
    ...options,
    body: { ...turn, mode: "compare", include_sources: true },
  });

export interface InjectionEstimateRequest {
  input: string;
  session_id: string;
  prompt_options: Partial<PromptOptions>;
  /**
   * Undefined is spelled out beside the question mark so that a caller may pass on a value that is
   * possibly missing, even where the compiler tells a missing field from an undefined one.
   */
  behavior_id?: string | undefined;
  quick_toggles: QuickToggles;
}

/**
 * Always asks for the injected part, whatever the request says, as the flag follows the spread.
 * The reply may still lack `injected`, so callers need a case for that.
 */
export const estimateInjection = (request: InjectionEstimateRequest) =>
  call("POST /v1/orchestrate/estimate", { body: { ...request, include_injection: true } }) as Promise<{
    injected?: InjectionEstimate;
  }>;

/**
 * Each field may be missing, so a reader needs a fallback for every one of them. The default model
 * can also be null, which has to be handled like its absence.
 */
export interface ModelCatalog {
  models?: ModelDescriptor[];
  keyless_allowed_models?: ModelPin[];
  has_shared_key?: boolean;
  offers_local_models?: boolean;
  keyless_default_model?: ModelPin | null;
}

/** With a key the vendor itself says which models it has. */
export const getModelCatalog = (): Promise<ModelCatalog> => withOwnKeys(call)("GET /v1/models", OPENING);

/**
 * Bound by the limit in `OPENING`, like the catalogue and the app's preferences; without it a slow
 * reply could hold up the first turn.
 */
export const getAccountPreferences = () => call("GET /v1/account/preferences", OPENING);
export const getAppPrefs = () => call("GET /v1/prefs", OPENING);
export const patchAppPrefs = (body: AppPrefs) => call("PATCH /v1/prefs", { body });

/** The vendor, model and strategy that a command has set on any of the account's devices. */
export const getCommandState = () =>
  call("GET /v1/commands/state") as Promise<{
    /**
     * Each field is optional by itself: a command may have set a strategy and no model.
     */
    state: { revision?: number; vendor?: string; model?: string; strategy?: string; updatedBy?: string };
  }>;

/**
 * This request and the two after it don't carry the limit in `OPENING`, so a first turn made to
 * wait for one of them could wait for longer than 8 seconds.
 */
export const getBudgetState = () => call("GET /v1/budget/state");
/**
 * Returns the list alone. The reply also names the active persona in `active_id`, which is dropped
 * here.
 */
export const listPersonas = async () => (await call("GET /v1/corvane/personas")).personas;
export const getBanditStates = async () => (await call("GET /v1/telemetry/bandit-state")).states;
