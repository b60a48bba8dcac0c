/**
 * Changes single values of a JSON text and leaves every other character as it came. Parsing and writing it anew would
 * round long numbers and move fields, and what passes through the gateway is not the gateway's to change.
 */

/** From the outermost value inwards. It is only valid during the call that it is given to. */
export type JsonPath = readonly (string | number)[];

const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c];
const [ZERO, NINE, MINUS] = [0x30, 0x39, 0x2d];
const [OPEN_OBJECT, CLOSE_OBJECT, OPEN_ARRAY, CLOSE_ARRAY] = [0x7b, 0x7d, 0x5b, 0x5d];

/** The place behind a string's closing quote; `at` is that of its opening one. */
export function endOfString(json: string, at: number): number {
  for (let end = json.indexOf('"', at + 1); end !== -1; end = json.indexOf('"', end + 1)) {
    let slashes = 0;
    while (json.charCodeAt(end - 1 - slashes) === BACKSLASH) slashes++;
    if (slashes % 2 === 0) return end + 1;
  }
  return json.length;
}

/** `json` takes the place of a text with its quotes. */
type Rewrite = (text: string, path: JsonPath) => string | { readonly json: string };
const write = (value: ReturnType<Rewrite>) =>
  typeof value === "string" ? JSON.stringify(value) : value.json;

const WHOLE_NUMBER = /\d+(?![\d.eE])/y;
const NUMBER = /[\d.eE+-]+/y;

interface FurtherRewrites {
  /** For whole numbers. One that changes becomes a text. */
  readonly number?: Rewrite;
  /** How long these are. Left out, nine: shorter ones identify nobody by themselves. */
  readonly leastDigits?: number;
  /** For the names of fields, which otherwise stay. Its path ends with the name. */
  readonly name?: (name: string, path: JsonPath) => string;
}

/** `json` must be valid. */
export function rewriteStrings(
  json: string,
  rewrite: Rewrite,
  { number: rewriteNumber, leastDigits = 9, name: rewriteName }: FurtherRewrites = {},
): string {
  const path: (string | number)[] = [];
  let isName = false;
  let rewritten = "";
  let done = 0;
  for (let at = 0; at < json.length; at++) {
    const code = json.charCodeAt(at);
    if (code === OPEN_OBJECT || code === OPEN_ARRAY) {
      isName = code === OPEN_OBJECT;
      path.push(isName ? "" : 0);
    } else if (code === CLOSE_OBJECT || code === CLOSE_ARRAY) {
      isName = false;
      path.pop();
    } else if (code === COMMA) {
      const last = path.at(-1);
      isName = typeof last === "string";
      if (typeof last === "number") path[path.length - 1] = last + 1;
    } else if (code === QUOTE) {
      const end = endOfString(json, at);
      const text = JSON.parse(json.slice(at, end)) as string;
      if (isName) path[path.length - 1] = text;
      const replacement = isName ? (rewriteName?.(text, path) ?? text) : rewrite(text, path);
      if (replacement !== text) {
        rewritten += json.slice(done, at) + write(replacement);
        done = end;
      }
      isName = false;
      at = end - 1;
    } else if (rewriteNumber && code >= ZERO && code <= NINE) {
      WHOLE_NUMBER.lastIndex = NUMBER.lastIndex = at;
      const [whole = ""] = WHOLE_NUMBER.exec(json) ?? [];
      const number = whole.length >= leastDigits ? whole : undefined;
      const replacement = number && json.charCodeAt(at - 1) !== MINUS ? rewriteNumber(number, path) : number;
      const end = at + (NUMBER.exec(json)?.[0].length ?? 1);
      if (replacement !== undefined && replacement !== number) {
        rewritten += json.slice(done, at) + write(replacement);
        done = end;
      }
      at = end - 1;
    }
  }
  return rewritten + json.slice(done);
}

/** The same for a rewrite that may have to wait. Each text waits for the one before it. */
export async function rewriteInTurn(
  json: string,
  rewrite: (...given: Parameters<Rewrite>) => Promise<ReturnType<Rewrite>>,
  further?: FurtherRewrites,
): Promise<string> {
  const texts: Parameters<Rewrite>[] = [];
  rewriteStrings(json, (text, path) => {
    texts.push([text, [...path]]);
    return text;
  });
  const rewritten: ReturnType<Rewrite>[] = [];
  for (const [text, path] of texts) rewritten.push(await rewrite(text, path));
  const rest = rewritten[Symbol.iterator]();
  return rewriteStrings(json, () => rest.next().value ?? "", further);
}

/** The place behind the value that begins at `at`. */
function endOfValue(json: string, at: number): number {
  let depth = 0;
  for (let end = at; end < json.length; end++) {
    const code = json.charCodeAt(end);
    if (code === QUOTE) end = endOfString(json, end) - 1;
    else if (code === OPEN_OBJECT || code === OPEN_ARRAY) depth++;
    else if (code === CLOSE_OBJECT || code === CLOSE_ARRAY) {
      if (depth === 0) return end;
      depth--;
    } else if (code === COMMA && depth === 0) return end;
  }
  return json.length;
}

/** Where the fields of the outermost object stand, which `json` must hold. */
function* listFields(json: string) {
  for (let at = json.indexOf('"', json.indexOf("{")); at !== -1; ) {
    const endOfName = endOfString(json, at);
    const valueAt = json.indexOf(":", endOfName) + 1;
    const end = endOfValue(json, valueAt);
    yield { name: JSON.parse(json.slice(at, endOfName)) as string, at, valueAt, end };
    if (json.charCodeAt(end) !== COMMA) return;
    at = json.indexOf('"', end);
  }
}

function findField(json: string, name: string) {
  for (const field of listFields(json)) if (field.name === name) return field;
  return undefined;
}

/** Whether a field of the outermost object, which `json` must hold, stands there twice. */
export function repeatsField(json: string): boolean {
  const names = new Set<string>();
  for (const { name } of listFields(json)) {
    if (names.has(name)) return true;
    names.add(name);
  }
  return false;
}

/** The value of a field of the outermost object, without parsing the others. */
export function readField(json: string, name: string): unknown {
  const found = findField(json, name);
  return found && JSON.parse(json.slice(found.valueAt, found.end));
}

/** Sets a field of the outermost object, which `json` must hold. */
export function setField(json: string, name: string, value: unknown): string {
  const written = JSON.stringify(value);
  const found = findField(json, name);
  if (found) return json.slice(0, found.valueAt) + written + json.slice(found.end);
  const start = json.indexOf("{") + 1;
  const isEmpty = /^\s*\}/.test(json.slice(start, start + 1_000));
  return `${json.slice(0, start)}${JSON.stringify(name)}:${written}${isEmpty ? "" : ","}${json.slice(start)}`;
}

/** Takes a field out of the outermost object, which `json` must hold. */
export function removeField(json: string, name: string): string {
  const found = findField(json, name);
  if (!found) return json;
  const { at, end } = found;
  if (json.charCodeAt(end) === COMMA) return json.slice(0, at) + json.slice(end + 1).trimStart();
  return json.slice(0, at).replace(/,\s*$/, "") + json.slice(end);
}
