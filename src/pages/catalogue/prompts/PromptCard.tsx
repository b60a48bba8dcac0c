/** The card of a published prompt. */

import { useNavigate } from "react-router";
import type { MarketplaceItem } from "#common/api/marketplace.ts";
import { formatDecimal } from "#common/figures.ts";
import { Badge } from "#ui/index.ts";
import { ScoreBadge } from "./ScoreBadge.tsx";

/**
 * Shows a prompt's main figures on a card and opens its page on a click. The button that navigates
 * has no content of its own and lies beside the visible text, so its name comes from aria-label.
 */
const SHOWN_NAME_LENGTH = 60;

/**
 * The visible name is cut at 60 characters without an ellipsis, while the tooltip and the label
 * keep it whole. A rating of null hides the star, but a rating of 0 is shown.
 */
export function PromptCard({ prompt }: { prompt: MarketplaceItem }) {
  const { slug, name, primary_category, author_id, download_count, composite_score, rating_avg, is_listed } =
    prompt;
  // The slug is encoded before it goes into the path, so a slash or question mark in it cannot
  // change the route.
  const navigate = useNavigate();
  return (
    <div className="card market-card">
      <button
        type="button"
        className="market-card__open"
        title={name}
        aria-label={`View ${name}`}
        onClick={() => navigate(`/app/prompts/${encodeURIComponent(slug)}`)}
      />
      <span className="market-card__title">
        <strong>{name.slice(0, SHOWN_NAME_LENGTH)}</strong>
        <ScoreBadge score={composite_score} />
      </span>
      <span className="row">
        {primary_category && <Badge>{primary_category}</Badge>}
        {!is_listed && <Badge tone="warning">Unlisted</Badge>}
      </span>
      <span className="market-card__line market-card__foot note">
        <span>{download_count.toLocaleString()} ↓</span>
        {rating_avg !== null && <span>★ {formatDecimal(rating_avg)}</span>}
        <span className="market-card__end market-card__author">@{author_id}</span>
      </span>
    </div>
  );
}
