/**
 * Answers without the cloud service: what the question needs is found and cleaned here, and one request with the
 * user's own key goes to the vendor of their choice.
 */

import { RULES } from "../../common/redaction/redaction.ts";
import type { Provider } from "../bridge/providers.ts";
import { type ShaperOptions, shapeQuestion } from "../primary-stage/shapePrompt.ts";
import type { AnsweredTurn } from "../runtime/history/turnRecord.ts";
import { currentFetch } from "../shared/currentFetch.ts";
import { CodedError, isCodedError } from "../shared/errors.ts";
import { LOCAL_ONLY } from "../shared/privacySettings.ts";
import type { VendorId } from "../shared/vendors/vendors.ts";
import { type ChoiceStore, createChoiceStore, DEFAULT_CONTEXT, type ProviderChoice } from "./choices.ts";
import type { CallUsage, VendorCall } from "./daemonSupport.ts";
import type { ProviderKeyring } from "./keyring.ts";
import {
  buildProviderRequest,
  PROVIDER_VENDORS,
  type ProviderRequest,
  parseProviderResponse,
  providerOf,
  unsupportedProvider,
} from "./providers.ts";

const REQUEST_TIMEOUT_MS = 90_000;

export interface PrivateModeOptions extends ShaperOptions {
  readonly keyring: Pick<ProviderKeyring, "get">;
  /** The process's present fetch, behind which "Local only" and the trace ledger stand. */
  readonly fetchImpl?: typeof fetch;
  readonly choices?: ChoiceStore;
  readonly isOnline?: () => boolean;
  readonly timeoutMs?: number;
  /** Keeps an exchange on this computer, where the window asks for it. */
  readonly record?: (turn: AnsweredTurn) => void;
  readonly bookCall?: (call: VendorCall) => Promise<CallUsage>;
}

/** Azure's model is whatever its user has deployed. */
const modelOf = ({ vendor, model }: ProviderChoice) =>
  model ?? providerOf(vendor)?.defaultModel ?? "deployment";

export function createPrivateModeProvider({
  keyring,
  fetchImpl = currentFetch,
  choices = createChoiceStore(),
  isOnline = () => true,
  timeoutMs = REQUEST_TIMEOUT_MS,
  record = () => {},
  bookCall,
  ...shaper
}: PrivateModeOptions): Provider<"primaryStage"> {
  async function send({ url, headers, body }: ProviderRequest): Promise<Response> {
    let response: Response;
    try {
      response = await fetchImpl(url, {
        method: "POST",
        headers,
        body: JSON.stringify(body),
        // A redirect would carry prompt and key to another host.
        redirect: "error",
        signal: AbortSignal.timeout(timeoutMs),
      });
    } catch (cause) {
      if (isCodedError(cause) && cause.code === LOCAL_ONLY) throw cause;
      throw new CodedError("PROVIDER_UNREACHABLE", "The provider could not be reached.", { cause });
    }
    if (response.ok) return response;
    await response.body?.cancel().catch(() => undefined);
    throw new CodedError(
      "PROVIDER_REJECTED",
      `The provider rejected the request (status ${response.status}).`,
    );
  }

  return {
    shapePrompt: (input) => shapeQuestion(shaper, input),

    async listProviders() {
      const online = isOnline();
      const providers = PROVIDER_VENDORS.map(async (vendor) => {
        const connected = (await keyring.get(vendor).catch(() => null)) !== null;
        const unavailableReason = !online ? "offline" : !connected ? "not-connected" : undefined;
        return {
          vendor,
          label: providerOf(vendor)?.label ?? vendor,
          connected,
          available: !unavailableReason,
          ...(unavailableReason && ({ unavailableReason } as const)),
        };
      });
      return { online, providers: await Promise.all(providers) };
    },

    getProviderChoice({ contextId = DEFAULT_CONTEXT }) {
      const choice = choices.get(contextId);
      return { contextId, ...(choice && { choice, model: modelOf(choice) }) };
    },

    setProviderChoice({ contextId = DEFAULT_CONTEXT, vendor, model }) {
      if (!providerOf(vendor)) throw unsupportedProvider();
      const choice = { vendor, ...(model && { model }) };
      choices.set(contextId, choice);
      return { contextId, choice, model: modelOf(choice) };
    },

    listRules: () => ({ rules: [...RULES] }),

    async dispatch({ contextId, sessionId, ...asked }) {
      const choice = choices.get(contextId);
      if (!choice)
        throw new CodedError("PROVIDER_NOT_CHOSEN", "Choose which provider answers in this context first.");
      if (!isOnline())
        throw new CodedError(
          "PROVIDER_OFFLINE",
          "Cloud providers are unavailable while this computer is offline. Local search and shaping still work.",
        );
      const { vendor, model } = choice;
      if (!providerOf(vendor)) throw unsupportedProvider();
      const connection = await keyring.get(vendor);
      if (!connection)
        throw new CodedError("PROVIDER_NOT_CONNECTED", "That provider has no stored key on this computer.");
      const { prompt, sourceCount, redactions, sources } = await shapeQuestion(shaper, asked);
      const started = performance.now();
      const response = await send(buildProviderRequest({ ...connection, vendor, model, prompt }));
      const reply: unknown = await response.json();
      const latencyMs = Math.round(performance.now() - started);
      // Booked before it is read: an empty answer is paid for too. Without the daemon nobody knows the price.
      const booked = await bookCall?.({ vendor, modelId: modelOf(choice), reply, latencyMs }).catch(
        () => undefined,
      );
      const usage = booked ?? { inputTokens: 0, outputTokens: 0, costUsd: 0, latencyMs, costUnknown: true };
      const answer = {
        content: parseProviderResponse(vendor as VendorId, reply),
        vendor,
        model: modelOf(choice),
      };
      if (sessionId) record({ ...answer, sessionId, prompt: asked.question });
      return { ...answer, usage, sourceCount, redactions, sources };
    },
  };
}
