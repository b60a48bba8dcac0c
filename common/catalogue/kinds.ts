/** The kinds of marketplace items. What nothing here would act on is not among them. */
import { KINDS } from "../dwp/artifactForm.ts";

export const ITEM_KINDS = [
  "routine",
  "cache-anchor",
  "verifier",
  "schema",
  "eval-rubric",
  "knowledge-slice",
  ...KINDS.filter((kind) => kind !== "trace"),
] as const;
export type ItemKind = (typeof ITEM_KINDS)[number];

export const PRIVACY_PACK_KIND = "pseudonymizer-pack";
export const PROMPT_KIND = "prompt";

export const AUDIENCES = ["pro", "neutral", "enterprise"] as const;
export type Audience = (typeof AUDIENCES)[number];

/** Everything that can be installed, also what has pages of its own. */
export const OFFERED_KINDS: readonly string[] = [...ITEM_KINDS, "strategy", PROMPT_KIND, PRIVACY_PACK_KIND];

export const isOffered = (kind: string): boolean => OFFERED_KINDS.includes(kind);

/** The categories of prompts and privacy packs. */
export const MARKETPLACE_CATEGORIES = [
  { slug: "productivity", name: "Productivity" },
  { slug: "engineering", name: "Engineering" },
  { slug: "writing", name: "Writing" },
  { slug: "research", name: "Research" },
  { slug: "education", name: "Education" },
  { slug: "medical", name: "Medical" },
  { slug: "legal", name: "Legal" },
  { slug: "financial", name: "Financial" },
  { slug: "financial-strict", name: "Financial (strict)" },
  { slug: "government", name: "Government" },
  { slug: "defense", name: "Defense" },
];

export const PROMPT_BODY_MAX = 50_000;
export const REVIEW_MAX = 500;
