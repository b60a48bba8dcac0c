/** Refuses a form, a workflow or a request with everything that is wrong with it. */
import { refuse } from "../../../errors.ts";

/** Takes the sentences of all checks; a check that passed gives `false`. */
export function requireNoProblems(checks: readonly (string | false)[]): void {
  const problems = checks.filter((check) => check !== false);
  if (problems.length > 0) throw refuse(400, "invalid_request", problems.join(" "), { problems });
}
