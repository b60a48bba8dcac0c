/** A request in a vendor's own form: the changes that it cannot go without, its address and its headers. */

import { asRecord } from "#common/normalise.ts";
import type { VendorId } from "#common/vendors.ts";
import { addressOf, chooseFetch } from "#node/vendors/call.ts";
import { DIALECTS } from "#node/vendors/requestFormats.ts";
import { COUNT_UNASKED, VENDORS, type VendorProtocol } from "#node/vendors/vendors.ts";
import type { Fetch } from "#node/wayOut.ts";
import { withoutRedirects } from "#node/withoutRedirects.ts";
import type { KeyedCandidate } from "../../services/assistant/models.ts";
import type { Json } from "./dialects/dialect.ts";
import { setField } from "./jsonText.ts";

export type Form = "chat" | "messages" | "generate" | "responses";

const PROTOCOLS: Record<Form, readonly VendorProtocol[]> = {
  chat: ["openai", "azure"],
  messages: ["anthropic"],
  generate: ["google"],
  responses: [],
};

/** Whether the vendor is asked in this form itself. */
export const speaks = (vendor: VendorId, form: Form): boolean =>
  form === "responses" ? vendor === "openai" : PROTOCOLS[form].includes(VENDORS[vendor].protocol);

/** Goes on to the vendor together with the fields that it belongs to. */
const PASSED_HEADERS = /^(?:anthropic-(?!dangerous)|x-claude-code-|openai-beta$)/;

function findLimitField(form: Form, vendor: VendorId, body: Json): string {
  if (form === "responses") return "max_output_tokens";
  if (form === "messages" || body.max_tokens !== undefined) return "max_tokens";
  return vendor === "openai" || vendor === "azure" || body.max_completion_tokens !== undefined
    ? "max_completion_tokens"
    : "max_tokens";
}

function limitAnswer(json: string, form: Form, vendor: VendorId, body: Json, cap: number): string {
  const limited = (given: unknown) => Math.min(cap, typeof given === "number" ? given : cap);
  if (form === "generate") {
    const settings = asRecord(body.generationConfig);
    const maxOutputTokens = limited(settings.maxOutputTokens);
    return setField(json, "generationConfig", { ...settings, maxOutputTokens });
  }
  const field = findLimitField(form, vendor, body);
  return setField(json, field, limited(body[field]));
}

/** Whether the service must ask for the counts that the program has not asked for. */
export const mustAskForCounts = (form: Form, vendor: VendorId, body: Json): boolean =>
  form === "chat" &&
  body.stream === true &&
  !COUNT_UNASKED.includes(vendor) &&
  asRecord(body.stream_options).include_usage !== true;

/** The body as it came, but for the model's real name, a team's limit and the request for counts. */
export function adjustBody(
  json: string,
  form: Form,
  body: Json,
  { connection: { vendor }, modelId }: KeyedCandidate,
  maxTokens: number | undefined,
): string {
  let adjusted = json;
  if (form !== "generate" && body.model !== modelId) adjusted = setField(adjusted, "model", modelId);
  if (maxTokens) adjusted = limitAnswer(adjusted, form, vendor, body, maxTokens);
  if (mustAskForCounts(form, vendor, body))
    adjusted = setField(adjusted, "stream_options", {
      ...asRecord(body.stream_options),
      include_usage: true,
    });
  return adjusted;
}

export interface VendorRequest {
  readonly candidate: KeyedCandidate;
  readonly body: string;
  readonly isStream: boolean;
  /** In place of an answer: the length of the question, or an answer in OpenAI's newer form. */
  readonly operation?: "count" | "responses" | undefined;
  /** Those of the program, of which only some go on. */
  readonly headers?: Headers;
  readonly signal: AbortSignal;
  readonly origins: Partial<Record<VendorId, string>>;
  readonly fetchNamed: Fetch;
}

export function sendToVendor(request: VendorRequest): Promise<Response> {
  const { candidate, body, isStream, operation, headers = new Headers(), signal, origins } = request;
  const { connection, modelId } = candidate;
  const { vendor, credential } = connection;
  const { protocol } = VENDORS[vendor];
  let address = addressOf(connection, modelId, isStream, origins[vendor]);
  if (operation === "responses") address = address.replace(/\/chat\/completions$/, "/responses");
  if (operation === "count")
    address =
      protocol === "google"
        ? address.replace(/:generateContent$/, ":countTokens")
        : `${address}/count_tokens`;
  return withoutRedirects(chooseFetch(connection, request))(address, {
    method: "POST",
    headers: {
      "content-type": "application/json",
      ...DIALECTS[protocol].headers(credential),
      ...Object.fromEntries([...headers].filter(([name]) => PASSED_HEADERS.test(name))),
    },
    body,
    signal,
  });
}
