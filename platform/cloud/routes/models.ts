/** The models that the account can choose from. All of them need a key of one's own. */
import { Hono } from "hono";
import { type CatalogueModel, listModels } from "../../models/catalogue.ts";
import { SETTING_RANGES } from "../answers.ts";
import type { CreateFamily } from "../family.ts";

/** The pickers show a control for each; the defaults are the chat's own. */
const OPTIONS = {
  temperature: { supported: true, ...SETTING_RANGES.temperature, step: 0.1, default: 0.7 },
  max_output_tokens: { supported: true, ...SETTING_RANGES.maxTokens, default: 2_048 },
};

const modelReply = (model: CatalogueModel) => ({
  vendor: model.vendor,
  model_id: model.modelId,
  display_name: model.displayName,
  keyless_allowed: false,
  secondary: false,
  byok_only: true,
  tier: model.tier,
  free: model.free,
  deprecated: model.deprecated,
  capabilities: model.capabilities,
  context_window: model.contextWindow,
  pricing: {
    input_per_mtok: model.pricing?.inputPerMillion ?? null,
    output_per_mtok: model.pricing?.outputPerMillion ?? null,
    free: model.free,
  },
  options: OPTIONS,
});

const createModelRoutes: CreateFamily = () => {
  const open = new Hono();
  open.get("/v1/models", (c) =>
    c.json({ models: listModels().map(modelReply), keyless_allowed_models: [], keyless_default_model: null }),
  );
  return { open };
};
export default createModelRoutes;
