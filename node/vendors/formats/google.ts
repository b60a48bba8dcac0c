/** Google's generateContent. */
import { randomUUID } from "node:crypto";
import { asRecord, asText } from "#common/normalise.ts";
import { settingsFor } from "../capabilities.ts";
import type { MediaFile } from "../messages.ts";
import { createCallId } from "./callIds.ts";
import {
  at,
  type Format,
  type Json,
  type Part,
  parseInput,
  type Question,
  type ReadPiece,
  readRefusal,
  readStop,
  readText,
  records,
} from "./format.ts";

/** Newer models want the signature of each call back. These are the words for a call that another model has made. */
export const NO_SIGNATURE = "skip_thought_signature_validator";

const writeFile = ({ mediaType, base64 }: MediaFile): Json => ({
  inlineData: { mimeType: mediaType, data: base64 },
});

/**
 * One part can become several: a result with two files gives a functionResponse followed by two
 * inlineData parts, hence the flatMap in writeQuestion. Results carry only the tool's name, so
 * callId is dropped here.
 */
function writePart(part: Part): Json[] {
  if (part.kind === "text") return [{ text: part.text }];
  if (part.kind === "file") return [writeFile(part.file)];
  if (part.kind === "call")
    return [
      { functionCall: { name: part.name, args: parseInput(part.input) }, thoughtSignature: NO_SIGNATURE },
    ];
  const { name, text, files } = part;
  return [{ functionResponse: { name, response: { output: text } } }, ...files.map(writeFile)];
}

/**
 * Called only when a choice is set, since undefined would come out as "ANY" and force a call.
 * "required" gives "ANY" without names, so the model may pick among the tools.
 */
function writeToolChoice(choice: Question["toolChoice"]) {
  if (typeof choice === "object") return { mode: "ANY", allowedFunctionNames: [choice.name] };
  return { mode: choice === "none" ? "NONE" : "ANY" };
}

/**
 * Text marked as a thought is dropped, so it never mixes with the answer. A call is read even if
 * it bears that mark, and yields two pieces that share one index. That index is random, up to
 * 4294967295, because a place counted within one event would start at 0 again in the next and join
 * separate calls.
 */
function readPart({ text, thought, functionCall }: Json): ReadPiece[] {
  if (!functionCall) return thought ? [] : readText(text);
  const { id, name, args } = asRecord(functionCall);
  // Every call comes whole, so none needs its place.
  const index = Number.parseInt(randomUUID().slice(0, 8), 16);
  return [
    { kind: "call", index, id: asText(id) || createCallId(), name: asText(name) },
    { kind: "input", index, text: JSON.stringify(args ?? {}) },
  ];
}

export const google: Format = {
  headers: (credential) => ({ "x-goog-api-key": credential }),

  writeQuestion({ question, model }) {
    const { system, turns, tools, toolChoice, stop, webSearch, answerForm } = question;
    const { temperature, topP, effort, limit } = settingsFor(model, question);
    // An empty schema is left out altogether: `{}` sends just the name and description.
    const functionDeclarations = tools.map(({ name, description, schema }) => ({
      name,
      description,
      ...(Object.keys(schema).length > 0 && { parametersJsonSchema: schema }),
    }));
    // Search and functions are separate entries: web search with three tools gives two entries,
    // not four. With neither, `tools` is omitted below.
    const written = [
      ...(webSearch ? [{ google_search: {} }] : []),
      ...(tools.length > 0 ? [{ functionDeclarations }] : []),
    ];
    return {
      ...(system && { systemInstruction: { parts: [{ text: system }] } }),
      contents: turns.map(({ role, parts }) => ({
        role: role === "assistant" ? "model" : "user",
        parts: parts.flatMap(writePart),
      })),
      ...(written.length > 0 && { tools: written }),
      ...(toolChoice && { toolConfig: { functionCallingConfig: writeToolChoice(toolChoice) } }),
      generationConfig: {
        temperature,
        topP,
        maxOutputTokens: limit,
        ...(effort && { thinkingConfig: { thinkingLevel: effort } }),
        ...(stop.length > 0 && { stopSequences: stop }),
        ...(answerForm && { responseMimeType: "application/json", responseJsonSchema: answerForm.schema }),
      },
    };
  },

  readPieces(part) {
    const candidate = at(part, "candidates", 0);
    const blocked = at(part, "promptFeedback", "blockReason");
    // A blocked prompt may come without a candidate, so its block reason becomes a refusal and
    // "safety" stands in for the finish reason. With neither, as in the middle of a stream,
    // readStop gets undefined and adds nothing.
    return [
      ...records(at(candidate, "content", "parts")).flatMap(readPart),
      ...readRefusal(blocked),
      ...readStop(at(candidate, "finishReason") ?? (blocked && "safety")),
    ];
  },

  readCounts({ modelVersion, usageMetadata, candidates }) {
    // Three queries give `searches: 3`; without a list the field is absent rather than 0.
    const queries = at(candidates, 0, "groundingMetadata", "webSearchQueries");
    return { modelVersion, usageMetadata, ...(Array.isArray(queries) && { searches: queries.length }) };
  },
};
