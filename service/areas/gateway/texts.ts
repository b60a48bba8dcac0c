/**
 * Makes the texts of a request fit to leave, and puts back in the answer what was replaced. Every string counts as a
 * text unless its field's name says otherwise, so that a field which a vendor adds tomorrow leaks nothing.
 */
import { asRecord, asText, isRecord, parseJson } from "#common/normalise.ts";
import { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import type { MediaFile } from "#node/vendors/messages.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import type { PlainMessage } from "../../services/conversations/readable.ts";
import { type Json, type PassedDialect, readText, records } from "./dialects/dialect.ts";
import { type ReceivedEvent, withData } from "./eventStream.ts";
import { type JsonPath, rewriteStrings } from "./jsonText.ts";
import {
  createArgumentsRevealer,
  readToolSchemas,
  revealArguments,
  revealValue,
  type ToolSchemas,
} from "./toolCalls.ts";

/** Names, addresses and what a vendor has sealed: a changed letter would break them. */
const TECHNICAL =
  /^(?:(?:.+_)?(?:id|ids|type|url|uri|signature|name|format)|.+(?:Id|Type|Uri|Signature|Name|Names)|model|role|object|status|file_data|encrypted_\w+|cache_control|prompt_cache_key|include|required|enum|effort|detail|mode|fingerprint|obfuscation)$/;
/** What a tool is called with or has answered. Its fields are the user's own. */
const PAYLOADS = ["input", "args", "response", "arguments"];
/** These hold JSON in a text. */
const JSON_TEXTS = ["arguments"];
/** An answer's own words, in all dialects. */
const ANSWERS = ["content", "text"];
/** The word before a password is its only mark, and here that is the field's name. */
const NAMES_A_SECRET = /pass|pwd|secret|token|key|auth|credential/i;

type Rewrite = (text: string) => string;

const nameIn = (path: JsonPath) => path.findLast((step): step is string => typeof step === "string") ?? "";

/** `input` is also the name of the whole conversation in one dialect, which begins with it. */
const isPayload = (path: JsonPath) =>
  path.some((step, at) => at > 0 && at < path.length - 1 && PAYLOADS.includes(String(step)));

/** An answer's own thoughts go back as they came: they are signed. */
const isThought = (path: JsonPath) => path.at(-1) === "thinking";

/** Documents stand under the same name as they are and in base64. */
const isBase64 = (text: string) => /^[A-Za-z0-9+/]{200}|^[A-Za-z0-9+/]{0,198}={1,2}$/.test(text);

const isTechnical = (text: string, path: JsonPath) =>
  !isPayload(path) &&
  (TECHNICAL.test(nameIn(path)) ||
    isThought(path) ||
    path.includes("cache_control") ||
    (nameIn(path) === "data" && isBase64(text)));

function hideNamedValue(name: string, text: string, hide: Rewrite): string {
  if (!NAMES_A_SECRET.test(name)) return hide(text);
  const hidden = hide(`${name}: ${text}`);
  return hidden.startsWith(`${name}: `) ? hidden.slice(name.length + 2) : hide(text);
}

function hideText(text: string, path: JsonPath, hide: Rewrite): string {
  if (JSON_TEXTS.includes(nameIn(path)) && parseJson(text) !== undefined) {
    const hideValue = (value: string, inner: JsonPath) => hideNamedValue(nameIn(inner), value, hide);
    return rewriteStrings(text, hideValue, hideValue);
  }
  return isPayload(path) ? hideNamedValue(nameIn(path), text, hide) : hide(text);
}

/** Rewrites every text, also those in the JSON of a tool's arguments. */
const rewriteTexts = (json: string, rewrite: Rewrite): string =>
  rewriteStrings(json, (text, path) => {
    if (isTechnical(text, path)) return text;
    const isJson = JSON_TEXTS.includes(nameIn(path)) && parseJson(text) !== undefined;
    return isJson ? rewriteStrings(text, rewrite) : rewrite(text);
  });

/** Every text of the request, in its order. */
export function listTexts(json: string): string[] {
  const texts: string[] = [];
  rewriteTexts(json, (text) => {
    texts.push(text);
    return text;
  });
  return texts;
}

const heldAt = (value: unknown, path: JsonPath) =>
  path.reduce<unknown>((held, step) => (held as Record<string | number, unknown> | undefined)?.[step], value);

/** Messages and parts of messages that hold what a tool was called with or has answered. */
const OF_TOOL = /tool|function|call|output/i;

/** The placeholders in a model's own thoughts are the turn's own. Given new numbers each time, nothing would stay in the vendor's cache. */
function reserveWritten(json: string, screen: Screen): void {
  if (!json.includes('"thinking"')) screen.reserve(json);
  else
    rewriteStrings(json, (text, path) => {
      if (!isThought(path)) screen.reserve(text);
      return text;
    });
}

/**
 * The request, fit to leave, and how much text it holds. What is hidden is numbered in the order in which vendors read it,
 * which is that of their caches: instructions and tools first, wherever a program writes them.
 */
export function hideTexts(
  original: string,
  body: Json,
  { conversation: { field, answerRole } }: PassedDialect,
  screen: Screen,
): { json: string; length: number } {
  let length = 0;
  reserveWritten(original, screen);
  const conversation = body[field];
  const messages = Array.isArray(conversation) ? conversation.map(asRecord) : [];
  const lastAnswer = messages.findLastIndex(
    ({ role, type }) => role === answerRole || type === "function_call" || type === "reasoning",
  );
  const isOfTool = (part: Json) =>
    OF_TOOL.test(`${part.type} ${part.role}`) || part.functionResponse !== undefined;
  const partsOf = ({ content, parts }: Json) => records(content ?? parts);
  /** A program sends a message that was refused again, in front of the next one. */
  const lastInput = messages.findLastIndex(
    (message) =>
      message.role !== answerRole &&
      !isOfTool(message) &&
      !(partsOf(message).length > 0 && partsOf(message).every(isOfTool)),
  );
  function hideFor(path: JsonPath): Rewrite {
    const [first, at] = path;
    if (first !== field) return screen.screen;
    if (typeof at !== "number") return screen.screenInput;
    const message = messages[at] ?? {};
    if (message.role === "system" || message.role === "developer") return screen.screen;
    const isNew = at > lastAnswer;
    if (
      message.role === answerRole ||
      isOfTool(message) ||
      isOfTool(asRecord(heldAt(body, path.slice(0, 4))))
    )
      return (text) => screen.screenMaterial(text, isNew);
    return isNew && at >= lastInput ? screen.screenInput : screen.screenEarlier;
  }
  const hideWhere = (json: string, isWanted: (path: JsonPath) => boolean) =>
    rewriteStrings(
      json,
      (text, path) => {
        if (text === "" || !isWanted(path) || isTechnical(text, path)) return text;
        length += text.length;
        return hideText(text, path, hideFor(path));
      },
      (number, path) => (isWanted(path) && isPayload(path) ? hideText(number, path, hideFor(path)) : number),
    );
  const isSaid = ([first]: JsonPath) => first === field;
  const hidden = hideWhere(
    hideWhere(original, (path) => !isSaid(path)),
    isSaid,
  );
  // A detail that the newest message gives away may stand alone in an earlier one.
  const json = hidden === original ? hidden : rewriteTexts(hidden, screen.screenKnown);
  return { json, length };
}

/** The newest message's own words, by which the task is classed. */
export function findPrompt(body: Json, { conversation: { field } }: PassedDialect): string {
  const conversation = body[field];
  if (!Array.isArray(conversation)) return asText(conversation);
  const { content, parts } = asRecord(conversation.at(-1));
  return readText(content ?? parts);
}

/** What both sides have said, without tools and instructions. */
export function readConversation(
  body: Json,
  { conversation: { field, answerRole } }: PassedDialect,
): PlainMessage[] {
  const conversation = body[field];
  if (!Array.isArray(conversation)) return [{ role: "user", content: asText(conversation) }];
  return conversation.map(asRecord).flatMap(({ role = "user", content, parts }): PlainMessage[] => {
    const text = readText(content ?? parts);
    if (role !== "user" && role !== answerRole) return [];
    return text ? [{ role: role === "user" ? "user" : "assistant", content: text }] : [];
  });
}

const MEDIA_TYPE =
  /"(?:media_type|mimeType)"\s*:\s*"((?:image|application)\/[^"]{1,80})"|"data:([^;"]{1,80});base64,/g;

/** What kinds of pictures and documents the request brings. */
export const findMediaFiles = (json: string): MediaFile[] =>
  [...json.matchAll(MEDIA_TYPE)].map(([, named, inAddress]) => ({
    name: "",
    mediaType: named ?? inAddress ?? "",
    base64: "",
  }));

/** How the program reads an answer. */
export interface Expected {
  /** Its words are JSON, in which a value needs its escapes. */
  readonly isTyped: boolean;
  /** Of its tools, by which numbers come back as such. Empty where nothing was hidden that may have been one. */
  readonly schemas: ToolSchemas;
}

export const PLAIN_TEXT: Expected = { isTyped: false, schemas: new Map() };

/** Puts back what was hidden in one text of an answer or event. `usualName` names the tool that it belongs to where nothing beside it does. */
function revealText(
  text: string,
  path: JsonPath,
  {
    answer,
    reveal,
    expected: { schemas, isTyped },
    usualName = "",
  }: {
    readonly answer: unknown;
    readonly reveal: Rewrite;
    readonly expected: Expected;
    readonly usualName?: string | undefined;
  },
) {
  if (isTechnical(text, path)) return text;
  const isAnswer = ANSWERS.includes(nameIn(path)) && !isPayload(path);
  const isJson = JSON_TEXTS.includes(nameIn(path)) || (isTyped && isAnswer);
  const at = schemas.size > 0 ? path.findIndex((step) => PAYLOADS.includes(String(step))) : -1;
  const name = at < 0 ? "" : asText(asRecord(heldAt(answer, path.slice(0, at))).name) || usualName;
  const schema = schemas.get(name);
  return isJson
    ? revealArguments(text, reveal, schema)
    : revealValue(text, reveal, schema, path.slice(at + 1));
}

/** Puts back what was hidden in a whole answer. */
export function revealTexts(json: string, reveal: Rewrite, expected = PLAIN_TEXT): string {
  const answer = expected.schemas.size > 0 ? parseJson(json) : undefined;
  return rewriteStrings(json, (text, path) => revealText(text, path, { answer, reveal, expected }));
}

/** Whether the program has asked for an answer in JSON, in any of the dialects. */
const isTyped = ({ response_format, output_config, output_format, text, generationConfig }: Json): boolean =>
  [response_format, asRecord(output_config).format, output_format, asRecord(text).format].some((form) =>
    /^json/.test(asText(asRecord(form).type)),
  ) || asRecord(generationConfig).responseMimeType === "application/json";

export const readExpected = (body: Json, screen: Pick<Screen, "hidesNumbers">): Expected => ({
  isTyped: isTyped(body),
  schemas: screen.hidesNumbers() ? readToolSchemas(body) : new Map(),
});

/** For an answer's own words, which arrive in pieces. */
export const createAnswerRevealer = (
  reveal: Rewrite,
  { isTyped }: Expected,
  onText: (piece: string) => void,
): ReturnType<typeof createStreamRevealer> =>
  isTyped ? createArgumentsRevealer(reveal, undefined, onText) : createStreamRevealer(reveal, onText);

/** Names the text that a piece belongs to. Several can grow at once: each choice, call or part has an index of its own. */
function nameStreamedText(event: Json, path: JsonPath): string {
  const steps: unknown[] = [event.index, event.output_index, event.content_index];
  let held: unknown = event;
  for (const step of path) {
    held = (held as Record<string | number, unknown>)[step];
    steps.push(isRecord(held) && typeof held.index === "number" ? held.index : step);
  }
  return steps.join("/");
}

interface StreamedText {
  readonly revealer: ReturnType<typeof createStreamRevealer>;
  /** What the last call of the revealer has released. */
  take(): string;
  /** The last event that added to it. */
  event: Json;
  received: ReceivedEvent;
}

/**
 * Puts back what was replaced in the events of a stream, where a placeholder may be cut across several of them. What may
 * be the start of one waits for the next piece, or goes out in an event of its own once the text ends.
 */
export function createEventRevealer(
  dialect: PassedDialect,
  reveal: Rewrite,
  {
    expected = PLAIN_TEXT,
    hold,
  }: {
    readonly expected?: Expected;
    /** Holds back what a rule may still change in an answer's words. */
    readonly hold?: ((onText: (text: string) => void) => ReturnType<typeof createStreamRevealer>) | undefined;
  } = {},
) {
  const { schemas } = expected;
  const texts = new Map<string, StreamedText>();
  /** The tool of each call, whose arguments follow without its name. */
  const tools = new Map<unknown, string>();
  function findTool(event: Json, path: JsonPath): string | undefined {
    const { index, output_index } = asRecord(heldAt(event, path.slice(0, -2)));
    return tools.get(index ?? output_index);
  }

  function open(kind: "text" | "json", tool = ""): StreamedText {
    let released = "";
    const release = (piece: string) => {
      released += piece;
    };
    const inner =
      kind === "json"
        ? createArgumentsRevealer(reveal, schemas.get(tool), release)
        : createAnswerRevealer(reveal, expected, release);
    // Rules judge the model's own words. What was the user's comes back as it was.
    const held = kind === "text" ? hold?.(inner.push) : undefined;
    const revealer = {
      push: held?.push ?? inner.push,
      flush() {
        held?.flush();
        inner.flush();
      },
    };
    const take = () => {
      const taken = released;
      released = "";
      return taken;
    };
    return { revealer, take, event: {}, received: { text: "", data: "" } };
  }

  /** Events for what is still held back, each a copy of the text's last one. */
  function endAll(): string[] {
    const events = [...texts].flatMap(([name, { revealer, take, event, received }]) => {
      revealer.flush();
      const rest = take();
      if (rest === "") return [];
      const json = rewriteStrings(received.data, (text, path) => {
        if (isTechnical(text, path) || !dialect.continues(event, path)) return text;
        return nameStreamedText(event, path) === name ? rest : "";
      });
      return withData(received, json);
    });
    texts.clear();
    return events;
  }

  return {
    endAll,

    /** The events to send for one that has arrived. */
    rewrite(received: ReceivedEvent, event: Json): string[] {
      const isLast = dialect.endsTexts(event);
      if (schemas.size > 0)
        for (const piece of dialect.format.readPieces(event))
          if (piece.kind === "call") tools.set(piece.index, piece.name);
      const json = rewriteStrings(received.data, (text, path) => {
        const kind = isTechnical(text, path) ? undefined : dialect.continues(event, path);
        if (!kind)
          return revealText(text, path, {
            answer: event,
            reveal,
            expected,
            usualName: findTool(event, path),
          });
        const name = nameStreamedText(event, path);
        const streamed = texts.get(name) ?? open(kind, findTool(event, path));
        texts.set(name, Object.assign(streamed, { event, received }));
        streamed.revealer.push(text);
        if (isLast) streamed.revealer.flush();
        return streamed.take();
      });
      const rewritten = withData(received, json);
      return isLast ? [...endAll(), rewritten] : [rewritten];
    },
  };
}
