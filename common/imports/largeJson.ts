/**
 * Reads an export piece by piece: with many years in it, it can be larger than the longest text that a program can hold.
 * An export is a list of conversations, or an object with such a list under a name.
 */
import { isRecord, parseJson } from "../normalise.ts";
import { LIST_NAMES } from "./readExport.ts";

const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c];
const OPENING = [0x5b, 0x7b];
const CLOSING = [0x5d, 0x7d];
/** The longest text that one piece may be. */
const MOST_BYTES = 500 * 1_024 * 1_024;

const NAMES: readonly string[] = [...LIST_NAMES, "data"];
/** No list has a longer one. */
const NAME_LENGTH = 40;

function decode(pieces: readonly Uint8Array[], length: number): string {
  const bytes = new Uint8Array(length);
  let at = 0;
  for (const piece of pieces) {
    bytes.set(piece, at);
    at += piece.length;
  }
  return new TextDecoder().decode(bytes);
}

/**
 * The items of the outermost list, or of the named lists in the outermost object, each as its own JSON text. Returns
 * whether the file has its end.
 */
export async function* splitJson(
  chunks: AsyncIterable<Uint8Array>,
  names: readonly string[] = NAMES,
): AsyncGenerator<string, boolean> {
  let depth = 0;
  let isText = false;
  let isEscaped = false;
  /** At this depth the items stand: 1 in a list, 2 in a list within an object. */
  let itemDepth = 0;
  let piece: Uint8Array[] = [];
  let length = 0;
  /** The latest text in the outermost object, or its beginning: before a list it is the list's name. */
  let name = "";

  const keep = (part: Uint8Array) => {
    length += part.length;
    if (length <= MOST_BYTES) piece.push(part);
  };
  const take = (): string => {
    const text = length <= MOST_BYTES ? decode(piece, length).trim() : "";
    [piece, length] = [[], 0];
    return text;
  };

  for await (const chunk of chunks) {
    let start = 0;
    for (let at = 0; at < chunk.length; at++) {
      const byte = chunk[at] as number;
      if (isText) {
        if (isEscaped) isEscaped = false;
        else if (byte === BACKSLASH) isEscaped = true;
        else if (byte === QUOTE) isText = false;
        else if (depth === 1 && itemDepth === 0 && name.length <= NAME_LENGTH)
          name += String.fromCharCode(byte);
        continue;
      }
      if (byte === QUOTE) {
        isText = true;
        if (itemDepth === 0) name = "";
      } else if (OPENING.includes(byte)) {
        depth++;
        const isList = byte === OPENING[0];
        if (isList && (depth === 1 || (depth === 2 && itemDepth === 0 && names.includes(name)))) {
          itemDepth = depth;
          start = at + 1;
          [piece, length] = [[], 0];
        }
      } else if (byte === COMMA || CLOSING.includes(byte)) {
        const ends = CLOSING.includes(byte);
        if (itemDepth > 0 && depth === itemDepth) {
          keep(chunk.subarray(start, at));
          const text = take();
          if (text) yield text;
          start = at + 1;
          if (ends) itemDepth = 0;
        }
        if (ends) depth--;
      }
    }
    if (itemDepth > 0) keep(chunk.subarray(start));
  }
  return depth === 0 && !isText;
}

/** The conversations in groups, each as a smaller export would hold them. What is damaged is left out. */
export async function* readLargeJson(
  chunks: AsyncIterable<Uint8Array>,
  { groupLength = 16 * 1_024 * 1_024, onCutOff = () => {} } = {},
): AsyncGenerator<unknown[]> {
  async function* split() {
    if (!(yield* splitJson(chunks))) onCutOff();
  }
  let group: unknown[] = [];
  let length = 0;
  for await (const text of split()) {
    const item = parseJson(text);
    if (!isRecord(item)) continue;
    group.push(item);
    length += text.length;
    if (length < groupLength) continue;
    yield group;
    [group, length] = [[], 0];
  }
  if (group.length > 0) yield group;
}
