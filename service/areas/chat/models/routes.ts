/** The models that can be chosen, with what each takes and whether the service has a key for it. */
import { modelsApi, type OfferedModel } from "#common/api/models.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import { isBlockedModel } from "#node/vendors/blockedMakers.ts";
import { type Capability, REASONING_EFFORTS, supports } from "#node/vendors/capabilities.ts";
import { type CatalogueModel, listModelsOf, type ReachedModel, refer } from "#node/vendors/catalogue.ts";
import { describeFailure, NO_APPLICATION_KEY } from "../../../dialectErrors.ts";
import { refuse } from "../../../errors.ts";
import { guessDialect } from "../../../guards.ts";
import { defineRoutes } from "../../../routes.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { writeModelList } from "../../../services/assistant/modelLists.ts";
import { listModelNames } from "../../../services/assistant/modelNames.ts";
import { pinOf } from "../../../services/assistant/models.ts";
import { isApplicationKey } from "../../../services/auth/sessions.ts";
import { createSignIn } from "../../../services/auth/signIn.ts";
import { createCalls } from "../../../services/ledger/calls.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createRecall } from "../../../services/recall/recall.ts";

/**
 * On the left the name the client reads, on the right the capability that is asked about. The
 * published list keeps this order.
 */
const SHOWN_CAPABILITIES = [
  ["vision", "pictures"],
  ["tools", "tools"],
  ["reasoning", "reasoning"],
  ["web_search", "webSearch"],
] as const;

/**
 * Turns a catalogue entry into what the client reads. Capabilities are asked of the model as
 * reached over this connection, not of the bare entry. Unknown prices and window sizes become
 * null, so that they are not mistaken for zero. Latency is left out of the type because the route
 * adds it from the account's calls.
 */
function describe(
  { reached, ...model }: CatalogueModel & { readonly reached: ReachedModel },
  needsNoKey: boolean,
  available: boolean,
): Omit<OfferedModel, "latency_ms"> {
  // Each option says whether it is supported instead of being left out, so the client finds the
  // same fields for each model.
  const option = (capability: Capability) => ({ supported: supports(reached, capability) });
  return {
    vendor: model.vendor,
    model_id: model.modelId,
    display_name: model.displayName,
    label: model.displayName,
    keyless_allowed: needsNoKey,
    byok_only: !needsNoKey,
    available,
    secondary: model.further === true,
    tier: model.tier,
    free: model.free,
    deprecated: model.deprecated,
    capabilities: SHOWN_CAPABILITIES.flatMap(([name, needs]) => (supports(reached, needs) ? [name] : [])),
    context_window: model.contextWindow ?? null,
    pricing: {
      input_per_mtok: model.pricing?.inputPerMillion ?? null,
      output_per_mtok: model.pricing?.outputPerMillion ?? null,
      free: model.free || model.local === true,
      ...(model.pricing?.isEstimate && { is_estimate: true }),
    },
    // The defaults are the chat's own.
    options: {
      temperature: { ...option("temperature"), min: 0, max: 1, step: 0.1, default: 0.7 },
      top_p: { ...option("topP"), min: 0, max: 1, step: 0.05, default: 1 },
      max_output_tokens: { supported: true, min: 1, max: 32_000, step: 1 },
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

/**
 * One route serves three kinds of caller: a program with an application key gets a plain list of
 * names, a program without a session gets a 401, and everyone else gets the full description, with
 * or without an account.
 */
export default defineRoutes(modelsApi, ({ log, now, use }) => {
  const [recall, calls] = [use(createRecall), use(createCalls)];
  const [signIn, preferences] = [use(createSignIn), use(createPreferences)];
  const { offersLocalModels, sharedVendors, listTeamKeys, askVendors, findLocalModels } = use(createKeys);
  return {
    "GET /v1/models": async ({ account, session, c }) => {
      // Awaited before any list is built, the one for application keys included, so that each
      // already knows the outcome of the search for local models.
      await findLocalModels();
      // Programs of the model vendors find their own vendor's list.
      const dialect = guessDialect(c);
      // Such a program gets the names in the form its dialect expects. It returns here, before
      // recall is prepared or times are looked up.
      if (account && session && isApplicationKey(session))
        return c.json(writeModelList(dialect, listModelNames(await askVendors({ accountId: account.id }))));
      // The failure too is written in the caller's dialect, so that a vendor's client can read it.
      // A browser without a session is no program and goes on to the list without an account.
      if (!session && signIn.isProgram(c))
        return c.json(describeFailure(dialect, refuse(401, "unauthorized", NO_APPLICATION_KEY)), 401);
      // The chat asks for them when it opens: its first question then finds the account's memory loaded.
      if (account) recall.prepare(account.id).catch((failure) => log(`Recall is not ready: ${failure}`));
      // Without an account there are no keys of its own or of a team, and what needs no key then
      // follows from local models and the operator's shared vendors.
      const keys = account ? await askVendors({ accountId: account.id }) : [];
      const teamKeys = account ? listTeamKeys({ accountId: account.id }) : [];
      // The operator lends the usual models, and those that cost nothing. A team's key reaches all.
      const needsNoKey = ({ vendor, local, further, free }: CatalogueModel) =>
        local === true ||
        (sharedVendors.includes(vendor) && (!further || free)) ||
        teamKeys.some((key) => key.vendor === vendor);
      // The empty default covers both a visitor without an account and an account that never
      // blocked a vendor.
      const { blocked_vendors: blocked = [] } = account ? preferences.get(account.id) : {};
      // A vendor without a key still gets a bare connection, so its models are listed as well and
      // can be shown as unavailable. Where a vendor has several keys, the first one in the list
      // counts.
      const connections = VENDOR_IDS.map((vendor) => keys.find((key) => key.vendor === vendor) ?? { vendor });
      // The reached form is worked out here once for each model, while its connection is at hand;
      // describe needs it for the capabilities.
      const offered = connections.flatMap((connection) =>
        listModelsOf(connection).map((model) => ({ ...model, reached: refer(connection, model.modelId) })),
      );
      // Only answers of the last 30 days count, measured from the injected clock. Without an
      // account there are no times, and each latency becomes null.
      const times = account ? calls.typicalTimes(account.id, now() - TIMES_OF_MS) : undefined;
      // What costs nothing and stays on this computer is offered first.
      const keyless = offered
        .filter((model) => needsNoKey(model) && !model.further)
        .sort((a, b) => Number(b.local ?? false) - Number(a.local ?? false))
        .map(pinOf);
      // The models keep the order of the vendors and their catalogues; only the keyless list is
      // sorted. That sort is stable, so behind the local models the catalogue's order stays, and
      // the first entry serves as the default.
      return {
        models: offered.map((model) => ({
          ...describe(
            model,
            needsNoKey(model),
            keys.some(({ vendor }) => vendor === model.vendor) || sharedVendors.includes(model.vendor),
          ),
          ...(isBlockedModel(model, blocked) && { blocked: true }),
          latency_ms: times?.get(pinOf(model)) ?? null,
        })),
        has_shared_key: sharedVendors.length > 0,
        offers_local_models: offersLocalModels,
        keyless_allowed_models: keyless,
        keyless_default_model: keyless[0] ?? null,
      };
    },
  };
});
