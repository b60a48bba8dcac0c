/**
 * Keeps secrets and raw bytes inside the core process, whatever a provider returns: every result and every
 * event is walked before it leaves for a window.
 */
import { types } from "node:util";

export const FORBIDDEN_FIELD_NAMES: readonly string[] = [
  "privateKey",
  "contentKey",
  "mnemonic",
  "recoveryPhrase",
];

/** Data that crosses is shallow; what is deeper than this most likely contains itself. */
const MAX_DEPTH = 500;

interface Offence {
  /** The way from the offending value up to the root. */
  steps: (string | number)[];
  reason: string;
}

const offence = (reason: string, ...steps: string[]): Offence => ({ reason, steps });

/** Plain records and lists are by far the most; only other objects are worth a closer look. */
function reasonAgainst(value: object): string | undefined {
  const prototype = Object.getPrototypeOf(value);
  if (prototype === Object.prototype || prototype === null) return undefined;
  if (ArrayBuffer.isView(value) || types.isAnyArrayBuffer(value))
    return "raw byte buffer is never allowed across the bridge";
  if (types.isMap(value) || types.isSet(value)) return "only records and lists may cross the bridge";
  return undefined;
}

/** The path is put together only once something was found, so that a clean value costs no text at all. */
function findOffence(value: unknown, names: readonly string[], depth: number): Offence | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  if (depth > MAX_DEPTH) return offence("nested too deeply");
  if (Array.isArray(value)) {
    for (let index = 0; index < value.length; index++) {
      const found = findOffence(value[index], names, depth + 1);
      if (found) {
        found.steps.push(index);
        return found;
      }
    }
    return undefined;
  }
  const reason = reasonAgainst(value);
  if (reason) return offence(reason);
  for (const name of Object.keys(value)) {
    if (names.includes(name)) return offence(`field name "${name}" must never cross the bridge`, name);
    const found = findOffence((value as Record<string, unknown>)[name], names, depth + 1);
    if (found) {
      found.steps.push(name);
      return found;
    }
  }
  return undefined;
}

export function assertNoForbiddenShapes(
  value: unknown,
  path = "$",
  names: readonly string[] = FORBIDDEN_FIELD_NAMES,
): void {
  const found = findOffence(value, names, 0);
  if (!found) return;
  const steps = found.steps.reverse().map((step) => (typeof step === "number" ? `[${step}]` : `.${step}`));
  throw new Error(`forbidden shape at ${path}${steps.join("")}: ${found.reason}`);
}

export interface SourcePlace {
  line: number;
  column: number;
  name: string;
}

/** Where a text that defines shapes declares a forbidden field. */
export function sourceGrep(
  sourceText: string,
  names: readonly string[] = FORBIDDEN_FIELD_NAMES,
): SourcePlace[] {
  const patterns = names.map((name) => ({
    name,
    pattern: new RegExp(`(?<![\\p{L}\\p{N}_])${name}(?=["']?\\s*:)`, "gu"),
  }));
  return sourceText
    .split("\n")
    .flatMap((text, index) =>
      patterns.flatMap(({ name, pattern }) =>
        [...text.matchAll(pattern)].map((match) => ({ line: index + 1, column: match.index + 1, name })),
      ),
    );
}
