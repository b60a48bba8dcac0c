/** The model vendors: where each answers, how it is spoken to, and which of its models are offered. */

export type Family = "openai" | "anthropic" | "google" | "cohere" | "azure";

export interface Vendor {
  /**
   * Shown with the model's name in stages and headings. Members are told apart by that same pair,
   * so two vendors with one label could have their models taken for duplicates.
   */
  readonly label: string;
  /**
   * Vendors can share one: those of the openai family differ in origin and path.
   */
  readonly family: Family;
  /** Scheme and host of the public API; Azure has none, its users bring their own. */
  readonly origin: string;
  /** For the OpenAI-compatible vendors, whose paths differ. */
  readonly path?: string;
  /** The vendor's name in the price tables. */
  readonly prices: string;
  /** Chat models, the one that answers by default first. */
  readonly models: readonly string[];
}

/**
 * The keys are the vendor ids. A new entry widens VendorId by itself, while satisfies checks its
 * shape. The order of the entries, and of the models in each, is also the order of listModels. The
 * name for prices need not equal the key: xai is looked up as x-ai. Azure lists no models, so it
 * adds none to the catalogue.
 */
export const VENDORS = {
  anthropic: {
    label: "Anthropic",
    family: "anthropic",
    origin: "https://api.anthropic.com",
    prices: "anthropic",
    models: [
      "claude-sonnet-5-5",
      "claude-opus-5-5",
      "claude-haiku-5-5",
      "claude-sonnet-4-5",
      "claude-haiku-4-5",
      "claude-3-5-haiku-latest",
    ],
  },
  openai: {
    label: "OpenAI",
    family: "openai",
    origin: "https://api.openai.com",
    path: "/v1/chat/completions",
    prices: "openai",
    models: ["gpt-6.1-sol", "gpt-6-astra", "gpt-6-luna", "gpt-5.4", "gpt-5.4-mini", "gpt-4o", "gpt-4o-mini"],
  },
  google: {
    label: "Google",
    family: "google",
    origin: "https://generativelanguage.googleapis.com",
    prices: "google",
    models: [
      "gemini-3.8-flash",
      "gemini-4-argon",
      "gemini-3.5-flash-lite",
      "gemini-2.5-pro",
      "gemini-2.5-flash",
      "gemini-2.0-flash",
    ],
  },
  deepseek: {
    label: "DeepSeek",
    family: "openai",
    origin: "https://api.deepseek.com",
    path: "/chat/completions",
    prices: "deepseek",
    models: ["deepseek-chat", "deepseek-reasoner"],
  },
  openrouter: {
    label: "OpenRouter",
    family: "openai",
    origin: "https://openrouter.ai",
    path: "/api/v1/chat/completions",
    prices: "openrouter",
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
    label: "Mistral",
    family: "openai",
    origin: "https://api.mistral.ai",
    path: "/v1/chat/completions",
    prices: "mistral",
    models: ["mistral-medium-latest", "mistral-large-latest", "mistral-small-latest", "codestral-latest"],
  },
  xai: {
    label: "xAI",
    family: "openai",
    origin: "https://api.x.ai",
    path: "/v1/chat/completions",
    prices: "x-ai",
    models: ["grok-4.7", "grok-4-1-fast-reasoning", "grok-3-mini"],
  },
  groq: {
    label: "Groq",
    family: "openai",
    origin: "https://api.groq.com",
    path: "/openai/v1/chat/completions",
    prices: "groq",
    models: ["llama-3.3-70b-versatile", "openai/gpt-oss-120b", "llama-3.1-8b-instant"],
  },
  perplexity: {
    label: "Perplexity",
    family: "openai",
    origin: "https://api.perplexity.ai",
    path: "/chat/completions",
    prices: "perplexity",
    models: ["sonar", "sonar-pro", "sonar-reasoning-pro"],
  },
  together: {
    label: "Together AI",
    family: "openai",
    origin: "https://api.together.xyz",
    path: "/v1/chat/completions",
    prices: "together",
    models: ["meta-llama/Llama-3.3-70B-Instruct-Turbo", "meta-llama/Llama-4-Maverick-17B-128E-Instruct-FP8"],
  },
  fireworks: {
    label: "Fireworks AI",
    family: "openai",
    origin: "https://api.fireworks.ai",
    path: "/inference/v1/chat/completions",
    prices: "fireworks",
    models: ["accounts/fireworks/models/gpt-oss-120b", "accounts/fireworks/models/kimi-k3"],
  },
  cerebras: {
    label: "Cerebras",
    family: "openai",
    origin: "https://api.cerebras.ai",
    path: "/v1/chat/completions",
    prices: "cerebras",
    models: ["gpt-oss-120b", "qwen-3.8-27b"],
  },
  cohere: {
    label: "Cohere",
    family: "cohere",
    origin: "https://api.cohere.com",
    prices: "cohere",
    models: ["command-a-03-2025", "command-r-plus", "command-r7b-12-2024"],
  },
  azure: { label: "Azure OpenAI", family: "azure", origin: "", prices: "azure", models: [] },
} as const satisfies Record<string, Vendor>;

export type VendorId = keyof typeof VENDORS;
/**
 * Object.keys is typed as string[], hence the cast. The ids come in the order in which the entries
 * are written.
 */
export const VENDOR_IDS = Object.keys(VENDORS) as VendorId[];

/**
 * Own keys only: "toString", which the in operator would accept through the prototype, is refused.
 * Case counts, so "openai" passes and "OpenAI" does not.
 */
export const isVendorId = (value: unknown): value is VendorId =>
  typeof value === "string" && Object.hasOwn(VENDORS, value);

/**
 * Widened to Vendor, so that path can be read for every vendor, also where the entry has none.
 * Nothing is checked at run time: a string from outside has to pass isVendorId first, or the
 * result may be undefined.
 */
export const vendorOf = (id: VendorId): Vendor => VENDORS[id];

/**
 * Other addresses for the vendors, for tests and for servers on one's own machine: a vendor's scheme, host and
 * port are replaced by those of `CORVANE_VENDOR_URL_<VENDOR>`, its paths stay.
 */
export function originsFromEnvironment(env: NodeJS.ProcessEnv): Partial<Record<VendorId, string>> {
  // Each vendor gives one pair or none, so the result has keys only for vendors whose address is
  // set.
  return Object.fromEntries(
    VENDOR_IDS.flatMap((id) => {
      // The name comes from the key in VENDORS, with xai read from the variable ending in XAI.
      // Renaming a key therefore renames its variable.
      const origin = env[`CORVANE_VENDOR_URL_${id.toUpperCase()}`];
      // An empty value counts as unset. Trailing slashes are cut because the paths above begin
      // with one: an address that ends in two slashes loses both.
      return origin ? [[id, origin.replace(/\/+$/, "")]] : [];
    }),
  );
}
