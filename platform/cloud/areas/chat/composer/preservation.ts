/** Whether a rewrite has kept what must not change. It compares the two texts, and asks no model. */

const allOf = (pattern: RegExp) => (text: string) => text.match(pattern) ?? [];

/** Each find in the original must stand in the rewrite to the letter. */
const LITERALS = {
  code: (text: string) =>
    [...text.matchAll(/```[^\n]{0,40}\n([\s\S]*?)```|`([^`\n]+)`/g)].map(([, block, span]) =>
      (block ?? span ?? "").trim(),
    ),
  urls: (text: string) => allOf(/https?:\/\/[^\s<>"')\]]+/g)(text).map((url) => url.replace(/[.,;:!?]$/, "")),
  numbers: allOf(/\d+(?:[.,]\d+)*/g),
  paths: (text: string) =>
    allOf(
      /(?<![^\s("'`])(?:~|\.{1,2}|[A-Za-z]:|[\w-]+)?(?:[/\\][\w.-]+){2,}|(?<![^\s("'`])[\w-]+\/[\w-]+\.\w+/g,
    )(text).map((path) => path.replace(/\.$/, "")),
  citations: allOf(/\[\d{1,3}\]/g),
  quotes: (text: string) => [...text.matchAll(/["“]([^"“”\n]{3,300})["”]/g)].map(([, quoted = ""]) => quoted),
  format: allOf(/\b(?:JSON|YAML|CSV|XML|Markdown|LaTeX)\b/g),
};

const NEGATION = /\b(?:not|never|no|none|without|avoid|cannot)\b|n['’]t\b/i;
const SCRIPTS = ["Latin", "Cyrillic", "Greek", "Arabic", "Hebrew", "Han", "Hangul", "Devanagari"].map(
  (name) => new RegExp(`\\p{Script=${name}}`, "gu"),
);

function mainScriptOf(text: string): number {
  const counts = SCRIPTS.map((script) => text.match(script)?.length ?? 0);
  return counts.indexOf(Math.max(...counts));
}

/** The kinds of what was lost. A change of language shows only where the script changes with it. */
export function findViolations(original: string, rewrite: string): string[] {
  return [
    ...Object.entries(LITERALS).flatMap(([type, find]) =>
      find(original).every((literal) => rewrite.includes(literal)) ? [] : [type],
    ),
    ...(NEGATION.test(original) && !NEGATION.test(rewrite) ? ["negations"] : []),
    ...(mainScriptOf(original) === mainScriptOf(rewrite) ? [] : ["language"]),
  ];
}

const PLACEHOLDER = /\[[A-Z_]+_\d+\]|\[REDACTED:\w+\]/g;

/** The page puts the originals back by these, so a rewrite must keep them all and invent none. */
export function keepsPlaceholders(original: string, rewrite: string): boolean {
  const listIn = (text: string) => [...new Set(text.match(PLACEHOLDER))].sort().join();
  return listIn(original) === listIn(rewrite);
}
