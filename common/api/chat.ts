/** An AI turn, its trace, and what it is expected to cost. */
import { z } from "zod";
import { ATTACHMENT_LIMITS } from "../chat/attachmentLimits.ts";
import type { ReviewEstimate } from "../chat/research.ts";
import type { ConfirmationRequired, InjectionEstimate, OrchestrateResult, Usage } from "../chat/wire.ts";
import { CHAT_MODES, VERIFY_LEVELS } from "../vocabulary.ts";
import { type Contract, rawReply, reply } from "./contract.ts";

export const MAX_PROMPT_LENGTH = 1_000_000;
/** Holds such a prompt in any language, with the escapes that JSON adds. */
export const PROMPT_BODY_BYTES = 8 * 1_024 * 1_024;
/** Of a question with its files. */
export const FILES_BODY_BYTES = 40_000_000;

export const promptText = z
  .string()
  .max(MAX_PROMPT_LENGTH)
  .refine((text) => text.trim() !== "", "Write a message first.");

const name = z.string().max(300);
const names = z.array(name).max(200);

/** The user's vendor keys in clear, by vendor: never log or store them. The other fields are Azure's. */
export const vendorKeys = z.record(
  z.string(),
  z.object({
    api_key: z.string().trim().max(4_096).optional(),
    endpoint: z.string().max(500).optional(),
    deployment: name.optional(),
    api_version: name.optional(),
  }),
);

const earlierMessage = z.object({ role: z.enum(["user", "assistant"]), content: z.string() });
/** What was said before, the oldest first. */
export const earlierMessages = z.array(earlierMessage).max(10_000).default([]);

export const promptOptions = z
  .object({
    model_pin: name.nullable(),
    default_pin: z.boolean(),
    standing_pin: z.boolean(),
    primary_model: name,
    temperature: z.number().min(0).max(2),
    top_p: z.number().min(0).max(1),
    max_tokens: z.number().min(1).max(1_000_000).transform(Math.round),
    reasoning: name,
    web_search: z.boolean(),
    system_prompt: z.string().max(50_000),
    inject_context: z.boolean(),
    apply_policy: z.boolean(),
    apply_memory: z.boolean(),
    show_preview: z.boolean(),
    preview_if_risky: z.boolean(),
    ephemeral: z.boolean(),
    unsaved: z.boolean(),
    project_id: name,
    context_strategy: name,
    pinned_source_ids: names,
    excluded_source_ids: names,
    /** The memories that earlier answers of this conversation were given. */
    used_memory_ids: names,
    tone: name,
    length_target: name,
  })
  .partial();

/** Every request that carries text of a conversation names it: the service then knows who may get that text. */
export const conversationFields = {
  session_id: name.optional(),
  /** A model on this computer has answered it last, as the client knows of chats that the service has no record of. */
  answered_here: z.boolean().optional(),
  /** In which it goes on. A team's is asked in on that team's key. */
  project_id: name.optional(),
};

/** What decides which saved context a prompt gets; a turn and its estimate share it. */
const contextFields = {
  ...conversationFields,
  prompt_options: promptOptions.default({}),
  quick_toggles: z.record(z.string(), z.enum(["on", "off"])).default({}),
  behavior_id: name.nullish(),
};

/** By this, "GET /v1/orchestrate/turns/:id/usage" tells what the models have used, should the reply be lost. */
export const turnId = z.uuid().optional();

/** The contact details that the device has replaced in a Smart chat, by their placeholders. No model is told them. */
export const standIns = z.record(name, z.string().max(1_000)).optional();

/** The files of a question, and those of earlier ones that it needs. */
export const attachments = z
  .array(
    z.object({
      name,
      type: name.default(""),
      content_base64: z.string().optional(),
      earlier: z.boolean().optional(),
    }),
  )
  .max(ATTACHMENT_LIMITS.maxFiles)
  .default([]);

export const turnBody = z
  .object({
    ...contextFields,
    prompt: z.string().max(MAX_PROMPT_LENGTH),
    /** Without a mode the request is a bare question: it gets no saved context and is always redacted. */
    mode: z.enum([...CHAT_MODES, "strategy"]).optional(),
    strategy_id: name.optional(),
    /** The question is an AI block's on this board. */
    whiteboard_id: name.optional(),
    purpose: z.literal("command_resolution").optional(),
    stream: z.boolean().optional(),
    confirm_token: name.optional(),
    verify_level: z.enum(VERIFY_LEVELS).optional(),
    /** With `verify_level` "full": this answer is checked, and no new one is written. */
    answer: promptText.optional(),
    /** Where a line drops before the answer begins, browsers send the same request again. By this, it is known. */
    turn_id: turnId,
    /** How many messages stand before this turn; ratings name it so. The length of `context` when left out. */
    turn_idx: z.int().min(0).optional(),
    context: z
      .array(
        earlierMessage.extend({
          /** Of an imported chat that goes on here: when it was said. The service has noted the times of its own turns. */
          at: z.string().max(100).optional().catch(undefined),
        }),
      )
      .max(10_000)
      .default([]),
    /** Where the user is: the model is told the day there. */
    time_zone: z.string().max(100).optional(),
    flags: z.object({ cheap: z.boolean(), careful: z.boolean() }).partial().default({}),
    endpoints: vendorKeys.optional(),
    attachments,
    /** How many came with the questions before this one. The model is told of those that don't go along. */
    earlier_pictures: z.int().min(0).optional(),
    /** A private turn's saved instructions, with the names in them replaced on the device. */
    redacted_instructions: z.record(name, z.string().max(MAX_PROMPT_LENGTH)).optional(),
    /** Of the words that the device has replaced in the prompt, those that a blocking rule of the account names. */
    hidden_words: z.array(z.string().max(1_000)).max(100).optional(),
    stand_ins: standIns,
    compact: z.boolean().optional(),
    attachment_memory: z.boolean().optional(),
    retain_attachments: z.boolean().optional(),
    prefs_override: z
      .object({
        preferred_vendor: name,
        preferred_model: name,
        __forced_model: name,
        privacy_sensitive: z.boolean(),
        blocked_vendors: names,
      })
      .partial()
      .default({}),
  })
  .refine(
    ({ prompt, attachments }) => prompt.trim() !== "" || attachments.length > 0,
    "Write a message first.",
  );
export type TurnBody = z.output<typeof turnBody>;

const estimateBody = z.object({
  ...contextFields,
  input: z.string().max(MAX_PROMPT_LENGTH).default(""),
  include_injection: z.boolean().optional(),
  strategy_id: name.optional(),
  /** The desktop's draft, with its model and its mode. */
  prompt: z.string().max(MAX_PROMPT_LENGTH).optional(),
  model: z.union([name, z.object({ vendor: name, modelId: name })]).nullish(),
  strategy: name.optional(),
  mode: name.optional(),
});
export type EstimateBody = z.output<typeof estimateBody>;

export interface DraftEstimate {
  input_tokens: number;
  max_output_tokens: number;
  /** Null for a model without a known price. */
  cost_low_usd: number | null;
  cost_high_usd: number | null;
  limit_check: { ok: boolean; exceeded?: string };
}

export const chatApi = {
  /** With `stream` the answer is a stream of events, unless it needs a confirmation or has been given one. */
  "POST /v1/orchestrate": {
    access: "account",
    admitsKeys: true,
    body: turnBody,
    maxBodyBytes: FILES_BODY_BYTES,
    reply: reply<OrchestrateResult | ConfirmationRequired>(),
  },
  /** The stages of the conversation's next turn, then "close". */
  "GET /v1/orchestrate/trace/:sessionId": { access: "account", reply: rawReply },
  /**
   * What a turn has used, for a page that stopped it or lost its reply. A stream's event "turn" has its id; a check of an answer
   * brings its own.
   */
  "GET /v1/orchestrate/turns/:id/usage": { access: "account", reply: reply<{ usage: Usage }>() },
  /** The saved instructions that a chat turn with this prompt and these options would get, by id. */
  "POST /v1/orchestrate/instructions": {
    access: "account",
    maxBodyBytes: PROMPT_BODY_BYTES,
    body: z.object({
      ...contextFields,
      prompt: z.string().max(MAX_PROMPT_LENGTH),
      /** Of what was said before, the command alone that has started a playbook. */
      context: earlierMessages,
    }),
    reply: reply<{ instructions: Record<string, string> }>(),
  },
  /** By what is sent: `include_injection`, `strategy_id`, or else a draft. */
  "POST /v1/orchestrate/estimate": {
    access: "account",
    isIdempotent: true,
    maxBodyBytes: PROMPT_BODY_BYTES,
    body: estimateBody,
    reply: reply<{ injected: InjectionEstimate } | ReviewEstimate | DraftEstimate>(),
  },
} satisfies Contract;
