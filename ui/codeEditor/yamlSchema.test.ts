/*
 * Runs the schema functions on short YAML texts against one small schema. Marks are compared by
 * the text they cover, and completions by their labels in the order of the schema.
 */
import { Validator } from "@cfworker/json-schema";
import { CompletionContext } from "@codemirror/autocomplete";
import { yaml } from "@codemirror/lang-yaml";
import { EditorState } from "@codemirror/state";
import { expect, test } from "vitest";
import { complete, findProblems, type YamlSchema } from "./yamlSchema.ts";

const schema: YamlSchema = {
  type: "object",
  required: ["meta"],
  properties: {
    kind: { enum: ["policy", "guideline"] },
    meta: {
      type: "object",
      properties: { id: { type: "string", pattern: "^@[\\w-]+\\/[\\w-]+$" }, version: {} },
    },
    rules: {
      type: "array",
      items: { type: "object", properties: { type: { enum: ["pii_block"] }, note: {} } },
    },
  },
};

test.each([
  ["kind: nope\nmeta:\n  id: bad.id\n", ["nope", "bad.id"]],
  ["kind: policy\nmeta:\n  id: '@me/x'\n", []],
  ["rules:\n  - type: other\nmeta: {}\n", ["other"]],
  ["kind: policy\n", [""]],
  ["meta: *missing\n", [""]],
])("marks the wrong values of %j", (text, wrong) => {
  // The last two rows expect one mark that covers no text: the missing `meta` is reported at the
  // start of the document, and so is an alias that has no value.
  expect(
    findProblems(new Validator(schema, "2020-12", false), text).map(({ from, to }) => text.slice(from, to)),
  ).toEqual(wrong);
});

test.each([
  ["k|", ["kind", "meta", "rules"]],
  ["kind: |", ["policy", "guideline"]],
  ["meta:\n  |", ["id", "version"]],
  ["rules:\n  - type: x\n    |", ["type", "note"]],
  ["rules:\n  - type: |", ["pii_block"]],
])("completes %j", (text, labels) => {
  // The bar shows where the cursor stands. It is cut out before parsing, so its index is also the
  // cursor's position in the real text.
  const pos = text.indexOf("|");
  const state = EditorState.create({ doc: text.replace("|", ""), extensions: [yaml()] });
  const result = complete(schema, new CompletionContext(state, pos, true));
  expect(result?.options.map(({ label }) => label)).toEqual(labels);
});
