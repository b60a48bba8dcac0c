/** The model catalogue with the account's favourites and its default model. */
import { useCallback, useEffect, useRef, useState } from "react";
import type { ReplyOf } from "#common/api/contract.ts";
import type { modelsApi } from "#common/api/models.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import {
  type AccountPreferences,
  type FavoriteModel,
  isSameModel,
  type ModelRef,
} from "#common/preferences.ts";
import { clientFor } from "../api/clientFor.ts";
import { continueModelInNewChats } from "../chat/conversationSettings.ts";
import { withOwnKeys } from "../vault/ownKeys.ts";

type Catalog = ReplyOf<(typeof modelsApi)["GET /v1/models"]>;
type Choices = Pick<AccountPreferences, "favorite_models" | "favorite_vendors" | "default_model">;

/** With a key the vendor itself says which models it has. */
const callModels = withOwnKeys(clientFor<typeof modelsApi>());
const callPreferences = clientFor<typeof preferencesApi>();

const NO_CHOICES: Choices = { favorite_models: [], favorite_vendors: [], default_model: null };

/**
 * Anything but an array becomes an empty list, so the code below can filter and spread without
 * checks.
 */
const listOf = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);

/**
 * An empty label counts as none and falls through to the next name.
 */
const labelOf = (model: FavoriteModel) => model.label || model.display_name || model.model_id;

/**
 * Null means that the load failed, which is not the same as an account without favourites.
 * `change` relies on the difference to avoid writing over lists it has not seen.
 */
const loadChoices = async (): Promise<Choices | null> => {
  const reply = await callPreferences("GET /v1/account/preferences").catch(() => undefined);
  if (!reply) return null;
  return {
    favorite_models: listOf(reply.favorite_models),
    favorite_vendors: listOf(reply.favorite_vendors),
    default_model: reply.default_model ?? null,
  };
};

/**
 * Each use of this hook loads and holds its own copy; a change made through one does not reach
 * another that is already open.
 */
export function useModelPreferences() {
  const [catalog, setCatalog] = useState<Partial<Catalog>>({});
  const [choices, setChoices] = useState(NO_CHOICES);
  const [loading, setLoading] = useState(true);
  /** The choices as last loaded or changed; null until the account's own have arrived. */
  const known = useRef<Choices | null>(null);

  // Ignores a failed load, so what is shown stays. The ref and the state are set together: the
  // state draws, while the ref gives `change` the newest choices without waiting for a render.
  const learn = useCallback((loaded: Choices | null) => {
    if (!loaded) return;
    known.current = loaded;
    setChoices(loaded);
  }, []);

  useEffect(() => {
    // One signal ends both things that can outlive the component: a reply still under way and the
    // wait for the network.
    const page = new AbortController();
    async function load() {
      // Starts before the choices are asked for, so both load side by side. Each catches its own
      // failure, so `Promise.all` does not reject and one can arrive without the other.
      const models = callModels("GET /v1/models").catch(() => undefined);
      const [loadedCatalog, loadedChoices] = await Promise.all([models, loadChoices()]);
      if (page.signal.aborted) return;
      setCatalog(loadedCatalog ?? {});
      learn(loadedChoices);
      setLoading(false);
      // A page can be open before its service runs, and must not stay without models then.
      if (!loadedCatalog || !loadedChoices)
        window.addEventListener("online", () => void load(), { once: true, signal: page.signal });
    }
    void load();
    return () => page.abort();
  }, [learn]);

  /** Shows the change at once. What the service refuses does not stay on the screen. */
  const change = useCallback(
    async (edit: (current: Choices) => Partial<Choices>) => {
      // Reached when someone changes a choice before the first load is done, or after it failed.
      if (!known.current) learn(await loadChoices());
      const current = known.current;
      // Still unknown, so nothing is sent and nothing changes on the screen.
      if (!current) return;
      const changed = edit(current);
      // Set before the request goes out, so a second quick change builds on the first rather than
      // on the older lists.
      learn({ ...current, ...changed });
      // The lists go along as they were, so that what another page or device has starred meanwhile stays.
      const { default_model: _, ...base } = current;
      // Compared with undefined because null is a real change, which clears the default model.
      // Starring vendor "a" on empty lists sends `favorite_vendors: ["a"]` with a base of two
      // empty lists; a new default goes without a base.
      const body = changed.default_model === undefined ? { ...changed, base } : changed;
      await callPreferences("POST /v1/account/preferences", { body }).catch(async () =>
        learn(await loadChoices()),
      );
    },
    [learn],
  );

  return {
    favorites: choices.favorite_models.map((model) => ({ ...model, label: labelOf(model) })),
    favoriteVendors: choices.favorite_vendors,
    defaultModel: choices.default_model,
    availableModels: listOf(catalog.models),
    keylessAllowedModels: listOf(catalog.keyless_allowed_models),
    keylessDefaultModel: catalog.keyless_default_model ?? null,
    loading,
    // Removes the model if it is among the favourites, else adds it at the end. A list that got
    // shorter by the filter tells which: with two favourites, `others` has one when the model was
    // starred and two when it was not.
    toggle: (model: FavoriteModel) =>
      change(({ favorite_models: favorites }) => {
        // Of an added model only these two and a label are kept, not the rest of its catalogue
        // entry.
        const { vendor, model_id } = model;
        const others = favorites.filter((favorite) => !isSameModel(favorite, model));
        const removed = others.length < favorites.length;
        return {
          favorite_models: removed ? others : [...others, { vendor, model_id, label: labelOf(model) }],
        };
      }),
    setDefaultModel(model: ModelRef | null) {
      // New chats begin with it again.
      continueModelInNewChats(null);
      // Null passes through `&&` and clears the account's default.
      return change(() => ({ default_model: model && { vendor: model.vendor, model_id: model.model_id } }));
    },
    toggleVendor: (vendor: string) =>
      change(({ favorite_vendors: vendors }) => ({
        favorite_vendors: vendors.includes(vendor)
          ? vendors.filter((favorite) => favorite !== vendor)
          : [...vendors, vendor],
      })),
    isFavorite: (model: ModelRef) => choices.favorite_models.some((favorite) => isSameModel(favorite, model)),
    isDefault: (model: ModelRef) => isSameModel(choices.default_model, model),
    isVendorFavorite: (vendor: string) => choices.favorite_vendors.includes(vendor),
  };
}
