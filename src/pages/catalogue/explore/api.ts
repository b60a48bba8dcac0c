/** The public catalogue's requests. They go past `apiClient`: a visitor has no session to refresh. */
import type { MarketplaceItem, marketplaceApi } from "#common/api/marketplace.ts";
import { resolveApiBase } from "../../../lib/api/base.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

/**
 * Reads the public catalogue with plain `fetch`, taking only the typed address builder from the
 * shared client. `fetchPublic` turns a 404 into null and other failures into errors; its callers
 * then decide what null means to them.
 */
const { path } = clientFor<typeof marketplaceApi>();
const LIST_SIZE = 40;

/** Null for what is not there; any other failure rejects. */
async function fetchPublic<Reply>(address: string): Promise<Reply | null> {
  // Cookies go along even if the API has another origin.
  const response = await fetch(resolveApiBase() + address, { credentials: "include" });
  if (response.status === 404) return null;
  if (response.status === 401) throw new Error("Log in to see what the people of this service share.");
  if (!response.ok) throw new Error("The catalogue could not be loaded.");
  return response.json();
}

/**
 * A 404 becomes an empty list.
 */
const fetchItems = async (address: string) =>
  (await fetchPublic<{ items: MarketplaceItem[] }>(address))?.items ?? [];

export const listFeatured = () =>
  fetchItems(path("GET /v1/marketplace/items", { query: { source: "system", featured: "true", limit: 6 } }));

/** A search ignores the kind and the tag. */
export const listPublicItems = ({ q, kind, tag }: { q: string; kind: string; tag: string }) =>
  fetchItems(
    q === ""
      ? path("GET /v1/marketplace/items", {
          query: {
            source: "all",
            kind: kind === "all" ? undefined : kind,
            tag: tag || undefined,
            limit: LIST_SIZE,
          },
        })
      : path("GET /v1/marketplace/search", { query: { q, limit: LIST_SIZE } }),
  );

/**
 * Null is passed on here, so the caller has to handle it.
 */
export const listTags = () => fetchPublic<string[]>(path("GET /v1/marketplace/tags"));

export async function loadPublicItem(params: { slug: string; version: string }) {
  // Both requests run side by side. Only the text's has a `catch`: without its YAML the item still
  // shows, but a failure of the item itself rejects the whole load.
  const [item, text] = await Promise.all([
    fetchPublic<MarketplaceItem>(path("GET /v1/marketplace/items/:slug/:version", { params })),
    fetchPublic<{ yaml: string }>(path("GET /v1/marketplace/items/:slug/:version/yaml", { params })).catch(
      () => null,
    ),
  ]);
  return { item, yaml: text?.yaml ?? "" };
}
