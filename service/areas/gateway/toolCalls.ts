/** What a program's tools are called with, with what was hidden put back: where a tool wants a number, as a number. */
import { asRecord, asText, isRecord, parseJson } from "#common/normalise.ts";
import { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import { replacePlaceholders } from "#common/redaction/writtenPlaceholders.ts";
import { type JsonPath, rewriteStrings } from "../../services/assistant/screening/jsonText.ts";
import { type Json, records } from "./dialects/dialect.ts";

type Reveal = (text: string) => string;

/** The schema of each tool's arguments, by the tool's name. */
export type ToolSchemas = ReadonlyMap<string, Json>;

const NUMBER = /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/;
const MOST_SCHEMAS = 1_000;

/** Also those that OpenAI's newer form groups under a name, or brings in its conversation. */
const listTools = ({ tools, input }: Json): Json[] =>
  [...records(tools), ...records(input).flatMap((item) => records(item.tools))].flatMap((tool) => [
    tool,
    ...records(tool.tools),
  ]);

/** In every dialect a tool has a name and, beside it, its schema. */
export function readToolSchemas(body: Json): ToolSchemas {
  const schemas = new Map<string, Json>();
  for (const tool of listTools(body))
    for (const holder of [tool, asRecord(tool.function), ...records(tool.functionDeclarations)]) {
      const schema = holder.parameters ?? holder.input_schema ?? holder.parametersJsonSchema;
      if (isRecord(schema)) schemas.set(asText(holder.name), schema);
    }
  return schemas;
}

/**
 * The types that the schema allows for the value at the path. Schemas may name themselves, and many times, so `seen` holds
 * those that were looked at for a path of each length.
 */
function listTypesAt(root: Json, schema: Json, path: JsonPath, seen: Set<Json>[] = []): string[] {
  const known = seen[path.length] ?? new Set();
  seen[path.length] = known;
  if (known.has(schema) || known.size > MOST_SCHEMAS) return [];
  known.add(schema);
  const look = (next: unknown, rest: JsonPath) => listTypesAt(root, asRecord(next), rest, seen);
  const named = asText(schema.$ref).startsWith("#/")
    ? asText(schema.$ref)
        .slice(2)
        .split("/")
        .reduce<unknown>((held, name) => asRecord(held)[name], root)
    : undefined;
  const others = [schema.anyOf, schema.oneOf, schema.allOf].flatMap(records);
  const alternatives = [...others, ...(named ? [named] : [])].flatMap((one) => look(one, path));
  const [step, ...rest] = path;
  if (step === undefined)
    return [...[schema.type].flat().map((type) => asText(type).toLowerCase()), ...alternatives];
  const inner =
    typeof step === "number"
      ? schema.items
      : (asRecord(schema.properties)[step] ?? schema.additionalProperties);
  return [...(isRecord(inner) ? look(inner, rest) : []), ...alternatives];
}

function wantsNumber(schema: Json, path: JsonPath): boolean {
  const types = listTypesAt(schema, schema, path);
  return !types.includes("string") && types.some((type) => type === "number" || type === "integer");
}

/** A whole value with what was hidden in it, in the form that the tool's schema names. */
export function revealValue(text: string, reveal: Reveal, schema: Json | undefined, path: JsonPath) {
  const value = reveal(text);
  return value !== text && schema && NUMBER.test(value) && wantsNumber(schema, path)
    ? { json: value }
    : value;
}

/** Inside a JSON text a value needs its escapes. */
const revealInJson = (text: string, reveal: Reveal): string =>
  replacePlaceholders(text, (token) => {
    const value = reveal(token);
    return value === token ? undefined : JSON.stringify(value).slice(1, -1);
  });

/** The arguments of a call as the JSON text that some dialects write. */
export function revealArguments(json: string, reveal: Reveal, schema: Json | undefined): string {
  // An answer that was cut off ends in the middle of a value.
  if (!schema || parseJson(json) === undefined) return revealInJson(json, reveal);
  const numbered = rewriteStrings(json, (text, path) => {
    const value = revealValue(text, reveal, schema, path);
    return typeof value === "string" ? text : value;
  });
  return revealInJson(numbered, reveal);
}

/** The same for arguments that arrive in pieces. With `schema` they wait for their end: a number stands without quotes. */
export function createArgumentsRevealer(
  reveal: Reveal,
  schema: Json | undefined,
  onText: (piece: string) => void,
): ReturnType<typeof createStreamRevealer> {
  if (!schema) return createStreamRevealer((text) => revealInJson(text, reveal), onText);
  let held = "";
  return {
    push(piece) {
      held += piece;
    },
    flush() {
      if (held !== "") onText(revealArguments(held, reveal, schema));
      held = "";
    },
  };
}
