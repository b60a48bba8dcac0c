/** OpenAI's newer form, which is passed on only: its state and its own tools exist at no other vendor. */
import { type PassedDialect, type Piece, records, textOf } from "./dialect.ts";

const ENDINGS = ["response.completed", "response.incomplete", "response.failed"];

export const responses: PassedDialect = {
  conversation: { field: "input", answerRole: "assistant" },

  readPieces(part): Piece[] {
    const type = textOf(part.type);
    if (type.endsWith(".delta")) return [{ kind: "text", text: textOf(part.delta) }];
    if (ENDINGS.includes(type)) return [{ kind: "stop", reason: "complete" }];
    if (part.object !== "response") return [];
    const texts = records(part.output).flatMap((item) => [
      textOf(item.arguments),
      ...records(item.content).map(({ text }) => textOf(text)),
    ]);
    return [
      { kind: "text", text: texts.join("") },
      { kind: "stop", reason: "complete" },
    ];
  },

  continues({ type }, path) {
    if (!textOf(type).endsWith(".delta") || path[0] !== "delta") return undefined;
    return textOf(type).includes("function_call_arguments") ? "json" : "text";
  },
  endsTexts: ({ type }) => textOf(type).endsWith(".done") || ENDINGS.includes(textOf(type)),
};
