/** The model catalogue and the user's choices in it. */

import { asRecord } from "../../../common/normalise.ts";
import { createSharedSettings } from "../../models/sharedSettings.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";

const MAX_FALLBACKS = 5;

export const models: CreateCommandGroup = ({ choices, documents, now }) => ({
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
    SELECT_MODEL({ vendor, modelId }) {
      const selected = choices.known(vendor, modelId);
      choices.select(selected);
      // Shared settings that name a vendor would otherwise go on naming one that no longer answers.
      const shared = createSharedSettings(documents, now);
      if (shared.state().vendor)
        shared.execute({ change: { vendor: selected.vendor, model: selected.modelId }, surface: "desktop" });
      return { selected, synced: false };
    },
    SET_MODEL_FAVORITE({ vendor, modelId, favorite }) {
      choices.setFavorite(choices.known(vendor, modelId), favorite === true);
      return { favorites: choices.favorites().map(choices.labelled), synced: false };
    },
    SET_MODEL_FALLBACKS({ models }) {
      const wanted = (Array.isArray(models) ? models : []).slice(0, MAX_FALLBACKS).map(asRecord);
      choices.setFallbacks(wanted.map(({ vendor, modelId }) => choices.known(vendor, modelId)));
      return { fallbacks: choices.fallbacks().map(choices.labelled), synced: false };
    },
  },
});
