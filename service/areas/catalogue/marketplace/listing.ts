/** What is published of an item, and the two forms in which the pages read it. */
import type { MarketplaceItem, RatingSummary, TemplateItem } from "#common/api/marketplace.ts";
import { findBuiltInItem } from "#common/catalogue/builtIn.ts";
import { PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { slugify } from "#common/dwp/artifactForm.ts";
import type { Account } from "../../../services/accounts.ts";

/** What an author submits and an administrator approves. */
export interface Listing {
  readonly slug: string;
  readonly kind: string;
  readonly version: string;
  readonly name: string;
  readonly description: string;
  readonly tags: readonly string[];
  readonly audience: readonly string[];
  /** The primary one first. */
  readonly categories: readonly string[];
  /** Without its at-sign. */
  readonly author: string;
  readonly isListed: boolean;
  readonly isVerified: boolean;
  /** A prompt's text, a privacy pack's manifest, or the body of an artifact. */
  readonly body: unknown;
  /** The document that is previewed and installed. */
  readonly yaml: string;
  /** The slugs of a pack's members. */
  readonly members?: readonly string[];
}

export interface Item extends Listing, RatingSummary {
  readonly key: number;
  /** Null for a built-in item. */
  readonly accountId: string | null;
  readonly isFeatured: boolean;
  readonly installCount: number;
  /** From 0 to 100; null until somebody has graded a test run. */
  readonly score: number | null;
}

export const BUILT_IN_AUTHOR = "corvane";

/**
 * Signed-out visitors see it, so it holds nothing of the e-mail address. The start of the id tells namesakes apart,
 * and no name passes for the product's own.
 */
export function publicHandleOf({ id, name }: Account): string {
  const slug = slugify((name ?? "").slice(0, 24));
  const isUsable = slug !== "" && !slug.startsWith(BUILT_IN_AUTHOR) && !name?.includes("@");
  return `${isUsable ? slug : "user"}-${id.slice(0, 6)}`;
}

export function toTemplateItem(item: Item, accountId: string): TemplateItem {
  const { slug, kind, name, description, tags, version, audience, avg_rating, rating_count, members } = item;
  return {
    ...(item.accountId === null && findBuiltInItem(slug)),
    id: slug,
    slug,
    kind,
    name,
    description,
    tags,
    version,
    audience,
    avg_rating,
    rating_count,
    source: item.accountId === null ? "builtin" : "community",
    downloads: item.installCount,
    verified: item.isVerified,
    featured: item.isFeatured,
    is_own: item.accountId === accountId,
    author_handle: `@${item.author}`,
    source_yaml: item.yaml,
    ...(members && { constituent_slugs: members }),
  };
}

export function toMarketplaceItem(item: Item, accountId: string | undefined): MarketplaceItem {
  const {
    slug,
    kind,
    name,
    description,
    tags,
    version,
    categories,
    audience,
    author,
    rating_count,
    members,
  } = item;
  return {
    id: slug,
    slug,
    kind,
    name,
    description,
    tags,
    version,
    categories,
    audience,
    rating_count,
    meta_name: name,
    meta_description: description,
    meta_tags: tags.join(","),
    latest_version: version,
    rating: item.avg_rating,
    rating_avg: item.avg_rating,
    install_count: item.installCount,
    download_count: item.installCount,
    featured: item.isFeatured ? 1 : 0,
    is_own: accountId !== undefined && item.accountId === accountId,
    is_listed: item.isListed,
    is_verified: item.isVerified,
    author_id: author,
    author_name: `@${author}`,
    author_handle: `@${author}`,
    primary_category: categories[0] ?? null,
    composite_score: item.score,
    source_yaml: item.yaml,
    ...(kind === PROMPT_KIND && { body: String(item.body) }),
    ...(members && { constituent_slugs: members }),
  };
}
