/** Perplexity's models, which search the web and answer in OpenAI's newer form. No tool of a program's goes to them. */
import { asText } from "#common/normalise.ts";
import { searchesWeb, settingsBody } from "#node/vendors/capabilities.ts";
import { DIALECTS } from "#node/vendors/requestFormats.ts";
import { nameInRequest } from "#node/vendors/vendors.ts";
import { type Part, readStop, refuseField, type VendorSide } from "./dialect.ts";

/**
 * Parts other than text are left out here.
 */
const textsOf = (parts: readonly Part[]) =>
  parts.flatMap((part) => (part.kind === "text" ? part.text : [])).join("\n\n");

const { body, text, piece, stopReason } = DIALECTS.responses;

export const perplexity: VendorSide = {
  writeQuestion(question, model, isStream) {
    const { system, turns, tools } = question;
    // Tools are refused openly, as a question without them would be answered as if they had never
    // been offered.
    if (tools.length > 0) throw refuseField("tools");
    // The settings are spread last, so they win where both have a field of the same name.
    return {
      ...body({
        model: nameInRequest(model.vendor, model.modelId),
        system,
        messages: turns.map(({ role, parts }) => ({ role, content: textsOf(parts) })),
        stream: isStream,
        searchesWeb: searchesWeb(model, question),
      }),
      ...settingsBody(model, question),
    };
  },

  readPieces(part) {
    // An event of a stream has a type and is read as a piece. A whole answer has none, and its
    // text is read at once. The end is read the same way from both.
    const written = asText(part.type) ? piece(part) : text(part);
    return [...(written ? [{ kind: "text", text: written } as const] : []), ...readStop(stopReason(part))];
  },
};
