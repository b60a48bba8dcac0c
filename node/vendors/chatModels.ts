/** What the model vendors offer: their chat models. */
import { type VendorId, vendorLabel } from "#common/vendors.ts";
import { listLocalModels } from "./localModels.ts";
import { VENDORS, type Vendor } from "./vendors.ts";

interface Offer {
  /** Chat models, the one that answers by default first. */
  readonly models: readonly string[];
}

const OFFERS: Record<VendorId, Offer> = {
  anthropic: {
    models: ["claude-sonnet-5-5", "claude-opus-5-5", "claude-haiku-5-5", "claude-haiku-4-5"],
  },
  openai: {
    models: ["gpt-6.1-sol", "gpt-6-astra", "gpt-6-luna", "gpt-5.4", "gpt-5.4-mini", "gpt-4o", "gpt-4o-mini"],
  },
  google: {
    models: [
      "gemini-3.8-flash",
      "gemini-4-argon",
      "gemini-3.5-flash-lite",
      "gemini-2.5-pro",
      "gemini-2.5-flash",
    ],
  },
  deepseek: {
    models: ["deepseek-chat", "deepseek-reasoner"],
  },
  openrouter: {
    models: [
      "openai/gpt-4o-mini",
      "anthropic/claude-sonnet-5.5",
      "openai/gpt-6.1-sol",
      "google/gemini-3.5-flash",
      "google/gemma-4-31b-it:free",
      "nvidia/nemotron-3-ultra-550b-a55b:free",
    ],
  },
  mistral: {
    models: ["mistral-medium-latest", "mistral-large-latest", "mistral-small-latest", "codestral-latest"],
  },
  xai: {
    models: ["grok-4.7", "grok-4-1-fast-reasoning", "grok-3-mini"],
  },
  groq: {
    models: ["llama-3.3-70b-versatile", "openai/gpt-oss-120b", "llama-3.1-8b-instant"],
  },
  perplexity: {
    models: ["sonar", "sonar-pro", "sonar-reasoning-pro"],
  },
  together: {
    models: ["meta-llama/Llama-3.3-70B-Instruct-Turbo", "meta-llama/Llama-4-Maverick-17B-128E-Instruct-FP8"],
  },
  fireworks: {
    models: ["accounts/fireworks/models/gpt-oss-120b", "accounts/fireworks/models/kimi-k3"],
  },
  cerebras: {
    models: ["gpt-oss-120b", "qwen-3.8-27b"],
  },
  cohere: {
    models: ["command-a-03-2025", "command-r-plus", "command-r7b-12-2024"],
  },
  azure: { models: [] },
  ollama: { models: [] },
};

/** Those of Ollama are the ones that it has at the moment. */
export const vendorOf = (id: VendorId): Vendor & Offer & { readonly label: string } => ({
  label: vendorLabel(id),
  ...VENDORS[id],
  ...OFFERS[id],
  ...(id === "ollama" && { models: listLocalModels().map(({ modelId }) => modelId) }),
});
