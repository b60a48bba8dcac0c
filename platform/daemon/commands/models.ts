/** The model catalogue and the user's choices in it. */

import { asRecord } from "../../../common/normalise.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";

/**
 * Lists the models and changes which are selected, favourite or fallback, all of it held by
 * `choices`. Each change passes its vendor and model id through `choices.known` before anything is
 * stored. A selection is also announced to the shared settings, but it is stored here even if that
 * fails.
 */
const MAX_FALLBACKS = 5;

export const models: CreateCommandGroup = ({ choices, sharedSettings }) => ({
  commands: {
    LIST_MODELS() {
      const selected = choices.selected();
      return {
        models: choices.models(),
        favorites: choices.favorites().map(choices.labelled),
        fallbacks: choices.fallbacks().map(choices.labelled),
        ...(selected && { selected }),
        source: "cache",
        stale: false,
      };
    },
    async SELECT_MODEL({ vendor, modelId }) {
      const selected = choices.known(vendor, modelId);
      // A model can be selected offline and with "Local only" too; it then holds on this computer alone.
      await sharedSettings.announceSelection(selected).catch(() => {});
      choices.select(selected);
      return { selected, synced: false };
    },
    SET_MODEL_FAVORITE({ vendor, modelId, favorite }) {
      // Only a literal `true` adds a favourite; a missing value counts as false.
      choices.setFavorite(choices.known(vendor, modelId), favorite === true);
      return { favorites: choices.favorites().map(choices.labelled), synced: false };
    },
    SET_MODEL_FALLBACKS({ models }) {
      // Anything but a list counts as an empty one, and entries after the fifth are dropped
      // without an error.
      const wanted = (Array.isArray(models) ? models : []).slice(0, MAX_FALLBACKS).map(asRecord);
      choices.setFallbacks(wanted.map(({ vendor, modelId }) => choices.known(vendor, modelId)));
      return { fallbacks: choices.fallbacks().map(choices.labelled), synced: false };
    },
  },
});
