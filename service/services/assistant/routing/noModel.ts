/** Says why no model answers a turn, or not the one that was named. */
import type { VendorId } from "#common/vendors.ts";
import { vendorOf } from "#node/vendors/chatModels.ts";
import { refuse } from "../../../errors.ts";
import { findSoleVendor } from "../aiMode.ts";
import { isBlocked, type ModelChoice } from "../models.ts";
import { noKey, START_LOCAL_MODEL, vendorBlocked } from "../refusals.ts";
import type { Turn } from "../types.ts";
import type { RoutingFacts } from "./routingFacts.ts";

/**
 * Builds the refusals but leaves the throwing to the callers. A vendor that was named is refused
 * either as blocked or for want of a key. Where nobody in particular was named, explainNoCandidate
 * tries the possible causes in a fixed order.
 */
export const explainNoVendor = (turn: Turn, vendor: VendorId) =>
  isBlocked(turn, vendor) ? vendorBlocked(vendorOf(vendor).label) : noKey(vendorOf(vendor).label);

export function explainNoCandidate(turn: Turn, { keys, offersLocalModels }: RoutingFacts) {
  const { mediaFiles = [] } = turn;
  const soleVendor = findSoleVendor(turn);
  // The block is looked at before the key, since blocked vendors are also absent from `keys` and
  // would otherwise be reported as lacking one.
  if (soleVendor && isBlocked(turn, soleVendor)) return explainNoVendor(turn, soleVendor);
  if (soleVendor && !keys.some(({ vendor }) => vendor === soleVendor))
    return noKey(`${vendorOf(soleVendor).label}, which your AI mode names`);
  if (keys.length === 0) return noKey(undefined, offersLocalModels ? START_LOCAL_MODEL : "");
  // Keys exist by now, so the models themselves are what fell away; files are named as the cause
  // whenever the turn has some.
  return mediaFiles.length > 0
    ? refuse(
        400,
        "files_not_supported",
        "None of your models can read these files. Remove them, or add a vendor whose models can.",
      )
    : refuse(400, "no_model", "None of your models may answer this.");
}

export const explainUnreachable = ({ modelId }: ModelChoice) =>
  refuse(
    404,
    "model_not_found",
    `The model "${modelId}" is not available. The shared key does not reach it.`,
  );

export const explainNoLocalModel = (modelId = "") =>
  refuse(
    503,
    "local_model_unavailable",
    `Ollama has no model ${modelId} ready on the computer that runs Corvane. Start it there, or pick another model.`,
  );
