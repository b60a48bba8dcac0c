/**
 * Tools that OpenAI's models call with a plain text, such as a patch. For a model that knows none they become functions
 * with one text.
 */
import { asRecord, asText } from "#common/normalise.ts";
import { type Json, parseInput, records, type ToolCall } from "./dialect.ts";

type Tool = { readonly name: string; readonly description: string; readonly schema: Json };

export function readCustomTool(custom: unknown): Tool {
  const { name, description, format } = asRecord(custom);
  const { syntax, definition } = asRecord(asRecord(format).grammar);
  const rule = definition ? `"input" keeps to this ${asText(syntax)} grammar:\n${asText(definition)}` : "";
  return {
    name: asText(name),
    description: [asText(description), rule].filter(Boolean).join("\n\n"),
    schema: { type: "object", properties: { input: { type: "string" } }, required: ["input"] },
  };
}

export const listCustomTools = ({ tools }: Json): ReadonlySet<string> =>
  new Set(records(tools).flatMap(({ custom }) => (custom ? asText(asRecord(custom).name) : [])));

/** As a call of the function that stands for the tool. */
export function readCustomCall(custom: unknown): Json {
  const { name, input } = asRecord(custom);
  return { name, arguments: JSON.stringify({ input: asText(input) }) };
}

export const writeCustomCall = ({ id, name, input }: ToolCall) => ({
  id,
  type: "custom",
  custom: { name, input: asText(parseInput(input).input) },
});
