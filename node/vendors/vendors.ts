/** The model vendors: where each answers and how it is spoken to. */
import { VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import { CodedError } from "../errors.ts";

/** "responses" is OpenAI's newer form. OpenAI and xAI search the web only in it, and Perplexity knows no other. */
export type VendorProtocol = "openai" | "anthropic" | "google" | "cohere" | "azure" | "ollama" | "responses";

/** What a model takes besides text, and what it can do besides answering. */
export type Capability = "pictures" | "pdf" | "temperature" | "topP" | "reasoning" | "tools" | "webSearch";

export interface Vendor {
  readonly protocol: VendorProtocol;
  /** Scheme and host of the public API; Azure has none, its users bring their own. */
  readonly origin: string;
  readonly path: string;
}

export const VENDORS = {
  anthropic: {
    protocol: "anthropic",
    origin: "https://api.anthropic.com",
    path: "/v1/messages",
  },
  openai: {
    protocol: "openai",
    origin: "https://api.openai.com",
    path: "/v1/chat/completions",
  },
  google: {
    protocol: "google",
    origin: "https://generativelanguage.googleapis.com",
    path: "/v1beta/models/{model}:generateContent",
  },
  deepseek: {
    protocol: "openai",
    origin: "https://api.deepseek.com",
    path: "/chat/completions",
  },
  openrouter: {
    protocol: "openai",
    origin: "https://openrouter.ai",
    path: "/api/v1/chat/completions",
  },
  mistral: {
    protocol: "openai",
    origin: "https://api.mistral.ai",
    path: "/v1/chat/completions",
  },
  xai: { protocol: "openai", origin: "https://api.x.ai", path: "/v1/chat/completions" },
  groq: {
    protocol: "openai",
    origin: "https://api.groq.com",
    path: "/openai/v1/chat/completions",
  },
  perplexity: {
    protocol: "responses",
    origin: "https://api.perplexity.ai",
    path: "/v1/responses",
  },
  together: {
    protocol: "openai",
    origin: "https://api.together.xyz",
    path: "/v1/chat/completions",
  },
  fireworks: {
    protocol: "openai",
    origin: "https://api.fireworks.ai",
    path: "/inference/v1/chat/completions",
  },
  cerebras: {
    protocol: "openai",
    origin: "https://api.cerebras.ai",
    path: "/v1/chat/completions",
  },
  cohere: { protocol: "cohere", origin: "https://api.cohere.com", path: "/v2/chat" },
  azure: {
    protocol: "azure",
    origin: "",
    path: "/openai/deployments/{deployment}/chat/completions",
  },
  // Its address in OpenAI's form has no field for the context length, and cuts long chats without a word.
  ollama: { protocol: "ollama", origin: "http://127.0.0.1:11434", path: "/api/chat" },
} as const satisfies Record<VendorId, Vendor>;

/** A streamed answer shows that it is alive, and a slow model on this computer writes for minutes. */
export const STREAM_TIMEOUT_MS = 10 * 60_000;

/** How a question to the vendor is written, which can depend on whether it may search the web. */
export const protocolOf = (vendor: VendorId, searchesWeb = false): VendorProtocol =>
  searchesWeb && (vendor === "openai" || vendor === "xai") ? "responses" : VENDORS[vendor].protocol;

/** A vendor with the credential that the user has stored for it; the last three are Azure's. */
export interface VendorConnection {
  readonly vendor: VendorId;
  readonly credential: string;
  readonly endpoint?: string | undefined;
  readonly deployment?: string | undefined;
  readonly apiVersion?: string | undefined;
}

/**
 * Other addresses for the vendors, for tests and for servers on one's own machine: a vendor's scheme, host and
 * port are replaced by those of `CORVANE_VENDOR_URL_<VENDOR>`, its paths stay.
 */
export function originsFromEnvironment(env: NodeJS.ProcessEnv): Partial<Record<VendorId, string>> {
  return Object.fromEntries(
    VENDOR_IDS.flatMap((id) => {
      const origin = env[`CORVANE_VENDOR_URL_${id.toUpperCase()}`];
      return origin ? [[id, origin.replace(/\/+$/, "")]] : [];
    }),
  );
}

/** Parses the address; a question and its key travel over an encrypted connection only. */
export function assertHttps(address: string): URL {
  const url = new URL(address);
  if (url.protocol !== "https:")
    throw new CodedError("PROVIDER_INSECURE_URL", "Requests to a vendor must use HTTPS.");
  return url;
}

/** The model's name in a request. */
export const nameInRequest = (vendor: VendorId, modelId: string): string =>
  vendor === "perplexity" ? `perplexity/${modelId}` : modelId;

/** These count without being asked, and refuse a question that asks them to. */
export const COUNT_UNASKED: readonly VendorId[] = ["mistral", "perplexity"];

/** Where the vendor takes a question. `origin` stands in for the vendor's own scheme and host. */
export function questionAddress(
  { vendor, endpoint = "", deployment = "", apiVersion = "" }: Omit<VendorConnection, "credential">,
  {
    model,
    origin,
    stream = false,
    searchesWeb = false,
  }: { model: string; origin?: string | undefined; stream?: boolean; searchesWeb?: boolean },
): string {
  const { path: usualPath, origin: own }: Vendor = VENDORS[vendor];
  const protocol = protocolOf(vendor, searchesWeb);
  const path = protocol === "responses" ? usualPath.replace("/chat/completions", "/responses") : usualPath;
  const isAzure = protocol === "azure";
  if (isAzure && !((origin || endpoint) && deployment && apiVersion))
    throw new CodedError(
      "PROVIDER_NOT_CONNECTED",
      "Azure needs an endpoint, a deployment and an interface version.",
    );
  const base = (origin ?? (isAzure ? endpoint : own)).replace(/\/+$/, "");
  const fill = (template: string) =>
    template.replace(/\{(model|deployment)\}/, (_, name) =>
      encodeURIComponent(name === "model" ? model : deployment),
    );
  const method = protocol === "google" && stream ? ":streamGenerateContent?alt=sse" : ":generateContent";
  const query = isAzure ? `?api-version=${encodeURIComponent(apiVersion)}` : "";
  return `${base}${fill(path.replace(":generateContent", method))}${query}`;
}
