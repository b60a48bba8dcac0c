/** OpenAI's newer form. OpenAI and xAI search the web only in it, GPT-6 takes tools only in it, and Perplexity knows no other. */
import { asRecord, asText } from "#common/normalise.ts";
import { settingsFor } from "../capabilities.ts";
import { isPdf, type MediaFile } from "../messages.ts";
import { fitCallId } from "./callIds.ts";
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
  type Turn,
  textIn,
} from "./format.ts";
import { openai, pdfNameOf, writeToolSchema } from "./openai.ts";

/**
 * A PDF takes its name along with the data, and every file that isn't one goes as a picture. Both
 * travel inside the request as data URLs.
 */
const writeFile = (file: MediaFile): Json =>
  isPdf(file)
    ? { type: "input_file", filename: pdfNameOf(file), file_data: dataUrlOf(file) }
    : { type: "input_image", image_url: dataUrlOf(file) };

/**
 * One turn can become several items, in an order that matters: results of earlier calls first,
 * then what was said, then new calls. An assistant's turn with "Let me look" and one call gives a
 * message and a `function_call`; the next turn opens with the `function_call_output` that answers
 * it.
 */
function writeTurn({ role, parts }: Turn): Json[] {
  const said = listSaid(parts);
  // Plain text does unless a file is among the parts; then all parts go as a list, to keep text
  // and files in their order. Either form has a `length`, so a turn of results or calls alone
  // sends no empty message.
  const content = said.some(({ kind }) => kind === "file")
    ? said.map((part) =>
        part.kind === "file" ? writeFile(part.file) : { type: "input_text", text: part.text },
      )
    : textIn(parts);
  // Results and calls pass their ids through the same `fitCallId`, so that a shortened or altered
  // id still matches on both sides.
  return [
    ...ofKind(parts, "result").map(({ callId, text: output }) => ({
      type: "function_call_output",
      call_id: fitCallId("openai", callId),
      output,
    })),
    ...(content.length > 0 ? [{ role, content }] : []),
    ...ofKind(parts, "call").map(({ id, name, input }) => ({
      type: "function_call",
      call_id: fitCallId("openai", id),
      name,
      arguments: input,
    })),
  ];
}

function writeTools({ question, model }: Asked): Json {
  const { tools, toolChoice, callsOneTool, webSearch } = question;
  const written = [
    ...(webSearch ? [{ type: "web_search" }] : []),
    ...tools.map(({ name, description, schema }) => ({
      type: "function",
      name,
      description,
      parameters: writeToolSchema(schema),
      // Usual here, it refuses many a schema.
      strict: false,
    })),
  ];
  // A choice that names one tool is an object and needs the type beside the name. A word, or
  // nothing at all, passes through as it is.
  const named = typeof toolChoice === "object" ? { type: "function", ...toolChoice } : toolChoice;
  // It can't be told what to call, and refuses a request with a field that it doesn't know.
  const choice = model.vendor !== "perplexity" && named;
  // An empty list of tools is left out. The limit to one call at a time depends on the caller's
  // own tools, so a web search alone doesn't set it.
  return {
    ...(written.length > 0 && { tools: written }),
    ...(choice && { tool_choice: choice }),
    ...(callsOneTool && tools.length > 0 && { parallel_tool_calls: false }),
  };
}

/**
 * Without a schema the model is merely held to JSON of whatever shape.
 */
const writeAnswerForm = ({ name, schema, isStrict = false }: AnswerForm) =>
  schema ? { type: "json_schema", name, schema, strict: isStrict } : { type: "json_object" };

/** Left out, the vendor keeps the whole conversation for weeks. */
const STORES = ["openai", "azure", "xai"];

/**
 * For replies that come whole. A call gives the same two pieces, under one index, that a stream
 * spreads over its `added` event and the argument deltas, so whoever reads them needs no second
 * way.
 */
function readItem(item: Json, index: number): ReadPiece[] {
  if (item.type === "function_call")
    return [
      { kind: "call", index, id: asText(item.call_id), name: asText(item.name) },
      { kind: "input", index, text: asText(item.arguments) },
    ];
  return records(item.content).flatMap(({ type, text, refusal }) =>
    type === "output_text" ? readText(text) : readRefusal(refusal),
  );
}

/**
 * The last word on a reply. An incomplete one passes on the vendor's reason, or "length" if none
 * is given. Any status not named here, such as "in_progress", ends nothing and gives no piece.
 */
function readStatus(reply: Json): ReadPiece[] {
  const status = asText(reply.status);
  if (status === "failed" || status === "cancelled") return [readFailure(reply)];
  if (status === "incomplete") return readStop(at(reply, "incomplete_details", "reason") ?? "length");
  return status === "completed" ? readStop("complete") : [];
}

export const responses: Format = {
  headers: openai.headers,

  // Turns are flattened to items first. The type "message" is spread before each item's own
  // fields, so calls and their results keep the type that `writeTurn` gave them. The system text
  // goes either into `instructions` or into a first turn, not into both.
  writeQuestion(asked) {
    const { question, model, name, isStream } = asked;
    const { temperature, topP, effort, limit } = settingsFor(model, question);
    const { system } = question;
    // xAI knows no "instructions".
    const isTurn = model.vendor === "xai" && Boolean(system);
    // OpenAI takes a message without its type, and Perplexity refuses it.
    const items = question.turns.flatMap(writeTurn).map((item) => ({ type: "message", ...item }));
    return {
      model: name,
      ...(system && !isTurn && { instructions: system }),
      input: [...(isTurn ? [{ role: "system", content: system }] : []), ...items],
      ...writeTools(asked),
      ...(STORES.includes(model.vendor) && { store: false }),
      temperature,
      top_p: topP,
      max_output_tokens: limit,
      ...(effort && { reasoning: { effort } }),
      ...(question.answerForm && { text: { format: writeAnswerForm(question.answerForm) } }),
      ...(isStream && { stream: true }),
    };
  },

  readPieces(part) {
    // The position in the output ties argument deltas to the call that was announced before them.
    // Two calls may run at once, and without it their arguments would mix.
    const index = typeof part.output_index === "number" ? part.output_index : 0;
    switch (part.type) {
      case "response.output_text.delta":
        return readText(part.delta);
      case "response.refusal.delta":
        return readRefusal(part.delta);
      // This event brings the id and name of a call; its arguments follow as deltas. Other items
      // announce themselves here too and give nothing yet.
      case "response.output_item.added": {
        const { type, call_id, name } = asRecord(part.item);
        return type === "function_call"
          ? [{ kind: "call", index, id: asText(call_id), name: asText(name) }]
          : [];
      }
      case "response.function_call_arguments.delta":
        return [{ kind: "input", index, text: asText(part.delta) }];
      case "response.completed":
      case "response.incomplete":
      case "response.failed":
      case "response.cancelled":
        // The status in the response itself wins, and the event's name stands in for it:
        // "response.incomplete" gives "incomplete". The output that comes along isn't read, since
        // the deltas have already brought it.
        return readStatus({ status: part.type.slice("response.".length), ...asRecord(part.response) });
      case "error":
        return [readFailure(part)];
    }
    // A whole reply bears no type.
    return part.type === undefined ? [...records(part.output).flatMap(readItem), ...readStatus(part)] : [];
  },

  // A stream wraps the reply in `response`, while a whole reply is the part itself. A search whose
  // action has no type counts as a search.
  readCounts(part) {
    const { model, service_tier, usage, output } = asRecord(part.response ?? part);
    // Opening a page that was found costs nothing more.
    const searches = records(output).filter(
      ({ type, action }) => type === "web_search_call" && (at(action, "type") ?? "search") === "search",
    ).length;
    return { model, service_tier, usage, ...(searches > 0 && { searches }) };
  },
};
