/**
 * Which models the user has chosen: the one that answers, favourites, and who stands in for it. The signed-in
 * account's hold over this computer's own, which return at sign-out.
 */

import { startOfDay } from "#common/periods.ts";
import { type ModelRef as AccountModel, parseAIPreference } from "#common/preferences.ts";
import { isVendorId, VENDOR_IDS, type VendorId, vendorLabel } from "#common/vendors.ts";
import { refuseCommand } from "#node/commands.ts";
import { type Candidate, dedupeCandidates, modelOf } from "#node/models/askModels.ts";
import { localOnlyError } from "#node/privacySettings.ts";
import { findBlockedMaker, isBlockedModel } from "#node/vendors/blockedMakers.ts";
import {
  type CatalogueModel,
  costOf,
  describeModel,
  findSuccessor,
  listModelsOf,
  type ModelRef,
} from "#node/vendors/catalogue.ts";
import { firstModelOf, isOffered, listOffered } from "#node/vendors/chatModels.ts";
import type { VendorConnection } from "#node/vendors/vendors.ts";
import type { AccountChoicesCopy } from "./accountChoices.ts";
import type { VendorConnections } from "./connections.ts";
import type { Documents } from "./documents.ts";
import type { Privacy } from "./privacy.ts";

const same = (a: ModelRef, b: ModelRef) => a.vendor === b.vendor && a.modelId === b.modelId;

const fromAccount = (models: readonly AccountModel[]): ModelRef[] =>
  models.flatMap(({ vendor, model_id }) => (isVendorId(vendor) ? { vendor, modelId: model_id } : []));

interface Preferences {
  readonly wanted?: ModelRef | undefined;
  readonly preferredVendors?: readonly string[] | undefined;
  /** As if no model were selected. */
  readonly automatic?: boolean | undefined;
  /** The work is bound to the models given, so the selected one need not be among them. */
  readonly anyModel?: boolean | undefined;
}

function notConnected({ vendor, modelId }: ModelRef) {
  // "Automatic" would leave a chat of its to it, and so would a vendor that is connected now.
  if (vendor === "ollama")
    return refuseCommand(
      "PROVIDER_UNREACHABLE",
      `Ollama has no model ${modelId} ready on this computer. Start it, or pick another model by its name.`,
    );
  const label = isVendorId(vendor) ? vendorLabel(vendor) : "That vendor";
  return refuseCommand(
    "PROVIDER_NOT_CONNECTED",
    `${label} is not connected. Store its key under Connections.`,
  );
}

/** A stored choice that its vendor has retired leads to what replaces it, and one of Azure's to what is deployed there now. */
function findPresent(connection: VendorConnection, modelId: string): string {
  const { vendor, deployment } = connection;
  if (vendor === "azure") return deployment ?? modelId;
  if (vendor === "ollama" || isOffered(connection, modelId)) return modelId;
  return findSuccessor(connection, modelId) ?? modelId;
}

/** On "Automatic", one after another: where the line hangs, each takes its time to fail. */
const MOST_ASKED = 4;

export const blockedError = (vendors: readonly VendorId[]) =>
  refuseCommand(
    "VENDOR_BLOCKED",
    `Your account keeps questions from ${vendors.map(vendorLabel).join(" and ")}: blocked, or at the daily limit. Pick another model, or change that in the web app, under Settings, Models and connections, Vendor preferences.`,
  );

export type Choices = ReturnType<typeof createChoices>;

export function createChoices(options: {
  documents: Documents;
  account: Pick<AccountChoicesCopy, "inForce">;
  connections: VendorConnections;
  privacy: Pick<Privacy, "isLocalOnly">;
  now: () => number;
}) {
  const { documents, account, connections, privacy, now } = options;

  function selected(): ModelRef | undefined {
    const { default_model } = account.inForce();
    if (default_model === undefined)
      return documents.get<ModelRef | null>("selected-model", null) ?? undefined;
    return default_model ? fromAccount([default_model])[0] : undefined;
  }
  const readList = (ofAccount: readonly AccountModel[] | undefined, ownName: string) =>
    ofAccount ? fromAccount(ofAccount) : documents.get<ModelRef[]>(ownName, []);
  const favorites = () => readList(account.inForce().favorite_models, "favorite-models");
  const fallbacks = () => readList(account.inForce().fallback_models, "fallback-models");

  /** An Azure deployment is a model of its own; nobody else can know its size. */
  const deployments = (): CatalogueModel[] =>
    connections.list().flatMap(({ vendor, deployment }) =>
      vendor === "azure" && deployment
        ? [
            {
              ...describeModel({ vendor, modelId: deployment }),
              displayName: deployment,
            },
          ]
        : [],
    );

  /** What the connected vendors say that they have, and for all others the application's own list. */
  function models(): CatalogueModel[] {
    const reached = connections.reached();
    return [
      ...VENDOR_IDS.filter((vendor) => vendor !== "azure").flatMap((vendor) =>
        listModelsOf(reached.find((connection) => connection.vendor === vendor) ?? { vendor }),
      ),
      ...deployments(),
    ];
  }

  function known(vendor: unknown, modelId: unknown): ModelRef {
    const model = models().find((offered) => offered.vendor === vendor && offered.modelId === modelId);
    if (!model) throw refuseCommand("MODEL_UNKNOWN", "That model is not in the catalogue.");
    return { vendor: model.vendor, modelId: model.modelId };
  }

  /** For a question. Its vendor may have retired the model since, and another one answers then; Ollama may be closed. */
  function picked(vendor: unknown, modelId: unknown): ModelRef {
    const isListed = isVendorId(vendor) && vendor !== "azure";
    return isListed && typeof modelId === "string" && modelId ? { vendor, modelId } : known(vendor, modelId);
  }

  /** The account can block a vendor, and limit what it may cost in a day. */
  function isBlocked(vendor: VendorId): boolean {
    const { blocked_vendors = [], spent_vendors } = account.inForce();
    const isSpent = spent_vendors?.since === startOfDay(now()) && spent_vendors.vendors.includes(vendor);
    return blocked_vendors.includes(vendor) || isSpent;
  }

  /** A vendor with a stored key is out of reach only where the account blocks it, or through "Local only". */
  function explainUnreachable(model: ModelRef) {
    if (isBlocked(model.vendor)) return blockedError([model.vendor]);
    const { blocked_vendors: blockedMakers } = account.inForce();
    const maker = findBlockedMaker({ vendor: model.vendor, blockedMakers }, model.modelId);
    if (maker) return blockedError([maker]);
    return privacy.isLocalOnly() && connections.list().some(({ vendor }) => vendor === model.vendor)
      ? localOnlyError()
      : notConnected(model);
  }

  return {
    selected,
    /**
     * Who goes on with a conversation. What a model on this computer has answered last does not begin to leave for a new key,
     * a closed Ollama or a wish for several answers: only for another model that its user selects.
     */
    goOnHere(answeredBy: { vendor: string; modelId: string } | undefined): {
      model?: ModelRef;
      localOnly?: true;
    } {
      if (answeredBy?.vendor !== "ollama") return {};
      const model = selected() ?? { vendor: "ollama", modelId: answeredBy.modelId };
      return model.vendor === "ollama" ? { model, localOnly: true } : {};
    },
    favorites,
    fallbacks,
    known,
    picked,
    models,
    isForbidden: (model: ModelRef): boolean => isBlockedModel(model, account.inForce().blocked_vendors),
    /** Whether earlier chats may go along with a question. */
    drawsOnHistory: (): boolean => !account.inForce().keeps_history_out,
    labelled: ({ vendor, modelId }: ModelRef) => ({
      vendor,
      modelId,
      label: vendor === "azure" ? modelId : describeModel({ vendor, modelId }).displayName,
    }),

    withoutBlocked(usable: readonly VendorConnection[]): VendorConnection[] {
      const { blocked_vendors: blockedMakers } = account.inForce();
      return usable.flatMap((connection) =>
        isBlocked(connection.vendor) ? [] : { ...connection, blockedMakers },
      );
    },

    selectOwn: (model: ModelRef | null) => documents.set("selected-model", model),
    setOwnFavorite(model: ModelRef, favorite: boolean) {
      const others = favorites().filter((other) => !same(other, model));
      documents.set("favorite-models", favorite ? [...others, model] : others);
    },
    setOwnFallbacks: (models: readonly ModelRef[]) => documents.set("fallback-models", models),

    /**
     * Who can be asked, the preferred one first. Only the user's own fallback chain may take the place of the model
     * that was chosen, or of one that costs nothing. For others that nobody chose, all whom the project prefers may, or else
     * everyone connected. Everyone connected may be asked where several answers are wanted.
     */
    candidates(
      usable: readonly VendorConnection[],
      { wanted, preferredVendors = [], automatic = false, anyModel = false }: Preferences = {},
    ) {
      // The window names the selected model, so a project's vendors lead only while there is none.
      const chosen = wanted ?? (automatic ? undefined : selected());
      // Whoever has chosen a model on this computer wants no vendor in its place or beside it.
      const isForHere = chosen?.vendor === "ollama" && !anyModel;
      const open = isForHere ? usable.filter(({ vendor }) => vendor === "ollama") : usable;
      const reach = ({ vendor, modelId }: ModelRef): Candidate[] =>
        open
          .filter((connection) => connection.vendor === vendor && !findBlockedMaker(connection, modelId))
          .map((connection) => ({ connection, modelId: findPresent(connection, modelId) }));

      const firstOfEach = open.map((connection) => ({ connection, modelId: firstModelOf(connection) }));
      // The models on this computer answer unasked only for who has connected no vendor, or whose account names them.
      const connected = firstOfEach.filter(({ connection }) => connection.vendor !== "ollama");
      const defaults = connected.length > 0 ? connected : firstOfEach;
      const preferred = defaults.filter(({ connection }) => preferredVendors.includes(connection.vendor));
      const { ai_preference, favorite_vendors = [] } = account.inForce();
      const ai = parseAIPreference(ai_preference);
      const listOf = (name: string) => firstOfEach.filter(({ connection }) => connection.vendor === name);
      // "One AI, always" gives way to a model that was chosen.
      const isSolo = !chosen && ai.mode.startsWith("solo");
      const only = isSolo ? listOf(ai.vendor) : [];
      // While Ollama is closed, no vendor reads what was meant for it.
      if (isSolo && ai.vendor === "ollama" && only.length === 0 && !automatic && !anyModel)
        throw refuseCommand(
          "PROVIDER_UNREACHABLE",
          "Your account's questions go to Ollama alone, which has no model ready on this computer. Start it, or pick another model by its name.",
        );
      const standIns = fallbacks().flatMap(reach);
      const first = chosen ? reach(chosen) : [];
      if (chosen && first.length === 0) {
        if (wanted || (standIns.length === 0 && !anyModel)) throw explainUnreachable(chosen);
        first.push(...standIns);
      }
      const candidates = dedupeCandidates([
        ...first,
        ...only,
        ...preferred,
        // While no model is chosen, there is none yet for which they could stand in.
        ...(chosen ? standIns : []),
        ...favorites().flatMap(reach),
        ...favorite_vendors.flatMap(listOf),
        ...defaults,
        ...standIns,
      ]);
      // One connected vendor still gives two opinions where it has two models.
      const [leading] = candidates;
      const second = leading && listOffered(leading.connection).find((id) => id !== leading.modelId);
      if (candidates.length === 1 && leading && second)
        candidates.push({ connection: leading.connection, modelId: second });
      const retired = chosen && first[0] && chosen.modelId !== first[0].modelId ? [chosen] : [];
      // Somebody's oldest key may have run out long ago, and "Automatic" would ask its vendor alone. Whoever has starred a model
      // that costs nothing, such as one on this computer, pays for no other unasked.
      const isFree = leading !== undefined && costOf(modelOf(leading), 1, 1) === 0;
      const others = isFree ? [] : (preferred.length > 0 ? preferred : defaults).slice(0, MOST_ASKED);
      const unchosen = only.length > 0 ? [] : [...standIns, ...others];
      return { candidates, fallbacks: chosen ? standIns : unchosen, retired };
    },
  };
}
