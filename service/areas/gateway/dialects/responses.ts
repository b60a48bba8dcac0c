/** OpenAI's newer form, which is passed on only: its state and its own tools exist at no other vendor. */
import { asText } from "#common/normalise.ts";
import type { ReadPiece } from "#node/vendors/formats/format.ts";
import { responses as format } from "#node/vendors/formats/responses.ts";
import { type Json, type PassedDialect, records } from "./dialect.ts";

const ENDINGS = ["response.completed", "response.incomplete", "response.failed"];

/** The account's rules hold for every text of an answer, also for thoughts and for what tools are called with. */
function readPieces(part: Json): ReadPiece[] {
  const type = asText(part.type);
  if (type.endsWith(".delta")) return [{ kind: "text", text: asText(part.delta) }];
  if (ENDINGS.includes(type)) return [{ kind: "stop", reason: "complete" }];
  if (part.object !== "response") return [];
  const texts = records(part.output).flatMap((item) => [
    asText(item.arguments),
    ...records(item.content).map(({ text }) => asText(text)),
  ]);
  return [
    { kind: "text", text: texts.join("") },
    { kind: "stop", reason: "complete" },
  ];
}

export const responses: PassedDialect = {
  format: { readPieces, readCounts: format.readCounts },
  conversation: { field: "input", answerRole: "assistant" },

  continues({ type }, path) {
    if (!asText(type).endsWith(".delta") || path[0] !== "delta") return undefined;
    return asText(type).includes("function_call_arguments") ? "json" : "text";
  },
  endsTexts: ({ type }) => asText(type).endsWith(".done") || ENDINGS.includes(asText(type)),
};
