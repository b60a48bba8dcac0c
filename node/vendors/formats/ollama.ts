/** The models on this computer: their server's own form, with a context that holds the conversation and the answer. */
import { asRecord, asText } from "#common/normalise.ts";
import { settingsFor, supports, thinks } from "../capabilities.ts";
import { contextLengthFor, mayBeTooLong } from "../localModels.ts";
import { createCallId } from "./callIds.ts";
import {
  type Format,
  filesIn,
  type Json,
  ofKind,
  parseInput,
  type ReadPiece,
  readStop,
  readText,
  records,
  type Turn,
  textIn,
} from "./format.ts";
import { writeTools } from "./openai.ts";

function writeTurn({ role, parts }: Turn): Json[] {
  const [content, files, calls] = [textIn(parts), filesIn(parts), ofKind(parts, "call")];
  const results = ofKind(parts, "result");
  return [
    ...results.map(({ name, text }) => ({ role: "tool", tool_name: name, content: text })),
    ...(content || files.length > 0 || calls.length > 0 || results.length === 0
      ? [
          {
            role,
            content,
            ...(files.length > 0 && { images: files.map(({ base64 }) => base64) }),
            ...(calls.length > 0 && {
              tool_calls: calls.map(({ name, input }) => ({
                function: { name, arguments: parseInput(input) },
              })),
            }),
          },
        ]
      : []),
  ];
}

export const ollama: Format = {
  headers: () => ({}),

  writeQuestion(asked) {
    const { question, model, name, isStream } = asked;
    const { system, turns, stop } = question;
    const { temperature, topP, effort, limit } = settingsFor(model, question);
    const messages = [...(system ? [{ role: "system", content: system }] : []), ...turns.flatMap(writeTurn)];
    const tools = writeTools(asked);
    const pictures = turns.flatMap(({ parts }) => filesIn(parts));
    const pictureLength = pictures.reduce((sum, { base64 }) => sum + base64.length, 0);
    const contextLength = contextLengthFor(model.listed?.contextWindow, {
      bytes: Buffer.byteLength(JSON.stringify([messages, tools])) - pictureLength,
      pictures: pictures.length,
      thinks: thinks(model, effort !== undefined),
      maxTokens: question.maxTokens,
    });
    const isFull = contextLength === model.listed?.contextWindow;
    const [first, second] = turns;
    const isLongQuestion = first && !second && mayBeTooLong(textIn(first.parts), model.listed?.contextWindow);
    return {
      model: name,
      messages,
      ...(tools.length > 0 && { tools }),
      ...(supports(model, "reasoning") && { think: effort !== undefined }),
      ...(question.answerForm && { format: question.answerForm.schema ?? "json" }),
      // A full context ends the answer. Otherwise the server forgets the question, and writes on without a word.
      shift: false,
      // Nor may it leave out the oldest messages: a coding tool shortens its conversation by itself once it is refused.
      // Of a question alone it leaves out the beginning, and the answer would pass for one on the whole text.
      ...(((isFull && tools.length > 0) || isLongQuestion) && { truncate: false }),
      options: {
        temperature,
        top_p: topP,
        num_predict: limit,
        num_ctx: contextLength,
        ...(stop.length > 0 && { stop }),
      },
      // It streams unless it is told not to.
      stream: isStream,
    };
  },

  readPieces({ message, done, done_reason }) {
    const { content, tool_calls } = asRecord(message);
    return [
      ...readText(content),
      ...records(tool_calls).flatMap((call, place): ReadPiece[] => {
        const { name, index = place, arguments: input } = asRecord(call.function);
        const of = { index: typeof index === "number" ? index : place };
        return [
          { kind: "call", ...of, id: createCallId(), name: asText(name) },
          { kind: "input", ...of, text: JSON.stringify(input ?? {}) },
        ];
      }),
      ...readStop(done && (done_reason || "stop")),
    ];
  },

  /** Under OpenAI's names. */
  readCounts: ({ model, prompt_eval_count, eval_count }) => ({
    model,
    usage:
      eval_count === undefined
        ? undefined
        : { prompt_tokens: prompt_eval_count, completion_tokens: eval_count },
  }),
};
