/** Keeps questions from vendors that the user blocks, where a router such as OpenRouter would pass them on to these. */
import { isKeyVendorId, isVendorId, type VendorId } from "#common/vendors.ts";
import type { VendorConnection } from "./vendors.ts";

type Reached = Pick<VendorConnection, "vendor" | "blockedMakers">;

/** How the router's names of models begin, by the vendor to which it passes the questions on. */
const ROUTED: Partial<Record<VendorId, string>> = {
  anthropic: "anthropic",
  cohere: "cohere",
  deepseek: "deepseek",
  google: "google",
  mistral: "mistralai",
  openai: "openai",
  perplexity: "perplexity",
  xai: "x-ai",
};

/** The blocked vendor that would get a question to this model through the router. */
export function findBlockedMaker(
  { vendor, blockedMakers = [] }: Reached,
  modelId: string,
): VendorId | undefined {
  if (vendor !== "openrouter") return undefined;
  const maker = modelId.replace(/^~/, "").split("/")[0];
  // Its own names, such as "openrouter/auto", leave the choice among all makers to it.
  return blockedMakers
    .filter(isVendorId)
    .find((id) => ROUTED[id] && (maker === ROUTED[id] || maker === "openrouter"));
}

/** Whether one of these vendors would get a question to the model, be it through the router. */
export const isBlockedModel = (
  { vendor, modelId }: Pick<VendorConnection, "vendor"> & { readonly modelId: string },
  blockedMakers: readonly string[] = [],
): boolean =>
  blockedMakers.includes(vendor) || findBlockedMaker({ vendor, blockedMakers }, modelId) !== undefined;

/** Keeps the router from asking a blocked vendor for another one's model: Google's cloud has Anthropic's too. */
export function writeRouting({ vendor, blockedMakers = [] }: Reached): { provider?: { ignore: string[] } } {
  if (vendor !== "openrouter" || blockedMakers.length === 0) return {};
  const hosts = blockedMakers
    .filter(isKeyVendorId)
    .flatMap((id) => (id === "google" ? ["google-vertex", "google-ai-studio"] : id));
  return { provider: { ignore: hosts } };
}
