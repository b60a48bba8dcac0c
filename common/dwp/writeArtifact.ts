/** Writes the artifact editor's form as a document. `readArtifact.ts` relies on this layout. */
import { csvToList } from "../text.ts";
import { type BrelActionBinding, bindingName } from "./actions.ts";
import {
  type ArtifactForm,
  type ArtifactKind,
  type FormStep,
  formToArtifactBody,
  isDwpKind,
} from "./artifactForm.ts";
import { blockLines, indent, listLines, type Scalar, scalarLine } from "./yamlText.ts";

export const BLOCK_KEYS = ["instructions", "custom_css"];

/**
 * Returns an array so that callers can spread it into their lines: an unset or empty value then
 * leaves no line, whereas scalarLine alone would write the key with "" or with nothing after it.
 */
const lineIfSet = (spaces: number, key: string, value: string | undefined) =>
  value ? [scalarLine(spaces, key, value)] : [];

/**
 * Policies put their rules at the top level, without a "body:" line. Passing "- id" as the key
 * opens a list item at two spaces, and the next keys stand at four to line up with "id".
 */
function policyLines({ when = [], patterns = [], ...form }: ArtifactForm): string[] {
  return [
    ...(when.length > 0 ? listLines(0, "when", when) : []),
    ...(patterns.length > 0 ? ["patterns:"] : []),
    ...patterns.flatMap(({ id, regex, replacement }) => [
      scalarLine(2, "- id", id),
      scalarLine(4, "regex", regex),
      ...lineIfSet(4, "replacement", replacement),
    ]),
    "on_match:",
    scalarLine(2, "log", Boolean(form.on_match_log)),
    scalarLine(2, "block", Boolean(form.on_match_block)),
    ...lineIfSet(2, "user_message", form.on_match_user_message),
  ];
}

/**
 * A step's item opens at four spaces, its other keys align at six, and those under "adapter:" at
 * eight. That heading appears only when vendor or model_hint is set, since alone it would read as
 * null.
 */
function stepLines({
  name,
  role,
  vendor,
  model_hint,
  allowed_actions = [],
  on_side_effect,
  prompt,
}: FormStep): string[] {
  return [
    scalarLine(4, "- name", name),
    ...lineIfSet(6, "role", role),
    ...(vendor || model_hint ? [indent(6, "adapter:")] : []),
    ...lineIfSet(8, "vendor", vendor),
    ...lineIfSet(8, "model_hint", model_hint),
    ...(allowed_actions.length > 0 ? listLines(6, "allowed_actions", allowed_actions) : []),
    ...lineIfSet(6, "on_side_effect", on_side_effect),
    ...(prompt ? blockLines(6, "prompt", prompt) : []),
  ];
}

/**
 * An action bound by name alone gets its path from the name: where bindingName gives "lint", the
 * ref is ./actions/lint.brel.json. An empty ref in a record falls back in the same way.
 */
function bindingLines(binding: BrelActionBinding): string[] {
  const name = bindingName(binding);
  const record = typeof binding === "string" ? undefined : binding;
  return [
    scalarLine(4, "- name", name),
    scalarLine(6, "ref", record?.ref || `./actions/${name}.brel.json`),
    ...lineIfSet(6, "on_side_effect", record?.on_side_effect),
  ];
}

/** Unlike the body object, the document keeps a reference that names nothing yet. */
function packLines({ artifact_refs = [], actions = [], ...form }: ArtifactForm): string[] {
  // Title and description fall back to the document's own, and a reference without a kind counts
  // as a policy. Tags are written even when there are none, as "tags: []".
  return [
    scalarLine(2, "title", form.title || form.name),
    scalarLine(2, "description", form.pack_description || form.description),
    indent(2, "artifact_refs:"),
    ...artifact_refs.flatMap(({ kind, slug, id }) => [
      scalarLine(4, "- kind", kind || "policy"),
      ...lineIfSet(6, "slug", slug),
      ...lineIfSet(6, "id", id),
    ]),
    ...(actions.length > 0 ? [indent(2, "actions:"), ...actions.flatMap(bindingLines)] : []),
    ...listLines(2, "tags", csvToList(form.tags)),
  ];
}

function bodyLines([key, value]: [string, unknown]): string[] {
  // Arrays must be caught first, because String(value) below would join their items with commas.
  // Empty items are left out by listLines.
  if (Array.isArray(value)) return listLines(2, key, value);
  return BLOCK_KEYS.includes(key) ? blockLines(2, key, String(value)) : [scalarLine(2, key, value as Scalar)];
}

/**
 * Guidelines, policies, playbooks and packs are laid out straight from the form. Other kinds go
 * through formToArtifactBody, and each entry of its result becomes one key under "body:".
 */
function ownLines(kind: ArtifactKind, form: ArtifactForm): string[] {
  switch (kind) {
    case "guideline":
      return form.body ? blockLines(0, "body", form.body) : [];
    case "policy":
      return policyLines(form);
    case "playbook":
      return [
        ...lineIfSet(0, "goal", form.goal),
        ...(form.steps?.length ? ["body:", indent(2, "steps:"), ...form.steps.flatMap(stepLines)] : []),
      ];
    case "pack":
      return ["body:", ...packLines(form)];
    default:
      return ["body:", ...Object.entries(formToArtifactBody(kind, form)).flatMap(bodyLines)];
  }
}

/**
 * Puts the shared header first, then the lines of the kind. DWP kinds open with a protocol line;
 * others open with tesk_version and also carry schema_version after the id. A version typed as 1.0
 * comes out in quotes, since it would otherwise be read as a number, while 1.0.0 stays plain.
 */
export function formToYaml(kind: ArtifactKind, form: ArtifactForm): string {
  const lines = [
    isDwpKind(kind) ? "protocol: dwp-artifacts/v1" : "tesk_version: 1",
    `kind: ${kind}`,
    scalarLine(0, "id", form.id),
    ...(isDwpKind(kind) ? [] : ["schema_version: 1"]),
    scalarLine(0, "version", form.version || "1.0.0"),
    scalarLine(0, "name", form.name),
    ...lineIfSet(0, "description", form.description),
    ...lineIfSet(0, "license", form.license),
    ...ownLines(kind, form),
  ];
  return `${lines.join("\n")}\n`;
}
