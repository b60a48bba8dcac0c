/**
 * Private mode sends no pictures and PDFs, as nothing in them can be hidden. In a conversation that has begun, each is
 * named in its place: a program sends what it has once read with every further question, and could never go on.
 */
import { asRecord, asText, isRecord } from "#common/normalise.ts";
import { setField } from "../../services/assistant/screening/jsonText.ts";
import { type Json, type PassedDialect, records } from "./dialects/dialect.ts";
import { findMediaFiles } from "./texts.ts";

const LEFT_OUT = "A picture or PDF is left out here, as private mode sends none.";
const FILE = /^(?:image|document|image_url|input_image|file|input_file)$/;
/** Of messages and of what tools have answered, in all dialects. */
const PARTS = ["content", "parts", "output"];

/** Some documents are plain texts. */
const isFile = ({ type, source }: Json) =>
  FILE.test(asText(type)) && !["text", "content"].includes(asText(asRecord(source).type));

function leaveOutFiles(part: Json): Json {
  if (part.inlineData) return { text: LEFT_OUT };
  if (isFile(part))
    return { type: asText(part.type).startsWith("input_") ? "input_text" : "text", text: LEFT_OUT };
  if (part.functionResponse) {
    const { parts: _, ...response } = asRecord(part.functionResponse);
    return { ...part, functionResponse: response };
  }
  const inner = PARTS.flatMap((name) => {
    const held = part[name];
    return Array.isArray(held)
      ? [[name, held.map((one) => (isRecord(one) ? leaveOutFiles(one) : one))] as const]
      : [];
  });
  return { ...part, ...Object.fromEntries(inner) };
}

/** The request without the files of its conversation. A first question keeps its own, and is refused for them. */
export function keepFilesHere(json: string, body: Json, { conversation }: PassedDialect): string {
  const { field, answerRole } = conversation;
  const messages = records(body[field]);
  const hasBegun = messages.some(({ role, type }) => role === answerRole || type === "function_call");
  return hasBegun && findMediaFiles(json).length > 0
    ? setField(json, field, messages.map(leaveOutFiles))
    : json;
}
