/** What the model vendors offer: the application's own list of their chat models, held against the vendors' lists. */
import { type VendorId, vendorLabel } from "#common/vendors.ts";
import { CodedError } from "../errors.ts";
import { findBlockedMaker } from "./blockedMakers.ts";
import { countStrangeWords, readSize, readVersion } from "./modelNames.ts";
import { VENDORS, type Vendor, type VendorConnection } from "./vendors.ts";

interface Offer {
  /** Chat models, the one that answers by default first. */
  readonly models: readonly string[];
  /** The one for quick and cheap work, where that is not the first. */
  readonly small?: string;
  /** Who takes the first one's place once it is gone, where the next in the list costs several times as much. */
  readonly standIns?: readonly string[];
  /** Who answers by itself where nothing but free models is left of the others. */
  readonly spare?: readonly string[];
}

const OFFERS: Record<VendorId, Offer> = {
  anthropic: {
    models: ["claude-sonnet-5-5", "claude-opus-5-5", "claude-haiku-5-5", "claude-haiku-4-5"],
    small: "claude-haiku-5-5",
  },
  openai: {
    models: ["gpt-6.1-sol", "gpt-6-astra", "gpt-6-luna", "gpt-5.4", "gpt-5.4-mini"],
    small: "gpt-6-luna",
    standIns: ["gpt-5.4", "gpt-6-luna", "gpt-5.4-mini"],
  },
  google: {
    models: ["gemini-3.8-flash", "gemini-4-argon", "gemini-3.5-flash-lite"],
    small: "gemini-3.5-flash-lite",
    standIns: ["gemini-3.5-flash-lite"],
  },
  deepseek: {
    models: ["deepseek-flash", "deepseek-v4-pro"],
  },
  openrouter: {
    models: [
      "google/gemini-3.5-flash",
      "anthropic/claude-sonnet-5.5",
      "openai/gpt-6.1-sol",
      "google/gemma-4-31b-it:free",
      "nvidia/nemotron-3-ultra-550b-a55b:free",
    ],
    spare: ["nvidia/nemotron-3-ultra-550b-a55b", "z-ai/glm-5.3"],
  },
  mistral: {
    models: ["mistral-medium-latest", "mistral-large-latest", "mistral-small-latest", "codestral-latest"],
    small: "mistral-small-latest",
  },
  xai: {
    models: ["grok-4.7", "grok-4.3"],
    small: "grok-4.3",
  },
  groq: {
    models: ["openai/gpt-oss-120b", "openai/gpt-oss-20b", "qwen/qwen3.8-27b"],
  },
  perplexity: {
    models: ["sonar"],
  },
  together: {
    models: ["zai-org/GLM-5.3", "deepseek-ai/DeepSeek-V4.1-Flash", "moonshotai/Kimi-K3"],
  },
  fireworks: {
    models: [
      "accounts/fireworks/models/kimi-k3",
      "accounts/fireworks/models/minimax-m3",
      "accounts/fireworks/models/glm-5p3",
    ],
  },
  cerebras: {
    models: ["gpt-oss-120b", "qwen-3.8-27b"],
  },
  cohere: {
    models: ["command-a-03-2025", "command-r-plus-08-2024", "command-r7b-12-2024"],
  },
  azure: { models: [] },
  ollama: { models: [] },
};

/** The application's own list of the vendor's chat models, whatever the vendor has today. */
export const listKnownNames = (vendor: VendorId): readonly string[] => OFFERS[vendor].models;

export const vendorOf = (id: VendorId): Vendor & { readonly label: string } => ({
  label: vendorLabel(id),
  ...VENDORS[id],
});

/** Their lists also name many models that no usual key may ask, so they are a last resort. */
const LIST_TOO_MUCH: readonly VendorId[] = ["together", "fireworks"];

/** Whether only such names are left, of which the likest ones stand first and most are of no use. */
export const isLastResort = (vendor: VendorId, offered: readonly string[]): boolean =>
  LIST_TOO_MUCH.includes(vendor) && !offered.some((modelId) => OFFERS[vendor].models.includes(modelId));

/** Vendors list some models under the dated names that the undated ones stand for. */
const DATE = /^[-@](?:\d{8}|\d{4}(?:-\d{2}-\d{2})?)$/;
export const standsFor = (modelId: string, listed: string) =>
  listed === modelId || (listed.startsWith(modelId) && DATE.test(listed.slice(modelId.length)));

type Reached = Omit<VendorConnection, "credential">;

const isRuledOut = (connection: Reached, modelId: string): boolean =>
  connection.retiredModels?.includes(modelId) === true || findBlockedMaker(connection, modelId) !== undefined;

/** The connection for one turn that does without these models. Others may still ask them. */
export const passOver = <Connection extends Reached>(
  connection: Connection,
  modelIds: readonly string[],
): Connection => ({
  ...connection,
  retiredModels: [...(connection.retiredModels ?? []), ...modelIds],
});

/** Whether the vendor still answers to the name, as far as it has said so, and may be asked for it. */
export function isOffered(connection: Reached, modelId: string): boolean {
  const { models } = connection;
  if (isRuledOut(connection, modelId)) return false;
  return !models || models.some((listed) => standsFor(modelId, listed.modelId));
}

const isFinished = (modelId: string) => !/preview|beta|\bexp/i.test(modelId);

/** The newest model of the kind that the vendor has meanwhile. A name without a date goes on to the next correction. */
function findHeir(connection: Reached, modelId: string): string | undefined {
  const { vendor, models = [] } = connection;
  if (LIST_TOO_MUCH.includes(vendor)) return undefined;
  const sizeGap = (listed: string) => Math.abs(readSize(listed) - readSize(modelId));
  return models
    .map((listed) => listed.modelId)
    .filter((listed) => countStrangeWords(listed, modelId) === 0 && !isRuledOut(connection, listed))
    .sort(
      (one, other) =>
        Number(isFinished(other)) - Number(isFinished(one)) ||
        readVersion(other) - readVersion(one) ||
        sizeGap(one) - sizeGap(other) ||
        one.length - other.length,
    )[0];
}

/** The application's list as far as the connection reaches it, with heirs in the places of models that are gone. */
const listKnown = (
  connection: Reached,
  names: readonly string[] = OFFERS[connection.vendor].models,
): readonly string[] => [
  ...new Set(
    names.flatMap((modelId) =>
      isOffered(connection, modelId) ? modelId : (findHeir(connection, modelId) ?? []),
    ),
  ),
];

/** The same with the vendor's default first. Nobody is to pay several times as much unasked because that one is gone. */
function listKnownByDefault(connection: Reached): readonly string[] {
  const { models, standIns = [] } = OFFERS[connection.vendor];
  const known = listKnown(connection);
  const hasFirst = listKnown(connection, models.slice(0, 1)).length > 0;
  return hasFirst ? known : [...new Set([...listKnown(connection, standIns), ...known])];
}

/** What the vendor lists besides. They can be picked, and answer by themselves where nothing else is left. */
export function listFurther(connection: Reached): readonly string[] {
  const { vendor, models = [], retiredModels = [] } = connection;
  const known = OFFERS[vendor].models;
  if (LIST_TOO_MUCH.includes(vendor) && known.some((id) => !retiredModels.includes(id))) return [];
  return models
    .map(({ modelId }) => modelId)
    .filter((listed) => !known.some((id) => standsFor(id, listed)) && !isRuledOut(connection, listed));
}

/** What may answer by itself, the vendor's default first. Azure lists no models: its user's deployment answers. */
export function listOffered(connection: Reached): readonly string[] {
  const { vendor, deployment } = connection;
  if (vendor === "azure") return deployment ? [deployment] : [];
  const known = listKnownByDefault(connection);
  // Who blocks the makers of the others must not end with free hosts, which may keep what they are asked.
  const isFreeAlone = known.every((modelId) => modelId.endsWith(":free"));
  const spare = isFreeAlone ? listKnown(connection, OFFERS[vendor].spare ?? []) : [];
  if (spare.length + known.length > 0) return [...spare, ...known];
  // All kinds are new. The likest one answers by itself, and of several the newest.
  const [wish = ""] = OFFERS[vendor].models;
  const further = [...listFurther(connection)].sort(
    (one, other) => countStrangeWords(one, wish) - countStrangeWords(other, wish),
  );
  if (further.length > 0) return further;
  const open = OFFERS[vendor].models.filter((modelId) => !findBlockedMaker(connection, modelId));
  const untried = open.filter((modelId) => !isRuledOut(connection, modelId));
  return untried.length > 0 ? untried : open;
}

/** Who answers when only a vendor is chosen. Empty where nobody can. */
export const firstModelOf = (connection: Reached): string => listOffered(connection)[0] ?? "";

/**
 * The failure of a question when the vendor has retired each model that is known. The usual reason is a key that may ask
 * models, but not list them.
 */
export function explainNoneLeft({ vendor, models }: Reached, failure: unknown): unknown {
  if (models || vendor === "azure" || vendor === "ollama") return failure;
  return new CodedError(
    "PROVIDER_MODEL_GONE",
    `${vendorLabel(vendor)} no longer has the models that Corvane knows, and does not tell this key which ones it has. Allow the key to list models, or use another one.`,
    { cause: failure },
  );
}

/** Who answers where quick and cheap answers are wanted. */
export function smallModelOf(connection: Reached): string {
  const { small } = OFFERS[connection.vendor];
  if (small && isOffered(connection, small)) return small;
  return (small && findHeir(connection, small)) || firstModelOf(connection);
}
