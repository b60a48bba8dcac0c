/** Every model of the account, to compare, save and choose from. */
import { X } from "lucide-react";
import { type RefObject, useMemo, useState } from "react";
import { vendorLabel } from "#common/vendors.ts";
import {
  AlertLine,
  Badge,
  Chip,
  cx,
  IconButton,
  Mark,
  Notice,
  SearchField,
  Skeleton,
  StatusDot,
  useFoundNews,
} from "#ui/index.ts";
import { filterModelCatalog, modelKey, modelTexts, vendorsOf } from "./catalog.ts";
import { FallbackChain } from "./FallbackChain.tsx";
import { ModelCard } from "./ModelCard.tsx";
import type { ModelCatalogState } from "./useModelCatalog.ts";

interface ModelLibraryInput {
  models: ModelCatalogState;
  /**
   * The switcher gives the same ref to its popover as the initial focus, so opening the library
   * leads straight to the search field.
   */
  searchRef: RefObject<HTMLInputElement | null>;
  onClose(): void;
}

/**
 * The order of the checks matters: Private mode is named before the source, because its choice
 * does not depend on where the account's selection is kept.
 */
function selectionText({ catalog, isPrivate }: ModelCatalogState): string {
  if (!catalog) return "The local service keeps your keys private";
  if (isPrivate) return "Private mode has a model of its own, without fallbacks";
  return catalog.source === "cloud"
    ? "Selection follows you across Corvane"
    : "Selection is kept on this computer";
}

/** Leaves the choice to Corvane, and says whom it would take and at which price. */
function AutomaticCard({ models }: { models: ModelCatalogState }) {
  // No active model means that the automatic choice holds, so this card is marked exactly when
  // active is null.
  const { active, automatic, busy, catalog } = models;
  // The hook gives null in Private mode, and also when the catalogue names no automatic model.
  if (!automatic) return null;
  return (
    <article className={cx("model-card", !active && "model-card--active")}>
      <button
        type="button"
        className="model-card__select"
        disabled={busy || catalog?.stale}
        onClick={() => void models.selectAutomatic()}
      >
        <Mark of="◇" />
        <span className="model-card__name">
          <strong>Automatic</strong>
          <span className="model-card__maker">Corvane chooses</span>
          {!active && <Badge>Active</Badge>}
        </span>
        <small>Now {automatic.displayName}</small>
        <small>{modelTexts(automatic).pricing}</small>
      </button>
    </article>
  );
}

/**
 * Narrows the catalogue in two steps, first to what may be offered at all, then by words and chip.
 * Only the words and the chip are state here; everything else comes from the hook that the
 * switcher owns.
 */
export function ModelLibrary({ models, searchRef, onClose }: ModelLibraryInput) {
  const { catalog, loading, error, isPrivate } = models;
  const [query, setQuery] = useState("");
  // Holds "all", "saved" or the id of a vendor, which is also what filterModelCatalog understands.
  const [vendor, setVendor] = useState("all");
  // A block by the account does not count in Private mode, so blocked models stay in the list
  // there.
  const offered = useMemo(
    () => (catalog?.models ?? []).filter(({ blocked }) => isPrivate || !blocked),
    [catalog, isPrivate],
  );
  // The catalogue is a dependency of its own because the favourites are read from it: a new star
  // changes both the "saved" view and the order.
  const shown = useMemo(
    () => filterModelCatalog(offered, { query, vendor, favorites: catalog?.favorites ?? [] }),
    [catalog, offered, query, vendor],
  );
  useFoundNews(query, shown.length, "model");
  // Taken from what is offered, not from what is shown, so the chips stay in place while somebody
  // types or picks one of them.
  const vendors = useMemo(() => vendorsOf(offered), [offered]);
  // Counted without the typed words, so the number on the chip does not change with the search.
  // Deprecated or blocked favourites are left out, as they are in the list.
  const savedCount = filterModelCatalog(offered, {
    vendor: "saved",
    favorites: catalog?.favorites ?? [],
  }).length;
  // A count of 0 becomes an empty text and trim removes the space left over, giving "Saved"; a
  // count of 2 gives "Saved 2".
  const filters = [
    ["all", "All"],
    ["saved", `Saved ${savedCount || ""}`.trim()],
    ...vendors.map((id) => [id, vendorLabel(id)] as const),
  ] as const;

  // The automatic card is no entry of the catalogue and passes no filter, so it is drawn only
  // while there is neither a query nor a chosen chip. The skeleton appears only before the first
  // catalogue; a later reading leaves the list on screen.
  return (
    <>
      <div className="model-library__top">
        <div className="model-library__head">
          <div>
            <h2 className="heading">Choose how Corvane thinks</h2>
            <p className="note">Compare vendors without losing your project, memory, or prompt.</p>
          </div>
          <IconButton label="Close model library" icon={X} onClick={onClose} />
        </div>
        <SearchField
          ref={searchRef}
          label="Search models and vendors"
          placeholder="Search models and vendors"
          value={query}
          onType={setQuery}
          end={<span className="note">{shown.length} shown</span>}
        />
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: the filters are no form */}
      <div className="model-library__filters" role="group" aria-label="Filter models">
        {filters.map(([id, label]) => (
          <Chip key={id} checked={vendor === id} onClick={() => setVendor(id)}>
            {label}
          </Chip>
        ))}
      </div>
      {catalog?.stale && (
        <Notice kind="warning">
          Showing the last synchronized catalog. Reconnect before changing account preferences.
        </Notice>
      )}
      {error && <AlertLine onRetry={models.load}>{error}</AlertLine>}
      <div className="model-library__body">
        {catalog && !models.isPrivate && <FallbackChain models={models} />}
        {!catalog && loading && <Skeleton label="Loading model catalog" />}
        {models.automatic && query === "" && vendor === "all" && <AutomaticCard models={models} />}
        {catalog && shown.length === 0 && <p role="status">No models match this view.</p>}
        {shown.map((model) => (
          <ModelCard key={modelKey(model)} model={model} models={models} />
        ))}
      </div>
      <div className="model-library__foot">
        <span>
          <StatusDot tone={catalog && !catalog.stale ? "ok" : "warning"} />{" "}
          {catalog
            ? catalog.source === "cloud"
              ? "Account preferences synchronized"
              : "Local catalog view"
            : "Catalog unavailable"}
        </span>
        <span>{selectionText(models)}</span>
      </div>
    </>
  );
}
