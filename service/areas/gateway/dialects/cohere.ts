/** Cohere's chat: OpenAI's form on the way out, one of its own on the way in. No program asks in it. */
import { asRecord, asText } from "#common/normalise.ts";
import { type Piece, readStop, readText, records, type VendorSide } from "./dialect.ts";
import { openai } from "./openai.ts";

export const cohere: VendorSide = {
  writeQuestion(question, model, isStream) {
    // The body is OpenAI's, except for `stream_options`, which is left out.
    const { stream_options: _, ...body } = openai.writeQuestion(question, model, isStream);
    return body;
  },

  readPieces(part) {
    const delta = asRecord(part.delta);
    // A whole answer holds its message at the top, a streamed event under `delta`. Both are read
    // here.
    const { content, tool_calls } = asRecord(part.message ?? delta.message);
    const text = readText(content) || asText(asRecord(content).text);
    // A whole answer lists its calls, while a streamed event carries a single one as an object.
    const calls = Array.isArray(tool_calls) ? records(tool_calls) : tool_calls ? [asRecord(tool_calls)] : [];
    return [
      ...(text ? [{ kind: "text", text } as const] : []),
      ...calls.flatMap((call, at): Piece[] => {
        // A streamed event tells the call's index itself; in a whole answer the place in the list
        // serves. Later events without a name yield only `input` pieces.
        const index = typeof part.index === "number" ? part.index : at;
        const { name, arguments: input } = asRecord(call.function);
        return [
          ...(name ? [{ kind: "call", index, id: asText(call.id), name: asText(name) } as const] : []),
          ...(input ? [{ kind: "input", index, text: asText(input) } as const] : []),
        ];
      }),
      ...readStop(part.finish_reason ?? delta.finish_reason),
    ];
  },
};
