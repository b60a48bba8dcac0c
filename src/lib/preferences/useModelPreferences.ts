/** The model catalogue with the account's favourites and its default model. */
import { useCallback, useEffect, useRef, useState } from "react";
import { apiClient } from "../api/client.ts";
import { continueModelInNewChats } from "../chat/conversationSettings.ts";
import type { ModelDescriptor } from "./modelFilter.ts";

export interface ModelRef {
  vendor: string;
  model_id: string;
  label?: string;
  display_name?: string;
}

interface ModelCatalog {
  models?: ModelDescriptor[];
  keyless_allowed_models?: string[];
  keyless_default_model?: unknown;
}

interface Choices {
  favorite_models: ModelRef[];
  favorite_vendors: string[];
  default_model: Pick<ModelRef, "vendor" | "model_id"> | null;
}

const NO_CHOICES: Choices = { favorite_models: [], favorite_vendors: [], default_model: null };

const isSame = (one: ModelRef, other: ModelRef) =>
  one.vendor === other.vendor && one.model_id === other.model_id;

const listOf = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);

const labelOf = (model: ModelRef) => model.label || model.display_name || model.model_id;

const loadChoices = async (): Promise<Choices | null> => {
  const reply = await apiClient.get<Partial<Choices>>("/v1/account/preferences").catch(() => undefined);
  if (!reply) return null;
  return {
    // The settings pages keep a favourite as the catalogue names it, without a label.
    favorite_models: listOf(reply.favorite_models).map((model) => ({ ...model, label: labelOf(model) })),
    favorite_vendors: listOf(reply.favorite_vendors),
    default_model: reply.default_model ?? null,
  };
};

export function useModelPreferences() {
  const [catalog, setCatalog] = useState<ModelCatalog>({});
  const [choices, setChoices] = useState(NO_CHOICES);
  const [loading, setLoading] = useState(true);
  /** The choices as last loaded or changed; null until the account's own have arrived. */
  const known = useRef<Choices | null>(null);

  const learn = useCallback((loaded: Choices | null) => {
    if (!loaded) return;
    known.current = loaded;
    setChoices(loaded);
  }, []);

  useEffect(() => {
    let mounted = true;
    const models = apiClient.get<ModelCatalog>("/v1/models").catch(() => undefined);
    void Promise.all([models, loadChoices()]).then(([loadedCatalog, loadedChoices]) => {
      if (!mounted) return;
      setCatalog(loadedCatalog ?? {});
      learn(loadedChoices);
      setLoading(false);
    });
    return () => {
      mounted = false;
    };
  }, [learn]);

  /** A list is saved whole, so one that was never loaded must not replace the account's. */
  const change = useCallback(
    async (edit: (current: Choices) => Partial<Choices>) => {
      if (!known.current) learn(await loadChoices());
      if (!known.current) return;
      const changed = edit(known.current);
      learn({ ...known.current, ...changed });
      await apiClient.post("/v1/account/preferences", changed).catch(() => {});
    },
    [learn],
  );

  return {
    favorites: choices.favorite_models,
    favoriteVendors: choices.favorite_vendors,
    defaultModel: choices.default_model,
    availableModels: listOf(catalog.models),
    keylessAllowedModels: listOf(catalog.keyless_allowed_models),
    keylessDefaultModel: catalog.keyless_default_model ?? null,
    loading,
    toggle: (model: ModelRef) =>
      change(({ favorite_models: favorites }) => {
        const { vendor, model_id } = model;
        const others = favorites.filter((favorite) => !isSame(favorite, model));
        const removed = others.length < favorites.length;
        return {
          favorite_models: removed ? others : [...others, { vendor, model_id, label: labelOf(model) }],
        };
      }),
    setDefaultModel(model: ModelRef | null) {
      // New chats begin with it again.
      continueModelInNewChats(null);
      return change(() => ({ default_model: model && { vendor: model.vendor, model_id: model.model_id } }));
    },
    toggleVendor: (vendor: string) =>
      change(({ favorite_vendors: vendors }) => ({
        favorite_vendors: vendors.includes(vendor)
          ? vendors.filter((favorite) => favorite !== vendor)
          : [...vendors, vendor],
      })),
    isFavorite: (model: ModelRef) => choices.favorite_models.some((favorite) => isSame(favorite, model)),
    isDefault: (model: ModelRef) => choices.default_model !== null && isSame(choices.default_model, model),
    isVendorFavorite: (vendor: string) => choices.favorite_vendors.includes(vendor),
  };
}
