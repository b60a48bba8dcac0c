/**
 * Some editors send OpenAI's newer form to the address of its chat completions, and read the answer in that address's
 * own form. Their request is written anew as a chat completion.
 */
import { asRecord, asText } from "#common/normalise.ts";
import { refuse } from "../../../errors.ts";
import { type Json, records } from "./dialect.ts";

/** These exist in the newer form alone, and change nothing in the answer's words. */
const DROPPED = ["include", "truncation", "max_tool_calls", "background", "previous_response_id"];

export const isNewerForm = ({ input, messages }: Json): boolean =>
  input !== undefined && messages === undefined;

function writePart(part: Json): Json {
  if (part.type === "input_image")
    return {
      type: "image_url",
      image_url: { url: part.image_url, ...(part.detail !== undefined && { detail: part.detail }) },
    };
  return /^(?:input|output)_text$/.test(asText(part.type)) ? { type: "text", text: part.text } : part;
}

const writeContent = (content: unknown) =>
  Array.isArray(content) ? records(content).map(writePart) : content;

type Message = Json & { tool_calls?: Json[] };

function writeItem(item: Json): Message[] {
  const { type, role, call_id, name } = item;
  const call = (kind: "function" | "custom", input: Json) => [
    {
      role: "assistant",
      content: null,
      tool_calls: [{ id: call_id, type: kind, [kind]: { name, ...input } }],
    },
  ];
  if (type === "function_call") return call("function", { arguments: item.arguments });
  if (type === "custom_tool_call") return call("custom", { input: item.input });
  if (type === "function_call_output" || type === "custom_tool_call_output")
    return [{ role: "tool", tool_call_id: call_id, content: writeContent(item.output) }];
  // Only the newer form takes the model's own thoughts back.
  return type === "reasoning" ? [] : [{ role, content: writeContent(item.content) }];
}

/** The calls of one answer stand in one message, together with its text. */
function joinAnswers(messages: readonly Message[]): Message[] {
  const joined: Message[] = [];
  for (const message of messages) {
    const last = joined.at(-1);
    if (last?.role === "assistant" && message.role === "assistant" && message.tool_calls) {
      // Copied for each call, a long list would hold up everybody.
      last.tool_calls ??= [];
      last.tool_calls.push(...message.tool_calls);
    } else joined.push(message);
  }
  return joined;
}

/** What the newer form writes flat stands under the name of its type in a chat completion. */
function nest(given: unknown): unknown {
  const { type, ...rest } = asRecord(given);
  if ((type !== "function" && type !== "custom") || rest[type] !== undefined) return given;
  const { type: form, ...grammar } = asRecord(rest.format);
  const format = form === "grammar" && { format: { type: form, grammar: grammar.grammar ?? grammar } };
  return { type, [type]: { ...rest, ...format } };
}

export function writeChatBody(body: Json): Json {
  if (body.previous_response_id)
    throw refuse(400, "not_supported", "This address keeps no earlier answers. Send the whole conversation.");
  const { input, instructions, tools, tool_choice, max_output_tokens, reasoning, text, ...rest } = body;
  const items = typeof input === "string" ? [{ role: "user", content: input }] : records(input);
  const { format, verbosity } = asRecord(text);
  const { type, ...schema } = asRecord(format);
  const { effort } = asRecord(reasoning);
  return {
    ...Object.fromEntries(Object.entries(rest).filter(([name]) => !DROPPED.includes(name))),
    messages: [
      ...(instructions ? [{ role: "system", content: instructions }] : []),
      ...joinAnswers(items.flatMap(writeItem)),
    ],
    ...(Array.isArray(tools) && { tools: tools.map(nest) }),
    ...(tool_choice !== undefined && { tool_choice: nest(tool_choice) }),
    ...(max_output_tokens !== undefined && { max_completion_tokens: max_output_tokens }),
    ...(effort !== undefined && { reasoning_effort: effort }),
    ...(verbosity !== undefined && { verbosity }),
    ...(format !== undefined && {
      response_format: type === "json_schema" ? { type, json_schema: schema } : format,
    }),
  };
}
