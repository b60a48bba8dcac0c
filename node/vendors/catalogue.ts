/** Names, sizes and prices of the models, from the tables that the price package carries. */

import { KEY_VENDOR_IDS } from "#common/vendors.ts";
import { isLastResort, listFurther, listOffered } from "./chatModels.ts";
import { countStrangeWords } from "./modelNames.ts";
import { findNearestPriced } from "./nearestPrice.ts";
import { isFree, type ModelRef, ONE_OF_EACH, priceOf, type ReachedModel } from "./prices.ts";
import type { ListedModel, VendorConnection } from "./vendors.ts";

export {
  cacheSavingOf,
  costOf,
  findVendorOf,
  isFree,
  isPriceKnown,
  type ModelRef,
  priceTokens,
  type ReachedModel,
  type TokenUsage,
  usageOf,
} from "./prices.ts";

export interface CatalogueModel extends ModelRef {
  readonly displayName: string;
  readonly tier: "fast" | "mid" | "top";
  readonly free: boolean;
  readonly deprecated: boolean;
  readonly contextWindow?: number;
  readonly capabilities: readonly string[];
  /** It answers on this computer, and costs nothing. */
  readonly local?: true;
  /** The vendor lists it, and the application's own list does not: it is picked by its name, and never by itself. */
  readonly further?: true;
  /** US dollars. */
  readonly pricing?: {
    readonly inputPerMillion: number;
    readonly outputPerMillion: number;
    /** Nobody has told this model's price. It is that of the nearest one. */
    readonly isEstimate?: true;
  };
}

/** "gpt 4o mini" and "gemini 2.0 flash" stand so in the tables. */
const tidyName = (name: string) =>
  name.replace(/^gpt[ -]/i, "GPT-").replace(/^[a-z]/, (letter) => letter.toUpperCase());

const describeLocalModel = ({ vendor, modelId, listed }: ReachedModel): CatalogueModel => ({
  vendor,
  modelId,
  displayName: modelId.replace(/:latest$/, ""),
  tier: "fast",
  // "Free" means a shared model of a vendor that may learn from what it is asked.
  free: false,
  local: true,
  deprecated: false,
  ...(listed?.contextWindow && { contextWindow: listed.contextWindow }),
  capabilities: ["streaming"],
});

/** Looking a price up takes time, and a router lists hundreds of models. */
const described = new WeakMap<ListedModel, CatalogueModel>();

/** Also for a model that the catalogue does not offer. */
export function describeModel(model: ReachedModel): CatalogueModel {
  const { listed } = model;
  const known = listed && described.get(listed);
  if (known) return known;
  const description = model.vendor === "ollama" ? describeLocalModel(model) : describePriced(model);
  if (listed) described.set(listed, description);
  return description;
}

function describePriced(model: ReachedModel): CatalogueModel {
  const { vendor, modelId, listed } = model;
  const price = priceOf(model, ONE_OF_EACH);
  const known = price?.isEstimate ? undefined : price?.model;
  const perMillion = (part: unknown) =>
    typeof part === "number" ? part : ((part as { base?: number } | undefined)?.base ?? 0);
  const inputPerMillion = perMillion(price?.model_price.input_mtok);
  const outputPerMillion = perMillion(price?.model_price.output_mtok);
  const free = isFree(model);
  const name = known?.name ?? listed?.displayName ?? modelId.split("/").at(-1) ?? modelId;
  const contextWindow = known?.context_window ?? listed?.contextWindow;
  return {
    vendor,
    modelId,
    displayName: tidyName(name),
    tier:
      !price || (outputPerMillion >= 2 && outputPerMillion <= 15)
        ? "mid"
        : outputPerMillion < 2
          ? "fast"
          : "top",
    free,
    deprecated: known?.deprecated === true,
    ...(contextWindow && { contextWindow }),
    capabilities: ["streaming"],
    ...(price &&
      !free && {
        pricing: { inputPerMillion, outputPerMillion, ...(price.isEstimate && { isEstimate: true }) },
      }),
  };
}

/** What the model can read at once; of one that nobody has described yet, what the nearest one can. */
export const contextWindowOf = (model: ReachedModel): number | undefined =>
  describeModel(model).contextWindow ??
  (model.vendor === "ollama" ? undefined : findNearestPriced(model.vendor, model.modelId)?.context_window);

let catalogue: readonly CatalogueModel[] | undefined;

/** The application's own list, for whoever has no connection to ask. */
export function listModels(): readonly CatalogueModel[] {
  catalogue ??= KEY_VENDOR_IDS.flatMap((vendor) =>
    listOffered({ vendor }).map((modelId) => describeModel({ vendor, modelId })),
  );
  return catalogue;
}

type Reached = Omit<VendorConnection, "credential">;

/** The model with what its vendor's list says of it. */
export function refer({ vendor, models }: Reached, modelId: string): ReachedModel {
  const listed = models?.find((model) => model.modelId === modelId);
  return { vendor, modelId, ...(listed && { listed }) };
}

function listNames(connection: Reached) {
  const offered = listOffered(connection);
  return { offered, further: listFurther(connection).filter((modelId) => !offered.includes(modelId)) };
}

export function reachesModel(connection: Reached, modelId: string): boolean {
  const { offered, further } = listNames(connection);
  return offered.includes(modelId) || further.includes(modelId);
}

/** What a connection reaches: what may answer by itself first, then what can be picked besides. */
export function listModelsOf(connection: Reached): readonly CatalogueModel[] {
  const { offered, further } = listNames(connection);
  return [
    ...offered.map((modelId) => describeModel(refer(connection, modelId))),
    ...further.map((modelId) => ({ ...describeModel(refer(connection, modelId)), further: true as const })),
  ];
}

export const findModel = (vendor: string, modelId: string): CatalogueModel | undefined =>
  listModels().find((model) => model.vendor === vendor && model.modelId === modelId);

const CHARACTERS_A_TOKEN = 4;

/** Close enough for a figure that is shown as an estimate. */
export const estimateTokens = (characters: number): number => Math.ceil(characters / CHARACTERS_A_TOKEN);

/** How long a text of so many tokens is. */
export const estimateLength = (tokens: number): number => tokens * CHARACTERS_A_TOKEN;

/** What tells a vendor's kinds of models apart: "sonnet" and "haiku", but not "claude". */
const readKind = (modelId: string, common: (word: string) => boolean) =>
  (modelId.toLowerCase().match(/[a-z]{3,}/g) ?? []).filter((word) => word !== "latest" && !common(word));

/** These write programs, and answer other questions less well. */
const isForCode = (modelId: string): boolean => /code|codex|codestral|devstral/i.test(modelId);

/** One of the retired model's own kind may cost so many times as much as another, or as little. */
const KIND_COUNTS = Math.log(2);

/**
 * Who answers in place of a model that its vendor has retired: the one whose price is nearest, since that is what the
 * model was chosen for, and rather one of its own kind. Undefined where nobody is left, or nobody who costs nothing either.
 */
export function findSuccessor(
  connection: Reached,
  modelId: string,
  refused: readonly string[] = [],
): string | undefined {
  const isOther = (id: string) => id !== modelId && !refused.includes(id);
  const offered = listOffered(connection).filter(isOther);
  // Whoever has chosen a free model is not to pay for what takes its place. A router's free ones change every few weeks.
  const isFreeHere = (id: string) => isFree(refer(connection, id));
  if (isFreeHere(modelId)) {
    const further = listFurther(connection).filter((id) => isOther(id) && isFreeHere(id));
    const strangeness = (id: string) => countStrangeWords(id, modelId);
    return offered.find(isFreeHere) ?? further.sort((a, b) => strangeness(a) - strangeness(b))[0];
  }
  if (isLastResort(connection.vendor, offered)) return offered[0];
  const kind = readKind(modelId, (word) => offered.every((id) => id.toLowerCase().includes(word)));
  const levelOf = (id: string) => {
    const { pricing } = describeModel({ vendor: connection.vendor, modelId: id });
    return pricing && Math.log(pricing.inputPerMillion + pricing.outputPerMillion);
  };
  const wanted = levelOf(modelId);
  const distance = (id: string) => {
    const strange = kind.filter((word) => !id.toLowerCase().includes(word));
    const level = levelOf(id);
    const far = level === undefined ? Number.MAX_SAFE_INTEGER : Math.abs(level - (wanted ?? level));
    return far + (strange.length / Math.max(kind.length, 1)) * KIND_COUNTS;
  };
  const alike = offered.filter((id) => isForCode(id) === isForCode(modelId));
  return (alike.length > 0 ? alike : offered).sort((a, b) => distance(a) - distance(b))[0];
}
