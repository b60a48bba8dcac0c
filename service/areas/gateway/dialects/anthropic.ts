/** Anthropic's messages. */
import { randomUUID } from "node:crypto";
import { asRecord, asText } from "#common/normalise.ts";
import type { TokenUsage } from "#node/vendors/catalogue.ts";
import { anthropic as format } from "#node/vendors/formats/anthropic.ts";
import { refuse } from "../../../errors.ts";
import {
  collect,
  type Dialect,
  type Json,
  numberOf,
  type Part,
  parseInput,
  type Question,
  readEffort,
  readText,
  records,
  refuseField,
  refuseFields,
  type StopReason,
  type WrittenEvent,
} from "./dialect.ts";

/**
 * An answer that holds a call reaches `calls` even where the vendor only said `complete`:
 * `collect` sees to that for whole answers, and `close` for streamed ones.
 */
const STOPS: Record<StopReason, string> = {
  complete: "end_turn",
  calls: "tool_use",
  length: "max_tokens",
  filtered: "refusal",
};

/** Pictures and documents. */
function readFile({ type: kind, title, source }: Json): FilePart {
  const { type, media_type, data } = asRecord(source);
  const name = kind === "image" ? "picture" : "document";
  // Only contents sent along can be passed on. A source that merely points to a file, by address
  // or id, is refused.
  if (type !== "base64") throw refuseField(`the address of a ${name}`);
  const file = { name: asText(title) || name, mediaType: asText(media_type), base64: asText(data) };
  return { kind: "file", file };
}

/**
 * A picture counts as a file whatever its source, so that `readFile` gets to refuse an address. A
 * document whose source is `text` or `content` goes to `readBlockText` instead.
 */
const isFile = ({ type, source }: Json) =>
  type === "image" || (type === "document" && !["text", "content"].includes(asText(asRecord(source).type)));

/** Also a document that is a text, and what tools answer with besides texts and files. */
function readBlockText(block: Json): string {
  const { type, data, content } = asRecord(block.source);
  if (block.type === "text") return asText(block.text);
  // Only tool results bring other kinds of block here, as `readParts` sends nothing but documents.
  // They are kept as JSON, so the model still sees what the tool answered.
  if (block.type !== "document") return JSON.stringify(block);
  const text = type === "text" ? asText(data) : readText(content);
  return [block.title, block.context, text].map(asText).filter(Boolean).join("\n\n");
}

type FilePart = Extract<Part, { kind: "file" }>;

/**
 * `names` is shared by all turns of one question. A `tool_use` enters its name under its id, and a
 * later `tool_result`, which carries the id alone, looks it up there. The turns must therefore be
 * read in order; a result without an earlier call gets an empty name.
 */
function readParts(content: unknown, names: Map<string, string>): Part[] {
  if (typeof content === "string") return [{ kind: "text", text: content }];
  return records(content).flatMap((block): Part[] => {
    switch (block.type) {
      case "text":
        return [{ kind: "text", text: asText(block.text) }];
      case "image":
      case "document":
        return [isFile(block) ? readFile(block) : { kind: "text", text: readBlockText(block) }];
      case "tool_use":
        names.set(asText(block.id), asText(block.name));
        return [
          {
            kind: "call",
            id: asText(block.id),
            name: asText(block.name),
            input: JSON.stringify(block.input ?? {}),
          },
        ];
      case "tool_result": {
        const callId = asText(block.tool_use_id);
        const blocks = records(block.content);
        // Files are taken out of the result's blocks and handed on beside its text, so the order
        // between texts and files is not kept.
        const text = blocks.filter((one) => !isFile(one)).map(readBlockText);
        return [
          {
            kind: "result",
            callId,
            name: names.get(callId) ?? "",
            text: typeof block.content === "string" ? block.content : text.filter(Boolean).join("\n\n"),
            files: blocks.filter(isFile).map((one) => readFile(one).file),
          },
        ];
      }
      // Only its own vendor can read them.
      case "thinking":
      case "redacted_thinking":
        return [];
      default:
        throw refuseField(asText(block.type));
    }
  });
}

function readToolChoice(choice: Json): Question["toolChoice"] {
  // `auto` and a missing choice both end as undefined, which leaves the choice to the model.
  if (choice.type === "any") return "required";
  if (choice.type === "none") return "none";
  return choice.type === "tool" ? { name: asText(choice.name) } : undefined;
}

/** Only its own vendor holds a conversation. Told so in that vendor's way, the package sends all of it by itself. */
const refuseThread = () =>
  refuse(
    400,
    "not_supported",
    "A model of another vendor holds no conversation. Send the whole of it, without `thread`.",
    { details: { error_code: "thread_unsupported_request", unsupported: ["model"] } },
  );

/**
 * A coding tool's instructions begin with a line for its vendor's books. It is another one each time, so no other vendor's
 * cache would know the conversation behind it again.
 */
const BILLING_LINE = /^x-anthropic-billing-header:.*\n*/;

/**
 * `inputTokens` includes what came from the cache, while this dialect counts the two apart. With
 * 1000 input tokens, 800 of them cached, it writes 200 and 800. The lower bound keeps the count
 * from going below zero if a vendor reports more cached tokens than input.
 */
const writeUsage = ({ inputTokens, outputTokens, cacheReadTokens = 0 }: TokenUsage) => ({
  input_tokens: Math.max(inputTokens - cacheReadTokens, 0),
  cache_read_input_tokens: cacheReadTokens,
  output_tokens: outputTokens,
});

/**
 * The name of a streamed event repeats the `type` in its data, so both are written from one value.
 */
const named = (event: { type: string } & Json): WrittenEvent => ({ name: event.type, data: event });

export const anthropic: Dialect = {
  format,
  conversation: { field: "messages", answerRole: "assistant" },

  readQuestion(body) {
    if (body.thread) throw refuseThread();
    refuseFields(body, ["mcp_servers", "container"]);
    // The answer's form is looked for in `output_config.format` first, then in `output_format` at
    // the top of the body.
    const { type: form, schema } = asRecord(asRecord(body.output_config).format ?? body.output_format);
    if (form && form !== "json_schema") throw refuseField("output_config.format");
    const names = new Map<string, string>();
    const messages = records(body.messages);
    // Messages with the role `system` may stand among the turns. Their text is put behind
    // `body.system`, and they yield no turn of their own, since a `Turn` here is either the user's
    // or the assistant's.
    return {
      system: [body.system, ...messages.flatMap(({ role, content }) => (role === "system" ? content : []))]
        .map((content) => readText(content).replace(BILLING_LINE, ""))
        .filter(Boolean)
        .join("\n\n"),
      turns: messages.flatMap(({ role, content }) =>
        role === "system"
          ? []
          : { role: role === "assistant" ? "assistant" : "user", parts: readParts(content, names) },
      ),
      tools: records(body.tools).map(({ type, name, description, input_schema }) => {
        // A tool without a type is a custom one. Any other type names a tool that the vendor
        // itself defines, which another model does not know.
        if ((type ?? "custom") !== "custom") throw refuseField(`the tool ${asText(type)}`);
        return { name: asText(name), description: asText(description), schema: asRecord(input_schema) };
      }),
      toolChoice: readToolChoice(asRecord(body.tool_choice)),
      callsOneTool: asRecord(body.tool_choice).disable_parallel_tool_use === true,
      stop: Array.isArray(body.stop_sequences) ? body.stop_sequences.map(asText) : [],
      answerForm: form ? { name: "answer", schema: asRecord(schema) } : undefined,
      temperature: numberOf(body.temperature),
      topP: numberOf(body.top_p),
      maxTokens: numberOf(body.max_tokens),
      reasoning: readEffort(asRecord(body.output_config).effort),
    };
  },

  // Only the growing fields of a delta go on in the next event: `partial_json` as pieces of JSON,
  // `text` as words. Everything else is complete within its event.
  continues: ({ type }, path) => {
    if (type !== "content_block_delta" || path[0] !== "delta") return undefined;
    return path[1] === "partial_json" ? "json" : path[1] === "text" ? "text" : undefined;
  },
  endsTexts: ({ type }) =>
    type === "content_block_stop" || type === "message_delta" || type === "message_stop",

  createWriter(_request, model) {
    // The number of the block written last; the first `start` raises it to 0. `openCall` tells
    // what that block holds: the word `text`, a call's own index, or undefined when no block is
    // open.
    let index = -1;
    let openCall: number | "text" | undefined;
    let reason: StopReason = "complete";
    let hasCalls = false;
    // Closes the open block, if there is one. A second call in a row writes nothing, so both the
    // `stop` piece and `close` may call it.
    const end = () => {
      const isOpen = openCall !== undefined;
      openCall = undefined;
      return isOpen ? [named({ type: "content_block_stop", index })] : [];
    };
    // Goes on with the open block if it holds the same thing, else closes it and opens the next.
    // Text, text, call 0 gives block 0 with two deltas, its stop, then block 1. `end` has to run
    // before the index rises, or the stop would name the new block.
    function start(what: number | "text", content_block: Json) {
      if (openCall === what) return [];
      const ended = end();
      openCall = what;
      index += 1;
      return [...ended, named({ type: "content_block_start", index, content_block })];
    }
    // Goes to the block that is open now. The index of an `input` piece is not looked at, so the
    // pieces of a call must follow that call before another block begins.
    const delta = (change: Json) => named({ type: "content_block_delta", index, delta: change });
    return {
      // The counts are not known yet, so zeros stand here; `close` writes the real ones in
      // `message_delta`.
      open: () => [
        named({
          type: "message_start",
          message: {
            id: `msg_${randomUUID()}`,
            type: "message",
            role: "assistant",
            model,
            content: [],
            stop_reason: null,
            stop_sequence: null,
            usage: { input_tokens: 0, output_tokens: 0 },
          },
        }),
      ],
      write(piece) {
        // The order in this list matters: `start` may raise the index, and `delta` reads it
        // afterwards.
        if (piece.kind === "text")
          return [
            ...start("text", { type: "text", text: "" }),
            delta({ type: "text_delta", text: piece.text }),
          ];
        if (piece.kind === "input") return [delta({ type: "input_json_delta", partial_json: piece.text })];
        // The reason is only kept here. It is written together with the usage, which `close` alone
        // receives.
        if (piece.kind === "stop") {
          reason = piece.reason;
          return end();
        }
        hasCalls = true;
        return start(piece.index, { type: "tool_use", id: piece.id, name: piece.name, input: {} });
      },
      // A `complete` answer with a call becomes `tool_use`, while `length` stays `max_tokens` even
      // after a call, as the call's arguments may be cut off.
      close: (usage) => [
        ...end(),
        named({
          type: "message_delta",
          delta: {
            stop_reason: STOPS[hasCalls && reason === "complete" ? "calls" : reason],
            stop_sequence: null,
          },
          usage: writeUsage(usage),
        }),
        named({ type: "message_stop" }),
      ],
    };
  },

  // `collect` has already turned `complete` into `calls` where there are any, so the reason is
  // looked up as it is. The text goes before the calls, and an empty one gets no block.
  writeWhole(pieces, usage, model) {
    const { text, calls, reason } = collect(pieces);
    return {
      id: `msg_${randomUUID()}`,
      type: "message",
      role: "assistant",
      model,
      content: [
        ...(text ? [{ type: "text", text }] : []),
        ...calls.map(({ id, name, input }) => ({ type: "tool_use", id, name, input: parseInput(input) })),
      ],
      stop_reason: STOPS[reason],
      stop_sequence: null,
      usage: writeUsage(usage),
    };
  },
};
