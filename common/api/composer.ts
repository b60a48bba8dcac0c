/** What the composer asks about a prompt before it is sent. */
import { z } from "zod";
import type { PseudonymSpan, Usage } from "../chat/wire.ts";
import type { RedactionMode } from "../vocabulary.ts";
import { conversationFields, MAX_PROMPT_LENGTH, PROMPT_BODY_BYTES, promptText, vendorKeys } from "./chat.ts";
import { type Contract, reply } from "./contract.ts";

const draftFields = {
  ...conversationFields,
  /** Who is going to get the question: no other vendor reads it before. */
  vendor: z.string().max(100).optional(),
  /** The model with its vendor, where one is chosen: a free one also does the work on the draft. */
  model: z.string().max(300).optional(),
};

const enhanceBody = z.object({
  ...draftFields,
  text: promptText.max(50_000),
  operation: z.enum(["improve", "beautify", "rephrase", "tune"]),
  privacy_mode: z.enum(["smart", "private", "incognito"]).optional(),
  sub_option: z.enum(["concise", "detailed", "formal", "casual"]).default("concise"),
  target_vendor: z.enum(["anthropic", "openai", "google", "openrouter"]).default("anthropic"),
  endpoints: vendorKeys.optional(),
});
export type EnhanceBody = z.output<typeof enhanceBody>;

export interface PromptEnhanceReply {
  rewrite: string;
  /** The size of the original and of the rewrite. */
  tokens_in: number;
  tokens_out: number;
  /** What the rewrite has cost. */
  cost_estimate_usd: number;
  preservation: { passed: boolean; violations: { type: string }[] };
  transform: { template: string; template_version: number; vendor_used: string };
}

export const composerApi = {
  "POST /v1/pseudonymize/preview-prompt": {
    access: "account",
    isIdempotent: true,
    maxBodyBytes: PROMPT_BODY_BYTES,
    body: z.object({ prompt: z.string().max(MAX_PROMPT_LENGTH) }),
    reply: reply<{ mode: RedactionMode; redacted_prompt: string; spans: PseudonymSpan[] }>(),
  },
  /** `degraded` means that the prompt stays as it is. */
  "POST /v1/primary/prepare": {
    access: "account",
    maxBodyBytes: PROMPT_BODY_BYTES,
    body: z.object({
      ...draftFields,
      prompt: z.string().max(MAX_PROMPT_LENGTH),
      history_chunks: z
        .array(z.object({ text: z.string() }))
        .max(20)
        .default([]),
      rephrase_mode: z.enum(["none", "light", "full"]).default("light"),
      endpoints: vendorKeys.optional(),
    }),
    reply: reply<{ degraded: boolean; reformulated_prompt?: string; usage?: Usage }>(),
  },
  "POST /v1/prompt/enhance": { access: "account", body: enhanceBody, reply: reply<PromptEnhanceReply>() },
} satisfies Contract;
