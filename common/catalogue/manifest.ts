/** The document of a privacy pack, and its rules. The wizard checks them step by step, and the service again. */

export const RESERVED_PREFIXES = [
  "EMAIL",
  "PHONE",
  "SSN",
  "CARD",
  "IBAN",
  "BANK",
  "ROUTING",
  "BROKERAGE",
  "EIN",
  "PASSPORT",
  "DL",
  "ENTITY",
];
/**
 * `PatternValidator` is derived from this list, so a name added here is accepted by the type as
 * well.
 */
export const PATTERN_VALIDATORS = [
  "luhn",
  "iban_check",
  "aba_routing",
  "ein_prefix",
  "dl_state_match",
] as const;
export const RECOMMENDED_MODES = ["strict", "balanced", "off"] as const;
export const PACK_CATEGORIES = [
  "medical",
  "legal",
  "defense",
  "government",
  "financial",
  "financial-strict",
  "productivity",
  "engineering",
];
export const MAX_PATTERNS = 100;
export const MAX_CATEGORIES = 3;

export type PatternValidator = (typeof PATTERN_VALIDATORS)[number];

export interface PseudonymizerPattern {
  /**
   * Must be unique within a pack; `validatePatterns` reports the later of two equal ones.
   */
  readonly id: string;
  readonly label: string;
  /** Of the placeholder that stands in for a match. */
  readonly prefix: string;
  /**
   * The bare source, without slashes, as `new RegExp` takes it.
   */
  readonly regex: string;
  readonly flags?: string | undefined;
  readonly validate?: PatternValidator | undefined;
}

export interface PackMetadata {
  readonly slug: string;
  readonly name: string;
  readonly version: string;
  readonly description: string;
  readonly categories: readonly string[];
  readonly recommended_mode: (typeof RECOMMENDED_MODES)[number];
  readonly license?: string | undefined;
}

/**
 * The metadata with its patterns and two fixed values. `buildManifest` leaves `signature` unset.
 */
export interface PseudonymizerPackManifest extends PackMetadata {
  readonly schema_version: "1";
  readonly author_user_id: "self";
  readonly patterns: readonly PseudonymizerPattern[];
  readonly signature?: string | undefined;
}

/**
 * A blank row that is not yet valid: label, prefix and expression each give a message until they
 * are filled in.
 */
export const newPattern = (n: number): PseudonymizerPattern => ({
  id: `pattern-${n}`,
  label: "",
  prefix: "",
  regex: "",
  flags: "",
});

/**
 * Lets each rule be written as `broken && message`: a rule that holds yields false and is dropped.
 */
const onlyTexts = (messages: readonly (string | false)[]) => messages.filter((message) => message !== false);

/**
 * Gives one message for each broken rule, in a fixed order, and an empty list when all hold. A
 * version may have a pre-release part, as in 1.0.0-beta.1, but no build part after a plus sign.
 */
export const validateMetadata = ({ name, slug, version, description, categories }: PackMetadata): string[] =>
  onlyTexts([
    name.length < 3 && "Name is required (at least 3 characters).",
    !/^[a-z0-9-]{3,60}$/.test(slug) && "Slug must be 3–60 lowercase letters, digits, or hyphens.",
    !/^\d+\.\d+\.\d+(-[A-Za-z0-9.]+)?$/.test(version) &&
      "Version must be a valid semantic version (for example, 1.0.0).",
    description.length < 10 && "Description must be at least 10 characters.",
    categories.length === 0 && "Select at least one category.",
  ]);

/** The engine's message for an expression that does not compile. The expression is never run here. */
export function findSyntaxError(regex: string, flags = ""): string | false {
  // Constructing the expression compiles it without matching any text. Unknown flags throw too,
  // and are reported in the same way.
  try {
    new RegExp(regex, flags);
    return false;
  } catch (failure) {
    return (failure as Error).message;
  }
}

export function validatePatterns(patterns: readonly PseudonymizerPattern[]): string[] {
  if (patterns.length === 0) return ["Add at least one pattern."];
  // An id counts as duplicated only if an earlier pattern has it: with the ids a, b, a, the first
  // match for the third is at 0, below its own index 2, so only "Pattern 3" is reported. Numbers
  // in messages start at 1. A pattern can give several messages, which are flattened into one
  // list.
  return patterns.flatMap(({ id, label, prefix, regex }, at) =>
    onlyTexts([
      id === ""
        ? "identifier is required."
        : patterns.findIndex((other) => other.id === id) < at && `identifier "${id}" is duplicated.`,
      label === "" && "label is required.",
      !/^[A-Z]{1,20}$/.test(prefix) && "token prefix must be 1–20 uppercase letters.",
      RESERVED_PREFIXES.includes(prefix) && `prefix "${prefix}" is reserved.`,
      regex === "" ? "regular expression is required." : findSyntaxError(regex),
    ]).map((message) => `Pattern ${at + 1}: ${message}`),
  );
}

/** With the keys in the order of the published text, and without the empty optional ones. */
export function buildManifest(
  metadata: PackMetadata,
  patterns: readonly PseudonymizerPattern[],
): PseudonymizerPackManifest {
  // Fields are picked by name, so that additional properties on the objects passed in don't reach
  // the manifest. Nothing is validated here; that is for the two functions above.
  const { slug, name, version, description, categories, recommended_mode, license } = metadata;
  // Spreading an empty string or undefined adds no key, so the empty `flags` of `newPattern`
  // disappear instead of being written as "".
  return {
    schema_version: "1",
    slug,
    name,
    version,
    description,
    categories,
    author_user_id: "self",
    recommended_mode,
    ...(license && { license }),
    patterns: patterns.map(({ id, label, prefix, regex, flags, validate }) => ({
      id,
      label,
      prefix,
      regex,
      ...(flags && { flags }),
      ...(validate && { validate }),
    })),
  };
}
