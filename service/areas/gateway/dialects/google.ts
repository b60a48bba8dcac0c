/** Google's generateContent. */
import { asRecord, asText, isRecord } from "#common/normalise.ts";
import type { TokenUsage } from "#node/vendors/catalogue.ts";
import { google as format, NO_SIGNATURE } from "#node/vendors/formats/google.ts";
import { isMarked } from "../longNumbers.ts";
import {
  collect,
  type Dialect,
  type Json,
  type MediaFile,
  numberOf,
  type Part,
  parseInput,
  type Question,
  readEffort,
  readText,
  records,
  refuseField,
  refuseFields,
  type StopReason,
  type ToolCall,
  type Turn,
} from "./dialect.ts";

/**
 * A call has no reason of its own here: the program knows it by its `functionCall` part.
 */
const STOPS: Record<StopReason, string> = {
  complete: "STOP",
  calls: "STOP",
  length: "MAX_TOKENS",
  filtered: "SAFETY",
};

/** The vendor's own form of a schema writes the types in capitals. */
function readSchema(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(readSchema);
  if (!isRecord(schema)) return schema;
  // Only a `type` that is a string is a schema's type. A property that happens to be called `type`
  // has a schema as its value and is read like any other: `{ type: "OBJECT", properties: { type: {
  // type: "STRING" } } }` keeps its shape and gets `object` and `string`.
  return Object.fromEntries(
    Object.entries(schema).map(([name, value]) => [
      name,
      name === "type" && typeof value === "string" ? value.toLowerCase() : readSchema(value),
    ]),
  );
}

/** The vendor also takes `-` and `_` for `+` and `/`, which others refuse. */
const readBase64 = (data: string) =>
  /[-_]/.test(data) ? Buffer.from(data, "base64url").toString("base64") : data;

function readFile({ inlineData }: Json): MediaFile[] {
  const { mimeType, data, displayName } = asRecord(inlineData);
  const name = asText(displayName) || "file";
  // An empty list for a part without data lets `flatMap` pass over it.
  return inlineData ? [{ name, mediaType: asText(mimeType), base64: readBase64(asText(data)) }] : [];
}

/** Many tools have one text to tell, under one of two usual names. */
function readResult(response: Json): string {
  const { output, result, ...others } = response;
  const [told, ...more] = [output, result].filter((part) => part !== undefined);
  const isAlone = typeof told === "string" && more.length + Object.keys(others).length === 0;
  // `{ output: "ok" }` becomes `ok`. With a second field, such as `{ output: "ok", code: 1 }`, or
  // with both usual names, the whole response is written as JSON so that nothing is lost. An empty
  // or marked text also stays in its JSON.
  return isAlone && told && !isMarked(told) ? told : JSON.stringify(response);
}

/** Each result is looked for among them. */
const MOST_UNANSWERED = 200;

/** Packages keep a streamed answer in the pieces in which it came, each a part or a turn of its own. Its texts are one. */
function joinPieces(turns: readonly Turn[]): Turn[] {
  const joined: { readonly role: Turn["role"]; readonly parts: Part[] }[] = [];
  for (const { role, parts } of turns) {
    const last = joined.at(-1);
    // For an assistant turn that follows another, `said` is the very list of the turn before, and
    // what is pushed to it lands there. In every other case it is a new list, which the next line
    // adds as a new turn. User turns are not joined here.
    const said = role === "assistant" && last?.role === role ? last.parts : [];
    if (said !== last?.parts) joined.push({ role, parts: said });
    for (const part of parts) {
      // Pieces are joined with nothing between them: `Hel` and `lo` give `Hello`. The joined text
      // is a new object, so the part that was given stays as it was. A call in between keeps the
      // texts apart.
      const before = said.at(-1);
      if (role === "assistant" && part.kind === "text" && before?.kind === "text")
        said[said.length - 1] = { kind: "text", text: before.text + part.text };
      else said.push(part);
    }
  }
  return joined;
}

/** Calls may come without ids. Their results then follow in the same order, under the same name. */
function readTurns(contents: readonly Json[]): Turn[] {
  // Calls that still wait for a result, oldest first. This list and `count` run across all turns,
  // so the contents must be read in their order.
  const unanswered: { id: string; name: string }[] = [];
  let count = 0;
  function readPart(part: Json): Part[] {
    const [call, result] = [part.functionCall, part.functionResponse].map(asRecord);
    if (part.functionCall) {
      // Calls with an id are counted too: if the first has one and the second has none, the second
      // becomes `call_2`.
      count += 1;
      const [id, name] = [asText(call?.id) || `call_${count}`, asText(call?.name)];
      // `push` returns the new length, so beyond the limit the oldest call is dropped. This bounds
      // the search below, however many calls go without a result.
      if (unanswered.push({ id, name }) > MOST_UNANSWERED) unanswered.shift();
      return [{ kind: "call", id, name, input: JSON.stringify(call?.args ?? {}) }];
    }
    if (part.functionResponse) {
      const name = asText(result?.name);
      // A result with an id is matched by it alone, one without by the oldest open call of its
      // name.
      const at = unanswered.findIndex((open) => (result?.id ? open.id === result.id : open.name === name));
      // A call that is found is taken out, so the next result of that name gets the next call: two
      // calls `read` without ids are `call_1` and `call_2`, and their two results take these ids
      // in turn. If none is found, nothing is removed, and the result keeps its own id or an empty
      // one.
      const callId = unanswered.splice(Math.max(at, 0), at === -1 ? 0 : 1)[0]?.id ?? asText(result?.id);
      const files = records(result?.parts).flatMap(readFile);
      return [{ kind: "result", callId, name, text: readResult(asRecord(result?.response)), files }];
    }
    if (part.inlineData) return readFile(part).map((file) => ({ kind: "file", file }));
    // Thoughts are left out of the conversation. As they yield no part, the texts around them are
    // joined.
    if (typeof part.text === "string") return part.thought ? [] : [{ kind: "text", text: part.text }];
    // A part of another kind is refused under the name of its first field.
    const [unknown = "a part"] = Object.keys(part);
    throw refuseField(unknown);
  }
  const turns = contents.map(
    ({ role, parts }): Turn => ({
      role: role === "model" ? "assistant" : "user",
      parts: records(parts).flatMap(readPart),
    }),
  );
  return joinPieces(turns);
}

function readToolChoice(config: Json): Question["toolChoice"] {
  const { mode, allowedFunctionNames: names } = asRecord(config.functionCallingConfig);
  if (mode === "NONE") return "none";
  if (mode !== "ANY") return undefined;
  // Only a single allowed name can be asked for as such. With several, the model must call some
  // tool, and `readQuestion` offers it just those that are allowed.
  return Array.isArray(names) && names.length === 1 ? { name: asText(names[0]) } : "required";
}

/**
 * Cached tokens are part of the prompt's count in this dialect, so they are named again without
 * being taken off.
 */
const writeUsage = ({ inputTokens, outputTokens, cacheReadTokens }: TokenUsage) => ({
  promptTokenCount: inputTokens,
  candidatesTokenCount: outputTokens,
  totalTokenCount: inputTokens + outputTokens,
  ...(cacheReadTokens && { cachedContentTokenCount: cacheReadTokens }),
});

/** With the signature that the vendor's own models want back, as one of them may answer next. */
const writeCall = ({ id, name, input }: ToolCall) => ({
  functionCall: { id, name, args: parseInput(input) },
  thoughtSignature: NO_SIGNATURE,
});

/**
 * Without a reason the reply is a piece in the middle of a stream; `finishReason` then stays away.
 */
const writeReply = (parts: readonly Json[], model: string, reason?: StopReason) => ({
  candidates: [
    { content: { role: "model", parts }, index: 0, ...(reason && { finishReason: STOPS[reason] }) },
  ],
  modelVersion: model,
});

/** Thoughts, the answer's words and pictures follow one another in the same place. */
const listKinds = ({ content }: Json) =>
  records(asRecord(content).parts).map(({ text, thought }) =>
    text === undefined ? "other" : thought ? "thought" : "answer",
  );

export const google: Dialect = {
  format,
  conversation: { field: "contents", answerRole: "model" },

  readQuestion(body) {
    const settings = asRecord(body.generationConfig);
    const responseMimeType = settings.responseMimeType ?? "text/plain";
    refuseFields(body, ["cachedContent"]);
    refuseFields(settings, ["speechConfig", "imageConfig"]);
    if (!["text/plain", "application/json"].includes(asText(responseMimeType)))
      throw refuseField("responseMimeType");
    const { allowedFunctionNames: allowed } = asRecord(asRecord(body.toolConfig).functionCallingConfig);
    // An empty list allows all of them.
    const offered = Array.isArray(allowed) && allowed.length > 0 ? new Set(allowed) : undefined;
    // `responseJsonSchema` is taken as it stands; only `responseSchema` is in the vendor's form
    // and needs its types rewritten.
    const answerSchema = settings.responseJsonSchema ?? readSchema(settings.responseSchema);
    // The writers below give a single candidate, with the index 0, so a wish for more is refused.
    // A missing count means one.
    if ((numberOf(settings.candidateCount) ?? 1) > 1) throw refuseField("candidateCount");
    return {
      system: readText(asRecord(body.systemInstruction).parts),
      turns: readTurns(records(body.contents)),
      tools: records(body.tools).flatMap(({ functionDeclarations, ...others }) => {
        // Whatever stands beside the functions is a tool of the vendor's own. An empty object
        // counts as set, so `{ googleSearch: {} }` is refused by that name.
        const other = Object.keys(others).find((name) => others[name]);
        if (other) throw refuseField(`the tool ${other}`);
        return records(functionDeclarations)
          .filter(({ name }) => !offered || offered.has(name))
          .map(({ name, description, parameters, parametersJsonSchema: schema }) => ({
            name: asText(name),
            description: asText(description),
            schema: asRecord(schema ?? readSchema(parameters)),
          }));
      }),
      toolChoice: readToolChoice(asRecord(body.toolConfig)),
      stop: Array.isArray(settings.stopSequences) ? settings.stopSequences.map(asText) : [],
      answerForm:
        responseMimeType === "application/json"
          ? { name: "answer", schema: isRecord(answerSchema) ? answerSchema : undefined }
          : undefined,
      temperature: numberOf(settings.temperature),
      topP: numberOf(settings.topP),
      maxTokens: numberOf(settings.maxOutputTokens),
      reasoning: readEffort(asRecord(settings.thinkingConfig).thinkingLevel),
    };
  },

  // A call comes whole, and a tool may have an argument of that name.
  continues: (_event, [list, , , parts, , name, ...deeper]) =>
    list === "candidates" && parts === "parts" && name === "text" && deeper.length === 0 ? "text" : undefined,
  // What was said before a call or a picture must not come after it.
  endsTexts: (event) =>
    records(event.candidates).some((candidate) => {
      // Text can go on only if the event holds at most one part for the candidate, that part is
      // words or a thought, and no finish reason is given.
      const kinds = listKinds(candidate);
      return candidate.finishReason || kinds.length > 1 || kinds[0] === "other";
    }),
  endsBefore: (event, earlier) =>
    records(event.candidates).some((candidate) => {
      // Compares the first part of this event with the last one of the earlier event, for the same
      // candidate. An answer after a thought ends the thought, though both stand at the same path.
      // An event without parts ends nothing.
      const [kind] = listKinds(candidate);
      const before = records(earlier.candidates).find(({ index }) => index === candidate.index);
      return kind !== undefined && before !== undefined && listKinds(before).at(-1) !== kind;
    }),

  /** A call is written once its arguments are whole. */
  createWriter(_request, model) {
    // Calls gather here by index, in the order in which they began, and go out together in
    // `close`. Only text is written at once.
    const calls = new Map<number, ToolCall>();
    let reason: StopReason = "complete";
    return {
      open: () => [],
      write(piece) {
        if (piece.kind === "text") return [{ data: writeReply([{ text: piece.text }], model) }];
        if (piece.kind === "call") calls.set(piece.index, { ...piece, input: "" });
        else if (piece.kind === "stop") reason = piece.reason;
        else {
          const call = calls.get(piece.index);
          // Arguments come in pieces and are parsed only when whole. A piece whose call was never
          // announced is passed over.
          if (call) calls.set(piece.index, { ...call, input: call.input + piece.text });
        }
        return [];
      },
      close: (usage) => {
        const parts = [...calls.values()].map(writeCall);
        // The last event carries the reason and the usage even without a call; an empty text then
        // serves as its part.
        const last = writeReply(parts.length > 0 ? parts : [{ text: "" }], model, reason);
        return [{ data: { ...last, usageMetadata: writeUsage(usage) } }];
      },
    };
  },

  writeWhole(pieces, usage, model) {
    const { text, calls, reason } = collect(pieces);
    // The text goes before the calls. An answer with neither gets an empty list of parts.
    const parts = [...(text ? [{ text }] : []), ...calls.map(writeCall)];
    return { ...writeReply(parts, model, reason), usageMetadata: writeUsage(usage) };
  },
};
