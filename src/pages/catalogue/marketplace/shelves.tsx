/** The marketplace's rows of cards: the four shelves, and the recommendations. */
import { Flame, Sparkle, Sparkles, TrendingUp } from "lucide-react";
import { Link } from "react-router";
import type { TemplateItem } from "#common/api/marketplace.ts";
import { findBuiltInItem } from "#common/catalogue/builtIn.ts";
import { capitalize } from "#common/text.ts";
import { LoadingState, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { listRecommendations } from "./api.ts";
import { loadShelves } from "./loaders.ts";
import { CatalogueShelf } from "./TemplateCard.tsx";

/**
 * Each row holds the shelf's key in the loaded data, its title, its icon, and the filter parameter
 * with the value that "see all" passes on. Staff picks filter by `featured`, the others set a
 * `sort`. `as const` keeps the keys literal, so that they can index the loader's result.
 */
const SHELVES = [
  ["popular", "Most Popular", Flame, "sort", "popular"],
  ["trending", "Trending This Week", TrendingUp, "sort", "trending"],
  ["newest", "New Arrivals", Sparkles, "sort", "newest"],
  ["staffPicks", "Staff Picks", Sparkle, "featured", "true"],
] as const;

export interface ShelvesProps {
  kind: string;
  revision: number;
  onSelect(item: TemplateItem): void;
  /**
   * Gets the last two entries of the shelf's row, for instance `sort` and `trending`.
   */
  onSeeAll(parameter: string, value: string): void;
}

/**
 * One load fills all the shelves, so they wait together: until `data` is there, each shelf gets an
 * empty list and its loading state.
 */
export function Shelves({ kind, revision, onSelect, onSeeAll }: ShelvesProps) {
  const { data } = useLoad(() => loadShelves(kind), { key: kind, revision });
  return SHELVES.map(([id, title, icon, parameter, value]) => (
    <CatalogueShelf
      key={id}
      title={title}
      icon={icon}
      items={data?.[id] ?? []}
      loading={!data}
      onSelect={onSelect}
      onSeeAll={() => onSeeAll(parameter, value)}
    />
  ));
}

/**
 * Turns each recommended group into a shelf of cards. A built-in item found by id is spread first,
 * so the fields written after it win; an empty title falls back to the id.
 */
export function Recommendations({
  onSelect,
  onKind,
}: {
  onSelect(item: TemplateItem): void;
  onKind(kind: string): void;
}) {
  // The hint to complete the profile needs a loaded but empty list: before `data` arrives the
  // length is `undefined`, which does not equal 0.
  const { data, loading, error, reload } = useLoad(listRecommendations);
  return (
    <>
      <h2 className="named">✦ Recommended for you</h2>
      {loading && <LoadingState label="Loading recommendations…" />}
      <QueryError error={error} onRetry={reload} />
      {data?.categories.length === 0 && (
        <p className="lead">
          Complete your profile to see personalized recommendations. They follow your{" "}
          <Link to="/app/settings/context">custom instructions</Link>.
        </p>
      )}
      {data?.categories.map(({ kind, items }) => (
        <CatalogueShelf
          key={kind}
          title={`${capitalize(kind)}s`}
          minItems={1}
          items={items.map(({ id, title, description }) => ({
            ...findBuiltInItem(id),
            id,
            slug: id,
            kind,
            name: title || id,
            description,
            tags: [],
            source: "builtin",
          }))}
          onSelect={onSelect}
          onSeeAll={() => onKind(kind)}
        />
      ))}
    </>
  );
}
