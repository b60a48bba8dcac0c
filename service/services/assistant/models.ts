/** The models that a set of keys reaches, and how a pin names one of them. */

import { isVendorId, type VendorId } from "#common/vendors.ts";
import { type Candidate, modelOf } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { findBlockedMaker } from "#node/vendors/blockedMakers.ts";
import {
  costOf,
  describeModel,
  findSuccessor,
  findVendorOf,
  isFree,
  listModels,
} from "#node/vendors/catalogue.ts";
import { firstModelOf, isOffered, listOffered, standsFor } from "#node/vendors/chatModels.ts";
import { isForChats } from "#node/vendors/modelNames.ts";
import type { VendorKey } from "./keys.ts";
import type { Turn } from "./types.ts";

export { isFree };

export interface KeyedCandidate extends Candidate {
  readonly connection: VendorKey;
}

export interface ModelChoice {
  readonly vendor: VendorId;
  readonly modelId?: string;
}

export const pinOf = ({ vendor, modelId }: { vendor: string; modelId: string }): string =>
  `${vendor}:${modelId}`;

/** A measure to sort models by; 0 for what costs nothing. */
export function priceLevelOf(candidate: Candidate): number {
  const { pricing } = describeModel(modelOf(candidate));
  return pricing ? pricing.inputPerMillion + pricing.outputPerMillion : 0;
}

const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]+/g, "-");

/** As in "gpt-oss:20b". No vendor's name has a colon without a slash, but for those of trained models. */
const LOCAL_NAME = /^(?!ft:)[\w.-]+:[\w.-]+$|^(?:hf\.co|huggingface\.co)\//i;
/** That server's library has a model which is called as its vendor is. */
const NAMED_AS_VENDOR = /^mistral:(?:latest$|\d+b\b)/i;

/**
 * The name of a model on this computer, also while its server doesn't run: whoever names one may do so to keep the text here,
 * and no vendor's model of a like name may get it.
 */
export function readLocalName(name: string, keys: readonly VendorKey[]): string | undefined {
  const installed =
    keys.find(({ vendor }) => vendor === "ollama")?.models?.map(({ modelId }) => modelId) ?? [];
  // A vendor alone means that vendor, whatever is called so here.
  const found = installed.find((one) => one === name || (one === `${name}:latest` && !isVendorId(name)));
  if (found) return found;
  const isLocal = isVendorId(name.split(":")[0]) ? NAMED_AS_VENDOR.test(name) : LOCAL_NAME.test(name);
  return isLocal ? name : undefined;
}

/** Reads "vendor:model", a vendor alone, or a model's id or name. Of several that fit a name, one with a key wins. */
export function parsePin(pin: string, keys: readonly VendorKey[] = []): ModelChoice | undefined {
  const local = readLocalName(pin, keys);
  if (local) return { vendor: "ollama", modelId: local };
  const [vendor, ...rest] = pin.split(":");
  if (isVendorId(vendor)) return { vendor, ...(rest.join("") !== "" && { modelId: rest.join(":") }) };
  const wanted = plain(pin);
  if (wanted.length < 3) return undefined;
  const matching = (fits: (name: string) => boolean) =>
    listModels().filter(({ modelId, displayName }) => fits(plain(modelId)) || fits(plain(displayName)));
  const exact = matching((name) => name === wanted);
  const named = exact.length > 0 ? exact : matching((name) => name.includes(wanted));
  const found = named.find((model) => keys.some((key) => key.vendor === model.vendor)) ?? named[0];
  // A name that is retired, or newer than the application, still tells whose it is.
  const maker = found ? undefined : findVendorOf(pin);
  return maker ? { vendor: maker, modelId: pin } : found;
}

/** Whoever lends a key pays for the models that the service would choose itself, not for every one of the vendor's. */
const isLent = (connection: VendorKey, modelId: string) =>
  listOffered(connection).some((lent) => standsFor(lent, modelId)) ||
  isFree({ vendor: connection.vendor, modelId });

export const isBlocked = ({ routing }: Pick<Turn, "routing">, vendor: string): boolean =>
  routing?.blockedVendors?.includes(vendor) === true;

/** Whom neither the user nor a rule keeps from the turn. Blocked vendors don't get it through a router either. */
export const leaveOutBlocked = (
  turn: Pick<Turn, "routing" | "preferences">,
  keys: readonly VendorKey[],
): VendorKey[] =>
  keys.flatMap((key) =>
    isBlocked(turn, key.vendor) ? [] : { ...key, blockedMakers: turn.preferences.blocked_vendors },
  );

/**
 * The chosen model with its key; undefined without one. Where the vendor has retired the model, what replaces it. A
 * shared key does not reach every model. With the user's own key, a program's model is asked for by the name that the
 * program gives it until the vendor refuses that: lists know no aliases, and no model that has come out since.
 */
export function reach(
  choice: ModelChoice | undefined,
  keys: readonly VendorKey[],
  { isForProgram = false } = {},
): KeyedCandidate | undefined {
  const connection = keys.find(({ vendor }) => vendor === choice?.vendor);
  if (!choice || !connection) return undefined;
  const { vendor, source } = connection;
  const wanted = (vendor !== "azure" && choice.modelId) || firstModelOf(connection);
  if (findBlockedMaker(connection, wanted)) return undefined;
  const mayBeThere =
    isForProgram && vendor !== "ollama" && source !== "shared" && !connection.retiredModels?.includes(wanted);
  const isThere = vendor === "azure" || mayBeThere || isOffered(connection, wanted);
  if (isThere && (source !== "shared" || isLent(connection, wanted))) return { connection, modelId: wanted };
  // The vendor has it, but not for everybody.
  if (isThere && connection.models) return undefined;
  // Whoever picks a model on this computer may do so to keep the question here. And no text takes a picture's place.
  if (vendor === "ollama" || (isForProgram && !isForChats(wanted))) return undefined;
  // Nobody is to pay for what takes a free model's place. Where no other is free, its vendor says what has become of it.
  const modelId = findSuccessor(connection, wanted) ?? (isFree({ vendor, modelId: wanted }) && wanted);
  return modelId ? { connection, modelId } : undefined;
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
    .flatMap((connection) =>
      listOffered(connection).map((modelId, rank) => ({ rank, candidate: { connection, modelId } })),
    )
    .sort((a, b) => a.rank - b.rank)
    .map(({ candidate }) => candidate);
}
