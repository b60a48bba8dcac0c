/** The marketplace's list and shelves. Where the service has too little, the built-in catalogue stands in. */
import type { MarketplaceItem, TemplateItem } from "#common/api/marketplace.ts";
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { PRIVACY_PACK_KIND } from "#common/catalogue/kinds.ts";
import { createTextFilter } from "#common/foldText.ts";
import { csvToList } from "#common/text.ts";
import { listInstalledPacks } from "../privacyPacks/api.ts";
import { listItems, listTemplates } from "./api.ts";

/**
 * Below this number the service's answer is dropped for the shelf's fallback. It is also the
 * number of built-in staff picks shown for a single kind.
 */
export const MIN_SHELF_SIZE = 3;
const SHELF_SIZE = 6;

export interface Filters {
  /**
   * "all" stands for no narrowing, here and in source and audience. "recommended" is accepted too,
   * though the built-in filter treats it as no kind of item.
   */
  readonly kind: string;
  readonly source: string;
  readonly audience: string;
  readonly sort: string;
  readonly featured: boolean;
  /** Trimmed. */
  readonly search: string;
  /** Empty for none. */
  readonly category: string;
}

/**
 * The raw item is spread first so that the converted fields win; spread last, `featured` would be
 * the number 1 again. The version falls back to the latest one, because addressOf gives no address
 * without a version.
 */
export const toCommunityTemplate = (item: MarketplaceItem): TemplateItem => ({
  ...item,
  source: "community",
  featured: item.featured === 1,
  version: item.version ?? item.latest_version,
  avg_rating: item.rating_avg,
  rating_count: item.rating_count ?? 0,
  downloads: item.download_count ?? 0,
  verified: Boolean(item.is_verified),
  tags: csvToList(item.meta_tags),
  name: item.meta_name ?? item.slug,
  description: item.meta_description ?? "",
});

/**
 * Undefined leaves the filter unset, so the word "all" is not sent as if it were a real kind or
 * source.
 */
const unlessAll = (value: string) => (value === "all" ? undefined : value);

/** A pack that was withdrawn still applies, and is uninstalled nowhere else. */
async function listUnlistedPacks(listed: readonly TemplateItem[]): Promise<TemplateItem[]> {
  // A failure here is not caught, so it fails the whole load of the pack list.
  const packs = await listInstalledPacks();
  return packs
    .filter(({ slug }) => !listed.some((item) => item.slug === slug))
    .map((pack) => ({
      ...pack,
      kind: PRIVACY_PACK_KIND,
      source: "community",
      description: "It applies to your messages until you uninstall it.",
      tags: [],
    }));
}

export async function loadCatalogue({
  kind,
  source,
  audience,
  sort,
  featured,
  search,
  category,
}: Filters): Promise<readonly TemplateItem[]> {
  const isPacks = kind === PRIVACY_PACK_KIND;
  // The category travels as a search word: search "tide" with category "Research" becomes "tide
  // research". With both empty the result is "", which the next line turns into undefined.
  const q = [search, category.toLowerCase()].filter(Boolean).join(" ");
  const shared = { sort: isPacks && sort === "popular" ? "verified" : sort, q: q || undefined };
  // Packs take this way whatever the source filter says.
  if (isPacks || source === "community") {
    const items = (await listItems({ kind, ...shared })).items.map(toCommunityTemplate);
    // Installed packs are not matched against the search text, so they are put in front only when
    // there is none.
    return isPacks && !q ? [...(await listUnlistedPacks(items)), ...items] : items;
  }

  const listed = await listTemplates({
    ...shared,
    kind: unlessAll(kind),
    source: unlessAll(source),
    audience: unlessAll(audience),
    featured: featured ? "true" : undefined,
  });
  // An empty answer leads to the built-in catalogue, but a failed request rejects and does not get
  // this far.
  if (listed.length > 0) return listed;
  const holdsText = createTextFilter(q);
  // Repeats the service's filters by hand. Each array holds the values that let the item pass, so
  // a persona passes for "all", "recommended" and "persona". The order of the catalogue is kept,
  // whatever the sort.
  return BUILTIN_CATALOGUE.filter(
    (item) =>
      ["all", "recommended", item.kind].includes(kind) &&
      ["all", item.source].includes(source) &&
      ["all", ...(item.audience ?? [])].includes(audience) &&
      (item.featured || !featured) &&
      holdsText([item.name, item.description, ...item.tags].join(" ")),
  );
}

/** What the list shows when it could not be loaded. */
export const listOffline = ({
  kind,
  source,
  audience,
  search,
  category,
}: Filters): readonly TemplateItem[] =>
  [kind, source, audience].every((value) => value === "all") && !search && !category ? BUILTIN_CATALOGUE : [];

export async function loadShelves(kind: string) {
  const builtIn = BUILTIN_CATALOGUE.filter((item) => kind === "all" || item.kind === kind);
  async function fill(
    query: { sort: string; installed?: "true" } | { featured: "true" },
    fallback: TemplateItem[],
  ) {
    // A failed request counts as an empty shelf. Without this catch one failure would reject the
    // Promise.all below and take the other three shelves with it.
    const listed = await listTemplates({ ...query, limit: SHELF_SIZE, kind: unlessAll(kind) }).catch(
      () => [],
    );
    // Two listed items give way to the fallback; three are shown as they are.
    return listed.length >= MIN_SHELF_SIZE ? listed : fallback;
  }
  // The four requests run side by side. The fallback for the newest takes the last six built-in
  // items, last one first, so the order of that catalogue matters.
  const [popular, trending, newest, staffPicks] = await Promise.all([
    // Only real installs make an item popular, so these two have no fallback.
    fill({ sort: "popular", installed: "true" }, []),
    fill({ sort: "trending", installed: "true" }, []),
    fill({ sort: "newest" }, builtIn.slice(-SHELF_SIZE).reverse()),
    fill(
      { featured: "true" },
      kind === "all" ? builtIn.filter((item) => item.kind === "pack") : builtIn.slice(0, MIN_SHELF_SIZE),
    ),
  ]);
  return { popular, trending, newest, staffPicks };
}
