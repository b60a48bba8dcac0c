/** Settings that follow an account from browser to browser. A change names only the fields that it changes. */
import { z } from "zod";
import {
  EMPHASIS_LEVELS,
  LONGEST_FREE_TEXT,
  RELIGION_LEVELS,
  type StoredGuidelines,
} from "../../guidelines.ts";
import {
  type AccountPreferences,
  type FavoriteModel,
  isTimeZone,
  MAX_FAVORITE_MODELS,
  PROMPT_DEFAULT_KEYS,
  RESPONSE_STYLES,
} from "../../preferences.ts";
import { REDACTION_MODES } from "../../vocabulary.ts";
import { type Contract, emptyReply, reply } from "../contract.ts";
import type { StepSource } from "../rules.ts";
import { jsonObject, saveBase } from "../schemas.ts";

/**
 * Checks and types the settings an account reads and saves: general preferences, app behaviour,
 * sync and guidelines. Field schemas are made partial, so a request may name a single field, and
 * the saving requests then add `base` from the shared schemas. Types for app and sync settings are
 * inferred from their schemas, which keeps the replies in step with what a change accepts.
 */
const name = z.string().min(1).max(200);
/**
 * A bare shape and not a schema, so each use wraps it as it needs: a favourite adds a catchall
 * that keeps its further fields, while default_model drops them.
 */
export const modelRef = { vendor: name, model_id: name };

/**
 * Exported because quiet hours check their zone with it too.
 */
export const timeZone = z.string().max(100).refine(isTimeZone, "That is not a valid IANA timezone.");

/** What is missing below would be dropped without a word. The fallback chain is saved with the models. */
type SavedHere = Exclude<keyof AccountPreferences, "fallback_models">;

/**
 * The `satisfies` clause makes a preference without a schema here a compile error. `partial()`
 * lets each field be absent, which differs from sending null: only default_model takes null. The
 * picture's limit counts characters of the data URL, so 500,000 of them hold at most about 375,000
 * bytes of image. display_name is trimmed before it is measured, and blanks alone end up as an
 * accepted empty string.
 */
export const preferenceChange = z
  .object({
    profile_timezone: timeZone,
    display_name: z.string().trim().max(200),
    avatar_data_url: z
      .string()
      .max(500_000, "That picture is too large.")
      .regex(/^data:image\/(?:png|jpeg|webp|gif);base64,[\w+/=]+$/, "That file is not a picture."),
    default_privacy_mode: z.enum(["smart", "private"]),
    pseudonymizer_mode: z.enum(REDACTION_MODES),
    favorite_vendors: z.array(name).max(100),
    favorite_models: z.array(z.object(modelRef).catchall(z.unknown())).max(MAX_FAVORITE_MODELS),
    blocked_vendors: z.array(name).max(100),
    vendor_daily_usd: z.record(name, z.number().min(0).max(1_000_000)),
    default_model: z.object(modelRef).nullable(),
    ai_preference: z.string().max(200),
    response_style: z.enum(RESPONSE_STYLES),
    always_preview: z.boolean(),
    show_actual_cost: z.boolean(),
    clean_prompts: z.boolean(),
    prompt_defaults: z.partialRecord(z.enum(PROMPT_DEFAULT_KEYS), z.boolean()),
    system_prompt: z.string().max(20_000, "Custom instructions can have at most 20,000 characters."),
    appearance: jsonObject,
    mode_config: z.record(name, z.object({ count: z.int().optional(), vendors: z.array(name).optional() })),
  } satisfies Record<SavedHere, z.ZodType>)
  .partial();

/** How the app itself behaves. Other pages keep fields of their own in the same record. */
const appPrefs = z.looseObject({
  user_mode: z.enum(["simple", "standard", "advanced"], "That mode is not known.").optional(),
  plan_approval_policy: z.enum(["never", "risky", "always"]).optional(),
  /** Whether memory learns from chats. On when it was never set. */
  remember_from_chats: z.boolean().optional(),
});
/**
 * Inferred from a loose schema, so it also admits keys beyond the three named ones; parsing hands
 * those on instead of stripping them.
 */
export type AppPrefs = z.infer<typeof appPrefs>;

/**
 * Both fields are required, as the reply to a read has them; the PATCH below loosens them. The
 * interval is one of a fixed set: 60,000 passes, 45,000 does not.
 */
const syncSettings = z.object({
  /** In milliseconds; 0 is manual only. */
  interval: z.literal([0, 10_000, 30_000, 60_000, 300_000]),
  localStoragePath: z.string().max(4_096).nullable(),
});
export type SyncSettings = z.infer<typeof syncSettings>;

const emphasis = z.enum(EMPHASIS_LEVELS);
const freeText = z.string().max(LONGEST_FREE_TEXT);
/**
 * Each nested object has its own `partial()`, because the outer one does not reach inside. A body
 * with only toggles.stem is therefore valid.
 */
const guidelines = z
  .object({
    toggles: z
      .object({
        stem: emphasis,
        humanities: emphasis,
        growth_mindset: emphasis,
        critical_thinking: emphasis,
        environmentalism: emphasis,
        religion: z.enum(RELIGION_LEVELS),
      })
      .partial(),
    free_text: z
      .object({ principles: freeText, vision: freeText, hobbies: freeText, topics: freeText })
      .partial(),
    blend_weight: z.number().min(0).max(2),
  })
  .partial();

/**
 * 1,048,576 bytes, which leaves room for the largest picture (500,000 ASCII characters) and the
 * longest system prompt in the same request.
 */
const maxBodyBytes = 1_024 * 1_024;

/**
 * `base` joins after `partial()`, so saveBase itself decides whether it may be missing. For
 * guidelines it sits inside the inner `body`, beside the changed fields, and not at the top level.
 */
export const preferencesApi = {
  "GET /v1/account/preferences": { access: "account", reply: reply<AccountPreferences>() },
  "POST /v1/account/preferences": {
    access: "account",
    isIdempotent: true,
    body: preferenceChange.extend({ base: saveBase }),
    maxBodyBytes,
    reply: emptyReply,
  },
  "GET /v1/models/favorites/validate": { access: "account", reply: reply<{ stale: FavoriteModel[] }>() },

  "GET /v1/prefs": { access: "account", reply: reply<{ prefs: AppPrefs }>() },
  "PATCH /v1/prefs": {
    access: "account",
    body: appPrefs.extend({ base: saveBase }),
    maxBodyBytes,
    reply: reply<{ prefs: AppPrefs }>(),
  },

  "GET /v1/sync/settings": { access: "account", reply: reply<SyncSettings>() },
  "PATCH /v1/sync/settings": {
    access: "account",
    body: syncSettings.partial().extend({ base: saveBase }),
    reply: emptyReply,
  },

  "GET /v1/rooms/users/me/guidelines": {
    access: "account",
    reply: reply<{ body: StoredGuidelines; guidelines: StepSource[] }>(),
  },
  "POST /v1/rooms/users/me/guidelines": {
    access: "account",
    isIdempotent: true,
    body: z.object({ body: guidelines.extend({ base: saveBase }) }),
    reply: emptyReply,
  },
} satisfies Contract;
