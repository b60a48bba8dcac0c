/**
 * Private mode sends no files, as nothing in them can be hidden. In a conversation that has begun, each is named in its
 * place: a program sends what it has once read with every further question, and could never go on.
 */
import { asRecord, asText, isRecord } from "#common/normalise.ts";
import { filesNotPrivate } from "../../services/assistant/refusals.ts";
import { setField } from "../../services/assistant/screening/jsonText.ts";
import { type Json, type PassedDialect, records } from "./dialects/dialect.ts";

const LEFT_OUT = "A file is left out here, as private mode sends none.";
const FILE = /^(?:input_)?(?:image|audio|video|file|document)(?:_url)?$/;
const GOOGLE_FILES = ["inlineData", "fileData"];
/** Of messages and of what tools have answered, in all dialects. Google takes a single part without a list around it. */
const PARTS = ["content", "parts", "output", "source"];

/** Some documents are plain texts. */
const isFile = ({ type, source, ...part }: Json) =>
  type === undefined
    ? GOOGLE_FILES.some((name) => isRecord(part[name]))
    : FILE.test(asText(type)) && !["text", "content"].includes(asText(asRecord(source).type));

function leaveOutFiles(part: Json, replacement: Json, onFile: () => void): Json {
  if (isFile(part)) {
    onFile();
    return replacement;
  }
  const look = (one: unknown) => (isRecord(one) ? leaveOutFiles(one, replacement, onFile) : one);
  const inner = Object.entries(part).flatMap(([name, held]): [string, unknown][] => {
    if (PARTS.includes(name)) return [[name, Array.isArray(held) ? held.map(look) : look(held)]];
    if (name !== "functionResponse" || !isRecord(held) || !held.parts) return [];
    // These can only be files.
    const { parts: _, ...result } = held;
    onFile();
    return [[name, result]];
  });
  return { ...part, ...Object.fromEntries(inner) };
}

/** The request without the files of its conversation. A first question is refused for its own. */
export function keepFilesHere(json: string, body: Json, { conversation }: PassedDialect): string {
  const { field, answerRole } = conversation;
  const messages = records([body[field]].flat());
  const replacement = {
    ...(field !== "contents" && { type: field === "input" ? "input_text" : "text" }),
    text: LEFT_OUT,
  };
  let count = 0;
  const kept = messages.map((message) => leaveOutFiles(message, replacement, () => count++));
  if (count === 0) return json;
  const hasBegun = messages.some(({ role, type }) => role === answerRole || type === "function_call");
  if (!hasBegun) throw filesNotPrivate();
  return setField(json, field, kept);
}
