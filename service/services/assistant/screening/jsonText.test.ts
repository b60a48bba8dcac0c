/*
 * Compares the edited JSON as text, since spacing and number spelling have to survive, and mixes
 * in nested fields and quoted look-alikes that must not pass for outermost ones.
 */
import { expect, test } from "vitest";
import { removeField, repeatsField, rewriteStrings, setField } from "./jsonText.ts";

test("changes the strings it is asked to, names their places, and keeps every other character", () => {
  // Parsing and printing this again would round the long id, shorten 1.0 to 1 and move the key "1"
  // to the front.
  const json = String.raw`{ "id" : 12345678901234567890, "2":1.0,"1":[true,"a \"b\" \\",{"text":"c\u00e9","n":null}], "e":{} ,"last":"x" }`;
  const paths: string[] = [];
  const rewritten = rewriteStrings(json, (text, path) => {
    paths.push(`${path.join("/")}=${text}`);
    return text === "x" ? 'new "x"\n' : text;
  });
  expect(paths).toEqual(['1/1=a "b" \\', "1/2/text=cé", "last=x"]);
  expect(rewritten).toBe(json.replace('"x"', String.raw`"new \"x\"\n"`));
});

test.each([
  ['{"a":{"b":[1,"}"]},"b":2,"c":3}', "b", '{"a":{"b":[1,"}"]},"b":"new","c":3}'],
  ['{"a":"x, \\"b\\":1", "b": [1,2] }', "b", '{"a":"x, \\"b\\":1", "b":"new" }'.replace(" }", "}")],
  ['{"a":1}', "b", '{"b":"new","a":1}'],
  ["{ }", "b", '{"b":"new" }'],
])("sets a field of the outermost object: %s", (json, name, wanted) => {
  expect(setField(json, name, "new")).toBe(wanted);
});

// One comma goes with the field: the one after it if it comes first, the one before it if it comes
// last.
test.each([
  ['{"b":[1,"}"], "a":{"b":2}}', '{"a":{"b":2}}'],
  ['{"a":"b", "b":2 }', '{"a":"b"}'],
  ['{"b":2}', "{}"],
  ['{"a":1}', '{"a":1}'],
])("takes a field out of the outermost object: %s", (json, wanted) => {
  expect(removeField(json, "b")).toBe(wanted);
});

test.each([
  ['{"a":{"b":1,"c":[{"a":2}]}, "b":"\\"a\\":1"}', false],
  ["{}", false],
  ['{"a":{"b":1},"b":2,"\\u0061":3}', true],
])("knows whether a field stands there twice: %s", (json, isRepeated) => {
  expect(repeatsField(json)).toBe(isRepeated);
});
