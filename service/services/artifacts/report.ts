/** What reading a document finds. An error refuses the document; a warning names what the service would ignore. */
import { isRecord } from "#common/normalise.ts";

const MAX_LIST_LENGTH = 200;
const isAbsent = (value: unknown) => value === undefined || value === null;

export type Report = ReturnType<typeof createReport>;

/** The readers take a value and its name in the document. A missing value is empty; a wrong one is an error. */
export function createReport() {
  const [errors, warnings] = [new Set<string>(), new Set<string>()];
  const error = (sentence: string): void => void errors.add(sentence);
  const warn = (sentence: string): void => void warnings.add(sentence);
  const ignore = (what: string) => warn(`This service ignores ${what}.`);

  function text(value: unknown, name: string): string {
    if (isAbsent(value)) return "";
    if (typeof value !== "object") return String(value);
    error(`"${name}" must be a text.`);
    return "";
  }

  function list(value: unknown, name: string): unknown[] {
    if (Array.isArray(value) && value.length <= MAX_LIST_LENGTH) return value;
    if (!isAbsent(value)) error(`"${name}" must be a list of at most ${MAX_LIST_LENGTH} entries.`);
    return [];
  }

  /** Warns of each key that is not among `knownKeys`, if these are given. */
  function mapping(value: unknown, name: string, knownKeys?: readonly string[]): Record<string, unknown> {
    if (!isRecord(value)) {
      if (!isAbsent(value)) error(`"${name}" must be a mapping.`);
      return {};
    }
    for (const key of Object.keys(value))
      if (knownKeys && !knownKeys.includes(key)) ignore(`the key "${key}"${name && ` under "${name}"`}`);
    return value;
  }

  function amount(value: unknown, name: string): number | undefined {
    if (typeof value === "number" && value >= 0) return value;
    if (!isAbsent(value)) error(`"${name}" must be a number of at least 0.`);
    return undefined;
  }

  return {
    errors,
    warnings,
    error,
    warn,
    ignore,
    text,
    list,
    mapping,
    amount,
    texts: (value: unknown, name: string): string[] =>
      list(value, name)
        .map((item) => text(item, name).trim())
        .filter(Boolean),
  };
}
