/** The rules for a submitted template. The dialog checks them before it sends, and the service again. */
import { asRecord, isRecord } from "../normalise.ts";
import { ITEM_KINDS } from "./kinds.ts";

export interface TemplateIssue {
  /** "$" for the whole document, else a field or a dotted path inside the body. */
  readonly path: string;
  readonly msg: string;
}

/**
 * A kind listed here without an entry in `BODY_CHECKS` needs a body, but nothing looks into it.
 */
export const TEMPLATE_KINDS: readonly string[] = [...ITEM_KINDS, "preferences", "guidelines", "bundle"];

export const THEME_TOKEN_KEYS = [
  "--bg",
  "--surface",
  "--surface-2",
  "--border",
  "--text",
  "--muted",
  "--accent",
  "--accent-dark",
  "--font-sans",
  "--font-mono",
  "--radius",
  "--chat-width",
  "--density",
  "--font-scale",
];

const BRANDING_FIELDS = ["logo_url", "sidebar_bg_url", "page_bg_url", "family_photo_url"];
/**
 * Looks anywhere in the value and ignores case, so "URL (x)" matches as well as "url(x)". It has
 * no `g` flag: with one, `test` would remember its last position and could miss a match in the
 * next value.
 */
const UNSAFE_CSS = /url\s*\(|expression\s*\(|@import|javascript:/i;
/**
 * Compared with the length of the whole data URL, not of the picture. In base64, four characters
 * carry three bytes, so 262,144 characters hold a picture of somewhat less than 196,608 bytes.
 */
const MAX_INLINE_IMAGE_LENGTH = 256 * 1_024;
const RULE_ACTIONS: readonly unknown[] = ["redact", "block", "allow", "warn"];
const EMPHASES = ["off", "light", "strong"];
/**
 * Turned into pairs of name and allowed values once, for the loop in `validateGuidelinesBody`.
 */
const TOGGLES = Object.entries({
  stem: EMPHASES,
  humanities: EMPHASES,
  environmentalism: EMPHASES,
  growth_mindset: EMPHASES,
  critical_thinking: EMPHASES,
  religion: ["off", "general", "tradition-specific"],
});

type Body = Record<string, unknown>;

/**
 * Gives a list of none or one, so that the checks can be spread into one flat array. The message
 * is built even when the check passes, so building it must not throw for any input.
 */
const issueIf = (fails: boolean, path: string, msg: string): TemplateIssue[] =>
  fails ? [{ path, msg }] : [];
/**
 * Anything but an array counts as empty. A bundle whose includes are missing or of another type
 * thus gets the message about at least one include.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/** For a message: a JSON object may have a `toString` that cannot be called. */
const show = (value: unknown): string => (typeof value === "object" ? JSON.stringify(value) : String(value));

/** Whether a group that holds the quantifier is directly followed by it, as in "(a+)+". */
const hasNested = (pattern: string, quantifier: string) =>
  pattern.split(")").some((piece, at, pieces) => {
    // In "(a+)+" the pieces are "(a+", "+" and "+" follows the group. The search starts at the
    // bracket, so that in "a+(b)+" the quantifier before the group doesn't count.
    const opened = piece.indexOf("(");
    // The last piece has no successor; the optional call then gives undefined, which `some` takes
    // as no.
    return opened !== -1 && piece.includes(quantifier, opened) && pieces[at + 1]?.startsWith(quantifier);
  });

/** A test of the text, not a parse: it also flags harmless patterns such as "ab+c+". */
export const isCatastrophicRegex = (pattern: unknown): boolean =>
  typeof pattern === "string" &&
  (/\w[+*?]\w[+*?]/.test(pattern) || hasNested(pattern, "+") || hasNested(pattern, "*"));

/**
 * Returns at the first thing that decides, so one image field yields one issue at most.
 */
function validateImage(path: string, value: unknown): TemplateIssue[] {
  // Undefined, null and the empty string all mean that no image is set.
  if (value === undefined || value === null || value === "") return [];
  if (typeof value !== "string") return [{ path, msg: "URL must be a string or null" }];
  // Stands before the HTTPS test, which would refuse every inline image.
  if (value.startsWith("data:image/"))
    return issueIf(value.length > MAX_INLINE_IMAGE_LENGTH, path, "Inline image must be ≤ 256 KB");
  return issueIf(!value.startsWith("https://"), path, "URL must be HTTPS or data:image/...");
}

/** Whether a value could load an address or run a script. */
export const isUnsafeCss = (value: string): boolean => UNSAFE_CSS.test(value);

/**
 * The mode is required. One token can raise two issues, such as an unknown key with a number as
 * its value, but not three: the last check looks at strings only and the one before it at
 * everything else.
 */
export const validateThemeBody = ({ mode, tokens, branding }: Body): TemplateIssue[] => [
  ...issueIf(mode !== "dark" && mode !== "light", "body.mode", 'mode must be "dark" or "light"'),
  ...Object.entries(asRecord(tokens)).flatMap(([key, value]) => [
    ...issueIf(!THEME_TOKEN_KEYS.includes(key), `body.tokens.${key}`, `Unknown token key "${key}"`),
    ...issueIf(typeof value !== "string", `body.tokens.${key}`, "Token value must be a string"),
    ...issueIf(typeof value === "string" && isUnsafeCss(value), `body.tokens.${key}`, "Unsafe CSS value"),
  ]),
  ...BRANDING_FIELDS.flatMap((field) => validateImage(`body.branding.${field}`, asRecord(branding)[field])),
];

/**
 * Every issue has the path "body.rules" without a position, so only the message can tell which
 * rule is meant.
 */
function validateRule(rule: unknown): TemplateIssue[] {
  if (!isRecord(rule)) return [{ path: "body.rules", msg: "must be an object" }];
  const { type, pattern } = asRecord(rule.match);
  return [
    ...issueIf(!RULE_ACTIONS.includes(rule.action), "body.rules", `Invalid action "${show(rule.action)}"`),
    ...issueIf(
      type === "regex" && isCatastrophicRegex(pattern),
      "body.rules",
      `Potentially unsafe regex in rule ${show(rule.id)}`,
    ),
  ];
}

/**
 * `isCatastrophicRegex` is false for anything but a string, so the message gets nothing else to
 * insert. 100 rules pass and 101 don't; beyond the limit, each rule is still checked.
 */
export const validatePolicyBody = ({ data, rules }: Body): TemplateIssue[] => [
  ...listOf(asRecord(data).dlp_patterns)
    .filter(isCatastrophicRegex)
    .map((pattern) => ({ path: "body.data.dlp_patterns", msg: `Potentially unsafe regex: ${pattern}` })),
  ...issueIf(listOf(rules).length > 100, "body.rules", "Max 100 rules per template"),
  ...listOf(rules).flatMap(validateRule),
];

/**
 * Each setting may be left out, but a null in its place is an issue: it is neither an allowed
 * toggle value, nor a string, nor a number.
 */
export const validateGuidelinesBody = ({
  toggles,
  free_text,
  blend_weight: weight,
}: Body): TemplateIssue[] => [
  ...TOGGLES.flatMap(([name, allowed]) => {
    const value = asRecord(toggles)[name];
    // Compared one by one because `value` is unknown, which `includes` on a list of strings would
    // not accept.
    const isAllowed = value === undefined || allowed.some((one) => one === value);
    return issueIf(!isAllowed, `body.toggles.${name}`, `Must be one of: ${allowed.join(", ")}`);
  }),
  ...["principles", "vision", "hobbies", "topics"].flatMap((name) => {
    const [path, value] = [`body.free_text.${name}`, asRecord(free_text)[name]];
    return typeof value === "string"
      ? issueIf(value.length > 2_000, path, "Max 2000 characters")
      : issueIf(value !== undefined, path, "Must be a string");
  }),
  ...issueIf(
    weight !== undefined && (typeof weight !== "number" || weight < 0 || weight > 2),
    "body.blend_weight",
    "blend_weight must be a number 0.0–2.0",
  ),
];

/**
 * From 1 to 20 entries pass. Only their number is checked here, not what they name.
 */
export const validateBundleBody = ({ includes }: Body): TemplateIssue[] => [
  ...issueIf(listOf(includes).length === 0, "body.includes", "bundle must have at least one include"),
  ...issueIf(listOf(includes).length > 20, "body.includes", "bundle max 20 includes"),
];

/**
 * The keys are typed as unknown so that the unchecked `kind` of a document can be looked up
 * without a cast.
 */
const BODY_CHECKS = new Map<unknown, (body: Body) => TemplateIssue[]>([
  ["theme", validateThemeBody],
  ["policy", validatePolicyBody],
  ["guidelines", validateGuidelinesBody],
  ["bundle", validateBundleBody],
]);

/**
 * The type is tested first because `RegExp.test` turns its argument into text: the number 123
 * would otherwise pass as an id.
 */
const matches = (value: unknown, pattern: RegExp) => typeof value === "string" && pattern.test(value);

/** An empty list means valid. The body is looked at only when all else is right. */
export function validateTemplate(document: unknown): TemplateIssue[] {
  if (!isRecord(document)) return [{ path: "$", msg: "Document must be an object" }];
  const { kind, id, version, name, body } = document;
  // These are collected together, so that one attempt shows them all. As an id, "my-theme-2"
  // passes, while "My-theme" and "my--theme" don't. As a version, "1.2.3" passes, while "1.2" and
  // "1.2.3-beta" don't.
  const issues = [
    ...issueIf(!TEMPLATE_KINDS.some((known) => known === kind), "kind", `Invalid kind "${show(kind)}"`),
    ...issueIf(
      !matches(id, /^[a-z0-9]+(-[a-z0-9]+)*$/),
      "id",
      "id must be lowercase kebab-case alphanumeric",
    ),
    ...issueIf(!matches(version, /^\d+\.\d+\.\d+$/), "version", "version must be semver (x.y.z)"),
    ...issueIf(
      typeof name !== "string" || name === "" || name.length > 120,
      "name",
      "name required, max 120 chars",
    ),
    ...issueIf(body === undefined, "body", "body is required"),
  ];
  const checkBody = BODY_CHECKS.get(kind);
  if (issues.length > 0 || !checkBody) return issues;
  return isRecord(body) ? checkBody(body) : [{ path: "body", msg: "must be an object" }];
}
