/** The vendors that answer in private mode, and the one request that each is sent. */

import { isVendorId, type KeyVendorId, type VendorId, vendorLabel } from "#common/vendors.ts";
import { CodedError } from "#node/errors.ts";
import { toTurns } from "#node/vendors/formats/format.ts";
import { createLocalModels } from "#node/vendors/localModels.ts";
import { type Message, toAlternatingTurns } from "#node/vendors/messages.ts";
import { createModelLists } from "#node/vendors/modelLists.ts";
import type { VendorQuestion } from "#node/vendors/request.ts";
import { formatSourceList, type WebSource } from "#node/vendors/sources.ts";
import { checkEnding, fitAnswer, withCutNote } from "#node/vendors/stopReasons.ts";
import { originsFromEnvironment, VENDORS, type VendorConnection } from "#node/vendors/vendors.ts";
import { currentFetch } from "../shared/currentFetch.ts";

/** In the order in which the user sees them. */
export const PROVIDER_VENDORS = Object.keys({
  openai: true,
  deepseek: true,
  openrouter: true,
  mistral: true,
  xai: true,
  groq: true,
  perplexity: true,
  together: true,
  fireworks: true,
  cerebras: true,
  anthropic: true,
  google: true,
  cohere: true,
  azure: true,
} satisfies Record<KeyVendorId, true>) as KeyVendorId[];

/** Whether private mode knows the vendor. */
export const isProvider = isVendorId;

export const unsupportedProvider = () =>
  new CodedError("PROVIDER_UNSUPPORTED", "That vendor is not supported for Private mode.");

/** Another address for the model server on this computer. Private mode asks the vendors at their own alone. */
const localOrigin = (): string | undefined => originsFromEnvironment(process.env).ollama;

/** Of this process: the models on this computer, and what the vendors say of theirs. */
export const createFoundModels = (send: typeof fetch = currentFetch) => ({
  local: createLocalModels({ origin: localOrigin(), fetch: send }),
  lists: createModelLists({ fetch: send }),
});
export type FoundModels = ReturnType<typeof createFoundModels>;

export function buildVendorQuestion({
  prompt,
  earlier = [],
  model,
  ...connection
}: VendorConnection & {
  prompt: string;
  /** What was said in the conversation before. */
  earlier?: readonly Message[];
  model: string;
}): VendorQuestion {
  const { vendor, credential } = connection;
  if (vendor !== "ollama" && !credential)
    throw new CodedError("PROVIDER_NOT_CONNECTED", "That vendor has no stored key.");
  const messages = toAlternatingTurns([...earlier, { role: "user", content: prompt }]);
  return {
    connection,
    modelId: model,
    question: { turns: toTurns(messages), tools: [], stop: [] },
    // Also where nobody reads along: nothing else shows that the vendor is still at work.
    isStream: true,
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
