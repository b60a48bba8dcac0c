/** The model vendors whose keys can be set up together. */
import { config } from "../../lib/config.ts";

export const BULK_VENDORS = [
  { id: "openai", label: "OpenAI", placeholder: "sk-… or sk-proj-…" },
  { id: "anthropic", label: "Anthropic", placeholder: "sk-ant-…" },
  { id: "google", label: "Google AI", placeholder: "AIza…" },
  { id: "openrouter", label: "OpenRouter", placeholder: "sk-or-…" },
  { id: "mistral", label: "Mistral", placeholder: "mistral-…" },
] as const;

export type BulkVendor = (typeof BULK_VENDORS)[number];
export type BulkVendorId = BulkVendor["id"];

export const keyPageOf = (vendor: BulkVendorId): string => config.vendorKeyPages[vendor];
