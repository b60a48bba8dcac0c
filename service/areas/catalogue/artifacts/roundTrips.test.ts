/** Nothing is lost between a form and its YAML, and two independent readers see the same in every text that the app writes. */
import { execFileSync } from "node:child_process";
import { expect, it } from "vitest";
import { parse } from "yaml";
import {
  type ArtifactForm,
  type ArtifactKind,
  defaultForm,
  isDwpKind,
  KINDS,
} from "#common/dwp/artifactForm.ts";
import { applyFormChange, toFormLayout } from "#common/dwp/changeYaml.ts";
import { withFreeId } from "#common/dwp/document.ts";
import { parseStructuredArtifact, structuredDocToForm, yamlToForm } from "#common/dwp/readArtifact.ts";
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml, parseRuleYaml } from "#common/dwp/ruleYaml.ts";
import {
  BLANK_STRATEGY,
  buildStrategyYaml,
  createNode,
  fitsStrategyForm,
  parseStrategyYaml,
} from "#common/dwp/strategyYaml.ts";
import { KIND_STARTER_TEMPLATES, STARTER_TEMPLATES } from "#common/dwp/templates.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import { BUILT_IN_ARTIFACTS } from "../../../services/artifacts/builtIn.ts";
import { updateYaml, writeYaml } from "../../../services/artifacts/yaml.ts";

/**
 * Texts that a careless writer would damage. The first group looks like other types: a YAML 1.1
 * reader takes an unquoted 12:30 for the base 60 number 750, and 0123 for the octal 83. The second
 * holds quotes and YAML's own signs, and "$&", which `String.replace` expands in a replacement.
 * The third holds leading blanks, line breaks of several sorts and control characters.
 */
const HOSTILE = [
  ...[
    "yes",
    "No",
    "off",
    "null",
    "~",
    "=",
    "<<",
    "1.10",
    "0123",
    "1_000",
    "0x1F",
    "1e3",
    ".inf",
    "12:30",
    "2024-01-02",
  ],
  ...[
    "Bob's",
    '"quoted"',
    "back\\slash{2}",
    "- dash",
    "-",
    "? q",
    "a: b",
    "# c",
    "*star",
    "|",
    "---",
    "a,b",
    "[x]",
    "$&",
    "name: x",
  ],
  ...[
    " lead",
    "a\n\nb",
    "a\n  b\nkind: pack",
    "\n a",
    "a\r\nb",
    "a\tb",
    "\tb",
    "a\u0085b",
    "a\u2028b",
    "\u0007\u007f",
    "漢字 😀",
  ],
];

/**
 * Puts the same text into nearly every string field of a kind's form, so that one round trip tries
 * all those places at once. Fields whose key contains "tokens", "skills" or "tags" keep their
 * default.
 */
function fillForm(kind: ArtifactKind, text: string): ArtifactForm {
  const entries = Object.entries(defaultForm(kind)).filter(
    ([key, value]) => typeof value === "string" && !/tokens|skills|tags/.test(key),
  );
  // Later spreads win: the defaults come first, then the text, then the nested lists that a plain
  // string cannot fill.
  return {
    ...defaultForm(kind),
    ...Object.fromEntries(entries.map(([key]) => [key, text])),
    ...(kind === "policy" && {
      when: ["post_response"],
      patterns: [{ id: text, regex: text, replacement: text }],
    }),
    ...(kind === "playbook" && {
      steps: [1, 2].map(() => ({
        name: text,
        prompt: text,
        role: "critic",
        model_hint: text,
        allowed_actions: [text],
      })),
    }),
    ...(kind === "pack" && { artifact_refs: [{ kind: "theme", slug: text, id: text }] }),
  };
}

/**
 * The threshold is tiny on purpose. JavaScript prints 0.0000001 as 1e-7, which PyYAML reads as a
 * string because its floats need a dot, while a YAML 1.2 reader sees a number.
 */
const ruleOf = (text: string) =>
  generateRuleYaml(
    text,
    [
      createBlock("prompt_phrase", { phrases: text }),
      createBlock("cost_above", { threshold_usd: "0.0000001" }),
    ],
    [createBlock("user_plan", { plan: text })],
    [createBlock("block", { message: text })],
  );
/**
 * The text stands both as a node's own argument and in the second node's list, so both places have
 * to be written and read alike.
 */
const graphOf = (text: string) => ({
  ...BLANK_STRATEGY,
  id: text,
  name: text,
  description: text,
  nodes: [createNode(text), createNode("b", "merge", "auto", [text, "b"])],
  output: text,
});

// One test for each text. %j prints it as JSON, which keeps control characters and line breaks
// visible in the test's name.
it.each(HOSTILE)("every editor reads back %j", async (text) => {
  for (const kind of KINDS) {
    const form = fillForm(kind, text);
    const yaml = formToYaml(kind, form);
    const read = isDwpKind(kind)
      ? yamlToForm(kind, yaml)
      : structuredDocToForm(kind, await parseStructuredArtifact(yaml));
    // The YAML is passed as the message, so a failure shows the text that was misread.
    expect(read, yaml).toEqual(form);
    // The `yaml` package reads the name without the app's own readers, so a mistake shared by the
    // app's writer and reader still shows. It also proves that "null" or "1.10" stays a string.
    expect(parse(yaml).name).toBe(text);
  }
  const { conditions, actions, triggers } = parseRuleYaml(ruleOf(text));
  // Plan and message must come back unchanged. Phrases are a comma list and come back tidied:
  // "a,b" as "a, b" and " lead" as "lead".
  expect([conditions[0]?.params.plan, actions[0]?.params.message, triggers[0]?.params.phrases]).toEqual([
    text,
    text,
    text.trim().replace(",", ", "),
  ]);
  expect(parseStrategyYaml(buildStrategyYaml(graphOf(text)))).toEqual(graphOf(text));
  expect(parse(writeYaml({ text }))).toEqual({ text });
});

it("reads the same with Python's YAML as with ours", () => {
  // Beside the forms, each text is also tried with a line break after it and before it, and as a
  // new value inside a one-line map that is followed by a comment.
  const texts = [
    ...HOSTILE.flatMap((text) => [
      ...KINDS.map((kind) => formToYaml(kind, fillForm(kind, text))),
      ruleOf(text),
      buildStrategyYaml(graphOf(text)),
      writeYaml({ text, list: [`${text}\n`, `a\n${text}`] }),
      updateYaml("meta: {name: x} # c", [[["meta", "name"], text]]),
    ]),
    ...KINDS.map((kind) => formToYaml(kind, defaultForm(kind))),
    ...[...STARTER_TEMPLATES, ...Object.values(KIND_STARTER_TEMPLATES).flat()].map(({ yaml }) => yaml),
    ...BUILT_IN_ARTIFACTS.map(({ source_yaml }) => source_yaml),
  ];
  // An unquoted date fails the whole run: `safe_load` makes a date object of it, which `json.dump`
  // cannot write.
  const script =
    "import json, sys, yaml; json.dump([yaml.safe_load(text) for text in json.load(sys.stdin)], sys.stdout)";
  // Needs PyYAML under this exact interpreter. All texts go through a single process, as starting
  // one for each would be slow.
  const read = JSON.parse(
    execFileSync("/usr/bin/python3", ["-c", script], { input: JSON.stringify(texts), encoding: "utf8" }),
  );
  // Both lists have the same order, so the index pairs Python's reading with ours.
  for (const [at, text] of texts.entries()) expect(read[at], text).toEqual(parse(text));
});

it("writes a new policy in the fixed layout", () => {
  // Compared character by character, including the blank after the colon of an empty field. A
  // change in layout fails here even when the YAML means the same.
  expect(formToYaml("policy", defaultForm("policy"))).toBe(
    "protocol: dwp-artifacts/v1\nkind: policy\nid: \nversion: 1.0.0\nname: \nlicense: MIT\npatterns:\n  - id: \n    regex: \non_match:\n  log: true\n  block: false\n",
  );
});

it("knows what a form would lose, and finds a free id", () => {
  const blank = buildStrategyYaml(BLANK_STRATEGY);
  // The added time limit is something the form has no place for, so saving through the form would
  // drop it.
  expect([blank, `${blank}\nconstraints:\n  max_wall_seconds: 5`].map(fitsStrategyForm)).toEqual([
    true,
    false,
  ]);
  expect(KIND_STARTER_TEMPLATES.policy?.map(({ yaml }) => parseRuleYaml(yaml).hasOtherRules)).toEqual([
    false,
    true,
    true,
  ]);
  // With the plain id and "-2" both taken, the next free one is "-3".
  expect(parse(withFreeId(blank, ["@me/my-strategy", "@me/my-strategy-2"])).meta.id).toBe(
    "@me/my-strategy-3",
  );
});

it("shows steps that have no name, and keeps them when another one is added in the form", () => {
  const text = writeYaml({ kind: "playbook", body: { steps: [{ prompt: "Sum up." }, { prompt: "Rank." }] } });
  const form = yamlToForm("playbook", toFormLayout(text));
  const longer = { ...form, steps: [...(form.steps ?? []), { name: "Last", prompt: "Thank." }] };
  // Takes the original text and the form's YAML before and after the edit, so that only the
  // difference reaches the text.
  const changed = applyFormChange(text, formToYaml("playbook", form), formToYaml("playbook", longer));
  // A missing result is read as an empty text, which cannot yield the three prompts, so the check
  // below fails.
  const prompts = yamlToForm("playbook", changed ?? "").steps?.map(({ prompt }) => prompt.trim());
  expect(prompts).toEqual(["Sum up.", "Rank.", "Thank."]);
});
