/** The model vendors for which a user can store a key. */
import { type KeyVendorId, keyVendorOf } from "#common/vendors.ts";

/** Those whose keys can be set up together. */
const BULK_IDS = ["openai", "anthropic", "google", "openrouter", "mistral"] as const;
const OTHER_IDS = [
  "deepseek",
  "xai",
  "groq",
  "perplexity",
  "together",
  "fireworks",
  "cerebras",
  "cohere",
] as const;

const describe = <Id extends KeyVendorId>(id: Id) => ({ id, ...keyVendorOf(id) });

export const BULK_VENDORS = BULK_IDS.map(describe);
export const KEY_VENDORS = [...BULK_VENDORS, ...OTHER_IDS.map(describe)];

export type BulkVendorId = (typeof BULK_IDS)[number];
export type KeyVendor = (typeof KEY_VENDORS)[number];
