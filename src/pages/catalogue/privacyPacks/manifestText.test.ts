/*
 * Writes a manifest made of awkward texts and reads it back with two parsers, the yaml package and
 * Python's. It needs /usr/bin/python3 with its yaml module.
 */
import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { parse } from "yaml";
import { buildManifest } from "#common/catalogue/manifest.ts";
import { writeManifest } from "./api.ts";

const READ_WITH_PYTHON = "import json, sys, yaml; print(json.dumps(yaml.safe_load(sys.stdin.buffer)))";

test("a manifest reads back the same in both versions of YAML, whatever its texts", async () => {
  // Unquoted, a YAML 1.1 reader would take "yes" for true, "1.10" for the number 1.1 and "12:30"
  // for 750, which is 12 × 60 + 30.
  const texts = [
    "yes",
    "1.10",
    "12:30",
    `it's "so"`,
    " two\n\nlines \n",
    "\u0085\u2028\u007f😀",
    String.raw`\b#[A-Z]{2}: \d`,
  ];
  const manifest = buildManifest(
    {
      slug: "007",
      name: "null",
      version: "1.0.0",
      description: texts.join(" "),
      categories: ["legal"],
      recommended_mode: "off",
    },
    texts.map((text) => ({ id: text, label: text, prefix: "NO", regex: text })),
  );
  const input = await writeManifest(manifest);
  // Comparing the JSON texts also pins the order of the keys.
  expect(JSON.stringify(parse(input))).toBe(JSON.stringify(manifest));
  expect(
    JSON.parse(execFileSync("/usr/bin/python3", ["-c", READ_WITH_PYTHON], { input, encoding: "utf8" })),
  ).toEqual(manifest);
});
