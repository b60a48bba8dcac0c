/** The marketplace prompts that the user has saved. */
import { useState } from "react";
import { Link } from "react-router";
import type { MarketplaceItem } from "#common/api/marketplace.ts";
import { Badge, Chip, LoadingState, Segments, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { ScoreBadge } from "../prompts/ScoreBadge.tsx";
import { listSavedPrompts } from "./api.ts";

/**
 * Each value has to be a key of ORDERS, because the picked one is stored by setSort and then used
 * to index ORDERS.
 */
const SAVED_PROMPT_SORTS = [
  { value: "recent", label: "Recently saved" },
  { value: "score", label: "Score" },
  { value: "name", label: "Name" },
] as const;
const ORDERS = {
  // Zero for every pair leaves the order as it came from the service, since Array.prototype.sort
  // is stable.
  recent: () => 0,
  // Highest first. A prompt without a score counts as -1 and so lands below a real 0: 80, null, 0
  // becomes 80, 0, null.
  score: (a: MarketplaceItem, b: MarketplaceItem) => (b.composite_score ?? -1) - (a.composite_score ?? -1),
  name: (a: MarketplaceItem, b: MarketplaceItem) => a.name.localeCompare(b.name),
};

/**
 * The empty category stands for all of them. Both useState calls stay above the early returns, as
 * React needs the same hooks in each render.
 */
export function SavedPromptsTab() {
  const { data: prompts, error, reload } = useLoad(listSavedPrompts);
  const [category, setCategory] = useState("");
  const [sort, setSort] = useState<keyof typeof ORDERS>("recent");
  if (error) return <QueryError error={error} onRetry={reload} />;
  if (!prompts) return <LoadingState />;
  if (prompts.length === 0)
    return (
      <p className="lead">
        No saved prompts yet —{" "}
        <Link className="link" to="/app/prompts">
          Browse the Prompts marketplace
        </Link>
      </p>
    );

  // The empty array makes flatMap drop a missing or empty category, so "" is left free for the
  // "All" chip. The Set keeps the order of first appearance: "code", null, "chat", "code" gives
  // "code", "chat".
  const categories = [...new Set(prompts.flatMap(({ primary_category }) => primary_category || []))];
  // The sort works in place, but on the new array that filter returns. Sorting the loaded list
  // itself would lose the order that "recent" relies on.
  const shown = prompts
    .filter(({ primary_category }) => !category || primary_category === category)
    .sort(ORDERS[sort]);
  return (
    <>
      <div className="row rules-spread">
        <div className="row">
          {categories.length > 0 &&
            ["", ...categories].map((one) => (
              <Chip key={one} checked={one === category} onClick={() => setCategory(one)}>
                {one || "All"}
              </Chip>
            ))}
        </div>
        <Segments
          legend="Sort"
          value={sort}
          options={SAVED_PROMPT_SORTS}
          onPick={(picked) => setSort(picked)}
        />
      </div>
      <div className="rules-grid">
        {shown.map((prompt) => (
          <div key={prompt.slug} className="rules-card rules-card--link">
            <Link
              className="rules-card__open"
              to={`/app/prompts/${encodeURIComponent(prompt.slug)}`}
              aria-label={`View ${prompt.name}`}
            />
            <strong>{prompt.name.slice(0, 60)}</strong>
            <span className="row">
              <ScoreBadge score={prompt.composite_score} pendingLabel="Pending" />
              {prompt.primary_category && <Badge>{prompt.primary_category}</Badge>}
            </span>
          </div>
        ))}
      </div>
    </>
  );
}
