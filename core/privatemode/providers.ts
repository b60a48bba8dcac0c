/** The vendors that answer in private mode, and the one request that each is sent. */

import { isKeyVendorId, type KeyVendorId, type VendorId, vendorLabel } from "#common/vendors.ts";
import { CodedError } from "#node/errors.ts";
import { toTurns } from "#node/vendors/formats/format.ts";
import { listLocalModels, refreshLocalModels } from "#node/vendors/localModels.ts";
import { type Message, toAlternatingTurns } from "#node/vendors/messages.ts";
import type { VendorQuestion } from "#node/vendors/request.ts";
import { formatSourceList, type WebSource } from "#node/vendors/sources.ts";
import { checkEnding, fitAnswer, withCutNote } from "#node/vendors/stopReasons.ts";
import {
  originsFromEnvironment,
  VENDORS,
  type VendorConnection,
  type VendorProtocol,
} from "#node/vendors/vendors.ts";
import { currentFetch } from "../shared/currentFetch.ts";

/** In the order in which the user sees them. */
const DEFAULT_MODELS = {
  openai: "gpt-4o-mini",
  deepseek: "deepseek-chat",
  openrouter: "openai/gpt-4o-mini",
  mistral: "mistral-small-latest",
  xai: "grok-3-mini",
  groq: "llama-3.3-70b-versatile",
  perplexity: "sonar",
  together: "meta-llama/Llama-3.3-70B-Instruct-Turbo",
  fireworks: "accounts/fireworks/models/gpt-oss-120b",
  cerebras: "gpt-oss-120b",
  anthropic: "claude-haiku-5-5",
  google: "gemini-3.5-flash-lite",
  cohere: "command-a-03-2025",
  azure: undefined,
} satisfies Record<KeyVendorId, string | undefined>;

export const PROVIDER_VENDORS = Object.keys(DEFAULT_MODELS) as KeyVendorId[];

export interface PrivateProvider {
  readonly label: string;
  readonly kind: VendorProtocol;
  /** Azure has none: its users choose it as they deploy. */
  readonly defaultModel: string | undefined;
}

/** Undefined for a vendor that private mode does not know. */
export function providerOf(vendor: string): PrivateProvider | undefined {
  if (vendor === "ollama")
    return { label: vendorLabel(vendor), kind: "ollama", defaultModel: listLocalModels()[0]?.modelId };
  return isKeyVendorId(vendor)
    ? { label: vendorLabel(vendor), kind: VENDORS[vendor].protocol, defaultModel: DEFAULT_MODELS[vendor] }
    : undefined;
}

export const unsupportedProvider = () =>
  new CodedError("PROVIDER_UNSUPPORTED", "That vendor is not supported for Private mode.");

/** Another address for the model server on this computer. Private mode asks the vendors at their own alone. */
const localOrigin = (): string | undefined => originsFromEnvironment(process.env).ollama;

export const findLocalModels = (send: typeof fetch = currentFetch) =>
  refreshLocalModels({ origin: localOrigin(), fetch: send });

export function buildVendorQuestion({
  prompt,
  earlier = [],
  model,
  stream = false,
  ...connection
}: Omit<VendorConnection, "vendor"> & {
  vendor: string;
  prompt: string;
  /** What was said in the conversation before. */
  earlier?: readonly Message[];
  model?: string | undefined;
  stream?: boolean;
}): VendorQuestion {
  const provider = providerOf(connection.vendor);
  if (!provider) throw unsupportedProvider();
  const vendor = connection.vendor as VendorId;
  const { credential } = connection;
  if (vendor !== "ollama" && !credential)
    throw new CodedError("PROVIDER_NOT_CONNECTED", "That vendor has no stored key.");
  const messages = toAlternatingTurns([...earlier, { role: "user", content: prompt }]);
  return {
    connection: { ...connection, vendor },
    modelId: model ?? provider.defaultModel ?? "",
    question: { turns: toTurns(messages), tools: [], stop: [] },
    isStream: stream,
    // Private mode asks the vendors at their own addresses alone.
    origin: vendor === "ollama" ? localOrigin() : undefined,
  };
}

/** What has arrived of a vendor's reply, as the answer: with its sources, and with a last line when it is cut. */
export const finishAnswer = (
  vendor: VendorId,
  { sources, ...received }: Parameters<typeof checkEnding>[1] & { readonly sources: readonly WebSource[] },
): string => fitAnswer(withCutNote(checkEnding(vendorLabel(vendor), received)) + formatSourceList(sources));

/** Where the vendors answer. Azure is not among them: each of its users has another host. */
export const providerHosts = (): Set<string> =>
  new Set(
    Object.values(VENDORS)
      .filter(({ origin }) => origin !== "")
      .map(({ origin }) => new URL(origin).host),
  );
