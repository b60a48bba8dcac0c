/** OpenAI's chat completions, which most vendors speak. */
import { createHash, randomUUID } from "node:crypto";
import { asRecord, asText } from "#common/normalise.ts";
import { refuses, settingsFor } from "../capabilities.ts";
import type { ModelRef } from "../catalogue.ts";
import { isPdf, type MediaFile } from "../messages.ts";
import {
  type AnswerForm,
  type Asked,
  at,
  dataUrlOf,
  type Format,
  filesIn,
  type Json,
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

const writeFile = (file: MediaFile): Json =>
  isPdf(file)
    ? { type: "file", file: { filename: file.name, file_data: dataUrlOf(file) } }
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
  const files = filesIn(parts).map(writeFile);
  const results = ofKind(parts, "result").map((result) => ({
    role: "tool",
    tool_call_id: result.callId,
    content: result.text,
  }));
  const content = files.length > 0 ? [...files, ...(text ? [{ type: "text", text }] : [])] : text;
  return [...results, ...(content.length > 0 || results.length === 0 ? [{ role, content }] : [])];
}

/** Mistral takes no other ids than such. */
const toShortId = (id: unknown) =>
  /^[a-zA-Z0-9]{9}$/.test(asText(id))
    ? id
    : createHash("sha256").update(asText(id)).digest("hex").slice(0, 9);

/** Mistral refuses a user who speaks right after a tool. */
const fitMistral = (messages: readonly Json[]): Json[] =>
  messages.flatMap((message, index): Json[] => {
    if (message.role === "tool") return [{ ...message, tool_call_id: toShortId(message.tool_call_id) }];
    const calls = records(message.tool_calls).map((call) => ({ ...call, id: toShortId(call.id) }));
    const isAfterTool = message.role === "user" && messages[index - 1]?.role === "tool";
    return [
      ...(isAfterTool ? [{ role: "assistant", content: "I have read it." }] : []),
      { ...message, ...(calls.length > 0 && { tool_calls: calls }) },
    ];
  });

/** Whether the vendor takes messages that were written for another one. */
export const takesMessages = ({ vendor }: Pick<ModelRef, "vendor">, messages: readonly Json[]): boolean =>
  vendor !== "mistral" ||
  !messages.some(({ role }) => role === "tool") ||
  JSON.stringify(fitMistral(messages)) === JSON.stringify(messages);

export function writeMessages({ question: { system, turns }, model }: Asked): Json[] {
  const messages = [...(system ? [{ role: "system", content: system }] : []), ...turns.flatMap(writeTurn)];
  return model.vendor === "mistral" ? fitMistral(messages) : messages;
}

export const writeTools = ({ question: { tools } }: Asked): Json[] =>
  tools.map(({ name, description, schema }) => ({
    type: "function",
    function: { name, description, parameters: schema },
  }));

const writeAnswerForm = ({ name, schema, isStrict = false }: AnswerForm) =>
  schema ? { type: "json_schema", json_schema: { name, schema, strict: isStrict } } : { type: "json_object" };

const writeToolChoice = (choice: ToolChoice) =>
  typeof choice === "string" ? choice : { type: "function", function: choice };

function writeSettings({ question, model }: Asked): Json {
  const { temperature, topP, effort, limit } = settingsFor(model, question);
  const name = model.vendor === "openai" || model.vendor === "azure" ? "max_completion_tokens" : "max_tokens";
  return {
    temperature,
    top_p: topP,
    [name]: limit,
    ...(effort && (model.vendor === "openrouter" ? { reasoning: { effort } } : { reasoning_effort: effort })),
  };
}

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
              id: asText(call.id) || `call_${randomUUID()}`,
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

  readCounts: ({ model, usage }) => ({ model, usage }),
};
