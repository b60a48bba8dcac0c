/** One model: a press makes it the one that answers. */
import { Star } from "lucide-react";
import { LONGEST_FALLBACK_CHAIN } from "#common/preferences.ts";
import { Badge, Button, cx, IconButton, Mark } from "#ui/index.ts";
import { type CatalogModel, modelKey, modelTexts } from "./catalog.ts";
import type { ModelCatalogState } from "./useModelCatalog.ts";

/**
 * Holds no state of its own: its buttons call the shared hook, and the card is drawn again from
 * what the hook then holds.
 */
export function ModelCard({ model, models }: { model: CatalogModel; models: ModelCatalogState }) {
  const { active, busy, catalog, chain, loading } = models;
  const texts = modelTexts(model);
  const key = modelKey(model);
  // Compared by key, since the active entry may be built from a bare name that the catalogue does
  // not list. It is null while Corvane chooses, and then no card is marked.
  const isActive = active !== null && modelKey(active) === key;
  const saved = models.isFavorite(model);
  // Applies to favourites, fallbacks and the account's choice. The hook runs one change at a time
  // and drops a second one, so the buttons rest meanwhile.
  const locked = busy || Boolean(catalog?.stale);
  const chained = chain.some((entry) => modelKey(entry) === key);

  // A new fallback goes to the end of the chain, so it is tried last, and stays unsaved until the
  // chain is saved.
  return (
    <article className={cx("model-card", isActive && "model-card--active")}>
      <button
        type="button"
        className="model-card__select"
        // Private mode's choice needs no account.
        disabled={loading || (models.isPrivate ? busy : locked)}
        onClick={() => void models.select(model)}
      >
        <Mark of={texts.vendor} letters={2} />
        <span className="model-card__name">
          <strong>{model.displayName}</strong>
          <span className="model-card__maker">
            {texts.vendor} · {texts.tier}
          </span>
          {isActive && <Badge>Active</Badge>}
          {model.free && <Badge>Free</Badge>}
          {model.needsKey && <Badge>Needs a key</Badge>}
        </span>
        <small>
          {texts.context} · {texts.pricing}
        </small>
        <small>{[texts.privacy, ...texts.capabilities].join(" · ")}</small>
      </button>
      <Button
        variant="quiet"
        small
        aria-label={`Add ${model.displayName} to fallback chain`}
        title={models.isPrivate ? "Private mode uses no fallbacks" : undefined}
        disabled={locked || models.isPrivate || chained || isActive || chain.length >= LONGEST_FALLBACK_CHAIN}
        onClick={() =>
          models.setChain([
            ...chain,
            { vendor: model.vendor, modelId: model.modelId, label: model.displayName },
          ])
        }
      >
        + fallback
      </Button>
      <IconButton
        icon={Star}
        className={cx(saved && "is-saved")}
        label={`${saved ? "Remove" : "Save"} ${model.displayName}`}
        aria-pressed={saved}
        disabled={loading || locked}
        onClick={() => void models.toggleFavorite(model)}
      />
    </article>
  );
}
