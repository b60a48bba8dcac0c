/** What a user can do with an answer: rewrite it, rate it, and follow a hint. */
import { z } from "zod";
import type { Usage } from "../chat/wire.ts";
import { PROMPT_BODY_BYTES } from "./chat.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";

/**
 * Neither trimmed nor given a minimum, so "" passes; `model_task_key` relies on that for its
 * default.
 */
const name = z.string().max(300);

/**
 * The estimate and the rewrite share this body, so a page can send the same one to both.
 * `custom_text` is not tied to `instruction`: "custom" without a text parses, with "" in its
 * place.
 */
const rewriteBody = z.object({
  message_id: name,
  instruction: z.enum(["shorten", "longer", "more_professional", "more_casual", "eli5", "bullets", "custom"]),
  custom_text: z.string().trim().max(2_000).default(""),
});
export type RewriteBody = z.output<typeof rewriteBody>;

export interface RewriteEstimate {
  tokens_in: number;
  tokens_out_estimated: number;
  cost_usd_estimated: number;
  model: string;
}

/**
 * Plain fields rather than a schema, so that both rating bodies can spread them. Turns count from
 * 0.
 */
const answerFields = { session_id: name, turn_idx: z.int().min(0) };

/**
 * Both hint routes extend this. The answer must be sent, though it may be empty; a missing
 * question becomes "". These limits count characters field by field, while `PROMPT_BODY_BYTES`
 * bounds the body as a whole.
 */
const exchange = z.object({
  last_assistant_response: z.string().max(250_000),
  last_user_message: z.string().max(1_000_000).default(""),
  active_vendor: name.optional(),
  active_mode: name.default("single"),
});
export type Exchange = z.output<typeof exchange>;

/**
 * Running a hint takes its `id` as `hint_id`, together with the exchange again, and answers the
 * prompt to follow up with.
 */
export interface Hint {
  id: string;
  category: "reroll" | "shortcut" | "refine" | "mode" | "clarify" | "trust" | "continue";
  chip_text: string;
}

/**
 * The estimate is marked as repeatable and the rewrite is not, so a second rewrite call counts as
 * a new one.
 */
export const replyActionsApi = {
  "POST /v1/chat/reformat/estimate": {
    access: "account",
    isIdempotent: true,
    body: rewriteBody,
    reply: reply<RewriteEstimate>(),
  },
  "POST /v1/chat/reformat": {
    access: "account",
    body: rewriteBody,
    /** The next rewrite goes on from this one if it names its `message_id`. */
    reply: reply<{ rewritten: string; message_id?: string; usage?: Usage }>(),
  },
  "POST /v1/telemetry/feedback": {
    access: "account",
    isIdempotent: true,
    body: z.object({
      ...answerFields,
      signal: z.enum(["thumbs_up", "thumbs_down", "copied"]),
      model: name.nullish(),
      task_class: name.nullish(),
    }),
    reply: emptyReply,
  },
  "POST /v1/metering/rate": {
    access: "account",
    isIdempotent: true,
    body: z.object({ ...answerFields, rating: z.int().min(1).max(5), model_task_key: name.default("") }),
    reply: emptyReply,
  },
  "POST /v1/hints/match": {
    access: "account",
    maxBodyBytes: PROMPT_BODY_BYTES,
    body: exchange.extend({
      response_length_chars: z.int().optional(),
      conversation_turn_count: z.int().min(0).default(1),
    }),
    reply: reply<{ hints: Hint[] }>(),
  },
  "POST /v1/hints/run": {
    access: "account",
    maxBodyBytes: PROMPT_BODY_BYTES,
    body: exchange.extend({ hint_id: name }),
    reply: reply<{ ok: true; followup_prompt: string }>(),
  },
} satisfies Contract;
