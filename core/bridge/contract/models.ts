/** The model catalogue with favourites, fallbacks and the account's default. */
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";

/**
 * A model is named by vendor and `modelId` together; neither is enough alone.
 */
const modelReference = object({ vendor: text(1), modelId: text(1) });
/**
 * Carries its own label, so a favourite or fallback can be shown without finding it in the
 * catalogue.
 */
const labelledModel = object({ vendor: text(1), modelId: text(1), label: text(1) });
/**
 * The optional flags may be missing, which a reader must tell from a stated false. Prices count
 * per million tokens: with `inputPerMillion` at 3, 2,000 input tokens cost 2,000 / 1,000,000 × 3 =
 * 0.006.
 */
const catalogueModel = object({
  vendor: text(1),
  modelId: text(1),
  displayName: text(1),
  tier: literal("fast", "mid", "top"),
  free: boolean(),
  local: optional(boolean()),
  further: optional(boolean()),
  /** Its vendor is not connected. */
  needsKey: optional(boolean()),
  /** The account blocks its vendor. Private mode may ask it all the same. */
  blocked: optional(boolean()),
  deprecated: boolean(),
  contextWindow: optional(number()),
  capabilities: array(text()),
  pricing: optional(
    /** An estimate where nobody has told the model's price. */
    object({ inputPerMillion: number(), outputPerMillion: number(), isEstimate: optional(boolean()) }),
  ),
});

/**
 * When `selected` is missing from `list`, `automatic` tells who answers. `setFavorite` takes the
 * wanted state and does not toggle, so repeating a call asks for the same thing. `setFallbacks`
 * replaces the whole chain: to drop one of three models, send the other two in order. It takes at
 * most five, and an empty list fits.
 */
export const models = {
  summary: "The model catalogue with favourites, fallbacks and the account's default.",
  methods: {
    list: {
      summary: "The catalogue with the account's choices in it.",
      params: null,
      result: object({
        models: array(catalogueModel),
        favorites: array(labelledModel),
        fallbacks: array(labelledModel),
        selected: optional(modelReference),
        /** Who answers while no model is selected. */
        automatic: optional(modelReference),
        source: literal("cloud", "cache"),
        stale: boolean(),
        cachedAt: optional(text()),
      }),
    },
    select: {
      summary: "Makes one model the account's default.",
      params: object({ vendor: text(1, 64), modelId: text(1, 128) }),
      result: object({ selected: modelReference, synced: boolean() }),
    },
    selectAutomatic: {
      summary: "Leaves the choice to Corvane again.",
      params: null,
      result: object({ synced: boolean() }),
    },
    setFavorite: {
      summary: "Adds a model to the favourites or removes it.",
      params: object({ vendor: text(1, 64), modelId: text(1, 128), favorite: boolean() }),
      result: object({ favorites: array(labelledModel), synced: boolean() }),
    },
    setFallbacks: {
      summary: "Replaces the ordered chain of models to fall back on.",
      params: object({
        models: array(object({ vendor: text(1, 64), modelId: text(1, 128) }), { maxLength: 5 }),
      }),
      result: object({ fallbacks: array(labelledModel), synced: boolean() }),
    },
  },
};
