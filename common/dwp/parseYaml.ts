/**
 * Reads a YAML text that anybody may have written. The library reads nested values by recursion, in quadratic time, and a
 * regular expression that is compiled where the stack ends would end the whole process. So a look at its parts comes first.
 */
import { type Document, Lexer, LineCounter, Parser, parseDocument } from "yaml";
import { YAML_READING } from "./changeYaml.ts";

const MAX_DEPTH = 100;
/** The library makes an error of each unknown one. */
const MAX_UNKNOWN_ESCAPES = 100;
const KNOWN_ESCAPE = /\\(?:[0abefnrtvN_LP "/\\\t\r\n]|x[\da-f]{2}|u[\da-f]{4}|U[\da-f]{8})/gi;

function findExcess(text: string, maxParts: number): string | undefined {
  const parser = new Parser();
  let count = 0;
  for (const part of new Lexer().lex(text)) {
    if (++count > maxParts) return "it has too many values.";
    if (part.startsWith('"') && part.replace(KNOWN_ESCAPE, "").split("\\").length > MAX_UNKNOWN_ESCAPES)
      return "it has too many unknown escapes.";
    // The parser only goes on while its results are taken.
    for (const _ of parser.next(part));
    if (parser.stack.length > MAX_DEPTH) return "it is nested too deeply.";
  }
  return undefined;
}

/**
 * Throws what is wrong, with its place. `maxParts` counts names, values and the signs between them; with such a limit the
 * library itself can tell keys that stand twice.
 */
export function parseYaml(text: string, maxParts = Number.POSITIVE_INFINITY): Document {
  const excess = findExcess(text, maxParts);
  if (excess) throw new Error(excess);
  const lineCounter = new LineCounter();
  const document = parseDocument(text, { ...YAML_READING, uniqueKeys: maxParts < 10_000, lineCounter });
  const [error] = document.errors;
  if (!error) return document;
  const { line, col } = lineCounter.linePos(error.pos[0]);
  throw new Error(`${error.message} at line ${line}, column ${col}`);
}
