/** The blanks of an item's text, such as [ROLE], which its user fills in when installing it. */
import { isRecord } from "../normalise.ts";

const BLANK = /\[([A-Z][A-Z0-9_]{1,40})\]/g;

/** Each once, in the order in which they stand. */
export function listBlanks(value: unknown): string[] {
  if (typeof value === "string")
    return [...new Set(Array.from(value.matchAll(BLANK), ([, name = ""]) => name))];
  const parts = Array.isArray(value) ? value : isRecord(value) ? Object.values(value) : [];
  return [...new Set(parts.flatMap(listBlanks))];
}

/** The value with every blank replaced in its texts. A blank without an answer stays. */
export function fillBlanks(value: unknown, answers: Readonly<Record<string, string>>): unknown {
  if (typeof value === "string")
    return value.replace(
      BLANK,
      (blank, name: string) => (Object.hasOwn(answers, name) ? answers[name] : blank) ?? blank,
    );
  if (Array.isArray(value)) return value.map((part) => fillBlanks(part, answers));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, fillBlanks(part, answers)]));
}

/** "TECH_STACK" as a field's label: "Tech stack". */
export const labelOfBlank = (name: string): string =>
  name.charAt(0) + name.slice(1).toLowerCase().replaceAll("_", " ");
