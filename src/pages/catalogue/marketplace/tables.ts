/** What the marketplace page shows of each kind, and its filters. */
import type { ItemKind } from "../../../../common/catalogue/kinds.ts";

const KIND_ROWS: readonly (readonly [id: ItemKind | "recommended" | "all", label: string, icon: string])[] = [
  ["recommended", "Recommended", "✦"],
  ["all", "All", "⊕"],
  ["extension", "Extensions & Connectors", "🧩"],
  ["routine", "Routines", "⚡"],
  ["compactor", "Compactors (Save)", "🗜️"],
  ["cache-anchor", "Cache Anchors", "📌"],
  ["router-gate", "Router Gates", "🔀"],
  ["verifier", "Verifiers (no tokens)", "✅"],
  ["schema", "Output Schemas", "📐"],
  ["eval-rubric", "Eval Rubrics", "⚖️"],
  ["knowledge-slice", "Knowledge Slices", "📚"],
  ["policy", "Policies", "🛡️"],
  ["guideline", "Guidelines", "📋"],
  ["memory", "Memory", "🧠"],
  ["playbook", "Playbooks", "📖"],
  ["persona", "Personas", "🎭"],
  ["redaction-pattern", "Redaction patterns", "✂️"],
  ["source", "Sources", "🌐"],
  ["theme", "Themes", "🎨"],
  ["trace", "Traces", "◌"],
  ["pack", "Packs", "📦"],
];

export const MARKETPLACE_KINDS = KIND_ROWS.map(([id, label, icon]) => ({ id: id as string, label, icon }));

/** The kinds that have an address of their own. */
export const KIND_PATHS = MARKETPLACE_KINDS.map(({ id }) => id).filter((id) => id !== "all");

export const KIND_HEADERS = new Map([
  ["memory", "Carry trusted facts, preferences, and project context across tools"],
  ["persona", "Give your AI a voice, expertise, and personality"],
  ["guideline", "Shape how your AI thinks and responds"],
  ["policy", "Set boundaries and enforce rules automatically"],
  ["playbook", "Run repeatable prompts, workflows, and expert procedures"],
  ["redaction-pattern", "Detect and remove private data before it leaves the workspace"],
  ["source", "Connect documents, feeds, and references that answers can cite"],
  ["theme", "Share interface preferences across tools and workspaces"],
  ["trace", "Operational telemetry for usage, cost, and reliability reporting"],
  ["pack", "Install everything you need for a use case in one click"],
]);

export const KIND_CATEGORIES = new Map([
  ["memory", ["Role", "Project", "Scheduling", "Preference", "Context"]],
  ["persona", ["Engineering", "Writing", "Research", "Legal", "Finance", "Education", "Support"]],
  ["guideline", ["Tone", "Structure", "Accuracy", "Format", "Language"]],
  ["policy", ["Privacy", "Safety", "Compliance", "Security", "Output"]],
  ["playbook", ["Prompt", "Research", "Writing", "Engineering", "Support", "Planning"]],
  ["redaction-pattern", ["pii", "Secrets", "Payment", "Health", "Network"]],
  ["source", ["Docs", "Research", "News", "Feed", "API"]],
  ["theme", ["Light", "Dark", "Compact", "Accessibility", "Dashboard"]],
  ["trace", ["Chat", "Tools", "Marketplace", "Private", "Cost"]],
  ["pack", ["Developer", "Researcher", "Privacy", "Team", "Student"]],
]);

const options = (labels: Record<string, string>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));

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
export const SOURCES = options({ all: "All sources", builtin: "Builtin", community: "Community" });
export const AUDIENCE_FILTERS = options({
  all: "Everyone",
  pro: "Pro",
  neutral: "Neutral",
  enterprise: "Enterprise",
});

type Tone = "accent" | "good" | "warning" | "danger" | "neutral";

const CARD_LOOKS = new Map<string, readonly [icon: string, tone: Tone]>([
  ["extension", ["🧩", "accent"]],
  ["routine", ["⚡", "warning"]],
  ["compactor", ["🗜️", "good"]],
  ["cache-anchor", ["📌", "good"]],
  ["router-gate", ["🔀", "good"]],
  ["verifier", ["✅", "neutral"]],
  ["schema", ["📐", "accent"]],
  ["eval-rubric", ["⚖️", "warning"]],
  ["knowledge-slice", ["📚", "accent"]],
  ["theme", ["🎨", "accent"]],
  ["policy", ["🛡️", "accent"]],
  ["guideline", ["📋", "good"]],
  ["playbook", ["📖", "good"]],
  ["persona", ["🎭", "accent"]],
  ["redaction-pattern", ["✂️", "danger"]],
  ["trace", ["🔍", "neutral"]],
  ["pack", ["📦", "warning"]],
]);

export const cardLookOf = (kind: string) => CARD_LOOKS.get(kind) ?? (["📦", "neutral"] as const);
