/** What a redaction pattern says: the artifact editor's form, or the body of a marketplace item. */
import { textList, trimText } from "#common/normalise.ts";
import { badRequest } from "../../errors.ts";
import { createPatternCheck } from "../userPatterns.ts";

const MAX_REMEMBERED = 1_000;
const problems = new Map<string, string | undefined>();

/** Checking compiles the pattern, and each turn asks. */
function findProblem(pattern: string, ignoresCase: boolean): string | undefined {
  const name = `${ignoresCase} ${pattern}`;
  if (!problems.has(name)) {
    if (problems.size >= MAX_REMEMBERED) problems.clear();
    problems.set(name, pattern === "" ? "is empty." : createPatternCheck()(pattern, ignoresCase));
  }
  return problems.get(name);
}

/** Refuses to store a redaction pattern that would hide nothing. */
export function requireUsablePattern({ kind, body }: { kind: string; body: Record<string, unknown> }): void {
  const problem = kind === "redaction-pattern" && readRedactionPattern(body).problem;
  if (problem) throw badRequest(`The pattern ${problem}`);
}

export function readRedactionPattern(body: Record<string, unknown>) {
  const pattern = trimText(body.pattern, 4_000);
  const ignoresCase = textList(body.flags, 10, 40).some((flag) => ["i", "case-insensitive"].includes(flag));
  const regex = pattern && ignoresCase ? `(?i)${pattern}` : pattern;
  const problem = findProblem(pattern, ignoresCase);
  return { regex, replacement: trimText(body.replacement, 2_000), problem };
}
