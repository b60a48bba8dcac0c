/** OpenAI's chat completions, in which most programs ask. */
import { randomUUID } from "node:crypto";
import { asRecord, asText } from "#common/normalise.ts";
import type { TokenUsage } from "#node/vendors/catalogue.ts";
import { openai as format } from "#node/vendors/formats/openai.ts";
import { markLongNumbers } from "../longNumbers.ts";
import { listCustomTools, readCustomCall, readCustomTool, writeCustomCall } from "./customTools.ts";
import {
  collect,
  type Dialect,
  type Json,
  type MediaFile,
  numberOf,
  type Part,
  type Question,
  readDataUrl,
  readEffort,
  readText,
  records,
  refuseField,
  refuseFields,
  type StopReason,
  type ToolCall,
  type Turn,
} from "./dialect.ts";

/**
 * Both writers look up their `finish_reason` here, so a new `StopReason` needs an entry before
 * this compiles.
 */
const STOPS: Record<StopReason, string> = {
  complete: "stop",
  calls: "tool_calls",
  length: "length",
  filtered: "content_filter",
};

/** One that lies at the vendor is no other vendor's to read. */
function readFile({ filename, file_data }: Json): MediaFile {
  return { ...readDataUrl(file_data, "file"), name: asText(filename) || "file" };
}

/**
 * An empty text gives no part. A part of another type is refused and not dropped, so that a
 * program learns that it would not have been read.
 */
function readContent(content: unknown): Part[] {
  if (typeof content === "string") return content ? [{ kind: "text", text: content }] : [];
  return records(content).flatMap((part): Part[] => {
    if (part.type === "text") return part.text ? [{ kind: "text", text: asText(part.text) }] : [];
    if (part.type === "image_url") return [{ kind: "file", file: readDataUrl(asRecord(part.image_url).url) }];
    if (part.type === "file") return [{ kind: "file", file: readFile(asRecord(part.file)) }];
    throw refuseField(asText(part.type));
  });
}

/**
 * Goes through the messages in order, as a tool's message has just the id of its call. The name
 * comes from `names`, which the assistant's earlier message has filled; a result whose call did
 * not come before it gets an empty name. System messages are skipped, since `readQuestion` gathers
 * them from the same list.
 */
function readTurns(messages: readonly Json[]): Turn[] {
  const names = new Map<string, string>();
  return messages.flatMap((message): Turn[] => {
    const { role, content, tool_calls, tool_call_id } = message;
    if (role === "system" || role === "developer") return [];
    if (role === "tool") {
      const callId = asText(tool_call_id);
      const name = names.get(callId) ?? "";
      const files = readContent(content).flatMap((part) => (part.kind === "file" ? part.file : []));
      return [{ role: "user", parts: [{ kind: "result", callId, name, text: readText(content), files }] }];
    }
    const calls = records(tool_calls).map((call): Part => {
      const { name, arguments: input } = call.custom ? readCustomCall(call.custom) : asRecord(call.function);
      if (!name) throw refuseField(`a call of the type ${asText(call.type)}`);
      names.set(asText(call.id), asText(name));
      const args = markLongNumbers(asText(input));
      return { kind: "call", id: asText(call.id), name: asText(name), input: args };
    });
    // Any role but "assistant" that gets this far counts as the user's.
    return [
      { role: role === "assistant" ? "assistant" : "user", parts: [...readContent(content), ...calls] },
    ];
  });
}

/**
 * A forced `tool_choice` has the same shape as a tool, so `readToolChoice` uses this too.
 */
const nameOf = (tool: Json) => asText(asRecord(tool.function ?? tool.custom).name);

/** Some programs offer all their tools each time, and allow a few of them. */
const readAllowed = (choice: unknown) => asRecord(asRecord(choice).allowed_tools);

/**
 * The allowed tools are looked at before a single name. With the mode "auto" they name neither a
 * function nor a custom tool, so the choice stays undefined and `readQuestion` just leaves the
 * other tools out.
 */
function readToolChoice(choice: unknown): Question["toolChoice"] {
  if (choice === "none" || choice === "required") return choice;
  if (readAllowed(choice).mode === "required") return "required";
  const name = nameOf(asRecord(choice));
  return name ? { name } : undefined;
}

/**
 * A missing type counts as "text" and sets no form. "json_object" gives a form without a schema,
 * and `isStrict` needs a literal true.
 */
function readAnswerForm({ type = "text", json_schema }: Json): Question["answerForm"] {
  if (type === "text") return undefined;
  const { name, schema, strict } = asRecord(json_schema);
  if (type === "json_object") return { name: "answer" };
  if (type !== "json_schema") throw refuseField("response_format");
  return { name: asText(name) || "answer", schema: asRecord(schema), isStrict: strict === true };
}

/**
 * The two details are left out where their count is 0 or unknown, as spreading a falsy value adds
 * no field. The total is the sum of input and output alone.
 */
const writeUsage = ({ inputTokens, outputTokens, cacheReadTokens, reasoningTokens }: TokenUsage) => ({
  prompt_tokens: inputTokens,
  completion_tokens: outputTokens,
  total_tokens: inputTokens + outputTokens,
  ...(cacheReadTokens && { prompt_tokens_details: { cached_tokens: cacheReadTokens } }),
  ...(reasoningTokens && { completion_tokens_details: { reasoning_tokens: reasoningTokens } }),
});

/**
 * Makes a new id each time. `createWriter` therefore calls it once and spreads the same head into
 * all its chunks, which a program holds together by that id.
 */
const headOf = (object: string, model: string) => ({
  id: `chatcmpl-${randomUUID()}`,
  object,
  created: Math.floor(Date.now() / 1_000),
  model,
});

export const openai: Dialect = {
  format,
  conversation: { field: "messages", answerRole: "assistant" },

  readQuestion(body) {
    // The writers below give one choice with the index 0, so a request for more can't be met. A
    // missing `n` counts as 1.
    if ((numberOf(body.n) ?? 1) > 1) throw refuseField("n");
    refuseFields(body, ["functions", "audio", "logprobs", "top_logprobs", "web_search_options"]);
    const messages = records(body.messages);
    // An empty set means that nothing was restricted. With read, list and erase offered, and read
    // and list allowed, erase is left out below.
    const allowed = new Set(records(readAllowed(body.tool_choice).tools).map(nameOf));
    const stop = typeof body.stop === "string" ? [body.stop] : body.stop;
    return {
      system: messages
        .flatMap(({ role, content }) => (role === "system" || role === "developer" ? readText(content) : []))
        .join("\n\n"),
      turns: readTurns(messages),
      tools: records(body.tools).flatMap((tool) => {
        const { name, description, parameters } = asRecord(tool.function);
        // This stands before the check of what is allowed, so a tool of an unknown type is refused
        // even if the program does not allow it.
        if (tool.type !== "function" && !tool.custom)
          throw refuseField(`a tool of the type ${asText(tool.type)}`);
        if (allowed.size > 0 && !allowed.has(nameOf(tool))) return [];
        if (tool.custom) return readCustomTool(tool.custom);
        return { name: asText(name), description: asText(description), schema: asRecord(parameters) };
      }),
      toolChoice: readToolChoice(body.tool_choice),
      callsOneTool: body.parallel_tool_calls === false,
      stop: Array.isArray(stop) ? stop.map(asText) : [],
      answerForm: readAnswerForm(asRecord(body.response_format)),
      temperature: numberOf(body.temperature),
      topP: numberOf(body.top_p),
      maxTokens: numberOf(body.max_completion_tokens) ?? numberOf(body.max_tokens),
      reasoning: readEffort(body.reasoning_effort),
    };
  },

  // The end of the path decides: `choices, 0, delta, content` is text, while a path that ends in
  // `arguments` is a piece of JSON.
  continues: (_event, path) =>
    path[0] === "choices" && path[2] === "delta"
      ? path.at(-1) === "arguments"
        ? "json"
        : "text"
      : undefined,
  // An event without choices, such as the one with the usage, counts as an end too.
  endsTexts: (event) => {
    const choices = records(event.choices);
    return choices.length === 0 || choices.some(({ finish_reason }) => finish_reason);
  },

  // The writer keeps state for one answer: whether a call was written, and the custom call that is
  // still being gathered. `open` comes first, then `write` for each piece in order, then `close`.
  createWriter(request, model) {
    const head = headOf("chat.completion.chunk", model);
    const isCounted = asRecord(request.stream_options).include_usage === true;
    const chunk = (delta: object, reason: string | null = null) => [
      { data: { ...head, choices: [{ index: 0, delta, finish_reason: reason }] } },
    ];
    let hasCalls = false;
    const customTools = listCustomTools(request);
    /** Its text stands inside JSON, and is written once that is whole. */
    let custom: (ToolCall & { readonly index: number }) | undefined;
    // Clears `custom` before it writes, so a call goes out once although `write` and `close` both
    // ask for it.
    function endCustom() {
      const ended = custom;
      custom = undefined;
      return ended ? chunk({ tool_calls: [{ index: ended.index, ...writeCustomCall(ended) }] }) : [];
    }
    return {
      open: () => chunk({ role: "assistant", content: "" }),
      write(piece) {
        // The index is not compared: a custom call's input must be complete before the next call
        // begins. Its pieces give no chunk until another kind of piece or `close` ends the call.
        if (piece.kind === "input" && custom) {
          custom = { ...custom, input: custom.input + piece.text };
          return [];
        }
        const ended = endCustom();
        if (piece.kind === "text") return [...ended, ...chunk({ content: piece.text })];
        if (piece.kind === "stop") {
          // A vendor may report a plain end after a call. Programs run their tools on
          // "tool_calls", so "complete" is changed once a call was written; "length" and
          // "filtered" stay.
          const reason = hasCalls && piece.reason === "complete" ? "calls" : piece.reason;
          return [...ended, ...chunk({}, STOPS[reason])];
        }
        hasCalls = true;
        const { index } = piece;
        if (piece.kind === "input")
          return chunk({ tool_calls: [{ index, function: { arguments: piece.text } }] });
        const { id, name } = piece;
        if (customTools.has(name)) {
          custom = { ...piece, input: "" };
          return ended;
        }
        const call = { index, id, type: "function", function: { name, arguments: "" } };
        return [...ended, ...chunk({ tool_calls: [call] })];
      },
      // A custom call that is still open must go out before the usage and the closing mark.
      close: (usage) => [
        ...endCustom(),
        ...(isCounted ? [{ data: { ...head, choices: [], usage: writeUsage(usage) } }] : []),
        { data: "[DONE]" },
      ],
    };
  },

  writeWhole(pieces, usage, model, request) {
    const { text, calls, reason } = collect(pieces);
    const customTools = listCustomTools(request);
    const writeCall = (call: ToolCall) =>
      customTools.has(call.name)
        ? writeCustomCall(call)
        : { id: call.id, type: "function", function: { name: call.name, arguments: call.input || "{}" } };
    const message = {
      role: "assistant",
      content: text || null,
      refusal: null,
      ...(calls.length > 0 && { tool_calls: calls.map(writeCall) }),
    };
    return {
      ...headOf("chat.completion", model),
      choices: [{ index: 0, message, finish_reason: STOPS[reason] }],
      usage: writeUsage(usage),
    };
  },
};
