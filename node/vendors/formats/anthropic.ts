/** Anthropic's messages. */
import { asRecord, asText } from "#common/normalise.ts";
import { settingsFor } from "../capabilities.ts";
import { isPdf, type MediaFile } from "../messages.ts";
import { fitCallId } from "./callIds.ts";
import {
  at,
  type Format,
  type Json,
  type Part,
  parseInput,
  type Question,
  type ReadPiece,
  readRefusal,
  readStop,
  readText,
  records,
  type Turn,
} from "./format.ts";

/** Each is paid for. */
const MAX_SEARCHES = 5;

/** The vendor requires a limit in every request, for thoughts and answer together. This much its models can write. */
const mostTokensOf = (modelId: string) =>
  /^claude-opus-4(?:-[01])?(?:-\d{8})?$/.test(modelId) ? 32_000 : 64_000;

const writeFile = (file: MediaFile): Json => ({
  type: isPdf(file) ? "document" : "image",
  source: { type: "base64", media_type: file.mediaType, data: file.base64 },
});

/**
 * What is left after the three checks is the result of a tool. Its id goes through the same
 * `fitCallId` as that of the call, or the two would no longer match.
 */
function writePart(part: Part): Json {
  if (part.kind === "text") return { type: "text", text: part.text };
  if (part.kind === "file") return writeFile(part.file);
  if (part.kind === "call")
    return {
      type: "tool_use",
      id: fitCallId("anthropic", part.id),
      name: part.name,
      input: parseInput(part.input),
    };
  const { callId, text, files } = part;
  // Without files the text goes as a plain string, even an empty one. Beside files it becomes a
  // block of its own, and a blank one is left out.
  const content = files.length > 0 ? [...writeTexts(text), ...files.map(writeFile)] : text;
  return { type: "tool_result", tool_use_id: fitCallId("anthropic", callId), content };
}

/** An empty text is refused. */
const writeTexts = (text: string) => (text.trim() ? [{ type: "text", text }] : []);

/** The results of tools must stand first. */
function writeTurn({ role, parts }: Turn): Json[] {
  // Two filters instead of a sort: within each group the parts keep their order. A turn that held
  // nothing but blank text yields no message at all.
  const content = [
    ...parts.filter(({ kind }) => kind === "result"),
    ...parts.filter((part) => part.kind !== "result" && !(part.kind === "text" && part.text.trim() === "")),
  ].map(writePart);
  return content.length > 0 ? [{ role, content }] : [];
}

/** Only what is marked is cached. The other vendors cache the beginning of a request by themselves. */
function writeSystem(system: string, cachedPrefix = "") {
  // The prefix must be the literal beginning of the system text. Otherwise the whole goes out as
  // one unmarked string.
  if (!cachedPrefix || !system.startsWith(cachedPrefix)) return system;
  const cached = { type: "text", text: cachedPrefix, cache_control: { type: "ephemeral" } };
  return [cached, ...writeTexts(system.slice(cachedPrefix.length))];
}

/** The end of what comes again with the next question. */
const markEarlier = (messages: readonly Json[]): Json[] =>
  messages.map((message, at) => {
    const content = records(message.content);
    const last = content.at(-1);
    // The last message is the new question, so the mark goes on the final block of the one before:
    // of five messages, the fourth. A single message gets none.
    return at === messages.length - 2 && last
      ? { ...message, content: [...content.slice(0, -1), { ...last, cache_control: { type: "ephemeral" } }] }
      : message;
  });

function writeToolChoice({ toolChoice: choice, callsOneTool, tools }: Question) {
  // Without tools this is `false`, and spreading it adds nothing.
  const single = callsOneTool && tools.length > 0 && { disable_parallel_tool_use: true };
  if (typeof choice === "object") return { type: "tool", name: choice.name, ...single };
  if (choice === "none") return { type: "none" };
  // The ban on parallel calls needs a choice to stand in, so "auto" is written out for it even
  // where none was asked for. With neither, the field is left out.
  return choice || single ? { type: choice ? "any" : "auto", ...single } : undefined;
}

/** What the vendor takes in the schema of an answer. The model reads the rest in the description. */
const CHECKED = ["type", "enum", "const", "$ref", "description", "title", "required"];
const CHECKED_FORMATS = /^(?:date-time|time|date|duration|email|hostname|uri|ipv[46]|uuid)$/;
/** These say nothing that a model could keep to. */
const UNSAID = ["$schema", "$id", "additionalProperties", "propertyOrdering"];

/** The names of properties are no words of the schema. */
const fitProperties = (properties: unknown) =>
  Object.fromEntries(
    Object.entries(asRecord(properties)).map(([name, one]) => [name, fitSchema(asRecord(one))]),
  );

/**
 * Undefined means that the vendor does not take the word, and `fitSchema` then moves it into the
 * description.
 */
function fitWord(word: string, value: unknown): [string, unknown] | undefined {
  if (CHECKED.includes(word)) return [word, value];
  if (["properties", "$defs", "definitions"].includes(word)) return [word, fitProperties(value)];
  if (["anyOf", "oneOf", "allOf"].includes(word))
    return [word === "oneOf" ? "anyOf" : word, records(value).map(fitSchema)];
  if (word === "items") return [word, fitSchema(asRecord(value))];
  // `minItems` is kept only when it is 1; with 3 it ends up in the description, as does a format
  // outside the list.
  const isChecked =
    word === "format" ? CHECKED_FORMATS.test(asText(value)) : word === "minItems" && value === 1;
  return isChecked ? [word, value] : undefined;
}

/** Every object must be closed to further properties. */
function fitSchema(schema: Json): Json {
  const kept: Json = {};
  const described: string[] = [];
  for (const [word, value] of Object.entries(schema)) {
    if (UNSAID.includes(word)) continue;
    const [name, fitted] = fitWord(word, value) ?? [];
    if (name) kept[name] = fitted;
    else described.push(`${word}: ${JSON.stringify(value)}`);
  }
  const notes = described.join(", ");
  // The order counts: the notes replace the description already kept, and repeat it in front. `{
  // type: "string", description: "Name", minLength: 2 }` becomes `{ type: "string", description:
  // "Name {minLength: 2}" }`.
  return {
    ...kept,
    ...((schema.type === "object" || schema.properties !== undefined) && { additionalProperties: false }),
    ...(notes && { description: [schema.description, `{${notes}}`].filter(Boolean).join(" ") }),
  };
}

export const anthropic: Format = {
  headers: (credential) => ({ "x-api-key": credential, "anthropic-version": "2023-06-01" }),

  writeQuestion({ question, model, name, isStream }) {
    const { system, cachedPrefix, turns, tools, webSearch } = question;
    // A blank one, such as a line's end, is refused. Whoever sends it ends the answer there all the same.
    const stop = question.stop.filter((word) => word.trim() !== "");
    // `limit` already has room for thoughts: 1,000 wanted tokens become 33,000 for
    // claude-sonnet-5-5, below the 64,000 at which they are cut.
    const { temperature, effort, limit } = settingsFor(model, question);
    const toolChoice = writeToolChoice(question);
    const schema = question.answerForm?.schema;
    const most = mostTokensOf(model.modelId);
    // Turns without content are gone before `markEarlier` counts from the end.
    const messages = turns.flatMap(writeTurn);
    const written = [
      ...(webSearch ? [{ type: "web_search_20250305", name: "web_search", max_uses: MAX_SEARCHES }] : []),
      ...tools.map((tool) => ({
        name: tool.name,
        description: tool.description,
        input_schema: { type: "object", ...tool.schema },
      })),
    ];
    // Settings that are not given leave no key behind. Temperature is compared with undefined
    // because 0 is a real value, and anything above 1 is sent as 1. Effort and schema share
    // `output_config`, so either one opens it.
    return {
      model: name,
      max_tokens: Math.min(limit ?? most, most),
      ...(system && { system: writeSystem(system, cachedPrefix) }),
      messages: question.keepsEarlier ? markEarlier(messages) : messages,
      ...(question.isGrowing && { cache_control: { type: "ephemeral" } }),
      ...(written.length > 0 && { tools: written }),
      ...(toolChoice && { tool_choice: toolChoice }),
      ...(stop.length > 0 && { stop_sequences: stop }),
      ...(temperature !== undefined && { temperature: Math.min(temperature, 1) }),
      ...(effort && { thinking: { type: "adaptive" } }),
      ...((effort || schema) && {
        output_config: {
          ...(effort && { effort }),
          ...(schema && { format: { type: "json_schema", schema: fitSchema(schema) } }),
        },
      }),
      ...(isStream && { stream: true }),
    };
  },

  // Takes an event of a stream as well as a whole answer. `index` ties the fragments of a call's
  // input to the call that was opened under the same number.
  readPieces(part) {
    const index = typeof part.index === "number" ? part.index : 0;
    const delta = asRecord(part.delta);
    if (part.type === "content_block_start") {
      const { type, id, name } = asRecord(part.content_block);
      return type === "tool_use" ? [{ kind: "call", index, id: asText(id), name: asText(name) }] : [];
    }
    if (delta.type === "text_delta") return readText(delta.text);
    if (delta.type === "input_json_delta")
      return [{ kind: "input", index, text: asText(delta.partial_json) }];
    // A stream tells why it stopped inside the delta of `message_delta`, a whole answer at its top
    // level.
    const end = part.type === "message_delta" ? delta : part;
    // Only a whole answer has `content` here. A block's place serves as its index, and its input
    // is turned back into text, so that a call reads the same as one from a stream.
    return [
      ...records(part.content).flatMap((block, place): ReadPiece[] => {
        if (block.type === "text") return readText(block.text);
        if (block.type !== "tool_use") return [];
        return [
          { kind: "call", index: place, id: asText(block.id), name: asText(block.name) },
          { kind: "input", index: place, text: JSON.stringify(block.input ?? {}) },
        ];
      }),
      ...readRefusal(at(end, "stop_details", "explanation") ?? at(end, "stop_details", "category")),
      ...readStop(end.stop_reason),
    ];
  },

  // The first event of a stream holds both under `message`; a whole answer has them at the top.
  readCounts: (part) => ({
    model: part.model ?? at(part, "message", "model"),
    usage: part.usage ?? at(part, "message", "usage"),
  }),
};
