/** Whether a model's answers cost something, and whether it is known how much. */
import { costOf, findModel, type ModelRef } from "#node/vendors/catalogue.ts";

/** The router's own choice among its free models. */
const FREE_ROUTER = "openrouter/free";

export const isFree = ({ vendor, modelId }: ModelRef): boolean =>
  modelId === FREE_ROUTER || modelId.endsWith(":free") || findModel(vendor, modelId)?.free === true;

/** Whether what a call costs is known. */
export const hasPrice = (model: ModelRef): boolean =>
  model.vendor === "ollama" || isFree(model) || costOf(model, 1_000, 1_000) > 0;
