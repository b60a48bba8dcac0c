/**
 * Reads a document back into the artifact editor's form: the DWP kinds line by line, in the layout of
 * `writeArtifact.ts`, and the others with the YAML library, which loads on first use.
 */
import { asRecord, isRecord, parseJson } from "../normalise.ts";
import type { BrelActionBinding } from "./actions.ts";
import {
  type ArtifactForm,
  type ArtifactKind,
  defaultForm,
  EMPTY_PATTERN,
  EMPTY_REF,
  type FormStep,
  isDwpKind,
  withoutScope,
} from "./artifactForm.ts";
import { BLOCK_KEYS } from "./writeArtifact.ts";
import { doubleQuoted, indent, readScalar } from "./yamlText.ts";

type Lines = readonly string[];

const splitLines = (text: string): Lines => text.split(/\r?\n/);
const findKey = (lines: Lines, spaces: number, key: string) =>
  lines.findIndex((line) => line.startsWith(indent(spaces, `${key}:`)));

function scalarAt(lines: Lines, spaces: number, key: string): string {
  return readScalar(lines[findKey(lines, spaces, key)]?.slice(spaces + key.length + 1) ?? "");
}

/** The lines under a key. An empty line belongs to them: they end at the next line that stands no deeper than the key. */
function linesUnder(lines: Lines, spaces: number, key: string): Lines {
  const start = findKey(lines, spaces, key) + 1;
  if (start === 0) return [];
  const end = lines.findIndex((line, at) => at >= start && line.slice(0, spaces + 1).trim() !== "");
  return lines.slice(start, end < 0 ? undefined : end);
}

function blockAt(lines: Lines, spaces: number, key: string): string {
  if (!/^[^:]*:\s*\|/.test(lines[findKey(lines, spaces, key)] ?? "")) return scalarAt(lines, spaces, key);
  const indentation = new RegExp(`^ {1,${spaces + 2}}`);
  return linesUnder(lines, spaces, key)
    .map((line) => line.replace(indentation, ""))
    .join("\n")
    .trimEnd();
}

function listAt(lines: Lines, spaces: number, key: string): string[] {
  const dash = indent(spaces + 2, "- ");
  return linesUnder(lines, spaces, key).flatMap((line) =>
    line.startsWith(dash) ? readScalar(line.slice(dash.length)) : [],
  );
}

/** Cuts a list of mappings at its dashes. These become blanks, so that each entry's first key reads like the others. */
function entriesOf(lines: Lines, spaces: number): Lines[] {
  const entries: string[][] = [];
  for (const line of lines) {
    if (line.startsWith(indent(spaces, "- "))) entries.push([line.replace("- ", "  ")]);
    else entries.at(-1)?.push(line);
  }
  return entries;
}

export const extractScalar = (text: string, key: string): string => scalarAt(splitLines(text), 0, key);

function readPolicy(lines: Lines): Partial<ArtifactForm> {
  const patterns = entriesOf(linesUnder(lines, 0, "patterns"), 2).map((entry) => ({
    id: scalarAt(entry, 4, "id"),
    regex: scalarAt(entry, 4, "regex"),
    replacement: scalarAt(entry, 4, "replacement"),
  }));
  const onMatch = linesUnder(lines, 0, "on_match");
  return {
    when: listAt(lines, 0, "when"),
    patterns: patterns.length > 0 ? patterns : [EMPTY_PATTERN],
    on_match_log: scalarAt(onMatch, 2, "log") === "true",
    on_match_block: scalarAt(onMatch, 2, "block") === "true",
    on_match_user_message: scalarAt(onMatch, 2, "user_message"),
  };
}

function readStep(entry: Lines): FormStep {
  const adapter = linesUnder(entry, 6, "adapter");
  const optional = {
    role: scalarAt(entry, 6, "role"),
    vendor: scalarAt(adapter, 8, "vendor"),
    model_hint: scalarAt(adapter, 8, "model_hint"),
    allowed_actions: listAt(entry, 6, "allowed_actions"),
    on_side_effect: scalarAt(entry, 6, "on_side_effect"),
  };
  return {
    name: scalarAt(entry, 6, "name"),
    prompt: blockAt(entry, 6, "prompt"),
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value.length > 0)),
  };
}

function readPlaybook(lines: Lines): Partial<ArtifactForm> {
  const steps = entriesOf(linesUnder(linesUnder(lines, 0, "body"), 2, "steps"), 4).map(readStep);
  return { goal: scalarAt(lines, 0, "goal"), steps: steps.length > 0 ? steps : [{ name: "", prompt: "" }] };
}

export function yamlToForm(kind: ArtifactKind, text: string): ArtifactForm {
  const lines = splitLines(text);
  return {
    id: scalarAt(lines, 0, "id"),
    name: scalarAt(lines, 0, "name"),
    version: scalarAt(lines, 0, "version") || "1.0.0",
    description: scalarAt(lines, 0, "description"),
    license: scalarAt(lines, 0, "license") || "MIT",
    ...(kind === "guideline" && { body: blockAt(lines, 0, "body") }),
    ...(kind === "policy" && readPolicy(lines)),
    ...(kind === "playbook" && readPlaybook(lines)),
  };
}

export async function parseStructuredArtifact(text: string): Promise<Record<string, unknown>> {
  const trimmed = text.trim();
  if (trimmed === "") throw new Error("Artifact document is empty");
  const parsed: unknown = trimmed.startsWith("{")
    ? JSON.parse(trimmed)
    : (await import("yaml")).parse(trimmed, { logLevel: "error" });
  if (typeof parsed !== "object" || parsed === null) throw new Error("Artifact document must be an object");
  return asRecord(parsed);
}

const toText = (value: unknown): string => (Array.isArray(value) ? value.join(", ") : String(value ?? ""));

/** The form's fields that do not simply take the body's key of the same name. */
function readSpecialFields(
  kind: ArtifactKind,
  body: Record<string, unknown>,
  form: ArtifactForm,
): Partial<ArtifactForm> {
  const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  const title = toText(body.title ?? form.name);
  switch (kind) {
    case "redaction-pattern":
      return {
        case_insensitive: listOf(body.flags).some((flag) => flag === "case-insensitive" || flag === "i"),
      };
    case "source":
      return { title };
    case "theme":
      return { theme_name: toText(body.name ?? form.name) };
    case "pack": {
      const refs = listOf(body.artifact_refs)
        .map(asRecord)
        .map(({ kind, slug, id }) => ({
          kind: toText(kind ?? "policy"),
          slug: toText(slug),
          id: toText(id),
        }));
      const isBinding = (value: unknown): value is BrelActionBinding =>
        typeof (isRecord(value) ? value.name : value) === "string";
      return {
        title,
        pack_description: toText(body.description ?? form.description),
        artifact_refs: refs.length > 0 ? refs : [EMPTY_REF],
        actions: listOf(body.actions).filter(isBinding),
      };
    }
    default:
      return {};
  }
}

export function structuredDocToForm(kind: ArtifactKind, doc: Record<string, unknown>): ArtifactForm {
  const body = asRecord(doc.body);
  const common = {
    id: toText(doc.id),
    name: toText(doc.name ?? body.name ?? body.title),
    version: toText(doc.version ?? "1.0.0"),
    description: toText(doc.description ?? body.description),
    license: toText(doc.license ?? "MIT"),
  };
  if (isDwpKind(kind)) return { ...defaultForm(kind), ...common };
  const own = Object.entries(defaultForm(kind)).map(([key, fallback]) => {
    const value = body[key] ?? fallback;
    if (typeof fallback === "number") return [key, Number(value) || 0];
    // A literal block ends in a line feed that the user never typed.
    return [key, BLOCK_KEYS.includes(key) ? toText(value).trimEnd() : toText(value)];
  });
  return { ...Object.fromEntries(own), ...common, ...readSpecialFields(kind, body, common) };
}

/** The result need not be one of `KINDS`. */
export function detectKindFromText(text: string, fallback: string): string {
  const named = /^kind:[ \t]*([\w-]+)/m.exec(text)?.[1];
  const { kind } = asRecord(named === undefined && text.trim().startsWith("{") && parseJson(text));
  return named ?? (typeof kind === "string" ? kind : fallback);
}

/** The layout of the rules library, which the artifact form cannot show. */
export const hasMetaBlock = (text: string): boolean => /^meta:/m.test(text);

const WITHOUT_FIELD = /^(rules|context|trigger|prompt|steps|shape|custom_instructions|post_rewrite):/gm;
/** The keys of a policy, guideline or playbook that act, and that the artifact form has no field for. */
export const listKeysWithoutField = (text: string): string[] =>
  Array.from(text.matchAll(WITHOUT_FIELD), ([, key = ""]) => key);

/** A built-in's document under an id of the user's own, without its author and signature. */
export function copyBuiltIn({
  id,
  kind,
  source_yaml,
}: {
  id: string;
  kind: string;
  source_yaml: string;
}): string {
  const idLine = `id: ${doubleQuoted(`user/${withoutScope(id || extractScalar(source_yaml, "id") || "custom")}-copy`)}`;
  return (source_yaml || `kind: ${kind}\n${idLine}\nversion: 1.0.0\n`)
    .replace(/^id:.*$/m, () => idLine)
    .replace(/^author:.*$/m, "")
    .replace(/^signature:.*$/m, "signature: ");
}
