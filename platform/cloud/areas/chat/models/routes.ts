/** The models that the account can choose from. All of them need a key of one's own. */
import { type Contract, reply } from "../../../../../common/api/contract.ts";
import { type CatalogueModel, listModels } from "../../../../models/catalogue.ts";
import { defineRoutes } from "../../../routes.ts";
import { SETTING_RANGES } from "../../../services/answers.ts";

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

const modelsApi = { "GET /v1/models": { access: "public", reply: reply<object>() } } satisfies Contract;

export default defineRoutes(modelsApi, () => ({
  "GET /v1/models": () => ({
    models: listModels().map(modelReply),
    keyless_allowed_models: [],
    keyless_default_model: null,
  }),
}));
