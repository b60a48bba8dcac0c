/** The card of a marketplace item, and a shelf of such cards. */
import type { LucideIcon } from "lucide-react";
import type { TemplateItem } from "#common/api/marketplace.ts";
import { estimateTokenCost } from "#common/catalogue/cost.ts";
import { Badge, Button, Card, Skeleton, StarRating, SvgIcon } from "#ui/index.ts";
import { MIN_SHELF_SIZE } from "./loaders.ts";
import { cardLookOf } from "./tables.ts";

/**
 * Draws marketplace items as cards and lines cards up in a titled shelf. The shelf decides whether
 * to appear at all, shows placeholders while loading and passes the clicked item to its caller; a
 * card only reports the click. The kind badge and the card's icon come from the same lookup by
 * kind. The token cost is worked out from the item on each render, and no state is kept.
 */
export function KindBadge({ kind }: { kind: string }) {
  const [, tone] = cardLookOf(kind);
  // Accent is drawn as a plain span with a class of its own and does not go through Badge.
  if (tone === "accent") return <span className="badge market-accent">{kind}</span>;
  // Neutral means the badge's look without a tone, so it is passed as undefined.
  return <Badge tone={tone === "neutral" ? undefined : tone}>{kind}</Badge>;
}

export interface TemplateCardProps {
  tpl: TemplateItem;
  installed?: boolean;
  onClick(): void;
}

/**
 * The open button has no content, so its aria-label is the name a screen reader speaks. At most
 * four tags are drawn, so an item with six shows the first four, and a missing download count
 * reads as 0.
 */
export function TemplateCard({ tpl, installed = false, onClick }: TemplateCardProps) {
  // One estimate supplies both the pill's style class and its words, which keeps them in step.
  const cost = estimateTokenCost(tpl);
  return (
    <div className="card market-card">
      <button type="button" className="market-card__open" aria-label={`View ${tpl.name}`} onClick={onClick} />
      <span className="market-card__line">
        <span className="market-card__icon" aria-hidden="true">
          <SvgIcon of={cardLookOf(tpl.kind)[0]} />
        </span>
        <span className="note">{tpl.source === "builtin" ? "Built-in" : "Community"}</span>
        <span className="market-card__end">{installed && <Badge tone="good">Installed</Badge>}</span>
      </span>
      <span className="market-card__title">
        <span>
          <strong>{tpl.name}</strong>{" "}
          {tpl.verified && (
            <span
              className="market-good"
              title={tpl.source === "builtin" ? "Verified Publisher" : "Signed by its author"}
            >
              ✓
            </span>
          )}
        </span>
        <KindBadge kind={tpl.kind} />
      </span>
      <span className="market-card__description">{tpl.description}</span>
      <span className={`market-cost market-cost--${cost.pill}`}>{cost.text}</span>
      <span className="market-tags">
        {tpl.tags.slice(0, 4).map((tag) => (
          <Badge key={tag}>{tag}</Badge>
        ))}
      </span>
      <span className="market-card__line market-card__foot note">
        <span className="market-card__author">{tpl.author_handle ?? "@corvane"}</span>
        <span className="market-card__end">
          <StarRating value={tpl.avg_rating} count={tpl.rating_count} />
        </span>
        <span>{(tpl.downloads ?? 0).toLocaleString()} ↓</span>
      </span>
    </div>
  );
}

export interface CatalogueShelfProps {
  title: string;
  icon?: LucideIcon;
  items: readonly TemplateItem[];
  loading?: boolean;
  /** A shelf with fewer items is not shown. */
  minItems?: number;
  onSelect(item: TemplateItem): void;
  onSeeAll(): void;
}

/**
 * Cards are keyed by slug, so slugs must be unique within a shelf.
 */
export function CatalogueShelf({
  title,
  icon,
  items,
  loading = false,
  minItems = MIN_SHELF_SIZE,
  onSelect,
  onSeeAll,
}: CatalogueShelfProps) {
  // The size counts only once loading is over; otherwise a list not yet filled would hide the
  // shelf along with its placeholders. With minItems at 3, two items hide it and three show it.
  if (!loading && items.length < minItems) return null;
  return (
    <section className="market-shelf" aria-label={title}>
      <header>
        <h2>
          {icon && <SvgIcon of={icon} small />}
          {title}
        </h2>
        <Button small variant="quiet" aria-description={title} onClick={onSeeAll}>
          See all →
        </Button>
      </header>
      <div className="fades-sideways">
        {loading
          ? [1, 2, 3].map((place) => (
              <Card key={place}>
                <Skeleton lines={5} />
              </Card>
            ))
          : items.map((item) => <TemplateCard key={item.slug} tpl={item} onClick={() => onSelect(item)} />)}
      </div>
    </section>
  );
}
