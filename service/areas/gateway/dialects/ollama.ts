/** The models on this computer: their server's own form, with a context that holds the conversation. No program asks in it. */
import { randomUUID } from "node:crypto";
import { asRecord, asText } from "#common/normalise.ts";
import { settingsBody } from "#node/vendors/capabilities.ts";
import {
  type GatewayTurn,
  type Part,
  type Piece,
  parseInput,
  readStop,
  records,
  type VendorSide,
} from "./dialect.ts";

/**
 * The type predicate narrows each kept part, so callers can read `base64` or `input` without a
 * check of their own.
 */
const ofKind = <Kind extends Part["kind"]>(parts: readonly Part[], kind: Kind) =>
  parts.filter((part): part is Extract<Part, { kind: Kind }> => part.kind === kind);

/**
 * One turn can become several messages. Each result gets a message of its own with the role
 * "tool", and these stand in front of the turn's other content: two results and a reminder give
 * three messages. A turn without results, words, pictures or calls gives none.
 */
function writeTurn({ role, parts }: GatewayTurn): object[] {
  const content = ofKind(parts, "text")
    .map(({ text }) => text)
    .join("\n\n");
  const images = ofKind(parts, "picture").map(({ base64 }) => base64);
  const calls = ofKind(parts, "call");
  return [
    ...ofKind(parts, "result").map(({ name, text }) => ({ role: "tool", tool_name: name, content: text })),
    ...(content || images.length > 0 || calls.length > 0
      ? [
          {
            role,
            content,
            ...(images.length > 0 && { images }),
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

export const ollama: VendorSide = {
  writeQuestion(question, model, isStream) {
    const { system, turns, tools, stop } = question;
    const messages = [...(system ? [{ role: "system", content: system }] : []), ...turns.flatMap(writeTurn)];
    const written = tools.map(({ name, description, schema }) => ({
      type: "function",
      function: { name, description, parameters: schema },
    }));
    // Base64 would swell the count of characters, though a picture is counted by number. If the
    // JSON has 10,400 characters and 10,000 of them are base64, `settingsBody` is told of 400
    // characters and one picture.
    const pictures = turns.flatMap(({ parts }) => ofKind(parts, "picture"));
    const pictureLength = pictures.reduce((sum, { base64 }) => sum + base64.length, 0);
    const characters = JSON.stringify([messages, written]).length - pictureLength;
    // `options` is taken out of the settings so that the stop words can join it below. Spread with
    // the rest, it would be replaced as a whole.
    const { options, ...settings } = settingsBody(model, question, {
      characters,
      pictures: pictures.length,
    }) as {
      options: object;
    };
    return {
      model: model.modelId,
      messages,
      ...(written.length > 0 && { tools: written }),
      ...settings,
      options: { ...options, ...(stop.length > 0 && { stop }) },
      stream: isStream,
    };
  },

  // A call is read here with its name and whole input at once, so it gives two pieces with the
  // same index. The id is made up here.
  readPieces({ message, done, done_reason }) {
    const { content, tool_calls } = asRecord(message);
    const text = asText(content);
    return [
      ...(text ? [{ kind: "text", text } as const] : []),
      ...records(tool_calls).flatMap((call, at): Piece[] => {
        const { name, index = at, arguments: input } = asRecord(call.function);
        // The default above covers a missing index alone. One that is null or a string falls back
        // to the call's position here.
        const place = typeof index === "number" ? index : at;
        return [
          { kind: "call", index: place, id: `call_${randomUUID()}`, name: asText(name) },
          { kind: "input", index: place, text: JSON.stringify(input ?? {}) },
        ];
      }),
      ...readStop(done && (done_reason || "stop")),
    ];
  },
};
