/** The kinds of marketplace items, and what this service does with each. */
import { KINDS as ARTIFACT_KINDS, isArtifactKind } from "../dwp/artifactForm.ts";

export const ITEM_KINDS = [
  "extension",
  "routine",
  "compactor",
  "cache-anchor",
  "router-gate",
  "verifier",
  "schema",
  "eval-rubric",
  "knowledge-slice",
  ...ARTIFACT_KINDS,
] as const;
export type ItemKind = (typeof ITEM_KINDS)[number];

export const PRIVACY_PACK_KIND = "pseudonymizer-pack";
export const PROMPT_KIND = "prompt";

export const AUDIENCES = ["pro", "neutral", "enterprise"] as const;
export type Audience = (typeof AUDIENCES)[number];

export const RUNNING_KINDS = [
  "policy",
  "guideline",
  "playbook",
  "persona",
  "redaction-pattern",
  "strategy",
  "pack",
  PROMPT_KIND,
  PRIVACY_PACK_KIND,
];

/** An installed item of such a kind changes answers. */
export const isRunByService = (kind: string): boolean => RUNNING_KINDS.includes(kind);

/** The library also keeps the artifact editor's other kinds, as documents. */
export const isInstallable = (kind: string): boolean => isRunByService(kind) || isArtifactKind(kind);

export const NOT_RUN_NOTE = "This service does not run it.";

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
