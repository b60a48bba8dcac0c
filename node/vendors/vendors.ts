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
    path: "/openai/v1/chat/completions",
  },
  // Its address in OpenAI's form has no field for the context length, and cuts long chats without a word.
  ollama: { protocol: "ollama", origin: "http://127.0.0.1:11434", path: "/api/chat" },
} as const satisfies Record<VendorId, Vendor>;

/** A model as its vendor, or the server on this computer, lists it. */
export interface ListedModel {
  readonly modelId: string;
  readonly displayName?: string;
  /** Left out where the list does not say; the model's name then tells. */
  readonly capabilities?: readonly Capability[];
  /** Where the list says nothing else of what the model takes. */
  readonly seesPictures?: boolean;
  /** The longest context that the model can take, in tokens. */
  readonly contextWindow?: number;
  /** US dollars, where the list tells them. */
  readonly pricing?: { readonly inputPerMillion: number; readonly outputPerMillion: number };
}

/** A vendor with the credential that the user has stored for it; endpoint, deployment and version are Azure's. */
export interface VendorConnection {
  readonly vendor: VendorId;
  readonly credential: string;
  /** What the vendor says that this credential reaches. Left out while it has not said so. */
  readonly models?: readonly ListedModel[] | undefined;
  /** Names that the vendor has refused since, whatever its list says. */
  readonly retiredModels?: readonly string[] | undefined;
  /** The vendors that the user blocks: a router must not pass questions on to them. */
  readonly blockedMakers?: readonly string[] | undefined;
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
      return origin ? [[id, origin.replace(/(?<!\/)\/+$/, "")]] : [];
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

type Place = Omit<VendorConnection, "credential">;

/** The model's name in a request. Azure knows it by what its user has called the deployment. */
export function nameInRequest({ vendor, deployment }: Place, modelId: string): string {
  if (vendor === "azure") return deployment || modelId;
  return vendor === "perplexity" ? `perplexity/${modelId}` : modelId;
}

const COUNT_UNASKED: readonly VendorId[] = ["groq", "mistral", "perplexity"];

/** Whether a stream ends with its token counts only when it is asked to. The others refuse a question that asks. */
export const mustAskForCounts = ({ vendor, apiVersion }: Place): boolean =>
  !COUNT_UNASKED.includes(vendor) && !(vendor === "azure" && apiVersion && apiVersion < "2024-09");

/** What Azure's portal shows is the address of a whole question, or of a project. */
function azureHostOf(endpoint: string): string {
  if (!URL.canParse(endpoint)) return endpoint;
  const { origin, hostname, pathname } = new URL(endpoint);
  // A company may have put a server of its own before it.
  return hostname.endsWith(".azure.com") ? origin : `${origin}${pathname.replace(/\/openai(?:\/.*)?$/s, "")}`;
}

function azurePath({ deployment = "", apiVersion }: Place): string {
  if (!apiVersion) return "/openai/v1/chat/completions";
  const [name, version] = [deployment, apiVersion].map(encodeURIComponent);
  return `/openai/deployments/${name}/chat/completions?api-version=${version}`;
}

/** Where the vendor takes a question. `origin` stands in for the vendor's own scheme and host. */
export function questionAddress(
  place: Place,
  {
    model,
    origin,
    stream = false,
    protocol = VENDORS[place.vendor].protocol,
  }: { model: string; origin?: string | undefined; stream?: boolean; protocol?: VendorProtocol },
): string {
  const { path, origin: own }: Vendor = VENDORS[place.vendor];
  const isAzure = place.vendor === "azure";
  if (isAzure && !((origin || place.endpoint) && place.deployment))
    throw new CodedError("PROVIDER_NOT_CONNECTED", "Azure needs an endpoint and a deployment.");
  const base = (origin ?? (isAzure ? azureHostOf(place.endpoint ?? "") : own)).replace(/(?<!\/)\/+$/, "");
  // No dated version that users still name has this form whole.
  if (isAzure) return `${base}${protocol === "responses" ? "/openai/v1/responses" : azurePath(place)}`;
  const method = protocol === "google" && stream ? ":streamGenerateContent?alt=sse" : ":generateContent";
  return `${base}${path}`
    .replace("{model}", encodeURIComponent(model))
    .replace(":generateContent", method)
    .replace(/\/chat\/completions$/, protocol === "responses" ? "/responses" : "$&");
}
