/** Text files in a program's request. They come in base64, as pictures do, and may hold secrets as its words do. */
import { isUtf8 } from "node:buffer";
import { asRecord, asText, parseJson } from "#common/normalise.ts";
import { at } from "#node/vendors/fields.ts";
import type { JsonPath } from "./jsonText.ts";

const isTextType = (type: string) => /^text\/|json|(?<!open)xml|yaml|javascript|python/i.test(type);
const NAMED_TYPE = /"(?:mimeType|media_type)"\s*:\s*"([^"]{1,99})"/g;

/** In each of them, every byte that is not hidden comes back as it was. */
const encodingOf = (bytes: Buffer): BufferEncoding =>
  bytes[0] === 0xff && bytes[1] === 0xfe ? "utf16le" : isUtf8(bytes) ? "utf8" : "latin1";

/** Finds the text of a file at a place of the request, and how it is written there. */
export function createFileReader(json: string) {
  let body: unknown;
  function findType(value: string, path: JsonPath): string {
    const [, inAddress] = /^data:([^,]{1,99});base64,/.exec(value) ?? [];
    if (inAddress !== undefined) return inAddress;
    // Parsing takes long where there are large pictures.
    body ??= [...json.matchAll(NAMED_TYPE)].some(([, type = ""]) => isTextType(type)) ? parseJson(json) : {};
    const { type, mimeType, media_type } = asRecord(at(body, ...path.slice(0, -1)));
    // Claude's documents name such a type too, and stand there as they are.
    return type === "text" ? "" : asText(mimeType ?? media_type);
  }

  return (value: string, path: JsonPath) => {
    if (!["data", "file_data"].includes(String(path.at(-1))) || !isTextType(findType(value, path)))
      return undefined;
    const start = value.startsWith("data:") ? value.indexOf(",") + 1 : 0;
    const bytes = Buffer.from(value.slice(start), "base64");
    const encoding = encodingOf(bytes);
    return {
      text: bytes.toString(encoding),
      write: (text: string) => value.slice(0, start) + Buffer.from(text, encoding).toString("base64"),
    };
  };
}
