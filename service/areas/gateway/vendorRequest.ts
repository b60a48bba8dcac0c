/** A program's request on its way to the vendor: as it came, or written anew in the vendor's own format. */
import { asRecord, asText } from "#common/normalise.ts";
import type { VendorId } from "#common/vendors.ts";
import { modelOf } from "#node/models/askModels.ts";
import { writeRouting } from "#node/vendors/blockedMakers.ts";
import { isBlind, refuses, settingsFor, takesFile } from "#node/vendors/capabilities.ts";
import { type ReachedModel, refer } from "#node/vendors/catalogue.ts";
import { fitCallId, takesCallId } from "#node/vendors/formats/callIds.ts";
import { ofKind, type Part, type Question, type Turn } from "#node/vendors/formats/format.ts";
import { FORMATS } from "#node/vendors/formats/formats.ts";
import { fitLimit, fitMessages, KNOW_ALL, takesMessages } from "#node/vendors/formats/openai.ts";
import { isPdf, type MediaFile } from "#node/vendors/messages.ts";
import { addressOf, fitToolName, type VendorRequest, writeRequest } from "#node/vendors/request.ts";
import { mustAskForCounts, VENDORS, type VendorProtocol } from "#node/vendors/vendors.ts";
import { refuse } from "../../errors.ts";
import type { KeyedCandidate } from "../../services/assistant/models.ts";
import {
  readField,
  removeField,
  rewriteStrings,
  setField,
} from "../../services/assistant/screening/jsonText.ts";
import { listCustomTools } from "./dialects/customTools.ts";
import { type Json, joinTurns, readText, records, refuseField } from "./dialects/dialect.ts";
import { restoreLongNumbers } from "./longNumbers.ts";

export type Form = "chat" | "messages" | "generate" | "responses";

const PROTOCOLS: Record<Form, readonly VendorProtocol[]> = {
  chat: ["openai", "azure"],
  messages: ["anthropic"],
  generate: ["google"],
  responses: [],
};

/**
 * Whether the model takes this request as it came. Some refuse what is usual in their form: an answer that the program
 * has begun, a tool that must be called, stop words, and OpenAI's newest ones tools in its older form.
 */
export function speaks(candidate: KeyedCandidate, form: Form, body: Json): boolean {
  const model = modelOf(candidate);
  if (form === "responses") return model.vendor === "openai";
  if (!PROTOCOLS[form].includes(VENDORS[model.vendor].protocol)) return false;
  if (refuses(model, "begunAnswer") && records(body.messages).at(-1)?.role === "assistant") return false;
  const isForced = /^(?:any|tool)$/.test(String(asRecord(body.tool_choice).type));
  // The vendor's own tools can't be written anew: what it refuses beside them is left out when it says so.
  const hasVendorsTool = records(body.tools).some(({ type }) => (type ?? "custom") !== "custom");
  if (form === "messages" && isForced && !hasVendorsTool && refuses(model, "forcedTool")) return false;
  if (form !== "chat") return true;
  if (!KNOW_ALL.includes(model.vendor) && listCustomTools(body).size > 0) return false;
  if (body.stop && refuses(model, "stop")) return false;
  const { type } = asRecord(body.response_format);
  if (type === "json_schema" && refuses(model, "schema")) return false;
  if (/^json/.test(asText(type)) && records(body.tools).length > 0 && refuses(model, "jsonWithTools"))
    return false;
  // It refuses more of what another vendor's models may have read and answered.
  if (model.vendor === "mistral" && !takesMessages(model, records(body.messages))) return false;
  if (model.vendor !== "openai") return true;
  const tools = body.reasoning_effort === "none" ? [] : records(body.tools);
  return tools.length === 0 || !refuses(model, "toolsInChat");
}

/** Goes on to the vendor together with the fields that it belongs to. */
const PASSED_HEADERS = /^(?:anthropic-(?!dangerous)|x-claude-code-|openai-beta$)/;

function findLimitField(form: Form, vendor: VendorId, body: Json): string {
  if (form === "responses") return "max_output_tokens";
  if (form === "messages" || body.max_tokens !== undefined) return "max_tokens";
  return vendor === "openai" || vendor === "azure" || body.max_completion_tokens !== undefined
    ? "max_completion_tokens"
    : "max_tokens";
}

/**
 * These reckon with what an answer has. Others weigh beforehand how long it may become: Groq against what may be asked within a
 * minute, and a router against its user's credit.
 */
const RECKON_AFTERWARDS: readonly VendorId[] = ["anthropic", "openai", "xai", "deepseek"];

/**
 * Of thoughts and answer together. A program has set its limit for the model that it names: another one that answers in its
 * place, and thinks first, would use it up without a word. `cap` is a team's, and holds for all of it: an answer that is
 * passed on as it comes is cut nowhere else.
 */
function findLimit(form: Form, body: Json, candidate: KeyedCandidate, given: unknown, cap?: number) {
  const model = modelOf(candidate);
  const maxTokens = typeof given === "number" ? given : undefined;
  const isForAnother =
    RECKON_AFTERWARDS.includes(model.vendor) && !asText(body.model).endsWith(model.modelId);
  const wanted = isForAnother ? settingsFor(model, { maxTokens }).limit : maxTokens;
  const limit = cap ? Math.min(wanted ?? cap, cap) : wanted;
  return form === "chat" ? fitLimit({ model, isStream: body.stream === true }, limit) : limit;
}

function limitAnswer(json: string, form: Form, body: Json, candidate: KeyedCandidate, cap?: number): string {
  if (form === "generate") {
    if (!cap) return json;
    const settings = asRecord(readField(json, "generationConfig"));
    const maxOutputTokens = findLimit(form, body, candidate, settings.maxOutputTokens, cap);
    return setField(json, "generationConfig", { ...settings, maxOutputTokens });
  }
  const field = findLimitField(form, candidate.connection.vendor, body);
  const limit = findLimit(form, body, candidate, body[field], cap);
  return limit === undefined || limit === body[field] ? json : setField(json, field, limit);
}

/** Whether the service asks for the counts that the program has not asked for. */
export const addsCounts = (form: Form, { connection }: KeyedCandidate, body: Json): boolean =>
  form === "chat" &&
  body.stream === true &&
  mustAskForCounts(connection) &&
  asRecord(body.stream_options).include_usage !== true;

/** A conversation in the vendor's own form, in which another one's model may have answered so far. */
function fitConversation(json: string, form: Form, { messages }: Json, model: ReachedModel): string {
  if (form === "chat" && !takesMessages(model, records(messages)))
    return setField(json, "messages", fitMessages(model, records(asRecord(JSON.parse(json)).messages)));
  if (form !== "messages") return json;
  const takes = (id: unknown) => id === undefined || takesCallId(model.vendor, asText(id));
  const parts = records(messages).flatMap(({ content }) => records(content));
  if (parts.every(({ id, tool_use_id }) => takes(id) && takes(tool_use_id))) return json;
  return rewriteStrings(json, (text, [field, , content, , name = "", ...deeper]) => {
    const isId = field === "messages" && content === "content" && /^(?:tool_use_)?id$/.test(String(name));
    return isId && deeper.length === 0 ? fitCallId(model.vendor, text) : text;
  });
}

/**
 * A model that sees nothing refuses a whole conversation for one picture, which another model may have been shown. That of a
 * first question is left to the vendor, which refuses it.
 */
function leaveOutPictures(json: string, model: ReachedModel): string {
  if (!isBlind(model)) return json;
  const messages = records(readField(json, "messages"));
  const hasBegun = messages.some(({ role }) => role === "assistant");
  const isPicture = ({ type }: Json) => type === "image_url";
  const isFitted = ({ content }: Json, at: number) =>
    (hasBegun || at < messages.length - 1) && records(content).some(isPicture);
  if (!messages.some(isFitted)) return json;
  const explained: Json = { type: "text", text: "A picture is left out here, as this model reads none." };
  function fitMessage(message: Json): Json {
    const parts = records(message.content).map((part) => (isPicture(part) ? explained : part));
    // Some of these models take a text alone.
    return { ...message, content: parts.every(({ type }) => type === "text") ? readText(parts) : parts };
  }
  const fitted = messages.map((message, at) => (isFitted(message, at) ? fitMessage(message) : message));
  return setField(json, "messages", fitted);
}

/** A vendor's own tools that it charges for besides the tokens, which no answer tells. A picture costs as much as a hundred answers. */
const isChargedApart = ({ type, environment, googleMaps }: Json): boolean =>
  /^(?:image_generation|code_interpreter|file_search|browser_search)$/.test(asText(type)) ||
  asText(asRecord(environment).type).startsWith("container") ||
  Boolean(googleMaps);

/** Faster answers for up to six times the price. */
const FASTER = ["service_tier", "speed"];

const listFree = (tools: unknown): Json[] => records(tools).filter((tool) => !isChargedApart(tool));
const bringsCharged = ({ tools }: Json): boolean => records(tools).some(isChargedApart);

/** For whoever asks on somebody else's key: what these cost would pass every budget by. */
export function leaveOutCharged(json: string, body: Json): string {
  let kept = FASTER.reduce((left, name) => (body[name] ? removeField(left, name) : left), json);
  // OpenAI's newer form also takes tools amid the conversation.
  if (records(body.input).some(bringsCharged)) {
    const items = records(readField(kept, "input"))
      .map((item) => (bringsCharged(item) ? { ...item, tools: listFree(item.tools) } : item))
      .filter(({ tools }) => !Array.isArray(tools) || tools.length > 0);
    kept = setField(kept, "input", items);
  }
  if (!bringsCharged(body)) return kept;
  const tools = listFree(readField(kept, "tools"));
  return tools.length > 0 ? setField(kept, "tools", tools) : removeField(kept, "tools");
}

/** The body as it came, but for the model's real name, a team's limit, blocked vendors and the request for counts. */
export function adjustBody(
  json: string,
  form: Form,
  body: Json,
  candidate: KeyedCandidate,
  maxTokens: number | undefined,
): string {
  const { connection, modelId } = candidate;
  let adjusted = json;
  if (form !== "generate" && body.model !== modelId) adjusted = setField(adjusted, "model", modelId);
  // Programs send it where they have no instructions, and newer models refuse every empty text.
  if (form === "messages" && body.system === "" && readField(adjusted, "system") === "")
    adjusted = removeField(adjusted, "system");
  // An answer to be fetched later would be paid for and never counted, so the program gets it now.
  if (form === "responses" && body.background) adjusted = removeField(adjusted, "background");
  adjusted = fitConversation(adjusted, form, body, modelOf(candidate));
  if (form === "chat") adjusted = leaveOutPictures(adjusted, modelOf(candidate));
  adjusted = limitAnswer(adjusted, form, body, candidate, maxTokens);
  if (addsCounts(form, candidate, body))
    adjusted = setField(adjusted, "stream_options", {
      ...asRecord(body.stream_options),
      include_usage: true,
    });
  const { provider: routing } = writeRouting(connection);
  if (!routing) return adjusted;
  const given = asRecord(body.provider);
  const ignore = [...(Array.isArray(given.ignore) ? given.ignore : []), ...routing.ignore];
  return setField(adjusted, "provider", { ...given, ignore });
}

interface Destination {
  readonly candidate: KeyedCandidate;
  /** In place of the one that the vendor usually has. */
  readonly protocol?: VendorProtocol | undefined;
  readonly isStream: boolean;
  readonly origins: Partial<Record<VendorId, string>>;
}

type WrittenRequest = Omit<VendorRequest, "body"> & { readonly body: string };

/** The request with the body that the program has sent, and with those of its headers that belong to it. */
export function passRequest(
  { candidate: { connection, modelId }, isStream, origins }: Destination,
  {
    body,
    headers,
    operation,
  }: {
    readonly body: string;
    readonly headers: Headers;
    /** In place of an answer: the length of the question, or an answer in OpenAI's newer form. */
    readonly operation?: "count" | "responses" | undefined;
  },
): WrittenRequest {
  const { vendor, credential } = connection;
  const protocol = operation === "responses" ? "responses" : VENDORS[vendor].protocol;
  const asked = { model: modelId, stream: isStream, origin: origins[vendor], protocol };
  const address = addressOf(connection, asked);
  const counting =
    protocol === "google" ? address.replace(/:generateContent$/, ":countTokens") : `${address}/count_tokens`;
  return {
    protocol,
    url: operation === "count" ? counting : address,
    headers: {
      "content-type": "application/json",
      ...FORMATS[protocol].headers(credential),
      ...Object.fromEntries([...headers].filter(([name]) => PASSED_HEADERS.test(name))),
    },
    body,
  };
}

/** Perplexity's models search the web, and nothing else. */
export const takesTools = (
  { connection }: Pick<KeyedCandidate, "connection">,
  { tools }: Pick<Question, "tools">,
): boolean => connection.vendor !== "perplexity" || tools.length === 0;

/**
 * Files for a model that reads none of their kind. A first question is refused for its own. In a conversation that has
 * begun, each is named in its place: a tool may have read it, and programs send it with every further question.
 */
function fitFiles(turns: readonly Turn[], model: ReachedModel): Turn[] {
  const isUnread = (file: MediaFile) => (isPdf(file) ? !takesFile(model, file) : isBlind(model));
  const kindOf = (file: MediaFile) => (isPdf(file) ? "PDF" : "picture");
  const explain = (file: MediaFile) =>
    `The ${kindOf(file)} "${file.name}" is left out, as this model reads none.`;
  function fitPart(part: Part, isNewest: boolean): Part {
    if (part.kind === "result")
      return {
        ...part,
        text: [part.text, ...part.files.filter(isUnread).map(explain)].filter(Boolean).join("\n\n"),
        files: part.files.filter((file) => !isUnread(file)),
      };
    if (part.kind !== "file" || !isUnread(part.file)) return part;
    if (isNewest)
      throw refuse(400, "not_supported", `This model reads no ${kindOf(part.file)}s. Pick one that does.`);
    return { kind: "text", text: explain(part.file) };
  }
  const hasBegun = turns.some(({ role }) => role === "assistant");
  return turns.map(({ role, parts }, at) => ({
    role,
    parts: parts.map((part) => fitPart(part, !hasBegun && at === turns.length - 1)),
  }));
}

/**
 * Results in the order of their calls. Programs send them as their tools are done, with the ids of the calls. Google's models
 * and those on this computer tell two results of one tool apart by their order alone, and all models the pictures in them.
 */
function orderResults(turns: readonly Turn[]): Turn[] {
  return turns.map(({ role, parts }, at) => {
    const calls = ofKind(turns[at - 1]?.parts ?? [], "call");
    const places = new Map(calls.map(({ id }, place) => [id, place]));
    const placeOf = (callId: string) => places.get(callId) ?? places.size;
    const results = ofKind(parts, "result").toSorted((a, b) => placeOf(a.callId) - placeOf(b.callId));
    const rest = results.values();
    const choose = (part: Part): Part => (part.kind === "result" ? (rest.next().value ?? part) : part);
    return { role, parts: parts.map(choose) };
  });
}

const OWN_SETTINGS = ["service_tier", "prompt_cache_key", "prompt_cache_retention"];

/** What only OpenAI's models know of a request in its form, which they get in their newer one: how fast, how long, how strictly. */
function addOwnSettings({ protocol, body: written }: VendorRequest, body: Json): Json {
  const settings = OWN_SETTINGS.filter((name) => body[name]).map((name) => [name, body[name]]);
  const kept = { ...written, ...Object.fromEntries(settings) };
  const { verbosity } = body;
  if (protocol !== "responses") return { ...kept, ...(verbosity !== undefined && { verbosity }) };
  const effort = body.reasoning_effort;
  const strict = new Set(
    records(body.tools)
      .map((tool) => asRecord(tool.function))
      .flatMap((tool) => (tool.strict === true ? fitToolName(asText(tool.name)) : [])),
  );
  return {
    ...kept,
    ...(typeof effort === "string" && { reasoning: { effort } }),
    ...(verbosity !== undefined && { text: { ...asRecord(written.text), verbosity } }),
    ...(written.tools !== undefined && {
      tools: records(written.tools).map((tool) => ({ ...tool, strict: strict.has(asText(tool.name)) })),
    }),
  };
}

/** The request for a vendor that does not take it as it came. */
export function translateRequest(
  { candidate: { connection, modelId }, isStream, origins, protocol }: Destination,
  question: Question,
  { form, body }: { readonly form: Form; readonly body: Json },
): WrittenRequest {
  if (!takesTools({ connection }, question)) throw refuseField("tools");
  // A program sends a message that was refused once more, in front of the next one.
  const turns = orderResults(joinTurns(fitFiles(question.turns, refer(connection, modelId))));
  // Some vendors refuse a conversation that the assistant opens, as with a greeting.
  if (turns[0]?.role === "assistant")
    turns.unshift({ role: "user", parts: [{ kind: "text", text: "Hello." }] });
  // Some vendors refuse an answer that is begun in the model's place.
  if (turns.at(-1)?.role === "assistant")
    turns.push({ role: "user", parts: [{ kind: "text", text: "Go on." }] });
  // Programs' own vendors keep the beginning of a conversation by themselves, and an answered one mostly goes on.
  const asked = { ...question, turns, isGrowing: question.tools.length > 0 && turns.length > 1 };
  const origin = origins[connection.vendor];
  const request = writeRequest({ connection, modelId, question: asked, isStream, origin, protocol });
  const isOwn = form === "chat" && ["openai", "azure"].includes(connection.vendor);
  const written = JSON.stringify(isOwn ? addOwnSettings(request, body) : request.body);
  return { ...request, body: restoreLongNumbers(written) };
}
