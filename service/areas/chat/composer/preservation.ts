/** Whether a rewrite has kept what must not change. It compares the two texts, and asks no model. */
import { createPoliteYielder } from "#node/yielder.ts";

const allOf = (pattern: RegExp) => (text: string) => text.match(pattern) ?? [];

const findQuotes = (text: string) =>
  [...text.matchAll(/["“]([^"“”\n]{3,300})["”]/g)].map(([, quoted = ""]) => quoted);

const SCOPE_WORD = "(?:[Pp]roject|[Rr]epo|[Rr]epository|[Ww]orkspace|[Mm]odule|[Pp]ackage)";
const SCOPE_NAME = String.raw`(\p{Lu}[\p{L}\d-]{1,40})`;
/** "project Apollo" and "the Apollo project". */
const SCOPE = new RegExp(
  String.raw`\b${SCOPE_WORD} ${SCOPE_NAME}|\b(?:the|my|our) ${SCOPE_NAME} ${SCOPE_WORD}\b`,
  "gu",
);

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
  quotes: findQuotes,
  scope: (text: string) => [...text.matchAll(SCOPE)].map(([, after, before]) => after ?? before ?? ""),
  command: allOf(/(?<!\S)\/capability +\S+/gi),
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

/** Code, quotations, block quotes and tags all mark a text as material. */
const MARKED = /```[\s\S]*?```|`[^`\n]+`|["“][^"“”\n]{1,2000}["”]|^ {0,3}>.*|<\w{1,40}>[^<]*<\//gm;

/** A text may hold thousands of finds, and each is looked for in the whole rewrite: the others have their turns in between. */
async function isTrueOfAll(finds: readonly string[], test: (find: string) => boolean): Promise<boolean> {
  const yieldIfDue = createPoliteYielder();
  for (const find of new Set(finds)) {
    if (!test(find)) return false;
    await yieldIfDue();
  }
  return true;
}

/** A quotation whose words now stand only outside any such mark would be read as the user's own. */
function keepsQuoted(original: string, rewrite: string): Promise<boolean> {
  const marked = rewrite.match(MARKED)?.join("\n") ?? "";
  return isTrueOfAll(
    findQuotes(original),
    (quoted) => !rewrite.includes(quoted) || marked.includes(quoted) || rewrite.includes(`'${quoted}'`),
  );
}

/** The kinds of what was lost. A change of language shows only where the script changes with it. */
export async function findViolations(original: string, rewrite: string): Promise<string[]> {
  const lost: string[] = [];
  for (const [type, find] of Object.entries(LITERALS))
    if (!(await isTrueOfAll(find(original), (literal) => rewrite.includes(literal)))) lost.push(type);
  return [
    ...lost,
    ...(NEGATION.test(original) && !NEGATION.test(rewrite) ? ["negations"] : []),
    ...((await keepsQuoted(original, rewrite)) ? [] : ["injection"]),
    ...(mainScriptOf(original) === mainScriptOf(rewrite) ? [] : ["language"]),
  ];
}

const PLACEHOLDER = /\[[A-Z_]+_\d+\]|\[REDACTED:\w+\]/g;

/** The page puts the originals back by these, so a rewrite must keep them all and invent none. */
export function keepsPlaceholders(original: string, rewrite: string): boolean {
  const listIn = (text: string) => [...new Set(text.match(PLACEHOLDER))].sort().join();
  return listIn(original) === listIn(rewrite);
}
