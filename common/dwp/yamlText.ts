/**
 * Single YAML values, written and read without a YAML library. What is written here reads the same in YAML 1.1 and
 * 1.2, so that other tools see what the user typed.
 */
import { parseJson } from "../normalise.ts";

const INDICATORS = /[:#[\]{}&*!|>'"%@`]/;
/** Control characters, lone surrogates, and what only some readers take for a line break. */
const UNPRINTABLE = /[\p{Cc}\p{Cs}\u2028\u2029\ufeff\ufffe\uffff]/u;
const KEYWORD = /^(y|n|yes|no|on|off|true|false|null|~|=|<<)$/i;
const NUMBER_OR_DATE =
  /^[-+]?((\d[\d_]*(\.[\d_]*)?|\.[\d_]+)(e[-+]?\d+)?|0[xob][\da-f_]+|\.inf|\.nan|\d{4}-\d\d?-\d\d?)$/i;
const AWKWARD_EDGE = /^([\s,]|[-?](\s|$))|\s$/;

export const canStandPlain = (text: string): boolean =>
  ![INDICATORS, UNPRINTABLE, KEYWORD, NUMBER_OR_DATE, AWKWARD_EDGE].some((pattern) => pattern.test(text));

/** Blanks at the start would be taken for the block's indentation, and readers differ over a blank last line. */
export const canStandInBlock = (text: string): boolean =>
  !UNPRINTABLE.test(text.replace(/[\n\t]/g, "")) &&
  !/^\n*[ \t]/.test(text) &&
  !/\n[ \t]/.test(text.slice(text.trimEnd().length));

/** For the inside of double quotes: escapes what JSON leaves as it is and YAML readers refuse or fold. */
export const escapeUnprintable = (text: string): string =>
  text.replace(
    /[\u007f-\u009f\u2028\u2029\ufeff\ufffe\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );

export const doubleQuoted = (text: string): string => escapeUnprintable(JSON.stringify(text));

/** Single quotes have no escapes, so a text that needs one gets double quotes. */
export const singleQuoted = (text: string): string =>
  UNPRINTABLE.test(text) ? doubleQuoted(text) : `'${text.replaceAll("'", "''")}'`;

/** YAML 1.1 takes an exponent for a number only after a decimal point. */
export const writeNumber = (value: number): string => String(value).replace(/^(-?\d+)e/, "$1.0e");

export type Scalar = string | number | boolean | null | undefined;

/** An empty text is written as nothing at all, a missing value as two double quotes. */
export function escapeYamlVal(value: Scalar): string {
  if (value === null || value === undefined) return '""';
  if (typeof value === "number") return writeNumber(value);
  if (typeof value === "boolean") return String(value);
  return canStandPlain(value) ? value : doubleQuoted(value);
}

/** The text that the rest of a line stands for. A quote without its partner is dropped: the user is still typing. */
export function readScalar(written: string): string {
  const text = written.trim();
  const decoded = text.startsWith('"') ? parseJson(text) : undefined;
  if (typeof decoded === "string") return decoded;
  if (/^'.*'$/.test(text)) return text.slice(1, -1).replaceAll("''", "'");
  return text.replace(/^["']|["']$/g, "");
}

export const indent = (spaces: number, text: string): string => " ".repeat(spaces) + text;

export const scalarLine = (spaces: number, key: string, value: Scalar): string =>
  indent(spaces, `${key}: ${escapeYamlVal(value)}`);

export function listLines(spaces: number, key: string, items: readonly string[]): string[] {
  const entries = items.filter(Boolean).map((item) => indent(spaces + 2, `- ${escapeYamlVal(item)}`));
  return entries.length === 0 ? [indent(spaces, `${key}: []`)] : [indent(spaces, `${key}:`), ...entries];
}

export const blockLines = (spaces: number, key: string, text: string): string[] =>
  canStandInBlock(text)
    ? [indent(spaces, `${key}: |`), ...text.split("\n").map((line) => indent(spaces + 2, line))]
    : [indent(spaces, `${key}: ${doubleQuoted(text)}`)];
