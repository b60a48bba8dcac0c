/** The account's models, vendors and privacy modes, as its desktops read and change them. */
import { type AccountChoices, choicesApi, SHARED_PREFERENCES } from "#common/api/settings/choices.ts";
import { startOfDay } from "#common/periods.ts";
import { isSameModel, MAX_FAVORITE_MODELS } from "#common/preferences.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { chooseLayers, withPromptDefaults } from "../../../services/assistant/contextLayers.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { createPreferences } from "../../../services/preferences.ts";

export default defineRoutes(choicesApi, ({ now, use }) => {
  const [preferences, budgets] = [use(createPreferences), use(createBudgets)];

  // Both routes answer with this, so a desktop gets the same shape after a change as after a read.
  function readChoices(accountId: string): AccountChoices {
    const stored = preferences.get(accountId);
    const spent = budgets.listSpentVendors(accountId, stored.vendor_daily_usd);
    // Works out the context layers for a prompt that asks for nothing itself, from the account's
    // defaults alone. If "history" is not among them, the answer carries keeps_history_out.
    const layers = chooseLayers(withPromptDefaults({}, stored.prompt_defaults));
    // Lets through only the stored preferences that SHARED_PREFERENCES names, so a preference that
    // is added later stays out of the answer until it is listed there or below.
    const shared = Object.entries(stored).filter(([name]) => Object.hasOwn(SHARED_PREFERENCES, name));
    // Fields that do not apply are left out instead of being sent empty: without a spent vendor
    // there is no spent_vendors, and keeps_history_out is true or absent, never false.
    return {
      ...(Object.fromEntries(shared) as Pick<AccountChoices, keyof typeof SHARED_PREFERENCES>),
      favorite_models: stored.favorite_models.map(({ vendor, model_id }) => ({ vendor, model_id })),
      fallback_models: stored.fallback_models ?? [],
      blocked_vendors: stored.blocked_vendors ?? [],
      favorite_vendors: stored.favorite_vendors,
      ...(stored.ai_preference && { ai_preference: stored.ai_preference }),
      ...(spent.length > 0 && { spent_vendors: { since: startOfDay(now()), vendors: spent } }),
      ...(!layers.includes("history") && { keeps_history_out: true as const }),
    };
  }

  return {
    "GET /v1/account/choices": ({ account }) => readChoices(account.id),

    "PATCH /v1/account/choices": ({ account, body: { favorite, ...fields } }) => {
      // The body names one model to add or remove, not the whole list, so the list is built here
      // from the stored one.
      if (favorite) {
        const { is_favorite, ...model } = favorite;
        // The model is taken out first, whichever way the change goes. Adding one that is already
        // in a full list therefore passes the limit and moves it to the end, while a new one finds
        // the list full and is refused.
        const others = preferences.get(account.id).favorite_models.filter((one) => !isSameModel(one, model));
        if (is_favorite && others.length >= MAX_FAVORITE_MODELS)
          throw refuse(400, "too_many_favorites", "Remove a favorite model before you add another.");
        preferences.change(account.id, { favorite_models: is_favorite ? [...others, model] : others });
      }
      // Runs after the check for favorites, so a refused favorite leaves the other fields of the
      // same request unsaved too.
      preferences.change(account.id, fields);
      return readChoices(account.id);
    },
  };
});
