/** The model catalogue and the user's choices in it: the account's while signed in, this computer's otherwise. */

import { asRecord } from "#common/normalise.ts";
import { LONGEST_FALLBACK_CHAIN } from "#common/preferences.ts";
import type { ModelRef } from "#node/vendors/catalogue.ts";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

const toAccountModel = ({ vendor, modelId }: ModelRef) => ({ vendor, model_id: modelId });

export const models = (({ choices, choicesSync, connections, sharedSettings, privacy, recall, log }) => ({
  commands: defineCommands({
    async LIST_MODELS() {
      // The chat asks for them when it opens: its first question then finds the history's index loaded.
      recall.prepare().catch((failure) => log(`Recall is not ready: ${failure}`));
      const asksAccount = (await choicesSync.followsAccount()) && !privacy.isLocalOnly();
      if (asksAccount) await choicesSync.refresh();
      const isSynced = asksAccount && choicesSync.isInStep();
      const usable = await connections.usable({ waitsForLists: true });
      const [only] = usable;
      // Without any connected vendor, it is the first model on this computer that answers.
      const local = usable.length === 1 && only?.vendor === "ollama" ? only : undefined;
      const selected =
        choices.selected() ?? (local && { vendor: local.vendor, modelId: firstModelOf(local) });
      const open = choices.withoutBlocked(usable);
      const [automatic] = open.length > 0 ? choices.candidates(open, { automatic: true }).candidates : [];
      const connected = [...usable, ...connections.list()];
      // The account's service may have keys that this computer does not know of, and answers where there is none here.
      const mayAnswer = ({ vendor }: ModelRef) =>
        (asksAccount && connected.every((connection) => connection.vendor === "ollama")) ||
        connected.some((connection) => connection.vendor === vendor);
      return {
        models: choices.models().map((model) => ({
          ...model,
          ...(!mayAnswer(model) && { needsKey: true }),
          ...(choices.isForbidden(model) && { blocked: true }),
        })),
        ...(automatic && {
          automatic: { vendor: automatic.connection.vendor, modelId: automatic.modelId },
        }),
        favorites: choices.favorites().map(choices.labelled),
        fallbacks: choices.fallbacks().map(choices.labelled),
        ...(selected && { selected }),
        source: isSynced ? "cloud" : "cache",
        stale: asksAccount && !isSynced,
      };
    },

    /** Also offline and with "Local only", where a model on this computer may have to be chosen. */
    async SELECT_MODEL({ vendor, modelId }) {
      const selected = choices.known(vendor, modelId);
      if (await choicesSync.followsAccount()) {
        await choicesSync.change({ default_model: toAccountModel(selected) });
        return { selected, synced: choicesSync.isInStep() };
      }
      sharedSettings.selectOwnModel(selected);
      return { selected, synced: false };
    },

    async SELECT_AUTOMATIC_MODEL() {
      if (await choicesSync.followsAccount()) {
        await choicesSync.change({ default_model: null });
        return { synced: choicesSync.isInStep() };
      }
      sharedSettings.selectOwnModel(null);
      return { synced: false };
    },

    async SET_MODEL_FAVORITE({ vendor, modelId, favorite }) {
      const model = choices.labelled(choices.known(vendor, modelId));
      const [synced, is_favorite] = [await choicesSync.followsAccount(), favorite === true];
      if (synced)
        await choicesSync.send({ favorite: { ...toAccountModel(model), label: model.label, is_favorite } });
      else choices.setOwnFavorite(choices.known(vendor, modelId), is_favorite);
      return { favorites: choices.favorites().map(choices.labelled), synced };
    },

    async SET_MODEL_FALLBACKS({ models }) {
      const chain = (Array.isArray(models) ? models : [])
        .slice(0, LONGEST_FALLBACK_CHAIN)
        .map(asRecord)
        .map(({ vendor, modelId }) => choices.known(vendor, modelId));
      const synced = await choicesSync.followsAccount();
      if (synced) await choicesSync.send({ fallback_models: chain.map(toAccountModel) });
      else choices.setOwnFallbacks(chain);
      return { fallbacks: choices.fallbacks().map(choices.labelled), synced };
    },
  }),
})) satisfies CreateCommandGroup;
