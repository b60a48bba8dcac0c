/** Turns the rule files of other tools into documents. Nothing is stored here: the user sees the result first. */
import type { Conversion, ConvertedArtifact } from "#common/api/artifacts.ts";
import { slugify } from "#common/dwp/artifactForm.ts";
import { FIRST_VERSION, TESK_VERSION } from "#common/dwp/document.ts";
import { readScalar } from "#common/dwp/yamlText.ts";
import { asRecord, capList, isRecord, trimText } from "#common/normalise.ts";
import { csvToList } from "#common/text.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { badRequest, Refusal } from "../../../errors.ts";
import { parseYamlMapping, writeYaml } from "../../../services/artifacts/yaml.ts";

const ANY_LENGTH = Number.POSITIVE_INFINITY;
const SIDE_FILES = /\b(scripts|references|assets)\/[\w.-]/;

interface Source {
  readonly name: unknown;
  readonly description?: unknown;
  readonly text: string;
}

/** A file without a name gets an id from its text, so that two such files do not take each other's place. */
function toArtifact(
  kind: "playbook" | "guideline",
  { name: given, description, text }: Source,
  fallbackName: string,
): ConvertedArtifact {
  const name = trimText(given, 80) || fallbackName;
  const slug = slugify(trimText(given, 80)) || `${slugify(fallbackName)}-${sha256Hex(text).slice(0, 6)}`;
  const meta = {
    tesk: TESK_VERSION,
    kind,
    id: `@me/${slug}`,
    version: FIRST_VERSION,
    name,
    description: trimText(description, 4_000) || undefined,
  };
  const body = kind === "playbook" ? { prompt: text } : { shape: { instructions: text } };
  return { kind, suggested_name: name, content_yaml: writeYaml({ meta, ...body }) };
}

/** Only the first closing "---" ends the head. A file without one is all body. */
function splitHead(content: string): { head: string; body: string } {
  const text = content.replace(/^\ufeff/, "").replaceAll("\r\n", "\n");
  const [whole = "", head = ""] = /^---[ \t]*\n(|[\s\S]*?\n)---[ \t]*(?:\n|$)/.exec(text) ?? [];
  const body = text.slice(whole.length).trim();
  if (body === "") throw badRequest("This file holds no instructions.");
  return { head, body };
}

/** For a head that is no YAML. The items of a block list are joined with commas, and the lines of a long text with blanks. */
function readHeadLines(head: string): Record<string, unknown> {
  const fields = new Map<string, string>();
  let lastKey = "";
  for (const line of head.split("\n")) {
    const [, key, value = ""] = /^([\w-]+):(.*)$/.exec(line) ?? [];
    lastKey = key ?? lastKey;
    if (key) fields.set(key, readScalar(value));
    else if (/^\s*- /.test(line))
      fields.set(lastKey, `${fields.get(lastKey)},${readScalar(line.trim().slice(2))}`);
    else if (lastKey && /^\s+\S/.test(line)) {
      const before = fields.get(lastKey)?.replace(/^[>|][+-]?$/, "");
      fields.set(lastKey, `${before} ${line.trim()}`.trim());
    }
  }
  return Object.fromEntries(fields);
}

function readSkillHead(head: string): Record<string, unknown> {
  try {
    return parseYamlMapping(head);
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure;
    return readHeadLines(head);
  }
}

const firstHeading = (text: string) => /^# +(.+)$/m.exec(text)?.[1];

export function convertSkill(content: string): Conversion {
  const { head, body } = splitHead(content);
  const { name = firstHeading(body), description } = readSkillHead(head);
  return {
    artifacts: [toArtifact("playbook", { name, description, text: body }, "Imported skill")],
    warnings: SIDE_FILES.test(body)
      ? ["This skill names files under scripts/, references/ or assets/. They are not imported."]
      : [],
  };
}

const CURSOR_FIELDS = ["description", "globs", "alwaysApply"];

/** The head of such a rule is seldom YAML: its globs begin with an unquoted star. */
export function convertCursorRules(content: string): Conversion {
  const { head, body: rule } = splitHead(content);
  const fields = readHeadLines(head);
  const { description, globs: written } = fields;
  const names = Object.keys(fields);
  // Other Markdown begins with more, such as the day from which a rule holds, or with a text between two lines.
  const isOwnHead =
    head.trim() === "" || (names.length > 0 && names.every((name) => CURSOR_FIELDS.includes(name)));
  const body = isOwnHead ? rule : `${head.trim()}\n\n${rule}`;
  const globs = csvToList(trimText(written, 2_000).replace(/^\[|\]$/g, ""))
    .map(readScalar)
    .join(", ");
  const text = globs ? `For files that match ${globs}:\n\n${body}` : body;
  return {
    artifacts: [
      // Many such rules begin with the same heading, such as "Persona".
      toArtifact("guideline", { name: description || firstHeading(rule), description, text }, "Cursor rules"),
    ],
    warnings: globs
      ? ["A chat has no open files, so this guideline goes into every turn and names its globs in words."]
      : [],
  };
}

export function convertGpt(exported: unknown): Conversion {
  const outer = asRecord(exported);
  const gpt = isRecord(outer.gizmo) ? outer.gizmo : outer;
  const { name, description } = { ...gpt, ...asRecord(gpt.display) };
  const text = trimText(gpt.instructions, ANY_LENGTH);
  if (text === "") throw badRequest('This export holds no "instructions".');
  const leftOut = ["files", "knowledge", "tools", "actions"].filter(
    (key) => capList(outer[key] ?? gpt[key], 1, () => key).length > 0,
  );
  return {
    artifacts: [toArtifact("playbook", { name, description, text }, "Imported GPT")],
    warnings: leftOut.length > 0 ? [`Not imported: the GPT's ${leftOut.join(" and ")}.`] : [],
  };
}

export function convertContinueConfig(config: unknown): Conversion {
  if (!isRecord(config)) throw badRequest("This is no Continue configuration.");
  const rules = capList(config.rules, 200, (rule) => (isRecord(rule) ? rule.rule : rule));
  const standing = [config.systemMessage, ...rules]
    .map((rule) => trimText(rule, ANY_LENGTH))
    .filter(Boolean)
    .join("\n\n");
  const texts = capList(config.models, 100, (model) =>
    isRecord(model) ? trimText(model.systemMessage, ANY_LENGTH) : "",
  );
  const byModel = [...new Set(texts)].filter((text) => text !== "" && !standing.includes(text));
  const commands = capList(config.customCommands, 100, (command) => {
    const { name, description, prompt } = asRecord(command);
    // The user's message follows the instructions anyway.
    const text = trimText(prompt, ANY_LENGTH)
      .replace(/\{\{\{? ?input ?\}?\}\}/g, "")
      .trim();
    return text ? toArtifact("playbook", { name, description, text }, "Continue command") : undefined;
  });
  return {
    artifacts: [
      ...(standing ? [toArtifact("guideline", { name: undefined, text: standing }, "Continue rules")] : []),
      ...byModel.map((text) => toArtifact("guideline", { name: undefined, text }, "Continue model rules")),
      ...commands,
    ],
    warnings:
      "models" in config
        ? ["Models are not imported. Add their keys under Settings, Models and connections."]
        : [],
  };
}
