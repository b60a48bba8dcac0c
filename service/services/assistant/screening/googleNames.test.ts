/*
 * Writes one request twice, differing only in five field names, and expects both to come out in
 * the camel-case spelling, the second unchanged.
 */
import { expect, test } from "vitest";
import { spellNames } from "./googleNames.ts";

test("Google's names get the spelling that is read, and the user's own stay as they are", () => {
  // Its any_of must survive under args, response and the JSON schema, though the same name is
  // respelled in the other schemas.
  const own = { my_city: { any_of: 1 } };
  // Here "response" is a property's name, being right under properties, so the any_of inside it is
  // still respelled.
  const schema = (any: string) => ({ properties: { home_town: { [any]: [] }, response: { [any]: [] } } });
  const write = (names: readonly [string, string, string, string, string]) => {
    const [inline, mime, json, any, made] = names;
    return JSON.stringify({
      contents: [
        { parts: [{ [inline]: { [mime]: "image/png" } }, { functionCall: { name: "get_it", args: own } }] },
        { parts: [{ functionResponse: { response: own, parts: [{ [inline]: {} }] } }] },
      ],
      tools: [{ functionDeclarations: [{ [json]: own, parameters: schema(any) }] }],
      [made]: { responseSchema: schema(any) },
      labels: { cost_center: "a_b" },
    });
  };
  const mixed = write(["inline_data", "mime_type", "parameters_json_schema", "any_of", "generation_config"]);
  const usual = write(["inlineData", "mimeType", "parametersJsonSchema", "anyOf", "generationConfig"]);
  expect(spellNames(mixed)).toBe(usual);
  expect(spellNames(usual)).toBe(usual);
});
