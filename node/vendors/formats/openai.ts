/** OpenAI's chat completions, which most vendors speak. */
import { asRecord, asText } from "#common/normalise.ts";
import type { VendorId } from "#common/vendors.ts";
import { refuses, settingsFor } from "../capabilities.ts";
import type { ModelRef } from "../catalogue.ts";
import { isPdf, type MediaFile } from "../messages.ts";
import { createCallId, fitCallId, takesCallId } from "./callIds.ts";
import {
  type AnswerForm,
  type Asked,
  at,
  dataUrlOf,
  type Format,
  type Json,
  listSaid,
  ofKind,
  type ReadPiece,
  readFailure,
  readRefusal,
  readStop,
  readText,
  records,
  type ToolCall,
  type ToolChoice,
  type Turn,
  textIn,
} from "./format.ts";
import { NO_SIGNATURE } from "./google.ts";

/** OpenAI tells a file's kind by the ending of its name, and many programs send a PDF without a name. */
export const pdfNameOf = ({ name }: MediaFile): string => (/\.pdf$/i.test(name) ? name : `${name}.pdf`);

const writeFile = (file: MediaFile): Json =>
  isPdf(file)
    ? { type: "file", file: { filename: pdfNameOf(file), file_data: dataUrlOf(file) } }
    : { type: "image_url", image_url: { url: dataUrlOf(file) } };

const writeCall = ({ id, name, input }: ToolCall) => ({
  id,
  type: "function",
  function: { name, arguments: input },
});

export function writeTurn({ role, parts }: Turn): Json[] {
  const text = textIn(parts);
  const calls = ofKind(parts, "call").map(writeCall);
  if (role === "assistant")
    return [{ role, content: text || null, ...(calls.length > 0 && { tool_calls: calls }) }];
  const said = listSaid(parts);
  const results = ofKind(parts, "result").map((result) => ({
    role: "tool",
    tool_call_id: result.callId,
    content: result.text,
  }));
  const content = said.some(({ kind }) => kind === "file")
    ? said.map((part) => (part.kind === "file" ? writeFile(part.file) : { type: "text", text: part.text }))
    : text;
  return [...results, ...(content.length > 0 || results.length === 0 ? [{ role, content }] : [])];
}

/** They take whatever OpenAI adds to its form. */
export const KNOW_ALL: readonly VendorId[] = ["openai", "azure", "openrouter"];
/** What an answer holds besides its words and calls. */
const OF_ANSWERS = ["refusal", "annotations", "audio", "parsed"];

const isStrange = ([name, value]: readonly [string, unknown]) =>
  OF_ANSWERS.includes(name) || (value === null && name !== "content");

/**
 * What a model that thinks wants back: DeepSeek's with each answer, others with their calls. These stand for the thoughts of
 * another one, and for those that were not kept.
 */
function writeThoughts({ vendor, modelId }: ModelRef, { reasoning_content, reasoning_details }: Json): Json {
  if (vendor === "deepseek" && typeof reasoning_content !== "string") return { reasoning_content: "" };
  if (vendor !== "openrouter" || !modelId.startsWith("google/gemini") || reasoning_details) return {};
  const detail = { type: "reasoning.encrypted", data: NO_SIGNATURE, format: "google-gemini-v1", index: 0 };
  return { reasoning_details: [detail] };
}

function fitMessage(model: ModelRef, message: Json): Json {
  const { vendor } = model;
  const { role, tool_call_id } = message;
  const calls = records(message.tool_calls);
  const isTaken = ({ id }: Json) => takesCallId(vendor, asText(id));
  const isAnswer = role === "assistant" && (vendor === "deepseek" || calls.length > 0);
  const changes: Json = {
    ...(role === "developer" && !KNOW_ALL.includes(vendor) && { role: "system" }),
    ...(role === "tool" &&
      !isTaken({ id: tool_call_id }) && { tool_call_id: fitCallId(vendor, asText(tool_call_id)) }),
    ...(!calls.every(isTaken) && {
      tool_calls: calls.map((call) => ({ ...call, id: fitCallId(vendor, asText(call.id)) })),
    }),
    ...(isAnswer && writeThoughts(model, message)),
  };
  const isWhole = KNOW_ALL.includes(vendor) || !Object.entries(message).some(isStrange);
  if (isWhole) return Object.keys(changes).length > 0 ? { ...message, ...changes } : message;
  return { ...Object.fromEntries(Object.entries(message).filter((field) => !isStrange(field))), ...changes };
}

/** A conversation as the model takes it: another vendor's may have answered so far. What fits stays the same object. */
export function fitMessages(model: ModelRef, messages: readonly Json[]): Json[] {
  return messages.flatMap((message, index) => {
    const fitted = fitMessage(model, message);
    // Mistral refuses a user who speaks right after a tool.
    const isRefused =
      model.vendor === "mistral" && message.role === "user" && messages[index - 1]?.role === "tool";
    return isRefused ? [{ role: "assistant", content: "I have read it." }, fitted] : [fitted];
  });
}

export const takesMessages = (model: ModelRef, messages: readonly Json[]): boolean =>
  fitMessages(model, messages).every((message, index) => message === messages[index]);

export function writeMessages({ question: { system, turns }, model }: Asked): Json[] {
  return fitMessages(model, [
    ...(system ? [{ role: "system", content: system }] : []),
    ...turns.flatMap(writeTurn),
  ]);
}

/** OpenAI refuses a tool without arguments whose schema does not say so. */
export const writeToolSchema = (schema: Json): Json => ({ type: "object", properties: {}, ...schema });

export const writeTools = ({ question: { tools } }: Asked): Json[] =>
  tools.map(({ name, description, schema }) => ({
    type: "function",
    function: { name, description, parameters: writeToolSchema(schema) },
  }));

const writeAnswerForm = ({ name, schema, isStrict = false }: AnswerForm) =>
  schema ? { type: "json_schema", json_schema: { name, schema, strict: isStrict } } : { type: "json_object" };

const writeToolChoice = (choice: ToolChoice) =>
  typeof choice === "string" ? choice : { type: "function", function: choice };

/**
 * Without a limit, Fireworks ends an answer after some 2,000 tokens, thoughts included. One that is too high for the model it
 * lowers, but it takes none above this for an answer that comes whole.
 */
const MOST_WHOLE = 4_096;
const MOST_STREAMED = 64_000;

export function fitLimit({ model, isStream }: Pick<Asked, "model" | "isStream">, limit?: number) {
  if (model.vendor !== "fireworks") return limit;
  return isStream ? (limit ?? MOST_STREAMED) : Math.min(limit ?? MOST_WHOLE, MOST_WHOLE);
}

function writeSettings(asked: Asked): Json {
  const { question, model } = asked;
  const { temperature, topP, effort, limit } = settingsFor(model, question);
  const name = model.vendor === "openai" || model.vendor === "azure" ? "max_completion_tokens" : "max_tokens";
  return {
    temperature,
    top_p: topP,
    [name]: fitLimit(asked, limit),
    ...(effort && (model.vendor === "openrouter" ? { reasoning: { effort } } : { reasoning_effort: effort })),
  };
}

/** The router's other models keep the beginning of a conversation by themselves. */
const cachesOnRequest = ({ vendor, modelId }: ModelRef) =>
  vendor === "openrouter" && modelId.startsWith("anthropic/");

/** Some vendors give a list of chunks, with the thoughts among them, where others give a text. */
const readContent = (content: unknown): string =>
  typeof content === "string"
    ? content
    : records(content)
        .filter(({ type }) => type === undefined || type === "text")
        .map(({ text }) => asText(text))
        .join("");

/** Also for Cohere, which streams its calls in the same parts. */
export function readCalls(calls: unknown, usualIndex?: unknown): ReadPiece[] {
  return records(calls).flatMap((call, place): ReadPiece[] => {
    const index = [call.index, usualIndex].find((given) => typeof given === "number") as number | undefined;
    const { name, arguments: input } = asRecord(call.function);
    const of = { index: index ?? place };
    return [
      ...(name
        ? [
            {
              kind: "call",
              ...of,
              id: asText(call.id) || createCallId(),
              name: asText(name),
            } as const,
          ]
        : []),
      ...(input ? [{ kind: "input", ...of, text: asText(input) } as const] : []),
    ];
  });
}

export const openai: Format = {
  headers: (credential) => ({ authorization: `Bearer ${credential}` }),

  writeQuestion(asked) {
    const { question, model, name, isStream, asksForCounts } = asked;
    const { toolChoice, stop, answerForm } = question;
    const tools = [
      ...writeTools(asked),
      // Of the vendors in this form only the router searches in it.
      ...(question.webSearch && model.vendor === "openrouter" ? [{ type: "openrouter:web_search" }] : []),
    ];
    return {
      model: name,
      messages: writeMessages(asked),
      ...(tools.length > 0 && { tools }),
      ...(toolChoice && { tool_choice: writeToolChoice(toolChoice) }),
      ...(question.callsOneTool && tools.length > 0 && { parallel_tool_calls: false }),
      ...(stop.length > 0 && !refuses(model, "stop") && { stop }),
      ...(answerForm && { response_format: writeAnswerForm(answerForm) }),
      ...writeSettings(asked),
      ...(question.isGrowing && cachesOnRequest(model) && { cache_control: { type: "ephemeral" } }),
      ...(isStream && { stream: true }),
      ...(isStream && asksForCounts && { stream_options: { include_usage: true } }),
    };
  },

  readPieces(part) {
    const choice = at(part, "choices", 0);
    const { content, refusal, tool_calls } = asRecord(at(choice, "delta") ?? at(choice, "message"));
    return [
      ...readText(readContent(content)),
      ...readRefusal(refusal),
      ...readCalls(tool_calls),
      // A router puts the failure of the vendor behind it into the choice.
      ...(at(choice, "error") ? [readFailure(choice)] : readStop(at(choice, "finish_reason"))),
    ];
  },

  /** Groq has a place of its own for the counts of a stream. */
  readCounts: ({ model, service_tier, usage, x_groq }) => ({
    ...{ model, service_tier },
    usage: usage ?? at(x_groq, "usage"),
  }),
};
