/** The requests of the prompt pages. */
import type { marketplaceApi, PromptSubmission } from "#common/api/marketplace.ts";
import { PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { withOwnKeys } from "../../../lib/vault/ownKeys.ts";

/**
 * Wraps the marketplace endpoints for the prompt pages. Listing and finding share one endpoint and
 * both fix the kind, so other kinds of item are not asked for.
 */
const call = clientFor<typeof marketplaceApi>();

const PAGE_SIZE = 24;
/** Its first model, where the account has a key for it. */
const TEST_VENDOR = "anthropic";
/**
 * Three minutes, set for the test request alone.
 */
const TEST_TIMEOUT_MS = 180_000;

/**
 * An empty category or search text is turned into undefined, so it does not go out as a filter for
 * the empty string.
 */
export const listPrompts = ({
  sort,
  page,
  category,
  q,
}: {
  sort: string;
  page: number;
  category: string;
  q: string;
}) =>
  call("GET /v1/marketplace/items", {
    query: {
      kind: PROMPT_KIND,
      sort,
      page,
      page_size: PAGE_SIZE,
      category: category || undefined,
      q: q || undefined,
    },
  });

/**
 * The slug is used as a search text, so the one hit may be another prompt. It counts only if its
 * slug is exactly the same; otherwise the result is undefined.
 */
export async function findPrompt(slug: string) {
  const { items } = await call("GET /v1/marketplace/items", {
    query: { kind: PROMPT_KIND, q: slug, limit: 1 },
  });
  return items.find((item) => item.slug === slug);
}

export const loadScore = (slug: string) =>
  call("GET /v1/marketplace/items/:slug/score", { params: { slug } });
export const savePrompt = (params: { slug: string; version: string }) =>
  call("POST /v1/marketplace/items/:slug/:version/save", { params });
/**
 * Only this request goes through withOwnKeys.
 */
export const testPrompt = (slug: string, run: { input: string; grades: boolean }) =>
  withOwnKeys(call)("POST /v1/marketplace/items/:slug/test", {
    params: { slug },
    body: { model_id: TEST_VENDOR, ...run },
    timeoutMs: TEST_TIMEOUT_MS,
  });
export const publishPrompt = (body: PromptSubmission) => call("POST /v1/marketplace/items", { body });
