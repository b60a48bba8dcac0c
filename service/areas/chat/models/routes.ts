/** The models that can be chosen, with what each takes and whether the service has a key for it. */
import { modelsApi, type OfferedModel } from "#common/api/models.ts";
import { type Capability, REASONING_EFFORTS, supports } from "#node/vendors/capabilities.ts";
import { type CatalogueModel, listModels } from "#node/vendors/catalogue.ts";
import { describeFailure, NO_APPLICATION_KEY } from "../../../dialectErrors.ts";
import { refuse } from "../../../errors.ts";
import { guessDialect } from "../../../guards.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { writeModelList } from "../../../services/assistant/modelLists.ts";
import { listModelNames } from "../../../services/assistant/modelNames.ts";
import { pinOf } from "../../../services/assistant/models.ts";
import { isApplicationKey } from "../../../services/auth/sessions.ts";
import { createSignIn } from "../../../services/auth/signIn.ts";
import { createCalls } from "../../../services/ledger/calls.ts";
import { createRecall } from "../../../services/recall/recall.ts";

const SHOWN_CAPABILITIES = [
  ["vision", "pictures"],
  ["tools", "tools"],
  ["reasoning", "reasoning"],
  ["web_search", "webSearch"],
] as const;

function describe(
  model: CatalogueModel,
  needsNoKey: boolean,
  available: boolean,
): Omit<OfferedModel, "latency_ms"> {
  const option = (capability: Capability) => ({ supported: supports(model, capability) });
  return {
    vendor: model.vendor,
    model_id: model.modelId,
    display_name: model.displayName,
    label: model.displayName,
    keyless_allowed: needsNoKey,
    byok_only: !needsNoKey,
    available,
    secondary: false,
    tier: model.tier,
    free: model.free,
    deprecated: model.deprecated,
    capabilities: SHOWN_CAPABILITIES.flatMap(([name, needs]) => (supports(model, needs) ? [name] : [])),
    context_window: model.contextWindow ?? null,
    pricing: {
      input_per_mtok: model.pricing?.inputPerMillion ?? null,
      output_per_mtok: model.pricing?.outputPerMillion ?? null,
      free: model.free || model.local === true,
    },
    // The defaults are the chat's own.
    options: {
      temperature: { ...option("temperature"), min: 0, max: 1, step: 0.1, default: 0.7 },
      top_p: { ...option("topP"), min: 0, max: 1, step: 0.05, default: 1 },
      max_output_tokens: { supported: true, min: 1, max: 32_000, step: 1, default: 2_048 },
      reasoning: { ...option("reasoning"), values: ["auto", ...REASONING_EFFORTS], default: "auto" },
      vision: option("pictures"),
      pdf_input: option("pdf"),
      web_search: option("webSearch"),
      tools: option("tools"),
    },
  };
}

/** How far back the account's answers tell how fast a model is. */
const TIMES_OF_MS = 30 * 24 * 60 * 60_000;

export default defineRoutes(modelsApi, ({ log, now, use }) => {
  const [recall, calls] = [use(createRecall), use(createCalls)];
  const [assistant, signIn] = [use(createAssistant), use(createSignIn)];
  const { sharedVendors, listTeamKeys, resolve, findLocalModels } = use(createKeys);
  return {
    "GET /v1/models": async ({ account, session, c }) => {
      await findLocalModels();
      // Programs of the model vendors find their own vendor's list.
      const dialect = guessDialect(c);
      if (account && session && isApplicationKey(session))
        return c.json(writeModelList(dialect, listModelNames(resolve({ accountId: account.id }))));
      if (!session && signIn.isProgram(c))
        return c.json(describeFailure(dialect, refuse(401, "unauthorized", NO_APPLICATION_KEY)), 401);
      // The chat asks for them when it opens: its first question then finds the account's memory loaded.
      if (account) recall.prepare(account.id).catch((failure) => log(`Recall is not ready: ${failure}`));
      const vendors = account ? assistant.listVendors({ accountId: account.id }) : sharedVendors;
      const teamKeys = account ? listTeamKeys({ accountId: account.id }) : [];
      const needsNoKey = ({ vendor, local }: CatalogueModel) =>
        local === true || sharedVendors.includes(vendor) || teamKeys.some((key) => key.vendor === vendor);
      const offered = listModels();
      const times = account ? calls.typicalTimes(account.id, now() - TIMES_OF_MS) : undefined;
      // What costs nothing and stays on this computer is offered first.
      const keyless = offered
        .filter(needsNoKey)
        .sort((a, b) => Number(b.local ?? false) - Number(a.local ?? false))
        .map(pinOf);
      return {
        models: offered.map((model) => ({
          ...describe(model, needsNoKey(model), model.local === true || vendors.includes(model.vendor)),
          latency_ms: times?.get(pinOf(model)) ?? null,
        })),
        has_shared_key: sharedVendors.length > 0,
        keyless_allowed_models: keyless,
        keyless_default_model: keyless[0] ?? null,
      };
    },
  };
});
