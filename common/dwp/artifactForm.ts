/** The ten kinds of artifact, and the editor's working copy of one. */
import { foldText } from "../foldText.ts";
import { csvToList } from "../text.ts";
import type { BrelActionBinding } from "./actions.ts";

/**
 * The type, the guards and both label tables hang on this list. A kind added here does not compile
 * until it has a label, a plural and its own default fields, but `formToArtifactBody` takes it
 * without complaint in its last branch.
 */
export const KINDS = [
  "policy",
  "guideline",
  "memory",
  "playbook",
  "persona",
  "redaction-pattern",
  "source",
  "theme",
  "trace",
  "pack",
] as const;
export type ArtifactKind = (typeof KINDS)[number];

/** A plain text from Corvane Desktop's library. It has no document, and the service applies it nowhere. */
export const TEXT_KIND = "text";

/** Each saved answer begins with the same name: who reads only that it is there would take the new one for saved. */
export const describeTaken = (key: string): string =>
  `${key} is already in the library. This text was not added: give it another name, slug or version.`;

/** The kinds that the service validates and applies to turns. */
export const DWP_KINDS = ["policy", "guideline", "playbook"] as const;

/**
 * Takes any value, so it can check what comes from outside. `TEXT_KIND` is not in the list and
 * gives false.
 */
export const isArtifactKind = (kind: unknown): kind is ArtifactKind => KINDS.some((known) => known === kind);
/**
 * Narrower than `isArtifactKind`: "memory" passes there, but not here.
 */
export const isDwpKind = (kind: unknown): kind is (typeof DWP_KINDS)[number] =>
  DWP_KINDS.some((known) => known === kind);

export const KIND_LABELS: Record<ArtifactKind, string> = {
  policy: "Policy",
  guideline: "Guideline",
  memory: "Memory",
  playbook: "Playbook",
  persona: "Persona",
  "redaction-pattern": "Redaction pattern",
  source: "Source",
  theme: "Theme",
  trace: "Trace",
  pack: "Pack",
};
export const KIND_PLURALS: Record<ArtifactKind, string> = {
  policy: "Policies",
  guideline: "Guidelines",
  memory: "Memory",
  playbook: "Playbooks",
  persona: "Personas",
  "redaction-pattern": "Redaction patterns",
  source: "Sources",
  theme: "Themes",
  trace: "Traces",
  pack: "Packs",
};

/**
 * Serves twice: as the value in a new theme, and as the fallback when the user has emptied the
 * field.
 */
export const DEFAULT_ACCENT = "#2563eb";
export const DEFAULT_FONT = "Inter, system-ui, sans-serif";

export interface PolicyPattern {
  id: string;
  regex: string;
  replacement: string;
}

export interface FormStep {
  name: string;
  prompt: string;
  role?: string;
  vendor?: string;
  model_hint?: string;
  allowed_actions?: string[];
  on_side_effect?: string;
}

export interface ArtifactRef {
  kind: string;
  slug: string;
  id: string;
}

/**
 * This very object also stands in the default policy below. Copy it before changing it, or later
 * forms start with the change.
 */
export const EMPTY_PATTERN: PolicyPattern = { id: "", regex: "", replacement: "" };
export const EMPTY_REF: ArtifactRef = { kind: "policy", slug: "", id: "" };
/**
 * A spread copies only the outer object: its `allowed_actions` is still this array, and needs a
 * copy of its own before anything is pushed to it.
 */
export const NEW_STEP: FormStep = {
  name: "",
  prompt: "",
  role: "executor",
  vendor: "anthropic",
  model_hint: "",
  allowed_actions: [],
  on_side_effect: "confirm",
};

const COMMON_FIELDS = { id: "", name: "", version: "1.0.0", description: "", license: "MIT" };

/**
 * These values are both the defaults and the source of the form's type. The casts give the empty
 * lists an entry type, which `[]` alone would not. Token counts are texts, so that a field can be
 * empty rather than 0.
 */
const OWN_FIELDS = {
  guideline: { body: "" },
  policy: {
    when: [] as string[],
    patterns: [EMPTY_PATTERN],
    on_match_log: true,
    on_match_block: false,
    on_match_user_message: "",
  },
  playbook: {
    goal: "",
    steps: [{ ...NEW_STEP, role: "planner", model_hint: "claude-3-7-sonnet" }] as FormStep[],
  },
  persona: { tone: "clear", voice: "assistant", sample_greeting: "", instructions: "", skills: "" },
  "redaction-pattern": {
    pattern: "",
    replacement: "[REDACTED]",
    case_insensitive: false,
    test_match: "",
    test_no_match: "",
  },
  memory: { content: "", category: "preference", confidence: 1, source: "corvane-web", expires_at: "" },
  source: { title: "", url: "", type: "webpage", last_fetched: "", content_hash: "" },
  theme: {
    theme_name: "",
    mode: "system",
    accent_color: DEFAULT_ACCENT,
    font_family: DEFAULT_FONT,
    density: "normal",
    custom_css: "",
  },
  trace: {
    tool: "corvane-web",
    command: "",
    model: "",
    duration_ms: 0,
    tokens_in: "",
    tokens_out: "",
    privacy_mode: "smart",
    session_id: "",
  },
  pack: {
    title: "",
    pack_description: "",
    artifact_refs: [EMPTY_REF],
    actions: [] as BrelActionBinding[],
    tags: "",
  },
};

/**
 * Derived from the defaults, so a field added to a kind above is also in the form's type.
 */
type Own = typeof OWN_FIELDS;

/** One flat record for all kinds: the common fields, and those of its own kind. */
export type ArtifactForm = typeof COMMON_FIELDS &
  Partial<
    Own["guideline"] &
      Own["policy"] &
      Own["playbook"] &
      Own["persona"] &
      Own["redaction-pattern"] &
      Own["memory"] &
      Own["source"] &
      Own["theme"] &
      Own["trace"] &
      Own["pack"]
  >;

/**
 * The deep copy gives each form its own lists and steps; without it, editing one form would change
 * the defaults for the next. Own fields are spread last and would win over a common field of the
 * same name, which is why a theme has `theme_name` and a pack `pack_description`.
 */
export const defaultForm = (kind: ArtifactKind): ArtifactForm =>
  structuredClone({ ...COMMON_FIELDS, ...OWN_FIELDS[kind] });

/** Lower-case words joined by hyphens; empty for a text without Latin letters or digits. */
export const slugify = (text: string): string =>
  foldText(text)
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");

export const withoutScope = (id: string): string => id.replace(/^@[^/]*\//, "");

export const slugFromId = (value = ""): string => slugify(withoutScope(value)) || "custom-artifact";

/**
 * The first check keeps an empty field from becoming 0, as `Number("")` would make it. The text
 * "0" passes it and stays a count of 0, while "12a" is no number and gives null.
 */
const countOrNull = (digits: string | undefined) =>
  digits && Number.isFinite(Number(digits)) ? Number(digits) : null;

/** The body object that the service stores for a kind that is no DWP kind, in the order of the document's keys. */
export function formToArtifactBody(kind: ArtifactKind, form: ArtifactForm): Record<string, unknown> {
  // Texts fall back with `||`, so an emptied field gets its default again. Numbers use `??`, which
  // keeps a 0 that the user has entered.
  switch (kind) {
    case "persona":
      return {
        tone: form.tone || "clear",
        voice: form.voice || "assistant",
        sample_greeting: form.sample_greeting || "",
        instructions: form.instructions || "",
        skills: csvToList(form.skills),
      };
    // The checkbox becomes an entry in the list of flags, in which "global" always stands.
    case "redaction-pattern":
      return {
        pattern: form.pattern || "",
        flags: form.case_insensitive ? ["global", "case-insensitive"] : ["global"],
        replacement: form.replacement || "[REDACTED]",
        test_match: form.test_match || "",
        test_no_match: form.test_no_match || "",
      };
    case "memory":
      // A confidence of 0 is kept, and an empty expiry date is stored as null rather than as an
      // empty text.
      return {
        content: form.content || "",
        category: form.category || "preference",
        confidence: form.confidence ?? 1,
        source: form.source || "corvane-web",
        expires_at: form.expires_at || null,
      };
    case "source":
      // Without a title of its own, the source goes by the artifact's name. Themes and packs do
      // likewise.
      return {
        title: form.title || form.name,
        url: form.url || "",
        type: form.type || "webpage",
        last_fetched: form.last_fetched || null,
        content_hash: form.content_hash || null,
      };
    case "theme":
      return {
        name: form.theme_name || form.name,
        mode: form.mode || "system",
        accent_color: form.accent_color || DEFAULT_ACCENT,
        font_family: form.font_family || DEFAULT_FONT,
        density: form.density || "normal",
        custom_css: form.custom_css || "",
      };
    case "trace":
      return {
        tool: form.tool || "corvane-web",
        command: form.command || "",
        model: form.model || null,
        duration_ms: form.duration_ms ?? 0,
        tokens_in: countOrNull(form.tokens_in),
        tokens_out: countOrNull(form.tokens_out),
        privacy_mode: form.privacy_mode || "smart",
        session_id: form.session_id || "",
      };
    case "pack":
      return {
        title: form.title || form.name,
        description: form.pack_description || form.description,
        artifact_refs: (form.artifact_refs ?? []).filter(({ slug, id }) => slug || id),
        actions: form.actions ?? [],
        tags: csvToList(form.tags),
      };
    // The three DWP kinds end up here too. Of them only a guideline has a `body` among its default
    // fields.
    default:
      return { body: form.body || "" };
  }
}
