/** The tools whose rule files can be imported, and how each file reaches its converter. */
import type { Conversion } from "#common/api/artifacts.ts";
import { convertContinueConfig, convertCursorRules, convertGpt, convertSkill } from "../api.ts";

export interface ImportSource {
  readonly label: string;
  readonly description: string;
  readonly accept?: string;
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
    convert: convertSkill,
  },
  {
    label: "ChatGPT GPT",
    accept: ".json",
    description: "Drop a Custom GPT export JSON.",
    convert: (text) => convertGpt(readJson(text)),
  },
  { label: "Cursor rules", description: "Drop or paste your .cursorrules.", convert: convertCursorRules },
  {
    label: "Continue config",
    accept: ".json",
    description: "Drop the Continue config.json.",
    convert: (text) => convertContinueConfig(readJson(text)),
  },
];
