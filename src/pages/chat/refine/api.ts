import { apiClient } from "../../../lib/api/client.ts";

export interface RefineChoice {
  operation: "improve" | "beautify" | "rephrase" | "tune";
  sub_option?: "concise" | "detailed" | "formal" | "casual";
  target_vendor?: "anthropic" | "openai" | "google" | "openrouter";
}
export interface PromptEnhanceReply {
  rewrite: string;
  tokens_in?: number;
  tokens_out?: number;
  cost_estimate_usd?: number;
  preservation?: { passed: boolean; violations: { type: string }[] };
  transform?: { template: string; template_version: string; vendor_used: string };
}

export const enhancePrompt = (text: string, choice: RefineChoice) =>
  apiClient.post<PromptEnhanceReply>("/v1/prompt/enhance", {
    text,
    ...choice,
    privacy_mode: "smart",
  }) as Promise<PromptEnhanceReply>;
