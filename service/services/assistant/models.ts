/** The models that a set of keys reaches, and how a pin names one of them. */

import { isVendorId, type VendorId } from "#common/vendors.ts";
import { type Candidate, modelOf } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { defaultModelOf } from "#node/vendors/call.ts";
import { costOf, findModel, listModels, type ModelRef } from "#node/vendors/catalogue.ts";
import type { VendorKey } from "./keys.ts";

export interface KeyedCandidate extends Candidate {
  readonly connection: VendorKey;
}

export interface ModelChoice {
  readonly vendor: VendorId;
  readonly modelId?: string;
}

/** The router's own choice among its free models. */
const FREE_ROUTER = "openrouter/free";

export const pinOf = ({ vendor, modelId }: { vendor: string; modelId: string }): string =>
  `${vendor}:${modelId}`;

export const isFree = ({ vendor, modelId }: ModelRef): boolean =>
  modelId === FREE_ROUTER || modelId.endsWith(":free") || findModel(vendor, modelId)?.free === true;

/** A measure to sort models by; 0 when the price is not known. */
export function priceLevelOf({ connection, modelId }: Candidate): number {
  const pricing = findModel(connection.vendor, modelId)?.pricing;
  return pricing ? pricing.inputPerMillion + pricing.outputPerMillion : 0;
}

/** Whether calls to the model can be priced. Spending limits could not hold for any other. */
const isKnown = (model: ModelRef): boolean =>
  isFree(model) || findModel(model.vendor, model.modelId) !== undefined || costOf(model, 1_000, 1_000) > 0;

const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]+/g, "-");

/** Reads "vendor:model", a vendor alone, or a model's id or name. Of several that fit a name, one with a key wins. */
export function parsePin(pin: string, keys: readonly VendorKey[] = []): ModelChoice | undefined {
  const [vendor, ...rest] = pin.split(":");
  if (isVendorId(vendor)) return { vendor, ...(rest.join("") !== "" && { modelId: rest.join(":") }) };
  const wanted = plain(pin);
  if (wanted.length < 3) return undefined;
  const matching = (fits: (name: string) => boolean) =>
    listModels().filter(({ modelId, displayName }) => fits(plain(modelId)) || fits(plain(displayName)));
  const exact = matching((name) => name === wanted);
  const named = exact.length > 0 ? exact : matching((name) => name.includes(wanted));
  return named.find((model) => keys.some((key) => key.vendor === model.vendor)) ?? named[0];
}

/** The chosen model with its key; undefined without one. A shared key reaches the catalogue's models only. */
export function reach(
  choice: ModelChoice | undefined,
  keys: readonly VendorKey[],
): KeyedCandidate | undefined {
  const connection = keys.find(({ vendor }) => vendor === choice?.vendor);
  if (!choice || !connection) return undefined;
  const { vendor, source } = connection;
  const modelId = (vendor !== "azure" && choice.modelId) || defaultModelOf(connection);
  const model = { vendor, modelId };
  const isAllowed = source === "shared" ? findModel(vendor, modelId) || isFree(model) : isKnown(model);
  return isAllowed || vendor === "azure" ? { connection, modelId } : undefined;
}

/** The best of the models whose answer costs no more than this. */
export function findAffordable(
  candidates: readonly KeyedCandidate[],
  inputTokens: number,
  maxUsd: number,
): KeyedCandidate | undefined {
  const costs = (candidate: KeyedCandidate) => costOf(modelOf(candidate), inputTokens, OUTPUT_TOKENS);
  return candidates
    .filter((candidate) => priceLevelOf(candidate) > 0 && costs(candidate) <= maxUsd)
    .sort((a, b) => costs(b) - costs(a))[0];
}

/** Every vendor's default model first, then their second ones, and so on: a panel gets as many vendors as it can. */
export function listReachable(keys: readonly VendorKey[]): KeyedCandidate[] {
  return keys
    .flatMap((connection) => {
      const offered = listModels().filter(
        ({ vendor, deprecated }) => vendor === connection.vendor && !deprecated,
      );
      const ids = offered.length > 0 ? offered.map(({ modelId }) => modelId) : [defaultModelOf(connection)];
      return ids.map((modelId, rank) => ({ rank, candidate: { connection, modelId } }));
    })
    .sort((a, b) => a.rank - b.rank)
    .map(({ candidate }) => candidate);
}
