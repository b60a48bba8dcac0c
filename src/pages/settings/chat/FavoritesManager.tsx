/** The account's favourite vendors and models, in their order, and its default model. Every change is saved at once. */

import { ChevronDown, ChevronUp, Star } from "lucide-react";
import { useRef, useState } from "react";
import { type AccountPreferences, type FavoriteModel, isSameModel } from "#common/preferences.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, Button, Checkbox, cx, errorText, IconButton, Notice, useLoad } from "#ui/index.ts";
import type { ModelDescriptor } from "../../../lib/preferences/modelFilter.ts";
import {
  loadModels,
  loadPreferences,
  loadStaleFavorites,
  type PreferenceChange,
  savePreferences,
} from "../api.ts";
import { listVendorChoices, type VendorChoice } from "../local/vendorChoices.ts";
import { ErrorLine, SettingsCard, WhenLoaded } from "../parts/index.ts";
import { moveItem, toggleItem } from "../parts/lists.ts";
import "./favorites.css";

/**
 * Loads the preferences, the models and the stale favorites, then lets the user star, order and
 * pick a default. Rows do not save by themselves: they build the new list and pass it to `change`,
 * which updates the screen at once and queues a request. Saves run one after another, each with
 * the last accepted state as its base. A failed save shows an error, and its fields stay pending
 * and go out with the next change.
 */
type Favorites = Pick<AccountPreferences, "favorite_vendors" | "favorite_models" | "default_model">;
/**
 * Takes just the fields that differ; a field that is absent counts as unchanged.
 */
type Change = (fields: Partial<Favorites>) => void;

/**
 * `||` also skips an empty display name, not just a missing one.
 */
const nameOf = (model: FavoriteModel) => model.display_name || model.model_id;

/**
 * Works on any list, since it needs just the position. The buttons are disabled at the two ends,
 * so `index` must refer to `list` and not to the row on screen.
 */
function Arrows<T>({
  name,
  list,
  index,
  onMove,
}: {
  name: string;
  list: T[];
  index: number;
  onMove(list: T[]): void;
}) {
  return (
    <span className="favorite__arrows">
      <IconButton
        label={`Move ${name} up`}
        icon={ChevronUp}
        disabled={index === 0}
        onClick={() => onMove(moveItem(list, index, -1))}
      />
      <IconButton
        label={`Move ${name} down`}
        icon={ChevronDown}
        disabled={index === list.length - 1}
        onClick={() => onMove(moveItem(list, index, 1))}
      />
    </span>
  );
}

/**
 * Rows keep the order of `offered`, while the number shows the rank among the favorites. With
 * `vendors` as ["b", "a"], the row of "a" reads #2 wherever it stands.
 */
function FavoriteEngines({
  vendors,
  offered,
  change,
}: {
  vendors: string[];
  offered: readonly VendorChoice[];
  change: Change;
}) {
  const setVendors = (favorite_vendors: string[]) => change({ favorite_vendors });
  return (
    <ul>
      {offered.map(([id, label]) => {
        const index = vendors.indexOf(id);
        return (
          <li key={id} className="favorite">
            <Checkbox
              aria-label={`Favorite ${label}`}
              checked={index >= 0}
              onChange={() => setVendors(toggleItem(vendors, id))}
            >
              {label}
            </Checkbox>
            {index >= 0 && (
              <span className="favorite__controls">
                <span className="note number">#{index + 1}</span>
                <Arrows name={label} list={vendors} index={index} onMove={setVendors} />
              </span>
            )}
          </li>
        );
      })}
    </ul>
  );
}

function ModelRow({
  model,
  favorites,
  change,
}: {
  model: ModelDescriptor;
  favorites: Favorites;
  change: Change;
}) {
  const { favorite_models: starred, default_model } = favorites;
  // The position among the starred models, or -1. The arrows need this one, as the row's place in
  // the full model list is unrelated.
  const index = starred.findIndex((favorite) => isSameModel(favorite, model));
  const [isStarred, isDefault, name] = [index >= 0, isSameModel(default_model, model), nameOf(model)];

  // A new star goes to the end of the list. Removing the star of the default model clears the
  // default in the same change, so one save carries both. In other cases the spread of `false`
  // adds no key, and the default is left out of the request.
  const toggleStar = () => {
    if (!isStarred) return change({ favorite_models: [...starred, model] });
    const favorite_models = starred.filter((favorite) => !isSameModel(favorite, model));
    change({ favorite_models, ...(isDefault && { default_model: null }) });
  };

  // The default can be set on starred rows alone, which matches the clearing in `toggleStar`. Just
  // the vendor and id are stored for it, not the whole descriptor.
  return (
    <li className={cx("favorite", isStarred && "favorite--starred")}>
      <IconButton
        className="favorite__star"
        icon={Star}
        label={isStarred ? `Remove ${name} from favorites` : `Add ${name} to favorites`}
        title={isStarred ? "Remove from favorites" : "Add to favorites"}
        aria-pressed={isStarred}
        onClick={toggleStar}
      />
      {name} <span className="note">{vendorLabel(model.vendor)}</span> {model.free && <Badge>free</Badge>}
      {isStarred && (
        <span className="favorite__controls">
          <Button
            small
            variant={isDefault ? "plain" : "quiet"}
            title={isDefault ? "Remove as default" : "Set as default model"}
            onClick={() =>
              change({ default_model: isDefault ? null : { vendor: model.vendor, model_id: model.model_id } })
            }
          >
            {isDefault ? "default ✓" : "set default"}
          </Button>
          <Arrows
            name={name}
            list={starred}
            index={index}
            onMove={(favorite_models) => change({ favorite_models })}
          />
        </span>
      )}
    </li>
  );
}

async function loadFavorites() {
  // The stale check is optional: if it fails, an empty list stands in and no warning appears. A
  // failure of either other request rejects the whole load.
  const [stored, models, staleModels] = await Promise.all([
    loadPreferences(),
    loadModels(),
    loadStaleFavorites().catch(() => []),
  ]);
  return { stored, models, staleModels };
}

function FavoritesEditor({ stored, models, staleModels }: Awaited<ReturnType<typeof loadFavorites>>) {
  // What the screen shows, ahead of the service. `stored` is just the starting value, so a later
  // prop would not reset it.
  const [favorites, setFavorites] = useState<Favorites>(stored);
  const [error, setError] = useState("");
  // The end of the queue of saves. It starts out resolved, so the first change is sent without
  // waiting for anything.
  const lastSave = useRef<Promise<unknown>>(Promise.resolve());
  // The state that the service last accepted, as far as this page knows. It is a ref because
  // queued saves must read the current value, not that of the render that queued them.
  const saved = useRef<Favorites>(stored);
  /** A change that failed goes with the next one. */
  const unsaved = useRef<Partial<Favorites>>({});

  async function save(fields: Partial<Favorites>) {
    // Newer fields win over pending ones. If starring a model fails and the user then sets a
    // default, the second request carries both `favorite_models` and `default_model`.
    unsaved.current = { ...unsaved.current, ...fields };
    // With what was saved before, the service adds, removes and moves in the list that it has by now.
    await savePreferences({ ...(unsaved.current as PreferenceChange), base: { ...saved.current } });
    // Reached after a successful request only. When the request throws, `saved` and `unsaved` both
    // stay as they are, which is what lets the next save try again.
    saved.current = { ...saved.current, ...unsaved.current };
    unsaved.current = {};
  }
  // The `catch` belongs to the queue as well as to the message: it leaves a resolved promise
  // behind, so a failure does not block the saves after it.
  const change: Change = (fields) => {
    setFavorites({ ...favorites, ...fields });
    setError("");
    // Each save carries a whole list, so none may overtake another.
    lastSave.current = lastSave.current
      .then(() => save(fields))
      .catch((failure) => setError(errorText(failure, "Could not save")));
  };
  const isStale = (model: FavoriteModel) => staleModels.some((other) => isSameModel(other, model));
  // Computed from the current favorites, although `staleModels` is fixed at load, so the warning
  // goes away as soon as the stale ones are removed.
  const stale = favorites.favorite_models.filter(isStale);
  const removeStale = () =>
    change({ favorite_models: favorites.favorite_models.filter((model) => !isStale(model)) });

  // The vendor card is shown even when no models were loaded; the model card, with its stale
  // warning, is then left out.
  return (
    <>
      <SettingsCard
        title="Favorite vendors"
        hint="When Corvane auto-picks a model, it tries your favorites first in this order. Shown as options in the Chat model dropdown. Changes are saved automatically."
      >
        <FavoriteEngines
          vendors={favorites.favorite_vendors}
          offered={listVendorChoices(models, favorites.favorite_vendors)}
          change={change}
        />
      </SettingsCard>
      {models.length > 0 && (
        <SettingsCard
          title="Favorite models"
          hint="Pin specific models to the top of the chat model picker. Starred models float above the full list."
        >
          {stale.length > 0 && (
            <Notice
              kind="warning"
              action={
                <Button small onClick={removeStale}>
                  Remove stale
                </Button>
              }
            >
              {stale.length} favorite {stale.length === 1 ? "model is" : "models are"} no longer available (
              {stale.map(nameOf).join(", ")}).
            </Notice>
          )}
          <ul className="favorite-models">
            {models.map((model) => (
              <ModelRow
                key={`${model.vendor}:${model.model_id}`}
                model={model}
                favorites={favorites}
                change={change}
              />
            ))}
          </ul>
        </SettingsCard>
      )}
      <ErrorLine text={error} />
    </>
  );
}

/**
 * The editor mounts with the loaded data in hand, which it needs because its state and refs take
 * their first values from those props.
 */
export function FavoritesManager() {
  const favorites = useLoad(loadFavorites);
  return (
    <WhenLoaded query={favorites} what="your favorites">
      {(loaded) => <FavoritesEditor {...loaded} />}
    </WhenLoaded>
  );
}
