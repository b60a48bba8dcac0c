/**
 * The model vendors: what they are called, and what the user needs to use them. Every list that must hold all of them
 * reads this table or is checked against it, so a forgotten vendor does not compile. Tests ask whether the web app
 * (`src/pages/vendors/keyVendors.ts`) and teams (`common/people/teams.ts`) take its keys, and whether these are hidden in
 * chats (`common/redaction/keyForms.ts`). Until somebody says otherwise, it answers outside Europe (`common/residency.ts`)
 * and counts tokens when asked (`COUNT_UNASKED` in `node/vendors/vendors.ts`).
 * If OpenRouter has its models too, a block only reaches those once `node/vendors/blockedMakers.ts` names it.
 * Its prices come from a package, which `node/vendors/prices.ts` asks by this id.
 */
import { capitalize } from "./text.ts";

interface VendorWithKey {
  readonly label: string;
  readonly description: string;
  readonly needsKey: true;
  /** How its keys look, as a hint in an empty field. Keys change their form, so none is refused for it. */
  readonly keyForm: string;
  /** Where the user gets a key. */
  readonly keyPage: string;
}

/** Its models answer on the user's own computer. */
interface LocalVendor {
  readonly label: string;
  readonly description: string;
  readonly needsKey: false;
}

const VENDORS = {
  anthropic: {
    label: "Anthropic",
    description: "Claude models",
    needsKey: true,
    keyForm: "sk-ant-…",
    keyPage: "https://console.anthropic.com/settings/keys",
  },
  openai: {
    label: "OpenAI",
    description: "GPT and reasoning models",
    needsKey: true,
    keyForm: "sk-… or sk-proj-…",
    keyPage: "https://platform.openai.com/api-keys",
  },
  google: {
    label: "Google",
    description: "Gemini models",
    needsKey: true,
    keyForm: "AQ.… or AIza…",
    keyPage: "https://aistudio.google.com/apikey",
  },
  deepseek: {
    label: "DeepSeek",
    description: "Reasoning and code models",
    needsKey: true,
    keyForm: "sk-…",
    keyPage: "https://platform.deepseek.com/api_keys",
  },
  openrouter: {
    label: "OpenRouter",
    description: "Multi-vendor routing",
    needsKey: true,
    keyForm: "sk-or-…",
    keyPage: "https://openrouter.ai/keys",
  },
  mistral: {
    label: "Mistral",
    description: "Mistral and Codestral",
    needsKey: true,
    keyForm: "mistral-…",
    keyPage: "https://console.mistral.ai/api-keys",
  },
  xai: {
    label: "xAI",
    description: "Grok models",
    needsKey: true,
    keyForm: "xai-…",
    keyPage: "https://console.x.ai",
  },
  groq: {
    label: "Groq",
    description: "Low-latency inference",
    needsKey: true,
    keyForm: "gsk_…",
    keyPage: "https://console.groq.com/keys",
  },
  perplexity: {
    label: "Perplexity",
    description: "Search-grounded models",
    needsKey: true,
    keyForm: "pplx-…",
    keyPage: "https://www.perplexity.ai/settings/api",
  },
  together: {
    label: "Together AI",
    description: "Open model hosting",
    needsKey: true,
    keyForm: "tgp_v1_…",
    keyPage: "https://api.together.ai/settings/api-keys",
  },
  fireworks: {
    label: "Fireworks AI",
    description: "Fast open models",
    needsKey: true,
    keyForm: "fw_…",
    keyPage: "https://app.fireworks.ai/settings/users/api-keys",
  },
  cerebras: {
    label: "Cerebras",
    description: "High-speed inference",
    needsKey: true,
    keyForm: "csk-…",
    keyPage: "https://cloud.cerebras.ai",
  },
  cohere: {
    label: "Cohere",
    description: "Command models",
    needsKey: true,
    keyForm: "40 letters and digits",
    keyPage: "https://dashboard.cohere.com/api-keys",
  },
  azure: {
    label: "Azure OpenAI",
    description: "Enterprise Azure deployments",
    needsKey: true,
    keyForm: "The deployment's key",
    keyPage: "https://portal.azure.com",
  },
  ollama: { label: "Ollama", description: "Models on your own computer", needsKey: false },
} as const satisfies Record<string, VendorWithKey | LocalVendor>;

type Vendors = typeof VENDORS;
export type VendorId = keyof Vendors;
/** A vendor that answers only with a key of the user's. */
export type KeyVendorId = { [Id in VendorId]: Vendors[Id]["needsKey"] extends true ? Id : never }[VendorId];

export const VENDOR_IDS = Object.keys(VENDORS) as VendorId[];

export const isVendorId = (value: unknown): value is VendorId =>
  typeof value === "string" && Object.hasOwn(VENDORS, value);

export const isLocalVendor = (value: unknown): boolean => isVendorId(value) && !VENDORS[value].needsKey;

export const isKeyVendorId = (value: unknown): value is KeyVendorId =>
  isVendorId(value) && VENDORS[value].needsKey;

export const KEY_VENDOR_IDS = VENDOR_IDS.filter(isKeyVendorId);

export const keyVendorOf = (id: KeyVendorId): VendorWithKey => VENDORS[id];

/** Its models search the web before they answer: agents and routines look things up with them. */
export const SEARCH_VENDOR = "perplexity" satisfies KeyVendorId;

/**
 * Only these signs fit into a request. Copying a key from a letter or a chat can bring typographic quotes along, and from a
 * settings file its name or plain quotes: `OPENAI_API_KEY="sk-…"`.
 */
const KEY_TEXT = /^(?!["'`]|[A-Z_]+=)[!-~]+$/;
export const isKeyText = (key: string): boolean => KEY_TEXT.test(key);
export const NO_KEY_TEXT =
  "Paste the key alone, without its name or quotation marks. It has no spaces or special characters.";

/** The one name that every screen shows. A name that is not in the table is put in words: "acme-cloud" is "Acme Cloud". */
export const vendorLabel = (id = ""): string =>
  isVendorId(id) ? VENDORS[id].label : id.split(/[-_]/).map(capitalize).join(" ");

export const vendorDescription = (id: string): string =>
  isVendorId(id) ? VENDORS[id].description : "AI vendor";
