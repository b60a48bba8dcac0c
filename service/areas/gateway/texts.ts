/** Reads the texts of a program's request, and puts back in the answer what was replaced in them. */
import { asRecord, asText, isRecord, parseJson } from "#common/normalise.ts";
import { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import type { MediaFile } from "#node/vendors/messages.ts";
import type { TurnPolicies } from "../../services/assistant/rules/policies.ts";
import { type JsonPath, rewriteInTurn, rewriteStrings } from "../../services/assistant/screening/jsonText.ts";
import {
  heldAt,
  isPayload,
  isTechnical,
  JSON_TEXTS,
  nameIn,
  PAYLOADS,
  rewriteOwnNames,
} from "../../services/assistant/screening/requestTexts.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import type { PlainMessage } from "../../services/conversations/readable.ts";
import {
  type Json,
  numberOf,
  type PassedDialect,
  readText,
  records,
  type StreamedKind,
} from "./dialects/dialect.ts";
import { type ReceivedEvent, withData } from "./eventStream.ts";
import {
  createArgumentsRevealer,
  readToolSchemas,
  revealArguments,
  revealValue,
  type ToolSchemas,
} from "./toolCalls.ts";

/** An answer's own words, in all dialects. */
const ANSWERS = ["content", "text"];

type Rewrite = (text: string) => string;
/** Applies the account's rules to a text of the model, which may have to wait for a thread. */
type Check = (text: string) => Promise<string>;

/** The newest message's own words, by which the task is classed. */
export function findPrompt(body: Json, { conversation: { field } }: PassedDialect): string {
  const conversation = body[field];
  if (!Array.isArray(conversation)) return asText(conversation);
  const { content, parts } = asRecord(conversation.at(-1));
  return readText(content ?? parts);
}

/** How many answers the program wants to choose from. Each costs as much. */
export const readAnswerCount = ({ n, generationConfig }: Json): number =>
  Math.max(numberOf(n) ?? numberOf(asRecord(generationConfig).candidateCount) ?? 1, 1);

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

/**
 * Behind an escaped quote stands an address in a text, such as a page's source that a tool has read. Short ones are icons:
 * a picture that shows anybody's words is longer.
 */
const MEDIA_TYPE =
  /"(?:media_type|mimeType)"\s*:\s*"((?:image|application)\/[^"]{1,80})"|(?<!\\)"data:([^;"]{1,80});base64,|"data:([^;"]{1,80});base64,[\w+/]{5000}/g;

const listMediaFiles = (json: string): MediaFile[] =>
  [...json.matchAll(MEDIA_TYPE)].map(([, named, inAddress, inText]) => ({
    name: "",
    mediaType: named ?? inAddress ?? inText ?? "",
    base64: "",
  }));

/**
 * What kinds of pictures and documents the request brings. Programs send them with every further question, also those that a
 * tool has read. So only a first question needs a model that reads its own.
 */
export function findMediaFiles(
  json: string,
  body: Json,
  { conversation: { field, answerRole } }: PassedDialect,
): MediaFile[] {
  const files = listMediaFiles(json);
  const messages = records([body[field]].flat());
  const hasBegun = messages.some(({ role, type }) => role === answerRole || type === "function_call");
  const isEarlier =
    files.length > 0 && (hasBegun || listMediaFiles(JSON.stringify(messages.at(-1) ?? {})).length === 0);
  return isEarlier ? files.map((file) => ({ ...file, isEarlier })) : files;
}

/** How the program reads an answer. */
export interface Expected {
  /** Its words are JSON, in which a value needs its escapes. */
  readonly isTyped: boolean;
  /** Of its tools, by which numbers come back as such. Empty where nothing was hidden that may have been one. */
  readonly schemas: ToolSchemas;
}

export const PLAIN_TEXT: Expected = { isTyped: false, schemas: new Map() };

/** Puts back what was hidden in one text of an answer or event. `usualName` names the tool that it belongs to where nothing beside it does. */
async function revealText(
  text: string,
  path: JsonPath,
  {
    answer,
    reveal,
    check,
    expected: { schemas, isTyped },
    usualName = "",
  }: {
    readonly answer: unknown;
    readonly reveal: Rewrite;
    readonly check?: Check | undefined;
    readonly expected: Expected;
    readonly usualName?: string | undefined;
  },
) {
  if (isTechnical(text, path)) return text;
  const isAnswer = ANSWERS.includes(nameIn(path)) && !isPayload(path);
  const isJson = JSON_TEXTS.includes(nameIn(path)) || (isTyped && isAnswer);
  // The last event of a stream may hold the whole answer under such a name: "response".
  const isOfCall = (step: string | number, place: number) =>
    (place > 0 || path.length === 1) && PAYLOADS.includes(String(step));
  const at = schemas.size > 0 ? path.findIndex(isOfCall) : -1;
  const name = at < 0 ? "" : asText(asRecord(heldAt(answer, path.slice(0, at))).name) || usualName;
  const schema = schemas.get(name);
  const checked = isAnswer && check ? await check(text) : text;
  return isJson
    ? revealArguments(checked, reveal, schema)
    : revealValue(checked, reveal, schema, path.slice(at + 1));
}

/** Puts back what was hidden in a whole answer. `check` applies the account's rules to the model's own words. */
export function revealTexts(
  json: string,
  reveal: Rewrite,
  expected = PLAIN_TEXT,
  check?: Check,
): Promise<string> {
  const answer = expected.schemas.size > 0 ? parseJson(json) : undefined;
  return rewriteInTurn(
    json,
    (text, path) => revealText(text, path, { answer, reveal, check, expected }),
    rewriteOwnNames(reveal),
  );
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
  readonly revealer: ReturnType<TurnPolicies["holdStream"]>;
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
    check,
    hold,
  }: {
    readonly expected?: Expected;
    /** Applies the rules to texts that come whole, where a form repeats them so. */
    readonly check?: Check | undefined;
    /** Holds back what a rule may still change in an answer's words. */
    readonly hold?: ((onText: (text: string) => void) => StreamedText["revealer"]) | undefined;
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

  function open(kind: StreamedKind, tool = ""): StreamedText {
    let released = "";
    const release = (piece: string) => {
      released += piece;
    };
    const inner =
      kind === "json"
        ? createArgumentsRevealer(reveal, schemas.get(tool), release)
        : createAnswerRevealer(reveal, kind === "text" ? expected : PLAIN_TEXT, release);
    // Rules judge the model's own words. What was the user's comes back as it was.
    const held = kind === "text" ? hold?.(inner.push) : undefined;
    const revealer = {
      push: async (piece: string) => (held ?? inner).push(piece),
      async flush() {
        await held?.flush();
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
  async function endTexts(isOver: (lastEvent: Json) => boolean): Promise<string[]> {
    const events: string[] = [];
    for (const [name, { revealer, take, event, received }] of texts) {
      if (!isOver(event)) continue;
      texts.delete(name);
      await revealer.flush();
      const rest = take();
      if (rest === "") continue;
      const json = rewriteStrings(received.data, (text, path) => {
        if (isTechnical(text, path) || !dialect.continues(event, path)) return text;
        return nameStreamedText(event, path) === name ? rest : "";
      });
      events.push(withData(received, json));
    }
    return events;
  }
  const endAll = () => endTexts(() => true);

  return {
    endAll,

    /** The events to send for one that has arrived. */
    async rewrite(received: ReceivedEvent, event: Json): Promise<string[]> {
      const isLast = dialect.endsTexts(event);
      const ended = await endTexts((earlier) => dialect.endsBefore?.(event, earlier) === true);
      if (schemas.size > 0)
        for (const piece of dialect.format.readPieces(event))
          if (piece.kind === "call") tools.set(piece.index, piece.name);
      const rewriteText = async (text: string, path: JsonPath) => {
        const kind = isTechnical(text, path) ? undefined : dialect.continues(event, path);
        if (!kind)
          return revealText(text, path, {
            answer: event,
            reveal,
            check,
            expected,
            usualName: findTool(event, path),
          });
        const name = nameStreamedText(event, path);
        const tool = findTool(event, path);
        // Some vendors send a call whole. Had its arguments to wait, a copy of the event would name the tool once more.
        if (kind === "json" && !texts.has(name) && parseJson(text) !== undefined)
          return revealArguments(text, reveal, schemas.get(tool ?? ""));
        const streamed = texts.get(name) ?? open(kind, tool);
        texts.set(name, Object.assign(streamed, { event, received }));
        await streamed.revealer.push(text);
        if (isLast) await streamed.revealer.flush();
        return streamed.take();
      };
      const json = await rewriteInTurn(received.data, rewriteText, rewriteOwnNames(reveal));
      const rewritten = withData(received, json);
      return [...ended, ...(isLast ? await endAll() : []), rewritten];
    },
  };
}
