/** The marketplace: built-in items and approved submissions, read as templates or as community items. */
import { z } from "zod";
import {
  AUDIENCES,
  MARKETPLACE_CATEGORIES,
  PROMPT_BODY_MAX,
  PROMPT_KIND,
  REVIEW_MAX,
} from "../catalogue/kinds.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";
import type { Pack } from "./rules.ts";
import { pageLimit, requiredText, saveBase } from "./schemas.ts";
import { timeZone } from "./settings/preferences.ts";

export interface TemplateItem {
  readonly slug: string;
  readonly id?: string;
  readonly name: string;
  readonly description: string;
  readonly kind: string;
  readonly source: "builtin" | "community";
  readonly tags: readonly string[];
  readonly version?: string;
  readonly current_version?: string;
  readonly downloads?: number;
  readonly avg_rating?: number | null;
  readonly rating_count?: number;
  readonly verified?: boolean;
  /** With its at-sign. */
  readonly author_handle?: string;
  readonly author?: string;
  readonly featured?: boolean;
  /** Published by the account that asks. */
  readonly is_own?: boolean;
  readonly audience?: readonly string[];
  readonly cost_class?: "spending" | "saving" | "zero";
  readonly estimated_tokens_per_turn?: number | null;
  readonly estimated_usd_per_turn?: number;
  readonly capabilities?: readonly string[];
  readonly capabilityWarnings?: readonly { capability: string; message: string; highRisk: boolean }[];
  /** The members of a pack. */
  readonly constituent_slugs?: readonly string[] | null;
  readonly source_yaml?: string;
  /** Of a built-in memory or prompt, with placeholders such as [ROLE]. */
  readonly content_template?: string;
  readonly pattern?: string;
  readonly pattern_type?: "regex";
  readonly replacement?: string;
  readonly scope?: "both" | "outbound";
  readonly url?: string;
  readonly source_type?: "webpage";
}

/** The signed-in pages and the public ones know some fields by different names, so these stand twice. */
export interface MarketplaceItem {
  readonly id: string;
  readonly slug: string;
  readonly kind: string;
  readonly name: string;
  readonly meta_name: string;
  readonly description: string;
  readonly meta_description: string;
  readonly tags: readonly string[];
  readonly meta_tags: string;
  readonly version: string;
  readonly latest_version: string;
  readonly rating: number | null;
  readonly rating_avg: number | null;
  readonly rating_count: number;
  readonly install_count: number;
  readonly download_count: number;
  readonly featured: 0 | 1;
  /** Published by the account that asks. */
  readonly is_own: boolean;
  /** False for a prompt that only its author and whoever has its address can find. */
  readonly is_listed: boolean;
  /** Built in, or approved with a valid signature of its author. */
  readonly is_verified: boolean;
  /** The author's handle, without its at-sign. */
  readonly author_id: string;
  readonly author_name: string;
  readonly author_handle: string;
  readonly primary_category: string | null;
  readonly categories: readonly string[];
  readonly audience: readonly string[];
  /** Null as long as nobody has measured one. */
  readonly composite_score: number | null;
  /** The text of a prompt. */
  readonly body?: string;
  readonly source_yaml?: string;
  readonly constituent_slugs?: readonly string[];
}

export interface RecommendationCategory {
  readonly kind: string;
  readonly items: readonly { id: string; title: string; description: string; reasons: string[] }[];
}

export interface RatingSummary {
  readonly avg_rating: number | null;
  readonly rating_count: number;
}

export interface TemplateReview {
  readonly rating: number;
  readonly review: string | null;
  readonly author_handle: string;
  readonly created_at: string;
}

export interface MarketplaceComment {
  readonly id: string;
  readonly comment_text: string;
  readonly user_id: string;
  readonly display_name: string | null;
  readonly handle: string;
  readonly created_at: string;
  readonly status: "visible";
}

export interface PromptScore {
  readonly composite_score: number | null;
  readonly breakdown: Readonly<Record<string, number | null>> | null;
  readonly per_model: readonly { model_id: string; score?: number | null; runs?: number }[];
}

export interface Installation {
  /** What happened, for the user. */
  readonly message: string;
  /** The look that was installed. Themes live in the browser, so the page puts it on. */
  readonly theme?: Readonly<Record<string, unknown>>;
}

const ITEM_SORTS = [
  "popular",
  "downloads",
  "trending",
  "rating",
  "newest",
  "recent",
  "verified",
  "score",
] as const;
export type ItemSort = (typeof ITEM_SORTS)[number];

/** A page keeps its sort in the address, where anything may stand. */
const sort = z.string().optional().pipe(z.enum(ITEM_SORTS).catch("popular"));
const word = z.string().max(300).optional();
const listFilters = { sort, kind: word, source: word, featured: word, q: word };
const page = z.coerce.number<number>().int().min(1).max(100_000).default(1);
const category = z.enum(MARKETPLACE_CATEGORIES.map(({ slug }) => slug));
const visibility = z.enum(["public", "unlisted"]).default("public");
const stars = z.number().int().min(1).max(5);
const review = z.string().trim().max(REVIEW_MAX).optional();
const maxBodyBytes = 1_024 * 1_024;

const templateSubmission = z.object({
  kind: z.string(),
  id: z.string().max(80),
  version: z.string().max(64),
  name: z.string(),
  description: z.string().max(4_000).default(""),
  tags: z.array(requiredText(40)).max(20).default([]),
  audience: z.array(z.enum(AUDIENCES)).max(3).default([]),
  body: z.unknown(),
});
export type TemplateSubmission = z.output<typeof templateSubmission>;

export interface SavedSubmission {
  readonly id: string;
  readonly kind: string;
  readonly name: string;
  readonly status: "draft" | "pending_review";
  /** As the submission form sent it; absent for what came another way. */
  readonly given?: TemplateSubmission | undefined;
  /** Of what no form can open again: a prompt's text, or the file. */
  readonly text?: string | undefined;
}

const promptSubmission = z.object({
  kind: z.literal(PROMPT_KIND),
  name: z.string().trim().min(3).max(200),
  description: z.string().min(10).max(4_000),
  body: z.string().min(10).max(PROMPT_BODY_MAX),
  categories: z.array(category).min(1).max(3),
  primary_category: category,
  /** One text with commas. */
  tags: z.string().max(500).default(""),
  visibility,
  /** The author's own prompt that this is a new version of. It keeps its address and its visibility. */
  updates: z.string().max(120).optional(),
  /** The prompt's fields as they stood when this version was begun. */
  base: saveBase,
});
export type PromptSubmission = z.output<typeof promptSubmission>;

const ids = z.array(z.string()).max(100).optional();
const packComposition = z.object({
  name: requiredText(120),
  description: z.string().trim().max(4_000).optional(),
  safety_tier: z.enum(["safe", "caution", "restricted"]).default("safe"),
  selections: z.object({
    persona: z.string().max(200).optional(),
    policies: ids,
    guidelines: ids,
    playbooks: ids,
    personas: ids,
    sources: ids,
    themes: ids,
  }),
  save: z.boolean().default(false),
});
export type PackComposeRequest = z.output<typeof packComposition>;

const install = {
  isHeavy: true,
  access: "account",
  isIdempotent: true,
  /** Without `replace=true`, a new version is refused with 409 `copy_edited` over a copy that its owner has changed. */
  query: z.object({ replace: z.literal("true").optional() }),
  /** Without an answer for each blank, such as [ROLE], the item is refused with 409 `blanks_open` and their names. */
  body: z.object({
    answers: z.record(z.string().max(50), requiredText(500)).optional(),
    /** In which a routine reads its schedule that names none. */
    timezone: timeZone.optional().catch(undefined),
  }),
  reply: reply<Installation>(),
} as const;
const reviews = {
  access: "account",
  query: z.object({ page, limit: pageLimit(20, 100) }),
  reply: reply<RatingSummary & { reviews: TemplateReview[]; total: number }>(),
} as const;

export const marketplaceApi = {
  /** `installed=true` leaves out what nobody has installed; with the sort "trending", in the last week. */
  "GET /v1/templates": {
    access: "account",
    query: z.object({ ...listFilters, audience: word, installed: word, limit: pageLimit(300, 300) }),
    reply: reply<TemplateItem[]>(),
  },
  /** Without `source`, only what users have published. */
  "GET /v1/marketplace/items": {
    access: "public",
    isForMembers: true,
    query: z.object({
      ...listFilters,
      tag: word,
      category: word,
      page,
      limit: pageLimit(300, 300),
      page_size: pageLimit(300, 300),
    }),
    reply: reply<{ items: MarketplaceItem[]; next_page: number | null }>(),
  },
  "GET /v1/marketplace/search": {
    access: "public",
    isForMembers: true,
    query: z.object({ q: word, limit: pageLimit(40, 100) }),
    reply: reply<{ items: MarketplaceItem[] }>(),
  },
  "GET /v1/marketplace/tags": { access: "public", isForMembers: true, reply: reply<string[]>() },
  "GET /v1/marketplace/categories": {
    access: "account",
    reply: reply<{ categories: { slug: string; name: string }[] }>(),
  },
  "GET /v1/marketplace/items/saved": {
    access: "account",
    query: z.object({ kind: word }),
    reply: reply<{ items: MarketplaceItem[] }>(),
  },
  /** What the account has, in the version that it has. */
  "GET /v1/marketplace/installed": {
    access: "account",
    reply: reply<{ items: { slug: string; version: string }[] }>(),
  },
  "GET /v1/marketplace/items/:slug/:version": {
    access: "public",
    isForMembers: true,
    reply: reply<MarketplaceItem>(),
  },
  /** Of a pack, its members' documents follow its own. */
  "GET /v1/marketplace/items/:slug/:version/yaml": {
    access: "public",
    isForMembers: true,
    reply: reply<{ yaml: string }>(),
  },
  "GET /v1/recommendations/onboarding": {
    access: "account",
    reply: reply<{ categories: RecommendationCategory[] }>(),
  },

  "POST /v1/templates/:slug/install": install,
  "POST /v1/dwp/install/:kind/:id": install,
  "POST /v1/marketplace/install/:slug/:version": install,
  "POST /v1/marketplace/items/:slug/:version/save": {
    access: "account",
    isIdempotent: true,
    reply: emptyReply,
  },

  "POST /v1/marketplace/items/:slug/:version/rate": {
    access: "account",
    isIdempotent: true,
    body: z.object({ stars, review }),
    reply: reply<RatingSummary>(),
  },
  "POST /v1/marketplace/rate/:slug": {
    access: "account",
    isIdempotent: true,
    body: z.object({ rating: stars, review }),
    reply: reply<RatingSummary>(),
  },
  "GET /v1/marketplace/items/:slug/:version/reviews": reviews,
  "GET /v1/marketplace/reviews/:slug": reviews,
  "GET /v1/marketplace/items/:slug/:version/comments": {
    access: "account",
    reply: reply<{ comments: MarketplaceComment[] }>(),
  },
  "POST /v1/marketplace/items/:slug/:version/comments": {
    access: "account",
    body: z.object({ comment: requiredText(2_000) }),
    reply: reply<MarketplaceComment>(),
  },
  "DELETE /v1/marketplace/items/:slug/:version/comments/:id": { access: "account", reply: emptyReply },

  "GET /v1/marketplace/items/:slug/score": { access: "account", reply: reply<PromptScore>() },
  "GET /v1/marketplace/items/:slug/eval-runs": { access: "account", reply: reply<{ runs: never[] }>() },
  "POST /v1/marketplace/items/:slug/test": {
    access: "account",
    body: z.object({
      model_id: requiredText(200),
      input: requiredText(PROMPT_BODY_MAX),
      /** The tester agrees to a second question, which grades the output for the prompt's public score. */
      grades: z.boolean().default(false),
    }),
    reply: reply<{ output: string; score: number | null }>(),
  },

  "POST /v1/templates": {
    access: "account",
    isHeavy: true,
    body: templateSubmission,
    reply: emptyReply,
    maxBodyBytes,
  },
  "POST /v1/templates/:id/submit": { access: "account", reply: emptyReply },
  "GET /v1/templates/submissions": { access: "account", reply: reply<{ submissions: SavedSubmission[] }>() },
  /** Deletes a draft. A submission is taken back from the review, and is a draft again. */
  "DELETE /v1/templates/:id": { access: "account", reply: emptyReply },
  /** For its author and administrators. Copies that others have installed stay with them. */
  "DELETE /v1/marketplace/items/:slug": { access: "account", reply: emptyReply },
  "POST /v1/marketplace/publish": {
    access: "account",
    isHeavy: true,
    body: z.object({ yaml_text: z.string(), visibility }),
    reply: reply<{ slug: string; signature_valid: boolean }>(),
    maxBodyBytes,
  },
  "POST /v1/marketplace/items": {
    access: "account",
    body: promptSubmission,
    reply: reply<{ slug: string; status: "pending_review" | "published" }>(),
    maxBodyBytes,
  },

  "GET /sources": {
    access: "account",
    reply: reply<Record<"sources" | "items", { id: string; title: string }[]>>(),
  },
  "POST /v1/packs/compose": {
    access: "account",
    isHeavy: true,
    body: packComposition,
    reply: reply<Pack | { draft: object }>(),
  },
} satisfies Contract;
