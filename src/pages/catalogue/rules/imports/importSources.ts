/** The tools whose rule files can be imported, and how each file reaches its converter. */
import type { Conversion, ConvertedArtifact } from "#common/api/artifacts.ts";
import { readTextFile } from "#common/decodeText.ts";
import { capitalize } from "#common/text.ts";
import { errorText } from "#ui/index.ts";
import { convertContinueConfig, convertCursorRules, convertGpt, convertSkill } from "../api.ts";

export interface ImportSource {
  readonly label: string;
  readonly description: string;
  readonly accept?: string;
  /** What the converter calls a file that names nothing. */
  readonly fallbackNames?: readonly string[];
  convert(text: string): Promise<Conversion>;
}

/** A Continue configuration holds the user's vendor keys, also in headers and environments. They stay in this browser. */
const SECRET_FIELDS = ["apiKey", "requestOptions", "env"];

function readJson(text: string): unknown {
  try {
    return JSON.parse(text, (key, value) => (SECRET_FIELDS.includes(key) ? undefined : value));
  } catch {
    throw new Error("File is not valid JSON");
  }
}

export const IMPORT_SOURCES: readonly ImportSource[] = [
  {
    label: "Claude SKILL.md",
    accept: ".md",
    description: "Drop a SKILL.md file or paste its content.",
    fallbackNames: ["Imported skill"],
    convert: convertSkill,
  },
  {
    label: "ChatGPT GPT",
    accept: ".json",
    description: "Drop a Custom GPT export JSON.",
    convert: (text) => convertGpt(readJson(text)),
  },
  {
    label: "Cursor rules",
    description: "Drop or paste your .cursorrules and .mdc files.",
    fallbackNames: ["Cursor rules"],
    convert: convertCursorRules,
  },
  {
    label: "Continue config",
    accept: ".json",
    description: "Drop the Continue config.json.",
    convert: (text) => convertContinueConfig(readJson(text)),
  },
];

/** "react-testing.mdc" as a name: "React testing". */
const nameOfFile = (file: string) =>
  capitalize(
    file
      .replace(/^\.+/, "")
      .replace(/\.\w+$/, "")
      .replace(/[-_]+/g, " ")
      .trim(),
  );

/**
 * Converts one file after the other. A file that cannot be read is named among the warnings; only when none can, it
 * fails. What has no name of its own is called after its file.
 */
export async function convertFiles(source: ImportSource, files: readonly File[]): Promise<Conversion> {
  const found: { artifact: ConvertedArtifact; file: string }[] = [];
  const warnings = new Set<string>();
  let failure: unknown;
  for (const file of files) {
    try {
      const converted = await source.convert(await readTextFile(file));
      found.push(...converted.artifacts.map((artifact) => ({ artifact, file: nameOfFile(file.name) })));
      for (const warning of converted.warnings) warnings.add(warning);
    } catch (reason) {
      failure = reason;
      warnings.add(`${file.name}: ${errorText(reason)}`);
    }
  }
  if (found.length === 0 && failure) throw failure;
  const names = found.map(({ artifact }) => artifact.suggested_name);
  const artifacts = found.map(({ artifact, file }) => {
    const { suggested_name: name } = artifact;
    if (source.fallbackNames?.includes(name)) return { ...artifact, suggested_name: file };
    // Many rules begin with the same heading, such as "Persona".
    const isShared = names.filter((other) => other === name).length > 1;
    return isShared ? { ...artifact, suggested_name: `${name} (${file})` } : artifact;
  });
  return { artifacts, warnings: [...warnings] };
}
