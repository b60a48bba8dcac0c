/**
 * Makes the texts of a program's request fit to leave. Every string counts as a text unless its field's name says otherwise,
 * so that a field which a vendor adds tomorrow leaks nothing.
 */
import { asRecord, asText, parseJson } from "#common/normalise.ts";
import { type Json, records } from "#node/vendors/fields.ts";
import { type JsonPath, rewriteStrings } from "./jsonText.ts";
import type { TextScreen } from "./screen.ts";
import { createFileReader } from "./sentFiles.ts";

/** Names, addresses, what points at a schema's parts and what a vendor has sealed: a changed letter would break them. */
const TECHNICAL =
  /^(?:(?:.+_)?(?:id|ids|type|url|uri|signature|name|format)|.+(?:Id|Type|Uri|Signature|Name|Names)|model|role|object|status|file_data|encrypted_\w+|cache_control|prompt_cache_key|include|required|effort|detail|mode|fingerprint|obfuscation|\$ref|propertyOrdering)$/;
/** What a tool is called with or has answered. Its fields are the user's own. */
export const PAYLOADS = ["input", "args", "response", "arguments"];
/** These hold JSON in a text. */
export const JSON_TEXTS = ["arguments"];
/** The word before a password is its only mark, and here that is the field's name. */
const NAMES_A_SECRET = /pass|pwd|secret|token|key|auth|credential/i;

type Rewrite = (text: string) => string;
export type RequestScreen = Pick<
  TextScreen,
  "screen" | "screenInput" | "screenEarlier" | "screenMaterial" | "screenKnown" | "screenValue" | "reserve"
>;

/** Where a dialect's requests hold the conversation, and the role of its answers. */
export interface ConversationField {
  readonly field: string;
  readonly answerRole: string;
}

export const nameIn = (path: JsonPath) =>
  path.findLast((step): step is string => typeof step === "string") ?? "";

/**
 * `input` is also the name of the whole conversation in one dialect, which begins with it, and a tool's own description
 * may have an argument of that name.
 */
export const isPayload = (path: JsonPath) =>
  path[0] !== "tools" &&
  path.some((step, at) => at > 0 && at < path.length - 1 && PAYLOADS.includes(String(step)));

/** An answer's own thoughts go back as they came: they are signed. */
const isThought = (path: JsonPath) => path.at(-1) === "thinking";

/** Documents stand under the same name as they are and in base64. A picture that a model has drawn comes back as a result. */
const HOLDS_MEDIA = ["data", "result"];
/** Google's package for Python writes `-` and `_` for `+` and `/`. A text may begin with a long line of these. */
const isUrlSafe = (text: string) => /^[\w-]{200}/.test(text) && !/[^\w=-]/.test(text);
export const isBase64 = (text: string) =>
  /^[A-Za-z0-9+/]{200}|^[\w+/-]{0,198}={1,2}$/.test(text) || isUrlSafe(text);

/** With these the vendor signs in at a server that the program has named. A placeholder would open nothing there. */
const isForServer = ([list, , field, ...deeper]: JsonPath) =>
  (list === "mcp_servers" || list === "tools") &&
  (/^(?:authorization(?:_token)?|headers|mcpServers)$/.test(String(field)) ||
    deeper.includes("domain_secrets"));

export const isTechnical = (text: string, path: JsonPath) =>
  !isPayload(path) &&
  (TECHNICAL.test(nameIn(path)) ||
    isThought(path) ||
    isForServer(path) ||
    path.includes("cache_control") ||
    (HOLDS_MEDIA.includes(nameIn(path)) && isBase64(text)));

function hideNamedValue(name: string, text: string, hide: Rewrite): string {
  if (!NAMES_A_SECRET.test(name)) return hide(text);
  const hidden = hide(`${name}: ${text}`);
  return hidden.startsWith(`${name}: `) ? hidden.slice(name.length + 2) : hide(text);
}

function hideText(text: string, path: JsonPath, hide: Rewrite, hideName: Rewrite = hide): string {
  if (JSON_TEXTS.includes(nameIn(path)) && parseJson(text) !== undefined) {
    const hideValue = (value: string, inner: JsonPath) => hideNamedValue(nameIn(inner), value, hide);
    return rewriteStrings(text, hideValue, { number: hideValue, name: hideName });
  }
  return isPayload(path) ? hideNamedValue(nameIn(path), text, hide) : hide(text);
}

/** In what a tool is called with, the user's own words may also be the names: `{"ada@example.org": "admin"}`. */
export const rewriteOwnNames = (rewrite: Rewrite) => ({
  name: (name: string, path: JsonPath) => (isPayload(path) ? rewrite(name) : name),
});

/** Rewrites what is text in a request, also in its files. */
function rewriteRequest(
  json: string,
  rewrite: (text: string, path: JsonPath) => string,
  further: Parameters<typeof rewriteStrings>[2],
): string {
  const readFile = createFileReader(json);
  const rewriteText = (text: string, path: JsonPath) => {
    // What a tool was called with must come back in the answer as it was, and nothing is put back in a file.
    const file = isPayload(path) ? undefined : readFile(text, path);
    if (!file) return isTechnical(text, path) ? text : rewrite(text, path);
    const rewritten = rewrite(file.text, path);
    return rewritten === file.text ? text : file.write(rewritten);
  };
  return rewriteStrings(json, rewriteText, further);
}

/**
 * Rewrites every text, also those in the JSON of a tool's arguments. `rewriteValue` is for the whole values that a tool was
 * called with, numbers among them.
 */
function rewriteTexts(json: string, rewrite: Rewrite, rewriteValue?: Rewrite): string {
  const inCall = rewriteValue ?? rewrite;
  const numbersWhere = (isWanted: (path: JsonPath) => boolean) =>
    rewriteValue && {
      leastDigits: 1,
      number: (number: string, path: JsonPath) => (isWanted(path) ? rewriteValue(number) : number),
    };
  return rewriteRequest(
    json,
    (text, path) => {
      const isJson = JSON_TEXTS.includes(nameIn(path)) && parseJson(text) !== undefined;
      if (isJson) return rewriteStrings(text, inCall, { name: rewrite, ...numbersWhere(() => true) });
      return isPayload(path) ? inCall(text) : rewrite(text);
    },
    { ...rewriteOwnNames(rewrite), ...numbersWhere(isPayload) },
  );
}

/** Every text of the request, in its order. */
export function listTexts(json: string): string[] {
  const texts: string[] = [];
  rewriteTexts(json, (text) => {
    texts.push(text);
    return text;
  });
  return texts;
}

export const heldAt = (value: unknown, path: JsonPath) =>
  path.reduce<unknown>((held, step) => (held as Record<string | number, unknown> | undefined)?.[step], value);

/** Messages and parts of messages that hold what a tool was called with or has answered. */
const OF_TOOL = /tool|function|call|output/i;

/**
 * Coding tools put what they have read into their user's messages: project notes, changed files, the sum of a conversation
 * that has become too long. It fills a part or a message of its own, between these marks or behind these words.
 */
const NOTES = ["system-reminder", "environment_details", "environment_context", "user_instructions"];
const OPENINGS = [
  "This session is being continued from a previous conversation",
  "Another language model started to solve this problem",
  "I have *added these files to the chat*",
  "Here are some READ ONLY files",
  "Here are summaries of some files present in my git repository",
];
function isNote({ text, content }: Json): boolean {
  const note = asText(text ?? content).trim();
  return (
    NOTES.some((name) => note.startsWith(`<${name}>`) && note.endsWith(`</${name}>`)) ||
    OPENINGS.some((words) => note.startsWith(words))
  );
}

/** The placeholders in a model's own thoughts are the turn's own. Given new numbers each time, nothing would stay in the vendor's cache. */
function reserveWritten(json: string, screen: RequestScreen): void {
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
export function hideRequest(
  original: string,
  { field, answerRole }: ConversationField,
  screen: RequestScreen,
): { json: string; length: number } {
  const body = asRecord(JSON.parse(original));
  let length = 0;
  reserveWritten(original, screen);
  const conversation = body[field];
  const messages = Array.isArray(conversation) ? conversation.map(asRecord) : [];
  const lastAnswer = messages.findLastIndex(
    ({ role, type }) => role === answerRole || type === "function_call" || type === "reasoning",
  );
  const isOfTool = (part: Json) =>
    OF_TOOL.test(`${part.type} ${part.role}`) || part.functionResponse !== undefined || isNote(part);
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
  /** The same few names stand in each row of a table. */
  const names = new Map<string, string>();
  function hideName(name: string, path: JsonPath): string {
    const hidden = names.get(name) ?? hideFor(path)(name);
    names.set(name, hidden);
    return hidden;
  }
  const hideWhere = (json: string, isWanted: (path: JsonPath) => boolean) =>
    rewriteRequest(
      json,
      (text, path) => {
        if (text === "" || !isWanted(path)) return text;
        length += text.length;
        return hideText(text, path, hideFor(path), (name) => hideName(name, path));
      },
      {
        number: (number, path) =>
          isWanted(path) && isPayload(path) ? hideText(number, path, hideFor(path)) : number,
        name: (name, path) => (isWanted(path) && isPayload(path) ? hideName(name, path) : name),
      },
    );
  const isSaid = ([first]: JsonPath) => first === field;
  const hidden = hideWhere(
    hideWhere(original, (path) => !isSaid(path)),
    isSaid,
  );
  // A detail that the newest message gives away may stand alone in an earlier one.
  const json = hidden === original ? hidden : rewriteTexts(hidden, screen.screenKnown, screen.screenValue);
  return { json, length };
}
