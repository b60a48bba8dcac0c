/** Cohere's chat: much like OpenAI's on the way out, but with names of its own, and it refuses every other field. */
import { asRecord, asText } from "#common/normalise.ts";
import { settingsFor } from "../capabilities.ts";
import { at, type Format, type Json, readStop, readText, records } from "./format.ts";
import { openai, readCalls, writeMessages, writeTools } from "./openai.ts";

const textOf = (content: unknown): string =>
  records(content)
    .map(({ text }) => asText(text))
    .join("");

export const cohere: Format = {
  headers: openai.headers,

  writeQuestion(asked) {
    const { question, model, name, isStream } = asked;
    const { toolChoice, stop } = question;
    const { temperature, topP, limit } = settingsFor(model, question);
    // It can be made to call a tool, but not to call a certain one.
    const isOffered = ({ function: { name: offered } }: Json & { function: { name: unknown } }) =>
      typeof toolChoice !== "object" || toolChoice.name === offered;
    const tools = (writeTools(asked) as (Json & { function: { name: unknown } })[]).filter(isOffered);
    return {
      model: name,
      messages: writeMessages(asked).map(({ content, ...message }) => ({
        ...message,
        ...(content !== null && { content }),
      })),
      ...(tools.length > 0 && { tools }),
      ...(toolChoice && { tool_choice: toolChoice === "none" ? "NONE" : "REQUIRED" }),
      ...(stop.length > 0 && { stop_sequences: stop }),
      ...(question.answerForm && {
        response_format: {
          type: "json_object",
          ...(question.answerForm.schema && { json_schema: question.answerForm.schema }),
        },
      }),
      temperature,
      p: topP && Math.min(topP, 0.99),
      max_tokens: limit,
      ...(isStream && { stream: true }),
    };
  },

  readPieces(part) {
    const delta = asRecord(part.delta);
    const { content, tool_calls } = asRecord(part.message ?? delta.message);
    const calls = Array.isArray(tool_calls) ? tool_calls : [tool_calls];
    return [
      // A stream has one part at a time where a whole reply has a list.
      ...readText(textOf(Array.isArray(content) ? content : [content])),
      ...readCalls(calls, part.index),
      ...readStop(part.finish_reason ?? delta.finish_reason),
    ];
  },

  readCounts: (part) => ({ usage: part.usage ?? at(part, "delta", "usage") }),
};
