/**
 * For tests: which models each vendor has today, and its own list of them. It knows nothing of what the application
 * offers, so that a name which the application keeps for too long is refused here as it is by the vendor.
 */
import type { VendorId } from "#common/vendors.ts";

/** Azure's users name their deployments themselves, and Ollama has what was installed. */
export type ListingVendorId = Exclude<VendorId, "azure" | "ollama">;
export type LiveModels = Record<ListingVendorId, string[]>;

/** The chat models that answer. An older one of Anthropic's is listed with its date, and answers without it too. */
export const createLiveModels = (): LiveModels => ({
  anthropic: [
    ...["claude-opus-5-6", "claude-sonnet-5-6", "claude-opus-5-5", "claude-sonnet-5-5", "claude-haiku-5-5"],
    "claude-haiku-4-5-20251001",
  ],
  openai: [
    ...["gpt-6.3-astra", "gpt-6.2-sol", "gpt-6.1-sol", "gpt-6-astra", "gpt-6-luna"],
    ...["gpt-5.4", "gpt-5.4-mini", "gpt-5.4-mini-2026-03-17"],
  ],
  google: [
    "gemini-4-argon",
    "gemini-3.8-flash",
    "gemini-3.6-flash",
    "gemini-3.5-flash",
    "gemini-3.5-flash-lite",
  ],
  deepseek: ["deepseek-flash", "deepseek-v4-pro"],
  openrouter: [
    "openai/gpt-4o-mini",
    "anthropic/claude-sonnet-5.5",
    "openai/gpt-6.1-sol",
    "google/gemini-3.5-flash",
    "google/gemma-4-31b-it:free",
    "nvidia/nemotron-3-ultra-550b-a55b:free",
    "nvidia/nemotron-3-ultra-550b-a55b",
  ],
  mistral: ["mistral-medium-latest", "mistral-large-latest", "mistral-small-latest", "codestral-latest"],
  xai: ["grok-4.7", "grok-4.3"],
  groq: ["openai/gpt-oss-120b", "openai/gpt-oss-20b", "qwen/qwen3.8-27b"],
  perplexity: ["perplexity/sonar"],
  together: ["zai-org/GLM-5.3", "deepseek-ai/DeepSeek-V4.1-Flash", "moonshotai/Kimi-K3"],
  fireworks: [
    "accounts/fireworks/models/kimi-k3",
    "accounts/fireworks/models/minimax-m3",
    "accounts/fireworks/models/glm-5p3",
  ],
  cerebras: ["gpt-oss-120b", "qwen-3.8-27b"],
  cohere: ["command-a-03-2025", "command-r-plus-08-2024", "command-r7b-12-2024"],
});

/**
 * Stand in the vendor's list as well, but answer no chat: they do something else, or no usual key may ask them. Perplexity's
 * are other vendors' models.
 */
const LISTED_ONLY: Partial<Record<ListingVendorId, readonly string[]>> = {
  openai: ["text-embedding-3-small", "gpt-image-2", "whisper-1"],
  google: ["gemini-embedding-001"],
  mistral: ["mistral-embed"],
  xai: ["grok-imagine-image"],
  groq: ["whisper-large-v3"],
  perplexity: ["anthropic/claude-sonnet-5-5", "openai/gpt-6.1-sol"],
  together: ["meta-llama/Llama-3.3-70B-Instruct-Turbo", "meta-llama/Llama-4-Maverick-17B-128E-Instruct-FP8"],
  fireworks: ["accounts/fireworks/models/gpt-oss-120b"],
  cohere: ["embed-v4.0"],
};

const LIST_PATHS: Record<ListingVendorId, RegExp> = {
  anthropic: /^\/v1\/models$/,
  openai: /^\/v1\/models$/,
  google: /^\/v1beta\/models$/,
  deepseek: /^(?:\/v1)?\/models$/,
  openrouter: /^\/api\/v1\/models$/,
  mistral: /^\/v1\/models$/,
  xai: /^\/v1\/models$/,
  groq: /^\/openai\/v1\/models$/,
  perplexity: /^\/v1\/models$/,
  together: /^\/v1\/models$/,
  fireworks: /^\/inference\/v1\/models$/,
  cerebras: /^\/v1\/models$/,
  cohere: /^\/v1\/models$/,
};

const hasList = (vendor: VendorId): vendor is ListingVendorId => Object.hasOwn(LIST_PATHS, vendor);

/** The vendor whose list is asked for, if it is. */
export const findListing = (vendor: VendorId, method = "", { pathname }: URL): ListingVendorId | undefined =>
  method === "GET" && hasList(vendor) && LIST_PATHS[vendor].test(pathname) ? vendor : undefined;

/** These tell everybody what they have. */
export const isListPublic = (vendor: VendorId): boolean => vendor === "perplexity" || vendor === "openrouter";

/** So few stand on a page that every list of a vendor which has pages needs more than one. */
const PAGE_SIZE = 3;

function pageOf(names: readonly string[], start: number, asked: string | null) {
  const end = start + Math.min(Number(asked ?? PAGE_SIZE), PAGE_SIZE);
  return { page: names.slice(start, end), next: end < names.length ? end : undefined };
}

/** The reply to a request for the vendor's list, in its own form. */
export function listModels(vendor: ListingVendorId, live: LiveModels, { searchParams }: URL): unknown {
  const others = LISTED_ONLY[vendor] ?? [];
  const names = [...live[vendor], ...others];
  if (vendor === "anthropic") {
    const after = names.indexOf(searchParams.get("after_id") ?? "") + 1;
    const { page, next } = pageOf(names, after, searchParams.get("limit"));
    return {
      data: page.map((id) => ({
        type: "model",
        id,
        display_name: id.replace("claude-", "Claude ").replace(/-\d{8}$/, ""),
        created_at: "2026-09-01T00:00:00Z",
      })),
      has_more: next !== undefined,
      first_id: page[0] ?? null,
      last_id: page.at(-1) ?? null,
    };
  }
  if (vendor === "google") {
    const { page, next } = pageOf(
      names,
      Number(searchParams.get("pageToken") ?? 0),
      searchParams.get("pageSize"),
    );
    return {
      models: page.map((id) => ({
        name: `models/${id}`,
        displayName: id,
        supportedGenerationMethods: others.includes(id)
          ? ["embedContent"]
          : ["generateContent", "countTokens"],
      })),
      ...(next && { nextPageToken: String(next) }),
    };
  }
  if (vendor === "cohere") {
    const isForChat = searchParams.get("endpoint") === "chat";
    return {
      models: (isForChat ? live.cohere : names).map((name) => ({
        name,
        endpoints: others.includes(name) ? ["embed"] : ["chat"],
        finetuned: false,
        context_length: 128_000,
      })),
    };
  }
  const models = names.map((id) => ({
    id,
    object: "model",
    created: 1_780_000_000,
    owned_by: vendor,
    ...(vendor === "mistral" && { type: "base", capabilities: { completion_chat: !others.includes(id) } }),
    ...(vendor === "groq" && { active: true }),
    ...(vendor === "together" && { type: "chat", pricing: { hourly: 0, input: 1.2, output: 4 } }),
    ...(vendor === "openrouter" && {
      pricing: id.endsWith(":free")
        ? { prompt: "0", completion: "0" }
        : { prompt: "0.000002", completion: "0.00001" },
    }),
    ...(vendor === "fireworks" && { supports_chat: true }),
  }));
  return vendor === "together" ? models : { object: "list", data: models };
}
