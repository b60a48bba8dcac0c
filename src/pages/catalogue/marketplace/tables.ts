/** What the marketplace page shows of each kind, and its filters. */
import {
  BookOpen,
  Brain,
  CircleCheck,
  CircleDashed,
  ClipboardList,
  Drama,
  Globe,
  LayoutGrid,
  Library,
  type LucideIcon,
  Package,
  Palette,
  Pin,
  Ruler,
  Scale,
  Scissors,
  Shield,
  Sparkle,
  Zap,
} from "lucide-react";
import type { ItemKind } from "#common/catalogue/kinds.ts";

/**
 * The order here is the order of `MARKETPLACE_KINDS` and `KIND_PATHS`. The type admits two ids
 * that are no item kinds, `recommended` and `all`; any other id must be an `ItemKind` to compile.
 */
const KIND_ROWS: readonly (readonly [
  id: ItemKind | "recommended" | "all",
  label: string,
  icon: LucideIcon,
])[] = [
  ["recommended", "Recommended", Sparkle],
  ["all", "All", LayoutGrid],
  ["routine", "Routines", Zap],
  ["cache-anchor", "Cache Anchors", Pin],
  ["verifier", "Verifiers (no tokens)", CircleCheck],
  ["schema", "Output Schemas", Ruler],
  ["eval-rubric", "Eval Rubrics", Scale],
  ["knowledge-slice", "Knowledge Slices", Library],
  ["policy", "Policies", Shield],
  ["guideline", "Guidelines", ClipboardList],
  ["memory", "Memory", Brain],
  ["playbook", "Playbooks", BookOpen],
  ["persona", "Personas", Drama],
  ["redaction-pattern", "Redaction patterns", Scissors],
  ["source", "Sources", Globe],
  ["theme", "Themes", Palette],
  ["pack", "Packs", Package],
];

/**
 * The ids are widened to `string`, so that a plain string can be compared with them and can serve
 * as a key of `KIND_ICONS`.
 */
export const MARKETPLACE_KINDS = KIND_ROWS.map(([id, label, icon]) => ({ id: id as string, label, icon }));
/**
 * Built from the rows above, so a new kind gets its icon here without a second entry.
 */
export const KIND_ICONS = new Map([
  ...MARKETPLACE_KINDS.map(({ id, icon }) => [id, icon] as const),
  // The artifact editor keeps these, and no marketplace offers them.
  ["trace", CircleDashed],
]);

/** The kinds that have an address of their own. */
export const KIND_PATHS = MARKETPLACE_KINDS.map(({ id }) => id).filter((id) => id !== "all");

/**
 * Partial on purpose of its type: `routine`, `cache-anchor`, `verifier`, `schema`, `eval-rubric`
 * and `knowledge-slice` have no line here, nor have `recommended` and `all`. A lookup gives
 * `undefined` for them, and the reader has to cope with that.
 */
export const KIND_HEADERS = new Map([
  ["memory", "Carry trusted facts, preferences, and project context across tools"],
  ["persona", "Give your AI a voice, expertise, and personality"],
  ["guideline", "Shape how your AI thinks and responds"],
  ["policy", "Set boundaries and enforce rules automatically"],
  ["playbook", "Run repeatable prompts, workflows, and expert procedures"],
  ["redaction-pattern", "Detect and remove private data before it leaves the workspace"],
  ["source", "Connect documents, feeds, and references that answers can cite"],
  ["theme", "Share interface preferences across tools and workspaces"],
  ["pack", "Install everything you need for a use case in one click"],
]);

/**
 * Covers the same kinds as `KIND_HEADERS`; any other kind gives `undefined`, not an empty list.
 */
export const KIND_CATEGORIES = new Map([
  ["memory", ["Role", "Project", "Scheduling", "Preference", "Context"]],
  ["persona", ["Engineering", "Writing", "Research", "Legal", "Finance", "Education", "Support"]],
  ["guideline", ["Tone", "Structure", "Accuracy", "Format", "Language"]],
  ["policy", ["Privacy", "Safety", "Compliance", "Security", "Output"]],
  ["playbook", ["Prompt", "Research", "Writing", "Engineering", "Support", "Planning"]],
  ["redaction-pattern", ["pii", "Secrets", "Payment", "Health", "Network"]],
  ["source", ["Docs", "Research", "News", "Feed", "API"]],
  ["theme", ["Light", "Dark", "Compact", "Accessibility", "Dashboard"]],
  ["pack", ["Developer", "Researcher", "Privacy", "Team", "Student"]],
]);

/**
 * Turns a record into choices in the order written: `{ pro: "Pro" }` becomes one entry with the
 * value `pro` and the label `Pro`. Keys that look like whole numbers would move to the front, as
 * JavaScript lists those first.
 */
const options = (labels: Record<string, string>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));

/**
 * The values differ from those of `PACK_SORTS` even under equal labels: "Newest" is `newest` here
 * and `recent` there, so a chosen value can't be carried from one list to the other.
 */
export const TEMPLATE_SORTS = options({
  popular: "Popular",
  trending: "Trending",
  rating: "Top rated",
  newest: "Newest",
});
export const PACK_SORTS = options({
  verified: "Verified first",
  downloads: "Most installed",
  rating: "Top rated",
  recent: "Newest",
});
/**
 * `builtin` is also the `source` that the recommendation cards carry.
 */
export const SOURCES = options({ all: "All sources", builtin: "Builtin", community: "Community" });
export const AUDIENCE_FILTERS = options({
  all: "Everyone",
  pro: "Pro",
  neutral: "Neutral",
  enterprise: "Enterprise",
});

type Tone = "accent" | "good" | "warning" | "danger" | "neutral";

/**
 * Keyed by plain strings, so the compiler does not point out a kind without a row.
 */
const CARD_LOOKS = new Map<string, readonly [icon: LucideIcon, tone: Tone]>([
  ["routine", [Zap, "warning"]],
  ["cache-anchor", [Pin, "good"]],
  ["verifier", [CircleCheck, "neutral"]],
  ["schema", [Ruler, "accent"]],
  ["eval-rubric", [Scale, "warning"]],
  ["knowledge-slice", [Library, "accent"]],
  ["theme", [Palette, "accent"]],
  ["policy", [Shield, "accent"]],
  ["guideline", [ClipboardList, "good"]],
  ["playbook", [BookOpen, "good"]],
  ["persona", [Drama, "accent"]],
  ["redaction-pattern", [Scissors, "danger"]],
  ["pack", [Package, "warning"]],
]);

/**
 * A kind without a row, such as `memory` or `source`, gets the neutral package look, so a caller
 * has no missing value to handle.
 */
export const cardLookOf = (kind: string) => CARD_LOOKS.get(kind) ?? ([Package, "neutral"] as const);
