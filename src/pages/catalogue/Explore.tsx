/** The public catalogue: the marketplace's items for anybody, signed in or not. */

import { useState } from "react";
import { useNavigate, useSearchParams } from "react-router";
import type { MarketplaceItem } from "#common/api/marketplace.ts";
import { formatDecimal } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Chip, LoadingState, SearchField, Segments, useFoundNews, useLoad } from "#ui/index.ts";
import { QueryError } from "../../components/QueryError.tsx";
import { listFeatured, listPublicItems, listTags } from "./explore/api.ts";
import { PublicFrame } from "./explore/PublicFrame.tsx";

export { ExploreDetailPage } from "./explore/ExploreDetailPage.tsx";

/**
 * Shows catalogue items as cards that can be narrowed by search text, kind and one tag. All three
 * choices are local state, gathered anew at each render into `filters`, which is both the argument
 * of the list load and its key. Featured items and common tags come from loads of their own that
 * ignore the filters. A click on a card leaves for the address made of the item's slug and
 * version.
 */
const SHOWN_TAGS = 20;
const EXPLORE_KINDS = Object.entries({
  all: "All",
  pack: "Packs",
  playbook: "Playbooks",
  behavior: "Behaviors",
  template: "Templates",
}).map(([value, label]) => ({ value, label }));

function ExploreCard({ item, onClick }: { item: MarketplaceItem; onClick(): void }) {
  // `featured` is compared with 1 because React would print a bare 0. A null `rating` leaves the
  // star out, while a rating of 0 still shows. Of the tags only the first two appear: a, b, c
  // gives "a · b".
  const { kind, featured, name, description, install_count, rating, tags } = item;
  return (
    <button type="button" className="card market-card" onClick={onClick}>
      <span className="market-card__title">
        <span className="note">{kind}</span>
        {featured === 1 && <Badge tone="good">Featured</Badge>}
      </span>
      <strong className="market-card__author">{name}</strong>
      <span className="market-card__description">{description}</span>
      <span className="market-card__line market-card__foot note">
        <span>{pluralize(install_count, "install")}</span>
        {rating !== null && <span>★ {formatDecimal(rating)}</span>}
        <span className="market-card__end market-card__author">{tags.slice(0, 2).join(" · ")}</span>
      </span>
    </button>
  );
}

function ExploreGrid({ items }: { items: readonly MarketplaceItem[] }) {
  const navigate = useNavigate();
  // Both parts are encoded so that each stays one segment of the path: a slug "a/b" becomes
  // "a%2Fb" and adds no extra level.
  const open = ({ slug, version }: MarketplaceItem) =>
    navigate(`/explore/${encodeURIComponent(slug)}/${encodeURIComponent(version)}`);
  return (
    <div className="market-grid">
      {items.map((item) => (
        <ExploreCard key={item.id} item={item} onClick={() => open(item)} />
      ))}
    </div>
  );
}

export default function Explore() {
  const [search, setSearch] = useState("");
  const [kind, setKind] = useState("all");
  // The address only gives the starting tag. Later clicks on chips change this state and leave the
  // address as it was.
  const [tag, setTag] = useState(useSearchParams()[0].get("tag") ?? "");
  const filters = { q: search.trim(), kind, tag };
  const list = useLoad(() => listPublicItems(filters), { key: filters });
  // While this load has no data, the empty list keeps the whole section hidden. Its error is not
  // shown; only the main list has an error panel.
  const featured = useLoad(listFeatured).data ?? [];
  useFoundNews(search, list.data?.length, "result");
  const commonTags = useLoad(listTags).data?.slice(0, SHOWN_TAGS) ?? [];
  // A rare tag from the address gets a chip too, or it could not be cleared.
  const tags = tag === "" || commonTags.includes(tag) ? commonTags : [...commonTags, tag];

  return (
    <PublicFrame>
      <div className="explore__hero">
        <h1 className="moment">AI rules and behaviors that work everywhere</h1>
        <p className="lead">
          Packs, playbooks, behaviors, and templates for Claude, ChatGPT, Gemini, Cursor, and any tool that
          supports the open format.
        </p>
        <SearchField label="Search" placeholder="Search…" maxLength={200} value={search} onType={setSearch} />
      </div>
      {featured.length > 0 && search === "" && (
        <section className="flow" aria-label="Featured">
          <h2 className="heading">Featured</h2>
          <ExploreGrid items={featured} />
        </section>
      )}
      <div className="market-unlabelled">
        <Segments legend="Kind" value={kind} options={EXPLORE_KINDS} onPick={setKind} />
      </div>
      <div className="market-chips">
        {tags.map((one) => (
          <Chip key={one} checked={one === tag} onClick={() => setTag(one === tag ? "" : one)}>
            #{one}
          </Chip>
        ))}
      </div>
      {list.loading && <LoadingState />}
      <QueryError error={list.error} onRetry={list.reload} />
      {list.data?.length === 0 && (
        <p className="lead" role="status">
          Nothing found.{search !== "" && " Try a different search."}
        </p>
      )}
      {list.data && <ExploreGrid items={list.data} />}
    </PublicFrame>
  );
}
