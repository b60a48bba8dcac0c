/**
 * The part of an account's preferences that its desktops keep a copy of: small enough to be polled. The daemon reads the copy
 * with `inForce` (`daemon/services/accountChoices.ts`), and takes the window's changes to the account with `choicesSync`.
 */
import { z } from "zod";
import { type AccountPreferences, LONGEST_FALLBACK_CHAIN, type ModelRef } from "../../preferences.ts";
import { type Contract, reply } from "../contract.ts";
import { modelRef, preferenceChange } from "./preferences.ts";

/** What desktops read and change just as the account's pages do. */
export const SHARED_PREFERENCES = {
  default_model: true,
  default_privacy_mode: true,
  pseudonymizer_mode: true,
} as const satisfies { [Name in keyof AccountPreferences]?: true };

/** A privacy mode that was never saved is absent. */
export interface AccountChoices extends Pick<AccountPreferences, keyof typeof SHARED_PREFERENCES> {
  favorite_models: ModelRef[];
  fallback_models: ModelRef[];
  /** No desktop asks these either. */
  blocked_vendors: string[];
  /** Whom questions go to while no model is chosen, the first one first. */
  favorite_vendors?: string[];
  /** Read it with `parseAIPreference`. */
  ai_preference?: string;
  /** Those that have reached their limit for the day that began at `since`; absent while there is none. */
  spent_vendors?: { since: number; vendors: string[] };
  /** No question takes earlier chats along. */
  keeps_history_out?: true;
}

const choicesChange = preferenceChange.pick(SHARED_PREFERENCES).extend({
  fallback_models: z.array(z.object(modelRef)).max(LONGEST_FALLBACK_CHAIN).optional(),
  /** One model at a time, so that a copy that is behind drops no other favourite. */
  favorite: z.object({ ...modelRef, label: z.string().max(200), is_favorite: z.boolean() }).optional(),
});
export type ChoicesChange = z.input<typeof choicesChange>;

export const choicesApi = {
  "GET /v1/account/choices": { access: "account", reply: reply<AccountChoices>() },
  "PATCH /v1/account/choices": {
    access: "account",
    body: choicesChange,
    reply: reply<AccountChoices>(),
  },
} satisfies Contract;
