/** The model vendors for which a user can store a key. */
import { config } from "../../lib/config.ts";

/** Those whose keys can be set up together. */
export const BULK_VENDORS = [
  { id: "openai", label: "OpenAI", placeholder: "sk-… or sk-proj-…" },
  { id: "anthropic", label: "Anthropic", placeholder: "sk-ant-…" },
  { id: "google", label: "Google AI", placeholder: "AIza…" },
  { id: "openrouter", label: "OpenRouter", placeholder: "sk-or-…" },
  { id: "mistral", label: "Mistral", placeholder: "mistral-…" },
] as const;

export const KEY_VENDORS = [
  ...BULK_VENDORS,
  { id: "deepseek", label: "DeepSeek", placeholder: "sk-…" },
  { id: "xai", label: "xAI", placeholder: "xai-…" },
  { id: "groq", label: "Groq", placeholder: "gsk_…" },
  { id: "perplexity", label: "Perplexity", placeholder: "pplx-…" },
] as const;

export type BulkVendorId = (typeof BULK_VENDORS)[number]["id"];
export type KeyVendor = (typeof KEY_VENDORS)[number];

export const keyPageOf = (vendor: KeyVendor["id"]): string => config.vendorKeyPages[vendor];
