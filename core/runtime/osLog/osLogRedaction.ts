/** Takes out of an error's text what no log may hold: paths, keys and tokens. */

// Secret, restricted and publishable API keys; personal and OAuth tokens of code hosts; a team chat's tokens.
const TOKEN_PREFIXES = "sk|rk|pk|ghp|gho|glpat|xoxb|xoxp";

const PATH = String.raw`\/(?:home|Users|root|var|etc|tmp|opt|private|mnt|proc)\/`;

const RULES: [RegExp, string][] = [
  [/\b[A-Za-z]:\\[^\s/:*?"<>|]*/g, "[REDACTED_PATH]"],
  [new RegExp(String.raw`(?:^|\s)${PATH}[^\s'":;)]+`, "g"), " [REDACTED_PATH]"],
  // Node writes paths in quotes, where they may hold blanks, and in parentheses.
  [new RegExp(String.raw`(['"])${PATH}(?:(?!\1).)+`, "g"), "$1[REDACTED_PATH]"],
  [new RegExp(String.raw`\(${PATH}[^\s'":;)]+`, "g"), "([REDACTED_PATH]"],
  [/\b[0-9a-fA-F]{64,}\b/g, "[REDACTED_KEY]"],
  [/\b(?:Bearer\s+)?eyJ[\w-]*\.[\w-]+\.[\w-]+/g, "[REDACTED_TOKEN]"],
  [new RegExp(`\\b(?:${TOKEN_PREFIXES})[-_][\\w-]{12,}`, "g"), "[REDACTED_TOKEN]"],
];

export function redactSensitiveErrorText(input: unknown): string {
  const firstLine = String(input ?? "").split(/[\r\n]/, 1)[0] ?? "";
  return RULES.reduce(
    (text, [pattern, placeholder]) => text.replace(pattern, placeholder),
    firstLine.trim(),
  ).trim();
}
