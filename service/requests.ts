/** Reads a request's query and body against their schemas. What doesn't fit is refused with a sentence. */
import type { z } from "zod";
import { parseJson } from "#common/normalise.ts";
import { hasTooManyValues } from "#node/hasTooManyValues.ts";
import { badRequest, refuse } from "./errors.ts";

/** Deeper JSON would overflow the stack of whatever walks or stores it. */
const MAX_DEPTH = 100;

function isTooDeep(value: unknown, depth = 0): boolean {
  if (typeof value !== "object" || value === null) return false;
  return depth >= MAX_DEPTH || Object.values(value).some((child) => isTooDeep(child, depth + 1));
}

/** `numberWeight` as for `hasTooManyValues`. */
export function readJson(text: string, numberWeight = 1): unknown {
  if (hasTooManyValues(text, { numberWeight })) throw refuse(413, "too_large", "That is too large to send.");
  const value = text === "" ? {} : parseJson(text);
  if (value === undefined) throw badRequest("The request is not valid JSON.");
  if (isTooDeep(value)) throw badRequest("The request is nested too deeply.");
  return value;
}

const TYPE_NAMES: Readonly<Record<string, string>> = {
  string: "a text",
  number: "a number",
  int: "a whole number",
  boolean: "true or false",
  array: "a list",
  object: "an object",
  record: "an object",
};

/** The sentence for a fault whose schema brings none of its own. */
const describeIssue: z.core.$ZodErrorMap = (issue) => {
  const field = issue.path?.length ? `"${issue.path.join(".")}"` : "The request";
  if (issue.input === undefined || issue.input === "") return `${field} is missing.`;
  switch (issue.code) {
    case "invalid_type":
      return `${field} must be ${TYPE_NAMES[issue.expected] ?? issue.expected}.`;
    case "invalid_value":
      return `${field} must be ${issue.values.length > 1 ? "one of " : ""}${issue.values.join(", ")}.`;
    case "too_big":
      if (issue.origin === "string") return `${field} is longer than ${issue.maximum} characters.`;
      if (issue.origin === "array") return `${field} has more than ${issue.maximum} entries.`;
      return `${field} must be ${issue.inclusive ? "at most" : "below"} ${issue.maximum}.`;
    case "too_small":
      if (issue.origin === "string") return `${field} is shorter than ${issue.minimum} characters.`;
      if (issue.origin === "array") return `${field} needs more entries: at least ${issue.minimum}.`;
      return `${field} must be ${issue.inclusive ? "at least" : "above"} ${issue.minimum}.`;
    default:
      return `${field} is not valid.`;
  }
};

/** A fault is looked for in every entry of a record, which takes seconds where tens of thousands have one. */
const MAX_KEYS = 2_000;

function hasTooManyKeys(value: unknown): boolean {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  const children = Object.values(value);
  return children.length > MAX_KEYS || children.some(hasTooManyKeys);
}

/** Ends the check of a list at its first fault, which is the only one that is told. `zod` has no public name for it. */
const AT_FIRST_FAULT: object = { abortEarly: true };

export function parseInput<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  if (hasTooManyKeys(value)) throw refuse(413, "too_large", "That is too large to send.");
  const result = schema.safeParse(value, { error: describeIssue, ...AT_FIRST_FAULT });
  if (!result.success) throw badRequest(result.error.issues[0]?.message ?? "The request is not valid.");
  return result.data;
}
