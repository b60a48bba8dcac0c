/** The account's models and privacy modes, as its desktops read and change them. */
import { type AccountChoices, choicesApi, SHARED_PREFERENCES } from "#common/api/settings/choices.ts";
import { isSameModel, MAX_FAVORITE_MODELS } from "#common/preferences.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createPreferences } from "../../../services/preferences.ts";

export default defineRoutes(choicesApi, ({ use }) => {
  const preferences = use(createPreferences);

  function readChoices(accountId: string): AccountChoices {
    const stored = preferences.get(accountId);
    const shared = Object.entries(stored).filter(([name]) => Object.hasOwn(SHARED_PREFERENCES, name));
    return {
      ...(Object.fromEntries(shared) as Pick<AccountChoices, keyof typeof SHARED_PREFERENCES>),
      favorite_models: stored.favorite_models.map(({ vendor, model_id }) => ({ vendor, model_id })),
      fallback_models: stored.fallback_models ?? [],
    };
  }

  return {
    "GET /v1/account/choices": ({ account }) => readChoices(account.id),

    "PATCH /v1/account/choices": ({ account, body: { favorite, ...fields } }) => {
      if (favorite) {
        const { is_favorite, ...model } = favorite;
        const others = preferences.get(account.id).favorite_models.filter((one) => !isSameModel(one, model));
        if (is_favorite && others.length >= MAX_FAVORITE_MODELS)
          throw refuse(400, "too_many_favorites", "Remove a favorite model before you add another.");
        preferences.change(account.id, { favorite_models: is_favorite ? [...others, model] : others });
      }
      preferences.change(account.id, fields);
      return readChoices(account.id);
    },
  };
});
