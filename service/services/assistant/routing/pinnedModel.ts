/** Finds the model that a turn's pin names, or what takes its place. */
import type { VendorId } from "#common/vendors.ts";
import { modelOf } from "#node/models/askModels.ts";
import { findBlockedMaker } from "#node/vendors/blockedMakers.ts";
import { listModelsOf } from "#node/vendors/catalogue.ts";
import { refuse } from "../../../errors.ts";
import { isBlocked, isFree, listReachable, type ModelChoice, parsePin, pinOf, reach } from "../models.ts";
import type { Turn } from "../types.ts";
import type { RankedCandidate } from "./candidates.ts";
import { explainNoLocalModel } from "./noModel.ts";
import type { RoutingFacts } from "./routingFacts.ts";

/** Who is blocked, and would get the question through the router that has the chosen model. */
export function findBehindRouter(
  { vendor, modelId = "" }: ModelChoice,
  keys: RoutingFacts["keys"],
): VendorId | undefined {
  const router = keys.find((key) => key.vendor === vendor);
  return router && findBlockedMaker(router, modelId);
}

/** Whoever has chosen a free model is not to pay for what takes its place. */
const findFreeInstead = ({ vendor, modelId = "" }: ModelChoice, keys: RoutingFacts["keys"]) =>
  isFree({ vendor, modelId })
    ? listReachable(keys.filter((key) => key.vendor === vendor)).find((other) => isFree(modelOf(other)))
    : undefined;

/** The pinned model. Where it cannot be had, its vendor's default or nobody, with a notice that says so. */
export function resolvePin(
  { pin, isDefaultPin, routing }: Pick<Turn, "isDefaultPin" | "routing"> & { readonly pin: string },
  { keys }: RoutingFacts,
): { pinned?: RankedCandidate; missing?: VendorId; unknown?: string } {
  const choice = parsePin(pin, keys);
  const blocked = choice && findBehindRouter(choice, keys);
  if (blocked) {
    const free = findFreeInstead(choice, keys);
    return { missing: blocked, ...(free && { pinned: { ...free, reason: "another free model" } }) };
  }
  const candidate = reach(choice, keys);
  if (candidate) {
    const isReplaced = choice?.modelId !== undefined && choice.modelId !== candidate.modelId;
    return {
      pinned: { ...candidate, reason: isDefaultPin ? "the default model" : "the model that you picked" },
      ...(isReplaced && candidate.connection.vendor !== "azure" && { unknown: pin }),
    };
  }
  const areShared = keys.length > 0 && keys.every(({ source }) => source === "shared");
  // Whom a rule or the settings leave out is no matter of the key.
  if (choice && areShared && !isBlocked({ routing }, choice.vendor)) {
    const allowed = keys.flatMap(listModelsOf).filter(({ further }) => !further);
    throw refuse(
      403,
      "keyless_model_not_allowed",
      "The shared key does not reach that model. Pick another one, or add your own key under Settings, Models and connections.",
      { allowed_models: allowed.map(pinOf) },
    );
  }
  // Whoever picks a model on this computer may do so to keep the question here.
  if (choice?.vendor === "ollama") throw explainNoLocalModel(choice.modelId);
  return choice ? { missing: choice.vendor } : { unknown: pin };
}
