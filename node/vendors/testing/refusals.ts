/**
 * For tests: what each vendor refuses, with its own status, words and form. A question that gets past these rules
 * would be answered by the real one.
 */
import { asRecord } from "#common/normalise.ts";
import { readPictureType } from "#common/pictureType.ts";
import type { VendorId } from "#common/vendors.ts";
import type { VendorProtocol } from "../vendors.ts";
import type { LiveModels } from "./modelLists.ts";
import type { ReceivedFile } from "./protocols.ts";

type Json = Record<string, unknown>;

export interface Refusal {
  readonly status: number;
  readonly body: unknown;
}

/** What the words of a refusal are put into. */
type Form = (status: number, message: string, code: string) => Json;

/**
 * Every vendor with this form gets the same type, so the code alone tells its faults apart. The
 * status travels outside the body.
 */
const inError: Form = (_status, message, code) => ({
  error: { message, type: "invalid_request_error", param: null, code },
});
const bare: Form = (_status, message, code) => ({ message, type: "invalid_request_error", code });

/**
 * A wrong key and a missing model can be refused at every vendor, even one without an entry in
 * RULES, so their words stand here.
 */
interface Words {
  readonly form: Form;
  readonly wrongKey: readonly [status: number, message: string, code: string];
  readonly goneModel: (model: string) => readonly [status: number, message: string, code: string];
}

/**
 * Without `as const` the array would widen to a list of strings and numbers and no longer fit the
 * tuple that goneModel returns.
 */
const noSuchModel = (model: string) =>
  [404, `The model \`${model}\` does not exist or you do not have access to it.`, "model_not_found"] as const;

/**
 * The Record makes the type check fail until a new vendor has its words, while RULES may leave a
 * vendor out.
 */
const WORDS: Record<VendorId, Words> = {
  anthropic: {
    // The third part of the tuple becomes the error's type here. Each form decides for itself
    // where that part goes, or drops it.
    form: (_status, message, type) => ({ type: "error", error: { type, message }, request_id: "req_1" }),
    wrongKey: [401, "invalid x-api-key", "authentication_error"],
    goneModel: (model) => [404, `model: ${model}`, "not_found_error"],
  },
  openai: {
    form: inError,
    wrongKey: [401, "Incorrect API key provided.", "invalid_api_key"],
    goneModel: noSuchModel,
  },
  google: {
    // The third part goes into the details as the reason, while the status word follows from the
    // number. A wrong key thus has 400, INVALID_ARGUMENT and the reason API_KEY_INVALID.
    form: (code, message, reason) => ({
      error: {
        code,
        message,
        status: code === 404 ? "NOT_FOUND" : "INVALID_ARGUMENT",
        details: [{ "@type": "type.googleapis.com/google.rpc.ErrorInfo", reason }],
      },
    }),
    wrongKey: [400, "API key not valid. Please pass a valid API key.", "API_KEY_INVALID"],
    goneModel: (model) => [
      404,
      `This model models/${model} is no longer available to new users. Please update your code to use a newer model.`,
      "NOT_FOUND",
    ],
  },
  deepseek: {
    form: inError,
    wrongKey: [401, "Authentication Fails, Your api key is invalid", "invalid_request_error"],
    goneModel: () => [400, "Model Not Exist", "invalid_request_error"],
  },
  openrouter: {
    // The code in this body is the HTTP status as a number. The third part of the tuple is
    // dropped.
    form: (code, message) => ({ error: { message, code } }),
    wrongKey: [401, "User not found.", ""],
    goneModel: (model) => [404, `No endpoints found for ${model}.`, ""],
  },
  mistral: {
    form: (_status, message, type) => ({ object: "error", message, type, param: null, code: null }),
    wrongKey: [401, "Unauthorized", "unauthorized"],
    goneModel: (model) => [400, `Invalid model: ${model}`, "invalid_model"],
  },
  xai: {
    // Here `error` is the message itself and not an object, so a reader that expects
    // `error.message` finds nothing.
    form: (_status, error, code) => ({ code, error }),
    wrongKey: [401, "Incorrect API key provided.", "Unauthenticated"],
    goneModel: (model) => [
      404,
      `The model ${model} does not exist or your team does not have access to it.`,
      "Some requested entity was not found",
    ],
  },
  groq: {
    form: inError,
    wrongKey: [401, "Invalid API Key", "invalid_api_key"],
    goneModel: (model) => [
      400,
      `The model \`${model}\` has been decommissioned and is no longer supported.`,
      "model_decommissioned",
    ],
  },
  perplexity: {
    // The status is repeated in the body as the code, and the third part serves as the type.
    form: (code, message, type) => ({ error: { message, type, code } }),
    wrongKey: [401, "Invalid API key provided.", "invalid_api_key"],
    goneModel: (model) => [404, `Invalid model '${model}'.`, "model_not_found"],
  },
  together: {
    form: inError,
    wrongKey: [401, "Invalid API key provided.", "invalid_api_key"],
    goneModel: (model) => [400, `Unable to access non-serverless model ${model}.`, "model_not_available"],
  },
  fireworks: {
    form: inError,
    wrongKey: [401, "The API key you provided is invalid.", "UNAUTHORIZED"],
    goneModel: () => [404, "Model not found, inaccessible, and/or not deployed", "NOT_FOUND"],
  },
  cerebras: { form: bare, wrongKey: [401, "Wrong API Key", "wrong_api_key"], goneModel: noSuchModel },
  cohere: {
    form: (_status, message) => ({ id: "1", message }),
    wrongKey: [401, "invalid api token", ""],
    goneModel: (model) => [404, `model '${model}' was removed. Choose one of the available models.`, ""],
  },
  azure: {
    form: (_status, message, code) => ({ error: { code, message } }),
    wrongKey: [401, "Access denied due to invalid subscription key or wrong API endpoint.", "401"],
    // Its users name their deployments themselves, so the stand-in has them all.
    goneModel: () => [404, "The API deployment for this resource does not exist.", "DeploymentNotFound"],
  },
  ollama: {
    form: (_status, error) => ({ error }),
    wrongKey: [401, "unauthorized", ""],
    goneModel: (model) => [404, `model '${model}' not found`, ""],
  },
};

/**
 * One status goes both to the HTTP response and into the form, so the two cannot differ. For groq,
 * [401, "Invalid API Key", "invalid_api_key"] gives status 401 and a body whose error has that
 * message and code.
 */
const refuse = (vendor: VendorId, [status, message, code]: Words["wrongKey"]): Refusal => ({
  status,
  body: WORDS[vendor].form(status, message, code),
});

/**
 * The server calls this before it parses the body, so findRefusal can leave the key out of
 * account.
 */
export const refuseKey = (vendor: VendorId): Refusal => refuse(vendor, WORDS[vendor].wrongKey);

/**
 * The server fills this from the parsed request. The address is there for Azure, whose rules
 * depend on the path and the api-version.
 */
export interface AskedQuestion {
  readonly vendor: VendorId;
  readonly protocol: VendorProtocol;
  /** As the request names it. */
  readonly model: string;
  /**
   * As it was sent, so any field may be missing or of another type. The rules read it through
   * list, has and asRecord, and count on asRecord to give an object even for a missing value.
   */
  readonly body: Json;
  /**
   * The media type is the one the request claims. Only ANTHROPIC compares it with the bytes.
   */
  readonly files: readonly ReceivedFile[];
  readonly url: URL;
  /** Only the tokens are to be counted. */
  readonly isCount: boolean;
}

/** Why the vendor refuses the question, and the code of that. A status other than 400 stands in front. */
type Fault = readonly [message: string, code: string, status?: number];
/**
 * The rules are generators, and findRefusal takes the first fault and stops there. The order of
 * the yields therefore decides which refusal a question with several faults gets.
 */
type Rules = (asked: AskedQuestion) => Iterable<Fault>;

/**
 * Anything but an array counts as empty, so a missing field and a content that is a plain string
 * both pass through the loops without a fault.
 */
const list = (value: unknown): Json[] => (Array.isArray(value) ? value.map(asRecord) : []);
/**
 * Null counts as left out, but 0, false and an empty array count as given. A temperature of 0 is
 * thus refused where the field is unsupported.
 */
const has = (body: Json, field: string) => body[field] !== undefined && body[field] !== null;

/** Each tool's call is answered at once, and no answer stands without its call. */
function* checkCalls(messages: readonly Json[]): Iterable<Fault> {
  // The ids of the latest calls that have no answer yet.
  let open = new Set<unknown>();
  // The empty message at the end has no role, so it closes the conversation: calls left open by
  // the last real message are found in its round.
  for (const { role, tool_calls, tool_call_id } of [...messages, {}] as Json[]) {
    // `delete` is false for an id that is not open, which catches both an answer without a call
    // and a second answer to the same call.
    if (role === "tool" && !open.delete(tool_call_id))
      yield [
        "Invalid parameter: messages with role 'tool' must be a response to a preceding message with 'tool_calls'.",
        "invalid_value",
      ];
    if (role === "tool") continue;
    // A message that is no tool answer ends the time for answers. After calls a and b, an answer
    // to a leaves b open, and a user message then brings this fault.
    if (open.size > 0)
      yield [
        "An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'.",
        "invalid_value",
      ];
    open = new Set(list(tool_calls).map(({ id }) => id));
  }
}

/**
 * The checks run from the general to the particular: first those for every model, then those from
 * gpt-5 on, and last those from gpt-6 on in chat completions. AZURE runs them too, sometimes with
 * another model name.
 */
const OPENAI: Rules = function* ({ protocol, model, body }) {
  const isResponses = protocol === "responses";
  const unsupported = (field: string, more = "") =>
    [
      `Unsupported parameter: '${field}' is not supported with this model.${more}`,
      "unsupported_parameter",
    ] as const;
  if (!isResponses) yield* checkCalls(list(body.messages));
  const ids = list(body.messages).flatMap(({ tool_calls }) => list(tool_calls).map(({ id }) => String(id)));
  // An id of 40 characters passes, one of 41 does not.
  const long = ids.find((id) => id.length > 40);
  if (long)
    yield [
      `Invalid 'messages[1].tool_calls[0].id': string too long. Expected a string with maximum length 40, but got a string with length ${long.length} instead.`,
      "string_above_max_length",
    ];
  for (const tool of list(body.tools)) {
    // The Responses API has name and parameters on the tool itself, chat completions one level
    // down under `function`.
    const { name, parameters } = isResponses ? tool : asRecord(tool.function);
    if (String(name).length > 64)
      yield [
        "Invalid 'tools[0].name': string too long. Expected a maximum length of 64.",
        "string_above_max_length",
      ];
    // A tool may leave its parameters out, but a schema that is given needs `properties`, for
    // which an empty object is enough.
    if (parameters && !asRecord(parameters).properties)
      yield [
        `Invalid schema for function '${name}': In context=(), object schema missing properties.`,
        "invalid_function_parameters",
      ];
  }
  if (!isResponses && has(body, "stream_options") && body.stream !== true)
    yield ["The 'stream_options' parameter is only allowed when 'stream' is enabled.", "invalid_value"];
  // Older models such as gpt-4o leave here and may have a temperature. A fine-tuned name with
  // `ft:` in front is held to the same rules as its base.
  if (!/^(?:ft:)?gpt-[5-9]/.test(model)) return;
  for (const field of ["temperature", "top_p", "stop"]) if (has(body, field)) yield unsupported(field);
  if (has(body, "max_tokens")) yield unsupported("max_tokens", " Use 'max_completion_tokens' instead.");
  if (isResponses && has(body, "response_format"))
    yield [
      "Unsupported parameter: 'response_format'. In the Responses API, this parameter has moved to 'text.format'.",
      "unsupported_parameter",
    ];
  // What follows concerns chat completions from gpt-6 on. A gpt-5.4 question with tools ends here
  // without a fault.
  if (isResponses || !/^(?:ft:)?gpt-[6-9]/.test(model)) return;
  const effort = body.reasoning_effort;
  // This matches gpt-6.1-sol but not gpt-6-luna, which may still turn its reasoning off.
  if (effort === "none" && /astra|^gpt-6\.[1-9]/.test(model))
    yield [
      "Unsupported value: 'reasoning_effort' does not support 'none' with this model.",
      "unsupported_value",
    ];
  // An effort that is left out counts as reasoning. So gpt-6-luna can have tools here with "none"
  // alone, and gpt-6.1-sol not at all, as the check above already refuses "none".
  if (list(body.tools).length > 0 && effort !== "none")
    yield [
      `Function tools with reasoning_effort are not supported for ${model} in /v1/chat/completions. Please use /v1/responses instead.`,
      "unsupported_parameter",
    ];
};

/**
 * Walks depth first through everything nested in the schema. It also yields objects that are no
 * schemas, such as the map under `properties`, so the callers must tell a keyword from a property
 * of the same name. Arrays are walked but not yielded.
 */
function* listSchemas(schema: unknown): Iterable<Json> {
  if (typeof schema !== "object" || schema === null) return;
  if (!Array.isArray(schema)) yield asRecord(schema);
  for (const part of Object.values(schema)) yield* listSchemas(part);
}

const ANTHROPIC: Rules = function* ({ model, body, files }) {
  const invalid = (message: string) => [message, "invalid_request_error"] as const;
  for (const { mediaType, base64 } of files) {
    // 24 characters of base64 are six whole groups and give 18 bytes, so a large picture is not
    // decoded in full.
    const type = readPictureType(Buffer.from(base64.slice(0, 24), "base64"));
    // A picture whose type cannot be read from its bytes passes.
    if (type && type !== mediaType)
      yield invalid(
        `messages.0.content.0.image.source.base64.data: The image was specified using the ${mediaType} media type, but the image appears to be a ${type} image`,
      );
  }
  // Without an output format the schema is undefined, and the walk yields nothing.
  for (const schema of listSchemas(asRecord(asRecord(body.output_config).format).schema)) {
    // Leaving `additionalProperties` out is refused as well; it must be false in every nested
    // object too.
    if (schema.type === "object" && schema.additionalProperties !== false)
      yield invalid("output_config.format.schema: For 'object' type, 'additionalProperties' must be false");
    // The test for an array or a string spares a property that happens to be called "default":
    // under `properties` its value is a schema, thus an object.
    for (const word of ["oneOf", "default", "propertyOrdering"])
      if (Array.isArray(schema[word]) || typeof schema[word] === "string")
        yield invalid(`output_config.format.schema: '${word}' is not supported`);
    // Only a number is the keyword; a property named "minimum" holds an object.
    if (typeof schema.minimum === "number")
      yield invalid("output_config.format.schema: For 'integer' type, property 'minimum' is not supported");
  }
  if (has(body, "response_format")) yield invalid("response_format: Extra inputs are not permitted");
  const messages = list(body.messages);
  // A request that only counts tokens needs no limit. It never gets here, since findRefusal
  // returns before the rules.
  if (typeof body.max_tokens !== "number") yield invalid("max_tokens: Field required");
  // Places 0, 2, 4 belong to the user and 1, 3, 5 to the assistant. Two user messages in a row are
  // refused, so tool results have to share one message with any text that follows.
  if (messages.some(({ role }, at) => role !== (at % 2 === 0 ? "user" : "assistant")))
    yield invalid('messages: roles must alternate between "user" and "assistant"');
  // Content that is a plain string has no blocks and gives no ids.
  const idsOf = (message: Json, type: string, field: string) =>
    list(message.content).flatMap((block) => (block.type === type ? String(block[field]) : []));
  // Each round compares a message with the one before it. The empty message at the end gives the
  // last real one a successor: if message 2 of three calls a tool, the round with `at` 3 finds no
  // result and names messages.2.
  for (const [at, message] of [...messages, {}].entries()) {
    // In the first round there is no message before, so nothing counts as called and any result
    // there is unexpected.
    const called = idsOf(messages[at - 1] ?? {}, "tool_use", "id");
    const answered = idsOf(message, "tool_result", "tool_use_id");
    if (called.some((id) => !answered.includes(id)))
      yield invalid(
        `messages.${at - 1}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after.`,
      );
    if (answered.some((id) => !called.includes(id)))
      yield invalid(`messages.${at}: unexpected \`tool_use_id\` found in \`tool_result\` blocks.`);
    // An id that another vendor made may have other characters: "call.1" fails on its dot,
    // "call_1" passes.
    if (called.some((id) => !/^[\w-]+$/.test(id)))
      yield invalid(`messages.${at - 1}: tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'`);
  }
  // claude-sonnet-5-5 goes on to the rules below, while claude-opus-4-1 stops here and may still
  // have a temperature or a prefill.
  if (!/^claude-(?:\w+-)?(?:[5-9]|\d\d)\b/.test(model)) return;
  for (const field of ["temperature", "top_p", "top_k"])
    if (has(body, field)) yield invalid(`\`${field}\` is deprecated for this model.`);
  const { type } = asRecord(body.thinking);
  if (type === "enabled" || type === "disabled")
    yield invalid(
      `"thinking.type.${type}" is not supported for this model. Use "thinking.type.adaptive" and "output_config.effort" to control thinking behavior.`,
    );
  // "auto" and "none" pass, and so does a question without a tool choice.
  if (["any", "tool"].includes(String(asRecord(body.tool_choice).type)))
    yield invalid("tool_choice: this model does not support a tool choice that forces tool use.");
  if (messages.at(-1)?.role === "assistant")
    yield invalid(
      "This model does not support assistant message prefill. The conversation must end with a user message.",
    );
  // Gathers the system text and every message's text into one flat list. Blocks of other types add
  // nothing, so a message with tool results alone is not taken for a blank one.
  const texts = [body.system, ...messages.map(({ content }) => content)].flatMap((content) =>
    Array.isArray(content)
      ? list(content).flatMap((block) => (block.type === "text" ? block.text : []))
      : (content ?? []),
  );
  if (texts.some((text) => String(text).trim() === ""))
    yield invalid("messages: text content blocks must contain non-whitespace text");
};

const GOOGLE: Rules = function* ({ body, files }) {
  for (const { mediaType } of files)
    if (mediaType === "image/gif") yield [`Unsupported MIME type: ${mediaType}`, "INVALID_ARGUMENT"];
  for (const { parts } of list(body.contents)) {
    // Only the first call in each content needs a signature. With calls A and B side by side, a
    // signature on A is enough, but one on B alone is refused.
    const [call] = list(parts).filter(({ functionCall }) => functionCall);
    if (call && !call.thoughtSignature)
      yield ["Function call is missing a thought_signature in functionCall parts.", "INVALID_ARGUMENT"];
  }
};

const XAI: Rules = function* ({ files }) {
  for (const { mediaType } of files)
    if (/^image\/(?:gif|webp)$/.test(mediaType))
      yield [
        `Unsupported image format: ${mediaType}. Use image/jpeg or image/png.`,
        "Client specified an invalid argument",
      ];
};

/**
 * A field that is not in this list is refused, so a new one must be added here before the
 * application may send it. The anchors matter: without them the short name `n` would let through
 * any field with that letter.
 */
const MISTRAL_FIELDS =
  /^(?:model|messages|temperature|top_p|max_tokens|stream|stop|random_seed|metadata|response_format|tools|tool_choice|presence_penalty|frequency_penalty|n|prediction|parallel_tool_calls|prompt_mode|reasoning_effort|safe_prompt)$/;

const MISTRAL: Rules = function* ({ body }) {
  const messages = list(body.messages);
  const unknown = Object.keys(body).find((field) => !MISTRAL_FIELDS.test(field));
  // The 422 in third place replaces the usual 400.
  if (unknown) yield [`Extra inputs are not permitted: ${unknown}`, "invalid_request_error", 422];
  for (const [at, { role, tool_calls }] of messages.entries()) {
    if (role === "user" && messages[at - 1]?.role === "tool")
      yield ["Unexpected role 'user' after role 'tool'", "invalid_request_message_order"];
    // Exactly nine letters or digits: "a1b2c3d4e" passes, while "call_1" is too short and has an
    // underscore.
    const wrong = list(tool_calls).find(({ id }) => !/^[a-zA-Z0-9]{9}$/.test(String(id)));
    if (wrong)
      yield [
        `Tool call id was ${wrong.id} but must be a-z, A-Z, 0-9, with a length of 9.`,
        "invalid_function_call",
      ];
  }
  if (messages.at(-1)?.role === "assistant")
    yield ["Expected last role User or Tool but got assistant", "invalid_request_message_order"];
};

/**
 * Cohere's own names count: `stop_sequences` and `p` are known, `stop` and `top_p` are not.
 */
const COHERE_FIELDS =
  /^(?:model|messages|stream|tools|strict_tools|tool_choice|documents|citation_options|response_format|safety_mode|max_tokens|stop_sequences|temperature|seed|frequency_penalty|presence_penalty|k|p|logprobs|thinking|priority)$/;

const COHERE: Rules = function* ({ body }) {
  const unknown = Object.keys(body).find((field) => !COHERE_FIELDS.test(field));
  if (unknown) yield [`unknown field: parameter '${unknown}' is not a valid field`, "", 422];
  // An empty list of tools also counts as given here, so the field has to be left out altogether.
  if (has(body, "response_format") && has(body, "tools"))
    yield ["invalid request: response_format is not supported with tools", ""];
  if (has(asRecord(body.response_format), "schema")) yield ["unknown field: parameter 'schema'", "", 422];
  // The case matters: "required" in small letters is refused.
  if (has(body, "tool_choice") && !["REQUIRED", "NONE"].includes(String(body.tool_choice)))
    yield [`invalid tool_choice: must be one of "REQUIRED", "NONE"`, "", 422];
};

/** The last one came in April 2025. */
const AZURE_VERSIONS = [
  ...["2024-02-01", "2024-06-01", "2024-08-01-preview", "2024-09-01-preview", "2024-10-01-preview"],
  ...["2024-10-21", "2024-12-01-preview", "2025-01-01-preview", "2025-02-01-preview"],
  ...["2025-03-01-preview", "2025-04-01-preview"],
];

/** A deployment whose name does not tell its model. */
export const NEWEST_AT_AZURE = "geese-prod";

/**
 * Azure has two kinds of address. Under /openai/deployments/ the path names the deployment and the
 * query must have a known api-version; elsewhere the body must name the model.
 */
const AZURE: Rules = function* (asked) {
  const { body, url } = asked;
  const version = url.searchParams.get("api-version");
  const isDated = url.pathname.startsWith("/openai/deployments/");
  // A missing version is refused in the same way as an unknown one.
  if (isDated && !AZURE_VERSIONS.includes(version ?? "")) yield ["Resource not found", "404", 404];
  // The versions begin with year, month and day, so they compare as text. "2024-08-01-preview"
  // sorts before "2024-09" and is refused, while "2024-09-01-preview" sorts after it and may have
  // the field.
  if (isDated && String(version) < "2024-09" && has(body, "stream_options"))
    yield ["Unrecognized request argument supplied: stream_options", "BadRequest"];
  if (!isDated && !has(body, "model")) yield ["Missing required parameter: 'model'.", "BadRequest"];
  // It has OpenAI's models, and most users name a deployment after its model.
  yield* OPENAI({ ...asked, model: asked.model === NEWEST_AT_AZURE ? "gpt-6.1-sol" : asked.model });
};

/**
 * `messages` is not among these fields, so a body in the form of chat completions is refused; the
 * conversation belongs in `input`.
 */
const PERPLEXITY_FIELDS =
  /^(?:background|input|instructions|language_preference|max_output_tokens|max_steps|max_tool_calls|models?|preset|previous_response_id|profile|reasoning|response_format|skills|store|stream|temperature|tools|top_p)$/;

const PERPLEXITY: Rules = function* ({ body }) {
  const unknown = Object.keys(body).find((field) => !PERPLEXITY_FIELDS.test(field));
  if (unknown) yield [`unknown field "${unknown}"`, "invalid_request"];
  // An `input` that is a plain string has no entries to check and passes.
  if (list(body.input).some(({ type }) => !type)) yield ["input: type: Field required", "invalid_request"];
};

/**
 * Any other role is refused, "developer" among them, and so is a message without one.
 */
const ROLES = ["system", "user", "assistant", "tool"];

const DEEPSEEK: Rules = function* ({ body }) {
  for (const [at, { role }] of list(body.messages).entries())
    if (!ROLES.includes(String(role)))
      yield [
        `Failed to deserialize the JSON body into the target type: messages[${at}].role: unknown variant \`${role}\`, expected one of \`system\`, \`user\`, \`assistant\`, \`tool\``,
        "invalid_request_error",
      ];
  // Only a schema is refused; "json_object" passes.
  if (asRecord(body.response_format).type === "json_schema")
    yield ["This response_format type is unavailable now", "invalid_request_error"];
  const messages = list(body.messages);
  // Thinking counts as on unless the request turns it off, so a question that says nothing of it
  // must still bring back the thoughts.
  const isThinking = asRecord(body.thinking).type !== "disabled";
  // An empty string is enough, as the field must be there but need not say anything.
  const isWhole = ({ role, reasoning_content: thoughts }: Json) =>
    role !== "assistant" || typeof thoughts === "string";
  if (isThinking && !messages.every(isWhole))
    yield [
      "The `reasoning_content` in the thinking mode must be passed back to the API.",
      "invalid_request_error",
    ];
};

const GROQ: Rules = function* ({ body }) {
  // This covers both json_object and json_schema. Unlike at Cohere and Cerebras, an empty list of
  // tools does no harm.
  if (/^json/.test(String(asRecord(body.response_format).type)) && list(body.tools).length > 0)
    yield ["json mode cannot be combined with tool/function calling", "invalid_request_error"];
  if (has(body, "stream_options"))
    yield ["property 'stream_options' is unsupported", "invalid_request_error"];
  // `in` finds a field even when its value is null. An assistant message sent back with `refusal:
  // null` is therefore refused.
  for (const [at, message] of list(body.messages).entries())
    for (const field of ["refusal", "annotations", "audio"])
      if (field in message)
        yield [`'messages.${at}' : property '${field}' is unsupported`, "invalid_request_error"];
};

const FIREWORKS: Rules = function* ({ body }) {
  // Exactly 4,096 passes without streaming. A missing limit becomes NaN, which is greater than
  // nothing, so it passes too.
  if (Number(body.max_tokens) > 4_096 && body.stream !== true)
    yield ["Requests with max_tokens > 4096 must have stream=true", "invalid_request_error"];
};

const CEREBRAS: Rules = function* ({ body }) {
  if (has(body, "response_format") && has(body, "tools"))
    yield ['"tools" is incompatible with "response_format"', "wrong_request_format"];
};

/**
 * A vendor that is left out, such as openrouter, together or ollama, has no rules for the body,
 * and refuses only a wrong key or a missing model.
 */
const RULES: Partial<Record<VendorId, Rules>> = {
  cerebras: CEREBRAS,
  fireworks: FIREWORKS,
  groq: GROQ,
  openai: OPENAI,
  deepseek: DEEPSEEK,
  anthropic: ANTHROPIC,
  google: GOOGLE,
  xai: XAI,
  mistral: MISTRAL,
  perplexity: PERPLEXITY,
  cohere: COHERE,
  azure: AZURE,
};

/** Whether the vendor has the model. Those of Ollama are the installed ones. */
function isLive(
  { vendor, model }: AskedQuestion,
  live: LiveModels,
  installed: readonly { name: string }[],
): boolean {
  // This must come before the lookup in the live lists, as a deployment's name need not be that of
  // any model.
  if (vendor === "azure") return true;
  if (vendor === "ollama") return installed.some(({ name }) => name === model);
  // An Anthropic model also answers to its name without the date: a listed
  // "claude-sample-20250101" is found as "claude-sample" too.
  return live[vendor].some(
    (name) => name === model || (vendor === "anthropic" && name.replace(/-\d{8}$/, "") === model),
  );
}

/** The vendor's refusal of a question that its real one would not answer. */
export function findRefusal(
  asked: AskedQuestion,
  live: LiveModels,
  installed: readonly { name: string }[],
): Refusal | undefined {
  const { vendor, model, isCount } = asked;
  // The model is checked first, so a retired one is reported whatever else is wrong, and for a
  // token count as well.
  if (!isLive(asked, live, installed)) return refuse(vendor, WORDS[vendor].goneModel(model));
  if (isCount) return undefined;
  // The loop returns in its first round and so takes only the first fault. It is skipped when the
  // vendor has no rules or they find nothing.
  for (const [message, code, status = 400] of RULES[vendor]?.(asked) ?? [])
    return refuse(vendor, [status, message, code]);
  return undefined;
}
