/** OpenAI's newer form, which is passed on only: its state and its own tools exist at no other vendor. */
import { asText } from "#common/normalise.ts";
import { responses as format } from "#node/vendors/formats/responses.ts";
import type { PassedDialect } from "./dialect.ts";

const ENDINGS = ["response.completed", "response.incomplete", "response.failed"];

export const responses: PassedDialect = {
  format,
  conversation: { field: "input", answerRole: "assistant" },

  continues({ type }, path) {
    if (!asText(type).endsWith(".delta") || path[0] !== "delta") return undefined;
    if (/call_arguments/.test(asText(type))) return "json";
    return /output_text|refusal|reasoning/.test(asText(type)) ? "text" : "input";
  },
  endsTexts: ({ type }) => asText(type).endsWith(".done") || ENDINGS.includes(asText(type)),
};
