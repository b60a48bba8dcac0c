/** Which models the user has chosen: the one that answers, favourites, and who stands in for it. */

import { localOnlyError } from "../../../core/shared/privacySettings.ts";
import { refuse } from "../../commands.ts";
import { defaultModelOf, type VendorConnection } from "../../models/call.ts";
import { type CatalogueModel, findModel, listModels, type ModelRef } from "../../models/catalogue.ts";
import { distinct, type Member } from "../../models/questions.ts";
import { isVendorId, vendorOf } from "../../models/vendors.ts";
import type { Connections } from "./connections.ts";
import type { Documents } from "./documents.ts";
import type { Privacy } from "./privacy.ts";

const same = (a: ModelRef, b: ModelRef) => a.vendor === b.vendor && a.modelId === b.modelId;

interface Preferences {
  readonly wanted?: ModelRef | undefined;
  readonly preferredVendors?: readonly string[] | undefined;
  /** The work is bound to the models given, so the selected one need not be among them. */
  readonly anyModel?: boolean | undefined;
}

function notConnected({ vendor }: ModelRef) {
  const label = isVendorId(vendor) ? vendorOf(vendor).label : "That vendor";
  return refuse("PROVIDER_NOT_CONNECTED", `${label} is not connected. Store its key under Connections.`);
}

export type Choices = ReturnType<typeof createChoices>;

export function createChoices({
  documents,
  connections,
  privacy,
}: {
  documents: Documents;
  connections: Connections;
  privacy: Pick<Privacy, "isLocalOnly">;
}) {
  const selected = () => documents.get<ModelRef | null>("selected-model", null) ?? undefined;
  const favorites = () => documents.get<ModelRef[]>("favorite-models", []);
  const fallbacks = () => documents.get<ModelRef[]>("fallback-models", []);

  /** An Azure deployment is a model of its own; nobody else can know its size or price. */
  const deployments = (): CatalogueModel[] =>
    connections.list().flatMap(({ vendor, deployment }) =>
      vendor === "azure" && deployment
        ? [
            {
              vendor,
              modelId: deployment,
              displayName: deployment,
              tier: "mid" as const,
              free: false,
              deprecated: false,
              capabilities: ["streaming"],
            },
          ]
        : [],
    );

  function known(vendor: unknown, modelId: unknown): ModelRef {
    const model =
      findModel(String(vendor), String(modelId)) ?? deployments().find((own) => own.modelId === modelId);
    if (!model || model.vendor !== vendor)
      throw refuse("MODEL_UNKNOWN", "That model is not in the catalogue.");
    return { vendor: model.vendor, modelId: model.modelId };
  }

  /** A vendor with a stored key is out of reach only through "Local only". */
  const explainUnreachable = (model: ModelRef) =>
    privacy.isLocalOnly() && connections.list().some(({ vendor }) => vendor === model.vendor)
      ? localOnlyError()
      : notConnected(model);

  return {
    selected,
    favorites,
    fallbacks,
    known,
    models: () => [...listModels(), ...deployments()],
    labelled: ({ vendor, modelId }: ModelRef) => ({
      vendor,
      modelId,
      label: findModel(vendor, modelId)?.displayName ?? modelId,
    }),

    select: (model: ModelRef) => documents.set("selected-model", model),
    setFavorite(model: ModelRef, favorite: boolean) {
      const others = favorites().filter((other) => !same(other, model));
      documents.set("favorite-models", favorite ? [...others, model] : others);
    },
    setFallbacks: (models: readonly ModelRef[]) => documents.set("fallback-models", models),

    /**
     * Who can be asked, the preferred one first. Only the user's own fallback chain may silently take the place
     * of the model that was chosen; everyone connected may be asked where several answers are wanted.
     */
    members(
      usable: readonly VendorConnection[],
      { wanted, preferredVendors = [], anyModel = false }: Preferences = {},
    ) {
      const reach = ({ vendor, modelId }: ModelRef): Member[] =>
        usable
          .filter((connection) => connection.vendor === vendor)
          .map((connection) => ({ connection, modelId }));

      const defaults = usable.map((connection) => ({ connection, modelId: defaultModelOf(connection) }));
      const preferred = defaults.filter(({ connection }) => preferredVendors.includes(connection.vendor));
      // The window names the selected model, so a project's vendors lead only while there is none.
      const chosen = wanted ?? selected();
      const standIns = fallbacks().flatMap(reach);
      const first = chosen ? reach(chosen) : [];
      if (chosen && first.length === 0) {
        if (wanted || (standIns.length === 0 && !anyModel)) throw explainUnreachable(chosen);
        first.push(...standIns);
      }
      const members = distinct([
        ...first,
        ...preferred,
        ...standIns,
        ...favorites().flatMap(reach),
        ...defaults,
      ]);
      // One connected vendor still gives two opinions where it has two models.
      const [only] = members;
      const second = only && vendorOf(only.connection.vendor).models.find((id) => id !== only.modelId);
      if (members.length === 1 && only && second)
        members.push({ connection: only.connection, modelId: second });
      return { members, fallbacks: standIns };
    },
  };
}
